/*
 * Plays a whole browser in memory, with windows, pages, screens, menu, documents and strip, so
 * that the program can run without a real one. A window changes its state at once but tells of
 * most changes in a microtask, so callers meet the order of events of something that answers
 * later. Messages between program and page are packed and unpacked on the way and reach the page
 * only while the same document is still loaded. The windows share the menu, the screens and the
 * bridge of their browser, which also tells its context when the last window has gone.
 */
import { failureKind, failureOf } from '../../shared/failures.ts'
import type { Browser, BrowserContext } from '../browser.ts'
import { freeze } from '../freeze.ts'
import type {
  AppWindow,
  PageMessages,
  PdfWindow,
  ScreenRequest,
  ScreenResponse,
  Screens,
  Sender,
  Stop,
  WindowEvents,
  WindowOptions,
  WindowState,
} from '../index.ts'
import { type MenuAction, menuKeys, perform } from '../keys.ts'
import { Events, Listeners } from '../listeners.ts'
import type { PageShell } from '../page.ts'
import { failureText, pack, unpack } from '../wire.ts'

/** What the user and the page do with a window. */
interface MemoryPage {
  /** The page's end of the messages, as the bridge script gets it. A reload makes a new one. */
  readonly shell: PageShell
  /** What the bridge script gave to the page. */
  readonly globals: Readonly<Record<string, unknown>>
  /** The page follows a link or sets its address. */
  goTo(url: string): Promise<void>
  openWindow(url: string, clicked?: boolean): void
  /** The user clicks in the page. */
  click(): void
  /** A combination such as "Control+S" that the page has no use for, or a key that sets something off. */
  press(keys: string): void
  /** Whether the page gets the microphone that it asks for. */
  listen(): boolean
  /** Whether it still has the microphone. */
  readonly listens: boolean
  crash(reason: string, exitCode: number): void
}

/**
 * The program's view of the browser, together with the handles by which a test plays the user, the
 * page and the crash.
 */
export interface MemoryBrowser extends Browser {
  /** Takes the part of the bridge script in pages that have one. */
  bridge: ((shell: PageShell, path: string) => void) | null
  page(window: AppWindow): MemoryPage
  /** The windows that are open, the oldest first. */
  readonly opened: readonly AppWindow[]
  /** The browser itself dies, and every window with it. */
  die(reason: string): void
  /** The documents that are shown in windows of their own. */
  readonly pdfs: readonly { title: string; bytes: Uint8Array; window: PdfWindow }[]
  /** What stands across the top of the screen, and the links in it. */
  readonly strip: { html: string; height: number; choose(url: string): void } | null
}

/**
 * Sends a value through the packing of the wire. The receiver gets what can be rebuilt from the
 * text and the joined bytes, and shares no object with the sender.
 */
const copy = (value: unknown): unknown => {
  const { text, blocks } = pack(value)
  return unpack(text, new Uint8Array(Buffer.concat(blocks)))
}

class MemoryScreens implements Screens {
  /**
   * A scheme that is absent isn't handled here, null means registered but served by nobody, and a
   * function serves it.
   */
  private readonly schemes = new Map<string, ((request: ScreenRequest) => Promise<ScreenResponse>) | null>()
  private readonly rewrites = new Set<Parameters<Screens['rewriteHeaders']>[0]>()

  registerScheme(scheme: string): void {
    this.schemes.set(scheme, null)
  }

  serve(scheme: string, respond: (request: ScreenRequest) => Promise<ScreenResponse>): Stop {
    if (!this.schemes.has(scheme)) throw new Error(`The scheme ${scheme} is not registered`)
    this.schemes.set(scheme, respond)
    // The scheme stays registered, so a later load fails instead of being taken for a foreign
    // address.
    return () => this.schemes.set(scheme, null)
  }

  rewriteHeaders(rewrite: Parameters<Screens['rewriteHeaders']>[0]): Stop {
    this.rewrites.add(rewrite)
    return () => this.rewrites.delete(rewrite)
  }

  async answer(url: string): Promise<ScreenResponse | null> {
    const scheme = url.slice(0, url.indexOf(':'))
    if (!this.schemes.has(scheme)) return null
    const respond = this.schemes.get(scheme)
    if (!respond) throw new Error('Nobody serves the screens')
    const response = await respond({ url })
    // Each rewrite gets the headers that the one before it returned, in the order in which they
    // were added.
    const headers = [...this.rewrites].reduce((all, rewrite) => rewrite(url, all), response.headers)
    return { ...response, headers }
  }
}

/**
 * One loaded page. Every load that succeeds makes a new one, and comparing them tells whether a
 * message still has its page.
 */
interface Document {
  sender: Sender
  shell: PageShell
  globals: Record<string, unknown>
  hear(channel: string, payload: unknown[]): void
}

interface WindowContext {
  /**
   * The browser itself and not its bridge, because the bridge is set after the browser was made
   * and is looked up at each load.
   */
  browser: { bridge: MemoryBrowser['bridge'] }
  screens: MemoryScreens
  menu: ReadonlyMap<string, MenuAction>
  storeBuild: boolean
  os: PageShell['os']
  quit(): void
  focused(window: MemoryWindow | null): void
}

/**
 * Counts windows and documents together, across all browsers of this module, so no number comes
 * twice.
 */
let lastId = 0

class MemoryWindow implements AppWindow {
  readonly id = `window-${++lastId}`
  readonly messages: PageMessages
  destroyed = false
  url = ''
  state: WindowState = { visible: false, focused: false, minimized: false, maximized: false }
  document: Document | null = null
  /** The page has the microphone open. */
  listens = false

  private readonly events = new Events<WindowEvents>()
  private readonly signals = new Listeners<Parameters<Parameters<PageMessages['onSignal']>[0]>>()
  private answerer: Parameters<PageMessages['onRequest']>[0] | null = null
  /**
   * Keeps "ready" to the first load of a window; a reload doesn't repeat it.
   */
  private drawn = false

  constructor(
    readonly options: WindowOptions,
    private readonly context: WindowContext,
  ) {
    this.messages = {
      onRequest: answer => {
        this.answerer = answer
        return () => {
          // An old stop must not remove an answerer that has taken its place since.
          if (this.answerer === answer) this.answerer = null
        }
      },
      onSignal: listener => this.signals.add(listener),
      send: (channel, ...payload) => {
        // Packed at the moment of sending, so later changes to the payload don't reach the page.
        const copied = copy(payload) as unknown[]
        const { document } = this
        queueMicrotask(() => {
          // A message belongs to the document that was there when it was sent. If a reload came
          // between, or no page was loaded yet, it is dropped.
          if (document && this.document === document) document.hear(channel, copied)
        })
      },
    }
  }

  on<E extends keyof WindowEvents>(event: E, listener: (...details: WindowEvents[E]) => void): Stop {
    return this.events.on(event, listener)
  }

  emit<E extends keyof WindowEvents>(event: E, ...details: WindowEvents[E]): void {
    this.events.emit(event, ...details)
  }

  /**
   * Loads in a fixed order: the new document, "navigated", the bridge, "loaded" and, the first
   * time, "ready". When the screens refuse, the former document and address stay and "loadFailed"
   * is told.
   */
  async load(url: string): Promise<void> {
    // Without this pause the function would run on within the caller's own turn.
    await null
    if (this.destroyed) return
    try {
      // The content isn't used; what counts is whether the address gets an answer.
      await this.context.screens.answer(url)
    } catch {
      this.emit('loadFailed', { code: -2, description: 'Failed', url, mainFrame: true })
      return
    }
    // The window may have closed while the answer was awaited.
    if (this.destroyed) return
    this.url = url
    this.document = this.createDocument()
    this.emit('navigated', url)
    const { bridgeScript: path } = this.options
    if (path !== undefined && this.context.browser.bridge) {
      try {
        // A bridge that throws is reported, and the page still counts as loaded.
        this.context.browser.bridge(this.document.shell, path)
      } catch (failure) {
        this.emit('bridgeFailed', { path, message: String(failure) })
      }
    }
    this.emit('loaded')
    if (this.drawn || this.destroyed) return
    this.drawn = true
    this.emit('ready')
  }

  reload(): Promise<void> {
    return this.load(this.url)
  }

  show(): void {
    if (this.state.visible || this.destroyed) return
    this.change({ visible: true })
    // Focus follows the event, so listeners hear "show" before "focus".
    this.later('show', () => this.focus())
  }

  hide(): void {
    if (!this.state.visible || this.destroyed) return
    // Done first, so that "blur" is queued ahead of "hide".
    this.blur()
    this.change({ visible: false })
    this.later('hide')
  }

  focus(): void {
    if (!this.state.visible || this.destroyed) return
    if (this.state.minimized) {
      this.change({ minimized: false })
      this.later('restore')
    }
    if (this.state.focused) return
    // Takes the focus from the other windows first, so their "blur" comes before this "focus".
    this.context.focused(this)
    this.change({ focused: true })
    this.later('focus')
  }

  blur(): void {
    if (!this.state.focused) return
    this.change({ focused: false })
    this.later('blur')
  }

  minimize(): void {
    if (!this.state.visible || this.state.minimized || this.destroyed) return
    this.blur()
    this.change({ minimized: true })
    this.later('minimize')
  }

  maximize(): void {
    this.change({ maximized: true })
  }

  restore(): void {
    // A window that is both minimized and maximized comes back maximized; a second call then
    // undoes that.
    if (this.state.minimized) this.focus()
    else this.change({ maximized: false })
  }

  close(): void {
    queueMicrotask(() => this.leave(null))
  }

  /**
   * Ends the window at once; a second call does nothing. It is marked as destroyed before the
   * listeners run, so what they call on it has no effect and events still queued are dropped. A
   * death is told as "crashed" before "closed".
   */
  leave(death: string | null): void {
    if (this.destroyed) return
    this.destroyed = true
    this.document = null
    this.change({ visible: false, focused: false, minimized: false })
    if (death !== null) this.emit('crashed', { reason: death, exitCode: -1 })
    this.emit('closed')
  }

  closeMicrophone(): void {
    this.listens = false
  }

  setProgress(): void {
    // Nothing here shows it.
  }

  press(keys: string): void {
    // Enter, Space or a single character count as a press in the page; "Control+S" doesn't. The
    // menu is asked in either case.
    if (/^(Enter|Space|.)$/u.test(keys)) this.emit('pressed')
    perform(this.context.menu.get(keys), this, this.context)
  }

  private change(part: Partial<WindowState>): void {
    this.state = { ...this.state, ...part }
  }

  /**
   * The state has changed by now, while the event waits for a microtask and is dropped if the
   * window has gone by then.
   */
  private later(event: 'show' | 'hide' | 'focus' | 'blur' | 'minimize' | 'restore', then?: () => void): void {
    queueMicrotask(() => {
      if (this.destroyed) return
      this.emit(event)
      then?.()
    })
  }

  private createDocument(): Document {
    const sender: Sender = { window: this, frame: 'top', document: `document-${++lastId}`, mainFrame: true }
    const globals: Record<string, unknown> = {}
    const heard = new Events<Record<string, unknown[]>>()
    const isCurrent = () => this.document?.sender === sender
    const shell: PageShell = {
      os: this.context.os,
      storeBuild: this.context.storeBuild,
      // If the document is replaced before the answer comes, the promise stays open for good: a
      // page that is gone hears neither success nor failure.
      request: (channel, ...value) =>
        new Promise((resolve, reject) => {
          const copied = copy(value) as [] | [unknown]
          queueMicrotask(async () => {
            // A document that has been replaced neither asks nor hears.
            if (!isCurrent()) return
            try {
              // Thrown inside the try, so the page gets a rejection and isn't left waiting.
              if (!this.answerer) throw new Error('This request is not available.')
              const answer = copy(await this.answerer(sender, channel, ...copied))
              // Looked at again, because the page may have been replaced while the answer was
              // being made.
              if (isCurrent()) resolve(answer)
            } catch (failure) {
              // The error object itself doesn't cross; the page gets one rebuilt from its text and
              // kind.
              if (isCurrent()) reject(failureOf(failureText(failure), failureKind(failure)))
            }
          })
        }),
      signal: (channel, value) => {
        const copied = copy(value)
        queueMicrotask(() => {
          if (isCurrent()) this.signals.emit(sender, channel, copied)
        })
      },
      listen: (channel, listener) => heard.on(channel, listener),
      pathsOf: async files => {
        // A file without a path keeps its place as an empty text in what the page gets back, but
        // is left out of "filesGiven".
        const paths = files.map(file => (file as { path?: string }).path ?? '')
        this.emit(
          'filesGiven',
          paths.filter(path => path !== ''),
        )
        return paths
      },
      expose: (name, value) => {
        freeze(value)
        // The property can't be written or redefined, so exposing another value under the same
        // name throws.
        Object.defineProperty(globals, name, { value, enumerable: true })
      },
    }
    return { sender, shell, globals, hear: (channel, payload) => heard.emit(channel, ...payload) }
  }
}

export const createMemoryBrowser = (context: BrowserContext): MemoryBrowser => {
  const { facts, quit } = context
  const screens = new MemoryScreens()
  const menu = new Map<string, MenuAction>()
  const windows = new Set<MemoryWindow>()
  const pdfs: MemoryBrowser['pdfs'][number][] = []
  let strip: MemoryBrowser['strip'] = null
  let closing = false

  // Open documents count as windows too. Nothing is told while the browser is being closed by the
  // program.
  const told = () => {
    if (windows.size + pdfs.length === 0 && !closing) context.onWindowsClosed()
  }

  const browser: MemoryBrowser = {
    bridge: null,
    screens,
    windows: {
      prepare: () => undefined,
      open(options) {
        const window = new MemoryWindow(options, {
          browser,
          screens,
          menu,
          storeBuild: facts.storeBuild,
          os: facts.os,
          quit,
          focused: next => {
            for (const other of windows) if (other !== next) other.blur()
          },
        })
        windows.add(window)
        // Added before the caller has the window, so this runs ahead of the caller's own
        // listeners: they find it already gone from the open ones.
        window.on('closed', () => {
          windows.delete(window)
          told()
        })
        return window
      },
      async showPdf(pdf, owner) {
        const closed = new Listeners()
        let destroyed = false
        const window: PdfWindow = {
          // A getter, so that whoever holds the window sees the present state.
          get destroyed() {
            return destroyed
          },
          close: () =>
            queueMicrotask(() => {
              // Needed when close is called twice. The entry would no longer be found, and splice
              // with -1 would take out the last of the other documents.
              if (destroyed) return
              destroyed = true
              pdfs.splice(pdfs.indexOf(entry), 1)
              closed.emit()
              told()
            }),
          onClosed: listener => closed.add(listener),
        }
        const entry = { ...pdf, window }
        pdfs.push(entry)
        owner?.on('closed', () => window.close())
        return window
      },
      strip({ onLink }) {
        const hide = () => {
          strip = null
        }
        return {
          async show(html, height) {
            strip = { html, height, choose: onLink }
          },
          hide,
          close: hide,
        }
      },
    },
    menu: {
      install(items) {
        // Emptied and filled again, not replaced, because the windows hold this same map.
        menu.clear()
        for (const [keys, action] of menuKeys(items)) menu.set(keys, action)
      },
    },
    get opened() {
      return [...windows]
    },
    die(reason) {
      for (const window of windows) window.leave(reason)
    },
    pdfs,
    // The strip is replaced as a whole, so a plain property would keep showing the first value.
    get strip() {
      return strip
    },
    page(window) {
      const own = window as MemoryWindow
      // Fails before the first load is through and after a crash, when there is no page.
      const current = () => {
        if (!own.document) throw new Error('The window has no page')
        return own.document
      }
      return {
        get shell() {
          return current().shell
        },
        get globals() {
          return current().globals
        },
        async goTo(url) {
          // A refused address is no failure: the promise resolves and the page stays.
          if (own.options.mayNavigate(url, own.url)) await own.load(url)
        },
        openWindow(url, clicked = true) {
          if (clicked) own.options.onOpenWindow(url)
        },
        click: () => own.emit('pressed'),
        press: keys => own.press(keys),
        listen() {
          // Without a mayListen the microphone is granted. A refusal doesn't take away one that is
          // already open.
          const mayOpen = own.options.mayListen?.() ?? true
          own.listens ||= mayOpen
          return mayOpen
        },
        get listens() {
          return own.listens
        },
        crash(reason, exitCode) {
          // The window stays open without a page, and a reload gives it a new one.
          own.document = null
          own.emit('crashed', { reason, exitCode })
        },
      }
    },
    async close() {
      // Set first, so that the last window to go doesn't report that all are closed.
      closing = true
      for (const window of windows) window.close()
      for (const { window } of [...pdfs]) window.close()
      // The first pause lets the queued closes run, the second those that they queued in turn,
      // such as a document that closes with its owner.
      await null
      await null
    },
  }
  return browser
}
