// What the platform gives to the bridge script inside the page. The script is a bundle that defines
// `orvantaBridge.start(shell)`; it runs before the page's own scripts, and the page never sees the shell.

import type { Os, Stop } from './index.ts'

export interface PageShell {
  readonly os: Os
  readonly storeBuild: boolean
  /** Rejects with an error that carries the failure's message and kind. */
  request(channel: string, ...value: [] | [unknown]): Promise<unknown>
  signal(channel: string, value: unknown): void
  listen(channel: string, listener: (...payload: unknown[]) => void): Stop
  /** Where dropped files lie on disk; an empty text for one that has no path. */
  pathsOf(files: readonly unknown[]): Promise<string[]>
  /** Gives the page a global that it cannot change. */
  expose(name: string, value: object): void
}
