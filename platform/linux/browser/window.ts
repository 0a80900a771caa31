import { randomUUID } from 'node:crypto'
import type { AppWindow, Facts, Network, Size, Stop, WindowEvents, WindowOptions, WindowState } from '../../index.ts'
import { type MenuAction, perform } from '../../keys.ts'
import { Events } from '../../listeners.ts'
import type { Edge, Told } from '../page-protocol.ts'
import { Conversation } from './conversation.ts'
import { type BrowserHost, type NativePage, onDisplay } from './host.ts'
import { intercept } from './interception.ts'
import type { MessageFiles } from './message-files.ts'
import { type PageBundles, pageScript, readPageBundles } from './page-script.ts'
import { watchResponses } from './responsiveness.ts'
import type { InterceptedScreens } from './screens.ts'

interface WindowContext {
  facts: Facts
  network: Network
  files: MessageFiles
  host: BrowserHost
  screens: InterceptedScreens
  /** What the keys do that the page left alone. */
  menu: ReadonlyMap<string, MenuAction>
  quit(): void
  log(message: string, context?: Record<string, unknown>): void
  openFailed(failure: unknown): void
  /** How long a page may be silent before it counts as unresponsive. */
  patience: number
}

/** Standard items that the browser performs by itself, on their keys. */
const browserRoles = new Set<MenuAction>([
  'reload',
  'toggleDevTools',
  'resetZoom',
  'zoomIn',
  'zoomOut',
  'togglefullscreen',
])

/** How long the browser may take to notice that its window is shown. */
const SETTLING = 250

const SMALLEST: Size = { width: 200, height: 120 }

export class ChromiumWindow implements AppWindow {
  readonly id = randomUUID()
  readonly messages: Conversation
  destroyed = false
  url = ''

  private readonly events = new Events<WindowEvents>()
  private readonly bundles: Promise<PageBundles>
  private readonly opened: Promise<NativePage | null>
  private page: NativePage | null = null
  /** Known soon after the page is there, long before it is shown. */
  private density = 1
  private native = { focused: false, minimized: false, maximized: false }
  private visible = false
  /** How the window is to come back once it is shown. */
  private maximized = false
  private drawn = false
  /** What stands before the first picture of a page. */
  private readonly ground: number
  /** Set while the page has crashed and no other has been drawn. */
  private uncover: Stop | null = null
  /** The browser's error page stands in place of the one that was asked for. */
  private showsError = false
  private origin = ''
  private script: { added: Promise<{ identifier: string }>; source: string } | null = null
  private permitted = false
  /** The user has clicked, and nothing has been opened for it yet. */
  private clicked = false

  constructor(
    private readonly options: WindowOptions,
    private readonly context: WindowContext,
  ) {
    this.ground = Number.parseInt(options.background?.slice(1) ?? 'ffffff', 16)
    this.bundles = readPageBundles(context.facts.applicationRoot, options.bridgeScript)
    this.opened = context.host.take().then(
      page => this.settle(page),
      (failure: unknown) => {
        context.openFailed(failure)
        this.leave()
        return null
      },
    )
    this.messages = new Conversation(
      this,
      context.files,
      {
        told: (what, about) => this.perform(what, about),
        microphone: async open => {
          if (open && this.options.mayListen?.() === false)
            throw new Error('Only a click or a key press of yours can open the microphone.')
          await this.permit(open)
        },
        filesGiven: paths => this.emit('filesGiven', paths),
      },
      context.log,
    )
  }

  get state(): WindowState {
    return { visible: this.visible && !this.destroyed, ...this.native }
  }

  /** The window as the display server names it. */
  get nativeWindow(): number | null {
    return this.page?.window ?? null
  }

  get target(): string | null {
    return this.page?.id ?? null
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...details: WindowEvents[E]) => void): Stop {
    return this.events.on(event, listener)
  }

  async load(url: string): Promise<void> {
    const page = await this.opened
    if (!page || this.destroyed) return
    const address = this.context.screens.toBrowser(url)
    await this.admit(page, new URL(address).origin)
    await this.navigate(page, address)
  }

  async reload(): Promise<void> {
    const page = await this.opened
    if (!page || this.destroyed) return
    await this.navigate(page, null)
  }

  show(): void {
    if (this.visible) return
    this.visible = true
    this.whenOpened(page => {
      if (!this.visible) return
      const { minimumSize, titleBar } = this.options
      page.display.show(page.window, {
        minimumSize: minimumSize && onDisplay(minimumSize, this.density),
        titleBar: titleBar === 'system',
      })
      if (this.maximized) page.display.maximize(page.window, true)
      // The browser learns a little later that its window can be seen. Told before, it would drop what it has drawn.
      setTimeout(() => page.session.tell('Emulation.setFocusEmulationEnabled', { enabled: false }), SETTLING)
      this.emit('show')
    })
  }

  hide(): void {
    if (!this.visible) return
    this.visible = false
    this.maximized = this.native.maximized
    this.whenOpened(page => {
      if (this.visible) return
      page.display.hide(page.window)
      this.emit('hide')
    })
  }

  focus(): void {
    this.whenOpened(page => page.display.focus(page.window))
  }

  minimize(): void {
    this.whenOpened(page => page.display.minimize(page.window))
  }

  maximize(): void {
    this.maximized = true
    this.whenOpened(page => page.display.maximize(page.window, true))
  }

  restore(): void {
    this.whenOpened(page => {
      if (this.native.minimized) page.display.focus(page.window)
      else {
        this.maximized = false
        page.display.maximize(page.window, false)
      }
    })
  }

  close(): void {
    this.whenOpened(page => page.close())
  }

  closeMicrophone(): void {
    this.permit(false).catch(() => undefined) // The browser has gone.
  }

  setProgress(): void {
    // Desktops have no common way to show it.
  }

  private emit<E extends keyof WindowEvents>(event: E, ...details: WindowEvents[E]): void {
    this.events.emit(event, ...details)
  }

  /** At once where the window is there; else as soon as it is. */
  private whenOpened(act: (page: NativePage) => void): void {
    if (this.destroyed) return
    if (this.page) act(this.page)
    else
      this.opened.then(page => {
        if (page && !this.destroyed) act(page)
      })
  }

  private leave(death: string | null = null): void {
    if (this.destroyed) return
    this.destroyed = true
    this.messages.end()
    if (death !== null) this.emit('crashed', { reason: death, exitCode: -1 })
    this.emit('closed')
  }

  private settle(page: NativePage): NativePage {
    const { session, display, window } = page
    this.page = page
    display.resize(window, this.options.size)
    page.density.then(density => {
      if (density === 1) return
      this.density = density
      display.resize(window, onDisplay(this.options.size, density))
    })
    const stopWatching = display.watch(window, state => this.follow(state))
    const stopPinging = watchResponses(
      session,
      this.context.patience,
      () => this.messages.hasPartner,
      () => this.emit('unresponsive'),
    )
    page.gone.then(death => {
      stopWatching()
      stopPinging()
      this.leave(death)
    })
    page.crashed.add((reason, exitCode) => {
      this.messages.end()
      // In place of the page the browser would show one of its own.
      this.uncover ??= display.cover(window, this.ground)
      this.emit('crashed', { reason, exitCode })
    })

    session.on('Page.frameNavigated', ({ frame }) => {
      if (frame.parentId !== undefined || frame.url.startsWith('data:')) return
      this.showsError = frame.unreachableUrl !== undefined
      if (!this.showsError) this.moveTo(`${frame.url}${frame.urlFragment ?? ''}`)
    })
    session.on('Page.navigatedWithinDocument', ({ frameId, url }) => {
      if (frameId === page.id) this.moveTo(url)
    })
    session.on('Page.loadEventFired', () => {
      if (this.url !== '' && !this.showsError) this.emit('loaded')
    })
    session.on('Page.lifecycleEvent', ({ name, frameId }) => {
      if (name !== 'firstPaint' || frameId !== page.id) return
      this.uncover?.()
      this.uncover = null
      this.becomeReady()
    })
    session.on('Page.windowOpen', ({ url, userGesture }) => {
      if (userGesture && this.clicked) this.openOutside(url)
    })
    session.tell('Page.enable')
    this.messages.attach(page)
    session.tell('Page.setLifecycleEventsEnabled', { enabled: true })
    // Otherwise the browser draws nothing before the window is shown, and "ready" would never come.
    session.tell('Emulation.setFocusEmulationEnabled', { enabled: !this.visible })
    const { ground } = this
    const color = { r: ground >> 16, g: (ground >> 8) & 255, b: ground & 255, a: 1 }
    session.tell('Emulation.setDefaultBackgroundColorOverride', { color })
    intercept({
      session,
      frame: page.id,
      screens: this.context.screens,
      icon: this.options.icon,
      network: this.context.network,
      origin: () => this.origin,
      prepared: async () => void (await this.script?.added),
      mayNavigate: url => this.mayNavigate(url),
      failed: failure => this.emit('loadFailed', failure),
    })
    return page
  }

  private becomeReady(): void {
    if (this.url === '' || this.drawn) return
    this.drawn = true
    this.emit('ready')
  }

  /** Gives the page its script, which holds for one origin and knows the menu's keys. */
  private async admit(page: NativePage, origin: string): Promise<void> {
    const { facts, menu } = this.context
    const { session } = page
    const bundles = await this.bundles
    const source = pageScript(bundles, {
      binding: this.messages.binding,
      guardBinding: this.messages.guardBinding,
      origin,
      os: facts.os,
      storeBuild: facts.storeBuild,
      browserKeys: [...menu].filter(([, action]) => browserRoles.has(action)).map(([keys]) => keys),
      frameless: this.options.titleBar !== 'system',
    })
    if (this.script?.source === source) return
    if (this.script) session.tell('Page.removeScriptToEvaluateOnNewDocument', await this.script.added)
    this.origin = origin
    this.permit(false).catch(() => undefined) // The browser has gone.
    // Not waited for here: the browser may set out for the page meanwhile, which gets its document only after this.
    const added = session.send('Page.addScriptToEvaluateOnNewDocument', { source })
    added.catch(() => undefined)
    this.script = { added, source }
    if (bundles.failure) this.emit('bridgeFailed', bundles.failure)
  }

  /** Goes where the application wants, and waits until the page is there or has failed to come. */
  private async navigate(page: NativePage, url: string | null): Promise<void> {
    const { session } = page
    const isFirst = this.url === ''
    const hadCrashed = this.uncover !== null
    const stops: Stop[] = []
    let failed = false
    const arrived = new Promise<void>(resolve => {
      stops.push(
        this.on('loaded', resolve),
        this.on('closed', resolve),
        this.on('crashed', () => resolve()),
      )
      stops.push(
        this.on('loadFailed', ({ mainFrame }) => {
          failed ||= mainFrame
          if (mainFrame) resolve()
        }),
      )
    })
    this.permitted = true
    try {
      if (url === null) await session.send('Page.reload')
      else {
        const { loaderId, errorText } = await session.send('Page.navigate', { url })
        if (errorText && !failed) {
          const address = this.context.screens.fromBrowser(url)
          this.emit('loadFailed', { code: -2, description: errorText, url: address, mainFrame: true })
        }
        // Another place in the same document loads nothing.
        if (!loaderId) return
      }
      await arrived
      // After a crash the page would otherwise not get the keys.
      if (hadCrashed) session.tell('Page.bringToFront')
      // Nobody shall get back to the empty page that came first.
      if (isFirst && this.url !== '' && !this.destroyed) await session.send('Page.resetNavigationHistory')
    } catch (failure) {
      if (!this.destroyed) throw failure
    } finally {
      this.permitted = false
      for (const stop of stops) stop()
    }
  }

  private mayNavigate(url: string): boolean {
    const { permitted } = this
    this.permitted = false
    return permitted || this.options.mayNavigate(this.context.screens.fromBrowser(url), this.url)
  }

  private moveTo(url: string): void {
    this.url = this.context.screens.fromBrowser(url)
    this.emit('navigated', this.url)
  }

  private follow(state: Omit<WindowState, 'visible'>): void {
    const before = this.native
    this.native = state
    if (state.focused !== before.focused) this.emit(state.focused ? 'focus' : 'blur')
    if (state.minimized !== before.minimized) this.emit(state.minimized ? 'minimize' : 'restore')
  }

  /** All that a page may do beside showing itself; what isn't named here is refused. */
  private async permit(listening: boolean): Promise<void> {
    const browser = this.context.host.connection?.browser
    const permissions: ('audioCapture' | 'clipboardSanitizedWrite')[] = ['clipboardSanitizedWrite']
    if (listening) permissions.push('audioCapture')
    await browser?.send('Browser.grantPermissions', { origin: this.origin, permissions })
  }

  private openOutside(url: string): void {
    this.clicked = false
    this.options.onOpenWindow(this.context.screens.fromBrowser(url))
  }

  private perform(what: Told, about: string): void {
    const { page } = this
    if (!page) return
    if (what === 'clicked') this.clicked = true
    if (what === 'clicked' || what === 'pressed') this.emit('pressed')
    else if (what === 'open') this.openOutside(about)
    else if (what === 'key') this.press(about)
    else if (what === 'drawn') this.becomeReady()
    else if (what === 'toggleMaximized') page.display.maximize(page.window, !this.native.maximized)
    else if (what === 'drag') this.pull(page, null)
    else if (what === 'resize') this.pull(page, about as Edge)
    else this.emit('bridgeFailed', { path: this.options.bridgeScript ?? '', message: about })
  }

  private pull({ display, window }: NativePage, edge: Edge | null): void {
    if (edge === null && this.native.maximized) return
    // It ends early when the window goes.
    display.drag(window, edge, onDisplay(this.options.minimumSize ?? SMALLEST, this.density)).catch(() => undefined)
  }

  private press(keys: string): void {
    perform(this.context.menu.get(keys), this, this.context)
  }
}
