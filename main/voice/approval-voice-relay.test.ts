/*
 * Drives the relay against a scripted service and a clock that is moved by hand. A helper connects
 * and answers the handshake, after which tests send controls, let the service speak, and compare
 * the emitted events with what reached the socket. The cases cover one full exchange, the ways a
 * connection ends, the end of a listening window, refused grants and failed starts.
 */
import { afterEach, expect, it } from 'vitest'
import { ManualClock, quiet } from '../core/manual-clock.ts'
import { type ApprovalVoiceEvent, ApprovalVoiceRelay } from './approval-voice-relay.ts'
import { ScriptedVoiceSocket } from './scripted-socket.ts'

const clock = new ManualClock()
const digest = 'c'.repeat(64)
/**
 * Shared by the tests and read by the relay at each check, so a test can switch accounts in the
 * middle of a connection.
 */
let identity: string | null

/**
 * Built anew for each call, because its end is counted from the clock's present time, which
 * earlier tests have moved on.
 */
const grantOf = () => ({
  purpose: 'native_approval',
  context_digest: digest,
  session_id: 'session-1',
  ticket: 'the-only-ticket-there-is',
  expires_at: clock.in(60_000),
  websocket_url: 'wss://pos.vyn.test/vyn-ai/live-voice',
})

/**
 * Starts without waiting: `started` settles to 'ready' or to the failure's message, so a refused
 * start never becomes an unhandled rejection.
 */
const connect = (grant: unknown = grantOf()) => {
  identity = 'ada'
  const service = new ScriptedVoiceSocket()
  const events: ApprovalVoiceEvent[] = []
  const relay = new ApprovalVoiceRelay({
    identity: () => identity,
    trustedOrigin: () => 'https://pos.vyn.test/mobile-app/v1',
    emit: event => events.push(event),
    create: async () => grant,
    openSocket: service.open,
    clock,
  })
  const started = relay.start({}, digest, 'key').then(
    () => 'ready',
    (failure: Error) => failure.message,
  )
  return { events, relay, service, started }
}

const ready = { type: 'session.ready', session_id: 'session-1', purpose: 'native_approval', context_digest: digest }

/**
 * Brings a relay to the point where controls are accepted. The pause lets the awaited grant come
 * through, since the socket is opened only after it.
 */
const begin = async () => {
  const parts = connect()
  await quiet()
  parts.service.join()
  parts.service.say(ready)
  expect(await parts.started).toBe('ready')
  const speak = (segment_id: string) =>
    parts.relay.send({ type: 'approval.speak', segment_id, stage: 'summary', text: 'Hello', review_digest: null })
  const listen = (listen_id: string) => {
    // The relay compares this end with the one the service repeats, so the window is returned for
    // tests to echo or to alter.
    const expires_at = clock.in(30_000)
    const window = { segment_id: 'a', listen_id, stage: 'decision', expires_at, review_digest: null } as const
    parts.relay.send({ type: 'approval.listen', ...window })
    return window
  }
  const types = () => parts.events.map(event => event.type)
  return { ...parts, speak, listen, types }
}

// No timer may outlive a test: a connection that becomes ready or closes has to stop its connect
// limit.
afterEach(() => expect(clock.waits).toEqual([]))

it('speaks, listens and hands over what was said', async () => {
  const { relay, service, speak, listen, types } = await begin()
  expect(service.sent).toEqual([{ type: 'session.start', ticket: 'the-only-ticket-there-is' }])
  speak('a')
  service.say({ type: 'approval.spoken', segment_id: 'a', text: 'Hello', review_digest: null })
  service.say({ type: 'playback.start', item_id: 'a' })
  service.play(4)
  service.say({ type: 'playback.done', item_id: 'a' })
  const window = listen('l')
  // The window was asked for but not yet acknowledged, so these two bytes are dropped.
  relay.sendAudio(new Uint8Array(2))
  // The same instant in another form.
  const expires_at = window.expires_at.replace('Z', '+00:00')
  service.say({ type: 'approval.listening', ...window, expires_at })
  // Three bytes can't be whole samples, so this piece is dropped too, yet the connection stays;
  // the same fault from the service would close it.
  relay.sendAudio(new Uint8Array(3))
  relay.sendAudio(new Uint8Array(4))
  service.say({ type: 'session.state', state: 'idle' })
  const transcript = { type: 'approval.transcript', listen_id: 'l', item_id: 'i', review_digest: null, final: true }
  service.say({ ...transcript, text: 'approve' })
  // Sent sound shows up here as its length in bytes: of the pieces of 2, 3 and 4 only the last
  // went out.
  expect(service.sent.filter(sent => typeof sent === 'number')).toEqual([4])
  expect(types()).toEqual([
    'approval.spoken',
    'playback.start',
    'audio',
    'playback.done',
    'approval.listening',
    'approval.transcript',
  ])
  relay.close()
  expect(service.sent.at(-1)).toEqual({ type: 'approval.cancel' })
  expect(types().at(-1)).toBe('closed')
})

type Parts = Awaited<ReturnType<typeof begin>>
const speaks = ({ speak }: Parts) => speak('a')
const starts = ({ service }: Parts) => service.say({ type: 'playback.start', item_id: 'a' })
const plays = (bytes: number) => (parts: Parts) => parts.service.play(bytes)
const says = (frame: unknown) => (parts: Parts) => parts.service.say(frame)

// Only the last step of each row may close the connection. For the 90 seconds, 22 pieces of
// 192,000 bytes make 4,224,000 and still fit; the 23rd makes 4,416,000 and passes the limit of
// 4,320,000.
it.each<[string, ...((parts: Parts) => void)[]]>([
  ['sound before its start', speaks, plays(2)],
  ['an end without sound', speaks, starts, says({ type: 'playback.done', item_id: 'a' })],
  ['an odd piece of sound', speaks, starts, plays(3)],
  ['more than 90 seconds', speaks, starts, ...Array.from({ length: 23 }, () => plays(192_000))],
  ['another segment', speaks, starts, plays(2), says({ type: 'playback.done', item_id: 'b' })],
  ['a second start', speaks, starts, starts],
  ['an unknown state', says({ type: 'session.state', state: 'paused' })],
  ['a second beginning', says(ready)],
  ['a list', says([])],
  [
    'a window of another length',
    ({ service, listen }) => service.say({ type: 'approval.listening', ...listen('l'), expires_at: clock.in(1) }),
  ],
  [
    'words before the window was acknowledged',
    ({ listen }) => void listen('l'),
    says({ type: 'approval.transcript', listen_id: 'l', item_id: 'i', review_digest: null, final: true, text: 'a' }),
  ],
  [
    'another session',
    () => {
      // Changing the account does nothing by itself; the relay notices at its next call, here the
      // sound in the following step.
      identity = 'bob'
    },
    ({ relay }) => relay.sendAudio(new Uint8Array(2)),
  ],
])('ends with %s', async (_, ...steps) => {
  const parts = await begin()
  for (const step of steps) {
    // Checked before every step, so that a row can't pass because an earlier step had already
    // ended the connection.
    expect(parts.types()).not.toContain('closed')
    step(parts)
  }
  expect(parts.types().at(-1)).toBe('closed')
  expect(parts.service.isOpen).toBe(false)
})

it('hears nothing after the window, and stays connected', async () => {
  const { relay, service, listen, types } = await begin()
  service.say({ type: 'approval.listening', ...listen('l') })
  // Lands exactly on the end of the window, which already counts as over.
  await clock.pass(30_000)
  relay.sendAudio(new Uint8Array(2))
  expect(service.sent).not.toContain(2)
  expect(types()).toEqual(['approval.listening'])
  relay.close()
})

// Each row overrides one field of a good grant, so the refusal can come from that field alone.
it.each<[string, object | null, string]>([
  ['a digest of another request', { context_digest: 'd'.repeat(64) }, 'grant could not be verified'],
  ['another purpose', { purpose: 'live' }, 'grant could not be verified'],
  ['another host', { websocket_url: 'wss://vyn.test/vyn-ai/live-voice' }, 'untrusted connection'],
])('opens no connection for a grant with %s', async (_, fault, refusal) => {
  const { service, started, events } = connect({ ...grantOf(), ...fault })
  expect(await started).toContain(refusal)
  expect(service.url).toBe('')
  // Not even 'closed' is told, as there was never a connection to close.
  expect(events).toEqual([])
})

it('fails a start that is closed, late or answered with something else', async () => {
  const failure = 'Approval voice could not connect. Review the request on screen.'
  const late = connect()
  // The first start is still waiting for its grant, and that alone is enough to refuse a second.
  await expect(late.relay.start({}, digest, 'key')).rejects.toThrow('already connected')
  await quiet()
  late.service.join()
  // The socket is open but session.ready never came, so the connect limit ends the attempt.
  await clock.pass(15_000)
  expect(await late.started).toBe(failure)
  const other = connect()
  await quiet()
  other.service.join()
  other.service.say({ ...ready, context_digest: 'd'.repeat(64) })
  expect(await other.started).toBe(failure)
  const early = connect()
  // Closed before the grant arrived: there is no connection to refuse, so the start fails by
  // itself once its answer is in, with a message of its own.
  early.relay.close()
  expect(await early.started).toContain('session changed while connecting')
  expect(early.events).toEqual([])
})
