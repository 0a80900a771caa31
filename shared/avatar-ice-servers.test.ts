import { expect, it } from 'vitest'
import { parseAvatarIceServers } from './avatar-ice-servers.ts'

const turn = { urls: ['turns:eu.relay.vyn.test:5349?transport=tcp'], username: 'u', credential: 'c' }

it('keeps what it knows of the relay’s own servers', () => {
  const servers = [{ urls: ['stun:relay.vyn.test:3478', 'stuns:a.b.relay.vyn.test:443'] }, turn]
  expect(parseAvatarIceServers([{ ...servers[0], more: 1 }, turn])).toStrictEqual(servers)
})

it.each([
  ['no list', turn],
  ['none', []],
  ['five', Array(5).fill(turn)],
  ['a text for a list', [{ urls: 'stun:relay.vyn.test:3478' }]],
  ['no address', [{ urls: [] }]],
  ['another domain', [{ urls: ['stun:otherrelay.vyn.test:3478'] }]],
  ['a domain that only begins like it', [{ urls: ['stun:relay.vyn.test.evil.test:3478'] }]],
  ['another port', [{ urls: ['stun:relay.vyn.test:80'] }]],
  ['a line more', [{ urls: ['stun:relay.vyn.test:3478\n'] }]],
  ['a relay without credentials', [{ urls: turn.urls, username: 'u' }]],
  ['a blank in a credential', [{ ...turn, credential: 'a b' }]],
  ['one bad among good ones', [turn, null]],
])('refuses %s', (_, value) => {
  expect(parseAvatarIceServers(value)).toBeNull()
})
