// Whatever the service of this machine answers or pushes must pass the application's readers, and lose nothing there.

import { afterEach, beforeEach, describe, expect, it } from 'vitest'
import { Desk, type Json } from '../../local-services/assistant/scripted-desk.ts'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import {
  normalizeMessage,
  normalizeVynAiEventPage,
  normalizeVynAiJob,
  normalizeVynAiRealtimeEvent,
  normalizeVynAiStreamEvent,
} from '../../shared/assistant/index.ts'

const services = await startRoutedServices({ today: '2026-03-31' })
const { switches } = services

beforeEach(() => {
  // The reset comes first; after the pace it would undo it.
  switches.reset()
  switches.setAssistant({ pace: 0 })
})
// Desks are closed here and not in the tests, so that a failed test leaves none open for the next.
afterEach(() => Desk.closeAll())

// The table holds functions, so each test signs in for itself, after the switches have been set.
describe.each([
  ['the POS', () => Desk.atPos(services)],
  ['a workspace', () => Desk.atWorkspace(services)],
])('at %s', (_place, signIn) => {
  it('the first chats can be read whole', async () => {
    const desk = await signIn()
    const { chats } = await desk.get('/chats')
    expect(chats.length).toBeGreaterThan(2)
    for (const { id, event_version } of chats) {
      const { messages } = await desk.get(`/chats/${id}`)
      // A message that the reader turns away gives null, which fails here instead of being
      // skipped.
      for (const message of messages) expect(normalizeMessage(message)?.activity_snapshot).toBeTruthy()
      const page = normalizeVynAiEventPage(await desk.get(`/chats/${id}/events`))
      // The version of a chat is also the number of its events: at version 5, the page must hold 5
      // after reading. One event lost by the reader makes the count too small.
      expect(page?.events).toHaveLength(event_version)
    }
    const { jobs } = await desk.get('/jobs?status=active')
    expect(jobs.map((job: Json) => normalizeVynAiJob(job)?.title)).toEqual([expect.stringMatching(/^Watch for/)])
  })

  it('all frames of a turn pass', async () => {
    const desk = await signIn()
    // Connected before the first question, so that the frames of both turns can be collected.
    await desk.connect()
    const { chat } = await desk.ask('Draft an invoice for a customer')
    await desk.ask('What should we reorder?', { chat_id: chat })
    const events = () => desk.of('vyn-ai.event')
    // An answer may be there before its last frame has arrived. Waiting for two completed events,
    // one for each question, keeps the loops below from checking half a turn.
    await expect.poll(() => events().filter(({ type }) => type === 'completed')).toHaveLength(2)
    // The raw event is the expectation: the reader may add members, but must not drop or change
    // one.
    for (const event of events()) expect(normalizeVynAiRealtimeEvent(event)).toMatchObject(event)
    for (const frame of desk.of('vyn-ai.stream')) expect(normalizeVynAiStreamEvent(frame)).toMatchObject(frame)
  })
})

it.each([
  [{ failure: 'tool_timeout' }, 'failure'],
  [{ recovery: 'stalled' }, 'recovery'],
  [{ admission: 'allowance_exhausted_daily', retryAt: '2026-04-01T00:00:00Z' }, 'admission'],
] as const)('tells how a turn ended with %j', async (nextTurn, member) => {
  const desk = await Desk.atPos(services)
  // Set before the question, since it applies to the turn that comes next.
  switches.setAssistant({ nextTurn })
  const reply = await desk.ask('How are sales?')
  // The reply itself is the measure, so the test holds for whatever details the service gives
  // about that ending.
  expect(normalizeMessage(reply)?.[member]).toMatchObject(reply[member])
})
