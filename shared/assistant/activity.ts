// What the assistant does while it works on one message of the owner, step by step.

import { allDifferent, dateTimeMs, positiveId, z } from '../checks.ts'
import { accept, type Described, hasHiddenCharacters, later } from './fields.ts'

export const VYN_AI_ACTIVITY_ENTRY_LIMIT = 128
const VYN_AI_ACTIVITY_MAX_LENGTH = 200

export const activityLineText = later(() => z.string().trim().min(1).max(VYN_AI_ACTIVITY_MAX_LENGTH))

/** The one line that chats and events carry; null when there is none. */
export const normalizeVynAiActivity = (value: unknown): string | null => accept(activityLineText(), value)

// What looks like a password or a key never reaches the screen, whoever let it slip into a step.
const CREDENTIALS = [
  /\bbearer\s+[a-z0-9._~-]{8}/i,
  /\b(?:password|(?:api[ _-]?key|access[ _-]?token|client[ _-]?secret))\s*[:=]\s*\S/i,
  /\bsk-[a-z0-9_-]{16}/i,
]

/** The text, trimmed, when it may be shown as it is; else null. */
export const publicText = (value: unknown, maximum: number): string | null => {
  if (typeof value !== 'string' || value.length > maximum) return null
  if (/[\t\n\r]/.test(value) || hasHiddenCharacters(value) || CREDENTIALS.some(credential => credential.test(value)))
    return null
  return value.trim() || null
}

const shown = (maximum: number) =>
  z
    .string()
    .refine(value => publicText(value, maximum) !== null)
    .trim()

/** The text when it is a UTC time as the service writes it in steps; else null. */
export const vynAiActivityUtc = (value: unknown): string | null =>
  typeof value === 'string' &&
  /^\d{4}-\d{2}-\d{2}T\d{2}:\d{2}:\d{2}(\.\d{1,6})?(Z|\+00:00)$/.test(value) &&
  !Number.isNaN(dateTimeMs(value))
    ? value
    : null

/** A form in which such times compare as texts, to the microsecond. */
export const utcIdentity = (time: string): string => {
  const [seconds, fraction = ''] = time.replace(/(Z|\+00:00)$/, '').split('.')
  return `${seconds}.${fraction.padEnd(6, '0')}Z`
}

const utc = later(() => z.string().refine(value => vynAiActivityUtc(value) !== null))

const step = later(() =>
  z.object({
    id: z.string().regex(/^[A-Za-z0-9][A-Za-z0-9_.:-]{0,79}$/),
    kind: z.enum(['context', 'file', 'records', 'document', 'web']),
    status: z.enum(['started', 'completed', 'failed', 'waiting']),
    label: shown(160),
    facts: z.array(shown(200)).max(3),
    occurred_at: utc(),
  }),
)

export type VynAiObservedActivity = Described<typeof step>

export const activityOrder = (left: VynAiObservedActivity, right: VynAiObservedActivity): number => {
  const [first, second] = [utcIdentity(left.occurred_at), utcIdentity(right.occurred_at)]
  return first < second ? -1 : first > second ? 1 : 0
}

/** All or nothing: one bad step refuses the whole list. */
export const activitySnapshot = later(() =>
  z
    .object({
      schema_version: z.literal(1),
      /** The message that the turn answers. */
      owner_message_id: positiveId,
      /** When the service took the turn up. */
      claimed_at: utc(),
      entries: z.array(step()).max(VYN_AI_ACTIVITY_ENTRY_LIMIT),
      /** Earlier steps were left out. */
      truncated: z.boolean(),
    })
    .refine(({ entries }) => allDifferent(entries.map(entry => entry.id)))
    .refine(({ claimed_at, entries }) =>
      entries.every(entry => utcIdentity(entry.occurred_at) >= utcIdentity(claimed_at)),
    )
    .transform(snapshot => ({ ...snapshot, entries: snapshot.entries.toSorted(activityOrder) })),
)

export type VynAiActivitySnapshot = Described<typeof activitySnapshot>

export const normalizeVynAiObservedActivity = (value: unknown): VynAiObservedActivity | null => accept(step(), value)

/** Null also when the steps belong to another turn than the expected one. */
export const normalizeVynAiActivitySnapshot = (
  value: unknown,
  ownerMessageId?: number,
  claimedAt?: string,
): VynAiActivitySnapshot | null => {
  const snapshot = accept(activitySnapshot(), value)
  if (!snapshot || (ownerMessageId !== undefined && snapshot.owner_message_id !== ownerMessageId)) return null
  return claimedAt === undefined || utcIdentity(snapshot.claimed_at) === utcIdentity(claimedAt) ? snapshot : null
}
