import type { EventEmitter } from 'node:events'
import type { Message, MessageBus } from '@jellybrick/dbus-next'
import type { Stop } from '../../index.ts'
import { within } from '../../within.ts'

type Library = typeof import('@jellybrick/dbus-next')

export interface BusObject {
  name: string
  path: string
  interface: string
}

interface SignalMatch {
  path?: string
  interface?: string
  member: string
}

interface Connection {
  library: Library
  bus: MessageBus
  /** The same bus, as the source of the event that its types leave out. */
  failures: EventEmitter
}

const CONNECTING = 3_000
const ANSWERING = 10_000

const DAEMON: BusObject = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

const OWNER_CHANGE = { interface: DAEMON.interface, member: 'NameOwnerChanged' }

/** One D-Bus connection, made when first needed. Where there is no bus, every call rejects soon. */
export class Bus {
  private connecting: Promise<Connection> | null = null
  private closed = false

  constructor(readonly address: string | undefined) {}

  connect(): Promise<Connection> {
    if (this.connecting) return this.connecting
    const attempt = this.open()
    this.connecting = attempt
    const forget = () => {
      if (this.connecting === attempt) this.connecting = null
    }
    attempt.then(({ failures }) => failures.on('error', forget), forget)
    return attempt
  }

  async call(
    to: BusObject,
    member: string,
    signature = '',
    body: unknown[] = [],
    timeout = ANSWERING,
  ): Promise<unknown[]> {
    const { library, bus } = await this.connect()
    const message = new library.Message({
      destination: to.name,
      path: to.path,
      interface: to.interface,
      member,
      signature,
      body,
    })
    const answer = await within(timeout, `${to.interface}.${member} did not answer.`, bus.call(message))
    return answer?.body ?? []
  }

  async property(of: BusObject, name: string, timeout = ANSWERING): Promise<unknown> {
    const properties = { ...of, interface: 'org.freedesktop.DBus.Properties' }
    const [value] = await this.call(properties, 'Get', 'ss', [of.interface, name], timeout)
    return (value as { value?: unknown } | undefined)?.value
  }

  /**
   * Listens to the owner of a name alone: every program of the session can send a signal that looks the same. It
   * listens once the promise has resolved; what comes is delivered after the answers that came before it.
   */
  async onSignal(from: string, match: SignalMatch, listener: (body: unknown[]) => void): Promise<Stop> {
    let owner: unknown
    let listening = true
    const stops = [
      await this.hear(DAEMON.name, OWNER_CHANGE, ({ body: [name, , next], sender }) => {
        if (sender === DAEMON.name && name === from) owner = next
      }),
    ]
    const stop = () => {
      listening = false
      for (const end of stops) end()
    }
    try {
      const [found] = await this.call(DAEMON, 'GetNameOwner', 's', [from]).catch(() => ['']) // It may come yet.
      // What was told meanwhile is newer.
      owner ??= found
      stops.push(
        await this.hear(from, match, ({ body, sender }) => {
          if (sender !== owner) return
          setImmediate(() => {
            if (listening) listener(body)
          })
        }),
      )
    } catch (failure) {
      stop()
      throw failure
    }
    return stop
  }

  /** Tells when the program that owns a name leaves the bus or comes to it. */
  onOwner(name: string, listener: (present: boolean) => void): Promise<Stop> {
    return this.onSignal(DAEMON.name, OWNER_CHANGE, ([changed, , owner]) => {
      if (changed === name) listener(owner !== '')
    })
  }

  close(): void {
    this.closed = true
    this.connecting?.then(
      ({ bus }) => bus.disconnect(),
      () => undefined, // It never opened.
    )
  }

  /** Everything of this form that reaches the connection. The bus delivers more than what was asked for. */
  private async hear(from: string, match: SignalMatch, listener: (message: Message) => void): Promise<Stop> {
    const { bus, library } = await this.connect()
    const { SIGNAL } = library.MessageType
    const hear = (message: Message) => {
      if (message.type !== SIGNAL || message.member !== match.member) return
      if (match.interface !== undefined && message.interface !== match.interface) return
      if (match.path === undefined || message.path === match.path) listener(message)
    }
    const rule = Object.entries({ type: 'signal', sender: from, ...match })
      .map(([key, value]) => `${key}='${value}'`)
      .join(',')
    bus.on('message', hear)
    let hearing = true
    const stop = () => {
      if (!hearing) return
      hearing = false
      bus.off('message', hear)
      this.call(DAEMON, 'RemoveMatch', 's', [rule]).catch(() => undefined) // The bus has gone, and its rules with it.
    }
    try {
      await this.call(DAEMON, 'AddMatch', 's', [rule])
    } catch (failure) {
      stop()
      throw failure
    }
    return stop
  }

  private async open(): Promise<Connection> {
    const { address } = this
    if (this.closed || !address) throw new Error('There is no message bus.')
    const library = await import('@jellybrick/dbus-next')
    const bus = library.sessionBus({ busAddress: address })
    const failures: EventEmitter = bus as unknown as EventEmitter
    // Each signal that somebody waits for takes two listeners: the usual limit would warn of a leak.
    failures.setMaxListeners(0)
    const send = bus.send.bind(bus)
    bus.send = message => {
      try {
        send(message)
      } catch {
        // The bus has gone, and with it whoever waited for this answer.
      }
    }
    const connected = new Promise<void>((resolve, reject) => {
      bus.on('connect', resolve)
      // Stays for good: an error without a listener would end the process.
      failures.on('error', reject)
    })
    try {
      await within(CONNECTING, 'The message bus did not answer.', connected)
    } catch (failure) {
      bus.disconnect()
      throw failure
    }
    return { library, bus, failures }
  }
}

export interface Buses {
  session: Bus
  system: Bus
}

export const createBuses = (environment: Readonly<Record<string, string | undefined>>): Buses => {
  const runtime = environment.XDG_RUNTIME_DIR
  return {
    session: new Bus(environment.DBUS_SESSION_BUS_ADDRESS || (runtime ? `unix:path=${runtime}/bus` : undefined)),
    system: new Bus(environment.DBUS_SYSTEM_BUS_ADDRESS || 'unix:path=/run/dbus/system_bus_socket'),
  }
}
