// The few calls used of the X11 client library, which brings no types.

import type { Stop } from '../../index.ts'

type Answer<T> = (failure: unknown, value: T) => unknown

export interface XEvent {
  name: string
  wid: number
  width: number
  atom: number
  overrideRedirect: boolean | number
}

interface XClient {
  on(event: 'event', listener: (event: XEvent) => void): void
  on(event: 'error' | 'end', listener: (failure: unknown) => void): void
  removeListener(event: 'event', listener: (event: XEvent) => void): void
  terminate(): void
  require(extension: 'res', loaded: Answer<XResources>): void
  InternAtom(onlyExisting: boolean, name: string, answer: Answer<number>): void
  ChangeWindowAttributes(window: number, values: { eventMask?: number; overrideRedirect?: 0 | 1 }): void
  ConfigureWindow(window: number, values: { x?: number; y?: number; width?: number; height?: number }): void
  MapWindow(window: number): void
  UnmapWindow(window: number): void
  ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 8 | 32, data: string | number[]): void
  GetProperty(
    remove: 0,
    window: number,
    name: number,
    type: 0,
    from: 0,
    words: number,
    answer: Answer<{ data: Buffer }>,
  ): void
  GetGeometry(window: number, answer: Answer<{ width: number; height: number }>): void
  TranslateCoordinates(
    from: number,
    to: number,
    x: number,
    y: number,
    answer: Answer<{ destX: number; destY: number }>,
  ): void
  QueryPointer(window: number, answer: Answer<{ rootX: number; rootY: number; keyMask: number }>): void
  SendClientMessage(to: number, about: number, type: number, bits: 32, data: number[]): void
  SendEvent(to: number, propagate: 0, mask: number, event: Buffer): void
}

interface XResources {
  QueryClientIds(of: { client: number; mask: number }[], answer: Answer<{ mask: number; value: number[] }[]>): void
}

interface XDisplay {
  client: XClient
  screen: { root: number; pixel_width: number; pixel_height: number }[]
}

/**
 * The client is returned at once, before the connection stands, so that a listener for errors can
 * be attached in time.
 */
interface XLibrary {
  createClient(options: { display: string }, connected: (failure: unknown, display: XDisplay) => void): XClient
}

/** Requests with an answer become promises; the others are sent in order and not waited for. */
export class X11 {
  private constructor(
    readonly client: XClient,
    readonly root: number,
    private readonly resources: XResources | null,
    private readonly atoms: ReadonlyMap<string, number>,
  ) {}

  /**
   * Asks for all atoms up front, so that later calls can look them up without waiting. A name that
   * isn't passed here is unknown to the instance for good.
   */
  static async connect(display: string, atoms: readonly string[]): Promise<X11> {
    const library = (await import('x11')).default as XLibrary
    // The listener for errors stays after the connection is made. Rejecting a settled promise does
    // nothing, so later errors end there; with no listener, the emitter would throw them.
    const { client, screen } = await new Promise<XDisplay>((resolve, reject) => {
      const connecting = library.createClient({ display }, (failure, connected) =>
        failure ? reject(failure) : resolve(connected),
      )
      // A window may go at any moment, and what is then still asked of it fails.
      connecting.on('error', reject)
    })
    const ask = <T>(question: (answer: Answer<T>) => void) => answered(question)
    // The answers keep the order of the questions, so each id has the same index as its name. A
    // missing extension gives null and costs only the lookup of processes, while a failed atom
    // rejects the whole connection.
    const [resources, ...ids] = await Promise.all([
      ask<XResources>(answer => client.require('res', answer)).catch(() => null),
      ...atoms.map(name => ask<number>(answer => client.InternAtom(false, name, answer))),
    ])
    return new X11(client, screen[0]?.root ?? 0, resources, new Map(atoms.map((name, at) => [name, ids[at] ?? 0])))
  }

  /**
   * Gives 0 for a name that wasn't passed to connect, without any error.
   */
  atom(name: string): number {
    return this.atoms.get(name) ?? 0
  }

  /**
   * Stopping needs the very same function that was added, so the returned closure holds on to it.
   */
  onEvent(listener: (event: XEvent) => void): Stop {
    this.client.on('event', listener)
    return () => this.client.removeListener('event', listener)
  }

  /**
   * Rejects when the window has gone, so callers that go through many windows have to catch that
   * for each one.
   */
  async property(window: number, name: string): Promise<number[]> {
    const { data } = await answered<{ data: Buffer }>(answer =>
      this.client.GetProperty(0, window, this.atom(name), 0, 0, 64, answer),
    )
    // Reads the value as unsigned numbers of 32 bits, low byte first. Twelve bytes give three
    // numbers, bytes left over at the end are dropped, and an empty value gives an empty array.
    return Array.from({ length: data.length >> 2 }, (_, at) => data.readUInt32LE(at * 4))
  }

  /**
   * Translates the window's own corner to the root. Its geometry would give a place relative to
   * the parent, which may be a frame that the window manager has put around it.
   */
  position(window: number) {
    return answered<{ destX: number; destY: number }>(answer =>
      this.client.TranslateCoordinates(window, this.root, 0, 0, answer),
    )
  }

  size(window: number) {
    return answered<{ width: number; height: number }>(answer => this.client.GetGeometry(window, answer))
  }

  pointer() {
    return answered<{ rootX: number; rootY: number; keyMask: number }>(answer =>
      this.client.QueryPointer(this.root, answer),
    )
  }

  /** The process that a window belongs to; undefined where the display server doesn't tell. */
  async processOf(window: number): Promise<number | undefined> {
    const { resources } = this
    if (!resources) return undefined
    const PROCESS = 2
    const ids = await answered<{ mask: number; value: number[] }[]>(answer =>
      resources.QueryClientIds([{ client: window, mask: PROCESS }], answer),
    )
    // An empty answer gives undefined too, the same as a missing extension.
    return ids[0]?.value[0]
  }
}

/**
 * Turns one callback into one promise. If the question itself throws before it is sent, the
 * promise rejects as well.
 */
const answered = <T>(question: (answer: Answer<T>) => void): Promise<T> =>
  new Promise((resolve, reject) => {
    question((failure, value) => {
      if (failure) reject(failure)
      else resolve(value)
      // Tells the library that a failure has been dealt with; otherwise it would emit the same one
      // again as an error of the client.
      return true
    })
  })
