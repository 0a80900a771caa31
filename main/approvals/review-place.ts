import type { AppWindow, Facts, Power, Stop } from '../../platform/index.ts'
import { type Clock, isAttended, type LiveWindow, onPageLeft, ScreenWatch } from '../core/index.ts'
import { assertVoiceConversationsAvailable } from '../voice/index.ts'
import type { PromptPlace } from './inbox/automatic-prompts.ts'
import type { ReviewMode } from './review/active-review.ts'

const LOCK_POLL_MS = 1_000

const isReviewUrl = (url: string): boolean => URL.canParse(url) && new URL(url).hash === '#/native-approvals'

interface ReviewPlaceOptions {
  facts: Pick<Facts, 'os' | 'storeBuild'>
  power: Power
  getWindow: LiveWindow
  clock: Clock
}

interface PlaceObserver {
  /** The person has turned to something else. */
  left(): void
  /** Another document takes the place of the page. */
  replaced(): void
  /** The window has come into view. */
  shown(): void
  screen(isDark: boolean): void
  /** The screen is locked, though no event may have told of it. */
  locked(): void
}

/** The screen and the window in which a review takes place: it never outlives either of them. */
export class ReviewPlace {
  /** Whether this system tells if somebody may be at the screen. */
  readonly supported: boolean
  private readonly screen: ScreenWatch
  private watched: AppWindow | null = null
  /** The page that last asked for something in the watched window. */
  private pageDocument: string | null = null
  private stopWatching: Stop = () => undefined
  private stopPolling: Stop = () => undefined
  private closed = false

  constructor(
    private readonly options: ReviewPlaceOptions,
    private readonly observer: PlaceObserver,
  ) {
    const { facts, power } = options
    this.supported = facts.os === 'windows' || facts.os === 'macos'
    this.screen = new ScreenWatch(power, isDark => observer.screen(isDark))
    if (this.supported) this.poll()
  }

  get isUnlocked(): boolean {
    return this.supported && this.screen.isUnlocked
  }

  assertEligible(mode: ReviewMode): void {
    const { facts, getWindow } = this.options
    if (mode === 'voice') assertVoiceConversationsAvailable(facts.storeBuild)
    const isScreenThere = mode === 'voice' || this.supported ? this.isUnlocked : this.screen.isLit
    const window = getWindow()
    if (!isScreenThere || !window || !isAttended(window) || (mode === 'manual' && !isReviewUrl(window.url)))
      throw new Error('Open Orvanta on an unlocked computer to review this request.')
  }

  current(): PromptPlace | null {
    const window = this.options.getWindow()
    if (!window) return null
    return {
      window,
      document: window === this.watched ? this.pageDocument : null,
      visible: isAttended(window) && isReviewUrl(window.url),
    }
  }

  /** The page of the window has asked for something. */
  asked(document: string): void {
    this.watch()
    this.pageDocument = document
  }

  watch(): void {
    const { observer } = this
    const window = this.options.getWindow()
    if (this.closed || !window || window === this.watched) return
    this.stopWatching()
    this.watched = window
    this.pageDocument = null
    const replaced = () => {
      this.pageDocument = null
      observer.replaced()
    }
    const leaving = ['hide', 'minimize', 'blur', 'closed', 'crashed'] as const
    const stops = [
      ...leaving.map(event => window.on(event, () => observer.left())),
      onPageLeft(window, [], replaced, url => {
        if (!isReviewUrl(url)) observer.left()
      }),
      window.on('show', () => observer.shown()),
      window.on('focus', () => observer.shown()),
    ]
    this.stopWatching = () => {
      for (const stop of stops) stop()
    }
  }

  close(): void {
    this.closed = true
    this.screen.stop()
    this.stopPolling()
    this.stopWatching()
  }

  private poll(): void {
    this.stopPolling = this.options.clock.after(LOCK_POLL_MS, () => {
      if (!this.isUnlocked) this.observer.locked()
      this.poll()
    })
  }
}
