/*
 * Feeds frames to a VynFrames with real Subscribers and VynTelemetry, and replaces only the
 * window, the HTTP call, the clock and the reconciliation. Valid sample frames for user 3 of
 * business 7 are sent as they are or with a field or two changed. What gets through lands in one
 * list, discards show in the log, and telemetry reports are caught at the HTTP call.
 */
import { expect, it } from 'vitest'
import type { AppWindow } from '../../platform/index.ts'
import type { VynAiRealtimeEvent } from '../../shared/assistant/index.ts'
import { channels } from '../../shared/channels.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { answerWith } from '../core/scripted-http.ts'
import { Subscribers } from './subscribers.ts'
import { VynFrames } from './vyn-frames.ts'
import { VynTelemetry } from './vyn-telemetry.ts'

const owner = { businessId: 7, userId: 3 }
const uuid = 'a0000000-0000-4000-8000-000000000001'
const occurred_at = new ManualClock().in(-2_000)

/**
 * All four ids agree with the owner, 7 for the business and 3 for the user. Changing either pair
 * is enough to have it discarded as misrouted.
 */
const chatEvent = {
  schema_version: 1,
  id: 'e-8',
  version: 8,
  type: 'progress',
  chat_id: 5,
  conversation_id: 5,
  message_id: null,
  execution_id: null,
  state: null,
  status: 'working',
  progress: 10,
  occurred_at,
  tenant_id: 7,
  business_id: 7,
  user_id: 3,
  owner_user_id: 3,
}
/**
 * It names no user, so it is taken to be the channel owner's.
 */
const connection = { type: 'connection', id: uuid, provider: 'mail', status: 'active' }
/**
 * The tenant 8 is not the owner's business 7, yet the frame passes: for this kind only user_id is
 * compared, and tenant_id is overwritten.
 */
const automation = {
  schema_version: 1,
  type: 'automation.failed',
  user_id: 3,
  automation_id: uuid,
  execution_id: uuid,
  state: 'failed',
  occurred_at,
  tenant_id: 8,
}
const piece = {
  schema_version: 1,
  type: 'stream',
  chat_id: 5,
  conversation_id: 5,
  task_id: 5,
  business_id: 7,
  owner_user_id: 3,
  owner_message_id: 9,
  claimed_at: occurred_at,
  anchor_version: 8,
  stream_id: uuid,
  sequence: 1,
  kind: 'answer_delta',
  text: 'Sales',
  occurred_at,
  expires_at: new ManualClock().in(5_000),
}

/**
 * Services and screens write to the same told list, so that a test can compare the order between
 * them.
 */
const start = () => {
  const clock = new ManualClock()
  const told: [string, unknown][] = []
  const logged: string[] = []
  const reports: unknown[] = []
  const screens = {
    destroyed: false,
    messages: { send: (channel: string, payload: unknown) => told.push([channel, payload]) },
  }
  const telemetry = new VynTelemetry({
    clock,
    http: async ({ body }) => {
      reports.push(body)
      return answerWith({ status: 202 })
    },
  })
  telemetry.prepareVynTelemetry('https://pos.test/telemetry', {})
  const log = (_level: string, message: string) => void logged.push(message)
  const events = new Subscribers<[VynAiRealtimeEvent]>('Vyn AI event', log)
  // The cast lets a stub with just a destroyed flag and messages.send stand in for the window.
  const frames = new VynFrames(() => screens as unknown as AppWindow, {
    clock,
    log,
    events,
    telemetry,
    reconciliation: { postpone: () => told.push(['postponed', null]) },
  })
  return { clock, events, frames, logged, reports, told }
}

// The first row is well-formed enough to be read as a chat event, but a missing tenant_id doesn't
// equal 7, so it counts as misrouted. Only '?' is recognized as none of the three kinds.
it.each([
  [{ ...chatEvent, tenant_id: undefined }, 'Discarded a misrouted Vyn AI realtime event'],
  [{ ...chatEvent, user_id: 4, owner_user_id: 4 }, 'Discarded a misrouted Vyn AI realtime event'],
  [{ ...chatEvent, tenant_id: 8, business_id: 8 }, 'Discarded a misrouted Vyn AI realtime event'],
  [{ ...connection, user_id: 4 }, 'Discarded a misrouted Vyn AI connection event'],
  [{ ...automation, user_id: 4 }, 'Discarded a misrouted Vyn AI control-plane event'],
  ['?', 'Discarded a malformed Vyn AI realtime event'],
])('keeps %j from everybody', async (frame, reason) => {
  const { clock, events, frames, logged, reports, told } = start()
  events.add(event => told.push(['subscriber', event]))
  frames.receiveVynAiEvent(frame, owner)
  expect([told, logged]).toEqual([[], [reason]])
  // Telemetry is not sent with each frame; a minute has to pass on the clock before the report can
  // be checked. A discarded frame counts as received and as malformed.
  await clock.pass(60_000)
  expect(reports).toMatchObject([{ events_received: 1, events_malformed: 1, failures: { event_delivery: 1 } }])
})

it('says whose an account or an automation is', () => {
  const { frames, told } = start()
  frames.receiveVynAiEvent(connection, owner)
  frames.receiveVynAiEvent(automation, owner)
  const identity = { business_id: 7, owner_user_id: 3, user_id: 3 }
  // The identity comes from the channel's owner and is spread over the frame's own fields, which
  // is how the automation's tenant 8 becomes 7.
  expect(told).toEqual([
    [channels.realtimeVynAiConnectionEvent, expect.objectContaining({ id: uuid, ...identity })],
    [channels.realtimeVynAiControlPlaneEvent, expect.objectContaining({ state: 'failed', ...identity, tenant_id: 7 })],
  ])
})

it('tells the services of a chat’s event before the screens, whatever they make of it', () => {
  const { events, frames, logged, told } = start()
  events.setObserver(() => {
    told.push(['observer', null])
    throw new Error('busy')
  })
  const stop = events.add(() => {
    told.push(['first', null])
    throw new RangeError()
  })
  events.add(() => told.push(['second', null]))
  frames.receiveVynAiEvent(chatEvent, owner)
  // Both the observer and the first subscriber throw, and still the second subscriber and the
  // screen are reached. The reconciliation is postponed before any of them.
  expect(told.map(([who]) => who)).toEqual(['postponed', 'observer', 'first', 'second', channels.realtimeVynAiEvent])
  expect(logged).toEqual(['Vyn AI event observer failed', 'Vyn AI event subscriber failed'])
  stop()
  events.setObserver(null)
  frames.receiveVynAiEvent(chatEvent, owner)
  // The first frame left five entries, so the slice starts at the second frame. The removed
  // observer and subscriber no longer appear in it.
  expect(told.slice(5).map(([who]) => who)).toEqual(['postponed', 'second', channels.realtimeVynAiEvent])
})

it('passes on what is written for this user, and drops the rest in silence', () => {
  const { frames, logged, told } = start()
  // Only the unchanged piece passes. Two others belong to another user or business, and the last
  // has the right owner but no text.
  for (const changed of [{}, { owner_user_id: 4 }, { business_id: 8 }, { text: '' }])
    frames.receiveVynAiStream({ ...piece, ...changed }, owner)
  expect(told).toEqual([[channels.realtimeVynAiStream, piece]])
  // Unlike chat events, dropped pieces leave no log line, since they come in great numbers.
  expect(logged).toEqual([])
})
