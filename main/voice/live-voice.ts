import type { Stop } from '../../platform/index.ts'
import type { LiveWindow, Requests } from '../core/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import type { AudioSessionArbiter } from './audio-session-arbiter.ts'
import type { VoiceShortcutRuntime } from './shortcut/voice-shortcut-runtime.ts'

type AudioGuards = { audio: AudioSessionArbiter } & Pick<VoiceShortcutRuntime, 'assertAudioAllowed' | 'consumeShortcut'>

/** Live voice is not in this build yet: no request is registered, so the screens are told that it is not available. */
export const registerLiveVoiceIpc = (
  _requests: Requests,
  _access: VynAiAccess,
  _getWindow: LiveWindow,
  _options: AudioGuards,
): Stop => {
  return () => {}
}
