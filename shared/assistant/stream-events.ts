// The text of a reply while the assistant still writes it. Both processes check each frame, each with its own clock.

import { compact, dateTimeMs, positiveId, z } from '../checks.ts'
import {
  normalizeVynAiActivitySnapshot,
  normalizeVynAiObservedActivity,
  type VynAiActivitySnapshot,
  type VynAiObservedActivity,
} from './activity.ts'
import { accept, anything, type Described, hasHiddenCharacters, later, text, uuid } from './fields.ts'

/** How far the sender's clock may be off. */
export const STREAM_CLOCK_TOLERANCE_MS = 60_000
const MAX_LIFE_MS = 15_000
const MAX_SEQUENCE = 4_096
const MAX_TEXT = 4_096

const frame = later(() =>
  z
    .object({
      schema_version: z.literal(1),
      type: z.literal('stream'),
      chat_id: positiveId,
      conversation_id: positiveId,
      task_id: positiveId,
      business_id: positiveId,
      owner_user_id: positiveId,
      /** The message that the reply answers. */
      owner_message_id: positiveId,
      /** When the service took the turn up. */
      claimed_at: text(80),
      /** The chat's version on which the stream rests. */
      anchor_version: positiveId,
      stream_id: uuid,
      sequence: positiveId.max(MAX_SEQUENCE),
      kind: z.enum(['answer_delta', 'process_summary_delta', 'reset', 'end']),
      text: z
        .string()
        .max(MAX_TEXT)
        .refine(value => !hasHiddenCharacters(value) && new TextEncoder().encode(value).length <= MAX_TEXT),
      occurred_at: text(80),
      expires_at: text(80),
      activity: anything,
      activity_snapshot: anything,
    })
    .refine(({ chat_id, conversation_id, task_id }) => conversation_id === chat_id && task_id === chat_id)
    .refine(({ kind, text }) => (kind === 'reset' || kind === 'end') === (text === '')),
)

export type VynAiStreamEvent = Omit<Described<typeof frame>, 'activity' | 'activity_snapshot'> & {
  activity?: VynAiObservedActivity
  activity_snapshot?: VynAiActivitySnapshot
}

/** The frame when it is sound and fresh, else null. Steps that don't fit it are left out. */
export const normalizeVynAiStreamEvent = (value: unknown, now = Date.now()): VynAiStreamEvent | null => {
  const found = accept(frame(), value)
  if (!found) return null
  const claimed = dateTimeMs(found.claimed_at)
  const occurred = dateTimeMs(found.occurred_at)
  const expires = dateTimeMs(found.expires_at)
  // A time that can't be read fails every comparison.
  const isFresh =
    claimed <= occurred &&
    occurred <= now + STREAM_CLOCK_TOLERANCE_MS &&
    expires > now - STREAM_CLOCK_TOLERANCE_MS &&
    expires > occurred &&
    expires <= occurred + MAX_LIFE_MS
  if (!isFresh) return null

  const happened = (step: VynAiObservedActivity) =>
    dateTimeMs(step.occurred_at) >= claimed && dateTimeMs(step.occurred_at) <= occurred
  const activity = found.kind === 'process_summary_delta' ? normalizeVynAiObservedActivity(found.activity) : null
  const snapshot =
    found.text === ''
      ? normalizeVynAiActivitySnapshot(found.activity_snapshot, found.owner_message_id, found.claimed_at)
      : null
  return compact({
    ...found,
    activity: activity && happened(activity) ? activity : undefined,
    activity_snapshot: snapshot?.entries.every(happened) ? snapshot : undefined,
  })
}
