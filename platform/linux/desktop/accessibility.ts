import { setTimeout as pause } from 'node:timers/promises'
import { DriverError, type FoundElement, type ReadLimits } from '../../../shared/computer-control/index.ts'
import { beginning } from '../../../shared/plain-checks.ts'
import { Bus, type BusObject } from '../system/bus.ts'
import type { OpenWindow } from './open-windows.ts'

// Programs describe what they show on a message bus of its own. Two questions there cost the user's work: the children
// of a spreadsheet, which has billions, and all properties at once, which ends some programs.

const AT_SPI = 'org.a11y.atspi'
const REGISTRY: BusObject = {
  name: `${AT_SPI}.Registry`,
  path: `/${AT_SPI.replaceAll('.', '/')}/accessible/root`,
  interface: `${AT_SPI}.Accessible`,
}
const DAEMON: BusObject = {
  name: 'org.freedesktop.DBus',
  path: '/org/freedesktop/DBus',
  interface: 'org.freedesktop.DBus',
}

/** A hung program never answers. */
const ANSWERING = 1_000
const UNDER_WAY = 32
const MOST_CHILDREN = 300
const MOST_VISITED = 5_000
const MOST_CELLS = 2_000
/** A program that leaves so many questions open has hung. */
const MOST_FAILED = 20
const LONGEST_TEXT = 2_000
const LONGEST_NAME = 500
/** Nameless containers lie in each other as well. */
const DEEPEST = 100

const ENABLED = 8
const FOCUSED = 12
const SENSITIVE = 24
const SHOWING = 25
const VISIBLE = 30
const MANAGES_DESCENDANTS = 31

/** A browser's page comes within a second. */
const PAGE_TRIES = 5
const PAGE_PAUSE = 250

const PASSWORD = 'password text'

/** They only hold others; without a name or a text nobody needs them. */
const CONTAINERS = new Set(
  `block quote,filler,form,grouping,internal frame,landmark,layered pane,panel,paragraph,redundant object,root pane,
  scroll pane,section,split pane,static,tool bar,unknown,viewport`
    .split(',')
    .map(role => role.trim()),
)

type Reference = [name: string, path: string]

interface Node extends FoundElement {
  children: Node[]
}

/** At most so many at once: a program answers many questions together much faster than one by one. */
class Gate {
  private free = UNDER_WAY
  private readonly waiting: (() => void)[] = []

  async run<T>(work: () => Promise<T>): Promise<T> {
    if (this.free > 0) this.free--
    else await new Promise<void>(resolve => this.waiting.push(resolve))
    try {
      return await work()
    } finally {
      const next = this.waiting.shift()
      if (next) next()
      else this.free++
    }
  }
}

/** One reading of one window. */
class Reading {
  private readonly gate = new Gate()
  private visited = 0
  private kept = 0
  private failed = 0
  truncated = false

  constructor(
    private readonly bus: Bus,
    private readonly shownBit: number,
    private readonly limits: ReadLimits,
    private readonly signal: AbortSignal,
  ) {}

  async visit([name, path]: Reference, depth = 0, isCell = false): Promise<Node[]> {
    this.signal.throwIfAborted()
    const isEnough = this.visited >= MOST_VISITED || this.kept >= this.limits.maxElements || depth > DEEPEST
    if (isEnough || this.failed > MOST_FAILED) {
      this.truncated = true
      return []
    }
    this.visited++
    const node = { name, path, interface: `${AT_SPI}.Accessible` }
    const [states] = (await this.ask(node, 'GetState')) as [[number, number]]
    const has = (bit: number) => ((states[bit >> 5] ?? 0) & (1 << (bit & 31))) !== 0
    if (depth > 0 && !has(this.shownBit)) return []

    const [[role], [interfaces], label, count] = (await Promise.all([
      this.ask(node, 'GetRoleName'),
      this.ask(node, 'GetInterfaces'),
      this.property(node, 'Name'),
      this.property(node, 'ChildCount'),
    ])) as [[string], [string[]], string, number]
    const secure = role === PASSWORD
    const value = secure || !interfaces.includes(`${AT_SPI}.Text`) ? null : await this.text(node)
    const title = beginning(String(label ?? ''), LONGEST_NAME)
    // Of a large table the empty cells would take the place of all others.
    const isNeeded = depth > 0 && (value !== null || (!isCell && (title !== '' || !CONTAINERS.has(role))))
    if (isNeeded) this.kept++

    const isLarge = has(MANAGES_DESCENDANTS) || count > MOST_CHILDREN
    const children = isLarge ? await this.partInView(node, interfaces) : await this.childrenOf(node)
    const below = await Promise.all(children.map(child => this.visitOrSkip(child, depth + 1, isLarge)))
    if (!isNeeded) return below.flat()
    const element: Node = {
      role,
      name: title || null,
      value,
      secure,
      depth: 0,
      enabled: has(ENABLED) || has(SENSITIVE),
      focused: has(FOCUSED),
      // Nothing is done to it here, so nobody has to find it again.
      locator: null,
      children: below.flat(),
    }
    return [element]
  }

  /** One element that is gone, or that doesn't answer, takes no others with it. */
  private async visitOrSkip(reference: Reference, depth: number, isCell: boolean): Promise<Node[]> {
    try {
      return await this.visit(reference, depth, isCell)
    } catch (failure) {
      this.signal.throwIfAborted()
      if (!(failure instanceof Error)) throw failure
      this.failed++
      this.truncated = true
      return []
    }
  }

  private ask(node: BusObject, member: string, signature = '', body: unknown[] = []): Promise<unknown[]> {
    return this.gate.run(async () => {
      this.signal.throwIfAborted()
      return this.bus.call(node, member, signature, body, ANSWERING)
    })
  }

  private property(node: BusObject, name: string): Promise<unknown> {
    return this.gate.run(async () => {
      this.signal.throwIfAborted()
      return this.bus.property(node, name, ANSWERING)
    })
  }

  private async childrenOf(node: BusObject): Promise<Reference[]> {
    const [children] = (await this.ask(node, 'GetChildren')) as [Reference[]]
    return children
  }

  private async text(node: BusObject): Promise<string | null> {
    const text = { ...node, interface: `${AT_SPI}.Text` }
    const count = Number(await this.property(text, 'CharacterCount'))
    if (!(count > 0)) return null
    const [found] = await this.ask(text, 'GetText', 'ii', [0, Math.min(count, LONGEST_TEXT)])
    // This sign stands for an element that is told by itself.
    return String(found).replaceAll('\ufffc', '').trim() || null
  }

  /** Of what is too large to be asked for its children: the table cells that the person sees. */
  private async partInView(node: BusObject, interfaces: readonly string[]): Promise<Reference[]> {
    const cells = interfaces.includes(`${AT_SPI}.Table`) ? await this.cellsInView(node) : []
    if (cells.length === 0) this.truncated = true
    return cells
  }

  /** From the cell in one corner to the one in the other. */
  private async cellsInView(node: BusObject): Promise<Reference[]> {
    const component = { ...node, interface: `${AT_SPI}.Component` }
    const table = { ...node, interface: `${AT_SPI}.Table` }
    const ON_SCREEN = 0
    const INSET = 5
    const placeOf = async (x: number, y: number): Promise<[row: number, column: number]> => {
      const [cell] = (await this.ask(component, 'GetAccessibleAtPoint', 'iiu', [x, y, ON_SCREEN])) as [Reference]
      const [index] = await this.ask({ ...node, name: cell[0], path: cell[1] }, 'GetIndexInParent')
      const [[row], [column]] = await Promise.all([
        this.ask(table, 'GetRowAtIndex', 'i', [index]),
        this.ask(table, 'GetColumnAtIndex', 'i', [index]),
      ])
      return [Number(row), Number(column)]
    }
    const [extents] = await this.ask(component, 'GetExtents', 'u', [ON_SCREEN])
    const [x, y, width, height] = extents as [number, number, number, number]
    const [[top, left], [bottom, right]] = await Promise.all([
      placeOf(x + INSET, y + INSET),
      placeOf(x + width - INSET, y + height - INSET),
    ])
    const [rows, columns] = [bottom - top + 1, right - left + 1]
    // So far down in a sheet that its own count of cells has run over.
    if (top < 0 || left < 0 || rows < 1 || columns < 1) return []
    const count = Math.min(rows * columns, MOST_CELLS)
    const cells = Array.from({ length: count }, (_, at) => [top + Math.floor(at / columns), left + (at % columns)])
    const found = await Promise.all(cells.map(place => this.ask(table, 'GetAccessibleAt', 'ii', place)))
    return found.map(([cell]) => cell as Reference)
  }
}

/** Browsers tell a text twice: as that of its paragraph, and as a piece in it. */
const repeats = ({ role, name, value, children }: Node, { name: title, value: text }: Node): boolean =>
  role === 'static' && children.length === 0 && [title, text].some(told => told?.trim() === (value ?? name)?.trim())

/** In the order of the window, each with its depth among those that are there. */
const flatten = (nodes: readonly Node[], depth = 0): FoundElement[] =>
  nodes.flatMap(({ children, ...element }) => [
    { ...element, depth },
    ...flatten(
      children.filter(child => !repeats(child, { ...element, children })),
      depth + 1,
    ),
  ])

const unreachable = (app: string) =>
  new DriverError(
    'unreachable',
    `${app} does not tell what it shows. Start it anew; if that does not help, it cannot be read.`,
  )

/** What is shown in the windows of other programs, as they tell it to those who can't see it. */
export class Accessibility {
  private connecting: Promise<Bus> | null = null

  constructor(private readonly session: Bus) {}

  /** Rejects where the desktop has no such bus. */
  connect(): Promise<Bus> {
    this.connecting ??= this.open().catch(failure => {
      this.connecting = null
      throw failure
    })
    return this.connecting
  }

  async read(
    window: OpenWindow,
    others: readonly OpenWindow[],
    limits: ReadLimits,
    signal: AbortSignal,
  ): Promise<{ elements: FoundElement[]; truncated: boolean }> {
    const bus = await this.connect()
    // A program that hangs or ends meanwhile fails in the words of the bus, which say nothing to the person.
    const found = await this.readFrame(bus, window, others, limits, signal).catch(() => null)
    signal.throwIfAborted()
    if (!found) throw unreachable(window.app.name)
    return found
  }

  private async readFrame(
    bus: Bus,
    window: OpenWindow,
    others: readonly OpenWindow[],
    limits: ReadLimits,
    signal: AbortSignal,
  ): Promise<{ elements: FoundElement[]; truncated: boolean } | null> {
    const frame = await this.frameOf(bus, window, others, signal)
    if (!frame) return null
    for (let tries = 0; ; tries++) {
      const reading = new Reading(bus, frame.shownBit, limits, signal)
      const nodes = await reading.visit(frame.reference)
      const elements = flatten(nodes)
      // A browser begins to describe its page when it is first asked, and needs a moment for it.
      if (frame.isBrowser && tries < PAGE_TRIES && !elements.some(({ role }) => role === 'document web')) {
        await pause(PAGE_PAUSE, undefined, { signal })
        continue
      }
      const all = elements.filter(({ depth }) => depth <= limits.maxDepth).slice(0, limits.maxElements)
      return { elements: all, truncated: reading.truncated || all.length < elements.length }
    }
  }

  close(): void {
    this.connecting?.then(
      bus => bus.close(),
      () => undefined, // It never opened.
    )
  }

  private async open(): Promise<Bus> {
    const to = { name: 'org.a11y.Bus', path: '/org/a11y/bus', interface: 'org.a11y.Bus' }
    const [address] = await this.session.call(to, 'GetAddress')
    const bus = new Bus(String(address))
    await bus.connect()
    return bus
  }

  /** The window among those that its process tells of. Two of the same title may belong to two programs. */
  private async frameOf(bus: Bus, window: OpenWindow, others: readonly OpenWindow[], signal: AbortSignal) {
    const [programs] = (await bus.call(REGISTRY, 'GetChildren', '', [], ANSWERING)) as [Reference[]]
    for (const [name, path] of programs) {
      signal.throwIfAborted()
      const program = { name, path, interface: `${AT_SPI}.Accessible` }
      const [process] = await bus
        .call(DAEMON, 'GetConnectionUnixProcessID', 's', [name], ANSWERING)
        .catch(() => [undefined]) // It has ended.
      if (process !== window.process) continue
      const siblings = others.filter(other => other.process === process && other.native !== window.native)
      const isAmbiguous = siblings.some(({ title, app }) => title === window.title && app.id !== window.app.id)
      if (isAmbiguous) return null
      const [frames] = (await bus.call(program, 'GetChildren', '', [], ANSWERING)) as [Reference[]]
      const titles = await Promise.all(
        frames.map(([owner, at]) =>
          bus.property({ name: owner, path: at, interface: program.interface }, 'Name', ANSWERING),
        ),
      )
      const at = frames.length === 1 && siblings.length === 0 ? 0 : titles.indexOf(window.title)
      const reference = frames[at]
      if (!reference) return null
      const application = { ...program, interface: `${AT_SPI}.Application` }
      const toolkit = String(await bus.property(application, 'ToolkitName', ANSWERING))
      const version = String(await bus.property(application, 'Version', ANSWERING).catch(() => ''))
      const isBrowser = toolkit === 'Chromium'
      // It gives its page only to those who have asked for this.
      if (isBrowser) {
        const frame = { name: reference[0], path: reference[1], interface: program.interface }
        await bus.call(frame, 'GetAttributes', '', [], ANSWERING)
      }
      // This toolkit says of the window alone that it is showing.
      return { reference, isBrowser, shownBit: toolkit === 'GTK' && version.startsWith('4') ? VISIBLE : SHOWING }
    }
    return null
  }
}
