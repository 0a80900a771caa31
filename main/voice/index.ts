export {
  type ApprovalVoiceControl,
  type ApprovalVoiceEvent,
  type ApprovalVoiceOptions,
  ApprovalVoiceRelay,
} from './approval-voice-relay.ts'
export { type AudioLease, AudioSessionArbiter } from './audio-session-arbiter.ts'
export { assertVoiceConversationsAvailable } from './availability.ts'
export { registerLiveVoiceIpc } from './live/register-live-voice.ts'
export { VoiceModelStore } from './models/model-store.ts'
export { unpackInThread } from './models/unpack-thread.ts'
export { VoiceNoteStore } from './notes/note-store.ts'
export { PageMicrophone } from './page-microphone.ts'
export { openVoiceSocket } from './relay/index.ts'
export type { VoiceShortcutService } from './shortcut/shortcut-service.ts'
export {
  createVoiceShortcutRuntime,
  type VoiceShortcutRuntime,
} from './shortcut/voice-shortcut-runtime.ts'
export { registerVoiceIpc } from './speech/register-voice.ts'
export { startSpeechProcess } from './speech/start-speech-process.ts'
export { VoiceEngine } from './speech/voice-engine.ts'
