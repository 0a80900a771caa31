// What the assistant may do while no window is open, and what it has to ask its user then.

import { allDifferent, isUuid, positiveId, UUID_PATTERN, z } from '../checks.ts'
import { accept, count, type Described, later, text } from './fields.ts'

const MAX_OPTIONS = 20
export const CLARIFICATION_MAX_LENGTH = 8_000

export const clarificationUuid = isUuid

const policy = later(() =>
  z.object({
    owner_user_id: positiveId,
    business_id: positiveId,
    revision: count,
    background_enabled: z.boolean(),
    background_paused: z.boolean(),
    notification_policy: z.literal('clarifications_only'),
  }),
)

const clarification = later(() =>
  z.object({
    /** As it was sent: the service is asked for it by the same letters. */
    id: z.string().regex(UUID_PATTERN),
    owner_user_id: positiveId,
    business_id: positiveId,
    chat_id: positiveId,
    message_id: positiveId,
    revision: positiveId,
    state: z.enum(['pending', 'answered', 'cancelled']),
    prompt: text(CLARIFICATION_MAX_LENGTH),
    /** An answer in the user's own words is accepted. */
    allow_custom: z.boolean(),
    account_key: text(240).nullable(),
    options: z
      .array(z.object({ id: text(120), label: text(240) }))
      .max(MAX_OPTIONS)
      .refine(options => allDifferent(options.map(({ id }) => id))),
  }),
)

export type BackgroundPolicy = Described<typeof policy>
export type BackgroundClarification = Described<typeof clarification>

export const normalizeBackgroundPolicy = (value: unknown): BackgroundPolicy | null => accept(policy(), value)

export const normalizeBackgroundClarification = (value: unknown): BackgroundClarification | null =>
  accept(clarification(), value)
