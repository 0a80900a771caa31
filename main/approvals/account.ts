import { sha256 } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { isSessionExpired } from '../sign-in/index.ts'

/**
 * Names the account whose approvals and settings are meant; null for one that has none. A renewal of its session keeps
 * the name, which is stored, so its form must not change.
 */
export const approvalPreferenceScope = (session: DesktopSession | null, now: number): string | null => {
  if (session?.backend !== 'erpnext' || isSessionExpired(session, now)) return null
  return sha256(JSON.stringify([session.siteUrl, session.user.id, session.deviceId]))
}
