// What the Vyn POS service says of its live connections. Only what it must say is accepted: another host, port or
// channel would carry the session's credentials or somebody else's business.

import { isRecord, positiveId, z } from '../../shared/checks.ts'
import { settings } from '../../shared/settings.ts'
import { ForeignAnswerError } from './failures.ts'

export const vynRealtimePath = `${settings.vynApiPath}/realtime`
export const BUSINESS_EVENT = 'orvanta.event'
export const ASSISTANT_EVENT = 'vyn-ai.event'
export const STREAM_EVENT = 'vyn-ai.stream'

export interface VynRealtimeConfig {
  appKey: string
  host: string
  /** The business's own, or for a workspace's user the one that is theirs alone. */
  channel: string
  /** Where the assistant's events come: the same channel, or the user's own beside it. */
  vynAiChannel: string
  businessId: number
  /** Without one, nothing of the assistant is accepted. */
  userId?: number
}

/** The record inside an answer of the service. */
export const vynEnvelopeData = (body: unknown): Record<string, unknown> => {
  if (!isRecord(body) || typeof body.ok !== 'boolean') throw new ForeignAnswerError('That was not the Vyn service.')
  if (body.ok && isRecord(body.data)) return body.data
  throw new Error('Vyn returned an invalid realtime response.')
}

/** @param knownBusinessId Null for a workspace's user, whose business the service alone can name. */
export const vynRealtimeConfig = (
  body: unknown,
  knownBusinessId: number | null,
  expectedHost: string,
): VynRealtimeConfig => {
  const answer = z
    .object({
      protocol: z.literal('pusher-v7'),
      app_key: z.string().regex(/^[\w-]{8,200}$/),
      host: z.literal(expectedHost),
      port: z.literal(443),
      secure: z.literal(true),
      path: z.literal('/app'),
      auth_endpoint: z.literal(`${vynRealtimePath}/auth`),
      channel: z.string(),
      event: z.string(),
      business_id: positiveId.optional(),
      user_id: positiveId.optional(),
      vyn_ai_channel: z.string().optional(),
      vyn_ai_event: z.literal(ASSISTANT_EVENT).optional(),
    })
    .safeParse(vynEnvelopeData(body))
  const refused = () => new Error('Vyn returned an invalid realtime configuration.')
  if (!answer.success) throw refused()

  const { app_key: appKey, host, channel, event, business_id, user_id: userId, vyn_ai_channel } = answer.data
  const businessId = knownBusinessId ?? business_id ?? 0
  const business = `private-business.${businessId}`
  const own = userId === undefined ? null : `${business}.user.${userId}`
  const fits =
    knownBusinessId === null
      ? channel === own && event === ASSISTANT_EVENT && vyn_ai_channel === own
      : channel === business && event === BUSINESS_EVENT && (vyn_ai_channel ?? own) === own
  if (!fits || businessId <= 0 || (business_id ?? businessId) !== businessId) throw refused()
  return { appKey, host, channel, vynAiChannel: vyn_ai_channel ?? channel, businessId, ...(userId && { userId }) }
}
