/*
 * Connects the service that asks the assistant's questions in the background with notifications,
 * the tray, the main window, the session and the quit. Session changes and realtime events reach
 * the service; it hands a question to `ask`, which shows it on the notice board, and a click or a
 * typed reply comes back through `activate` under the same tag. Activations wait for `ready`,
 * which `initialize` resolves after its first try for a session. The callbacks share the flags
 * `disposed`, `quitting` and `mayRestore`, and each of these turns only once.
 */
import { join } from 'node:path'
import type { Facts, LifeCycle, Notifications, Stop, Tray } from '../../platform/index.ts'
import type { BackgroundClarification } from '../../shared/assistant/index.ts'
import type { BackgroundAiStatus } from '../../shared/background-ai.ts'
import type { BackgroundAiNavigation } from '../../shared/opened-targets.ts'
import {
  backgroundLaunch,
  type Clock,
  errorText,
  fromMainWindow,
  type LiveWindow,
  type Log,
  noInput,
  type Requests,
  type StateFile,
  sendEvent,
  unread,
} from '../core/index.ts'
import { backgroundScope } from '../identity/index.ts'
import type { RealtimeService } from '../realtime/index.ts'
import type { VynAiAccess } from '../session/index.ts'
import type { VoiceShortcutService } from '../voice/index.ts'
import type { DocumentWorkNotifications } from './finished-work/document-work-notifications.ts'
import { NoticeBoard } from './notice-board.ts'
import { OpenedTarget } from './opened-target.ts'
import { BackgroundAiStore } from './questions/background-ai-data.ts'
import { BackgroundAiService } from './questions/background-ai-service.ts'
import {
  CLARIFICATION_TITLE,
  clarificationBody,
  clarificationToastXml,
  notificationActivation,
  UNSENT_TITLE,
} from './questions/clarification-toast.ts'
import { holdFirstQuit } from './quit-hold.ts'
import { TrayIcon } from './tray-icon.ts'

interface BackgroundAiOptions {
  access: VynAiAccess
  realtime: Pick<RealtimeService, 'onVynAiEvent'>
  getWindow: LiveWindow
  showWindow(): void
  /** Stops whatever else acts on the computer for the user. */
  stopOtherAutomation(): Promise<void>
  documentNotifications: Pick<DocumentWorkNotifications, 'activate'>
  voiceShortcut: Pick<VoiceShortcutService, 'keepsProcessAlive' | 'onStatus'>
  /**
   * Besides its own use, this is asked first about a Windows activation: `true` from `activate`
   * means that the details were its own and nobody else gets them.
   */
  approvalAlerts: {
    keepsProcessAlive(): boolean
    onStatus(listener: (status: unknown) => void): Stop
    activate(details: unknown): boolean
  }
  facts: Pick<Facts, 'os' | 'storeBuild' | 'applicationRoot' | 'arguments'>
  file: StateFile
  life: LifeCycle
  notifications: Notifications
  tray: Tray
  clock: Clock
  log: Log
}

export interface BackgroundAiRuntime {
  /** Resolves once the settings are read. The session is restored while the application goes on. */
  initialize(): Promise<void>
  keepsProcessAlive(): boolean
  shouldShowWindow(): boolean
  dispose(): void
}

const RESTORE_AGAIN_MS = 60_000

/** Ties the assistant's background work to the desktop: its notifications, the tray, the login and the end. */
export const createBackgroundAiRuntime = (requests: Requests, options: BackgroundAiOptions): BackgroundAiRuntime => {
  const { access, approvalAlerts, clock, facts, getWindow, life, log, notifications, voiceShortcut } = options
  const { currentSession } = access
  const isWindows = facts.os === 'windows'
  const loginStartupSupported = !facts.storeBuild && (isWindows || facts.os === 'macos')
  let disposed = false
  let quitting = false
  /** The question to be opened. */
  const navigation = new OpenedTarget<BackgroundAiNavigation>(() => backgroundScope(currentSession()))
  // Tells a session that went away from one that was never there. Without a session at the start,
  // a change to none and without a reason must not end the attempts at restoring.
  let hadSession = currentSession() !== null
  let mayRestore = true
  let stopRestoring: Stop = () => undefined
  let markReady: () => void = () => undefined
  // The resolver is taken out of the promise so that `initialize` can call it much later, while
  // activations may already be waiting.
  const ready = new Promise<void>(resolve => {
    markReady = resolve
  })

  // A notification of an earlier run can be answered before the settings are read and the session
  // is tried for. The answer waits here instead of meeting a service that knows no questions yet.
  const activate = async (tag: string, answer?: string): Promise<void> => {
    await ready
    await service.activate(tag, answer)
  }

  const tray = new TrayIcon(options.tray, join(facts.applicationRoot, 'build', 'icon.png'), {
    open: options.showWindow,
    setPaused(paused) {
      service.configure({ paused }).catch(() => {
        // The window tells what is wrong.
        if (!quitting && !disposed) options.showWindow()
      })
    },
    quit: life.quit,
  })
  const updateTray = (status: BackgroundAiStatus = service.status()) => {
    // A status that is published after the end must not touch the icon that `dispose` has removed.
    if (disposed) return
    tray.update(status, {
      approvalAlerts: approvalAlerts.keepsProcessAlive(),
      voiceShortcut: voiceShortcut.keepsProcessAlive,
    })
  }

  const board = new NoticeBoard(notifications, clock, {
    late: 'The notification was not shown.',
    refused: 'The notification could not be shown.',
  })
  const ask = async (
    tag: string,
    title: string,
    question: Pick<BackgroundClarification, 'prompt' | 'allow_custom'>,
  ): Promise<void> => {
    // The failure goes back to the service through `show`, so a question that nobody could see
    // doesn't count as shown.
    if (!(await notifications.available())) throw new Error('Native notifications are unavailable.')
    const notice = {
      title,
      body: clarificationBody(question),
      stays: true,
      ...(question.allow_custom && { reply: { placeholder: 'Your answer' } }),
      ...(isWindows && { toast: { tag, group: 'clarifications', xml: clarificationToastXml(tag, question, title) } }),
    }
    // Windows tells of all notifications in one place.
    const events = isWindows
      ? {}
      : { clicked: () => void activate(tag), replied: (text: string) => void activate(tag, text) }
    await board.show(tag, notice, events)
  }
  const service: BackgroundAiService = new BackgroundAiService({
    store: new BackgroundAiStore(options.file),
    remote: access.vynAi,
    currentSession,
    withSession: access.withVynAiSession,
    loginStartupSupported,
    loginStartup(enabled) {
      // The argument marks a start at login: with it `shouldShowWindow` answers false and the
      // application begins without its window. `null` takes the entry back.
      if (loginStartupSupported) life.startAtLogin(enabled ? ['--orvanta-background'] : null)
    },
    keepRealtime: enabled => access.keepRealtimeInBackground(enabled),
    stopOtherAutomation: options.stopOtherAutomation,
    publish(status) {
      updateTray(status)
      sendEvent(getWindow, 'backgroundAiStatusChanged', status)
    },
    show: ({ tag }, question) => ask(tag, CLARIFICATION_TITLE, question),
    // Custom answers are off, so this notice has no reply field; a click on it still opens the
    // chat through the tag.
    showUnsent: ({ tag }, answer) =>
      ask(tag, UNSENT_TITLE, { prompt: `It waits in the message field of its chat: “${answer}”`, allow_custom: false }),
    dismiss: tag => board.dismiss(tag),
    navigate(target) {
      // The event carries no target. The page fetches it with `backgroundAiNavigation`, so the
      // target has to be stored before the window is told, and a window that opens only now can
      // still ask for it.
      if (!navigation.open(target)) return
      options.showWindow()
      sendEvent(getWindow, 'backgroundAiNavigate')
    },
    clock,
    log,
  })

  /** A session that can't be had yet, for want of a network say, is tried for again as long as work waits for it. */
  const restore = async (): Promise<void> => {
    if (!mayRestore || disposed) return
    try {
      await access.restoreSession()
    } catch (failure) {
      log('warn', 'Background session restoration deferred', { error: errorText(failure) })
    }
    // Everything is looked at again, since the session may have come or ended, or the runtime been
    // disposed of, during the wait. Without work that is enabled there is no further try;
    // otherwise the next comes 60 seconds after this one has finished.
    if (currentSession() || !service.startupEnabled || !mayRestore || disposed) return
    stopRestoring = clock.after(RESTORE_AGAIN_MS, () => void restore())
  }
  // Both steps are needed: the flag stops an attempt that is under way from planning another, and
  // the call cancels one that is already planned.
  const giveUpRestoring = () => {
    mayRestore = false
    stopRestoring()
  }

  const stops: Stop[] = [
    access.onSessionChanged((session, reason) => {
      // A reason comes only with an end, so a missing session with a reason counts as ended even
      // if none was seen here before.
      const ended = reason !== undefined
      if (session) giveUpRestoring()
      else if (hadSession || ended) {
        giveUpRestoring()
        // The question to be opened belonged to the session that is gone.
        navigation.forget()
      }
      // Set after the branch above, which needs the former value.
      hadSession = session !== null
      service.sessionChanged(session, ended)
    }),
    options.realtime.onVynAiEvent(() => void service.wake()),
    voiceShortcut.onStatus(() => updateTray()),
    approvalAlerts.onStatus(() => updateTray()),
    holdFirstQuit(
      life,
      clock,
      async () => {
        // From here on a pause that fails in the tray no longer brings up the window.
        quitting = true
        try {
          // A failure is logged and not passed on, so that it can't keep the application from
          // ending.
          await service.stop('quit')
        } catch (failure) {
          log('warn', 'Background shutdown pause could not be confirmed', { error: errorText(failure) })
        }
      },
      () => service.dispose(),
    ),
    requests.handle('backgroundAiStatus', noInput, () => service.status(), fromMainWindow),
    requests.handle('backgroundAiConfigure', unread, change => service.configure(change), fromMainWindow),
    requests.handle('backgroundAiQuit', noInput, () => life.quit(), fromMainWindow),
    requests.handle('backgroundAiNavigation', noInput, () => navigation.take(), fromMainWindow),
  ]
  if (isWindows)
    stops.push(
      notifications.onActivated(details => {
        // The order decides: approvals, then finished documents, then questions. The first to
        // recognise the details ends the search, so one click has one effect.
        if (approvalAlerts.activate(details) || options.documentNotifications.activate(details)) return
        const activation = notificationActivation(details)
        if (activation) void activate(activation.tag, activation.answer)
      }),
    )

  return {
    async initialize() {
      try {
        await service.load()
      } catch (failure) {
        log('warn', 'Background AI stays off: its settings could not be read', { error: errorText(failure) })
      }
      // A session that comes from now on wakes the service itself.
      if (currentSession()) void service.wake()
      // `restore` catches its own failures, so `ready` resolves after the first attempt even
      // without a session. Later attempts don't hold up activations.
      void restore().then(markReady)
    },
    // One of the three is enough to keep the process without a window; after `dispose` none
    // counts.
    keepsProcessAlive: () =>
      !disposed && (service.keepsProcessAlive || voiceShortcut.keepsProcessAlive || approvalAlerts.keepsProcessAlive()),
    shouldShowWindow: () => !backgroundLaunch(facts.arguments),
    dispose() {
      if (disposed) return
      // Set before anything is taken down, because the teardown may itself publish a status. A
      // second call returns above.
      disposed = true
      giveUpRestoring()
      service.dispose()
      for (const stop of stops) stop()
      tray.remove()
    },
  }
}
