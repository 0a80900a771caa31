/*
 * Reads the snapshot from which a chat is built anew, in two steps: first its form, then whether
 * it belongs to the chat and version that the caller names. Both must hold, or the result is null.
 */
import { positiveId, z } from '../checks.ts'
import { accept, count, type Described, date, later, text } from './fields.ts'

/**
 * Refuses blank text but doesn't trim what it accepts.
 */
const nonBlank = (maximum: number) => text(maximum).refine(value => value.trim() !== '')

/** The state of a chat whose events the service can no longer replay. Fields that may be null must still be there. */
const snapshot = later(() =>
  z.object({
    schema_version: z.literal(1),
    tenant_id: positiveId,
    business_id: positiveId,
    user_id: positiveId,
    owner_user_id: positiveId,
    task_id: positiveId,
    chat_id: positiveId,
    conversation_id: positiveId,
    version: count,
    event_version: count,
    status: text(80),
    progress: count.max(100),
    owner_message_pending: z.boolean(),
    cancelled_at: date.nullable(),
    last_activity_at: date.nullable(),
    working: z.boolean(),
    work_state: nonBlank(40).nullable(),
    claimed_at: date.nullable(),
    elapsed_seconds: count.nullable(),
    execution_id: nonBlank(80).nullable(),
    execution_state: nonBlank(40).nullable(),
    execution_queued_at: date.nullable(),
    execution_started_at: date.nullable(),
    execution_first_output_at: date.nullable(),
    execution_last_progress_at: date.nullable(),
  }),
)

export type VynAiReplaySnapshot = Described<typeof snapshot>

/** Null unless the snapshot shows this chat at this version. */
export const normalizeReplaySnapshot = (
  value: unknown,
  chatId: number,
  currentVersion: number,
): VynAiReplaySnapshot | null => {
  const found = accept(snapshot(), value)
  // Several fields repeat one fact and must agree. For chat 5 at version 12 all three chat ids
  // must be 5 and both versions 12. The business must equal the tenant, and the owner the user.
  const isExpected =
    found !== null &&
    found.business_id === found.tenant_id &&
    found.owner_user_id === found.user_id &&
    [found.task_id, found.chat_id, found.conversation_id].every(id => id === chatId) &&
    [found.version, found.event_version].every(version => version === currentVersion)
  // For an event page, null here refuses the whole page, events included.
  return isExpected ? found : null
}
