import type { Network, Stop } from '../../platform/index.ts'
import type { VynAiChatSummary } from '../../shared/assistant/index.ts'
import type { RealtimeStatus } from '../../shared/realtime.ts'
import { type Clock, errorName, type Http, type LiveWindow, type Log, sendEvent } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { isOrvantaEvent } from './realtime/orvanta-event.ts'
import { connectEnterprise } from './realtime/site-connection.ts'
import { VynConnection } from './realtime/vyn-connection.ts'
import { VynTelemetry } from './realtime/vyn-telemetry.ts'

export type AuthExpiryHandler = (reason: string) => void
export type VynAiReconcileHandler = () => Promise<{ chats: VynAiChatSummary[] }>

export interface RealtimeServices {
  http: Http
  clock: Clock
  log: Log
  network: Pick<Network, 'proxyFor'>
}

/**
 * The one push connection of the process: it tells the screens of changes in the business, and how it fares itself.
 * What the assistant pushes doesn't come this way yet, so its hooks are never called.
 */
export class RealtimeService {
  private status: RealtimeStatus = 'offline'
  /** Once closed, a connection is silent: whatever is told comes from this one. */
  private close: Stop = () => undefined
  private readonly telemetry: VynTelemetry
  private authExpiryHandler: AuthExpiryHandler = () => undefined

  constructor(
    private readonly liveWindow: LiveWindow,
    private readonly vynApiUrl: string,
    private readonly services: RealtimeServices,
  ) {
    this.telemetry = new VynTelemetry(services)
  }

  currentStatus(): RealtimeStatus {
    return this.status
  }

  connect(session: DesktopSession): void {
    this.disconnect()
    this.setStatus('connecting')
    if (session.backend === 'vyn') this.connectVyn(session)
    else
      this.close = connectEnterprise(
        session,
        { status: status => this.setStatus(status), event: event => void this.receiveEvent(event) },
        this.services,
      )
  }

  disconnect(): void {
    this.close()
    this.close = () => undefined
    this.telemetry.clearVynTelemetry()
    this.setStatus('offline')
  }

  /** The screens forget the status whenever the session is published anew, so they are told again. */
  reconnectEnterpriseVynAi(session: DesktopSession): void {
    if (session.backend === 'erpnext' && session.vyn?.source === 'enterprise') this.publishStatus()
  }

  setAuthExpiryHandler(handler: AuthExpiryHandler): void {
    this.authExpiryHandler = handler
  }

  setEnterpriseVynAiAuthExpiryHandler(_handler: AuthExpiryHandler): void {}

  setVynAiReconcileHandler(_handler: VynAiReconcileHandler): void {}

  requestVynAiReconciliation(_delay?: number): void {}

  ensureVynAiReconciliation(_delay?: number): void {}

  private connectVyn({ vyn, siteUrl }: DesktopSession): void {
    if (!vyn) {
      this.setStatus('expired')
      this.signalVynAuthExpired('vyn-session-invalid')
      return
    }
    const connection = new VynConnection(
      new URL(this.vynApiUrl || siteUrl).origin,
      vyn,
      {
        status: status => this.setStatus(status),
        event: event => {
          const accepted = this.receiveEvent(event)
          this.telemetry.recordVynEvent(accepted ? { occurredAt: accepted.occurred_at } : 'malformed')
        },
        refused: reason => this.signalVynAuthExpired(reason),
      },
      { ...this.services, telemetry: this.telemetry },
    )
    this.close = () => connection.close()
  }

  private signalVynAuthExpired(reason: string): void {
    const { log } = this.services
    log('warn', 'Vyn realtime authentication expired', { reason })
    try {
      this.authExpiryHandler(reason)
    } catch (failure) {
      log('warn', 'Vyn realtime expiry handler failed', { name: errorName(failure) })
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
    this.status = status
    this.publishStatus()
  }

  /** Also when nothing has changed: each "live" makes the screens read anew. */
  private publishStatus(): void {
    sendEvent(this.liveWindow, 'realtimeStatus', this.status)
  }
}
