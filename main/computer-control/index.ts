import type { RealtimeService } from '../assistant/index.ts'
import type { LiveWindow, Log, Requests } from '../core/index.ts'
import type { VynAiAccess } from '../session/index.ts'

export interface ComputerControlOptions {
  getWindow: LiveWindow
  access: VynAiAccess
  realtime: RealtimeService
  log: Log
}

export interface ComputerControl {
  readonly service: {
    /** The kill switch: stops the running desktop action and resolves when that is done. */
    stop(): Promise<void>
    setMode(mode: 'off'): Promise<void>
    revokeGrants(): Promise<void>
  }
  dispose(): void | Promise<void>
}

/** This build controls no computer: no action runs, no grant exists, and the mode is always "off". */
export const createComputerControl = (_options: ComputerControlOptions): ComputerControl => ({
  service: {
    stop: async () => {},
    setMode: async () => {},
    revokeGrants: async () => {},
  },
  dispose() {},
})

export const registerComputerControlIpc = (_requests: Requests, _control: ComputerControl): void => {}
