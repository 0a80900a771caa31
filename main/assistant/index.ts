export type { CommunicationFilters } from './client/mail.ts'
export { VYN_AI_IDEMPOTENCY_KEY } from './client/transport.ts'
export {
  DEVELOPER_MODE_NEEDS_SIGN_IN,
  VYN_AI_ASSERTION_STALE,
  VynAiSessionInvalidError,
  VynAiUnavailableError,
} from './failures.ts'
export { registerAssistant } from './requests/index.ts'
export { createVynAiService, type VynAiService } from './vyn-ai-service.ts'
