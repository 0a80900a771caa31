// What the service pushes about a chat: one event for each step in the life of a turn, numbered without a gap.

import { compact, positiveId, z } from '../checks.ts'
import { activityLineText } from './activity.ts'
import { normalizeVynAiDesktopAction } from './desktop-action.ts'
import { accept, anything, code, count, type Described, date, later, optional, text } from './fields.ts'
import { normalizeVynAiJob } from './jobs.ts'

/**
 * The schema takes its allowed types from this list, so an event of a type not named here is
 * refused whole. Only `job` and `desktop_action` let the payload of the same name through.
 */
export const vynAiEventTypes = [
  'queued',
  'claimed',
  'started',
  'progress',
  'completed',
  'failed',
  'cancel_requested',
  'cancelled',
  'expired',
  'retry_scheduled',
  'dead_lettered',
  'job',
  'desktop_action',
  'document_work',
] as const

/** Both may be missing, but two different ones are a mistake. */
const agree = (first: unknown, second: unknown) => first === undefined || second === undefined || first === second

/**
 * The service may name one thing twice, and the refinements refuse an event whose names disagree:
 * chat 5 with conversation 6 fails, and so does `sequence` 3 with `version` 4. A missing `task_id`
 * or `sequence` is fine, but `conversation_id` is required. An unusable `activity` line is milder:
 * it becomes null and the event stays.
 */
const event = later(() =>
  z
    .object({
      schema_version: z.literal(1),
      id: text(240),
      version: positiveId,
      type: z.enum(vynAiEventTypes),
      chat_id: positiveId,
      conversation_id: positiveId,
      // These must be there even when they have nothing to say.
      message_id: positiveId.nullable(),
      execution_id: text(80).nullable(),
      state: text(40).nullable(),
      status: text(40),
      progress: count.max(100).nullable(),
      owner_message_pending: z.boolean().optional(),
      occurred_at: text(80).nullable(),
      activity: activityLineText().nullable().catch(null),
      title: optional(z.string().trim().min(1).max(80)),
      job: anything,
      desktop_action: anything,
      event_id: text(240).optional(),
      event_type: text(48).optional(),
      sequence: positiveId.optional(),
      tenant_id: positiveId.optional(),
      task_id: positiveId.optional(),
      business_id: positiveId.optional(),
      user_id: positiveId.optional(),
      owner_user_id: positiveId.optional(),
      worker_id: text(160).optional(),
      attempt: count.optional(),
      attempts: count.optional(),
      max_attempts: count.optional(),
      available_at: date.optional(),
      reason: text(1_000).nullable().optional(),
      retry_source: text(80).optional(),
      retry_of_execution_id: text(80).optional(),
      recovery_reason: text(160).optional(),
      failure_code: optional(code(48)),
      admission_code: optional(code(48)),
      recovery_code: optional(code(48)),
      execution_queued_at: optional(date),
      last_heartbeat_at: optional(date),
      fenced: optional(z.boolean()),
      recovered_after_lease_expiry: z.boolean().optional(),
      recovered_after_worker_orphan: z.boolean().optional(),
      recovered_after_worker_loss: z.boolean().optional(),
      recovered_during_rollout: z.boolean().optional(),
    })
    .refine(({ chat_id, conversation_id, task_id }) => conversation_id === chat_id && agree(task_id, chat_id))
    .refine(({ id, event_id, type, event_type }) => agree(event_id, id) && agree(event_type, type))
    .refine(({ version, sequence }) => agree(sequence, version))
    .refine(({ tenant_id, business_id }) => agree(business_id, tenant_id))
    .refine(({ user_id, owner_user_id }) => agree(owner_user_id, user_id))
    .transform(found => {
      // Read only for the matching type, so a job attached to a `progress` event is dropped
      // without being looked at.
      const job = found.type === 'job' ? normalizeVynAiJob(found.job) : null
      const action = found.type === 'desktop_action' ? normalizeVynAiDesktopAction(found.desktop_action) : null
      // A payload that can't be read or belongs to another chat is left out, but the event itself
      // still counts. With `chat_id` 5, a job of chat 6 gives a `job` event without a job, so
      // whoever handles one must expect `job` to be missing.
      return compact({
        ...found,
        job: job?.chat_id === found.chat_id ? job : undefined,
        desktop_action: action?.chat_id === found.chat_id ? action : undefined,
      })
    }),
)

export type VynAiRealtimeEvent = Described<typeof event>

/**
 * Null means that the event broke a rule of the schema; a bad job or desktop action alone doesn't
 * cause it.
 */
export const normalizeVynAiRealtimeEvent = (value: unknown): VynAiRealtimeEvent | null => accept(event(), value)
