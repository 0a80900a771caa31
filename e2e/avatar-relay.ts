// The relay's server through which the avatar's sound and picture come, as far as a browser needs it (TURN over TCP,
// RFC 8656). It lets everybody through to everybody, and counts who uses it.

import { createHash, createHmac, randomInt } from 'node:crypto'
import { createSocket, type Socket as Datagrams } from 'node:dgram'
import { once } from 'node:events'
import { createServer, type Socket } from 'node:net'
import { settings } from '../shared/settings.ts'

/**
 * The ports that stand for browsers are opened here. The server itself listens at another loopback
 * address, chosen at the start.
 */
const HOST = '127.0.0.1'
const PORT = 3478
/**
 * The fixed value in the head of STUN messages. Ports and hosts are also XORed with it.
 */
const COOKIE = 0x2112a442
const LIFETIME_SECONDS = 600
/**
 * Type and length take two bytes each, the cookie four and the transaction twelve.
 */
const HEAD_BYTES = 20

const user = { username: 'avatar', credential: 'quiet-harbour' }
/**
 * The browser derives the same key from name, realm and password. The realm in the refusal must
 * therefore be this same domain, or the seals would not match.
 */
const key = createHash('md5').update(`${user.username}:${settings.avatarRelayDomain}:${user.credential}`).digest()

const methods = { allocate: 3, refresh: 4, send: 6, data: 7, bind: 9 }
/**
 * Joined with a method by OR: allocate 3 with success 0x100 gives 0x103. A request adds 0, so a
 * bare method is also the type of its request.
 */
const kinds = { request: 0, indication: 0x10, success: 0x100, refusal: 0x110 }
const fields = {
  integrity: 0x08,
  error: 0x09,
  channel: 0x0c,
  lifetime: 0x0d,
  peer: 0x12,
  data: 0x13,
  realm: 0x14,
  nonce: 0x15,
  relayed: 0x16,
  mapped: 0x20,
}
type Field = [number, Buffer]

const number = (value: number): Buffer => {
  const bytes = Buffer.alloc(4)
  bytes.writeUInt32BE(value)
  return bytes
}

/** Ports travel veiled; the host is always this machine. */
const address = (port: number): Buffer => {
  const bytes = Buffer.from([0, 1, 0, 0, 0, 0, 0, 0])
  bytes.writeUInt16BE(port ^ (COOKIE >>> 16), 2)
  const host = HOST.split('.').reduce((sum, part) => sum * 256 + Number(part), 0)
  // Bit operations give signed numbers in JavaScript. The shift makes the result unsigned, as the
  // write demands.
  bytes.writeUInt32BE((host ^ COOKIE) >>> 0, 4)
  return bytes
}
/**
 * Takes the veil off again; a missing field gives 0. The host in it is not read.
 */
const portOf = (bytes: Buffer | undefined): number => (bytes ? bytes.readUInt16BE(2) ^ (COOKIE >>> 16) : 0)

/**
 * Fields start at multiples of four: 5 bytes take up 8, and 8 stay 8.
 */
const padded = (length: number): number => Math.ceil(length / 4) * 4

/**
 * A field states its length without the padding, though the padding is sent and counts towards the
 * length of the message.
 */
const message = (type: number, transaction: Buffer, content: Field[], signed = false): Buffer => {
  const body = Buffer.concat(
    content.flatMap(([field, value]) => {
      const head = Buffer.alloc(4)
      head.writeUInt16BE(field)
      head.writeUInt16BE(value.length, 2)
      return [head, value, Buffer.alloc(padded(value.length) - value.length)]
    }),
  )
  const head = Buffer.alloc(8)
  head.writeUInt16BE(type)
  // The length leaves out the head but includes the seal, 4 bytes of field head and 20 of SHA-1.
  // It is written before the seal is computed, because the seal covers it: a body of 12 gives 36.
  head.writeUInt16BE(body.length + (signed ? 24 : 0), 2)
  head.writeUInt32BE(COOKIE, 4)
  const whole = Buffer.concat([head, transaction, body])
  if (!signed) return whole
  const seal = createHmac('sha1', key).update(whole).digest()
  return Buffer.concat([whole, Buffer.from([0, fields.integrity, 0, seal.length]), seal])
}

/**
 * The values are views into the given bytes, not copies. If a field occurs twice, the later one
 * stays.
 */
const read = (bytes: Buffer): Map<number, Buffer> => {
  const found = new Map<number, Buffer>()
  for (let at = HEAD_BYTES; at < bytes.length; ) {
    const length = bytes.readUInt16BE(at + 2)
    found.set(bytes.readUInt16BE(at), bytes.subarray(at + 4, at + 4 + length))
    at += 4 + padded(length)
  }
  return found
}

/** One browser's connection, with the port that stands for it. */
class Client {
  /**
   * Set from the allocation until the end, which is also how `isUsed` tells.
   */
  private relayed: Datagrams | null = null
  /** The peers' ports, by channel. */
  private readonly channels = new Map<number, number>()
  /**
   * TCP keeps no borders between messages, so the start of an unfinished one waits here for the
   * rest.
   */
  private rest: Buffer = Buffer.alloc(0)

  constructor(private readonly socket: Socket) {
    socket.on('data', bytes => this.take(bytes))
    // An error without a listener would be thrown. Destroying the socket leads to "close", which
    // also releases the port.
    socket.on('error', () => socket.destroy())
    socket.on('close', () => this.end())
  }

  get isUsed(): boolean {
    return this.relayed !== null
  }

  private take(bytes: Buffer): void {
    this.rest = Buffer.concat([this.rest, bytes])
    // Type and length need four bytes. One arrival may hold several messages, so the loop runs
    // until the rest is too short.
    while (this.rest.length >= 4) {
      const type = this.rest.readUInt16BE()
      // Channel numbers start at 0x4000, above the types of the other messages.
      const isChannel = type >= 0x4000
      const length = this.rest.readUInt16BE(2)
      // Over TCP channel data is padded: 5 bytes make a frame of 4 + 8 = 12, of which the 5 are
      // passed on. Other messages state their length without the head.
      const whole = isChannel ? 4 + padded(length) : HEAD_BYTES + length
      if (this.rest.length < whole) return
      const frame = this.rest.subarray(0, whole)
      this.rest = this.rest.subarray(whole)
      if (isChannel) this.relayed?.send(frame.subarray(4, 4 + length), this.channels.get(type) ?? 0, HOST)
      else void this.answer(type, frame)
    }
  }

  private async answer(type: number, frame: Buffer): Promise<void> {
    // Sent back unchanged, so that the browser can match the answer to its request.
    const transaction = frame.subarray(8, HEAD_BYTES)
    const given = read(frame)
    const peer = portOf(given.get(fields.peer))
    // An indication expects no answer, so the data goes out and nothing is written back.
    if (type === (methods.send | kinds.indication)) {
      this.relayed?.send(given.get(fields.data) ?? '', peer, HOST)
      return
    }
    // The first request comes without a seal. The refusal, 4 and 1 for 401, brings the realm and
    // nonce with which the browser asks again.
    if (!given.has(fields.integrity)) {
      const unauthorized: Field[] = [
        [fields.error, Buffer.from([0, 0, 4, 1])],
        [fields.realm, Buffer.from(settings.avatarRelayDomain)],
        [fields.nonce, Buffer.from('once')],
      ]
      this.socket.write(message(type | kinds.refusal, transaction, unauthorized))
      return
    }
    const content: Field[] = []
    if (type === methods.allocate) {
      const port = await this.allocate()
      content.push([fields.relayed, address(port)], [fields.mapped, address(this.socket.remotePort ?? 0)])
    }
    if (type === methods.bind) this.channels.set(given.get(fields.channel)?.readUInt16BE() ?? 0, peer)
    // The browser gets the lifetime that it asked for, or 600 seconds when it names none.
    const lifetime = given.get(fields.lifetime)?.readUInt32BE() ?? LIFETIME_SECONDS
    if (type === methods.allocate || type === methods.refresh) content.push([fields.lifetime, number(lifetime)])
    this.socket.write(message(type | kinds.success, transaction, content, true))
    // A refresh to 0 gives the port back. The answer is written before that.
    if (type === methods.refresh && lifetime === 0) this.end()
  }

  private async allocate(): Promise<number> {
    const relayed = createSocket('udp4')
    this.relayed = relayed
    relayed.on('message', (data, { port }) => this.deliver(data, port))
    // Port 0 lets the system pick a free one, which is known once the socket listens.
    relayed.bind(0, HOST)
    await once(relayed, 'listening')
    return relayed.address().port
  }

  /**
   * Wraps what a peer sent and names its port, so that the browser knows whom it came from.
   */
  private deliver(data: Buffer, from: number): void {
    const content: Field[] = [
      [fields.peer, address(from)],
      [fields.data, data],
    ]
    this.socket.write(message(methods.data | kinds.indication, Buffer.alloc(12), content))
  }

  /**
   * Runs on a refresh to 0 and again when the connection closes; the second time there is nothing
   * left to close.
   */
  private end(): void {
    this.relayed?.close()
    this.relayed = null
  }
}

export const startAvatarRelay = async () => {
  // Closed connections stay in the list, but `used` no longer counts them, since their port is
  // gone.
  const clients: Client[] = []
  const sockets = new Set<Socket>()
  const server = createServer(socket => {
    sockets.add(socket)
    clients.push(new Client(socket))
  })
  // The browser goes on only at the port that it was told. So each test has an address of its own.
  const own = `127.${randomInt(1, 255)}.${randomInt(255)}.${randomInt(1, 255)}`
  server.listen(PORT, own)
  await once(server, 'listening')
  const breakOff = () => {
    for (const socket of sockets) socket.destroy()
  }
  return {
    iceServers: [{ urls: [`turn:${settings.avatarRelayDomain}:${PORT}?transport=tcp`], ...user }],
    browserFlag: `--host-resolver-rules=MAP ${settings.avatarRelayDomain} ${own}`,
    /** How many connections go through it. */
    used: () => clients.filter(({ isUsed }) => isUsed).length,
    /** As a network that fails. */
    breakOff,
    // Closing the server stops new connections alone and would wait for the open ones, so those
    // are broken off first.
    stop() {
      breakOff()
      server.close()
    },
  }
}
