import { fields } from '../../../shared/plain-checks.ts'

/** The part of a grant that lets a connection in. The ticket is good for one, and goes nowhere else. */
export interface VoiceAccess {
  session_id: string
  ticket: string
  websocket_url: string
}

/** Names a session or a piece of speech at the service. */
export const isVoiceItemId = (value: unknown): value is string =>
  typeof value === 'string' && /^[A-Za-z0-9][A-Za-z0-9._:-]{0,127}$/.test(value)

/** Null when the grant can't be used, or not any more. The address is still to be checked. */
export const usableAccess = (grant: unknown, now: number): VoiceAccess | null => {
  const { session_id, ticket, expires_at, websocket_url } = fields(grant)
  const isUsable =
    isVoiceItemId(session_id) &&
    typeof ticket === 'string' &&
    ticket.length >= 16 &&
    ticket.length <= 8_192 &&
    typeof expires_at === 'string' &&
    Date.parse(expires_at) > now
  return isUsable ? { session_id, ticket, websocket_url: String(websocket_url) } : null
}

/** The address, when it is the voice service of the assistant's own host: whoever answers there gets the ticket. */
export const trustedLiveVoiceUrl = (address: string, trustedOrigin: string): string => {
  if (!URL.canParse(address) || !URL.canParse(trustedOrigin))
    throw new Error('Live voice returned an invalid connection.')
  const url = new URL(address)
  const trusted = new URL(trustedOrigin)
  const isTrusted =
    trusted.protocol === 'https:' &&
    url.protocol === 'wss:' &&
    url.host === trusted.host &&
    url.pathname === '/vyn-ai/live-voice' &&
    url.username === '' &&
    url.password === '' &&
    // A lone "?" or "#" leaves both parts empty.
    !/[?#]/.test(address)
  if (!isTrusted) throw new Error('Live voice returned an untrusted connection.')
  return url.href
}
