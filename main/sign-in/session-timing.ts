import type { DesktopSession } from '../identity/index.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** How long before its end a workspace's device session is renewed. */
const SESSION_RENEWAL_WINDOW_MS = 7 * DAY
/** The same for a Vyn POS session, and for the assistant's proof of either. */
export const VYN_SESSION_RENEWAL_WINDOW_MS = 5 * MINUTE

type Expiring = Pick<DesktopSession, 'expiresAt' | 'backend'>

export const isSessionExpired = ({ expiresAt }: Pick<Expiring, 'expiresAt'>, now: number): boolean =>
  // An unreadable time compares as false, and then the session counts as expired.
  expiresAt !== undefined && !(Date.parse(expiresAt) > now)

/** Milliseconds until the session should be renewed; null for one that does not end. */
export const sessionRenewalDelay = ({ expiresAt, backend }: Expiring, now: number): number | null => {
  if (expiresAt === undefined) return null
  const expiry = Date.parse(expiresAt)
  if (Number.isNaN(expiry)) return 0
  return Math.max(0, expiry - now - (backend === 'vyn' ? VYN_SESSION_RENEWAL_WINDOW_MS : SESSION_RENEWAL_WINDOW_MS))
}
