// Runs in every page of a window before the page's own scripts: keeps the page inside its window, and gives the
// bridge its shell. Nothing of it can be reached from the page.

import type { PageShell } from '../../page.ts'
import type { PagePort, PageSettings } from '../page-protocol.ts'
import { drawFrame } from './frame.ts'
import { guard } from './guards.ts'
import { connect } from './port.ts'

/** Starts the page's side, and in it the bridge, if there is one. */
export const start = (settings: PageSettings, bridge: ((shell: PageShell) => void) | null): void => {
  const globals = globalThis as unknown as Record<string, unknown>
  const speak = globals[settings.binding] as (message: string) => void
  delete globals[settings.binding]
  if (window.top !== window || location.origin !== settings.origin) return

  const { port, files, send, shell } = connect(speak, settings)
  guard(send, settings.browserKeys)
  if (settings.frameless) drawFrame(send)
  // The only way to hand the application a function that the page never sees.
  console.debug(settings.binding, port satisfies PagePort, files)
  if (!bridge) return
  try {
    bridge(shell)
  } catch (failure) {
    send(['bridgeFailed', String(failure)])
  }
}
