/*
 * Lays out one revision as read-only cards: summary tiles, the rule with its retry policy, the
 * actions, the evidence and the manifest. Two halves of the record feed it. The preview tells what
 * the automation will do and touch, and the revision brings the definition, the check results, the
 * checksum and the diff. It has no state and no callbacks, so a changed record is shown simply by
 * rendering again.
 */
import { CircleCheck, TriangleAlert } from 'lucide-react'
import type { ReactNode } from 'react'
import type { VynAiCustomization } from '../../shared/assistant/index.ts'
import { classes } from '../kit/index.ts'
import styles from './automations.module.css'
import { conditionOperators, conditionValue, recipientLabel, sentence } from './labels.ts'
import { Card, Checksum, Facts } from './parts.tsx'

/**
 * The name becomes the icon's label and is meant for places where the icon alone carries the
 * meaning, as in the header of the evidence card. Evidence leaves it out, because its title stands
 * right beside the icon.
 */
const Mark = ({ good, name }: { good: boolean; name?: string }) =>
  good ? (
    <CircleCheck className={styles.good} aria-label={name} />
  ) : (
    <TriangleAlert className={styles.bad} aria-label={name} />
  )

/**
 * One column of the evidence card. When good is false, both the icon and the style of the block
 * change; leaving it out means true.
 */
const Evidence = ({ title, good = true, children }: { title: string; good?: boolean; children: ReactNode }) => (
  <div className={classes(styles.evidence, !good && styles.refused)}>
    <h3>
      <Mark good={good} />
      {title}
    </h3>
    {children}
  </div>
)

/**
 * Repeated codes are dropped, since the code is also the React key and keys must be unique. A Set
 * keeps the order of first appearance, so two equal codes followed by another give two items, with
 * the repeated one first.
 */
const Checks = ({ checks }: { checks: readonly string[] }) => (
  <ul>
    {[...new Set(checks)].map(check => (
      <li key={check}>{sentence(check)}</li>
    ))}
  </ul>
)

/**
 * An empty list joins to an empty string, which is falsy, so the caller's wording for "none" takes
 * its place.
 */
const joined = (texts: readonly string[], none: string): string => texts.join(', ') || none

/** Exactly the revision that a decision means, with all that speaks for or against it. */
export const ReviewTab = ({ customization }: { customization: VynAiCustomization }) => {
  const { preview, revision } = customization
  // Both halves are needed, because everything below reads from them without further checks. A
  // record that has only one of them still shows the waiting text.
  if (!preview || !revision)
    return (
      <p className={styles.loading}>The draft preview is not ready yet. Orvanta will refresh when Vyn publishes it.</p>
    )
  // The definition supplies retries and failure handling; the other three parts fill one column
  // each of the evidence card.
  const { definition, security, tests, validation } = revision
  // Taken from the preview and used for the Runtime tile only. The line "AI during execution"
  // further down reads the definition's own flag.
  const usesAi = preview.invokes_llm_after_deployment
  // Each row is caption, value and explanation. The caption serves as the key, so the three must
  // differ; both variants of the last tile share "Runtime" because just one of them is ever in the
  // list. The explanations are fixed texts, while the trigger label and the risk come from the
  // preview.
  const tiles = [
    ['Trigger', preview.trigger.label, 'Sales Invoice · after insert'],
    ['Risk', sentence(preview.risk), 'Explicit production approval required'],
    usesAi
      ? ['Runtime', 'AI-assisted', 'Uses reasoning after deployment']
      : ['Runtime', 'Deterministic', 'Does not wake the model for each invoice'],
  ]
  // Decides the mark in the card's header, which needs both the tests and the security check to
  // have passed. Whether the revision is deployable is a separate flag that governs the "Security
  // review" column, so the header and that column can differ: with both checks passed and
  // deployable false, the header reads "Passed" and the column is shown as refused.
  const isSafe = tests.passed && security.passed
  return (
    <>
      <section className={styles.tiles} aria-label="Summary">
        {tiles.map(([caption, value, line]) => (
          <div key={caption}>
            <p>{caption}</p>
            <strong>{value}</strong>
            <p>{line}</p>
          </div>
        ))}
      </section>

      <Card caption="Rule and recovery" title="When this automation runs" count={preview.conditions.length}>
        <div className={styles.rule}>
          <div>
            <h3>Conditions</h3>
            {preview.conditions.length === 0 && <p>Every newly inserted Sales Invoice.</p>}
            {preview.conditions.map(({ path, operator, value }, at) => (
              // biome-ignore lint/suspicious/noArrayIndexKey: two conditions may be alike, and none moves
              <div key={at} className={styles.condition}>
                <code>{path}</code>
                <span>{conditionOperators[operator]}</span>
                <code>{conditionValue(value)}</code>
              </div>
            ))}
          </div>
          <Facts
            look="lines"
            facts={[
              ['Maximum attempts', definition.retry_policy.max_attempts],
              ['Retry backoff', `${definition.retry_policy.backoff_seconds} seconds`],
              ['After exhaustion', sentence(definition.failure_policy.on_exhausted)],
              ['AI during execution', definition.requires_ai ? 'Required' : 'Not required'],
            ]}
          />
        </div>
      </Card>

      <Card caption="Actions" title="What will happen" count={preview.actions.length}>
        <ol className={styles.actions}>
          {preview.actions.map(({ message_template }, at) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: they are known by their place
            <li key={at}>
              <span className={styles.number}>{at + 1}</span>
              <div>
                <h3>Send SMS</h3>
                <Facts
                  facts={[
                    ['Recipient', recipientLabel(customization, at)],
                    ['Message', message_template],
                    ['Delivery', 'At most once'],
                  ]}
                />
              </div>
            </li>
          ))}
        </ol>
      </Card>

      <Card
        caption="Validation evidence"
        title="Safety and tests"
        mark={<Mark good={isSafe} name={isSafe ? 'Passed' : 'Needs attention'} />}
      >
        <div className={styles.columns}>
          <Evidence title="Definition validation passed">
            <Checks checks={validation.checks} />
          </Evidence>
          <Evidence title="Isolated tests passed">
            <Checks checks={tests.checks} />
            <p>No external side effects were performed.</p>
          </Evidence>
          <Evidence title="Security review" good={security.deployable}>
            <p>
              {security.reason ||
                (security.deployable
                  ? 'This deterministic definition is deployable.'
                  : 'This revision is not deployable.')}
            </p>
            <p>Document projection: {joined(security.document_projection, 'none')}</p>
          </Evidence>
        </div>
      </Card>

      <Card caption="Change manifest" title="Implementation and rollback">
        <Facts
          facts={[
            ['Implementation', preview.implementation],
            ['Files affected', joined(preview.files_affected, 'None')],
            ['Database', joined(preview.database_changes, 'No schema changes')],
            ['External services', joined(preview.external_services, 'None')],
            ['Rollback', revision.change_manifest.rollback],
            [
              'Revision',
              <>
                #{revision.number} · <Checksum value={revision.checksum} />
              </>,
            ],
          ]}
        />
        {revision.diff && (
          // biome-ignore lint/a11y/noNoninteractiveTabindex: long lines scroll, also by the keyboard
          <pre tabIndex={0} role="region" aria-label="Customization diff">
            {revision.diff}
          </pre>
        )}
      </Card>
    </>
  )
}
