/*
 * Runs a VynReconciliation on a clock moved by hand and a chat list that each test scripts. The
 * tests start readings through the public methods, let time pass and compare the snapshots
 * delivered with the waits still on the clock. They cover the growing waits, the watchdog,
 * failures, and answers that arrive after their connection or their turn has gone.
 */
import { expect, it } from 'vitest'
import type { VynAiChatSummary } from '../../shared/assistant/index.ts'
import type { VynAiReconcileSnapshot } from '../../shared/realtime.ts'
import { ManualClock, quiet } from '../core/manual-clock.ts'
import { answerWith } from '../core/scripted-http.ts'
import { VynReconciliation } from './vyn-reconciliation.ts'
import { VynTelemetry } from './vyn-telemetry.ts'

const SECOND = 1_000
const chat = (status: string) => ({ id: 1, status }) as VynAiChatSummary

const start = () => {
  const clock = new ManualClock()
  const logged: Record<string, unknown>[] = []
  const log = (_level: string, _message: string, context = {}) => void logged.push(context)
  const telemetry = new VynTelemetry({ clock, http: async () => answerWith({ status: 202 }) })
  const snapshots: VynAiReconcileSnapshot[] = []
  const reconciliation = new VynReconciliation(snapshot => snapshots.push(snapshot), { clock, log, telemetry })
  // The handler looks up `read` at each call, so a test can change the answer between two
  // readings.
  const service = { read: async (): Promise<VynAiChatSummary[]> => [], readings: 0 }
  reconciliation.setHandler(async () => {
    service.readings++
    return { chats: await service.read() }
  })
  reconciliation.begin()
  return { clock, logged, reconciliation, service, snapshots }
}

it('reads ever more rarely while a chat works, and rests when none does', async () => {
  const { clock, reconciliation, service, snapshots } = start()
  const working = [chat('working')]
  service.read = async () => working
  reconciliation.request(1)
  await clock.pass(1)
  expect(snapshots).toEqual([{ chats: working, occurred_at: clock.in(0) }])
  // Longest waits in seconds. The first must lie between 1,500 and 2,000 ms, and from the fourth
  // on the cap of 10 seconds holds.
  for (const longest of [2, 4, 8, 10, 10]) {
    const [wait = 0] = clock.waits
    expect(wait).toBeGreaterThanOrEqual(longest * 0.75 * SECOND)
    expect(wait).toBeLessThanOrEqual(longest * SECOND)
    await clock.pass(wait)
  }
  service.read = async () => []
  // Ten seconds covers whichever wait is left. With no chat working, the reading sets no further
  // timer.
  await clock.pass(10 * SECOND)
  expect(snapshots.at(-1)?.chats).toEqual([])
  expect(clock.waits).toEqual([])
})

it('waits as long as events come, and doesn’t put off what is about to happen', async () => {
  const { clock, reconciliation, service } = start()
  // Five steps of 10 seconds exceed the watchdog's 30, but each postponement replaces the timer,
  // so it never runs out.
  for (let n = 0; n < 5; n++) {
    reconciliation.postpone()
    await clock.pass(10 * SECOND)
  }
  expect(service.readings).toBe(0)
  reconciliation.request(2 * SECOND)
  // A timer of 2 seconds is waiting already, so `ensure` must not replace it by one of 30.
  reconciliation.ensure()
  expect(clock.waits).toEqual([2 * SECOND])
})

it('goes on after failures, and tells nobody of an answer that comes too late', async () => {
  const { clock, logged, reconciliation, service, snapshots } = start()
  service.read = async () => {
    throw new TypeError('no network')
  }
  reconciliation.request()
  await clock.pass(60 * SECOND)
  expect(service.readings).toBeGreaterThan(3)
  expect(logged[0]).toMatchObject({ attempt: 1, name: 'TypeError' })

  let answer = (_chats: VynAiChatSummary[]) => {}
  // Stays open until the test calls `answer`, so that the connection can change during the
  // reading.
  service.read = () => new Promise(resolve => (answer = resolve))
  await clock.pass(30 * SECOND)
  reconciliation.end()
  // A connection exists again, but as another object, so the old reading's answer still doesn't
  // fit it.
  reconciliation.begin()
  answer([chat('working')])
  await quiet()
  // Had the working chat been accepted, it would have set a wait of 10 seconds at most.
  expect([snapshots, clock.waits.filter(wait => wait < 30 * SECOND)]).toEqual([[], []])

  service.read = async () => []
  reconciliation.request()
  await clock.pass(SECOND)
  expect(snapshots).toHaveLength(1)
  reconciliation.end()
  reconciliation.request()
  await clock.pass(SECOND)
  expect(snapshots).toHaveLength(1)
})

it('drops the answer of a reading that a later one has overtaken', async () => {
  const { clock, reconciliation, service, snapshots } = start()
  const answers: ((chats: VynAiChatSummary[]) => void)[] = []
  service.read = () => new Promise(resolve => answers.push(resolve))
  for (let n = 0; n < 2; n++) {
    reconciliation.request(1)
    await clock.pass(1)
  }
  // The second reading is answered first. The first then carries a lower number than the one
  // delivered, and is dropped.
  answers[1]?.([])
  await quiet()
  answers[0]?.([chat('deleted since')])
  await quiet()
  expect(snapshots.map(({ chats }) => chats)).toEqual([[]])
})
