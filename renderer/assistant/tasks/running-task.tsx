/*
 * Shows a background task that still goes on, and lets the user cancel it after a second question.
 * `asks` decides which of the two stands there, the Cancel button or the question. Yes sends the
 * request through `useOneRun`, whose `running` locks the buttons and whose `failure` is shown
 * below. No brings the button back and returns the focus to it.
 */
import { useId, useRef, useState } from 'react'
import { flushSync } from 'react-dom'
import type { VynAiJob } from '../../../shared/assistant/index.ts'
import { Button, classes, Notice, useOneRun } from '../../kit/index.ts'
import { useConversation } from '../engine/index.ts'
import { StatusDot } from '../status-dot.tsx'
import { checksLabel, isBatch } from './task-labels.ts'
import styles from './tasks.module.css'

/** Pulses a few times, faster for a task that works than for one that waits. */
export const ActivityDot = ({ status }: Pick<VynAiJob, 'status'>) => (
  <span className={classes(styles.dot, status === 'waiting' && styles.waiting)}>
    <StatusDot state={status === 'waiting' ? 'waiting' : 'working'} />
  </span>
)

/** A task that goes on until it has its result or is cancelled. */
export const RunningTask = ({ job, now }: { job: VynAiJob; now: number }) => {
  const { cancelJob } = useConversation()
  const [asks, setAsks] = useState(false)
  const { running, failure, forget, run } = useOneRun('Vyn could not cancel this task.')
  const title = useId()
  const cancelButton = useRef<HTMLButtonElement>(null)
  const keep = () => {
    // The Cancel button is not in the page while the question stands. Flushing renders it at once
    // and fills its ref; with an ordinary update the ref would still be null when the focus is set
    // below, and keyboard users would lose their place.
    flushSync(() => setAsks(false))
    forget()
    cancelButton.current?.focus()
  }
  const cancel = () =>
    run(async () => {
      // If this rejects, the next line is skipped and the question stays open, so the user can
      // answer it again.
      await cancelJob(job.id)
      setAsks(false)
    })
  return (
    <article aria-labelledby={title} className={styles.running}>
      <ActivityDot status={job.status} />
      <h4 id={title}>{job.title}</h4>
      {!asks && (
        <Button
          ref={cancelButton}
          variant="text"
          aria-label={`Cancel ${job.title}`}
          disabled={running}
          onClick={() => setAsks(true)}
        >
          Cancel
        </Button>
      )}
      {job.detail && <p>{job.detail}</p>}
      <p className={styles.checks}>{checksLabel(job, now)}</p>
      {isBatch(job) && <p role="status">{`Working through the documents · ${job.checks} done so far`}</p>}
      {asks && (
        <div role="group" aria-label={`Cancel ${job.title}?`} className={styles.question}>
          Cancel task?
          <Button size="small" variant="danger" loading={running} onClick={() => void cancel()}>
            {running ? 'Cancelling…' : 'Yes'}
          </Button>
          <Button size="small" autoFocus disabled={running} onClick={keep}>
            No
          </Button>
        </div>
      )}
      {failure && <Notice tone="danger">{failure}</Notice>}
    </article>
  )
}
