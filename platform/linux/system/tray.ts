/*
 * Shows an icon with a menu in a Linux panel over D-Bus. A state given to set waits in a queue and
 * then passes through apply, which reads the picture and either opens a connection and exports an
 * icon object and a menu object, or updates the two already there. Both objects answer the panel
 * from variables they share in createItem, so an update swaps those first and then sends signals
 * that make the panel read again. Clicks travel the other way: the panel names an entry by number,
 * and that number finds the function to run.
 */
import type { Variant } from '@jellybrick/dbus-next'
import { errorText } from '../../../shared/failures.ts'
import type { MenuItem, Tray, TrayState } from '../../index.ts'
import type { Report } from '../../quit-order.ts'
import { Bus, type BusObject } from './bus.ts'
import { type Pixmap, readTrayIcon } from './tray-icon.ts'

type Library = typeof import('@jellybrick/dbus-next')

const WATCHER: BusObject = {
  name: 'org.kde.StatusNotifierWatcher',
  path: '/StatusNotifierWatcher',
  interface: 'org.kde.StatusNotifierWatcher',
}
const ITEM_PATH = '/StatusNotifierItem'
/**
 * The icon's Menu property hands this path to the panel, so the menu has to be exported at the
 * same one.
 */
const MENU_PATH = '/StatusNotifierItem/Menu'

/**
 * The children are numbers of other entries, which are their positions in the array that
 * numberEntries returns.
 */
interface Entry {
  properties: Record<string, Variant>
  children: number[]
  click?: () => void
}

type Layout = [id: number, properties: Record<string, Variant>, children: Variant[]]

/** The menu as the panel reads it: numbered entries, 0 being the menu itself. Standard items have no place here. */
const numberEntries = (menu: MenuItem[], { Variant }: Library): Entry[] => {
  const entries: Entry[] = []
  const add = (properties: Record<string, Variant>, items: MenuItem[], click?: () => void): number => {
    const entry: Entry = { properties, children: [], click }
    // The new length less one is the entry's position. It goes in before its children, which gives
    // the menu itself 0: with Open, a separator and More holding Quit, the menu's children are 1,
    // 2 and 3, and Quit becomes 4, the child of 3.
    const id = entries.push(entry) - 1
    for (const item of items) {
      if ('type' in item) entry.children.push(add({ type: new Variant('s', 'separator') }, []))
      else if ('label' in item) {
        // An underscore would mark a key.
        const label = { label: new Variant('s', item.label.replaceAll('_', '__')) }
        if ('submenu' in item) {
          entry.children.push(add({ ...label, 'children-display': new Variant('s', 'submenu') }, item.submenu))
        } else {
          // An entry that does not say counts as enabled. A disabled one is stored without its
          // function, so a click that a panel sends for it all the same does nothing.
          const enabled = item.enabled ?? true
          entry.children.push(
            add({ ...label, enabled: new Variant('b', enabled) }, [], enabled ? item.click : undefined),
          )
        }
      }
    }
    return id
  }
  add({ 'children-display': new Variant('s', 'submenu') }, menu)
  return entries
}

/** Both objects that a panel wants to see: the icon and its menu. */
const createItem = (library: Library, first: TrayState, icon: Pixmap | null, report: Report) => {
  const { Interface } = library.interface
  // Both objects read these four variables when a request comes in, so replacing them is enough to
  // change what the panel gets.
  let state = first
  let pixmap = icon
  let entries = numberEntries(first.menu, library)
  let revision = 1

  const act = (work: (() => void) | undefined) => {
    try {
      work?.()
    } catch (failure) {
      report('error', 'A command of the tray icon failed', { error: errorText(failure) })
    }
  }
  // Depth counts the levels below the entry: 0 gives the entry alone, 1 adds its children, and -1
  // moves away from 0 on the way down and so gives the whole tree. An unknown number yields an
  // entry with neither properties nor children.
  const layout = (id: number, depth: number): Layout => {
    const { properties, children } = entries[id] ?? { properties: {}, children: [] }
    const below = depth === 0 ? [] : children.map(child => new library.Variant('(ia{sv}av)', layout(child, depth - 1)))
    return [id, properties, below]
  }
  const click = (id: number, event: string) => {
    if (event === 'clicked') act(entries[id]?.click)
  }

  class Item extends Interface {
    Category = 'ApplicationStatus'
    Id = 'orvanta'
    Title = 'Orvanta'
    Status = 'Active'
    WindowId = 0
    IconName = ''
    ItemIsMenu = false
    Menu = MENU_PATH
    get IconPixmap() {
      return pixmap ? [pixmap] : []
    }
    get ToolTip() {
      return ['', [], state.tooltip, '']
    }
    Activate() {
      act(state.click)
    }
    SecondaryActivate() {
      act(state.click)
    }
    ContextMenu() {}
    Scroll() {}
    /**
     * Being listed among the signals below, this sends one when called; the body is empty because
     * the signal carries no values.
     */
    NewIcon() {}
    NewToolTip() {}
  }
  const readable = (signature: string) => ({ signature, access: 'read' as const })
  const method = (inSignature: string, outSignature = '') => ({ inSignature, outSignature })
  Item.configureMembers({
    properties: {
      Category: readable('s'),
      Id: readable('s'),
      Title: readable('s'),
      Status: readable('s'),
      WindowId: readable('i'),
      IconName: readable('s'),
      IconPixmap: readable('a(iiay)'),
      ToolTip: readable('(sa(iiay)ss)'),
      ItemIsMenu: readable('b'),
      Menu: readable('o'),
    },
    methods: {
      Activate: method('ii'),
      SecondaryActivate: method('ii'),
      ContextMenu: method('ii'),
      Scroll: method('is'),
    },
    signals: { NewIcon: {}, NewToolTip: {} },
  })

  class Menu extends Interface {
    Version = 3
    TextDirection = 'ltr'
    Status = 'normal'
    IconThemePath = []
    /**
     * The signature has a third argument, the names of the wanted properties. It is left aside,
     * and the entries come with all they have.
     */
    GetLayout(parent: number, depth: number) {
      return [revision, layout(parent, depth)]
    }
    /**
     * An empty list asks for every entry. Numbers that do not exist are dropped: of 1 and 99 in a
     * menu of four entries, only 1 is answered.
     */
    GetGroupProperties(ids: number[]) {
      const wanted = ids.length > 0 ? ids : entries.map((_, id) => id)
      return wanted.flatMap(id => (entries[id] ? [[id, entries[id].properties]] : []))
    }
    GetProperty(id: number, name: string) {
      return entries[id]?.properties[name] ?? new library.Variant('s', '')
    }
    Event(id: number, event: string) {
      click(id, event)
    }
    /**
     * A command that throws does not keep the later events from running, as act catches it.
     */
    EventGroup(events: [number, string][]) {
      for (const [id, event] of events) click(id, event)
      return []
    }
    /**
     * No reading again is needed before opening, since update has already announced each change.
     */
    AboutToShow() {
      return false
    }
    AboutToShowGroup() {
      return [[], []]
    }
    /**
     * The returned values travel with the signal: the new revision, and 0 for the whole menu as
     * the part that changed.
     */
    LayoutUpdated() {
      return [revision, 0]
    }
  }
  Menu.configureMembers({
    properties: {
      Version: readable('u'),
      TextDirection: readable('s'),
      Status: readable('s'),
      IconThemePath: readable('as'),
    },
    methods: {
      GetLayout: method('iias', 'u(ia{sv}av)'),
      GetGroupProperties: method('aias', 'a(ia{sv})'),
      GetProperty: method('is', 'v'),
      Event: method('isvu'),
      EventGroup: method('a(isvu)', 'ai'),
      AboutToShow: method('i', 'b'),
      AboutToShowGroup: method('ai', 'aiai'),
    },
    signals: { LayoutUpdated: { signature: 'ui' } },
  })

  // The library's constructor leaves empty members of its own, which would hide the configured ones.
  const create = <T extends InstanceType<typeof Interface>>(item: T): T => {
    delete item.$properties
    delete item.$methods
    delete item.$signals
    return item
  }
  const item = create(new Item('org.kde.StatusNotifierItem'))
  const menu = create(new Menu('com.canonical.dbusmenu'))
  return {
    item,
    menu,
    update(next: TrayState, nextIcon: Pixmap | null) {
      // The variables change before the signals go out, because a panel may answer a signal by
      // reading at once. LayoutUpdated also sends the revision, which must have grown by then.
      state = next
      pixmap = nextIcon
      entries = numberEntries(next.menu, library)
      revision++
      item.NewIcon()
      item.NewToolTip()
      menu.LayoutUpdated()
    },
  }
}

interface Shown {
  bus: Bus
  update(state: TrayState, icon: Pixmap | null): void
}

/** An icon in the panel. It has a connection of its own: closing that is what removes the icon everywhere. */
export class PanelTray implements Tray {
  private shown: Shown | null = null
  private queue: Promise<unknown> = Promise.resolve()
  /**
   * The last picture read, with null for one that failed, so a bad file is reported once and not
   * read again until the path changes.
   */
  private icon: { path: string; pixmap: Pixmap | null } | null = null

  constructor(
    private readonly address: string | undefined,
    private readonly report: Report,
  ) {}

  /**
   * Each state waits for the one before it. Otherwise two quick calls could both find nothing
   * shown and open two connections.
   */
  set(state: TrayState | null): Promise<boolean> {
    const next = this.queue.then(() => this.apply(state))
    this.queue = next
    return next
  }

  close(): void {
    this.shown?.bus.close()
    this.shown = null
  }

  private async apply(state: TrayState | null): Promise<boolean> {
    if (!state) {
      this.close()
      return true
    }
    const pixmap = await this.readIcon(state.icon)
    if (this.shown) {
      this.shown.update(state, pixmap)
      return true
    }
    const bus = new Bus(this.address)
    try {
      // The field is set only when show has come to its end, so after a failure the next state
      // starts afresh with a new connection.
      this.shown = await this.show(bus, state, pixmap)
      return true
    } catch {
      bus.close()
      return false // No bus, or no panel that takes icons.
    }
  }

  private async show(bus: Bus, state: TrayState, pixmap: Pixmap | null): Promise<Shown> {
    const connection = await bus.connect()
    const { item, menu, update } = createItem(connection.library, state, pixmap, this.report)
    // Both objects are in place before the name is taken and registered, since the panel may read
    // them as soon as it hears of the name.
    connection.bus.export(ITEM_PATH, item)
    connection.bus.export(MENU_PATH, menu)
    const name = `org.kde.StatusNotifierItem-${process.pid}-1`
    await connection.bus.requestName(name)
    const register = () => bus.call(WATCHER, 'RegisterStatusNotifierItem', 's', [name])
    // This first registration is awaited: if it fails, show fails and the caller of set gets
    // false.
    await register()
    // A panel that starts again has forgotten its icons.
    await bus.onOwner(WATCHER.name, present => {
      if (present) register().catch(() => undefined) // It has gone again; its next start will tell.
    })
    return { bus, update }
  }

  private async readIcon(path: string): Promise<Pixmap | null> {
    if (this.icon?.path === path) return this.icon.pixmap
    const pixmap = await readTrayIcon(path).catch(failure => {
      this.report('warn', 'The tray icon could not be read', { error: errorText(failure) })
      return null
    })
    this.icon = { path, pixmap }
    return pixmap
  }
}
