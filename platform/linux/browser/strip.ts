import { randomUUID } from 'node:crypto'
import type { Strip, StripOptions } from '../../index.ts'
import { within } from '../../within.ts'
import type { BrowserHost, NativePage } from './host.ts'

/**
 * Runs beside the page, in a world that its own policy and scripts don't reach. Links would raise a question of the
 * browser's; they are told instead, and nothing else that a hand can do leads anywhere.
 */
const guard = (binding: string) => `{
  const tell = globalThis[${JSON.stringify(binding)}]
  const hold = event => { event.preventDefault(); event.stopImmediatePropagation() }
  addEventListener('click', event => {
    hold(event)
    if (!event.isTrusted) return
    for (const animation of document.getAnimations()) animation.currentTime = 0
    const link = event.target instanceof Element ? event.target.closest('a[href]') : null
    tell(link ? link.href : '')
  }, true)
  for (const name of ['auxclick', 'contextmenu', 'dragstart', 'dragover', 'drop', 'keydown'])
    addEventListener(name, hold, true)
}`

const DRAWING = 1_500
/** Resolves with the second frame: by then the first has been seen. */
const FRAME = {
  expression: 'new Promise(drawn => requestAnimationFrame(() => requestAnimationFrame(() => drawn(0))))',
  awaitPromise: true,
}

/** The page's window is taken with the first show and kept for the next ones. */
export class TopStrip implements Strip {
  private readonly binding = `orvanta-${randomUUID()}`
  private opening: Promise<NativePage> | null = null
  /** Counts what was asked for: only the last of it is done. */
  private wish = 0
  private isHidden = true
  /** What can be seen now. */
  private shown = ''
  private readonly ground: number

  constructor(
    private readonly host: BrowserHost,
    private readonly options: StripOptions,
  ) {
    this.ground = Number.parseInt(options.background.slice(1), 16)
  }

  async show(html: string, height: number): Promise<void> {
    const wish = ++this.wish
    this.isHidden = false
    const content = `${height} ${html}`
    if (content === this.shown && this.opening) {
      // The pointer may be on another display by now, and another window above it.
      const { density, display, window } = await this.opening
      const pixels = Math.round(height * (await density))
      if (wish === this.wish) await display.showOnTop(window, pixels)
      if (this.isHidden) display.hide(window)
      return
    }
    this.shown = ''
    this.opening ??= this.open().catch(failure => {
      this.opening = null
      throw failure
    })
    const page = await this.opening
    if (wish !== this.wish) return
    const { display, session, window } = page
    const loaded = new Promise<void>(resolve => {
      const stop = session.on('Page.loadEventFired', () => {
        stop()
        resolve()
      })
    })
    await session.send('Page.navigate', { url: `data:text/html;charset=utf-8,${encodeURIComponent(html)}` })
    await Promise.race([loaded, page.gone])
    const density = await page.density
    if (wish !== this.wish) return
    // Until the browser has drawn at this place the window would be white.
    const uncover = display.cover(window, this.ground)
    try {
      await display.showOnTop(window, Math.round(height * density))
      // It stands there already; a browser that is slow to draw only keeps the plain ground a little longer.
      await within(DRAWING, 'Not drawn yet', session.send('Runtime.evaluate', FRAME)).catch(() => undefined)
    } finally {
      uncover()
    }
    if (wish === this.wish) this.shown = content
    // Hidden while it was on its way.
    else if (this.isHidden) display.hide(window)
  }

  hide(): void {
    this.wish++
    this.shown = ''
    this.isHidden = true
    this.opening?.then(
      page => page.display.hide(page.window),
      () => undefined, // It never opened.
    )
  }

  close(): void {
    this.wish++
    this.shown = ''
    const { opening } = this
    this.opening = null
    opening?.then(
      page => page.close(),
      () => undefined, // It never opened.
    )
  }

  private async open(): Promise<NativePage> {
    const page = await this.host.take()
    const { session } = page
    const opening = this.opening
    page.gone.then(() => {
      if (this.opening !== opening) return
      this.opening = null
      this.shown = ''
    })
    page.crashed.add(() => page.close())
    const worldName = this.binding
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === this.binding) this.options.onLink(payload)
    })
    const { ground } = this
    const color = { r: ground >> 16, g: (ground >> 8) & 255, b: ground & 255, a: 1 }
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color })
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true })
    session.tell('Page.enable')
    session.tell('Runtime.enable')
    session.tell('Runtime.addBinding', { name: this.binding, executionContextName: worldName })
    await session.send('Page.addScriptToEvaluateOnNewDocument', { worldName, source: guard(this.binding) })
    return page
  }
}
