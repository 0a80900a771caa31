// Work that the assistant goes on with in the background, checking again until something has happened.

import { positiveId, z } from '../checks.ts'
import { accept, count, type Described, date, later, optional, orNull, record } from './fields.ts'

const MAX_TITLE = 160
const MAX_DETAIL = 500
const MAX_RESULT = 20_000

export const VYN_AI_JOB_FILTERS = ['active', 'finished', 'all'] as const
export type VynAiJobFilter = (typeof VYN_AI_JOB_FILTERS)[number]

const title = later(() => z.string().trim().min(1).max(MAX_TITLE))
const textOrNull = (maximum: number) =>
  z
    .string()
    .max(maximum)
    .nullish()
    .transform(value => value?.trim() || null)

const job = later(() =>
  record({
    id: positiveId,
    chat_id: positiveId,
    title: title(),
    status: z.enum(['waiting', 'running', 'finished', 'failed', 'cancelled']),
    kind: optional(z.string().regex(/^[a-z0-9_]{1,40}$/)),
    detail: textOrNull(MAX_DETAIL),
    /** How often the job has looked; for a batch, how many documents it has done. */
    checks: count,
    interval_seconds: count,
    last_checked_at: orNull(date),
    next_check_at: orNull(date),
    expires_at: orNull(date),
    finished_at: orNull(date),
    result: textOrNull(MAX_RESULT),
    created_at: date,
    updated_at: date,
  }),
)

/** The job that a reply reports. */
const messageJob = later(() => z.object({ id: positiveId, title: title(), status: z.enum(['finished', 'failed']) }))

export type VynAiJob = Described<typeof job>
export type VynAiMessageJob = Described<typeof messageJob>

export const normalizeVynAiJob = (value: unknown): VynAiJob | null => accept(job(), value)
export const normalizeVynAiMessageJob = (value: unknown): VynAiMessageJob | null => accept(messageJob(), value)

export const isActiveVynAiJob = ({ status }: Pick<VynAiJob, 'status'>): boolean =>
  status === 'waiting' || status === 'running'
