// Windows and macOS: one of the system's own programs runs a script that reaches the others. It is told what to do as
// JSON, and answers with JSON.

import { join } from 'node:path'
import { isRecord, parseJson, z } from '../../../shared/checks.ts'
import {
  type AllowedApp,
  allowsApp,
  type DesktopWindow,
  DriverError,
  type FoundElement,
  type RunningApp,
} from '../../../shared/computer-control/index.ts'
import type { ComputerControlDriver, DriverTools } from '../driver.ts'
import { WINDOWS_SYSTEM } from '../programs.ts'
import { readKey } from './keys.ts'

/**
 * What differs between the two systems. `args` turns the script's full path into the program's
 * arguments.
 */
interface System {
  platform: 'darwin' | 'win32'
  program: string
  args(script: string): string[]
  script: string
}

/**
 * Milliseconds for one run of the program. A click takes two runs, one to list the windows and one
 * to act, so it may last up to 60 seconds.
 */
const TIMEOUT = 30_000

/**
 * A missing text and null both become null, while a value of another type fails the shape around
 * it.
 */
const text = z
  .string()
  .nullish()
  .transform(value => value ?? null)

const appShape = z.object({ name: z.string().min(1), id: text })
const runningShape = appShape.extend({ frontmost: z.boolean().catch(false) })

/**
 * An entry needs an app with a name and an id of its own. Where a `catch` stands, a faulty value
 * falls back instead of costing the whole window: `focused: "yes"` is read as false.
 */
const windowShape = z.object({
  app: appShape,
  id: z.string().min(1),
  title: text.transform(value => value ?? ''),
  bounds: z.object({ x: z.number(), y: z.number(), width: z.number(), height: z.number() }).nullable().catch(null),
  focused: z.boolean().catch(false),
  minimized: z.boolean().catch(false),
})
type SystemWindow = z.output<typeof windowShape>

/**
 * Numbers and booleans become text, so 5 is held as "5", and any other kind of value as null.
 * `place` is the script's own business: it is kept unread and sent back as it came.
 */
const elementShape = z.object({
  role: z.string(),
  name: text,
  value: z.union([text, z.number().transform(String), z.boolean().transform(String)]).catch(null),
  password: z.boolean().catch(false),
  depth: z.int().min(0),
  enabled: z.boolean().catch(true),
  focused: z.boolean().catch(false),
  place: z.unknown(),
})

/** The way back to an element: its place, and what was found there. The script compares before it acts. */
const locatorShape = z.object({
  window: z.string(),
  title: z.string(),
  place: z.unknown(),
  role: z.string(),
  name: text,
})

/**
 * Entries that don't fit are left out one by one, and something other than an array counts as an
 * empty list, so a single odd window or element doesn't fail the whole reading.
 */
const each = <S extends z.ZodType>(schema: S, values: unknown): z.output<S>[] =>
  (Array.isArray(values) ? values : []).flatMap(value => {
    const read = schema.safeParse(value)
    return read.success ? [read.data] : []
  })

const UNREACHABLE = 'The app could not be reached.'
/** Why a script refuses. */
const refusals = new Map([
  ['stale_ref', 'The screen has changed. Read it again first.'],
  ['secure_field', 'That is a password or secure field; Vyn never types into those.'],
  ['permission_missing:automation', 'Orvanta does not have the Automation permission.'],
])

const programDriver = ({ platform, program, args, script }: System): ComputerControlDriver => {
  const ask = async ({ exec, resources, signal }: DriverTools, request: object): Promise<Record<string, unknown>> => {
    signal.throwIfAborted()
    const path = join(resources, 'computer-control', script)
    const { code, stdout, timedOut } = await exec(program, args(path), {
      timeoutMs: TIMEOUT,
      stdin: JSON.stringify(request),
    })
    // Checked again before the result is judged, so that a run stopped by the signal is reported
    // as aborted and not as a timeout or an unreachable app.
    signal.throwIfAborted()
    if (timedOut) throw new DriverError('timeout', 'The app did not answer in time.')
    // Output that isn't a JSON object is treated like a failed exit.
    const answer = parseJson(stdout)
    if (code !== 0 || !isRecord(answer)) throw new DriverError('unreachable', UNREACHABLE)
    // A string in `code` marks a refusal. Those in the table keep their code, so the caller can
    // tell a stale element from a secure field; others become `unreachable`, and the script's own
    // words go no further.
    if (typeof answer.code !== 'string') return answer
    const refusal = refusals.get(answer.code)
    throw refusal ? new DriverError(answer.code, refusal) : new DriverError('unreachable', UNREACHABLE)
  }

  const allWindows = async (tools: DriverTools): Promise<SystemWindow[]> =>
    each(windowShape, (await ask(tools, { op: 'windows' })).windows)

  const windowOf = async (tools: DriverTools, app: AllowedApp, windowId: string | null): Promise<SystemWindow> => {
    // Filtering by app comes first, so the id of another program's window finds nothing.
    const own = (await allWindows(tools)).filter(window => allowsApp(app, window.app))
    // With no id, the app's focused window is taken, or else its first one. A given id must match
    // exactly and has no such fallback, since another window would be the wrong one to act on.
    const found = own.find(({ id, focused }) => (windowId === null ? focused : id === windowId))
    const window = found ?? (windowId === null ? own[0] : undefined)
    if (!window) throw new DriverError('unreachable', `${app.name} has no such window open.`)
    return window
  }

  const act = async (tools: DriverTools, op: string, app: AllowedApp, locator: unknown, more: object = {}) => {
    // A locator of the wrong shape throws here, before any program is started.
    const found = locatorShape.parse(locator)
    // The window may have been closed, and its number be another program's by now.
    await windowOf(tools, app, found.window)
    // The script receives the window's title, place, role and name as they were at the reading,
    // for its comparison. The returned name serves the summary.
    await ask(tools, { op, ...found, ...more })
    return found.name
  }

  const askOf = ({ id, title }: SystemWindow, tools: DriverTools, op: string, more: object = {}) =>
    ask(tools, { op, window: id, title, ...more })

  // Takes off the program's name and id, which callers of the driver don't get with a window.
  const shown = ({ app: _, ...window }: SystemWindow): DesktopWindow => window

  return {
    async probe(tools) {
      // A failure rejects the probe, so the result below stands for a script that has answered
      // without refusing.
      await ask(tools, { op: 'probe' })
      return { available: true, reason: null, actSupported: true, display: null, accessibility: 'granted' }
    },

    async apps(tools) {
      const apps = new Map<string, RunningApp>()
      for (const app of each(runningShape, (await ask(tools, { op: 'apps' })).apps)) {
        // Entries with the same id are merged, or with the same name where there is no id. The
        // later one replaces the earlier, but the app counts as in front if either was.
        const key = app.id ?? app.name
        apps.set(key, { ...app, frontmost: app.frontmost || apps.get(key)?.frontmost === true })
      }
      return [...apps.values()]
    },

    async windows(tools, app) {
      return (await allWindows(tools)).filter(window => allowsApp(app, window.app)).map(shown)
    },

    async read(tools, app, { windowId, maxElements, maxDepth }) {
      const window = await windowOf(tools, app, windowId)
      // The script is given the limits too, but they are applied again below in case it returns
      // more.
      const answer = await askOf(window, tools, 'read', { maxElements, maxDepth })
      const found = each(elementShape, answer.elements)
      const elements = found.slice(0, maxElements).map(({ place, password, ...element }): FoundElement => {
        // Either sign is enough: the script's flag or the macOS role. `value` has to come after
        // the spread of `element`, or the text that was read would overwrite the null.
        const secure = password || element.role === 'AXSecureTextField'
        const { role, name } = element
        return {
          ...element,
          value: secure ? null : element.value,
          secure,
          locator: { window: window.id, title: window.title, place, role, name },
        }
      })
      return { window: shown(window), elements, truncated: answer.truncated === true || found.length > maxElements }
    },

    async launch(tools, app, file) {
      // No window is looked for, unlike in the other actions, because the app may not be running
      // yet.
      await ask(tools, { op: 'launch', app, file })
      return `Opened ${app.name}`
    },

    async focus(tools, app, windowId) {
      const window = await windowOf(tools, app, windowId)
      await askOf(window, tools, 'focus')
      return `Brought ${app.name} to the front`
    },

    async click(tools, app, locator) {
      const name = await act(tools, 'click', app, locator)
      // Elements without a name, or with an empty one, get the general wording.
      return name ? `Pressed "${name}" in ${app.name}` : `Pressed an element in ${app.name}`
    },

    async type(tools, app, locator, content, replace) {
      const name = await act(tools, 'type', app, locator, { text: content, replace })
      return name ? `Typed into "${name}" in ${app.name}` : `Typed in ${app.name}`
    },

    async key(tools, app, key) {
      // Read first, so that a refused key fails before any program runs.
      const press = readKey(key, platform)
      // Keys go to a window and not to an element: the focused one of this app, or its first if
      // none has the focus.
      const window = await windowOf(tools, app, null)
      await askOf(window, tools, 'key', press)
      return `Pressed ${key} in ${app.name}`
    },

    async capture() {
      throw new DriverError('unsupported_platform', 'Vyn cannot take pictures on this computer yet.')
    },
  }
}

export const windowsDriver = programDriver({
  platform: 'win32',
  program: `${WINDOWS_SYSTEM}\\WindowsPowerShell\\v1.0\\powershell.exe`,
  // With any other input format it reads the request itself, for the script's pipeline.
  args: script => [
    ...['-NoProfile', '-NonInteractive', '-InputFormat', 'None'],
    ...['-ExecutionPolicy', 'Bypass', '-File', script],
  ],
  script: 'windows.ps1',
})

export const macDriver = programDriver({
  platform: 'darwin',
  program: '/usr/bin/osascript',
  // Without `-l JavaScript`, osascript would take the script for AppleScript.
  args: script => ['-l', 'JavaScript', script],
  script: 'macos.js',
})
