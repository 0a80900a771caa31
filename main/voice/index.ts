export { type AudioLease, AudioSessionArbiter } from './audio-session-arbiter.ts'
export { assertVoiceConversationsAvailable } from './availability.ts'
export {
  registerLiveVoiceIpc,
  registerVoiceIpc,
  VoiceEngine,
  VoiceModelStore,
  VoiceNoteStore,
} from './local-voice.ts'
export {
  createVoiceShortcutRuntime,
  type VoiceShortcutRuntime,
  type VoiceShortcutService,
} from './voice-shortcut-runtime.ts'
