// The few calls used of the X11 client library, which brings no types.

import type { Stop } from '../index.ts'

/**
 * A callback in Node's manner: when the failure is set, the value is not to be used.
 */
type Answer<T> = (failure: unknown, value: T) => unknown

/**
 * One shape for events of all kinds, so look at the name before relying on the other fields: a key
 * press, for one, has no atom.
 */
export interface XEvent {
  name: string
  wid: number
  width: number
  atom: number
  overrideRedirect: boolean | number
  /** Of a key: its code, and the moment of the press. */
  keycode: number
  detail: number
  time: number
}

/**
 * Calls that take an answer get a reply from the server. The others return before the server has
 * seen them, and their failures arrive later as error events. Arguments typed as a single number
 * have just that one use here.
 */
interface XClient {
  stream: { on(event: 'close', listener: () => void): void }
  on(event: 'event', listener: (event: XEvent) => void): void
  on(event: 'error' | 'end', listener: (failure: unknown) => void): void
  removeListener(event: 'event', listener: (event: XEvent) => void): void
  terminate(): void
  require(extension: string, loaded: Answer<unknown>): void
  /** Resolves once the display server has done all that came before. */
  sync(): Promise<void>
  InternAtom(onlyExisting: boolean, name: string, answer: Answer<number>): void
  ChangeWindowAttributes(window: number, values: { eventMask?: number; overrideRedirect?: 0 | 1 }): void
  ConfigureWindow(
    window: number,
    values: { x?: number; y?: number; width?: number; height?: number; stackMode?: 0 },
  ): void
  GrabKey(window: number, ownerEvents: 0, modifiers: number, key: number, pointerMode: 1, keyboardMode: 1): void
  AllocID(): number
  CreateWindow(
    window: number,
    parent: number,
    x: number,
    y: number,
    width: number,
    height: number,
    border: 0,
    depth: 0,
    kind: 0,
    visual: 0,
    values: { backgroundPixel: number },
  ): void
  DestroyWindow(window: number): void
  MapWindow(window: number): void
  ClearArea(window: number, x: number, y: number, width: number, height: number, exposures: 1): void
  UnmapWindow(window: number): void
  ChangeProperty(mode: 0, window: number, name: number, type: number, bits: 8 | 32, data: string | number[]): void
  /**
   * The length counts units of four bytes, whatever the property holds.
   */
  GetProperty(
    remove: 0,
    window: number,
    name: number,
    type: 0,
    from: 0,
    words: number,
    answer: Answer<{ data: Buffer }>,
  ): void
  GetImage(
    format: 2,
    window: number,
    x: number,
    y: number,
    width: number,
    height: number,
    planes: number,
    answer: Answer<{ data: Uint8Array }>,
  ): void
  QueryTree(window: number, answer: Answer<{ root: number; parent: number; children: number[] }>): void
  GetSelectionOwner(selection: number, answer: Answer<number>): void
  GetKeyboardMapping(first: number, count: number, answer: Answer<number[][]>): void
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

interface XScreen {
  root: number
  pixel_width: number
  pixel_height: number
}

interface XDisplay {
  client: XClient
  screen: [XScreen]
  min_keycode: number
  max_keycode: number
}

interface XLibrary {
  /**
   * The client comes back at once, before the connection stands, which leaves time to listen for
   * errors.
   */
  createClient(options: { display: string }, connected: (failure: unknown, display: XDisplay) => void): XClient
}

/** Requests with an answer become promises; the others are sent in order and not waited for. */
export class X11 {
  readonly client: XClient
  readonly screen: XScreen
  readonly root: number
  /** Asked for at once: a window that is to be caught leaves no time for it. */
  private readonly resources: Promise<XResources | null>

  /**
   * Atoms take a round trip to the server, so instances come from connect, which has looked them
   * up by then.
   */
  private constructor(
    readonly display: XDisplay,
    private readonly atoms: ReadonlyMap<string, number>,
  ) {
    this.client = display.client
    this.screen = display.screen[0]
    this.root = this.screen.root
    // Needs the client that is set above. The catch turns a missing extension into null; without
    // it the rejection would go unhandled whenever nobody asks for a process.
    this.resources = this.extension<XResources>('res').catch(() => null)
  }

  /**
   * Opens the connection and looks up the named atoms, all asked for at once. It rejects when the
   * connection or one of the names fails.
   */
  static async connect(display: string, atoms: readonly string[] = []): Promise<X11> {
    // The library is loaded with the first connection, not with this module. The cast isn't
    // checked at run time.
    const library = (await import('x11')).default as XLibrary
    const connection = await new Promise<XDisplay>((resolve, reject) => {
      // Once the promise has settled, a further reject does nothing. The error listener below then
      // serves to swallow later errors, which Node would throw if nobody listened.
      const connecting = library.createClient({ display }, (failure, connected) =>
        failure ? reject(failure) : resolve(connected),
      )
      // A window may go at any moment, and what is then still asked of it fails.
      connecting.on('error', reject)
    })
    const named = atoms.map(async name => {
      // False lets the server create a name that it doesn't know yet, so the answer is a usable
      // atom.
      const atom = await answered<number>(answer => connection.client.InternAtom(false, name, answer))
      return [name, atom] as const
    })
    return new X11(connection, new Map(await Promise.all(named)))
  }

  /** What an extension of the display server adds; rejects where there is none. */
  extension<T>(name: string): Promise<T> {
    return answered(answer => this.client.require(name, answer as Answer<unknown>))
  }

  /**
   * Knows the names that were given to connect. For others it returns 0, which stands for no atom
   * in X11.
   */
  atom(name: string): number {
    return this.atoms.get(name) ?? 0
  }

  onEvent(listener: (event: XEvent) => void): Stop {
    this.client.on('event', listener)
    return () => this.client.removeListener('event', listener)
  }

  /**
   * Reads the property as unsigned numbers of 32 bits, at most 64 of them unless told otherwise.
   * Ten bytes would give two numbers, from offsets 0 and 4, and the last two bytes would be
   * dropped. Empty data gives an empty list.
   */
  async property(window: number, name: string, most = 64): Promise<number[]> {
    const data = await this.bytes(window, name, most)
    return Array.from({ length: data.length >> 2 }, (_, at) => data.readUInt32LE(at * 4))
  }

  /** The texts of a property, which ends each of them with a zero. */
  async texts(window: number, name: string): Promise<string[]> {
    // 256 units are 1024 bytes; what goes beyond that is cut off.
    const data = await this.bytes(window, name, 256)
    // "a\0b\0" loses its last zero and becomes "a" and "b"; otherwise an empty text would follow.
    // Empty data gives one empty text, not an empty list.
    return data.toString('utf8').replace(/\0$/, '').split('\0')
  }

  private async bytes(window: number, name: string, words: number): Promise<Buffer> {
    const { data } = await answered<{ data: Buffer }>(answer =>
      this.client.GetProperty(0, window, this.atom(name), 0, 0, words, answer),
    )
    return data
  }

  /**
   * Where the window's top left corner lies on the root window, found by translating its point 0,
   * 0.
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
    const resources = await this.resources
    if (!resources) return undefined
    const PROCESS = 2
    // The same number selects what is asked for, so the first entry of the answer is taken as the
    // process. An empty answer gives undefined.
    const ids = await answered<{ mask: number; value: number[] }[]>(answer =>
      resources.QueryClientIds([{ client: window, mask: PROCESS }], answer),
    )
    return ids[0]?.value[0]
  }
}

/**
 * Turns a call with a callback into a promise. The question is put at once, so requests go out in
 * the order of these calls even when nobody waits in between.
 */
export const answered = <T>(question: (answer: Answer<T>) => void): Promise<T> =>
  new Promise((resolve, reject) => {
    question((failure, value) => {
      if (failure) reject(failure)
      else resolve(value)
      // The library raises a failed request again as an error event unless its callback returns
      // true.
      return true
    })
  })
