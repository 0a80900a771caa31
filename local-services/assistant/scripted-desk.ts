// For tests: one signed-in device that speaks to the assistant's service the plain way.

import { randomUUID } from 'node:crypto'
import { expect } from 'vitest'
import { WebSocket } from 'ws'
import type { Services } from '../index.ts'

const api = 'https://pos.vyn.test/mobile-app/v1'
/**
 * The id is drawn once when the module loads, so all desks of one test file speak as the same
 * device.
 */
const device = {
  device_uuid: randomUUID(),
  device_name: 'Orvanta · desk',
  platform: 'linux',
  app_version: '1.0.0',
  os_version: '6.1',
}

// biome-ignore lint/suspicious/noExplicitAny: answers are compared field by field
export type Json = any

/**
 * Both ways of signing in end here, with the same kind of tokens.
 */
const tokensOf = async (path: string, body: unknown): Promise<Json> => {
  const response = await fetch(`${api}${path}`, { method: 'POST', body: JSON.stringify(body) })
  return ((await response.json()) as Json).data.tokens
}

/**
 * Signs in through one of two static methods and then sends its tokens with every `call`. `send`,
 * `ask` and `settled` build on that for chats, while `connect` listens to the person's channel and
 * fills `frames`.
 */
export class Desk {
  /**
   * Shared by all desks, so that `closeAll` can end every socket after a test, whoever opened it.
   */
  private static readonly open = new Set<WebSocket>()
  /** Every frame of the person's own channel since `connect`. */
  readonly frames: { event: string; data: Json }[] = []

  private constructor(private readonly tokens: Json) {}

  static async atPos({ password }: Services, identifier = 'mara'): Promise<Desk> {
    return new Desk(await tokensOf('/auth/login', { identifier, password, device }))
  }

  /**
   * Each step needs what the one before returned: the login gives a cookie, the cookie registers
   * the device and gives a token, the token gives an assertion, and the assertion is exchanged for
   * the tokens that a desk uses.
   */
  static async atWorkspace({ password, workspaces }: Services, usr = 'mara@acme.test'): Promise<Desk> {
    const method = `${workspaces[0]}/api/method`
    const login = await fetch(`${method}/login`, { method: 'POST', body: new URLSearchParams({ usr, pwd: password }) })
    const cookie = login.headers.getSetCookie().find(one => one.startsWith('sid=')) ?? ''
    const post = async (name: string, body: unknown, headers: Record<string, string>) => {
      const options = { method: 'POST', headers: { 'content-type': 'application/json', ...headers } }
      const response = await fetch(`${method}/orvanta.desktop_api.${name}`, { ...options, body: JSON.stringify(body) })
      return ((await response.json()) as Json).message
    }
    const { token } = await post('register_device', { device: { ...device, app: 'orvanta-desktop' } }, { cookie })
    const { assertion } = await post('create_vyn_ai_exchange', {}, { authorization: `Bearer ${token}` })
    return new Desk(await tokensOf('/auth/enterprise/exchange', { assertion, device }))
  }

  /**
   * `terminate` drops the connection at once, without waiting for the other side to agree to
   * close.
   */
  static closeAll(): void {
    for (const socket of Desk.open) socket.terminate()
    Desk.open.clear()
  }

  /**
   * Returns the status beside data and error and does not throw on a refusal, so tests can check
   * refusals too. Each call gets a fresh idempotency key unless the test gives one, as it must to
   * repeat a request.
   */
  async call(method: string, path: string, body?: unknown, key: string = randomUUID()) {
    const { tokens } = this
    // A form is passed on without a content type, because `fetch` has to set that itself, with the
    // boundary between the parts.
    const form = body instanceof FormData
    const response = await fetch(`${api}${path}`, {
      method,
      headers: {
        accept: 'application/json',
        authorization: `Bearer ${tokens.access_token}`,
        'x-mobile-session-id': tokens.session_id,
        'x-device-id': tokens.device_id,
        ...(method === 'GET' ? {} : { 'idempotency-key': key }),
        ...(form || body === undefined ? {} : { 'content-type': 'application/json' }),
      },
      body: form ? body : JSON.stringify(body),
    })
    const answer = (await response.json()) as Json
    return { status: response.status, data: answer.data, error: answer.error }
  }

  get device_id(): string {
    return this.tokens.device_id
  }

  get = async (path: string): Promise<Json> => (await this.call('GET', `/vyn-ai${path}`)).data

  /**
   * The key goes into the body and the header, since the service wants both to be equal. `further`
   * is spread last and can replace any field, the client token and the permission mode included.
   */
  send(body: string, further: Record<string, unknown> = {}, key: string = randomUUID()) {
    const message = { body, client_token: key, permission_mode: 'auto', ...further }
    return this.call('POST', '/vyn-ai/chats/messages', message, key)
  }

  /** Sends, and waits for what the assistant says to it. */
  async ask(body: string, further: Record<string, unknown> = {}): Promise<Json> {
    const { data } = await this.send(body, further)
    // Asks only for messages after the one just sent, so the first on the page is taken as the
    // reply.
    const { messages } = await this.settled(data.chat_id, data.message_id)
    return { chat: data.chat_id, ...messages[0] }
  }

  async settled(chat: number, after = 0): Promise<Json> {
    // Kept outside the poll, so that the page returned is the very one that showed the chat at
    // rest.
    let page: Json
    await expect
      .poll(async () => {
        page = await this.get(`/chats/${chat}?after=${after}`)
        return page.chat.working
      })
      .toBe(false)
    return page
  }

  /**
   * Resolves once the subscription is confirmed, so a test that waits for it can then act and
   * count on the channel being open.
   */
  async connect(): Promise<Json> {
    const { data } = await this.call('GET', '/realtime')
    const socket = new WebSocket(`wss://${data.host}/app/${data.app_key}?protocol=7`)
    // Noted before the connection stands, so `closeAll` also reaches a socket that never gets that
    // far.
    Desk.open.add(socket)
    await new Promise<void>((resolve, reject) => {
      socket.on('error', reject)
      socket.on('message', async raw => {
        const frame = JSON.parse(String(raw))
        // In the Pusher protocol the data of a frame is itself a string of JSON, hence the second
        // parse.
        const content = JSON.parse(frame.data)
        if (frame.event === 'pusher:connection_established') {
          // The channel is private to a person: its `auth` is issued for this socket's id, which
          // is known only from the first frame.
          const wanted = { socket_id: content.socket_id, channel_name: data.vyn_ai_channel }
          const { auth } = (await this.call('POST', '/realtime/auth', wanted)).data
          socket.send(JSON.stringify({ event: 'pusher:subscribe', data: { channel: data.vyn_ai_channel, auth } }))
        } else if (frame.event === 'pusher_internal:subscription_succeeded') resolve()
        else this.frames.push({ event: frame.event, data: content })
      })
    })
    return data
  }

  /**
   * The data alone, in the order of arrival.
   */
  of = (event: string): Json[] => this.frames.filter(frame => frame.event === event).map(frame => frame.data)
}
