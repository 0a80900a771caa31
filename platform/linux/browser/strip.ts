import { randomUUID } from 'node:crypto'
import type { Strip, StripOptions } from '../../index.ts'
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
    const link = event.isTrusted && event.target instanceof Element ? event.target.closest('a[href]') : null
    if (link) tell(link.href)
  }, true)
  for (const name of ['auxclick', 'contextmenu', 'dragstart', 'dragover', 'drop', 'keydown'])
    addEventListener(name, hold, true)
}`

/** The page's window is taken with the first show and kept for the next ones. */
export class TopStrip implements Strip {
  private readonly binding = `orvanta-${randomUUID()}`
  private opening: Promise<NativePage> | null = null
  /** Counts what was asked for: only the last of it is done. */
  private wish = 0

  constructor(
    private readonly host: BrowserHost,
    private readonly options: StripOptions,
  ) {}

  async show(html: string, height: number): Promise<void> {
    const wish = ++this.wish
    this.opening ??= this.open().catch(failure => {
      this.opening = null
      throw failure
    })
    const page = await this.opening
    if (wish !== this.wish) return
    const loaded = new Promise<void>(resolve => {
      const stop = page.session.on('Page.loadEventFired', () => {
        stop()
        resolve()
      })
    })
    await page.session.send('Page.navigate', { url: `data:text/html;charset=utf-8,${encodeURIComponent(html)}` })
    await Promise.race([loaded, page.gone])
    const density = await page.density
    if (wish === this.wish) await page.display.showOnTop(page.window, Math.round(height * density))
  }

  hide(): void {
    this.wish++
    this.opening?.then(
      page => page.display.hide(page.window),
      () => undefined, // It never opened.
    )
  }

  close(): void {
    this.wish++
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
      if (this.opening === opening) this.opening = null
    })
    page.crashed.add(() => page.close())
    const worldName = this.binding
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name === this.binding) this.options.onLink(payload)
    })
    const { background } = this.options
    const [r, g, b] = [1, 3, 5].map(at => Number.parseInt(background.slice(at, at + 2), 16)) as [number, number, number]
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color: { r, g, b, a: 1 } })
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: true })
    session.tell('Page.enable')
    session.tell('Runtime.enable')
    session.tell('Runtime.addBinding', { name: this.binding, executionContextName: worldName })
    await session.send('Page.addScriptToEvaluateOnNewDocument', { worldName, source: guard(this.binding) })
    return page
  }
}
