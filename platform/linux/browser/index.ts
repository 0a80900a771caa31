import type { Page } from 'puppeteer-core'
import type { Browser, BrowserContext, NativeWindow } from '../../browser.ts'
import type { AppWindow, Network, Windows } from '../../index.ts'
import { type MenuAction, menuKeys } from '../../keys.ts'
import { BrowserHost } from './host.ts'
import { MessageFiles } from './message-files.ts'
import { openPdf } from './pdf-window.ts'
import { findPage } from './puppeteer.ts'
import { InterceptedScreens } from './screens.ts'
import { TopStrip } from './strip.ts'
import { ChromiumWindow } from './window.ts'

interface LinuxBrowserContext extends BrowserContext {
  network: Network
  /** Further flags for Chromium. */
  args?: string[]
  /** How long a page may be silent before it counts as unresponsive, in milliseconds. */
  patience?: number
  onOpenFailed?(failure: unknown): void
}

export interface LinuxBrowser extends Browser {
  /** Finds Chromium and the display; rejects with a sentence for the user when one is missing. Opens nothing. */
  start(): Promise<void>
  /** The X11 id of a window, for native dialogs (`x11:<hex>`); null while it has none. */
  nativeWindow: NativeWindow
  /** For end-to-end tests: the window's page as Puppeteer drives it. */
  page(window: AppWindow): Promise<Page>
}

const PATIENCE = 10_000

export const createLinuxBrowser = (context: LinuxBrowserContext): LinuxBrowser => {
  const { facts, network, quit, patience = PATIENCE } = context
  const screens = new InterceptedScreens()
  const menu = new Map<string, MenuAction>()
  const open = new Set<unknown>()
  let closing = false
  const log: LinuxBrowserContext['log'] = (...entry) => {
    // What an ending browser breaks off is no news.
    if (!closing) context.log(...entry)
  }
  const files = new MessageFiles()
  const host = new BrowserHost(facts, context.args ?? [], quit)

  const count = (window: unknown, onClosed: (listener: () => void) => void) => {
    open.add(window)
    onClosed(() => {
      open.delete(window)
      if (open.size === 0 && !closing) context.onWindowsClosed()
    })
  }

  const windows: Windows = {
    prepare: () => host.prepare(),
    open(options) {
      const openFailed = (failure: unknown) => {
        if (!closing) context.onOpenFailed?.(failure)
      }
      const window = new ChromiumWindow(options, {
        facts,
        network,
        files,
        host,
        screens,
        menu,
        quit,
        log,
        openFailed,
        patience,
      })
      count(window, listener => window.on('closed', listener))
      return window
    },
    async showPdf(pdf, owner) {
      const native = owner instanceof ChromiumWindow ? owner.nativeWindow : null
      const window = await openPdf(await host.take(), pdf, native ?? undefined)
      count(window, listener => window.onClosed(listener))
      if (owner?.destroyed) window.close()
      else if (owner) {
        // The owner would otherwise hold on to every document that it ever showed.
        window.onClosed(owner.on('closed', () => window.close()))
      }
      return window
    },
    strip: options => new TopStrip(host, options),
  }

  return {
    screens,
    windows,
    menu: {
      install(items) {
        menu.clear()
        for (const [keys, action] of menuKeys(items)) menu.set(keys, action)
      },
    },
    start: () => host.start(),
    nativeWindow: window => (window instanceof ChromiumWindow ? window.nativeWindow : null),
    page: window => findPage(host.connection, window instanceof ChromiumWindow ? window.target : null),
    async close() {
      closing = true
      await host.close()
      files.close()
    },
  }
}
