export {
  DEVELOPER_MODE_NEEDS_SIGN_IN,
  VYN_AI_ASSERTION_STALE,
  VynAiSessionInvalidError,
  VynAiUnavailableError,
} from './failures.ts'
export { RealtimeService } from './realtime-service.ts'
export { registerAssistant } from './requests/index.ts'
export { createVynAiService, type VynAiService } from './vyn-ai-service.ts'
