import { join } from 'node:path'
import { errorText } from '../../../shared/failures.ts'
import type { Facts, Size } from '../../index.ts'
import { Listeners } from '../../listeners.ts'
import {
  type Chromium,
  chromiumFlags,
  createProfile,
  endOrphan,
  findChromium,
  forgetPages,
  launchChromium,
  mendSocket,
  noteBrowser,
  removeLock,
  removeSocket,
} from './chromium.ts'
import { Display } from './display.ts'
import type { Session } from './protocol.ts'

/** An empty page in a hidden window of its own. */
export interface NativePage {
  readonly id: string
  readonly session: Session
  /** The window, as the display server names it. */
  readonly window: number
  readonly display: Display
  /** How many pixels of the display a pixel of the page is wide: more than one on a dense screen. */
  readonly density: Promise<number>
  readonly crashed: Listeners<[reason: string, code: number]>
  /** Resolves when the page no longer exists: to why the browser died, or to null where it only closed the page. */
  readonly gone: Promise<string | null>
  close(): void
}

type Found = Pick<NativePage, 'id' | 'session'>

interface KnownPage {
  crashed: NativePage['crashed']
  leave(death: string | null): void
}

interface Running extends Chromium {
  pages: Map<string, KnownPage>
}

/** An address like "about:blank" would come with tabs and an address bar. */
const EMPTY_PAGE = 'data:text/html,<title>Orvanta</title>'
const OPENING = 30_000
/** The browser's word for a folder that it can't use. */
const NO_PROFILE = 'exit code 21'
const ENDING = 3_000

const densityOf = async (session: Session): Promise<number> => {
  const ask = () => session.send('Runtime.evaluate', { expression: 'devicePixelRatio' })
  try {
    // A page that takes the place of another leaves the question unanswered: first the empty one, then the application.
    const { result } = await ask().catch(ask).catch(ask)
    return Number(result.value) || 1
  } catch {
    return 1 // It has gone.
  }
}

export const onDisplay = ({ width, height }: Size, density: number): Size => ({
  width: Math.round(width * density),
  height: Math.round(height * density),
})

/** The one browser process. It starts with the first window and ends with the last. */
export class BrowserHost {
  private display: Promise<Display> | null = null
  private program: Promise<string> | null = null
  private running: Running | null = null
  private ending: Promise<unknown> = Promise.resolve()
  private opening: Promise<unknown> = Promise.resolve()
  private spare: Promise<NativePage> | null = null
  private closed = false
  private expected: ((page: Found) => void) | null = null

  constructor(
    private readonly facts: Facts,
    private readonly flags: string[],
    /** The user has logged out. */
    private readonly desktopEnded: () => void,
  ) {}

  private get profile(): string {
    return join(this.facts.userData, 'browser')
  }

  get connection() {
    return this.running?.connection ?? null
  }

  async start(): Promise<void> {
    await Promise.all([this.findProgram(), this.connectDisplay()])
  }

  prepare(): void {
    if (this.running || this.spare) return
    this.spare = this.open()
    // Whoever takes it hears of a failure.
    this.spare.catch(() => undefined)
  }

  take(): Promise<NativePage> {
    const page = this.spare ?? this.open()
    this.spare = null
    return page
  }

  async close(): Promise<void> {
    this.closed = true
    const { running } = this
    if (running) {
      running.connection.browser.tell('Browser.close')
      const timer = setTimeout(() => running.process.kill('SIGKILL'), ENDING)
      await running.ended
      clearTimeout(timer)
    }
    await this.ending
    const display = await this.display?.catch(() => null)
    display?.close()
    this.display = null
  }

  private findProgram(): Promise<string> {
    this.program ??= findChromium(this.facts.environment.PATH ?? '')
    return this.program
  }

  private connectDisplay(): Promise<Display> {
    this.display ??= Display.connect(this.facts.environment.DISPLAY, () => {
      if (!this.closed) this.desktopEnded()
    })
    return this.display
  }

  /** One after the other, so that each finds its own window. */
  private open(): Promise<NativePage> {
    const next = this.opening.then(() => this.openNow())
    this.opening = next.catch(() => undefined)
    return next
  }

  private async openNow(): Promise<NativePage> {
    await this.ending
    const { profile } = this
    if (this.running) mendSocket(profile)
    else {
      await endOrphan(profile)
      // The browser before this one may have been killed before its notes of pages were removed.
      forgetPages(profile)
      removeSocket(profile)
      removeLock(profile)
    }
    // The first line is for the user. What the system or the browser has said follows.
    const unusable = (reason: string) => new Error(`The browser can’t use its folder ${profile}.\n${reason}`)
    const [program] = await Promise.all([
      this.findProgram(),
      createProfile(profile).catch(failure => {
        throw unusable(errorText(failure))
      }),
    ])
    if (this.closed) throw new Error('The application is ending')
    const flags = [...chromiumFlags(profile, process.getuid?.(), this.flags), `--app=${EMPTY_PAGE}`]
    const found = new Promise<Found>(resolve => {
      this.expected = resolve
    })
    // A start while the browser runs hands the address to it and ends. Should the browser be gone by then, the new
    // process is held by a pipe as well, and is ended below.
    const started = launchChromium(program, flags, this.facts.environment)
    if (!this.running) noteBrowser(profile, started.process)
    const running = this.running ?? this.adopt(started)
    const patience = new AbortController()
    const timer = setTimeout(() => patience.abort(new Error('The browser opened no window in time')), OPENING)
    running.ended.then(reason =>
      patience.abort(reason.startsWith(NO_PROFILE) ? unusable(reason) : new Error(`The browser has ended.\n${reason}`)),
    )
    try {
      const caught = this.connectDisplay().then(async display => ({
        display,
        window: await display.catchWindow(running.process.pid ?? 0, patience.signal),
      }))
      const abandoned = new Promise<never>((_, reject) => {
        patience.signal.addEventListener('abort', () => reject(patience.signal.reason))
      })
      const attached = found.then(page => ({ ...page, density: densityOf(page.session) }))
      const [native, page] = await Promise.race([Promise.all([caught, attached]), abandoned])
      return this.createPage(running, { ...native, ...page })
    } catch (failure) {
      if (started !== running) started.process.kill()
      else if (running.pages.size === 0) running.process.kill()
      throw failure
    } finally {
      clearTimeout(timer)
      this.expected = null
    }
  }

  private createPage(running: Running, found: Omit<NativePage, 'crashed' | 'gone' | 'close'>): NativePage {
    const crashed: NativePage['crashed'] = new Listeners()
    const gone = new Promise<string | null>(leave => running.pages.set(found.id, { crashed, leave }))
    const { browser } = running.connection
    return { ...found, crashed, gone, close: () => browser.tell('Target.closeTarget', { targetId: found.id }) }
  }

  private adopt(chromium: Chromium): Running {
    const ended = chromium.ended.then(reason => {
      forgetPages(this.profile)
      removeSocket(this.profile)
      return reason
    })
    const running: Running = { ...chromium, ended, pages: new Map() }
    const { connection } = chromium
    const { browser } = connection
    const sessions = new Map<string, string>()
    this.running = running

    const consider = ({ targetId, type, url }: { targetId: string; type: string; url: string }) => {
      if (type !== 'page' || running.pages.has(targetId)) return
      if (this.expected && url.startsWith('data:')) {
        const session = sessions.get(targetId)
        if (session !== undefined) this.expected({ id: targetId, session: connection.session(session) })
        return
      }
      if (this.expected && (url === '' || url === 'about:blank')) return // It has not got its address yet.
      // Whatever way the page found out of its window, it ends here.
      if (!url.startsWith('devtools:')) browser.tell('Target.closeTarget', { targetId })
    }
    browser.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      sessions.set(targetInfo.targetId, sessionId)
      consider(targetInfo)
    })
    browser.on('Target.targetCreated', ({ targetInfo }) => consider(targetInfo))
    browser.on('Target.targetInfoChanged', ({ targetInfo }) => consider(targetInfo))
    browser.on('Target.targetCrashed', ({ targetId, status, errorCode }) =>
      running.pages.get(targetId)?.crashed.emit(status, errorCode),
    )
    browser.on('Target.targetDestroyed', ({ targetId }) => {
      sessions.delete(targetId)
      const page = running.pages.get(targetId)
      if (!page) return
      running.pages.delete(targetId)
      if (running.pages.size === 0) this.leave(running)
      page.leave(null)
    })
    // To attach to a page only when it has been told of would cost a start another round.
    const everyPage = { autoAttach: true, waitForDebuggerOnStart: false, flatten: true, filter: [{ type: 'page' }] }
    browser.tell('Target.setAutoAttach', everyPage)
    browser.tell('Target.setDiscoverTargets', { discover: true })
    browser.tell('Browser.setDownloadBehavior', { behavior: 'deny' })

    running.ended.then(reason => {
      this.leave(running)
      const death = reason === '' || this.closed ? null : reason
      for (const page of running.pages.values()) page.leave(death)
      running.pages.clear()
    })
    return running
  }

  /** Without windows the browser ends by itself; the next one must not start before. */
  private leave(running: Running): void {
    if (this.running !== running) return
    this.running = null
    running.connection.browser.tell('Browser.close')
    this.ending = running.ended
  }
}
