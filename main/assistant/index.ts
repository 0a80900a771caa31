export { VynAiSessionInvalidError, VynAiUnavailableError } from './failures.ts'
export { RealtimeService } from './realtime-service.ts'
export { VynAiService } from './vyn-ai-service.ts'
