/*
 * Checks who may be connected to and how the connection behaves. The address and grant tests are
 * plain calls; the socket tests talk to a real WebSocket server on this computer, through a
 * listener made of mocks. That server serves the whole file, and its clients are cut off after
 * each test. Since frames travel in their own time, the tests wait for an effect before they look
 * at what else happened.
 */
import { once } from 'node:events'
import type { AddressInfo } from 'node:net'
import { afterEach, expect, it, vi } from 'vitest'
import { type WebSocket, WebSocketServer } from 'ws'
import { systemClock } from '../../core/index.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import { trustedLiveVoiceUrl, usableAccess } from './access.ts'
import { openVoiceSocket, type VoiceSocketListener } from './voice-socket.ts'

/**
 * Only the scheme and host of this address count; its path plays no part in the comparison.
 */
const service = 'https://pos.vyn.test/mobile-app/v1'

// Port 443 is the default for wss, so URL drops it and the hosts are equal, while 444 stays part
// of the host. The lone "?" is caught in the raw text, because the parsed address has an empty
// search.
it.each([
  ['wss://pos.vyn.test/vyn-ai/live-voice', null],
  ['wss://pos.vyn.test:443/vyn-ai/live-voice', null],
  ['wss://pos.vyn.test:444/vyn-ai/live-voice', 'untrusted'],
  ['wss://pos.vyn.test.evil.test/vyn-ai/live-voice', 'untrusted'],
  ['ws://pos.vyn.test/vyn-ai/live-voice', 'untrusted'],
  ['wss://a@pos.vyn.test/vyn-ai/live-voice', 'untrusted'],
  ['wss://pos.vyn.test/vyn-ai/live-voice?', 'untrusted'],
  ['wss://pos.vyn.test/vyn-ai/live-voice/', 'untrusted'],
  ['live-voice', 'invalid'],
])('an address %s is refused as %s', (address, refusal) => {
  if (refusal) expect(() => trustedLiveVoiceUrl(address, service)).toThrow(`returned an ${refusal} connection`)
  else expect(trustedLiveVoiceUrl(address, service)).toBe('wss://pos.vyn.test/vyn-ai/live-voice')
})

it('takes only a grant that still lets somebody in', () => {
  const clock = new ManualClock()
  const grant = { session_id: 's:1', ticket: 't'.repeat(16), expires_at: clock.in(1), websocket_url: 'wss://a' }
  expect(usableAccess(grant, clock.now())).toMatchObject({ ticket: grant.ticket })
  // Each fault lies just past a limit: 15 and 8,193 characters around the allowed 16 to 8,192, and
  // an expiry equal to now, which has to be later.
  const faults = [
    { ticket: 't'.repeat(15) },
    { ticket: 't'.repeat(8_193) },
    { expires_at: clock.in(0) },
    { session_id: '.a' },
  ]
  // A date that can't be parsed gives NaN, and NaN is not greater than now.
  for (const fault of [...faults, { expires_at: 'soon' }])
    expect(usableAccess({ ...grant, ...fault }, clock.now())).toBeNull()
})

/**
 * Port 0 lets the system choose a free one, which open reads back.
 */
const server = new WebSocketServer({ port: 0, host: '127.0.0.1' })
afterEach(() => {
  for (const client of server.clients) client.terminate()
})

const open = async () => {
  const listener = { opened: vi.fn(), audio: vi.fn(), frame: vi.fn(), failed: vi.fn(), closed: vi.fn() }
  const address = `ws://127.0.0.1:${(server.address() as AddressInfo).port}`
  // Listens before the socket is made, so that the connection can't be missed.
  const joined = once(server, 'connection') as Promise<[WebSocket]>
  const socket = openVoiceSocket({ network: { proxyFor: () => null }, clock: systemClock })(
    address,
    listener satisfies VoiceSocketListener,
  )
  const [peer] = await joined
  await vi.waitFor(() => expect(listener.opened).toHaveBeenCalledOnce())
  return { listener, peer, socket }
}

it('carries frames and audio both ways', async () => {
  const { listener, peer, socket } = await open()
  const heard: unknown[] = []
  // Text arrives as a Buffer too; only isBinary tells the two apart.
  peer.on('message', (data: Buffer, isBinary) => heard.push(isBinary ? [...data] : JSON.parse(`${data}`)))
  socket.send({ type: 'a' })
  socket.send(new Uint8Array([1, 2]))
  peer.send('{"type":"b"}')
  peer.send(new Uint8Array([3, 4]))
  // The text frame was sent first and order is kept, so it has arrived once the audio has.
  await vi.waitFor(() => expect(listener.audio).toHaveBeenCalledWith(new Uint8Array([3, 4])))
  expect(listener.frame).toHaveBeenCalledWith({ type: 'b' })
  await vi.waitFor(() => expect(heard).toEqual([{ type: 'a' }, [1, 2]]))
  // The first is no JSON. The second is, but with its quotes it has 65,537 bytes, one over the
  // limit for text.
  for (const bad of ['{', JSON.stringify('x'.repeat(65_535))]) peer.send(bad)
  await vi.waitFor(() => expect(listener.failed).toHaveBeenCalledTimes(2))
  expect(listener.frame).toHaveBeenCalledOnce()
})

it('says nothing more once it is closed, and tells the service', async () => {
  const { listener, peer, socket } = await open()
  const left = once(peer, 'close')
  // Still on its way when the socket closes, so it must be dropped on arrival.
  peer.send('{}')
  socket.close()
  expect(socket.isOpen).toBe(false)
  expect(() => socket.send({})).toThrow('not open')
  expect((await left)[0]).toBe(1000)
  expect(listener.frame).not.toHaveBeenCalled()
  // Stays silent because this side closed; closed is for an end that the service brings about.
  expect(listener.closed).not.toHaveBeenCalled()
})

it('notices a service that is gone, and one that ends the connection', async () => {
  const first = await open()
  first.peer.close()
  await vi.waitFor(() => expect(first.listener.closed).toHaveBeenCalled())
  const listener = { opened: vi.fn(), audio: vi.fn(), frame: vi.fn(), failed: vi.fn(), closed: vi.fn() }
  // No server is expected on port 1, so connecting fails with an error event, which reaches the
  // listener as failed.
  openVoiceSocket({ network: { proxyFor: () => null }, clock: systemClock })('ws://127.0.0.1:1', listener)
  await vi.waitFor(() => expect(listener.failed).toHaveBeenCalled())
})
