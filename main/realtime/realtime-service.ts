import type { Network, Stop } from '../../platform/index.ts'
import type { VynAiChatSummary, VynAiRealtimeEvent } from '../../shared/assistant/index.ts'
import type { RealtimeStatus } from '../../shared/realtime.ts'
import { type Clock, errorName, type Http, type LiveWindow, type Log, sendEvent } from '../core/index.ts'
import type { DesktopSession, VynProof } from '../identity/index.ts'
import { isOrvantaEvent } from './orvanta-event.ts'
import { connectEnterprise } from './site-connection.ts'
import { Subscribers } from './subscribers.ts'
import { VynConnection } from './vyn-connection.ts'
import { VynFrames } from './vyn-frames.ts'
import { type VynAiReconcileHandler, VynReconciliation } from './vyn-reconciliation.ts'
import { VynTelemetry } from './vyn-telemetry.ts'

type AuthExpiryHandler = (reason: string) => void

interface RealtimeServices {
  http: Http
  clock: Clock
  log: Log
  network: Pick<Network, 'proxyFor'>
}

/**
 * The one push connection of the process: it tells of changes in the business and of the assistant's work, and how it
 * fares itself. A Vyn POS session has one connection for both. In a workspace the site tells of the business, and a
 * second connection carries the assistant.
 */
export class RealtimeService {
  private status: RealtimeStatus = 'offline'
  private closeSite: Stop | null = null
  /** Whose connection it is, or is about to be. */
  private session: DesktopSession | null = null
  /**
   * The credentials of a Vyn POS session are being renewed, and make the next connection. The old ones, refused again,
   * would end the session.
   */
  private isRefused = false
  private vyn: VynConnection | null = null
  private readonly telemetry: VynTelemetry
  private readonly reconciliation: VynReconciliation
  private readonly frames: VynFrames
  private readonly statusObserver: Subscribers<[RealtimeStatus]>
  private readonly vynAiEvents: Subscribers<[VynAiRealtimeEvent]>
  private readonly vynAiReconciliations: Subscribers<[chats: readonly VynAiChatSummary[]]>
  /** Each of them tells of its own failures. */
  private readonly approvalWakeSubscribers = new Subscribers<[payload?: unknown]>('Approval wake', () => undefined)
  private authExpiryHandler: AuthExpiryHandler = () => undefined
  private enterpriseVynAiAuthExpiryHandler: AuthExpiryHandler = () => undefined

  constructor(
    private readonly liveWindow: LiveWindow,
    private readonly vynApiUrl: string,
    private readonly services: RealtimeServices,
  ) {
    const { log } = services
    this.statusObserver = new Subscribers('Realtime status', log)
    this.vynAiEvents = new Subscribers('Vyn AI event', log)
    this.vynAiReconciliations = new Subscribers('Vyn AI reconcile', log)
    const telemetry = new VynTelemetry(services)
    const reconciliation = new VynReconciliation(
      snapshot => {
        sendEvent(liveWindow, 'realtimeVynAiReconcile', snapshot)
        this.vynAiReconciliations.tell(snapshot.chats)
      },
      { ...services, telemetry },
    )
    this.telemetry = telemetry
    this.reconciliation = reconciliation
    this.frames = new VynFrames(liveWindow, { ...services, telemetry, reconciliation, events: this.vynAiEvents })
  }

  currentStatus(): RealtimeStatus {
    return this.status
  }

  /** There is a connection for this very record, or will be in a moment: another would only miss something. */
  serves(session: DesktopSession): boolean {
    return (
      this.session === session &&
      this.hasBusiness &&
      (this.status === 'live' || this.status === 'connecting' || this.isRefused)
    )
  }

  connect(session: DesktopSession): void {
    this.disconnect()
    this.session = session
    this.setStatus('connecting')
    this.reconciliation.begin()
    if (session.vyn) this.reconciliation.request()
    if (session.backend === 'erpnext') this.connectEnterprise(session)
    if (session.vyn) this.connectVyn(session, session.vyn, false)
    else if (session.backend === 'vyn') {
      this.setStatus('reconnecting')
      this.signalVynAuthExpired('vyn-session-invalid')
    }
  }

  /** After a sleep nobody should wait until the old connections are found dead, and then for the next slow try. */
  reconnect(): void {
    if (!this.session || this.isRefused) return
    if (this.hasBusiness) this.connect(this.session)
    else this.reconnectEnterpriseVynAi(this.session)
  }

  disconnect(): void {
    this.closeSite?.()
    this.closeSite = null
    this.session = null
    this.isRefused = false
    this.closeVyn()
    this.setStatus('offline')
  }

  /** For a workspace's user whose access to the assistant was renewed. The connection to the site stays as it is. */
  reconnectEnterpriseVynAi(session: DesktopSession): void {
    if (session.backend !== 'erpnext' || session.vyn?.source !== 'enterprise') return
    this.closeVyn()
    this.session = session
    // The screens forget the status when the account sees less than before, so they are told again.
    if (this.closeSite) this.publishStatus()
    else this.setStatus('connecting')
    this.reconciliation.begin()
    this.reconciliation.request()
    this.connectVyn(session, session.vyn, true)
  }

  setAuthExpiryHandler(handler: AuthExpiryHandler): void {
    this.authExpiryHandler = handler
  }

  setEnterpriseVynAiAuthExpiryHandler(handler: AuthExpiryHandler): void {
    this.enterpriseVynAiAuthExpiryHandler = handler
  }

  /** Called after the screens were told, and only when the status is another. */
  setStatusObserver(observer: ((status: RealtimeStatus) => void) | null): void {
    this.statusObserver.setObserver(observer)
  }

  /** The first to hear of a chat's events, before the subscribers and the screens. */
  setVynAiEventObserver(observer: ((event: VynAiRealtimeEvent) => void) | null): void {
    this.vynAiEvents.setObserver(observer)
  }

  onVynAiEvent(subscriber: (event: VynAiRealtimeEvent) => void): Stop {
    return this.vynAiEvents.add(subscriber)
  }

  /** Called whenever the approvals of a workspace may have changed, which includes every new connection to its site. */
  onApprovalWake(wake: (payload?: unknown) => void): Stop {
    return this.approvalWakeSubscribers.add(wake)
  }

  /** How the list of chats is read. */
  setVynAiReconcileHandler(handler: VynAiReconcileHandler): void {
    this.reconciliation.setHandler(handler)
  }

  /** Hears of every list that the screens are given. */
  setVynAiReconcileObserver(observer: ((chats: readonly VynAiChatSummary[]) => void) | null): void {
    this.vynAiReconciliations.setObserver(observer)
  }

  /** Has the list of chats read after a moment, or after the delay, and given to the screens. */
  requestVynAiReconciliation(delay?: number): void {
    this.reconciliation.request(delay)
  }

  /** The same, unless it is about to happen anyway. */
  ensureVynAiReconciliation(delay?: number): void {
    this.reconciliation.ensure(delay)
  }

  /** Some accounts of a workspace reach the assistant alone, and have no connection to the site. */
  private get hasBusiness(): boolean {
    return this.closeSite !== null || this.session?.backend === 'vyn'
  }

  private connectEnterprise(session: DesktopSession): void {
    this.closeSite = connectEnterprise(
      session,
      {
        status: status => this.setStatus(status),
        event: event => void this.receiveEvent(event),
        approvalWake: (...payload) => this.approvalWakeSubscribers.tell(...payload),
      },
      this.services,
    )
  }

  private connectVyn(session: DesktopSession, proof: VynProof, reconnect: boolean): void {
    const secondary = session.backend === 'erpnext'
    const { frames, reconciliation, telemetry } = this
    this.vyn = new VynConnection(
      { origin: new URL(this.vynApiUrl || session.siteUrl).origin, proof, secondary, reconnect },
      {
        status: status => {
          // While there is a connection to a site, the status is its own.
          if (!this.closeSite) this.setStatus(status)
        },
        event: event => {
          const accepted = this.receiveEvent(event)
          telemetry.recordVynEvent(accepted ? { occurredAt: accepted.occurred_at } : 'malformed')
        },
        refused: reason => {
          if (secondary) this.signalEnterpriseVynAiAuthExpired(reason)
          else this.signalVynAuthExpired(reason)
        },
        vynAiEvent: (frame, owner) => frames.receiveVynAiEvent(frame, owner),
        vynAiStream: (frame, owner) => frames.receiveVynAiStream(frame, owner),
        streamReset: () => sendEvent(this.liveWindow, 'realtimeVynAiStreamReset'),
        missed: () => reconciliation.request(1),
      },
      { ...this.services, telemetry },
    )
  }

  private closeVyn(): void {
    this.vyn?.close()
    this.vyn = null
    this.telemetry.clearVynTelemetry()
    this.reconciliation.end()
  }

  private signalVynAuthExpired(reason: string): void {
    const { log } = this.services
    this.isRefused = true
    log('warn', 'Vyn realtime authentication expired', { reason })
    try {
      this.authExpiryHandler(reason)
    } catch (failure) {
      log('warn', 'Vyn realtime expiry handler failed', { name: errorName(failure) })
    }
  }

  private signalEnterpriseVynAiAuthExpired(reason: string): void {
    const { log } = this.services
    this.reconciliation.request(1)
    log('warn', 'Enterprise Vyn AI realtime authentication expired', { reason })
    try {
      this.enterpriseVynAiAuthExpiryHandler(reason)
    } catch (failure) {
      log('warn', 'Enterprise Vyn AI realtime expiry handler failed', { name: errorName(failure) })
    }
  }

  /** Null for what is no change in a business. */
  private receiveEvent(event: unknown) {
    if (!isOrvantaEvent(event)) {
      this.services.log('warn', 'Discarded a malformed Orvanta realtime event')
      return null
    }
    sendEvent(this.liveWindow, 'realtimeEvent', event)
    return event
  }

  private setStatus(status: RealtimeStatus): void {
    const changed = status !== this.status
    this.status = status
    this.publishStatus()
    if (changed) this.statusObserver.tell(status)
  }

  /** Also when nothing has changed: each "live" makes the screens read anew. */
  publishStatus(): void {
    sendEvent(this.liveWindow, 'realtimeStatus', this.status)
  }
}
