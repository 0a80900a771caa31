/*
 * Checks what VynTelemetry sends, using a hand-moved clock and an HTTP function that keeps each
 * body and answers with a status the test can change. One test fills a batch past its limits, the
 * other looks at what is remembered after a refusal.
 */
import { expect, it } from 'vitest'
import type { HttpRequest } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { answerWith } from '../core/scripted-http.ts'
import { VynTelemetry } from './vyn-telemetry.ts'

const MINUTE = 60_000

const start = () => {
  const clock = new ManualClock()
  const reports: unknown[] = []
  const service = { status: 202 }
  const http = async ({ body }: HttpRequest) => {
    reports.push(body)
    return answerWith(service)
  }
  const telemetry = new VynTelemetry({ http, clock })
  telemetry.prepareVynTelemetry('https://pos.test/telemetry', {})
  return { clock, reports, service, telemetry }
}

it('reports once a minute, however much happens', async () => {
  const { clock, reports, telemetry } = start()
  for (let n = 0; n < 2_000; n++) {
    telemetry.recordVynConnectionAttempt(n % 2 === 0)
    // Two hours old, so each delay is cut to one hour, 3,600,000 ms.
    telemetry.recordVynEvent({ occurredAt: clock.in(-2 * 60 * MINUTE) })
  }
  // The event counter is full by now, so this one shows up only as a failure of delivery.
  telemetry.recordVynEvent('malformed')
  await clock.pass(MINUTE)
  expect(reports).toEqual([
    {
      connection_attempts: 1_000,
      reconnects: 1_000,
      events_received: 1_000,
      events_malformed: 0,
      failures: { connection: 0, authentication: 0, event_delivery: 1, replay: 0, unknown: 0 },
      event_latencies_ms: Array(100).fill(3_600_000),
    },
  ])
  expect(JSON.stringify(reports[0]).length).toBeLessThan(2_048)
  // Nothing was recorded since, so no timer runs and no empty report follows.
  await clock.pass(10 * MINUTE)
  expect(reports).toHaveLength(1)
})

it.each([
  [404, 1],
  [500, 2],
])('after %i has sent %i reports', async (status, expected) => {
  const { clock, reports, service, telemetry } = start()
  service.status = status
  telemetry.recordVynFailure('connection')
  await clock.pass(MINUTE)
  // Clearing forgets the batch but not an address that answered 404, so the second round sends
  // nothing there.
  telemetry.clearVynTelemetry()
  telemetry.prepareVynTelemetry('https://pos.test/telemetry', {})
  telemetry.recordVynFailure('connection')
  await clock.pass(MINUTE)
  expect(reports).toHaveLength(expected)
})
