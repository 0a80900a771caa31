export { VynAiSessionInvalidError, VynAiUnavailableError } from './failures.ts'
export { type AuthExpiryHandler, RealtimeService, type VynAiReconcileHandler } from './realtime-service.ts'
export { VynAiService } from './vyn-ai-service.ts'
