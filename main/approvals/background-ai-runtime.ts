/*
 * Decides whether the process stays alive, whether a window is shown at launch, and what has to
 * finish before the first quit. The voice shortcut and the approval alerts can each keep the
 * process alive on their own, until dispose is called.
 */
import type { LifeCycle, Stop } from '../../platform/index.ts'
import type { RealtimeService } from '../assistant/index.ts'
import { backgroundLaunch, type Clock, type LiveWindow, type Requests } from '../core/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import type { VoiceShortcutService } from '../voice/index.ts'
import type { DocumentWorkNotifications } from './document-work-notifications.ts'
import { holdFirstQuit } from './quit-hold.ts'

export interface BackgroundAiOptions {
  access: VynAiAccess
  realtime: RealtimeService
  getWindow: LiveWindow
  showWindow(): void
  /** Stops whatever else acts on the computer for the user. */
  stopOtherAutomation(): Promise<void>
  documentNotifications: DocumentWorkNotifications
  voiceShortcut: VoiceShortcutService
  approvalAlerts: {
    keepsProcessAlive(): boolean
    onStatus(listener: (status: unknown) => void): Stop
    activate(details: unknown): boolean
  }
  life: LifeCycle
  arguments: readonly string[]
  clock: Clock
}

export interface BackgroundAiRuntime {
  initialize(): Promise<void>
  keepsProcessAlive(): boolean
  shouldShowWindow(): boolean
  dispose(): void
}

/** Background assistance is not in this build: what is left is to stop other automation before the process ends. */
export const createBackgroundAiRuntime = (_requests: Requests, options: BackgroundAiOptions): BackgroundAiRuntime => {
  let disposed = false
  // The hold is placed as soon as the runtime is built, without waiting for initialize, and lasts
  // until dispose releases it.
  const releaseQuit = holdFirstQuit(options.life, options.clock, () => options.stopOtherAutomation())
  return {
    initialize: async () => {},
    // Both are asked anew at each call, so a change in either counts at once. After dispose the
    // answer is false whatever they say.
    keepsProcessAlive: () =>
      !disposed && (options.voiceShortcut.keepsProcessAlive || options.approvalAlerts.keepsProcessAlive()),
    shouldShowWindow: () => !backgroundLaunch(options.arguments),
    dispose() {
      disposed = true
      releaseQuit()
    },
  }
}
