/*
 * Draws a button that tells how many background tasks the chat waits for and names the first of
 * them; a click is passed on to `onOpenTasks`.
 */
import type { VynAiJob } from '../../shared/assistant/index.ts'
import { classes } from '../kit/index.ts'
import styles from './jobs-status.module.css'
import { StatusDot } from './status-dot.tsx'

/**
 * 1 gives "1 background task", 2 gives "2 background tasks".
 */
export const jobsWaitingLabel = (count: number): string =>
  `Waiting for ${count} background task${count === 1 ? '' : 's'} to complete`

/** The chat waits for these jobs, the oldest first. */
export const VynAiJobsStatus = ({
  jobs,
  compact = false,
  onOpenTasks,
}: {
  jobs: readonly Pick<VynAiJob, 'title'>[]
  /**
   * Leaves the job's title out of the button's text and puts it into the tooltip.
   */
  compact?: boolean
  onOpenTasks: () => void
}) => {
  const [first] = jobs
  if (!first) return null
  const label = jobsWaitingLabel(jobs.length)
  return (
    <button
      type="button"
      className={classes(styles.status, compact && styles.compact)}
      aria-label={`${label}: ${first.title}. Open tasks`}
      aria-controls="vyn-ai-tasks"
      title={compact ? first.title : undefined}
      onClick={onOpenTasks}
    >
      <StatusDot state="waiting" />
      <span>{label}</span>
      {!compact && <small>{first.title}</small>}
    </button>
  )
}
