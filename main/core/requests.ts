import type { AppWindow, Sender, Stop } from '../../platform/index.ts'
import { channels, type EventKey, type OneWayKey, type RequestKey, requestChannels } from '../../shared/channels.ts'
import { withoutSystemWords } from '../../shared/failures.ts'
import type { Gets, Payload } from '../../shared/messages.ts'
import { systemClock } from './clock.ts'
import { Presses, type Shown } from './presses.ts'

type Answer<K extends RequestKey> = Gets<K> | Promise<Gets<K>>

export interface HandlerOptions<T = unknown> {
  /** Serve only the top frame of the main window; anyone else is refused with this sentence. */
  mainFrameOnly?: string
  /**
   * Only a person may ask for this: it takes a real click or key press in the page since what is answered was shown, or
   * a recent one for a button that always stands there. Null: this input needs none.
   */
  byPerson?: (input: T) => Shown | 'recently' | null
}

const NOT_PRESSED = 'Only a click or a key press of yours can do this. Please press the button again.'

/** For requests that only the application's own page may make, and that have no sentence of their own for others. */
export const fromMainWindow: HandlerOptions = { mainFrameOnly: 'This request must come from the Orvanta window.' }

/** Where features register what they answer. Each request has one handler. */
export interface Requests {
  /** `read` turns what the screens sent into the handler's input, or fails with the sentence for the user. */
  handle<K extends RequestKey, T>(
    key: K,
    read: (value: unknown) => T,
    act: (input: T, from: Sender) => Answer<K>,
    options?: HandlerOptions<T>,
  ): Stop
  /** For the one-way channels. Only the top frame of the main window is heard; a listener that fails stays silent. */
  listen(key: OneWayKey, listener: (value: unknown, from: Sender) => void): Stop
}

/** The main window while it exists; what is sent without one is dropped. */
export type LiveWindow = () => AppWindow | null

/** For requests that take no input and don't look at what was sent. */
export const noInput = (): void => undefined

/** For handlers that check their input themselves, after a wait or against the session. */
export const unread = (value: unknown): unknown => value

export const sendEvent = <K extends EventKey>(
  liveWindow: LiveWindow,
  key: K,
  ...payload: Payload<K> extends void ? [] : [Payload<K>]
): void => {
  const window = liveWindow()
  if (window && !window.destroyed) window.messages.send(channels[key], ...(payload as [] | [unknown]))
}

export class RequestRegistry implements Requests {
  private readonly handlers = new Map<string, (from: Sender, value: unknown) => unknown>()
  private readonly listeners = new Map<string, (from: Sender, value: unknown) => void>()

  constructor(
    private readonly liveWindow: LiveWindow,
    /** What the person presses in the window. */
    readonly presses = new Presses(systemClock),
  ) {}

  handle<K extends RequestKey, T>(
    key: K,
    read: (value: unknown) => T,
    act: (input: T, from: Sender) => Answer<K>,
    options: HandlerOptions<T> = {},
  ): Stop {
    const channel = requestChannels[key]
    if (this.handlers.has(channel)) throw new Error(`${channel} has a handler already`)
    const handler = (from: Sender, value: unknown) => {
      if (options.mainFrameOnly !== undefined && !this.isMainFrame(from)) throw new Error(options.mainFrameOnly)
      const input = read(value)
      this.assertPerson(channel, input, options.byPerson)
      return act(input, from)
    }
    this.handlers.set(channel, handler)
    return () => {
      if (this.handlers.get(channel) === handler) this.handlers.delete(channel)
    }
  }

  listen(key: OneWayKey, listener: (value: unknown, from: Sender) => void): Stop {
    const channel = channels[key]
    const hear = (from: Sender, value: unknown) => {
      if (this.isMainFrame(from)) listener(value, from)
    }
    this.listeners.set(channel, hear)
    return () => {
      if (this.listeners.get(channel) === hear) this.listeners.delete(channel)
    }
  }

  /** Serves the messages of a window; start-up calls it for the main window alone. */
  attach(window: AppWindow): Stop {
    const stops = [
      window.on('pressed', () => this.presses.note()),
      window.on('focus', () => this.presses.comeToFront()),
      window.messages.onRequest(async (from, channel, ...value) => {
        const handler = this.handlers.get(channel)
        if (!handler) throw new Error('This request is not available.')
        try {
          return await handler(from, value[0])
        } catch (failure) {
          throw withoutSystemWords(failure)
        }
      }),
      window.messages.onSignal((from, channel, value) => {
        try {
          this.listeners.get(channel)?.(from, value)
        } catch {
          // One-way messages are audio: what is refused is dropped, and nobody waits to hear why.
        }
      }),
    ]
    return () => {
      for (const stop of stops) stop()
    }
  }

  private assertPerson<T>(channel: string, input: T, byPerson: HandlerOptions<T>['byPerson']): void {
    const shown = byPerson?.(input) ?? null
    if (shown !== null && !this.presses.take(channel, shown)) throw new Error(NOT_PRESSED)
  }

  private isMainFrame(from: Sender): boolean {
    const window = this.liveWindow()
    return window !== null && !window.destroyed && from.window === window && from.mainFrame
  }
}
