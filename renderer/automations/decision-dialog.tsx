/*
 * Shows the dialog in which one pending decision is confirmed or dropped. It keeps no form state
 * itself: the typed word, the reason and the error arrive in the pending decision, and edits go
 * back through the review object, which then supplies new props. The kind of decision selects the
 * explanation, the icon, the input field and the field that gets the first focus. Confirming runs
 * the decision, and both closing and Cancel abandon it.
 */
import { Send, ShieldCheck, TriangleAlert, Undo2 } from 'lucide-react'
import { useRef } from 'react'
import { MAX_REASON_LENGTH } from '../../shared/assistant/limits.ts'
import { Button, classes, Dialog, Notice, Spinner, TextArea, TextField } from '../kit/index.ts'
import styles from './decision-dialog.module.css'
import { confirmationWords, type DecisionKind } from './decisions.ts'
import { sentence } from './labels.ts'
import { type Fact, Facts } from './parts.tsx'
import type { AutomationReview, PendingDecision } from './review.ts'

const texts: Readonly<Record<DecisionKind, string>> = {
  approve: 'Approval records your decision for this exact revision. It does not deploy anything.',
  reject: 'This rejects the current checksum-bound approval. Vyn cannot deploy it unless a fresh approval is reissued.',
  reissue: 'This creates a fresh seven-day approval for the same reviewed checksum.',
  deploy: 'This installs the exact approved revision in production after server-side revalidation and verification.',
  rollback: 'This rolls back the exact active deployment and automation version shown below.',
}

/**
 * An entry here is also what gives a decision its reason field. Approve and reject have one; the
 * other kinds show no such field.
 */
const placeholders: Partial<Record<DecisionKind, string>> = {
  approve: 'Add a note to the approval audit trail',
  reject: 'Why are you rejecting this revision?',
}

/**
 * Kinds without an entry fall back to the shield.
 */
const icons: Partial<Record<DecisionKind, typeof Send>> = { rollback: Undo2, deploy: Send }

/**
 * Builds the rows from the binding, not from the current record, so that the dialog names what was
 * fixed when the decision began. An approval bound to an approval ID lists automation, revision
 * checksum and approval ID; a rollback lists automation, deployment ID, version and definition
 * checksum.
 */
const factsOf = (title: string, { kind, binding }: PendingDecision): Fact[] => {
  // A rollback's binding carries the revision checksum too, but it is left out here, since a
  // rollback is aimed at the deployed definition and names that checksum instead.
  const named: [label: string, value: string | number | undefined][] = [
    ['Revision checksum', kind === 'rollback' ? undefined : binding.revisionChecksum],
    ['Approval ID', binding.approvalId],
    ['Deployment ID', binding.deploymentId],
    ['Automation version', binding.automationVersion],
    ['Definition checksum', binding.definitionChecksum],
  ]
  // Absent identifiers vanish because flatMap flattens an empty array to nothing. The test is for
  // undefined and not for falsiness, so a version of 0 would still be listed.
  return [
    ['Automation', title],
    ...named.flatMap(([label, value]): Fact[] =>
      value === undefined
        ? []
        : [
            [
              label,
              <code key={label} className={styles.identifier}>
                {value}
              </code>,
            ],
          ],
    ),
  ]
}

/** Names exactly what is decided on. */
export const DecisionDialog = ({
  review,
  title,
  pending,
  mutating,
}: {
  review: AutomationReview
  title: string
  pending: PendingDecision
  /**
   * True while the decision is being carried out. It locks the fields and both buttons and marks
   * the dialog as busy, so that the decision cannot be sent twice or edited on the way.
   */
  mutating: boolean
}) => {
  const { kind, confirmation, reason, error } = pending
  // At most one of the two refs has an element: deploy and rollback ask for a word, approve and
  // reject for a note, and reissue for neither, in which case initialFocus is undefined.
  const word = useRef<HTMLInputElement>(null)
  const note = useRef<HTMLTextAreaElement>(null)
  const Icon = icons[kind] ?? ShieldCheck
  const isDanger = kind === 'reject' || kind === 'rollback'
  // Undefined when no word is required. Otherwise the confirm button stays disabled until the
  // input equals it strictly, so "deploy" or "DEPLOY " with a trailing space does not unlock it.
  const wanted = confirmationWords[kind]
  const placeholder = placeholders[kind]
  // For example "Approve exact revision"; rollback has its own wording because it acts on a
  // deployment.
  const confirm = kind === 'rollback' ? 'Rollback exact deployment' : `${sentence(kind)} exact revision`
  return (
    <Dialog
      open
      eyebrow="Explicit user decision"
      title={`${sentence(kind)} this automation?`}
      mark={
        <span className={classes(styles.mark, isDanger && styles.dangerous)}>
          <Icon />
        </span>
      }
      width={600}
      closeLabel="Close confirmation"
      busy={mutating}
      initialFocus={wanted ? word : placeholder ? note : undefined}
      onClose={() => review.cancelDecision()}
      footer={
        <>
          <Button disabled={mutating} onClick={() => review.cancelDecision()}>
            Cancel
          </Button>
          <Button
            variant={isDanger ? 'danger' : 'primary'}
            disabled={mutating || (wanted !== undefined && confirmation !== wanted)}
            aria-busy={mutating}
            onClick={() => void review.runDecision()}
          >
            {mutating && <Spinner />}
            {mutating ? 'Reconciling…' : confirm}
          </Button>
        </>
      }
    >
      <div className={styles.decision}>
        <p>{texts[kind]}</p>
        <Facts look="lines" facts={factsOf(title, pending)} />
        {placeholder && (
          <TextArea
            ref={note}
            label={
              <>
                Reason <small>Optional</small>
              </>
            }
            maxLength={MAX_REASON_LENGTH}
            placeholder={placeholder}
            disabled={mutating}
            value={reason}
            onChange={event => review.changeDecision({ reason: event.target.value })}
          />
        )}
        {wanted && (
          <TextField
            ref={word}
            label={
              <>
                Type <code>{wanted}</code> to confirm
              </>
            }
            autoComplete="off"
            spellCheck={false}
            disabled={mutating}
            value={confirmation}
            onChange={event => review.changeDecision({ confirmation: event.target.value })}
          />
        )}
        {error && (
          <Notice tone="danger" icon={TriangleAlert}>
            {error}
          </Notice>
        )}
      </div>
    </Dialog>
  )
}
