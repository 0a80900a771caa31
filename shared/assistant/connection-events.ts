/*
 * Checks a realtime message about a connected account and gives it one fixed shape, or null when
 * it doesn't fit. If connection_id is sent, it must equal id, and only id is passed on. The email
 * falls back to the label and then to null, and user_id is a key of the result only when it was
 * sent.
 */
import { line, positiveId, z } from '../checks.ts'
import { accept, code, type Described, date, later, uuid } from './fields.ts'

const address = line(254).trim()

/** A mail or calendar account of the user was connected, changed, revoked, or wants a new sign-in. */
const connectionEvent = later(() =>
  z
    .object({
      schema_version: z.literal(1).optional(),
      type: z.literal('connection'),
      id: uuid,
      connection_id: uuid.optional(),
      provider: code(40),
      account_email: address.nullish(),
      account_label: address.nullish().catch(null),
      status: z.enum(['active', 'revoked', 'needs_reauth']),
      occurred_at: date.nullish(),
      user_id: positiveId.optional(),
    })
    .refine(({ id, connection_id }) => connection_id === undefined || connection_id === id)
    .transform(({ type, id, provider, account_email, account_label, status, occurred_at, user_id }) => ({
      kind: 'connection' as const,
      schema_version: 1 as const,
      type,
      id,
      provider,
      account_email: account_email ?? account_label ?? null,
      status,
      occurred_at: occurred_at ?? null,
      ...(user_id !== undefined && { user_id }),
    })),
)

export type VynAiConnectionEvent = Described<typeof connectionEvent>

/**
 * A bad account_label is read as null, whereas a bad account_email costs the whole event.
 */
export const normalizeVynAiConnectionRealtimeEvent = (value: unknown): VynAiConnectionEvent | null =>
  accept(connectionEvent(), value)
