// The POS service's side of live connections: where a signed-in device finds them, and the signature with which it
// may join a channel. The connections themselves speak the Pusher protocol 7.

import { createHmac } from 'node:crypto'
import type { IncomingMessage } from 'node:http'
import type { Hono } from 'hono'
import type { RawData, WebSocket } from 'ws'
import { channelOf } from '../assistant/index.ts'
import { posData, posForbidden, posInvalid } from '../contract.ts'
import { isRecord, newSecret, sameText } from '../secrets.ts'
import type { Listener, World } from '../world.ts'
import type { SignedInEnv } from './sessions.ts'

/**
 * Sent to the client as `activity_timeout` when the connection is established.
 */
const ACTIVITY_SECONDS = 120
/**
 * The second group tells the two kinds apart: `private-business.3` gives business 3 and no user,
 * while `private-business.3.user.7` also gives `.user.7`.
 */
const BUSINESS_CHANNEL = /^private-business\.(\d+)(\.user\.\d+)?$/

/** The application's key and the secret that signs its channels. */
export class Channels {
  /**
   * Clients see the key, in the address and in front of each signature, while the secret stays
   * here. Both are new with each instance, so signatures of an earlier one no longer match.
   */
  readonly key = newSecret().slice(0, 20)
  private readonly secret = newSecret()
  private sockets = 0
  /** Who has joined each person's own channel. */
  private readonly personal = new Map<string, Set<(event: string, data: unknown) => void>>()
  /** Told when somebody has joined a person's own channel. */
  onJoin: (channel: string) => void = () => undefined

  /**
   * Both the auth route and `join` go through here, so they must agree on the text that is signed,
   * such as `41.1:private-business.3`. As it names the socket and the channel, the result fits no
   * other connection or channel.
   */
  sign(socketId: string, channel: string): string {
    return `${this.key}:${createHmac('sha256', this.secret).update(`${socketId}:${channel}`).digest('hex')}`
  }

  /** Sends to everybody on a person's own channel; answers how many there are. */
  publish(channel: string, event: string, data: unknown): number {
    // A channel that nobody has joined yet counts as one without receivers, and the answer is 0.
    const receivers = this.personal.get(channel) ?? new Set()
    for (const receive of receivers) receive(event, data)
    return receivers.size
  }

  /** Serves one connection until it ends. */
  serve(socket: WebSocket, request: IncomingMessage, world: World): void {
    const address = new URL(request.url ?? '/', 'https://localhost')
    // The data is turned into text twice, since the Pusher protocol carries it as a string inside
    // the message. An undefined `channel` is left out by `JSON.stringify`.
    const send = (event: string, data: unknown, channel?: string) =>
      socket.send(JSON.stringify({ event, channel, data: JSON.stringify(data) }))
    const refuse = (code: number, message: string) => {
      send('pusher:error', { code, message })
      socket.close(code, message)
    }
    // Both refusals come before any handler is attached, so a refused connection leaves nothing to
    // tidy up.
    if (address.pathname !== `/app/${this.key}`) {
      refuse(4001, 'Application does not exist')
      return
    }
    if (address.searchParams.get('protocol') !== '7') {
      refuse(4007, 'Unsupported protocol version')
      return
    }

    // The process id and a running number, such as `4120.1`. The auth route accepts only this
    // form, so change the two together.
    const socketId = `${process.pid}.${++this.sockets}`
    // For each joined channel, the function that undoes the joining.
    const joined = new Map<string, () => void>()
    const leave = (channel: string) => {
      joined.get(channel)?.()
      joined.delete(channel)
    }
    const join = (channel: string, auth: string) => {
      if (!sameText(auth, this.sign(socketId, channel)))
        return send(
          'pusher:subscription_error',
          { type: 'AuthError', error: 'Invalid signature', status: 401 },
          channel,
        )
      // Joining twice replaces the first subscription. Otherwise its undo function would be
      // overwritten below, and its receiver would stay behind and deliver every event a second
      // time.
      leave(channel)
      const [, business, user] = BUSINESS_CHANNEL.exec(channel) ?? []
      // A person's own channel is fed by `publish`, a business's channel by the world's listeners.
      // The user is tested first because a person's channel also has a business number.
      if (user !== undefined) {
        const receive = (event: string, data: unknown) => send(event, data, channel)
        const receivers = this.personal.get(channel) ?? new Set()
        this.personal.set(channel, receivers.add(receive))
        joined.set(channel, () => receivers.delete(receive))
      } else if (business !== undefined) {
        const listener: Listener = {
          service: 'pos',
          companyIds: [Number(business)],
          receive: event => send('orvanta.event', event, channel),
        }
        world.listeners.add(listener)
        joined.set(channel, () => world.listeners.delete(listener))
      }
      send('pusher_internal:subscription_succeeded', {}, channel)
      // Comes after the confirmation, so that whatever `onJoin` publishes reaches a client that
      // already knows it has joined.
      if (user !== undefined) this.onJoin(channel)
    }

    socket.on('message', (raw: RawData) => {
      let message: unknown
      try {
        message = JSON.parse(String(raw))
      } catch {
        return refuse(4200, 'Invalid message')
      }
      if (!isRecord(message)) return refuse(4200, 'Invalid message')
      // Missing or odd data becomes an empty object. A subscription without `auth` is then
      // compared as the text `undefined` and gets the ordinary signature error, with the
      // connection left open.
      const data = isRecord(message.data) ? message.data : {}
      if (message.event === 'pusher:ping') send('pusher:pong', {})
      if (message.event === 'pusher:subscribe') join(String(data.channel), String(data.auth))
      if (message.event === 'pusher:unsubscribe') leave(String(data.channel))
    })
    // Without this the world and the personal channels would keep receivers that write to a closed
    // socket.
    socket.on('close', () => {
      for (const channel of [...joined.keys()]) leave(channel)
    })
    // The client needs this id to ask the auth route for a signature, so no subscription can
    // succeed before it has arrived.
    send('pusher:connection_established', { socket_id: socketId, activity_timeout: ACTIVITY_SECONDS })
  }
}

export const channelRoutes = (app: Hono<SignedInEnv>, world: World, channels: Channels): void => {
  const { posSite, posApiPath } = world.options

  app.get('/realtime', context => {
    const owner = context.get('owner')
    const { businessId, userId } = owner
    const own = channelOf(owner)
    // A workspace tells of its changes itself; here it has only its people's assistant.
    const business = owner.service === 'pos'
    return context.json(
      posData({
        protocol: 'pusher-v7',
        app_key: channels.key,
        host: new URL(posSite).hostname,
        port: 443,
        secure: true,
        path: '/app',
        auth_endpoint: `${posApiPath}/realtime/auth`,
        channel: business ? `private-business.${businessId}` : own,
        event: business ? 'orvanta.event' : 'vyn-ai.event',
        business_id: businessId,
        user_id: userId,
        vyn_ai_channel: own,
        vyn_ai_event: 'vyn-ai.event',
      }),
    )
  })

  app.post('/realtime/auth', async context => {
    const body: unknown = await context.req.json()
    const { socket_id, channel_name } = isRecord(body) ? body : {}
    // Digits and one dot only, so the first colon in the signed text always ends the socket id and
    // cannot come from within it.
    if (typeof socket_id !== 'string' || !/^\d+\.\d+$/.test(socket_id))
      throw posInvalid({ socket_id: ['The socket id is invalid.'] })
    const owner = context.get('owner')
    // Only someone from the POS may join the channel of a whole business, and only of their own.
    // Everybody else is left with their own channel.
    const business = owner.service === 'pos' && channel_name === `private-business.${owner.businessId}`
    if (typeof channel_name !== 'string' || !(business || channel_name === channelOf(owner)))
      throw posForbidden('This channel belongs to someone else.')
    return context.json(posData({ auth: channels.sign(socket_id, channel_name) }))
  })

  app.post('/realtime/telemetry', async context => {
    // The report must be a JSON object, but nothing of it is kept.
    if (!isRecord(await context.req.json())) throw posInvalid({ body: ['A report is required.'] })
    return context.json(posData({ accepted: true }), 202)
  })
}
