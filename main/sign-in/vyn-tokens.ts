/*
 * Moves Vyn credentials between the service's answer, the checked token set the code works with,
 * and the proof stored in a session. Answer and proof use the same field names and pass the same
 * field checks; one empty text discards the set. A bad answer throws, whereas a bad or expired
 * proof gives null and leaves the decision to the caller.
 */
import { boundedPositiveInteger, type Fields, fields, isRecord, UUID_V4_PATTERN } from '../../shared/checks.ts'
import type { DesktopSession, VynProof } from '../identity/index.ts'
import { VynApiError } from './auth-failures.ts'
import {
  absoluteExpiry,
  boundedAccessToken,
  futureAbsoluteExpiry,
  matching,
  VYN_REFRESH_TOKEN_MAXIMUM_SECONDS,
  VYN_SECRET_PATTERN,
} from './session-rules.ts'

const ACCESS_TOKEN_MAXIMUM_SECONDS = 604_800

/** A credential of the Vyn POS service that has passed its checks. */
export interface VynTokenSet {
  accessToken: string
  refreshToken: string
  sessionId: string
  deviceId: string
  /**
   * Kept as text because storedVynTokens compares it with the session's own copy by equality.
   */
  expiresAt: string
  refreshExpiresAt: string
}

const credentials = (record: Fields) => ({
  accessToken: boundedAccessToken(record.access_token),
  refreshToken: matching(record.refresh_token, 256, VYN_SECRET_PATTERN),
  sessionId: matching(record.session_id, 64, UUID_V4_PATTERN),
  deviceId: matching(record.device_id, 64, UUID_V4_PATTERN),
})

const isComplete = (texts: Record<string, string>): boolean => Object.values(texts).every(text => text !== '')

export const parseVynTokens = (answer: unknown, now: number): VynTokenSet => {
  const record = fields(answer)
  const texts = credentials(record)
  const lifetime = boundedPositiveInteger(record.expires_in, ACCESS_TOKEN_MAXIMUM_SECONDS)
  const refreshLifetime = boundedPositiveInteger(record.refresh_expires_in, VYN_REFRESH_TOKEN_MAXIMUM_SECONDS)
  const bearer = record.token_type === undefined || record.token_type === 'Bearer'
  // Equal lifetimes are refused too: with 3600 seconds for both, the refresh token could not
  // outlive the access token it has to replace.
  if (!isComplete(texts) || lifetime === 0 || refreshLifetime <= lifetime || !bearer)
    throw new VynApiError('Vyn did not return a valid device-bound token set.')
  // Seconds become milliseconds: a lifetime of 3600 adds 3,600,000 to now.
  const after = (seconds: number) => new Date(now + seconds * 1_000).toISOString()
  return { ...texts, expiresAt: after(lifetime), refreshExpiresAt: after(refreshLifetime) }
}

export const nestedVynTokens = (data: Fields, now: number): VynTokenSet => {
  if (!isRecord(data.tokens)) throw new VynApiError('Vyn did not return a valid token set.')
  return parseVynTokens(data.tokens, now)
}

/** The credential inside a proof while it can still be used or renewed. */
const parsedStoredVynTokens = (proof: VynProof | undefined, now: number): VynTokenSet | null => {
  if (!proof) return null
  const tokens = {
    ...credentials({ ...proof }),
    expiresAt: absoluteExpiry(proof.expires_at),
    refreshExpiresAt: futureAbsoluteExpiry(proof.refresh_expires_at, now),
  }
  // The current time goes to the refresh expiry alone; the access token's expiry has to be the
  // earlier of the two.
  return isComplete(tokens) && Date.parse(tokens.refreshExpiresAt) > Date.parse(tokens.expiresAt) ? tokens : null
}

export const storedVynTokens = (session: DesktopSession, now: number): VynTokenSet | null => {
  if (session.backend !== 'vyn' || session.vyn?.source === 'enterprise') return null
  const tokens = parsedStoredVynTokens(session.vyn, now)
  // Both copies must agree: a session whose token was replaced without its proof gives null.
  return tokens?.accessToken === session.token && tokens.expiresAt === session.expiresAt ? tokens : null
}

export const storedEnterpriseVynTokens = ({ backend, vyn }: DesktopSession, now: number): VynTokenSet | null => {
  const assistantOnly =
    vyn?.source === 'enterprise' && vyn.business_id === 0 && Array.isArray(vyn.locations) && vyn.locations.length === 0
  return backend === 'erpnext' && assistantOnly ? parsedStoredVynTokens(vyn, now) : null
}

export const stripInvalidEnterpriseVynProof = (session: DesktopSession, now: number): DesktopSession => {
  // A session without a proof comes back as the same object. One with backend vyn fails the
  // enterprise check and loses its proof as well.
  if (!session.vyn || storedEnterpriseVynTokens(session, now)) return session
  const { vyn: _, ...rest } = session
  return rest
}

/**
 * The inverse of what credentials reads. Spread over an older proof, it replaces these six fields
 * and keeps business_id and locations.
 */
export const proofCredentials = (tokens: VynTokenSet) => ({
  access_token: tokens.accessToken,
  refresh_token: tokens.refreshToken,
  session_id: tokens.sessionId,
  device_id: tokens.deviceId,
  expires_at: tokens.expiresAt,
  refresh_expires_at: tokens.refreshExpiresAt,
})
