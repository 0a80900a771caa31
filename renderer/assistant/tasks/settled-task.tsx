/*
 * Draws an ended task as a list item with its outcome, title, time and result, so it has to stand
 * inside a list. A long result starts as an excerpt that a button unfolds.
 */
import { Check, Minus, X } from 'lucide-react'
import { useId, useState } from 'react'
import type { VynAiJob } from '../../../shared/assistant/index.ts'
import { Button, classes } from '../../kit/index.ts'
import { settledAt, settledLabel, timeLabel } from './task-labels.ts'
import styles from './tasks.module.css'

const EXCERPT_LENGTH = 160

export const SettledIcon = ({ status }: Pick<VynAiJob, 'status'>) => {
  // Of the ended states only a cancelled one gets the dash.
  const Icon = status === 'finished' ? Check : status === 'failed' ? X : Minus
  return <Icon role="img" aria-label={settledLabel(status)} className={classes(styles.outcome, styles[status])} />
}

/** A task that has ended, with what came of it. */
export const SettledTask = ({ job, now }: { job: VynAiJob; now: number }) => {
  const [isWhole, setIsWhole] = useState(false)
  const title = useId()
  const date = settledAt(job)
  const time = timeLabel(date, now)
  const result = job.result ?? ''
  // A result of exactly 160 characters is shown whole and gets no button; one of 161 is cut to 160
  // and an ellipsis is added.
  const isLong = result.length > EXCERPT_LENGTH
  return (
    <li aria-labelledby={title}>
      <SettledIcon status={job.status} />
      <h4 id={title}>{job.title}</h4>
      {time && <time dateTime={date}>{time}</time>}
      {result && <p>{isLong && !isWhole ? `${result.slice(0, EXCERPT_LENGTH).trimEnd()}…` : result}</p>}
      {isLong && (
        <Button variant="text" aria-expanded={isWhole} onClick={() => setIsWhole(!isWhole)}>
          {isWhole ? 'Show less' : 'Show more'}
        </Button>
      )}
    </li>
  )
}
