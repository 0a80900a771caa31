import type { Stop } from '../../platform/index.ts'
import { type VynAiChatSummary, vynChatIsWorking } from '../../shared/assistant/index.ts'
import type { VynAiReconcileSnapshot } from '../../shared/realtime.ts'
import { type Clock, errorName, type Log } from '../core/index.ts'
import { backoff } from './backoff.ts'
import type { VynTelemetry } from './vyn-telemetry.ts'

const VYN_REALTIME_WATCHDOG_MS = 30_000
const VYN_RECONCILE_WORKING_MAX_MS = 10_000

export type VynAiReconcileHandler = () => Promise<{ chats: VynAiChatSummary[] }>

/**
 * Reads the list of chats whenever events may have been missed: soon after a connection was made or a chat changed,
 * again while a chat is working, and when no event has come for a while.
 */
export class VynReconciliation {
  private handler: VynAiReconcileHandler | null = null
  /** Differs for every connection; null while there is none. */
  private connection: object | null = null
  private stopTimer: Stop | null = null
  private vynReconcileAttempt = 0
  /** Readings are numbered as they begin. One that a later one has overtaken tells of the past. */
  private begun = 0
  private delivered = 0

  constructor(
    private readonly deliver: (snapshot: VynAiReconcileSnapshot) => void,
    private readonly outside: { clock: Clock; log: Log; telemetry: VynTelemetry },
  ) {}

  setHandler(handler: VynAiReconcileHandler): void {
    this.handler = handler
  }

  begin(): void {
    this.end()
    this.connection = {}
  }

  /** The answer to a reading that still runs is dropped. */
  end(): void {
    this.stopTimer?.()
    this.stopTimer = null
    this.connection = null
    this.vynReconcileAttempt = 0
  }

  /** In place of one that waits. */
  request(delay = backoff(0)): void {
    const { connection, handler } = this
    if (!connection || !handler) return
    this.stopTimer?.()
    this.stopTimer = this.outside.clock.after(Math.max(1, delay), () => {
      this.stopTimer = null
      void this.reconcile(handler, connection)
    })
  }

  /** Unless one waits already. */
  ensure(delay = VYN_REALTIME_WATCHDOG_MS): void {
    if (!this.stopTimer) this.request(delay)
  }

  /** An event of a chat has come: nothing is missing for now. */
  postpone(): void {
    this.vynReconcileAttempt = 0
    this.request(VYN_REALTIME_WATCHDOG_MS)
  }

  private async reconcile(handler: VynAiReconcileHandler, connection: object): Promise<void> {
    const { clock, log, telemetry } = this.outside
    const reading = ++this.begun
    let chats: VynAiChatSummary[]
    try {
      chats = (await handler()).chats
    } catch (failure) {
      if (this.connection !== connection) return
      telemetry.recordVynFailure('replay')
      const attempt = ++this.vynReconcileAttempt
      const retryInMs = backoff(attempt)
      log('warn', 'Vyn AI fallback reconciliation failed', { attempt, retryInMs, name: errorName(failure) })
      this.request(retryInMs)
      return
    }
    if (this.connection !== connection || reading < this.delivered) return
    this.delivered = reading
    this.deliver({ chats, occurred_at: new Date(clock.now()).toISOString() })
    if (chats.some(vynChatIsWorking))
      this.request(Math.min(backoff(++this.vynReconcileAttempt), VYN_RECONCILE_WORKING_MAX_MS))
    else this.vynReconcileAttempt = 0
  }
}
