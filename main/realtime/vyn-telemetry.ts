/*
 * Gathers counts and delays in one batch and posts it a minute after the first entry. Recording
 * does nothing until an endpoint has been prepared. Each record method changes the batch and then
 * asks for a flush, which is refused while a timer or a request is already there. The flush swaps
 * in an empty batch, sends the old one and schedules again if more has come meanwhile. Clearing
 * stops all of this, but keeps the list of endpoints that proved unavailable.
 */
import type { Stop } from '../../platform/index.ts'
import { dateTimeMs } from '../../shared/plain-checks.ts'
import type { Clock, Http } from '../core/index.ts'

const VYN_TELEMETRY_FLUSH_MS = 60_000
const VYN_TELEMETRY_TIMEOUT_MS = 10_000
const VYN_TELEMETRY_MAX_COUNTER = 1_000
const VYN_TELEMETRY_MAX_LATENCIES = 100
const VYN_TELEMETRY_MAX_LATENCY_MS = 60 * 60_000
const VYN_TELEMETRY_MAX_ANSWER_BYTES = 64 * 1024
/** The service has no such address, and won't have it today. */
const VYN_TELEMETRY_UNAVAILABLE_STATUSES = [404, 405, 410, 501]

export type VynFailureKind = 'connection' | 'authentication' | 'event_delivery' | 'replay' | 'unknown'

/**
 * Built anew each time, because the counters, the failures and the list of delays are changed in
 * place.
 */
const emptyVynTelemetryBatch = () => ({
  connection_attempts: 0,
  reconnects: 0,
  events_received: 0,
  events_malformed: 0,
  failures: { connection: 0, authentication: 0, event_delivery: 0, replay: 0, unknown: 0 },
  event_latencies_ms: [] as number[],
})
type VynRealtimeTelemetryBatch = ReturnType<typeof emptyVynTelemetryBatch>

/**
 * Malformed events and delays needn't be asked about: both are added only together with a received
 * event.
 */
const hasVynTelemetry = (batch: VynRealtimeTelemetryBatch): boolean =>
  batch.connection_attempts + batch.reconnects + batch.events_received > 0 ||
  Object.values(batch.failures).some(count => count > 0)

/**
 * Stops at the limit: 999 becomes 1,000, and 1,000 stays.
 */
const incrementTelemetryCounter = (value: number): number => Math.min(VYN_TELEMETRY_MAX_COUNTER, value + 1)

/** Where one connection reports to, and whether it is reporting. */
interface Context {
  endpoint: string
  headers: Record<string, string>
  /**
   * Set while a report is under way, which holds back the next timer.
   */
  request: AbortController | null
}

/** Tells the Vyn POS service how its live connections fare: counts and delays, at most once a minute. */
export class VynTelemetry {
  private batch = emptyVynTelemetryBatch()
  private context: Context | null = null
  private stopTimer: Stop | null = null
  private readonly unavailableEndpoints = new Set<string>()

  constructor(private readonly outside: { http: Http; clock: Clock }) {}

  prepareVynTelemetry(endpoint: string, headers: Record<string, string>): void {
    // For an endpoint known to be unavailable no context is set, so after a clearing the record
    // methods stay idle.
    if (!this.unavailableEndpoints.has(endpoint)) this.context = { endpoint, headers, request: null }
  }

  /** What hasn't been sent is dropped. */
  clearVynTelemetry(): void {
    this.stopTimer?.()
    this.stopTimer = null
    this.context?.request?.abort()
    this.context = null
    this.batch = emptyVynTelemetryBatch()
  }

  recordVynConnectionAttempt(reconnect: boolean): void {
    if (!this.context) return
    const counter = reconnect ? 'reconnects' : 'connection_attempts'
    this.batch[counter] = incrementTelemetryCounter(this.batch[counter])
    this.scheduleVynTelemetryFlush()
  }

  recordVynFailure(kind: VynFailureKind): void {
    if (!this.context) return
    const { failures } = this.batch
    failures[kind] = incrementTelemetryCounter(failures[kind])
    this.scheduleVynTelemetryFlush()
  }

  /** A malformed event has no time, and others need not have one. */
  recordVynEvent(event: { occurredAt: string | null } | 'malformed'): void {
    if (!this.context) return
    const { batch } = this
    const malformed = event === 'malformed'
    if (batch.events_received < VYN_TELEMETRY_MAX_COUNTER) {
      batch.events_received++
      if (malformed) batch.events_malformed++
      const latency = malformed ? Number.NaN : this.outside.clock.now() - dateTimeMs(event.occurredAt ?? '')
      // An event without a usable time gives NaN and adds no delay. One dated in the future gives
      // a negative delay, which becomes 0.
      if (!Number.isNaN(latency) && batch.event_latencies_ms.length < VYN_TELEMETRY_MAX_LATENCIES)
        batch.event_latencies_ms.push(Math.min(Math.max(Math.round(latency), 0), VYN_TELEMETRY_MAX_LATENCY_MS))
    }
    if (malformed) this.recordVynFailure('event_delivery')
    else this.scheduleVynTelemetryFlush()
  }

  private scheduleVynTelemetryFlush(): void {
    const { context } = this
    if (!context || context.request || this.stopTimer || !hasVynTelemetry(this.batch)) return
    // Later entries don't move the timer: what is recorded at 0 and at 59 seconds leaves together
    // at 60.
    this.stopTimer = this.outside.clock.after(VYN_TELEMETRY_FLUSH_MS, () => {
      this.stopTimer = null
      void this.flushVynTelemetry(context)
    })
  }

  private async flushVynTelemetry(context: Context): Promise<void> {
    const { endpoint, headers } = context
    const body = this.batch
    // Swapped before the request, so that whatever happens during it goes into the next report and
    // not into a body being sent.
    this.batch = emptyVynTelemetryBatch()
    context.request = new AbortController()
    // A report that doesn't arrive is lost: it isn't worth a second request, nor a line in the log.
    const answer = await this.outside
      .http({
        method: 'POST',
        url: endpoint,
        headers,
        body,
        timeout: VYN_TELEMETRY_TIMEOUT_MS,
        maximumBytes: VYN_TELEMETRY_MAX_ANSWER_BYTES,
        signal: context.request.signal,
      })
      .catch(() => null)
    // Must come before the scheduling below, which gives up while a request is set.
    context.request = null
    if (answer && VYN_TELEMETRY_UNAVAILABLE_STATUSES.includes(answer.status)) this.unavailableEndpoints.add(endpoint)
    // The context was cleared or replaced during the request. The batch now belongs to another one
    // and must be left alone.
    if (this.context !== context) return
    if (this.unavailableEndpoints.has(endpoint)) this.clearVynTelemetry()
    else this.scheduleVynTelemetryFlush()
  }
}
