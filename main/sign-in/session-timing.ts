import type { DesktopSession } from '../identity/index.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/** How long before its end a workspace's device session is renewed. */
const SESSION_RENEWAL_WINDOW_MS = 7 * DAY
/** The same for a Vyn POS session, and for the assistant's proof of either. */
export const VYN_SESSION_RENEWAL_WINDOW_MS = 5 * MINUTE

type Expiring = Pick<DesktopSession, 'expiresAt' | 'backend'>

/** How long a credential is left alone: a short-lived one for half of its life, if it is known when that began. */
export const firstHalfRemainingMs = (expiry: number, now: number, grantedAt: number | undefined): number =>
  grantedAt === undefined ? 0 : Math.max(0, (grantedAt + expiry) / 2 - now)

/**
 * Milliseconds until the session should be renewed; null for one that does not end. `grantedAt` is the time at which the
 * server gave its token, where that is known.
 */
export const sessionRenewalDelay = (
  { expiresAt, backend }: Expiring,
  now: number,
  grantedAt?: number,
): number | null => {
  if (expiresAt === undefined) return null
  const expiry = Date.parse(expiresAt)
  if (Number.isNaN(expiry)) return 0
  const due = expiry - now - (backend === 'vyn' ? VYN_SESSION_RENEWAL_WINDOW_MS : SESSION_RENEWAL_WINDOW_MS)
  return Math.max(due, firstHalfRemainingMs(expiry, now, grantedAt))
}
