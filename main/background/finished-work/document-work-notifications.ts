/*
 * Joins the poller, the notice board and the opened target to the desktop. Session changes and
 * realtime events wake the poller, which shows its notifications through the board. Clicks come
 * back by two ways, event handlers or, on Windows, the activate method, and both wait for the
 * stored data before the poller follows them. Work meant for the chat is kept in the navigation
 * target until the page asks for it.
 */
import type { Facts, Notifications, Opener } from '../../../platform/index.ts'
import type { DocumentReviewTarget } from '../../../shared/opened-targets.ts'
import {
  type Clock,
  errorText,
  type LiveWindow,
  type Log,
  noInput,
  type Requests,
  type StateFile,
  sendEvent,
} from '../../core/index.ts'
import { documentNotificationAuthorization } from '../../identity/index.ts'
import type { RealtimeService } from '../../realtime/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import { NoticeBoard } from '../notice-board.ts'
import { OpenedTarget } from '../opened-target.ts'
import { DocumentCompletionNotifications } from './completion-notifications.ts'
import {
  DOCUMENT_NOTICE_TITLE,
  type DocumentNoticeAction,
  documentActivation,
  documentCompletionToast,
} from './document-toast.ts'
import { DocumentNotificationStore } from './notification-data.ts'

interface DocumentWorkOptions {
  access: VynAiAccess
  realtime: Pick<RealtimeService, 'onVynAiEvent'>
  getWindow: LiveWindow
  showWindow(): void
  facts: Pick<Facts, 'os'>
  file: StateFile
  notifications: Notifications
  opener: Pick<Opener, 'url'>
  clock: Clock
  log: Log
}

export interface DocumentWorkNotifications {
  initialize(): Promise<void>
  /** True when the activated notification was one of its own. */
  activate(details: unknown): boolean
  dispose(): void
}

/** Shows finished document work on the desktop, and leads from there to the document or to its review. */
export const createDocumentWorkNotifications = (
  requests: Requests,
  options: DocumentWorkOptions,
): DocumentWorkNotifications => {
  const { access, clock, facts, getWindow, log, notifications, opener } = options
  const { currentSession, vynAi } = access
  const isWindows = facts.os === 'windows'
  /** The work to be reviewed, under the rights with which it was opened. */
  const navigation = new OpenedTarget<DocumentReviewTarget>(() => documentNotificationAuthorization(currentSession()))
  // A placeholder until the promise below puts its resolve function here, which it does at once.
  let markReady: () => void = () => undefined
  const ready = new Promise<void>(resolve => {
    markReady = resolve
  })

  const activate = async (tag: string, action: DocumentNoticeAction): Promise<void> => {
    // Windows can report a click on a notification from an earlier run before the bindings are
    // loaded; without this wait its tag would not be found.
    await ready
    try {
      await poller.activate(tag, action)
    } catch (failure) {
      // A click must lead somewhere: if the document can't be opened, the user at least gets the
      // window.
      options.showWindow()
      log('warn', 'Document notification needs a fresh review in the chat', { error: errorText(failure) })
    }
  }

  const board = new NoticeBoard(notifications, clock, {
    late: 'The completion notification could not be confirmed.',
    refused: 'The completion notification could not be shown.',
  })
  // Activate above already refers to this constant, which works because it runs only after this
  // line has been passed.
  const poller: DocumentCompletionNotifications = new DocumentCompletionNotifications({
    store: new DocumentNotificationStore(options.file),
    currentSession,
    withSession: access.withVynAiSession,
    page: vynAi.documentCompletions,
    work: vynAi.documentWork,
    async show({ tag }, work) {
      // Returning counts as shown, so the cursor moves on and these completions aren't told later,
      // when notifications become available.
      if (!(await notifications.available())) return
      const notice = { title: DOCUMENT_NOTICE_TITLE, body: work.summary, stays: true }
      // Windows tells of all notifications in one place.
      if (isWindows) {
        const toast = { tag, group: 'document-work', xml: documentCompletionToast(tag, work) }
        // No handlers are passed here: a click arrives through the activate method with the tag
        // from the XML. The same tag names the notification on the board and in the toast.
        return board.show(tag, { ...notice, toast }, {})
      }
      await board.show(
        tag,
        { ...notice, button: 'Give feedback' },
        { clicked: () => void activate(tag, 'review'), pressed: () => void activate(tag, 'feedback') },
      )
    },
    dismissAll: () => board.dismissAll(),
    open: url => opener.url(url),
    navigate(target) {
      // Without an authorization nothing is kept, so the window isn't raised and the page isn't
      // told.
      if (!navigation.open(target)) return
      options.showWindow()
      // The event carries no target; the page fetches it with vynAiDocumentNavigation, which hands
      // it out once.
      sendEvent(getWindow, 'vynAiDocumentNavigate')
    },
    clock,
    log,
  })

  const stops = [
    access.onSessionChanged(() => {
      // A target opened under the old rights is dropped together with the notifications.
      if (poller.sessionChanged()) navigation.forget()
    }),
    options.realtime.onVynAiEvent(({ type }) => {
      // Other event types, such as progress, don't bring a poll forward.
      if (type === 'document_work' || type === 'completed') poller.wake()
    }),
    requests.handle('vynAiDocumentNavigation', noInput, () => navigation.take(), {
      mainFrameOnly: 'Open document feedback from the Orvanta window.',
    }),
  ]

  return {
    async initialize() {
      try {
        await poller.initialize()
      } finally {
        // Also after a failed load, or waiting clicks would hang for good. They then find no
        // binding and end quietly.
        markReady()
      }
    },
    activate(details) {
      const activation = documentActivation(details)
      // Not awaited: the caller learns at once whose notification it was, while opening goes on
      // and logs its own failures.
      if (activation) void activate(activation.tag, activation.action)
      return activation !== null
    },
    dispose() {
      // The poller clears the screen and its timer first, then the listeners are removed.
      poller.dispose()
      for (const stop of stops) stop()
    },
  }
}
