import { statSync } from 'node:fs'
import type { AppWindow, Facts, Opener, Windows } from '../../platform/index.ts'
import { errorText } from '../../shared/failures.ts'
import { settings } from '../../shared/settings.ts'
import { RENDERER_ENTRY } from './bundle.ts'
import type { Clock } from './clock.ts'
import type { Log } from './log.ts'
import type { LiveWindow } from './requests.ts'

const REVEAL_AT_LATEST_MS = 10_000

export interface MainWindowOptions {
  facts: Pick<Facts, 'os' | 'packaged' | 'environment'>
  windows: Pick<Windows, 'open'>
  opener: Pick<Opener, 'url'>
  clock: Clock
  log: Log
  bridgeScript: string
  icon: string
  /** Called for each new window before its page loads. */
  connect(window: AppWindow): void
}

const hasContent = (file: string): boolean => (statSync(file, { throwIfNoEntry: false })?.size ?? 0) > 0

/** The one main window, which may come and go while the process runs. */
export class MainWindow {
  private window: AppWindow | null = null
  private allowed = false
  private wanted = false

  constructor(private readonly options: MainWindowOptions) {}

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

  readonly openInBrowser = (url: string): void => {
    const { opener, log } = this.options
    opener.url(url).catch(failure => {
      log('warn', 'A link could not be opened in the browser', { error: errorText(failure) })
    })
  }

  /** Every request has its handler now: windows may open, and one does if it is due or has been asked for. */
  allow(due: boolean): void {
    this.allowed = true
    if (due || this.wanted) this.open()
  }

  private open(): void {
    const { facts, windows, clock, log, bridgeScript, icon } = this.options
    const window = windows.open({
      title: 'Orvanta',
      size: { width: 1440, height: 940 },
      minimumSize: { width: 1100, height: 720 },
      background: '#F6F7FC',
      ...(hasContent(icon) ? { icon } : {}),
      titleBar: facts.os === 'macos' ? 'inset' : 'hidden',
      bridgeScript,
      onOpenWindow: url => {
        if (url.startsWith('https://')) this.openInBrowser(url)
      },
      mayNavigate: (url, current) => url === current,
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
          errorCode: code,
          errorDescription: description,
          validatedURL: url,
        })
      reveal()
    })
    window.on('bridgeFailed', ({ path, message }) =>
      log('error', 'Orvanta preload script failed to load', { preloadPath: path, message }),
    )
    window.on('crashed', ({ reason, exitCode }) =>
      log('error', 'Orvanta renderer process ended unexpectedly', { reason, exitCode }),
    )
    window.on('unresponsive', () => log('warn', 'Orvanta renderer became unresponsive'))

    this.options.connect(window)
    const developmentServer = facts.packaged ? undefined : facts.environment[settings.screensVariable]
    window.load(developmentServer || RENDERER_ENTRY).catch(failure => {
      log('error', 'Orvanta renderer failed to load', { errorDescription: errorText(failure) })
      reveal()
    })
  }
}
