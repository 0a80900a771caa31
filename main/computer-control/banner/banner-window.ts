import type { Strip, StripOptions } from '../../../platform/index.ts'
import {
  type ConsentDecision,
  type ConsentRequest,
  normalizeConsentDecision,
} from '../../../shared/computer-control/index.ts'
import { CLICKED_AGAIN_MS } from '../../../shared/reading-time.ts'
import { type Clock, Presses } from '../../core/index.ts'
import { BANNER_CONSENT_URL_PREFIX, BANNER_STOP_URL, bannerPage, consentPage } from './banner-page.ts'

const BANNER_HEIGHT = 48
const BANNER_CONSENT_HEIGHT = 128

type BannerNavigation = { kind: 'stop' } | { kind: 'consent'; id: string; decision: ConsentDecision }

export const parseBannerNavigation = (link: string): BannerNavigation | null => {
  if (link === BANNER_STOP_URL) return { kind: 'stop' }
  if (!link.startsWith(BANNER_CONSENT_URL_PREFIX)) return null
  const [id = '', answer] = link.slice(BANNER_CONSENT_URL_PREFIX.length).split('/')
  const decision = normalizeConsentDecision(answer)
  if (id === '' || !decision) return null
  try {
    return { kind: 'consent', id: decodeURIComponent(id), decision }
  } catch {
    return null
  }
}

interface BannerOptions {
  clock: Clock
  strip(options: StripOptions): Strip
  onStop(): void
  onConsent(id: string, decision: ConsentDecision): void
}

/** What the person sees of computer control outside the application's window, and where they stop or allow it there. */
export class BannerWindow {
  private strip: Strip | null = null
  private mode: 'hidden' | 'banner' | 'consent' = 'hidden'
  private readonly presses: Presses
  /** The question that stands there, since when it can be seen, and whether its answers stand above it. */
  private question = { id: '', since: Number.POSITIVE_INFINITY, turned: false }
  /** When an answer was last pressed, and whether that was in the lower half. */
  private answered = { at: Number.NEGATIVE_INFINITY, below: false }

  constructor(private readonly options: BannerOptions) {
    this.presses = new Presses(options.clock)
  }

  /** Resolves once it can be seen. */
  showBanner(app: string | null): Promise<void> {
    this.mode = 'banner'
    return this.open().show(bannerPage(app), BANNER_HEIGHT)
  }

  async showConsent(request: ConsentRequest): Promise<void> {
    const { clock } = this.options
    if (this.mode !== 'consent' || this.question.id !== request.id) {
      // Nothing that allows something comes up where the one before was answered.
      const turned = this.answered.below && clock.elapsed() - this.answered.at < CLICKED_AGAIN_MS
      this.question = { id: request.id, since: Number.POSITIVE_INFINITY, turned }
    }
    this.mode = 'consent'
    const { question } = this
    await this.open().show(consentPage(request, question.turned), BANNER_CONSENT_HEIGHT)
    question.since = Math.min(question.since, clock.elapsed())
  }

  hide(): void {
    this.mode = 'hidden'
    this.strip?.hide()
  }

  visible(): 'hidden' | 'banner' | 'consent' {
    return this.mode
  }

  dispose(): void {
    this.mode = 'hidden'
    this.strip?.close()
    this.strip = null
  }

  private open(): Strip {
    this.strip ??= this.options.strip({
      title: 'Vyn AI is controlling this computer',
      background: '#1f5f1a',
      onLink: link => this.follow(link),
    })
    return this.strip
  }

  private follow(link: string): void {
    const { clock, onConsent, onStop } = this.options
    const { since, turned } = this.question
    this.presses.note()
    const chosen = parseBannerNavigation(link)
    if (!chosen) return
    this.answered = { at: clock.elapsed(), below: chosen.kind === 'consent' && !turned }
    if (chosen.kind === 'stop') onStop()
    else if (chosen.decision === 'deny' || this.presses.take('consent', { since, read: true }))
      onConsent(chosen.id, chosen.decision)
  }
}
