import type { Size, Stop, WindowState } from '../../index.ts'
import type { Edge } from '../page-protocol.ts'
import { X11, type XEvent } from '../x11.ts'
import { workArea } from './work-area.ts'

// What the display server and the window manager know of our windows, and what only they can do with them.

const STRUCTURE_NOTIFY = 0x20000
const SUBSTRUCTURE_NOTIFY = 0x80000
const SUBSTRUCTURE_REDIRECT = 0x100000
const PROPERTY_CHANGE = 0x400000
const LEFT_BUTTON = 0x100

const atoms = [
  'ATOM',
  'WINDOW',
  'STRING',
  'WM_CLASS',
  'WM_NORMAL_HINTS',
  'WM_SIZE_HINTS',
  'WM_TRANSIENT_FOR',
  'WM_CHANGE_STATE',
  '_MOTIF_WM_HINTS',
  '_NET_ACTIVE_WINDOW',
  '_NET_CLIENT_LIST',
  '_NET_WM_STRUT_PARTIAL',
  '_NET_WM_STATE',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_STATE_MAXIMIZED_HORZ',
  '_NET_WM_STATE_MAXIMIZED_VERT',
] as const

/** The browser's helper windows are smaller. */
const SMALLEST_WINDOW = 20
const FAR_AWAY = -20_000
/** A browser shows its new window sooner, unless the machine is very busy. */
const APPEARING = 1_000
const POINTER_INTERVAL = 8

export interface Frame {
  minimumSize?: Size
  titleBar: boolean
  /** The window that this one stays above. */
  owner?: number
}

type NativeState = Omit<WindowState, 'visible'>

export class Display {
  private readonly states = new Map<number, { state: NativeState; changed: (state: NativeState) => void }>()
  private readonly places = new Map<number, { x: number; y: number }>()
  private moving = false

  private constructor(private readonly x: X11) {
    x.client.ChangeWindowAttributes(x.root, { eventMask: SUBSTRUCTURE_NOTIFY | PROPERTY_CHANGE })
    x.onEvent(event => {
      if (event.name === 'PropertyNotify') this.readState(event)
      else if (event.name === 'MapNotify' && this.states.has(event.wid)) this.readFocus()
    })
  }

  /** `ended` is called when the connection is over, whoever has closed it. */
  static async connect(name: string | undefined, ended: () => void = () => undefined): Promise<Display> {
    if (!name) throw new Error('Orvanta needs a graphical desktop: no display is set.')
    try {
      const x = await X11.connect(name, atoms)
      x.client.stream.on('close', ended)
      return new Display(x)
    } catch (failure) {
      throw new Error(`Orvanta cannot reach the display ${name}.`, { cause: failure })
    }
  }

  close(): void {
    this.x.client.terminate()
  }

  /** Waits for the next window of a process and keeps it from ever being seen. */
  catchWindow(process: number, patience: AbortSignal): Promise<number> {
    const { x } = this
    return new Promise((resolve, reject) => {
      let caught = 0
      /** On a busy machine it is mapped, or taken over by the window manager, before it is known whose it is. */
      const appeared = new Map<number, 'MapNotify' | 'ReparentNotify'>()
      let timer: NodeJS.Timeout | undefined
      const stop = x.onEvent(event => {
        // The number may have been that of another window, which an ended browser has left behind.
        if (event.name === 'CreateNotify') appeared.delete(event.wid)
        if (event.name === 'CreateNotify' && !caught && event.width > SMALLEST_WINDOW && !event.overrideRedirect) {
          x.processOf(event.wid).then(
            owner => {
              if (caught || (owner !== undefined && owner !== process)) return
              caught = event.wid
              // The window manager leaves such a window alone.
              x.client.ChangeWindowAttributes(caught, { overrideRedirect: 1 })
              x.client.ConfigureWindow(caught, { x: FAR_AWAY, y: FAR_AWAY })
              // Nor does it map one that the browser asked it to map a moment before.
              timer = setTimeout(() => x.client.MapWindow(caught), APPEARING)
              finish()
            },
            () => undefined, // Gone already.
          )
        }
        if (event.name === 'MapNotify' || event.name === 'ReparentNotify') {
          appeared.set(event.wid, event.name)
          finish()
        }
      })
      const finish = () => {
        const how = appeared.get(caught)
        if (!how) return
        if (how === 'ReparentNotify') this.withdraw(caught)
        else x.client.UnmapWindow(caught)
        clearTimeout(timer)
        stop()
        resolve(caught)
      }
      patience.addEventListener('abort', () => {
        clearTimeout(timer)
        stop()
        reject(patience.reason)
      })
    })
  }

  watch(window: number, changed: (state: NativeState) => void): Stop {
    this.states.set(window, { state: { focused: false, minimized: false, maximized: false }, changed })
    this.x.client.ChangeWindowAttributes(window, { eventMask: STRUCTURE_NOTIFY | PROPERTY_CHANGE })
    return () => {
      this.states.delete(window)
      this.places.delete(window)
    }
  }

  resize(window: number, { width, height }: Size): void {
    this.x.client.ConfigureWindow(window, { width, height })
  }

  show(window: number, frame: Frame): void {
    const { x } = this
    const { client } = x
    const PLACED = 1
    const MINIMUM_SIZE = 1 << 4
    const NO_DECORATIONS = [2, 0, 0, 0, 0]
    // A late browser has mapped it far away since it was caught. The window manager hears only of one that isn't mapped.
    client.UnmapWindow(window)
    client.ChangeWindowAttributes(window, { overrideRedirect: 0 })
    const { width = 0, height = 0 } = frame.minimumSize ?? {}
    const place = this.places.get(window)
    if (place) client.ConfigureWindow(window, place)
    const hints = [
      (frame.minimumSize ? MINIMUM_SIZE : 0) | (place ? PLACED : 0),
      0,
      0,
      0,
      0,
      width,
      height,
      ...Array<number>(11).fill(0),
    ]
    client.ChangeProperty(0, window, x.atom('WM_NORMAL_HINTS'), x.atom('WM_SIZE_HINTS'), 32, hints)
    // The browser would name the window after its first address.
    client.ChangeProperty(0, window, x.atom('WM_CLASS'), x.atom('STRING'), 8, 'orvanta\0orvanta\0')
    if (!frame.titleBar)
      client.ChangeProperty(0, window, x.atom('_MOTIF_WM_HINTS'), x.atom('_MOTIF_WM_HINTS'), 32, NO_DECORATIONS)
    if (frame.owner !== undefined)
      client.ChangeProperty(0, window, x.atom('WM_TRANSIENT_FOR'), x.atom('WINDOW'), 32, [frame.owner])
    client.MapWindow(window)
    this.focus(window)
  }

  hide(window: number): void {
    // The window manager finds a new place for a window that comes back, unless it is told the old one.
    this.x.position(window).then(({ destX: x, destY: y }) => this.places.set(window, { x, y }), ignoreGone)
    this.withdraw(window)
    this.change(window, { focused: false, minimized: false })
  }

  private withdraw(window: number): void {
    const { client, root } = this.x
    client.UnmapWindow(window)
    // The window manager gives a window up only when it is told so as well.
    const UNMAP_NOTIFY = 18
    const event = Buffer.alloc(32)
    event[0] = UNMAP_NOTIFY
    event.writeUInt32LE(root, 4)
    event.writeUInt32LE(window, 8)
    client.SendEvent(root, 0, SUBSTRUCTURE_NOTIFY | SUBSTRUCTURE_REDIRECT, event)
  }

  /** Lays a plain ground over all that the window shows. */
  cover(window: number, colour: number): Stop {
    const { client, screen } = this.x
    const ground = client.AllocID()
    const { pixel_width: width, pixel_height: height } = screen
    client.CreateWindow(ground, window, 0, 0, width, height, 0, 0, 0, 0, { backgroundPixel: colour })
    client.MapWindow(ground)
    return () => client.DestroyWindow(ground)
  }

  /** At the top of the display that the pointer is on, above every window. The window manager never learns of it. */
  async showOnTop(window: number, height: number): Promise<void> {
    const { client } = this.x
    const ABOVE = 0
    const { x, y, width } = await workArea(this.x)
    client.ConfigureWindow(window, { x, y, width, height, stackMode: ABOVE })
    client.MapWindow(window)
  }

  focus(window: number): void {
    const FROM_A_PAGER = 2
    this.tellManager(window, '_NET_ACTIVE_WINDOW', [FROM_A_PAGER, 0, 0, 0, 0])
  }

  minimize(window: number): void {
    const ICONIC = 3
    this.tellManager(window, 'WM_CHANGE_STATE', [ICONIC, 0, 0, 0, 0])
  }

  maximize(window: number, maximized: boolean): void {
    const [horizontal, vertical] = [
      this.x.atom('_NET_WM_STATE_MAXIMIZED_HORZ'),
      this.x.atom('_NET_WM_STATE_MAXIMIZED_VERT'),
    ]
    this.tellManager(window, '_NET_WM_STATE', [maximized ? 1 : 0, horizontal, vertical, 1, 0])
  }

  /** Follows the pointer until its button is up. */
  async drag(window: number, edge: Edge | null, minimum: Size): Promise<void> {
    if (this.moving) return
    this.moving = true
    try {
      const [start, at, size] = await Promise.all([this.x.pointer(), this.x.position(window), this.x.size(window)])
      for (let last = ''; ; await new Promise(resolve => setTimeout(resolve, POINTER_INTERVAL))) {
        const now = await this.x.pointer()
        if ((now.keyMask & LEFT_BUTTON) === 0) return
        const place = moved(
          edge,
          { x: at.destX, y: at.destY, ...size },
          now.rootX - start.rootX,
          now.rootY - start.rootY,
          minimum,
        )
        if (last !== JSON.stringify(place)) this.x.client.ConfigureWindow(window, place)
        last = JSON.stringify(place)
      }
    } finally {
      this.moving = false
    }
  }

  private tellManager(window: number, message: (typeof atoms)[number], data: number[]): void {
    this.x.client.SendClientMessage(this.x.root, window, this.x.atom(message), 32, data)
  }

  private readState({ wid, atom }: XEvent): void {
    const { x } = this
    if (wid === x.root && atom === x.atom('_NET_ACTIVE_WINDOW')) this.readFocus()
    else if (this.states.has(wid) && atom === x.atom('_NET_WM_STATE')) {
      x.property(wid, '_NET_WM_STATE').then(states => {
        const minimized = states.includes(x.atom('_NET_WM_STATE_HIDDEN'))
        const maximized = states.includes(x.atom('_NET_WM_STATE_MAXIMIZED_VERT'))
        this.change(wid, { minimized, maximized })
      }, ignoreGone)
    }
  }

  private readFocus(): void {
    this.x.property(this.x.root, '_NET_ACTIVE_WINDOW').then(([active]) => {
      for (const window of this.states.keys()) this.change(window, { focused: window === active })
    }, ignoreGone)
  }

  private change(window: number, part: Partial<NativeState>): void {
    const known = this.states.get(window)
    if (!known) return
    known.state = { ...known.state, ...part }
    known.changed(known.state)
  }
}

/** A window that went while it was asked about has no state to tell. */
const ignoreGone = () => undefined

interface Place extends Size {
  x: number
  y: number
}

/** Where the window goes when the pointer has moved by so much. */
const moved = (edge: Edge | null, from: Place, right: number, down: number, minimum: Size): Partial<Place> => {
  if (edge === null) return { x: from.x + right, y: from.y + down }
  const place: Partial<Place> = {}
  if (/[ew]/.test(edge)) {
    place.width = Math.max(minimum.width, from.width + (edge.includes('w') ? -right : right))
    if (edge.includes('w')) place.x = from.x + from.width - place.width
  }
  if (/[ns]/.test(edge)) {
    place.height = Math.max(minimum.height, from.height + (edge.includes('n') ? -down : down))
    if (edge.includes('n')) place.y = from.y + from.height - place.height
  }
  return place
}
