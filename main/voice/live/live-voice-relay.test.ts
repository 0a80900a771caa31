/*
 * Drives the relay through whole conversations with a scripted socket and a clock moved by hand,
 * so no test waits or uses a network. Most tests go through a helper that brings the session to
 * ready and then empties the records, which leaves only what the test itself caused. The others
 * start from the bare connection, to look at the handshake and at starts that fail. The signed-in
 * account is shared by the whole file, and changing it in mid-test plays a switch of user.
 */
import { afterEach, expect, it } from 'vitest'
import type { LiveVoiceEvent, LiveVoiceStartInput } from '../../../shared/live-voice.ts'
import { ManualClock, quiet } from '../../core/manual-clock.ts'
import { ScriptedVoiceSocket } from '../scripted-socket.ts'
import { LiveVoiceRelay } from './live-voice-relay.ts'

const clock = new ManualClock()
const ticket = 'the-only-ticket-there-is'
let account: string | null

/**
 * Builds an acceptable answer of the service. Whatever is passed in replaces or adds single
 * fields, so a test names only what it is about.
 */
const grantOf = (more: object = {}) => ({
  session_id: 'service-1',
  chat_id: 7,
  ticket,
  expires_at: clock.in(60_000),
  websocket_url: 'wss://pos.vyn.test/vyn-ai/live-voice',
  ...more,
})

/**
 * Begins a start without waiting for it. A null grant stays null, because a default parameter only
 * stands in for undefined.
 */
const connect = (input: Partial<LiveVoiceStartInput> = {}, grant: unknown = grantOf(), sessionId = 's') => {
  account = 'ada'
  const service = new ScriptedVoiceSocket()
  const events: LiveVoiceEvent[] = []
  const relay = new LiveVoiceRelay({
    identity: () => account,
    trustedOrigin: () => 'https://pos.vyn.test/mobile-app/v1',
    createSession: async () => grant,
    emit: event => events.push(event),
    openSocket: service.open,
    clock,
    // The same manual clock serves here, so passing time also moves the spacing of reports and
    // pings.
    elapsed: () => clock.now(),
  })
  // A failure becomes its message, so a refused start is compared like any answer and leaves no
  // unhandled rejection.
  const started = relay.start({ sessionId, chatId: null, permissionMode: 'auto', ...input }).then(
    answer => answer,
    (failure: Error) => failure.message,
  )
  const types = () => events.map(({ type }) => type)
  return { events, relay, service, started, types }
}

const begin = async (input: Partial<LiveVoiceStartInput> = {}, grant?: unknown) => {
  const parts = connect(input, grant)
  // The grant arrives through promises. Until they have settled there is no socket to join.
  await quiet()
  parts.service.join()
  parts.service.say({ type: 'session.ready', session_id: 'service-1' })
  expect(await parts.started).toMatchObject({ sessionId: 's', chatId: 7, sampleRate: 24_000 })
  // The arrays are emptied in place, because the relay's callback and the socket keep writing to
  // these same ones.
  parts.events.length = 0
  parts.service.sent.length = 0
  return parts
}
type Parts = Awaited<ReturnType<typeof begin>>

// A relay that ended or became ready must have stopped its connect timer, so a timer left behind
// fails the test that left it.
afterEach(() => expect(clock.waits).toEqual([]))

it('spends the ticket in the first frame and shows it to nobody', async () => {
  const { events, relay, service, started } = connect()
  await quiet()
  // Before the session is ready, microphone audio is dropped without an error. It doesn't appear
  // among the sent frames below.
  relay.sendAudio('s', new Uint8Array(2))
  service.join()
  service.say({ type: 'session.state', state: 'thinking' })
  // A ready frame for another service session must not open the conversation, and the state before
  // it came too early to be passed on.
  service.say({ type: 'session.ready', session_id: 'another' })
  expect(service.sent).toEqual([{ type: 'session.start', ticket }])
  expect(events).toEqual([])
  service.say({ type: 'session.ready', session_id: 'service-1' })
  // The second ready frame is ignored, so the page hears of it once.
  service.say({ type: 'session.ready', session_id: 'service-1' })
  const answer = await started
  relay.sendAudio('s', new Uint8Array(1920))
  // An id that isn't the running one stops nothing, and stopping twice sends one stop frame and
  // one end.
  relay.stop('another')
  relay.stop('s')
  relay.stop('s')
  expect(service.sent.slice(1)).toEqual([1920, { type: 'session.stop' }])
  expect(events).toEqual([
    { sessionId: 's', type: 'ready', chatId: 7 },
    { sessionId: 's', type: 'ended' },
  ])
  expect(JSON.stringify([answer, events])).not.toContain(ticket)
})

it('passes on what is said, and nothing more of what was interrupted', async () => {
  const { events, relay, service, types } = await begin()
  service.play(3) // Nothing is playing yet, so it isn't even looked at.
  service.say({ type: 'session.state', state: 'speaking' })
  // Not one of the known states, so it is dropped and the conversation goes on.
  service.say({ type: 'session.state', state: 'dreaming' })
  service.say({ type: 'playback.start', item_id: 'a', audio_source: 'pcm' })
  service.play(4)
  service.say({ type: 'transcript.delta', item_id: 'a', role: 'assistant', text: 'Nine' })
  relay.interrupt('s', 'a', 120)
  // Three bytes would end the conversation if they were looked at. After the interruption no item
  // is current, so they are dropped first.
  service.play(3)
  // An interrupted item stays silent: its final transcript, a second start and its end are all
  // dropped. Clearing an item that never played does nothing either.
  for (const frame of [
    { type: 'transcript.final', item_id: 'a', role: 'assistant', text: 'Nine thousand' },
    { type: 'playback.start', item_id: 'a' },
    { type: 'playback.done', item_id: 'a' },
    { type: 'playback.clear', item_id: 'unknown' },
  ])
    service.say(frame)
  expect(events).toEqual([
    { sessionId: 's', type: 'state', state: 'speaking' },
    { sessionId: 's', type: 'playback-start', itemId: 'a', audioSource: 'pcm' },
    { sessionId: 's', type: 'audio', itemId: 'a', pcm: new Uint8Array(4) },
    { sessionId: 's', type: 'transcript', role: 'assistant', itemId: 'a', text: 'Nine', final: false },
  ])
  expect(service.sent).toEqual([{ type: 'playback.interrupted', item_id: 'a', audio_end_ms: 120 }])

  events.length = 0
  service.say({ type: 'playback.start', item_id: 'b' })
  // Blocks 'b', which is playing, so the two bytes that follow produce no audio event.
  relay.interruptResponse('s')
  service.play(2)
  service.say({ type: 'playback.start', item_id: 'c' })
  // Without an id, the first clear means the current item 'c'. The second finds none playing and
  // is passed on without an id.
  service.say({ type: 'playback.clear' })
  service.say({ type: 'playback.clear' })
  service.say({ type: 'playback.start', item_id: 'd' })
  service.say({ type: 'playback.done', item_id: 'd' })
  expect(types()).toEqual([
    'playback-start',
    'playback-start',
    'playback-clear',
    'playback-clear',
    'playback-start',
    'playback-done',
  ])
  expect(events.slice(2, 4)).toEqual([
    { sessionId: 's', type: 'playback-clear', itemId: 'c' },
    { sessionId: 's', type: 'playback-clear' },
  ])
  // In turn: an item that never started, a position that isn't whole, and one millisecond more
  // than the longest position.
  for (const [item, position] of [['e', 1] as const, ['d', 1.5] as const, ['d', 3_600_001] as const])
    expect(() => relay.interrupt('s', item, position)).toThrow('That playback interruption is invalid.')
  relay.close()
})

// Each row gives a way to end and the error code the page must see, or null where the end comes
// without an error.
it.each<[string, (parts: Parts) => void, string | null]>([
  ['an error', ({ service }) => service.say({ type: 'session.error', code: 'quota_exhausted' }), 'quota_exhausted'],
  ['an unknown error', ({ service }) => service.say({ type: 'session.error', code: 'toString' }), 'connection_failed'],
  ['the service’s end', ({ service }) => service.say({ type: 'session.ended' }), null],
  ['a closed connection', ({ service }) => service.breakOff(), null],
  [
    'half a sample',
    ({ service }) => {
      service.say({ type: 'playback.start', item_id: 'a' })
      service.play(3)
    },
    'connection_failed',
  ],
  [
    'a microphone that nobody hears',
    ({ relay, service }) => {
      // The backlog stands above the limit, so the next chunk ends the conversation instead of
      // joining the queue.
      service.backlog = 96_001
      relay.sendAudio('s', new Uint8Array(2))
    },
    'audio_backpressure',
  ],
  [
    'another account',
    ({ relay }) => {
      // The switch is noticed at the next call, which closes the session before it refuses.
      account = 'eve'
      expect(() => relay.playbackReady('s')).toThrow('no longer active')
    },
    null,
  ],
])('ends once with %s', async (_, end, code) => {
  const parts = await begin()
  end(parts)
  // A close after the end must add nothing, which the count of a single 'ended' checks.
  parts.relay.close()
  const { events, service } = parts
  expect(events.filter(({ type }) => type === 'error')).toMatchObject(code ? [{ code }] : [])
  expect(events.filter(({ type }) => type === 'ended')).toHaveLength(1)
  expect(events.at(-1)?.type).toBe('ended')
  expect(service.isOpen).toBe(false)
  expect(() => parts.relay.sendAudio('s', new Uint8Array(2))).toThrow('no longer active')
})

it('gives up a start that is late, closed, or overtaken by another account', async () => {
  const late = connect()
  await quiet()
  late.service.join()
  // The socket is open but the service never says that it is ready, so the connect limit runs out.
  await clock.pass(15_000)
  expect(await late.started).toBe('Live voice could not connect. Please try again.')
  expect(late.types()).toEqual(['error', 'ended'])

  const closed = connect()
  // The start has run as far as asking for the grant, so its id is pending: the page is told of
  // the end, and the grant that comes later opens no socket.
  closed.relay.close()
  expect(await closed.started).toBe('The live voice session changed while connecting.')
  expect(closed.types()).toEqual(['ended'])
  expect(closed.service.url).toBe('')

  const overtaken = connect()
  // The account changes while the grant is on its way. There is no connection to end yet, so the
  // rejected start is the only sign.
  account = 'eve'
  expect(await overtaken.started).toBe('The live voice session changed while connecting.')
  expect(overtaken.types()).toEqual([])

  const broken = connect()
  await quiet()
  // The service's end counts before ready too, and rejects the waiting start.
  broken.service.say({ type: 'session.ended' })
  expect(await broken.started).toBe('Live voice stopped before connecting.')
  expect(broken.types()).toEqual(['ended'])
})

// Every row fails while the grant or its address is being checked. That comes before the socket is
// opened, so the url stays empty and the page gets no event, only the rejection.
it.each<[string, Partial<LiveVoiceStartInput>, unknown, string]>([
  ['nothing', {}, null, 'invalid session'],
  ['another view', { visualMode: 'avatar' }, grantOf(), 'voice view is not available'],
  ['another voice', { voiceProfileId: 'maren' }, grantOf({ voice_profile_id: 'ivo' }), 'selection changed'],
  ['no voice where one was chosen', { voiceProfileId: 'maren' }, grantOf(), 'selection changed'],
  ['a voice that is null', {}, grantOf({ voice_profile_id: null }), 'selection changed'],
  ['another call', { clientCallId: 'a' }, grantOf({ client_call_id: 'b' }), 'selection changed'],
  ['another chat', { chatId: 8 }, grantOf(), 'invalid session'],
  ['a short ticket', {}, grantOf({ ticket: 'x'.repeat(15) }), 'invalid session'],
  ['another host', {}, grantOf({ websocket_url: 'wss://vyn.test/vyn-ai/live-voice' }), 'untrusted connection'],
])('opens no connection for a grant with %s', async (_, input, grant, refusal) => {
  const { events, service, started } = connect(input, grant)
  expect(await started).toContain(refusal)
  expect(service.url).toBe('')
  expect(events).toEqual([])
})

/**
 * Wraps a session description with one audio and one video section in base64 JSON, the form in
 * which both sides hand it over. The last line sets the direction.
 */
const describe = (type: string, line: string) =>
  btoa(JSON.stringify({ type, sdp: `v=0\r\nm=audio 9\r\nm=video 9\r\n${line}\r\n` }))
const ice = { type: 'avatar.ice', ice_servers: [{ urls: ['stun:relay.vyn.test:3478'] }] }

it('lets the page and the service agree on the avatar, once', async () => {
  // The grant has to name the avatar view as well, or the start would be refused.
  const { events, relay, service, types } = await begin({ visualMode: 'avatar' }, grantOf({ visual_mode: 'avatar' }))
  const offer = describe('offer', 'a=recvonly')
  const refused = () => expect(() => relay.connectAvatar('s', offer)).toThrow('That avatar connection is invalid.')
  // Refused because the servers haven't arrived. A refusal doesn't use up the one offer, so the
  // same offer succeeds further down.
  refused()
  service.say(ice)
  // An offer with the wrong direction is refused without being counted either.
  expect(() => relay.connectAvatar('s', describe('offer', 'a=sendrecv'))).toThrow('avatar connection is invalid')
  expect(() => relay.avatarReady('s')).toThrow('The avatar is not connected.')
  relay.connectAvatar('s', offer)
  refused()
  const answer = describe('answer', 'a=sendonly')
  service.say({ type: 'avatar.answer', server_sdp: answer })
  relay.avatarReady('s')
  // The second call is accepted quietly, but only one ready frame goes out.
  relay.avatarReady('s')
  expect(service.sent).toEqual([{ type: 'avatar.connect', client_sdp: offer }, { type: 'avatar.ready' }])
  expect(events.at(-1)).toEqual({ sessionId: 's', type: 'avatar-answer', serverSdp: answer })

  // Servers that come a second time are out of order, so the avatar is given up. By the next frame
  // and the page's own disabling it is already off, which leaves one event and one frame.
  service.say(ice)
  service.say(ice)
  relay.disableAvatar('s')
  expect(types()).toEqual(['avatar-ice', 'avatar-answer', 'avatar-unavailable'])
  expect(service.sent.slice(2)).toEqual([{ type: 'avatar.disable' }])
  relay.close()
})

it('gives up an avatar that nobody asked for, and goes on talking', async () => {
  const { relay, service, types } = await begin()
  // The conversation began without an avatar, so even the first servers are refused, while
  // playback still starts afterwards.
  service.say(ice)
  service.say({ type: 'playback.start', item_id: 'a' })
  expect(types()).toEqual(['avatar-unavailable', 'playback-start'])
  relay.close()
})

it('measures the way to the service, and reports at most once a second', async () => {
  const { events, relay, service } = await begin()
  const report = (value: number) => relay.telemetry('s', { connection_ms: value })
  report(1)
  relay.measureLatency('s')
  await clock.pass(500)
  // Only 500 ms after the first report, so it is dropped.
  report(2)
  // Ping 1 is outstanding. An answer numbered 2 doesn't match and leaves it waiting.
  service.say({ type: 'telemetry.pong', sequence: 2 })
  await clock.pass(500)
  // A full 1,000 ms have passed, so this one goes out, rounded to 3.
  report(3.001)
  // Sends nothing, since ping 1 is still unanswered and only 1,000 of the 10,000 ms of patience
  // are over.
  relay.measureLatency('s')
  // Answers ping 1 after 1,000 ms. The repeat finds nothing outstanding, and the next measurement
  // may follow at once as ping 2.
  service.say({ type: 'telemetry.pong', sequence: 1 })
  service.say({ type: 'telemetry.pong', sequence: 1 })
  relay.measureLatency('s')
  await clock.pass(10_000)
  // Ping 2 was never answered, but its 10,000 ms are over, so ping 3 replaces it.
  relay.measureLatency('s')
  service.say({ type: 'performance', metrics: { first_token_ms: 12.345 } })
  // One unknown metric makes the whole report invalid, so not even its good value is passed on.
  service.say({ type: 'performance', metrics: { first_token_ms: 1, secret: 2 } })
  expect(service.sent).toEqual([
    { type: 'telemetry', metrics: { connection_ms: 1 } },
    { type: 'telemetry.ping', sequence: 1 },
    { type: 'telemetry', metrics: { connection_ms: 3 } },
    { type: 'telemetry.ping', sequence: 2 },
    { type: 'telemetry.ping', sequence: 3 },
  ])
  expect(events).toEqual([
    { sessionId: 's', type: 'performance', metrics: { relay_round_trip_ms: 1000 } },
    { sessionId: 's', type: 'performance', metrics: { first_token_ms: 12.35 } },
  ])
  expect(() => relay.telemetry('s', {})).toThrow('That voice performance report is invalid.')
  relay.close()
})
