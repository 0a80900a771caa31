import type { Clock } from '../core/index.ts'
import { assertRendererWorkspace, hasRendererWorkspace } from '../gateway/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { REFUSED_UNSAID, type RealtimeService } from '../realtime/index.ts'
import type { RealtimeOwner } from './ai-access.ts'
import { JUST_GIVEN_MS, type SessionBroker } from './broker.ts'

const RETRY_WINDOW_MS = 60_000

interface RealtimeBindingServices {
  realtime: Pick<
    RealtimeService,
    'connect' | 'disconnect' | 'publishStatus' | 'reconnectEnterpriseVynAi' | 'serves' | 'setAuthExpiryHandler'
  >
  clock: Clock
}

/** When the push connection is up: while the screens of the business are open, or while something in the background needs it. */
export class RealtimeBinding {
  private readonly backgroundRealtimeOwners = new Set<RealtimeOwner>()
  /** The last record that took the place of one with refused credentials, and until when that counts. */
  private realtimeAuthRetry: { session: DesktopSession; until: number } | null = null

  constructor(
    private readonly broker: SessionBroker,
    private readonly services: RealtimeBindingServices,
  ) {
    services.realtime.setAuthExpiryHandler(reason => void this.onRefusal(reason))
  }

  /** For a page, which takes over the connection that something in the background has made. */
  connect(): void {
    const { realtime } = this.services
    const session = this.broker.active
    if (session?.vyn && !hasRendererWorkspace(session)) {
      if (!this.connectAssistant(session)) realtime.disconnect()
      return
    }
    assertRendererWorkspace(session)
    if (realtime.serves(session)) realtime.publishStatus()
    else realtime.connect(session)
  }

  disconnect(): void {
    if (this.backgroundRealtimeOwners.size === 0) this.services.realtime.disconnect()
  }

  keepInBackground(enabled: boolean, owner: RealtimeOwner = 'background-ai'): void {
    const owners = this.backgroundRealtimeOwners
    // Also beside another owner: approvals are told by the site, and an account that reaches only the assistant may not
    // be connected to it yet.
    const began = enabled && !owners.has(owner)
    if (enabled) owners.add(owner)
    else owners.delete(owner)
    const session = this.broker.active
    if (!began || !session || this.services.realtime.serves(session)) return
    if (hasRendererWorkspace(session) || (session.backend === 'erpnext' && owners.has('native-approvals')))
      this.services.realtime.connect(session)
    else this.connectAssistant(session)
  }

  /** For a workspace account that reaches the assistant alone. */
  private connectAssistant(session: DesktopSession): boolean {
    const reaches = session.backend === 'erpnext' && session.vyn?.source === 'enterprise'
    if (reaches) this.services.realtime.reconnectEnterpriseVynAi(session)
    return reaches
  }

  /**
   * The service refused a Vyn POS session's credentials. Renewed ones that are refused as well end the session, if the
   * service says so: else another renewal connects again later.
   */
  private async onRefusal(reason: string): Promise<void> {
    const { clock } = this.services
    const session = this.broker.active
    if (session?.backend !== 'vyn' || !session.vyn) return
    const retry = this.realtimeAuthRetry
    if (reason === REFUSED_UNSAID && this.broker.isJustGiven(session)) return this.broker.scheduleRenewal(JUST_GIVEN_MS)
    if (retry?.session === session && retry.until > clock.now()) return this.broker.expireSession()
    // After a sleep the page and the process both connect, and are refused while the one renewal still runs. Where that
    // fails, the broker tries again or ends the session, and either changes the connection.
    const renewed = await this.broker.renewActiveSession(session).catch(() => null)
    if (renewed) this.realtimeAuthRetry = { session: renewed, until: clock.now() + RETRY_WINDOW_MS }
  }
}
