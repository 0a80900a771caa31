// What other features may use of signing in and of the session.
export type { VynAiAccess } from './ai-access.ts'
export { AuthService } from './auth-service.ts'
export { documentOutputScope } from './fingerprints.ts'
export { registerIpc, type SessionParts } from './register.ts'
export { registerAccountDeletion } from './register-account-deletion.ts'
export { SecureStore } from './secure-store.ts'
export type { DesktopSession, VynLocation, VynProof } from './session-record.ts'
