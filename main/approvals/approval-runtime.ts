import type { Stop } from '../../platform/index.ts'
import type { RealtimeService } from '../assistant/index.ts'
import type { LiveWindow, Requests } from '../core/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import type { AudioSessionArbiter } from '../voice/index.ts'

export interface ApprovalRuntimeOptions {
  access: VynAiAccess
  audio: AudioSessionArbiter
  realtime: RealtimeService
  getWindow: LiveWindow
  showWindow(): void
}

export interface ApprovalRuntime {
  readonly inbox: {
    readonly keepsProcessAlive: boolean
    onStatus(listener: (status: unknown) => void): Stop
  }
  /** Never rejects: the inbox status tells what failed. */
  initialize(): Promise<void>
  /** True when the activated notification was one of its own. */
  activate(details: unknown): boolean
  dispose(): void
}

/** This build has no approvals: nothing is fetched, no alert is shown, and its requests are not registered. */
export const createApprovalRuntime = (_requests: Requests, _options: ApprovalRuntimeOptions): ApprovalRuntime => ({
  inbox: { keepsProcessAlive: false, onStatus: () => () => {} },
  initialize: async () => {},
  activate: () => false,
  dispose() {},
})
