import type { Strip, StripOptions } from '../../../platform/index.ts'
import {
  type ConsentDecision,
  type ConsentRequest,
  normalizeConsentDecision,
} from '../../../shared/computer-control/index.ts'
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
  strip(options: StripOptions): Strip
  onStop(): void
  onConsent(id: string, decision: ConsentDecision): void
}

/** What the person sees of computer control outside the application's window, and where they stop or allow it there. */
export class BannerWindow {
  private strip: Strip | null = null
  private mode: 'hidden' | 'banner' | 'consent' = 'hidden'

  constructor(private readonly options: BannerOptions) {}

  /** Resolves once it can be seen. */
  showBanner(app: string | null): Promise<void> {
    this.mode = 'banner'
    return this.open().show(bannerPage(app), BANNER_HEIGHT)
  }

  showConsent(request: ConsentRequest): Promise<void> {
    this.mode = 'consent'
    return this.open().show(consentPage(request), BANNER_CONSENT_HEIGHT)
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
    const chosen = parseBannerNavigation(link)
    if (chosen?.kind === 'stop') this.options.onStop()
    else if (chosen) this.options.onConsent(chosen.id, chosen.decision)
  }
}
