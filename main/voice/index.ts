export { AudioSessionArbiter } from './audio-session-arbiter.ts'
export {
  registerLiveVoiceIpc,
  registerVoiceIpc,
  VoiceEngine,
  VoiceModelStore,
  VoiceNoteStore,
} from './local-voice.ts'
export {
  createVoiceShortcutRuntime,
  type VoiceShortcutService,
} from './voice-shortcut-runtime.ts'
