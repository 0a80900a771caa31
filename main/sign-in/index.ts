// What the owner of the signed-in session may use of signing in, of renewing and of the stored session.
export { SessionEndedError } from './auth-failures.ts'
export { AuthService } from './auth-service.ts'
export type { ReplaceToken } from './enterprise-sessions.ts'
export { SecureStore } from './secure-store.ts'
export { toRendererSession } from './session-projections.ts'
export { absoluteExpiry, parseUrl } from './session-rules.ts'
export {
  firstHalfRemainingMs,
  sessionRenewalDelay,
  VYN_SESSION_RENEWAL_WINDOW_MS,
} from './session-timing.ts'
