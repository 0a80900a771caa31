import { statSync } from 'node:fs'
import type { AppWindow, Facts, Opener, Windows } from '../../platform/index.ts'
import { errorText } from '../../shared/failures.ts'
import { settings } from '../../shared/settings.ts'
import { RENDERER_ENTRY } from './bundle.ts'
import type { Clock } from './clock.ts'
import type { Log } from './log.ts'
import type { LiveWindow } from './requests.ts'

const REVEAL_AT_LATEST_MS = 10_000
/** A page that ends again this soon wouldn't be helped by the same once more. */
const AT_ONCE_MS = 60_000

interface MainWindowOptions {
  facts: Pick<Facts, 'os' | 'packaged' | 'environment'>
  windows: Pick<Windows, 'open'>
  opener: Pick<Opener, 'url'>
  clock: Clock
  log: Log
  bridgeScript: string
  icon: string
  /** Whether the page may open the microphone now. */
  mayListen(): boolean
  /** Called for each new window before its page loads. */
  connect(window: AppWindow): void
  /** The window can't be kept open. */
  fail(reason: string): void
}

const hasContent = (file: string): boolean => (statSync(file, { throwIfNoEntry: false })?.size ?? 0) > 0

/** The one main window, which may come and go while the process runs. */
export class MainWindow {
  private window: AppWindow | null = null
  private allowed = false
  private wanted = false
  private endedAt = Number.NEGATIVE_INFINITY
  private comesBack = false
  private readonly entry: string
  /** Says that the page has ended, and offers to load it again. */
  private readonly endedPage: string

  constructor(private readonly options: MainWindowOptions) {
    const { packaged, environment } = options.facts
    this.entry = (!packaged && environment[settings.screensVariable]) || RENDERER_ENTRY
    this.endedPage = new URL('ended.html', this.entry).href
  }

  /** The window has gone with its browser and is about to open again. */
  get returning(): boolean {
    return this.comesBack
  }

  readonly live: LiveWindow = () => (this.window && !this.window.destroyed ? this.window : null)

  /** Brings the window to the front, or opens one. What asks during start-up gets it as soon as there may be one. */
  readonly show = (): void => {
    const window = this.live()
    if (window) {
      if (window.state.minimized) window.restore()
      window.show()
      window.focus()
    } else if (this.allowed) this.open()
    else this.wanted = true
  }

  readonly openOutside = (url: string): void => {
    const { opener, log } = this.options
    opener.url(url).catch(failure => {
      log('warn', 'A link could not be opened', { error: errorText(failure) })
    })
  }

  /** Every request has its handler now: windows may open, and one does if it is due or has been asked for. */
  allow(due: boolean): void {
    this.allowed = true
    if (due || this.wanted) this.open()
  }

  /** Brings back a page that has ended by itself: the same one first, then one that asks, and then no more. */
  private async recover(window: AppWindow): Promise<void> {
    const { clock, log } = this.options
    const again = clock.now() - this.endedAt < AT_ONCE_MS
    this.endedAt = clock.now()
    if (again && window.url === this.endedPage) {
      log('error', 'Orvanta cannot keep its window open')
      this.options.fail('Orvanta had to end, since its window stopped working again and again.')
      return
    }
    const { maximized } = window.state
    this.comesBack = window.destroyed
    // Everyone who worked for the page hears of its end and stops, before there is another.
    await null
    this.comesBack = false
    const url = again ? this.endedPage : this.entry
    if (!window.destroyed) this.load(window, url)
    else if (!this.live()) {
      const next = this.open(url)
      if (maximized) next.maximize()
    }
  }

  private load(window: AppWindow, url: string, failed: () => void = () => undefined): void {
    window.load(url).catch(failure => {
      this.options.log('error', 'Orvanta renderer failed to load', { errorDescription: errorText(failure) })
      failed()
    })
  }

  private open(url = this.entry): AppWindow {
    const { facts, windows, clock, log, bridgeScript, icon, mayListen } = this.options
    const window = windows.open({
      title: 'Orvanta',
      size: { width: 1440, height: 940 },
      minimumSize: { width: 1100, height: 720 },
      background: '#F6F7FC',
      ...(hasContent(icon) ? { icon } : {}),
      titleBar: facts.os === 'macos' ? 'inset' : 'hidden',
      bridgeScript,
      onOpenWindow: url => {
        if (/^(?:https:\/\/|mailto:|tel:)/.test(url)) this.openOutside(url)
      },
      mayNavigate: (url, current) =>
        url === current || (current === this.endedPage && url === new URL('index.html', current).href),
      mayListen,
    })
    this.window = window

    let revealed = false
    const reveal = () => {
      if (revealed) return
      revealed = true
      stopTimer()
      if (!window.destroyed) window.show()
    }
    const stopTimer = clock.after(REVEAL_AT_LATEST_MS, reveal)
    window.on('ready', reveal)
    window.on('closed', () => {
      revealed = true
      stopTimer()
      if (this.window === window) this.window = null
    })
    window.on('loadFailed', ({ code, description, url, mainFrame }) => {
      if (mainFrame)
        log('error', 'Orvanta renderer failed to load', {
          errorNumber: code,
          errorDescription: description,
          validatedURL: url,
        })
      reveal()
    })
    window.on('bridgeFailed', ({ path, message }) =>
      log('error', 'Orvanta preload script failed to load', { preloadPath: path, message }),
    )
    window.on('crashed', ({ reason, exitCode }) => {
      log('error', 'Orvanta renderer process ended unexpectedly', { reason, exit: exitCode })
      void this.recover(window)
    })
    window.on('unresponsive', () => log('warn', 'Orvanta renderer became unresponsive'))

    this.options.connect(window)
    this.load(window, url, reveal)
    return window
  }
}
