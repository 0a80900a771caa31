import { expect, it } from 'vitest'
import { parseAvatarSdp } from './avatar-sdp.ts'

const sdp = 'v=0\r\no=- 1 1 IN IP4 0.0.0.0\r\nm=video 9 UDP/TLS/RTP/SAVPF 96\r\na=recvonly\r\n'
const encode = (value: unknown) => btoa(JSON.stringify(value))

it('reads an offer that only receives, and an answer that sends', () => {
  expect(parseAvatarSdp(encode({ type: 'offer', sdp }), 'offer')).toEqual({ type: 'offer', sdp })
  const sends = { type: 'answer', sdp: `${sdp}a=sendonly\r\n` }
  expect(parseAvatarSdp(encode(sends), 'answer')).toEqual(sends)
  // Only the whole line says so.
  expect(parseAvatarSdp(encode({ type: 'offer', sdp: `${sdp}a=sendonly-not\r\n` }), 'offer')).not.toBeNull()
})

it.each([
  ['an answer', encode({ type: 'answer', sdp })],
  ['one that sends', encode({ type: 'offer', sdp: `${sdp}a=sendrecv\r\n` })],
  ['one that sends in its last line', encode({ type: 'offer', sdp: `${sdp}a=sendonly` })],
  ['sound alone', encode({ type: 'offer', sdp: 'v=0\r\nm=audio 9\r\n' })],
  ['other line ends', encode({ type: 'offer', sdp: sdp.replaceAll('\r', '') })],
  ['a NUL', encode({ type: 'offer', sdp: `${sdp}\0` })],
  ['a key more', encode({ type: 'offer', sdp, more: 1 })],
  ['what is no JSON', btoa('offer')],
  ['plain JSON', JSON.stringify({ type: 'offer', sdp })],
  ['a text too long', encode({ type: 'offer', sdp: sdp + 'a=x\r\n'.repeat(12_000) })],
  ['nothing', undefined],
])('refuses %s for an offer', (_, text) => {
  expect(parseAvatarSdp(text, 'offer')).toBeNull()
})
