import { parseAvatarIceServers } from '../../../shared/avatar-ice-servers.ts'
import { defineProperty, method } from './taken.ts'

const { construct } = Reflect
const { iterator } = Symbol

/** A list that is read as it is, even where the page has changed how lists are read. */
const asGiven = <T>(items: readonly T[]): T[] => {
  const read = () => {
    let at = 0
    return {
      __proto__: null,
      next: () => ({ __proto__: null, done: at >= items.length, value: items[at++] }),
    }
  }
  return { __proto__: null, [iterator]: read } as unknown as T[]
}

/** The settings of a connection that reaches nobody but the avatar's relay. */
const limited = (given: RTCConfiguration | undefined): RTCConfiguration => {
  const wanted = given?.iceServers
  const known = wanted === undefined ? null : parseAvatarIceServers(wanted)
  if (wanted !== undefined && !known) throw new TypeError('Orvanta does not connect to these servers.')
  const servers: RTCIceServer[] = []
  for (let at = 0; known && at < known.length; at++) {
    const { urls, ...credentials } = known[at] as RTCIceServer
    const server = { __proto__: null, ...credentials, urls: asGiven(urls as string[]) }
    defineProperty(servers, at, { __proto__: null, value: server } as PropertyDescriptor)
  }
  return {
    __proto__: null,
    iceServers: asGiven(servers),
    iceTransportPolicy: 'relay',
    bundlePolicy: 'max-bundle',
  } as RTCConfiguration
}

/** Connections between browsers pass every other rule by, so they are held to the avatar's relay. */
export const guardConnections = (): void => {
  const Connection = globalThis.RTCPeerConnection
  if (!Connection) return // Not offered to insecure pages.
  const configure = method(Connection, 'setConfiguration')
  const Guarded = new Proxy(Connection, {
    __proto__: null,
    construct: (target, given: [RTCConfiguration?], kind) => construct(target, [limited(given[0])], kind),
  } as ProxyHandler<typeof RTCPeerConnection>)
  const fixed = (owner: object, name: string, value: unknown) =>
    defineProperty(owner, name, { value, configurable: false, writable: false, enumerable: false })
  fixed(Connection.prototype, 'constructor', Guarded)
  fixed(Connection.prototype, 'setConfiguration', function (this: RTCPeerConnection, given?: RTCConfiguration) {
    configure(this, limited(given))
  })
  fixed(globalThis, 'RTCPeerConnection', Guarded)
  fixed(globalThis, 'webkitRTCPeerConnection', Guarded)
}
