/*
 * Binds computer control to the platform layer and to the helper process. `createHooks` closes
 * over both and returns one object, several of whose methods hand straight on to a platform
 * service. Permissions and the settings panes do something on macOS alone. A screenshot takes up
 * to two helper calls: one finds the program's window, the next captures it. The methods for
 * Escape share one flag, which must follow what the platform has registered.
 */
import type { Platform, Stop } from '../../../platform/index.ts'
import {
  type AllowedApp,
  COMPUTER_CONTROL_ACTION_TIMEOUT_MS,
  ComputerControlFailure,
  type ComputerControlPermissions,
  type ComputerControlPlatform,
  computerControlPlatform,
  type Picture,
} from '../../../shared/computer-control/index.ts'
import { type LiveWindow, WindowWatch } from '../../core/index.ts'
import type { HelperProcessClient } from '../helper/helper-client.ts'

/** The longest side of a screenshot, in pixels. */
const SCREENSHOT_MAX = 1_280
/**
 * Time limit for the helper's listing of windows, in milliseconds; the capture itself runs under
 * the shared action timeout.
 */
const LOOKING_MS = 30_000

export type SettingsPane = 'accessibility' | 'automation' | 'screen_recording'

const PRIVACY = 'x-apple.systempreferences:com.apple.preference.security?Privacy_'
const SYSTEM_SETTINGS: Readonly<Record<SettingsPane, string>> = {
  accessibility: `${PRIVACY}Accessibility`,
  automation: `${PRIVACY}Automation`,
  screen_recording: `${PRIVACY}ScreenCapture`,
}

export interface ScreenCapture extends Picture {
  /** What was captured, in words. */
  source: string
}

/** The system as computer control uses it. */
export interface ComputerControlHooks {
  readonly platform: ComputerControlPlatform
  readonly appVersion: string
  permissions(): ComputerControlPermissions
  requestPermission(permission: 'accessibility' | 'screen_recording'): void
  openSystemSettings(pane: SettingsPane): Promise<void>
  /** Of the whole screen without a program, else of the window that its user used last. */
  captureScreenshot(app: AllowedApp | null): Promise<ScreenCapture>
  openExternal(url: string): Promise<void>
  /** Answers why not; an empty text when it was opened. */
  openPath(path: string): Promise<string>
  showItemInFolder(path: string): Promise<void>
  idleSeconds(): Promise<number>
  registerEscape(handler: () => void): Promise<void>
  unregisterEscape(): void
  isMainWindowFocused(): boolean
  /** Tells when the person goes to another program, and when the page is loaded anew. */
  onMainWindowLeft(left: () => void): Stop
  /** Has other programs describe what they show, or ends that. */
  setAccessibility(wanted: boolean): Promise<void>
}

export type HookPlatform = Pick<
  Platform,
  'facts' | 'dialogs' | 'opener' | 'power' | 'shortcuts' | 'accessibility' | 'privacy' | 'windows'
>

/**
 * Outside macOS it returns before `privacy` is asked anything. `isTrusted(false)` only looks,
 * whereas `requestPermission` passes true to ask the person. Automation isn't looked up, so on
 * macOS it stays `not-determined`.
 */
const permissionsOf = (os: ComputerControlPlatform, privacy: Platform['privacy']): ComputerControlPermissions => {
  if (os !== 'darwin') return { accessibility: 'not-needed', automation: 'not-needed', screen_recording: 'not-needed' }
  const screen = privacy.screenAccess()
  return {
    accessibility: privacy.isTrusted(false) ? 'granted' : 'denied',
    automation: 'not-determined',
    screen_recording:
      screen === 'granted' || screen === 'denied' || screen === 'not-determined'
        ? screen
        : screen === 'restricted'
          ? 'denied'
          : 'unknown',
  }
}

export const createHooks = (
  platform: HookPlatform,
  helper: Pick<HelperProcessClient, 'run'>,
  getWindow: LiveWindow,
): ComputerControlHooks => {
  const { facts, opener, power, shortcuts, accessibility, privacy } = platform
  const system = computerControlPlatform(facts.os)
  let holdsEscape = false

  /** By its number, since two windows may bear the same title. */
  const windowOf = async (app: AllowedApp) => {
    const answer = await helper.run({ op: 'windows', app }, LOOKING_MS)
    // Minimized windows are dropped first; of the rest the focused one wins, else the first in the
    // helper's order. With A minimized and B and C unfocused, B is taken. With none left the
    // result is undefined.
    const windows = answer.op === 'windows' ? answer.windows.filter(({ minimized }) => !minimized) : []
    return windows.find(({ focused }) => focused) ?? windows[0]
  }

  // Releases Escape only while the flag is up, so a second call in a row, or one before any
  // registration, doesn't touch the shortcut.
  const unregisterEscape = () => {
    if (holdsEscape) shortcuts.unregister('Escape')
    holdsEscape = false
  }

  return {
    platform: system,
    appVersion: facts.version,
    permissions: () => permissionsOf(system, privacy),
    requestPermission(permission) {
      if (system !== 'darwin') return
      if (permission === 'accessibility') privacy.isTrusted(true)
      else privacy.askForScreen().catch(() => undefined) // The next look at the permissions tells.
    },
    async openSystemSettings(pane) {
      if (system === 'darwin') await privacy.openSettings(SYSTEM_SETTINGS[pane])
    },
    async captureScreenshot(app) {
      const nothing = app ? `No window of ${app.name} could be captured.` : 'No screen could be captured.'
      try {
        const window = app && (await windowOf(app))
        // Without this stop, a program that has no usable window would get `windowId: null` below,
        // which asks for the whole screen and would show far more than that program.
        if (app && !window) throw new Error(nothing)
        const operation = { op: 'capture', windowId: window?.id ?? null, longestSide: SCREENSHOT_MAX } as const
        const answer = await helper.run(operation, COMPUTER_CONTROL_ACTION_TIMEOUT_MS)
        if (answer.op !== 'capture') throw new Error(nothing)
        const { png, width, height } = answer
        const source = app ? `${app.name}${window?.title ? ` — ${window.title}` : ''}` : 'the screen'
        return { png: Buffer.from(png, 'base64'), width, height, source }
      } catch (failure) {
        // A `ComputerControlFailure` with a code other than `helper_failed` passes unchanged.
        // Anything else, the errors thrown above included, ends as the plain sentence with the
        // original as its `cause`.
        const isToldAsItIs = failure instanceof ComputerControlFailure && failure.code !== 'helper_failed'
        throw isToldAsItIs ? failure : new Error(nothing, { cause: failure })
      }
    },
    openExternal: url => opener.url(url),
    openPath: path => opener.path(path),
    showItemInFolder: path => opener.reveal(path),
    idleSeconds: () => power.idleSeconds(),
    async registerEscape(handler) {
      unregisterEscape()
      // Raised before the wait, so that an `unregisterEscape` during it still reaches the
      // platform. Afterwards the flag takes the platform's answer, so a refused registration isn't
      // released later.
      holdsEscape = true
      holdsEscape = await shortcuts.register('Escape', handler)
    },
    unregisterEscape,
    // Without a window the left side is undefined, and the strict comparison makes that false.
    isMainWindowFocused: () => getWindow()?.state.focused === true,
    onMainWindowLeft(left) {
      const watch = new WindowWatch('focus', { left })
      // Each caller gets a watch of its own, given the window as it is at this call; the returned
      // function stops that watch alone.
      watch.watch(getWindow())
      return () => watch.stop()
    },
    setAccessibility: wanted => accessibility.use(wanted),
  }
}
