// Who is signed in, as every feature may know it.
export { PermissionDeniedError, SessionExpiredError } from './failures.ts'
export * from './same-account.ts'
export { type DesktopSession, isSessionExpired, type VynLocation, type VynProof } from './session-record.ts'
