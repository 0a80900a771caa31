/*
 * Drives voice conversations from end to end: a session is asked for over HTTP, its ticket opens a
 * WebSocket, and sound goes out while frames and sound come back. `connect` does the part that all
 * sessions share, and `call` puts the request for an ordinary conversation before it. The tests
 * share one set of running services, started once, and each leaves its sockets in a list that is
 * cleared after it. What the services hear is set by them and not by the sound, which is a mere
 * tone.
 */
import { once } from 'node:events'
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest'
import { WebSocket } from 'ws'
import { type Services, startServices } from '../index.ts'
import { contextDigest } from './approval-voice.ts'
import { Desk, type Json } from './scripted-desk.ts'

let services: Services
let unroute: () => void
const sockets: WebSocket[] = []

beforeAll(async () => {
  services = await startServices({ today: '2026-03-12' })
  unroute = services.route()
  // The voices are made when they are first needed, which takes a while.
  await services.record('Hello.')
}, 120_000)
afterAll(async () => {
  unroute()
  await services.stop()
})
afterEach(() => {
  // `splice(0)` empties the list while handing over its sockets, so the next test starts without
  // them. `terminate` cuts the connection without waiting for the other side.
  for (const socket of sockets.splice(0)) socket.terminate()
})

/**
 * 960 samples of 16 bits each.
 */
const FRAME_BYTES = 1920
/**
 * A steady tone of about 15 waves per frame, at roughly a quarter of the full loudness, so that it
 * stands out clearly from the silence.
 */
const sound = new Uint8Array(Int16Array.from({ length: FRAME_BYTES / 2 }, (_, at) => 8_000 * Math.sin(at / 10)).buffer)
const silence = new Uint8Array(FRAME_BYTES)

const connect = async (data: Json) => {
  const socket = new WebSocket(data.websocket_url)
  sockets.push(socket)
  const frames: Json[] = []
  let heard = 0
  // Binary messages are speech, of which only the amount is kept; all others are JSON frames.
  socket.on('message', (bytes: Buffer, isBinary) => {
    if (isBinary) heard += bytes.length
    else frames.push(JSON.parse(String(bytes)))
  })
  socket.on('open', () => socket.send(JSON.stringify({ type: 'session.start', ticket: data.ticket })))
  const of = (type: string): Json[] => frames.filter(frame => frame.type === type)
  // Waiting for the session here lets callers send sound as soon as they have the connection.
  await expect.poll(() => of('session.ready')).toMatchObject([{ session_id: data.session_id }])
  const say = () => {
    // Ten frames of tone, then fifteen of silence, which mark the end of what was said. All 25
    // make 48,000 bytes.
    for (let at = 0; at < 25; at++) socket.send(at < 10 ? sound : silence)
  }
  const tell = (frame: object) => socket.send(JSON.stringify(frame))
  return { heard: () => heard, of, say, tell }
}

const call = async (desk: Desk, further: object = {}) => {
  // `further` comes last, so a test can replace any of these wishes.
  const wishes = { permission_mode: 'auto', voice_transport_version: 2, visual_mode: 'audio', ...further }
  const { data } = await desk.call('POST', '/vyn-ai/voice-sessions', { voice_profile_id: 'martin', ...wishes })
  return { chat: data.chat_id, grant: data, ...(await connect(data)) }
}

it('answers aloud from the figures, and both sides stand in the chat', async () => {
  const desk = await Desk.atPos(services)
  const { chat, heard, of, say, tell } = await call(desk, { visual_mode: 'avatar', avatar_profile_id: 'ingrid' })
  // The avatar isn't to be had, yet the conversation goes on with sound alone.
  expect(of('avatar.unavailable')).toHaveLength(1)
  say()
  await expect.poll(() => of('playback.done'), { timeout: 15_000 }).toHaveLength(1)
  // The transcripts come in the order of speaking, the owner's words first.
  const [question, answer] = of('transcript.final')
  expect(question).toMatchObject({ role: 'user', text: 'How are our sales this month?' })
  expect(answer.text).toMatch(/^We sold for [\d,]+ dirhams/)
  // More than 96,000 bytes, so a whole spoken answer has arrived and not just its beginning.
  expect(heard()).toBeGreaterThan(2 * 48_000)
  const { messages } = await desk.settled(chat)
  expect(messages.map(({ role }: Json) => role)).toEqual(['owner', 'vyn'])
  expect(messages[0].body).toBe(question.text)

  // While it speaks, only an interruption makes it listen.
  say()
  // `playback.done` has come by now, but it is the listener's own frame that ends the playback
  // here.
  tell({ type: 'playback.interrupted', item_id: answer.item_id, audio_end_ms: 100 })
  say()
  await expect.poll(() => of('playback.done')).toHaveLength(2)
  // Places 0 and 1 hold the first question and its answer, so place 2 is the question of the
  // second round.
  expect(of('transcript.final')[2].text).toBe('Who owes us money?')
})

it('reads an approval aloud, and hears what is said to it', async () => {
  const desk = await Desk.atPos(services)
  const context = { request_id: 'leave:L-1' }
  // The digest is made by the service's own function from the same context that is sent along.
  const about = { purpose: 'native_approval', context, context_digest: contextDigest(context) }
  const { data } = await desk.call('POST', '/vyn-ai/approval-voice-sessions', about)
  const { heard, of, say, tell } = await connect(data)
  const text = 'Leave application of Tomas Berg, five days.'
  tell({ type: 'approval.speak', segment_id: 's', text, review_digest: 'd' })
  await expect.poll(() => of('playback.done'), { timeout: 15_000 }).toHaveLength(1)
  expect(of('approval.spoken')).toMatchObject([{ segment_id: 's', text, review_digest: 'd' }])
  expect(heard()).toBeGreaterThan(48_000)
  services.switches.setAssistant({ hears: ['approve'] })
  // Sound sent before `approval.listen` must not count. The last expectation proves it, as it
  // allows exactly one transcript.
  say()
  tell({ type: 'approval.listen', segment_id: 's', listen_id: 'l', review_digest: 'd' })
  // The second sound may only follow once the service has confirmed that it listens.
  await expect.poll(() => of('approval.listening')).toHaveLength(1)
  say()
  await expect.poll(() => of('approval.transcript')).toMatchObject([{ listen_id: 'l', text: 'approve' }])
})

it('lets nobody in twice with one ticket, and no stranger into a chat', async () => {
  const desk = await Desk.atPos(services)
  // `call` has already used the ticket to open its own connection, so the socket below is the
  // second to present it.
  const { chat, grant } = await call(desk)
  const again = new WebSocket(grant.websocket_url)
  sockets.push(again)
  again.on('open', () => again.send(JSON.stringify({ type: 'session.start', ticket: grant.ticket })))
  // `once` gives the arguments of the event as an array: the close code, then the reason, which
  // may be anything here.
  expect(await once(again, 'close')).toMatchObject([4401, {}])
  const other = await Desk.atPos(services, 'tomas')
  const wishes = {
    permission_mode: 'auto',
    voice_transport_version: 2,
    visual_mode: 'audio',
    voice_profile_id: 'clara',
  }
  // The wishes are in order in themselves; what gets the request refused is the chat, which
  // belongs to the first desk's person.
  const { status } = await other.call('POST', '/vyn-ai/voice-sessions', { ...wishes, chat_id: chat })
  expect(status).toBe(422)
})
