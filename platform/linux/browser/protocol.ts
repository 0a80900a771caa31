import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'
import type { Stop } from '../../index.ts'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Parameters<C extends keyof Commands> = Commands[C]['paramsType'][0]
type Listener = (details: never) => void

interface Message {
  id?: number
  method?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
  sessionId?: string
}

/** A tool that speaks the same protocol over the same pipe, with message ids below `FIRST_ID`. */
interface Guest {
  receive(message: string): void
}

const FIRST_ID = 2 ** 30

/** One conversation with the browser, or with one of its pages. */
export class Session {
  private readonly listeners = new Map<string, Set<Listener>>()

  constructor(
    private readonly connection: Connection,
    readonly id: string | undefined,
  ) {}

  /** Rejects when the browser refuses, and also when the page or the browser goes away before it answers. */
  send<C extends keyof Commands>(method: C, params?: Parameters<C>): Promise<Commands[C]['returnType']> {
    return this.connection.send(this, method, params) as Promise<Commands[C]['returnType']>
  }

  /** For what may find its page gone, where that changes nothing. */
  tell<C extends keyof Commands>(method: C, params?: Parameters<C>): void {
    this.send(method, params).catch(() => undefined)
  }

  on<E extends keyof Events>(event: E, listener: (details: Events[E][0]) => void): Stop {
    const listeners = this.listeners.get(event) ?? new Set()
    this.listeners.set(event, listeners)
    listeners.add(listener as Listener)
    return () => listeners.delete(listener as Listener)
  }

  emit(event: string, details: unknown): void {
    for (const listener of this.listeners.get(event) ?? []) {
      try {
        listener(details as never)
      } catch (failure) {
        // It is as uncaught as anywhere else, but the messages after this one still arrive.
        queueMicrotask(() => {
          throw failure
        })
      }
    }
  }
}

/** The browser's own protocol over a pair of pipes: each message is JSON, ended by a zero byte. */
export class Connection {
  readonly browser = new Session(this, undefined)
  private readonly sessions = new Map<string, Session>()
  private readonly waiting = new Map<number, { session: Session; done: (message: Message) => void }>()
  private lastId = FIRST_ID
  private pieces: Buffer[] = []
  private guest: { session: string; receive: (message: string) => void } | null = null

  constructor(
    private readonly output: Writable,
    input: Readable,
  ) {
    input.on('data', (bytes: Buffer) => this.read(bytes))
    // Both ends of a broken pipe are told by the end of the process.
    input.on('error', () => undefined)
    output.on('error', () => undefined)
  }

  /** Every answer still awaited fails. */
  end(): void {
    for (const { done } of this.waiting.values()) done({ error: { message: 'The browser has ended' } })
    this.waiting.clear()
    this.sessions.clear()
  }

  /** Lets a tool in; answers how it sends. */
  async admit(guest: Guest): Promise<(message: string) => void> {
    const { sessionId } = await this.browser.send('Target.attachToBrowserTarget')
    this.guest = { session: sessionId, receive: message => guest.receive(message) }
    return message => {
      const parsed = JSON.parse(message) as Message
      this.write({ ...parsed, sessionId: parsed.sessionId ?? sessionId })
    }
  }

  send(session: Session, method: string, params: unknown): Promise<unknown> {
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      this.waiting.set(id, {
        session,
        done: message =>
          message.error ? reject(new Error(`${method}: ${message.error.message}`)) : resolve(message.result),
      })
      this.write({ id, method, params, sessionId: session.id })
    })
  }

  /** The conversation with a page that the browser has told of. */
  session(id: string): Session {
    const known = this.sessions.get(id) ?? new Session(this, id)
    this.sessions.set(id, known)
    return known
  }

  private write(message: unknown): void {
    if (this.output.writable) this.output.write(`${JSON.stringify(message)}\0`)
  }

  private read(bytes: Buffer): void {
    let start = 0
    for (let end = bytes.indexOf(0); end >= 0; end = bytes.indexOf(0, start)) {
      this.pieces.push(bytes.subarray(start, end))
      const text = this.pieces.length === 1 ? bytes.toString('utf8', start, end) : Buffer.concat(this.pieces).toString()
      this.pieces = []
      start = end + 1
      this.receive(text)
    }
    if (start < bytes.length) this.pieces.push(bytes.subarray(start))
  }

  private receive(text: string): void {
    const message = JSON.parse(text) as Message
    if (message.id !== undefined && message.id > FIRST_ID) {
      const waiting = this.waiting.get(message.id)
      this.waiting.delete(message.id)
      waiting?.done(message)
      return
    }
    const session = message.sessionId === undefined ? this.browser : this.sessions.get(message.sessionId)
    if (session && message.method !== undefined) {
      if (message.method === 'Target.detachedFromTarget')
        this.detach((message.params as { sessionId: string }).sessionId)
      session.emit(message.method, message.params)
    } else if (this.guest) {
      const { sessionId, ...rest } = message
      this.guest.receive(sessionId === this.guest.session ? JSON.stringify(rest) : text)
    }
  }

  private detach(id: string): void {
    const session = this.sessions.get(id)
    if (!session) return
    this.sessions.delete(id)
    for (const [call, waiting] of this.waiting) {
      if (waiting.session !== session) continue
      this.waiting.delete(call)
      waiting.done({ error: { message: 'The page has gone' } })
    }
  }
}
