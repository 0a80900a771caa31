import type { DesktopSession } from '../identity/index.ts'
import { firstHalfRemainingMs, VYN_SESSION_RENEWAL_WINDOW_MS } from '../sign-in/index.ts'

/** The oldest exchange that the service accepts for Developer Mode, with a margin. */
const VYN_DEVELOPER_MODE_ASSERTION_MAX_AGE_MS = 55 * 60_000

/** 0 also for a proof that is missing, incomplete or has no readable end. */
export const vynProofRemainingMs = ({ vyn }: DesktopSession, now: number): number => {
  if (!vyn?.access_token || !vyn.session_id || !vyn.device_id) return 0
  const expiry = Date.parse(vyn.expires_at)
  return Number.isNaN(expiry) ? 0 : Math.max(0, expiry - now)
}

/** `grantedAt` is the time at which the service gave the proof, where that is known. */
export const vynProofNeedsExchange = (session: DesktopSession, now: number, grantedAt?: number): boolean => {
  const remaining = vynProofRemainingMs(session, now)
  return remaining <= VYN_SESSION_RENEWAL_WINDOW_MS && firstHalfRemainingMs(now + remaining, now, grantedAt) === 0
}

export const enterpriseExchangeIsStale = ({ vyn }: DesktopSession, now: number): boolean =>
  // An unreadable time compares as false, and then the exchange counts as stale.
  !(now - Date.parse(vyn?.exchanged_at ?? '') <= VYN_DEVELOPER_MODE_ASSERTION_MAX_AGE_MS)
