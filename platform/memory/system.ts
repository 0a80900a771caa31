/*
 * Plays the operating system for the application: dialogs, tray, notifications, vault, power,
 * shortcuts and the start and end of the process, all held in local variables of one function.
 * Requests flow inward and are mostly recorded in `calls`, with answers taken from `script` at the
 * moment of asking. Events flow outward from `happen` to the listeners that the application
 * registered. Quitting runs through `QuitOrder`, whose last step closes the windows and then
 * resolves `ended`.
 */
import { randomBytes } from 'node:crypto'
import { KEY_BYTES, seal, unseal } from '../cipher.ts'
import type {
  AppWindow,
  Facts,
  Notice,
  NoticeEvents,
  OpenFileOptions,
  Platform,
  Power,
  PrintOutcome,
  SaveFileOptions,
  SystemQuestion,
  TrayState,
} from '../index.ts'
import { Listeners } from '../listeners.ts'
import { readOpenable } from '../openable.ts'
import { QuitOrder, type Report } from '../quit-order.ts'

/** What the user and the system answer, until a test changes it. */
interface MemoryScript {
  confirm: boolean
  openFiles: string[] | null
  saveFile: string | null
  print: PrintOutcome
  /** Why a path could not be opened; empty when it was. */
  openPath: string
  /**
   * What `claimSingleInstance` answers; it changes nothing else here.
   */
  firstInstance: boolean
  /** Whether the system has a keyring, notifications and a tray. */
  vault: boolean
  notifications: boolean
  tray: boolean
  /**
   * Returned as it stands; no clock makes it grow.
   */
  idleSeconds: number
  lockState: ReturnType<Power['lockState']>
  /** Another program has every global shortcut. */
  shortcutsTaken: boolean
  /** What macOS would answer. */
  trusted: boolean
  screenAccess: string
}

/** What the application has asked of the system, the oldest first. */
interface MemoryCalls {
  confirm: SystemQuestion[]
  openFiles: { options: OpenFileOptions; owner?: AppWindow }[]
  saveFile: { options: SaveFileOptions; owner?: AppWindow }[]
  print: { title: string; pdf: Uint8Array; owner?: AppWindow }[]
  openUrl: string[]
  openPath: string[]
  reveal: string[]
  openSettings: string[]
  /** The rights that the user was asked for. */
  askRight: ('accessibility' | 'screen')[]
  registerLinks: string[]
  setApplicationId: string[]
  /**
   * Holds the arguments of each request as given, null included.
   */
  startAtLogin: (string[] | null)[]
  /** Why the application could not go on. */
  fail: string[]
  showAbout: { name: string; version: string; owner: string }[]
}

/** A notification that stands on the screen, for a test to act on. */
interface ShownNotice extends Notice {
  click(): void
  answer(text: string): void
  press(): void
  dismiss(): void
}

export interface MemorySystem
  extends Pick<
    Platform,
    | 'life'
    | 'dialogs'
    | 'opener'
    | 'vault'
    | 'notifications'
    | 'tray'
    | 'power'
    | 'shortcuts'
    | 'accessibility'
    | 'privacy'
  > {
  script: MemoryScript
  calls: MemoryCalls
  /** The notifications and the tray icon that are there now. */
  readonly notices: readonly ShownNotice[]
  /**
   * Null before the first `set`, after the icon is removed, and after a `set` while the script has
   * no tray.
   */
  readonly trayIcon: TrayState | null
  /** Whether other programs are asked to describe what they show. */
  readonly accessible: boolean
  /** What happens outside the application. */
  happen: {
    secondStart(args: string[], folder?: string): void
    openUrl(url: string): void
    activate(): void
    windowsClosed(): void
    /** Windows tells what was done with a notification. */
    noticeActivated(details: unknown): void
    power(event: Parameters<Power['on']>[0]): void
    /** The user presses the keys; answers whether the application has them. */
    shortcut(accelerator: string): boolean
    /** The keyring was replaced: what it protected can't be read any more. */
    loseKey(): void
  }
  /** Resolves when the process would have ended. */
  readonly ended: Promise<void>
}

interface MemorySystemOptions {
  facts: Facts
  report?: Report
  /** Closes the windows at the end. */
  close(): Promise<void>
}

export const createMemorySystem = ({ facts, report = () => undefined, close }: MemorySystemOptions): MemorySystem => {
  const script: MemoryScript = {
    confirm: true,
    openFiles: null,
    saveFile: null,
    print: { kind: 'printed' },
    openPath: '',
    firstInstance: true,
    vault: true,
    notifications: true,
    tray: true,
    idleSeconds: 0,
    lockState: 'unlocked',
    shortcutsTaken: false,
    trusted: true,
    screenAccess: 'granted',
  }
  const calls: MemoryCalls = {
    confirm: [],
    openFiles: [],
    saveFile: [],
    print: [],
    openUrl: [],
    openPath: [],
    reveal: [],
    openSettings: [],
    askRight: [],
    registerLinks: [],
    setApplicationId: [],
    startAtLogin: [],
    fail: [],
    showAbout: [],
  }
  const notices: ShownNotice[] = []
  const secondStarts = new Listeners<[args: string[], folder: string]>()
  // Starts that came before anyone listened; the first listener to register receives them.
  const earlyStarts: [args: string[], folder: string][] = []
  const urls = new Listeners<[url: string]>()
  const activations = new Listeners()
  const allClosed = new Listeners()
  const activatedNotices = new Listeners<[details: unknown]>()
  const power = { lock: new Listeners(), unlock: new Listeners(), suspend: new Listeners(), resume: new Listeners() }
  const shortcuts = new Map<string, () => void>()
  // Replaced as a whole by `loseKey`, so it must be read at each use and not captured once.
  let key = randomBytes(KEY_BYTES)
  let trayIcon: TrayState | null = null
  let accessible = false
  let about = { name: 'Orvanta', version: facts.version, owner: '' }

  // Lets the quit step below resolve the promise from outside; the promise's executor runs at
  // once, so the placeholder is gone before anything can call it.
  let markEnded: () => void = () => undefined
  const ended = new Promise<void>(resolve => {
    markEnded = resolve
  })
  // `ended` resolves only after `close` has succeeded, so whoever awaits it finds the closing work
  // done.
  const quitting = new QuitOrder(async () => {
    await close()
    markEnded()
  }, report)

  // Both vault operations pass through here, so switching `script.vault` off stops decryption as
  // well as encryption. They are async functions, which turns this throw into a rejection.
  const openKey = () => {
    if (!script.vault) throw new Error('There is no keyring.')
    return key
  }

  return {
    script,
    calls,
    notices,
    ended,
    // A getter, because the variable is reassigned; a plain property would keep the null it had at
    // creation.
    get trayIcon() {
      return trayIcon
    },
    get accessible() {
      return accessible
    },
    accessibility: {
      async use(wanted) {
        accessible = wanted
      },
    },
    privacy: {
      isTrusted(ask) {
        // Recorded only when the caller wants the user asked; a silent check leaves no trace.
        if (ask) calls.askRight.push('accessibility')
        return script.trusted
      },
      screenAccess: () => script.screenAccess,
      async askForScreen() {
        calls.askRight.push('screen')
      },
      async openSettings(address) {
        calls.openSettings.push(address)
      },
    },
    life: {
      claimSingleInstance: async () => script.firstInstance,
      onSecondInstance(listener) {
        const stop = secondStarts.add(listener)
        // `splice(0)` empties the queue before the first delivery, so each early start is handed
        // over once and in order. The listener runs before this method returns, thus before the
        // caller holds `stop`.
        for (const start of earlyStarts.splice(0)) listener(...start)
        return stop
      },
      async registerLinks(scheme) {
        calls.registerLinks.push(scheme)
      },
      onOpenUrl: listener => urls.add(listener),
      onActivate: listener => activations.add(listener),
      onAllWindowsClosed: listener => allClosed.add(listener),
      ready: async () => undefined,
      onQuitRequest: quitting.onQuitRequest,
      onQuit: quitting.onQuit,
      quit: quitting.quit,
      fail(reason) {
        // Only the first reason is kept: after `fail('a')` and `fail('b')` the list is `['a']`,
        // though both ask to quit.
        if (calls.fail.length === 0) calls.fail.push(reason)
        quitting.quit()
      },
      setAbout(next) {
        about = next
      },
      showAbout() {
        // Records the details in force at this moment; a later `setAbout` swaps in another object
        // and leaves this entry alone.
        calls.showAbout.push(about)
      },
      setApplicationId(id) {
        calls.setApplicationId.push(id)
      },
      startAtLogin(args) {
        calls.startAtLogin.push(args)
      },
    },
    dialogs: {
      async confirm(question) {
        calls.confirm.push(question)
        return script.confirm
      },
      async openFiles(options, owner) {
        calls.openFiles.push({ options, owner })
        return script.openFiles
      },
      async saveFile(options, owner) {
        calls.saveFile.push({ options, owner })
        return script.saveFile
      },
      async print(document, owner, mayPrint) {
        // Recorded before the outcome is known, so a cancelled print shows up here too.
        calls.print.push({ ...document, owner })
        // Gives way once, so `mayPrint` is asked after the caller has gone on and sees what
        // changed in the meantime.
        await null
        // Only an explicit false cancels; a missing `mayPrint` gives undefined and the print goes
        // ahead. Other scripted outcomes are returned without asking.
        if (script.print.kind === 'printed' && mayPrint?.() === false) return { kind: 'cancelled' }
        return script.print
      },
    },
    opener: {
      async url(url) {
        // `readOpenable` throws before the push, so a refused address is never recorded, and an
        // accepted one is recorded in the form it returns.
        calls.openUrl.push(readOpenable(url))
      },
      async path(path) {
        calls.openPath.push(path)
        return script.openPath
      },
      async reveal(path) {
        calls.reveal.push(path)
      },
    },
    vault: {
      available: async () => script.vault,
      encrypt: async text => seal(openKey(), text),
      decrypt: async bytes => unseal(openKey(), bytes),
    },
    notifications: {
      available: async () => script.notifications,
      onActivated: listener => activatedNotices.add(listener),
      async show(notice: Notice, events: NoticeEvents) {
        if (!script.notifications) throw new Error('There are no notifications.')
        // Takes the notification off the screen and tells whether it was still there, so that
        // removing it twice does no harm.
        const leave = () => {
          const at = notices.indexOf(shown)
          if (at >= 0) notices.splice(at, 1)
          return at >= 0
        }
        const shown: ShownNotice = {
          ...notice,
          // Click, reply and press leave the notification in the list; only a dismissal or the
          // function returned by `show` takes it out.
          click: () => events.clicked?.(),
          answer: text => events.replied?.(text),
          press: () => events.pressed?.(),
          dismiss: () => {
            // `closed` is told once at most: a second dismissal, or one after the application
            // withdrew the notification, finds nothing to remove.
            if (leave()) events.closed?.()
          },
        }
        notices.push(shown)
        // Withdrawal by the application itself, which does not trigger `closed`.
        return () => {
          leave()
        }
      },
    },
    tray: {
      async set(state) {
        trayIcon = script.tray ? state : null
        // Removing the icon succeeds even where there is no tray; only showing one can fail.
        return script.tray || state === null
      },
    },
    power: {
      idleSeconds: async () => script.idleSeconds,
      lockState: () => script.lockState,
      on: (event, listener) => power[event].add(listener),
    },
    shortcuts: {
      async register(accelerator, pressed) {
        // A taken accelerator keeps its first handler; the second caller gets false and must
        // unregister it before registering anew.
        if (script.shortcutsTaken || shortcuts.has(accelerator)) return false
        shortcuts.set(accelerator, pressed)
        return true
      },
      unregister: accelerator => shortcuts.delete(accelerator),
    },
    happen: {
      secondStart(args, folder = facts.home) {
        // Queued only while nobody listens. Once a listener exists, starts go to all current
        // listeners and are not kept.
        if (secondStarts.size === 0) earlyStarts.push([args, folder])
        else secondStarts.emit(args, folder)
      },
      openUrl: url => urls.emit(url),
      activate: () => activations.emit(),
      windowsClosed: () => allClosed.emit(),
      noticeActivated: details => activatedNotices.emit(details),
      power(event) {
        // Set before the event goes out, so a listener that asks for `lockState` gets the new
        // state. Suspend and resume leave it as it was.
        if (event === 'lock' || event === 'unlock') script.lockState = event === 'lock' ? 'locked' : 'unlocked'
        power[event].emit()
      },
      shortcut(accelerator) {
        shortcuts.get(accelerator)?.()
        // Looked up after the handler ran, so a handler that unregisters its own accelerator makes
        // this false.
        return shortcuts.has(accelerator)
      },
      loseKey() {
        key = randomBytes(KEY_BYTES)
      },
    },
  }
}
