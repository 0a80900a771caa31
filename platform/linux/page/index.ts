// Runs in every page of a window before the page's own scripts: keeps the page inside its window, and gives the
// bridge its shell. Nothing of it can be reached from the page.

import type { PageShell } from '../../page.ts'
import type { PagePort, PageSettings, Tell } from '../page-protocol.ts'
import { guardConnections } from './connections.ts'
import { drawFrame } from './frame.ts'
import { guard } from './guards.ts'
import { guardMicrophone } from './microphone.ts'
import { connect } from './port.ts'

/** For a page that draws no text, the browser's own word has come by then. */
const TEXT_AT_LATEST_MS = 10_000

/** Tells of the frame that first shows a text, while it is still on its way: the window can come up meanwhile. */
const watchDrawing = (tell: Tell): void => {
  const look = (now: number) => {
    if (document.body?.textContent.trim()) tell('drawn')
    else if (now < TEXT_AT_LATEST_MS) requestAnimationFrame(look)
  }
  requestAnimationFrame(look)
}

/** Starts the page's side, and in it the bridge, if there is one. */
export const start = (settings: PageSettings, bridge: ((shell: PageShell) => void) | null): void => {
  const globals = globalThis as unknown as Record<string, (message: string) => void>
  const take = (name: string) => {
    const speak = globals[name] as (message: string) => void
    delete globals[name]
    return speak
  }
  const speak = take(settings.binding)
  const say = take(settings.guardBinding)
  // A page could reach those of its frames.
  guardConnections()
  if (window.top !== window || location.origin !== settings.origin) return

  const tell: Tell = (what, about) => say(about === undefined ? what : `${what} ${about}`)
  const { port, files, microphone, shell } = connect(speak, settings)
  guard(tell, settings.browserKeys)
  guardMicrophone(microphone)
  watchDrawing(tell)
  if (settings.frameless) drawFrame(tell)
  // The only way to hand the application a function that the page never sees.
  console.debug(settings.binding, port satisfies PagePort, files)
  if (!bridge) return
  try {
    bridge(shell)
  } catch (failure) {
    tell('bridgeFailed', String(failure))
  }
}
