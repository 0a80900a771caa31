import type { Sender, Stop } from '../../platform/index.ts'
import type { LiveWindow } from '../core/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import type { AudioSessionArbiter } from './audio-session-arbiter.ts'
import { assertVoiceConversationsAvailable } from './availability.ts'

export interface VoiceShortcutOptions {
  access: VynAiAccess
  audio: AudioSessionArbiter
  getWindow: LiveWindow
  showWindow(): void
  storeBuild: boolean
}

export interface VoiceShortcutService {
  initialize(): Promise<void>
  readonly keepsProcessAlive: boolean
  onStatus(listener: (status: unknown) => void): Stop
}

export interface VoiceShortcutRuntime {
  readonly service: VoiceShortcutService
  assertAudioAllowed(): void
  /** Takes the pending request that the shortcut made; there is none without a shortcut. */
  consumeShortcut(requestId: string, from: Sender): boolean
  dispose(): void
}

/** This build has no global voice shortcut: nothing is registered, and nothing keeps the process alive for it. */
export const createVoiceShortcutRuntime = (options: VoiceShortcutOptions): VoiceShortcutRuntime => ({
  service: {
    initialize: async () => {},
    keepsProcessAlive: false,
    onStatus: () => () => {},
  },
  assertAudioAllowed: () => assertVoiceConversationsAvailable(options.storeBuild),
  consumeShortcut: () => false,
  dispose() {},
})
