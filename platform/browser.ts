// The visible half of the platform: what its two implementations are given and what they give back.

import type { ApplicationMenu, AppWindow, Facts, Screens, Windows } from './index.ts'

export interface BrowserContext {
  facts: Facts
  log(message: string, context?: Record<string, unknown>): void
  /** The last window is gone. */
  onWindowsClosed(): void
  /** Chosen in the menu, or the desktop has ended. */
  quit(): void
}

export interface Browser {
  readonly screens: Screens
  readonly windows: Windows
  readonly menu: ApplicationMenu
  /** Closes every window without telling `onWindowsClosed`, and ends whatever served them. */
  close(): Promise<void>
}

/** The owner of a native dialog, as the window system names it. */
export type NativeWindow = (window: AppWindow) => number | null
