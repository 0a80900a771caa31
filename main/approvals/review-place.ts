import type { Facts, Power } from '../../platform/index.ts'
import { type Clock, isAttended, type LiveWindow, ScreenWatch, WindowWatch } from '../core/index.ts'
import { assertVoiceConversationsAvailable } from '../voice/index.ts'
import type { PromptPlace } from './inbox/automatic-prompts.ts'
import type { ReviewMode } from './review/active-review.ts'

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
}

/** The screen and the window in which a review takes place: it never outlives either of them. */
export class ReviewPlace {
  /** Whether this system tells if somebody may be at the screen. */
  readonly supported: boolean
  private readonly screen: ScreenWatch
  private readonly window: WindowWatch
  /** The page that last asked for something in the watched window. */
  private pageDocument: string | null = null

  constructor(
    private readonly options: ReviewPlaceOptions,
    observer: PlaceObserver,
  ) {
    const { clock, facts, power } = options
    this.supported = facts.os === 'windows' || facts.os === 'macos'
    this.screen = new ScreenWatch(power, isDark => observer.screen(isDark), this.supported ? clock : undefined)
    this.window = new WindowWatch('focus', {
      left: () => observer.left(),
      replaced: () => {
        this.pageDocument = null
        observer.replaced()
      },
      routed(url) {
        if (!isReviewUrl(url)) observer.left()
      },
      returned: () => observer.shown(),
    })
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
      document: window === this.window.current ? this.pageDocument : null,
      visible: isAttended(window) && isReviewUrl(window.url),
    }
  }

  /** The page of the window has asked for something. */
  asked(document: string): void {
    this.watch()
    this.pageDocument = document
  }

  watch(): void {
    if (this.window.watch(this.options.getWindow())) this.pageDocument = null
  }

  close(): void {
    this.screen.stop()
    this.window.stop()
  }
}
