import type { DesktopSession } from '../identity/index.ts'
import { isSessionExpired } from '../sign-in/index.ts'

/**
 * Names the signed-in assistant account, with all that decides what it may do, as one text; null without one. Stored
 * preferences carry its digest, so its form must not change.
 */
export const voiceSessionIdentity = (session: DesktopSession | null, now: number): string | null => {
  if (!session?.vyn || isSessionExpired(session, now)) return null
  const { backend, siteUrl, user, deviceId, vyn, permissions } = session
  const values = [backend, siteUrl, user?.id, deviceId, vyn.source, vyn.business_id, [...(permissions ?? [])].sort()]
  return JSON.stringify(values.map(value => value ?? null))
}
