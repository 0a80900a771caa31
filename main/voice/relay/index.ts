// What live conversations and spoken reviews share of their connection to the assistant's voice service.
export { isVoiceItemId, trustedLiveVoiceUrl, usableAccess, type VoiceAccess } from './access.ts'
export { MAX_VOICE_BACKLOG_BYTES, type OpenVoiceSocket, openVoiceSocket, type VoiceSocket } from './voice-socket.ts'

/** From the grant until the service says that the session is ready. */
export const VOICE_CONNECT_LIMIT_MS = 15_000
