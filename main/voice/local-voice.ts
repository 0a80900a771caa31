import type { Worker } from 'node:worker_threads'
import type { Stop } from '../../platform/index.ts'
import type { LiveWindow, Log, Requests } from '../core/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import type { AudioSessionArbiter } from './audio-session-arbiter.ts'
import type { VoiceShortcutRuntime } from './voice-shortcut-runtime.ts'

// On-device and live voice as start-up knows them. Neither is in this build yet: no request is registered, so the
// screens are told that it is not available, and no worker is ever started.

/** The client of the speech worker, which is started on first use. */
export class VoiceEngine {
  constructor(readonly options: { spawn: () => Worker; log: Log }) {}

  async dispose(): Promise<void> {}
}

export class VoiceModelStore {
  constructor(readonly options: { root: string; log: Log }) {}
}

export class VoiceNoteStore {
  constructor(readonly folder: string) {}
}

type AudioGuards = { audio: AudioSessionArbiter } & Pick<VoiceShortcutRuntime, 'assertAudioAllowed'>

export interface VoiceIpcOptions extends AudioGuards {
  engine: VoiceEngine
  models: VoiceModelStore
  notes: VoiceNoteStore
  getWindow: LiveWindow
  log: Log
}

export const registerVoiceIpc = (_requests: Requests, _options: VoiceIpcOptions): Stop => {
  return () => {}
}

export const registerLiveVoiceIpc = (
  _requests: Requests,
  _access: VynAiAccess,
  _getWindow: LiveWindow,
  _options: AudioGuards & Pick<VoiceShortcutRuntime, 'consumeShortcut'>,
): Stop => {
  return () => {}
}
