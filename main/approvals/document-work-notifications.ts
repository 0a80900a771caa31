import type { RealtimeService } from '../assistant/index.ts'
import type { LiveWindow, Requests } from '../core/index.ts'
import type { VynAiAccess } from '../session/index.ts'

export interface DocumentWorkOptions {
  access: VynAiAccess
  realtime: RealtimeService
  getWindow: LiveWindow
  showWindow(): void
}

export interface DocumentWorkNotifications {
  initialize(): Promise<void>
  /** True when the activated notification was one of its own. */
  activate(details: unknown): boolean
  dispose(): void
}

/** This build notifies of no document work. */
export const createDocumentWorkNotifications = (
  _requests: Requests,
  _options: DocumentWorkOptions,
): DocumentWorkNotifications => ({
  initialize: async () => {},
  activate: () => false,
  dispose() {},
})
