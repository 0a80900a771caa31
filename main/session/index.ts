// What the features above may use of the signed-in session.

export type { VynAiAccess } from './ai-access.ts'
export { registerIpc, type SessionParts } from './register.ts'
export { registerAccountDeletion } from './register-account-deletion.ts'
