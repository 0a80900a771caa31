/*
 * Renders the steps of a turn as a collapsible block with a one-line summary. Structured entries
 * from the snapshot take precedence in the list, and the lines of the plain text stand in when
 * there are none; with neither, nothing is rendered. The turn's status sets the outcome label and
 * the explanation, while `live` decides whether failures are singled out yet.
 */
import { ChevronDown, List } from 'lucide-react'
import { useState } from 'react'
import type { VynAiActivitySnapshot, VynAiObservedActivity } from '../../../shared/assistant/index.ts'
import { classes, secondsLabel } from '../../kit/index.ts'
import { TURN_TEXTS, terminalFailureStatus } from '../engine/index.ts'
import { StatusDot } from '../status-dot.tsx'
import styles from './activity.module.css'
import { activitySummary, entryStatus } from './activity-texts.ts'

const texts = TURN_TEXTS.activity
const MAX_STEPS = 40
const dots = { completed: 'done', failed: 'failed', waiting: 'waiting', started: 'working' } as const

/** What the assistant did for a message, behind one line. `text` are the steps of a turn that told them as text. */
export const VynAiActivity = ({
  text = '',
  snapshot,
  live = false,
  turnStatus,
  openByDefault = false,
}: {
  text?: string
  snapshot?: VynAiActivitySnapshot | null
  live?: boolean
  turnStatus?: string
  openByDefault?: boolean
}) => {
  const isStopped = turnStatus === 'stopped' || turnStatus === 'cancelled'
  const hasFailed = terminalFailureStatus(turnStatus)
  // State without a setter freezes the value of the first render, so later renders do not undo
  // what the reader opened or closed, and a turn that fails after mounting does not spring open.
  // The hook must stay above the early return below, as hooks have to run in the same order on
  // every render.
  const [isOpenAtFirst] = useState(openByDefault && hasFailed)
  const entries = snapshot?.entries ?? []
  // Blank lines go before the cut, so they do not use up the limit: 45 real lines among any number
  // of blank ones leave the last 40.
  const steps = text
    .split(/\r\n?|\n/)
    .map(line => line.trim())
    .filter(line => line !== '')
    .slice(-MAX_STEPS)
  if (entries.length === 0 && steps.length === 0) return null

  const outcome = (isStopped && texts.stopped) || (hasFailed && texts.incomplete)
  const isProblem = ({ status }: VynAiObservedActivity) => !live && status === 'failed'
  // Two filters keep the original order within both groups: a, x (failed), b, y (failed) becomes
  // x, y, a, b. While live nothing counts as a problem, so the order stays as it came. The summary
  // gets the unsorted entries, because it takes the last one as the latest.
  const inOrder = [...entries.filter(isProblem), ...entries.filter(entry => !isProblem(entry))]
  return (
    <details open={isOpenAtFirst} className={classes(styles.activity, hasFailed && styles.incomplete)}>
      <summary>
        <List />
        <strong>Activity</strong>
        {outcome && <span className={styles.outcome}>{outcome}</span>}
        <span className={styles.line} role={live ? 'status' : undefined}>
          {activitySummary(entries, steps, live, hasFailed)}
        </span>
        <ChevronDown className={styles.arrow} />
      </summary>
      <div className={styles.body}>
        {isStopped && <p>{texts.outcomeStopped}</p>}
        {hasFailed && <p>{texts.outcomeFailed}</p>}
        {snapshot?.truncated && (
          <p>Showing the most recent activity. Earlier operations are not included in this view.</p>
        )}
        <ol aria-label="Response activity">
          {entries.length > 0
            ? inOrder.map(entry => <Entry key={entry.id} entry={entry} live={live} />)
            : // biome-ignore lint/suspicious/noArrayIndexKey: the steps have no names and keep their order
              steps.map((step, place) => <li key={place}>{step}</li>)}
        </ol>
      </div>
    </details>
  )
}

/**
 * A step that was started but has no later status would look busy for good once the turn is over,
 * so it then gets the 'done' dot while its label reads "Started".
 */
const Entry = ({ entry, live }: { entry: VynAiObservedActivity; live: boolean }) => (
  <li data-status={entry.status}>
    <StatusDot state={entry.status === 'started' && !live ? 'done' : dots[entry.status]} />
    <div className={styles.words}>
      <span>{entry.label}</span>
      {entry.facts.length > 0 && (
        <ul aria-label={`Facts: ${entry.label}`}>
          {entry.facts.map((fact, place) => (
            // biome-ignore lint/suspicious/noArrayIndexKey: two facts may have the same words
            <li key={place}>{fact}</li>
          ))}
        </ul>
      )}
    </div>
    <span className={styles.status}>{entryStatus(entry, live)}</span>
    <time dateTime={entry.occurred_at}>{secondsLabel(entry.occurred_at)}</time>
  </li>
)
