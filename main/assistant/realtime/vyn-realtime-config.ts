// What the Vyn POS service says of its live connections. Only what it must say is accepted: another host, port or
// channel would carry the session's credentials or somebody else's business.

import { isRecord, positiveId, z } from '../../../shared/checks.ts'
import { settings } from '../../../shared/settings.ts'

export const vynRealtimePath = `${settings.vynApiPath}/realtime`
export const BUSINESS_EVENT = 'orvanta.event'

export interface VynRealtimeConfig {
  appKey: string
  host: string
  /** The business's own. */
  channel: string
}

/** The record inside an answer of the service. */
export const vynEnvelopeData = (body: unknown): Record<string, unknown> => {
  if (isRecord(body) && body.ok === true && isRecord(body.data)) return body.data
  throw new Error('Vyn returned an invalid realtime response.')
}

export const vynRealtimeConfig = (body: unknown, businessId: number, expectedHost: string): VynRealtimeConfig => {
  const channel = `private-business.${businessId}`
  const answer = z
    .object({
      protocol: z.literal('pusher-v7'),
      app_key: z.string().regex(/^[\w-]{8,200}$/),
      host: z.literal(expectedHost),
      port: z.literal(443),
      secure: z.literal(true),
      path: z.literal('/app'),
      auth_endpoint: z.literal(`${vynRealtimePath}/auth`),
      channel: z.literal(channel),
      event: z.literal(BUSINESS_EVENT),
      business_id: z.literal(businessId).optional(),
      user_id: positiveId.optional(),
      vyn_ai_channel: z.string().optional(),
      vyn_ai_event: z.literal('vyn-ai.event').optional(),
    })
    .refine(
      ({ user_id, vyn_ai_channel }) =>
        vyn_ai_channel === undefined || (user_id !== undefined && vyn_ai_channel === `${channel}.user.${user_id}`),
    )
    .safeParse(vynEnvelopeData(body))
  if (!answer.success || businessId <= 0) throw new Error('Vyn returned an invalid realtime configuration.')
  return { appKey: answer.data.app_key, host: answer.data.host, channel }
}
