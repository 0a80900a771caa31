// How background tasks are told of and sorted.

import { isActiveVynAiJob, type VynAiJob } from '../../../shared/assistant/index.ts'
import { dividerLabel } from '../../kit/index.ts'
import { parseMs, startOfDay } from '../times.ts'

/** The time of something today, the day as well of anything earlier; empty without a date. */
export const timeLabel = (date: string | null, now: number): string => dividerLabel(date, startOfDay(now))

/**
 * Shows the two largest units only: 3,725,000 ms are 3,725 seconds or 62 whole minutes, which
 * gives "1h 02m". Below a minute it is the bare seconds.
 */
export const countdownLabel = (milliseconds: number): string => {
  // Rounds up, so that "0s" comes only when the time is reached; 59,001 ms already read "1m 00s".
  // Negative input counts as zero.
  const seconds = Math.max(0, Math.ceil(milliseconds / 1_000))
  const minutes = Math.floor(seconds / 60)
  const twoDigits = (value: number) => String(value % 60).padStart(2, '0')
  if (minutes === 0) return `${seconds}s`
  if (minutes < 60) return `${minutes}m ${twoDigits(seconds)}s`
  return `${Math.floor(minutes / 60)}h ${twoDigits(minutes)}m`
}

/** It works through documents instead of waiting for something. */
export const isBatch = ({ kind }: VynAiJob): boolean => kind === 'batch_documents'

/**
 * `checks` means documents done for a batch and look-ups made for any other task.
 */
const workedLabel = (job: VynAiJob): string => {
  const { checks } = job
  const plural = checks === 1 ? '' : 's'
  if (isBatch(job)) return checks === 0 ? 'Starting on the documents' : `Processed ${checks} document${plural}`
  return checks === 0 ? 'Not checked yet' : `Checked ${checks} time${plural}`
}

/**
 * A running job is being checked whatever its date says. Otherwise a missing date gives an empty
 * text, and a date that has passed reads as a check under way, not as a countdown of zero.
 */
const nextLabel = ({ status, next_check_at }: VynAiJob, now: number): string => {
  if (status === 'running') return 'checking now'
  const next = parseMs(next_check_at)
  if (next === null) return ''
  return next > now ? `next in ${countdownLabel(next - now)}` : 'checking now'
}

/**
 * Empty parts are filtered out, so no separator is left hanging: a job without dates that waits
 * and has no checks reads just "Not checked yet".
 */
export const checksLabel = (job: VynAiJob, now: number): string => {
  const last = timeLabel(job.last_checked_at, now)
  return [workedLabel(job), last && `last ${last}`, nextLabel(job, now)].filter(Boolean).join(' · ')
}

export const settledLabel = (status: VynAiJob['status']): string =>
  ({ finished: 'Finished', failed: 'Failed', cancelled: 'Cancelled', waiting: 'Running', running: 'Running' })[status]

/**
 * Falls back to the last update when no end was recorded.
 */
export const settledAt = ({ finished_at, updated_at }: VynAiJob): string => finished_at ?? updated_at

/**
 * A date that can't be parsed counts as 0 and sorts as the oldest. Equal times give a difference
 * of 0, and the id then decides, which keeps the order stable.
 */
export const byCreated = (left: VynAiJob, right: VynAiJob): number =>
  (parseMs(left.created_at) ?? 0) - (parseMs(right.created_at) ?? 0) || left.id - right.id

export const bySettledDesc = (left: VynAiJob, right: VynAiJob): number =>
  (parseMs(settledAt(right)) ?? 0) - (parseMs(settledAt(left)) ?? 0) || right.id - left.id

/** The active jobs of a chat, the oldest first; none of a new one. */
export const activeJobsOf = (jobs: readonly VynAiJob[], chatId: number | null): VynAiJob[] =>
  jobs.filter(job => job.chat_id === chatId && isActiveVynAiJob(job)).sort(byCreated)

/**
 * Each job lands in exactly one group. Elsewhere the active ones come first, then the latest
 * settled or updated. `filter` makes new arrays, so sorting leaves the given list as it was.
 */
export const groupJobs = (jobs: readonly VynAiJob[], chatId: number | null) => ({
  running: activeJobsOf(jobs, chatId),
  finished: jobs.filter(job => job.chat_id === chatId && !isActiveVynAiJob(job)).sort(bySettledDesc),
  elsewhere: jobs
    .filter(job => job.chat_id !== chatId)
    .sort(
      (left, right) => Number(isActiveVynAiJob(right)) - Number(isActiveVynAiJob(left)) || bySettledDesc(left, right),
    ),
})
