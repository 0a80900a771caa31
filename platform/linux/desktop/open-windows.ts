import {
  type AllowedApp,
  allowsApp,
  type DesktopWindow,
  type RunningApp,
} from '../../../shared/computer-control/index.ts'
import type { Environment } from '../system/programs.ts'
import { X11 } from '../x11.ts'
import { programOf, readInstalledPrograms } from './installed-programs.ts'

const atoms = [
  'WM_CLASS',
  'WM_NAME',
  '_NET_ACTIVE_WINDOW',
  '_NET_CLIENT_LIST',
  '_NET_WM_CM_S0',
  '_NET_WM_NAME',
  '_NET_WM_STATE',
  '_NET_WM_STATE_HIDDEN',
  '_NET_WM_WINDOW_TYPE',
  '_NET_WM_WINDOW_TYPE_DESKTOP',
  '_NET_WM_WINDOW_TYPE_DOCK',
]

const MOST_WINDOWS = 1_000
/** All our windows have it. What the assistant could read there would be its own words, and the person's answers. */
const OWN_CLASS = 'orvanta'

export interface OpenWindow extends DesktopWindow {
  /** The window as the display server names it. */
  native: number
  process: number | undefined
  app: Omit<RunningApp, 'frontmost'>
}

/** The windows on one display, and the programs that they belong to. */
export class OpenWindows {
  private constructor(
    readonly x: X11,
    private readonly environment: Environment,
  ) {}

  static async connect(environment: Environment): Promise<OpenWindows> {
    return new OpenWindows(await X11.connect(environment.DISPLAY ?? '', atoms), environment)
  }

  /** As the window manager lists them, the oldest first. */
  async all(): Promise<OpenWindow[]> {
    const { x } = this
    const programs = readInstalledPrograms(this.environment)
    const [[active], windows] = await Promise.all([
      x.property(x.root, '_NET_ACTIVE_WINDOW'),
      x.property(x.root, '_NET_CLIENT_LIST', MOST_WINDOWS),
    ])
    const found = await Promise.all(
      windows.map(async native => {
        try {
          const classes = await x.texts(native, 'WM_CLASS')
          if (classes.some(name => name.toLowerCase() === OWN_CLASS) || (await this.isFurniture(native))) return null
          const { name, id } = programOf(programs, classes)
          const window = await this.describe(native, active === native)
          return { ...window, native, process: await x.processOf(native), app: { name, id } }
        } catch {
          return null // It was closed meanwhile.
        }
      }),
    )
    return found.filter(window => window !== null)
  }

  of(windows: readonly OpenWindow[], app: AllowedApp): OpenWindow[] {
    return windows.filter(window => allowsApp(app, window.app))
  }

  private async describe(native: number, focused: boolean): Promise<DesktopWindow> {
    const { x } = this
    const [names, oldNames, states, place, size] = await Promise.all([
      x.texts(native, '_NET_WM_NAME'),
      x.texts(native, 'WM_NAME'),
      x.property(native, '_NET_WM_STATE'),
      x.position(native),
      x.size(native),
    ])
    return {
      id: `0x${native.toString(16)}`,
      title: names[0] || oldNames[0] || '',
      bounds: { x: place.destX, y: place.destY, width: size.width, height: size.height },
      focused,
      minimized: states.includes(x.atom('_NET_WM_STATE_HIDDEN')),
    }
  }

  /** Panels and the desktop itself. */
  private async isFurniture(native: number): Promise<boolean> {
    const kinds = await this.x.property(native, '_NET_WM_WINDOW_TYPE')
    return ['DESKTOP', 'DOCK'].some(kind => kinds.includes(this.x.atom(`_NET_WM_WINDOW_TYPE_${kind}`)))
  }
}
