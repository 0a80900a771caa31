/*
 * Carries out one action of the assistant and words its result. `performAction` picks the step by
 * tool name; steps on apps go to the helper, the others to the hooks, the hand-off folder or the
 * attachment service. Whether the action is permitted must be settled before, since nothing here
 * asks the person. Text that comes from other programs is sanitized before it enters a result, and
 * screen content is also wrapped as untrusted. Steps that prepare something slow look at the
 * signal again before they take effect.
 */
import { basename } from 'node:path'
import type { VynAiClaimedDesktopAction } from '../../../shared/assistant/index.ts'
import {
  type AllowedApp,
  appKey,
  COMPUTER_CONTROL_ACTION_TIMEOUT_MS,
  COMPUTER_CONTROL_MAX_SCREEN_TEXT,
  COMPUTER_CONTROL_MAX_SUMMARY,
  type ComputerControlArguments,
  ComputerControlFailure,
  type ComputerControlPolicy,
  type DesktopToolResult,
  type ReadWindow,
  type ScreenElement,
} from '../../../shared/computer-control/index.ts'
import { mimeTypeOf } from '../../../shared/file-types.ts'
import type { VynAiService } from '../../assistant/index.ts'
import type { HelperOp, HelperOperation, HelperProbe, HelperResult } from '../../computer-control-helper/index.ts'
import type { Clock } from '../../core/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import type { HelperProcessClient } from '../helper/helper-client.ts'
import { validateOpenUrl } from '../rules/open-url.ts'
import { formatElement, formatWindow, sanitizeScreenText, wrapUntrusted } from '../rules/screen-text.ts'
import { truncate } from '../rules/truncate.ts'
import { findCommand } from './commands.ts'
import { type HandoffFolder, MAX_HANDOFF_BYTES } from './handoff-folder.ts'
import type { ComputerControlHooks } from './hooks.ts'

const MAX_NAME = 120
const MAX_TITLE = 80
/**
 * Somebody idle for 299 seconds still counts as present, at 300 no longer.
 */
const PRESENT_SECONDS = 300

/**
 * Read in both directions: by media type to name a downloaded file, and turned round below to find
 * the type of a file being uploaded. Two types with the same ending would leave only the later one
 * in the reverse table.
 */
const extensions: Readonly<Record<string, string>> = {
  'application/pdf': '.pdf',
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/gif': '.gif',
  'image/webp': '.webp',
  'text/csv': '.csv',
  'text/plain': '.txt',
  'application/json': '.json',
  'application/zip': '.zip',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet': '.xlsx',
  'application/vnd.openxmlformats-officedocument.wordprocessingml.document': '.docx',
  'application/vnd.ms-excel': '.xls',
  'application/msword': '.doc',
}
/** The media type by the ending of a name, without its dot. */
const mediaTypes = Object.fromEntries(Object.entries(extensions).map(([type, extension]) => [extension.slice(1), type]))

/**
 * Only appends an s: '1 window', '0 windows'. Words with another plural don't fit.
 */
const plural = (count: number, word: string): string => `${count} ${word}${count === 1 ? '' : 's'}`

/** A short text that another program has a hand in, on one line. */
const cleanLine = (text: string, maximum: number): string =>
  sanitizeScreenText(text.replace(/\s+/g, ' '), maximum).text.replaceAll('\n', ' ')

interface ToolServices {
  helper: Pick<HelperProcessClient, 'run'>
  hooks: ComputerControlHooks
  folder: HandoffFolder
  vyn: Pick<VynAiService, 'uploadAttachment' | 'downloadAttachment'>
  clock: Pick<Clock, 'now'>
  /**
   * A function, like `probe` and `actSupported`, so that each step reads the policy as it stands
   * then and not as it was at construction.
   */
  policy(): ComputerControlPolicy
  probe(): Promise<HelperProbe | null>
  actSupported(): boolean
}

/** One action on its way. What may be done was settled before; what is done here ends with the signal. */
interface ToolRun {
  /**
   * Sent along with each upload.
   */
  action: Pick<VynAiClaimedDesktopAction, 'claim_token'>
  /**
   * Null when the action names no app. Steps that work inside an app refuse that; a screenshot
   * takes it as it is.
   */
  allowedApp: AllowedApp | null
  signal: AbortSignal
  /** For the person who was signed in when the action came. */
  withSession<T>(operation: (session: DesktopSession) => Promise<T>): Promise<T>
}

/**
 * Picks the arguments of one tool out of the union, so each method sees only its own fields.
 */
type Given<Tool extends ComputerControlArguments['tool']> = Extract<ComputerControlArguments, { tool: Tool }>

/** What each step does. A tool answers with what it brought, or throws. */
export class DesktopTools {
  constructor(private readonly services: ToolServices) {}

  performAction(given: ComputerControlArguments, run: ToolRun): Promise<DesktopToolResult> {
    const { allowedApp: app } = run
    // These tools can do without an app, so they are handled before the check below. A new tool
    // that needs none belongs in this switch; in the second it would be refused.
    switch (given.tool) {
      case 'desktop_status':
        return this.status()
      case 'desktop_apps_list':
        return this.apps()
      case 'desktop_open_url':
        return this.openUrl(given.url)
      case 'desktop_screenshot':
        return this.screenshot(run)
      case 'desktop_file_handoff':
        return given.direction === 'to_vyn' ? this.handToVyn(given.file_name, run) : this.handToComputer(given, run)
      case 'desktop_run':
        return this.runCommand(given, run)
    }
    // From here on `app` is known to be there, and the compiler knows which tools are left.
    if (!app) throw new ComputerControlFailure('invalid_arguments', 'The action names no app.')
    switch (given.tool) {
      case 'desktop_windows_list':
        return this.windows(app)
      case 'desktop_read':
        return this.read(given, app)
      case 'desktop_find':
        return this.find(given, app)
      case 'desktop_app_launch':
        return this.launch(given, app, run)
      case 'desktop_app_focus':
        return this.act({ op: 'focus', app, windowId: given.window_id }, `Brought ${app.name} to the front`)
      case 'desktop_click':
        return this.act({ op: 'click', app, ref: given.ref }, `Pressed ${given.ref}`)
      case 'desktop_type': {
        const { ref, text, replace } = given
        return this.act({ op: 'type', app, ref, text, replace }, `Typed into ${ref}`)
      }
      case 'desktop_key':
        return this.act({ op: 'key', app, key: given.key }, `Pressed ${given.key}`)
    }
  }

  private async ask<Op extends HelperOp>(
    operation: Extract<HelperOperation, { op: Op }>,
  ): Promise<Extract<HelperResult, { op: Op }>> {
    const answer = await this.services.helper.run(operation, COMPUTER_CONTROL_ACTION_TIMEOUT_MS)
    // The cast below rests on this check: the answer's `op` decides its shape.
    if (answer.op !== operation.op) throw new ComputerControlFailure('helper_failed', 'Unexpected helper answer.')
    return answer as Extract<HelperResult, { op: Op }>
  }

  private async act(operation: HelperOperation, otherwise: string): Promise<DesktopToolResult> {
    const answer = await this.services.helper.run(operation, COMPUTER_CONTROL_ACTION_TIMEOUT_MS)
    // Unlike `ask`, this doesn't throw on an answer without a fitting summary. The step's own
    // words are used then, and also when nothing is left of the helper's text after cleaning.
    const told = answer.op === operation.op && 'summary' in answer ? answer.summary : ''
    return { ok: true, summary: cleanLine(told, COMPUTER_CONTROL_MAX_SUMMARY) || otherwise }
  }

  private async status(): Promise<DesktopToolResult> {
    const { hooks, actSupported } = this.services
    const probe = await this.services.probe()
    const idle = await hooks.idleSeconds()
    // Read after both waits, so the answer shows the policy at its end and not at its start.
    const { mode, apps, commands } = this.services.policy()
    // Without a probe, `act_supported` falls back to the service's own answer and `limitation` is
    // null. That null therefore doesn't prove that the helper works.
    return {
      ok: true,
      summary: `${hooks.platform} · mode ${mode} · ${plural(apps.length, 'allowed app')}`,
      data: {
        platform: hooks.platform,
        mode,
        permissions: hooks.permissions(),
        allowed_apps: apps.map(({ name }) => name),
        enabled_commands: commands,
        act_supported: probe?.actSupported ?? actSupported(),
        limitation: probe?.reason ?? null,
        idle_seconds: idle,
        person_present: idle < PRESENT_SECONDS,
      },
    }
  }

  private async apps(): Promise<DesktopToolResult> {
    const allowed = this.services.policy().apps
    const { apps, hidden } = await this.ask({ op: 'apps', allowed })
    // Compared by `appKey` on both sides, because a running app's name and the name in the policy
    // needn't be written alike.
    const running = new Set(apps.map(({ name }) => appKey(name)))
    // Other apps are only counted. With two allowed apps running and three others, the summary
    // reads '2 allow-listed apps running, 3 other apps not allowed for Vyn'.
    const others = hidden === 0 ? '' : `, ${plural(hidden, 'other app')} not allowed for Vyn`
    return {
      ok: true,
      summary: `${plural(apps.length, 'allow-listed app')} running${others}`,
      data: {
        running: apps.map(({ name, id, frontmost }) => ({
          name: cleanLine(name, MAX_NAME),
          id: id && cleanLine(id, MAX_NAME),
          frontmost,
        })),
        allowed_not_running: allowed.map(({ name }) => name).filter(name => !running.has(appKey(name))),
        not_allowed_count: hidden,
      },
    }
  }

  private async windows(app: AllowedApp): Promise<DesktopToolResult> {
    const { windows } = await this.ask({ op: 'windows', app })
    // Window titles come from other programs, so they go out only in the wrapped text. The data
    // beside it holds ids, states and bounds, but no titles.
    const { text, flags } = sanitizeScreenText(windows.map(formatWindow).join('\n'))
    return {
      ok: true,
      summary: `${plural(windows.length, 'window')} in ${app.name}`,
      screen_text: wrapUntrusted(app.name, text),
      flags,
      data: { windows: windows.map(({ id, minimized, focused, bounds }) => ({ id, minimized, focused, bounds })) },
    }
  }

  private async read({ window_id, max_chars }: Given<'desktop_read'>, app: AllowedApp): Promise<DesktopToolResult> {
    // No text, role or limit is given, so nothing narrows the outline here; `max_chars` cuts the
    // text afterwards.
    const { read } = await this.ask({ op: 'read', app, windowId: window_id, text: null, role: null, limit: null })
    return this.readResult(app, read, max_chars)
  }

  private async find(
    { window_id, text, role, limit }: Given<'desktop_find'>,
    app: AllowedApp,
  ): Promise<DesktopToolResult> {
    // `limit` goes to the helper and concerns the elements. The length of the text has its own
    // maximum in the next step.
    const { read } = await this.ask({ op: 'read', app, windowId: window_id, text: text ?? '', role, limit })
    const summary = `${plural(read.elements.length, 'element')} match`
    return this.readResult(app, read, COMPUTER_CONTROL_MAX_SCREEN_TEXT, summary)
  }

  private readResult(
    app: AllowedApp,
    { window, elements, truncated }: ReadWindow<ScreenElement>,
    maximum: number,
    summary?: string,
  ): DesktopToolResult {
    // The maximum applies to the joined text, so the element count in the result can be higher
    // than what is left to read.
    const { text, flags } = sanitizeScreenText(elements.map(formatElement).join('\n'), maximum)
    const title = cleanLine(window?.title ?? '', MAX_TITLE)
    // For a window titled 'Shop' in Firefox this gives 'Firefox — Shop'; without a window or title
    // just 'Firefox'.
    const source = title === '' ? app.name : `${app.name} — ${title}`
    // `truncated` speaks of the helper's outline, not of the cut by `maximum`. The extra flag
    // tells of it next to those of the sanitizer.
    return {
      ok: true,
      summary: summary ?? `Read ${plural(elements.length, 'element')}${title === '' ? '' : ` from '${title}'`}`,
      screen_text: wrapUntrusted(source, text),
      flags: truncated ? [...flags, 'outline_truncated'] : flags,
      data: {
        window: window && { id: window.id, minimized: window.minimized, focused: window.focused },
        elements: elements.length,
        truncated,
      },
    }
  }

  private async launch({ file }: Given<'desktop_app_launch'>, app: AllowedApp, { signal }: ToolRun) {
    const path = file === null ? null : await this.services.folder.pathToOpen(file)
    // A stop while the path was looked up ends the step here, before the app starts. Once the
    // helper has the request, this method doesn't look at the signal again.
    signal.throwIfAborted()
    return this.act({ op: 'launch', app, file: path }, `Opened ${app.name}`)
  }

  private async openUrl(address: string): Promise<DesktopToolResult> {
    const checked = validateOpenUrl(address)
    if (!checked.ok) throw new ComputerControlFailure('blocked_url', checked.reason)
    // Opens the address that the check answered, not the one that was given, so what was checked
    // is what is opened.
    await this.services.hooks.openExternal(checked.url)
    return { ok: true, summary: `Opened ${truncate(checked.url, 150)} in the default browser` }
  }

  private async screenshot({ action, allowedApp, signal, withSession }: ToolRun): Promise<DesktopToolResult> {
    const { hooks, vyn, clock } = this.services
    const { png, width, height, source } = await hooks.captureScreenshot(allowedApp)
    // Checked before the upload, so an oversized picture never leaves the computer.
    if (png.length > MAX_HANDOFF_BYTES)
      throw new ComputerControlFailure('too_large', 'The screenshot was too large to send.')
    signal.throwIfAborted()
    // Colons and dots don't suit file names everywhere: 10:20:30.123Z becomes 10-20-30-123Z.
    const time = new Date(clock.now()).toISOString().replace(/[:.]/g, '-')
    const picture = { name: `screenshot-${time}.png`, mimeType: 'image/png', content: new Uint8Array(png) }
    // Through `withSession`, so the picture goes up for the person who was signed in when the
    // action came.
    const { id } = await withSession(session => vyn.uploadAttachment(session, picture, action.claim_token))
    return {
      ok: true,
      summary: `Captured ${width}×${height} of ${cleanLine(source, COMPUTER_CONTROL_MAX_SUMMARY)}`,
      attachment_id: id,
      data: { width, height },
    }
  }

  private async handToVyn(fileName: string, { action, signal, withSession }: ToolRun): Promise<DesktopToolResult> {
    const { name, content } = await this.services.folder.read(fileName)
    // Reading may take a while; after a stop the content must not be uploaded.
    signal.throwIfAborted()
    // The type follows from the name that the folder answered, not from the content.
    const file = { name, content, mimeType: mimeTypeOf(name, mediaTypes) }
    const upload = (session: DesktopSession) => this.services.vyn.uploadAttachment(session, file, action.claim_token)
    const { id } = await withSession(upload)
    const size = content.length
    return {
      ok: true,
      summary: `Attached "${name}" (${size} bytes) to the chat`,
      attachment_id: id,
      data: { file_name: name, size },
    }
  }

  private async handToComputer(
    { attachment_id: id, file_name }: Extract<Given<'desktop_file_handoff'>, { direction: 'to_computer' }>,
    { signal, withSession }: ToolRun,
  ): Promise<DesktopToolResult> {
    const { folder, vyn } = this.services
    // The size isn't known here, so 0 is passed and the limit is checked on what arrived.
    const download = (session: DesktopSession) => vyn.downloadAttachment(session, { id, size: 0 })
    const { content, mimeType } = await withSession(download)
    if (content.length > MAX_HANDOFF_BYTES)
      throw new ComputerControlFailure('too_large', 'That attachment is larger than 25 MB.')
    const extension = extensions[mimeType] ?? ''
    // With a PDF, an id starting 'abcdef1234' and no name, this gives 'vyn-ai-abcdef12.pdf'. An
    // unknown media type adds no ending.
    const wanted = file_name ?? `vyn-ai-${id.slice(0, 8)}${extension}`
    // 'report' becomes 'report.pdf', while any name with a dot stays as it is. The signal goes
    // along because saving is the step that takes effect. Use the answered name from here on, as
    // it is the one that was saved.
    const name = await folder.save(wanted.includes('.') ? wanted : `${wanted}${extension}`, content, signal)
    const size = content.length
    return {
      ok: true,
      summary: `Saved "${name}" (${size} bytes) to the Orvanta hand-off folder`,
      data: { file_name: name, size, folder: folder.path },
    }
  }

  private async runCommand(
    { command_id, arguments: given }: Given<'desktop_run'>,
    { signal }: ToolRun,
  ): Promise<DesktopToolResult> {
    const { folder, hooks } = this.services
    // Comes first, so an unknown command or a wrong argument is refused before the folder is
    // touched.
    const fileName = commandFile(command_id, given)
    // Every other registered command is treated as opening the file, so a third one needs its own
    // branch here.
    const isRevealed = command_id === 'os.reveal_in_file_manager'
    const path = await (isRevealed ? folder.pathOf(fileName, true) : folder.pathToOpen(fileName))
    signal.throwIfAborted()
    if (isRevealed) {
      await hooks.showItemInFolder(path)
      return { ok: true, summary: `Showed "${basename(path)}" in the file manager` }
    }
    const failure = await hooks.openPath(path)
    // `openPath` reports failure by its answer: an empty string means that it worked, anything
    // else is the reason.
    if (failure !== '') throw new ComputerControlFailure('unreachable', failure)
    return { ok: true, summary: `Opened "${basename(path)}" with its default app` }
  }
}

/**
 * From the declared types to what `typeof` says of a value.
 */
const hasType = { string: 'string', integer: 'number', boolean: 'boolean' } as const

/** Checks a command's arguments against what it declares; answers the file that it is about. */
export const commandFile = (commandId: string, given: Readonly<Record<string, unknown>>): string => {
  // Only builds the failure; the callers throw it, which lets the compiler see that the code ends
  // there.
  const refuse = (message: string) => new ComputerControlFailure('invalid_arguments', message)
  const command = findCommand(commandId)
  if (!command) throw refuse('That command is not registered.')
  // A missing argument is refused here too, since its `typeof` is 'undefined'.
  for (const [name, type] of Object.entries(command.arguments))
    if (typeof given[name] !== hasType[type]) throw refuse(`The command needs a ${type} argument "${name}".`)
  // Own keys only: with `in`, an argument named 'toString' would pass as declared.
  for (const name of Object.keys(given))
    if (!Object.hasOwn(command.arguments, name)) throw refuse(`The command does not take an argument "${name}".`)
  // Relies on each registered command declaring `file_name` as a string. One without it would
  // answer the text 'undefined'.
  return String(given.file_name)
}
