import { type AllowedApp, DriverError, type RunningApp } from '../../../shared/computer-control/index.ts'
import type { Desktop } from '../../index.ts'
import { createBuses } from '../system/bus.ts'
import type { Environment } from '../system/programs.ts'
import { Accessibility } from './accessibility.ts'
import { captureScreen, captureWindow } from './capture.ts'
import { type OpenWindow, OpenWindows } from './open-windows.ts'
import { encodePicture } from './picture.ts'

const NO_DISPLAY = 'Vyn cannot see the screen: no display can be reached.'
const WAYLAND = 'Vyn cannot see the screen in a Wayland session. Sign in to an X11 session for it.'
const NO_ACCESSIBILITY = 'Vyn cannot read other apps: the package "at-spi2-core" is missing.'

const shown = ({ id, title, bounds, focused, minimized }: OpenWindow) => ({ id, title, bounds, focused, minimized })

/** Other programs as the display server and the accessibility bus know them. */
export const createLinuxDesktop = (environment: Environment): Desktop => {
  const { session } = createBuses(environment)
  const accessibility = new Accessibility(session)
  let connecting: Promise<OpenWindows> | null = null

  /** There a connection shows a few programs and hides the rest, which would pass for the whole. */
  const assertWhole = () => {
    if (environment.XDG_SESSION_TYPE === 'wayland') throw new DriverError('unsupported_platform', WAYLAND)
  }
  const connect = (): Promise<OpenWindows> => {
    assertWhole()
    connecting ??= OpenWindows.connect(environment).catch(() => {
      connecting = null
      throw new DriverError('unreachable', NO_DISPLAY)
    })
    return connecting
  }

  const windowsOf = async (app: AllowedApp, signal: AbortSignal): Promise<{ own: OpenWindow[]; all: OpenWindow[] }> => {
    const windows = await connect()
    const all = await windows.all()
    signal.throwIfAborted()
    return { own: windows.of(all, app), all }
  }

  return {
    async probe() {
      try {
        await connect()
      } catch (failure) {
        return failure instanceof DriverError ? failure.message : NO_DISPLAY
      }
      return accessibility.connect().then(
        () => null,
        () => NO_ACCESSIBILITY,
      )
    },

    async apps(signal) {
      const all = await (await connect()).all()
      signal.throwIfAborted()
      const apps = new Map<string, RunningApp>()
      for (const { app, focused } of all) {
        const frontmost = focused || apps.get(app.id ?? '')?.frontmost === true
        apps.set(app.id ?? '', { ...app, frontmost })
      }
      return [...apps.values()]
    },

    windows: async (app, signal) => (await windowsOf(app, signal)).own.map(shown),

    async read(app, windowId, limits, signal) {
      const { own, all } = await windowsOf(app, signal)
      const window =
        windowId === null ? (own.find(({ focused }) => focused) ?? own.at(-1)) : own.find(({ id }) => id === windowId)
      if (!window) throw new DriverError('unreachable', `${app.name} has no such window open.`)
      return { window: shown(window), ...(await accessibility.read(window, all, limits, signal)) }
    },

    async capture(windowId, longestSide, signal) {
      const { x } = await connect()
      const raw =
        windowId === null
          ? await captureScreen(x)
          : await captureWindow(environment.DISPLAY ?? '', Number(windowId), signal)
      signal.throwIfAborted()
      return encodePicture(raw, longestSide)
    },

    close() {
      accessibility.close()
      session.close()
      connecting?.then(
        ({ x }) => x.client.terminate(),
        () => undefined, // It never opened.
      )
    },
  }
}
