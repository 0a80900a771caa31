/*
 * Polls for finished document work, shows each completion and remembers per account how far the
 * user was told. A timer leads to a poll, which reads one page from the saved cursor, then saves a
 * binding, shows the notification and moves the cursor, in that order. An activated notification
 * is led back through its binding to the document or the chat. Scope, generation and authorization
 * are checked again after waits, so work begun under other rights stops. Nothing polls until the
 * stored data has been loaded.
 */
import type { Stop } from '../../../platform/index.ts'
import { type VynAiDocumentWork, vynAiNativeDocumentUrl } from '../../../shared/assistant/index.ts'
import type { DocumentReviewTarget } from '../../../shared/opened-targets.ts'
import type { VynAiService } from '../../assistant/index.ts'
import { type Clock, errorText, type Log } from '../../core/index.ts'
import {
  type DesktopSession,
  documentNotificationAuthorization,
  documentNotificationScope,
} from '../../identity/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import type { DocumentNoticeAction } from './document-toast.ts'
import {
  type DocumentNotificationBinding,
  type DocumentNotificationStore,
  documentNoticeTag,
  emptyDocumentNotifications,
  latestBindings,
  type NotifiedAccount,
} from './notification-data.ts'

/**
 * Long enough for events close together to end in one poll, since each wake replaces the timer
 * before it.
 */
const SOON_MS = 250
const IDLE_MS = 60_000

interface CompletionNotificationsOptions {
  store: DocumentNotificationStore
  currentSession(): DesktopSession | null
  withSession: VynAiAccess['withVynAiSession']
  page: VynAiService['documentCompletions']
  work: VynAiService['documentWork']
  /** Resolves once the notification stands on the screen, or at once where there are none. */
  show(binding: DocumentNotificationBinding, work: VynAiDocumentWork): Promise<void>
  dismissAll(): void
  open(url: string): Promise<void>
  navigate(target: DocumentReviewTarget): void
  clock: Clock
  log: Log
}

/** Tells the user once of each piece of document work that the assistant has finished. */
export class DocumentCompletionNotifications {
  private data = emptyDocumentNotifications()
  private ready = false
  private disposed = false
  /** Moves when the account's rights do: nothing of what was shown or begun before counts any more. */
  private generation = 0
  /**
   * The hash under which the current generation began; isCurrent and call compare the live session
   * with it.
   */
  private authorization: string | null
  private stopTimer: Stop | null = null
  private polling: Promise<void> | null = null
  /** Something has happened since the running poll began, which may have looked too early. */
  private askedAgain = false
  /**
   * Tags being followed right now, so a second click on the same notification does nothing until
   * the first is done.
   */
  private readonly activating = new Set<string>()

  constructor(private readonly options: CompletionNotificationsOptions) {
    this.authorization = documentNotificationAuthorization(options.currentSession())
  }

  /**
   * If loading fails, ready stays false, and neither wake nor poll does anything after that.
   */
  async initialize(): Promise<void> {
    this.data = await this.options.store.load()
    this.ready = true
    this.wake()
  }

  /** True when other rights hold from now on. */
  sessionChanged(): boolean {
    const authorization = documentNotificationAuthorization(this.options.currentSession())
    const changed = authorization !== this.authorization
    if (changed) {
      this.authorization = authorization
      // The hash alone wouldn't do: rights that change and change back give the same hash, but
      // work begun before must still stop.
      this.generation++
      this.options.dismissAll()
    }
    // Needed even without a change, and above all after signing in: a poll without a scope sets no
    // timer of its own.
    this.wake()
    return changed
  }

  /**
   * Replaces the waiting timer whatever its delay, so an event during the idle minute brings the
   * next poll forward to 250 ms.
   */
  wake(delay = SOON_MS): void {
    if (!this.ready || this.disposed) return
    this.stopTimer?.()
    this.stopTimer = this.options.clock.after(delay, () => {
      this.stopTimer = null
      this.poll().catch(failure =>
        this.options.log('warn', 'Document completion notifications will retry', { error: errorText(failure) }),
      )
    })
  }

  poll(): Promise<void> {
    // One poll runs at a time; a second caller gets the same promise and leaves a mark that
    // shortens the wait afterwards.
    if (this.polling) {
      this.askedAgain = true
      return this.polling
    }
    const scope = this.scope()
    if (scope === null || !this.ready || this.disposed) return Promise.resolve()
    this.polling = this.tellOfCompletions(scope, this.generation).finally(() => {
      this.polling = null
      // Runs after a failure too, which is how a retry comes about. A timer that is already set,
      // for the next page or a new event, is kept; otherwise the wait is 250 ms if someone asked
      // meanwhile, else a minute.
      if (!this.stopTimer) this.wake(this.askedAgain ? SOON_MS : IDLE_MS)
      this.askedAgain = false
    })
    return this.polling
  }

  async activate(tag: string, action: DocumentNoticeAction): Promise<void> {
    const scope = this.scope()
    if (scope === null || this.disposed || this.activating.has(tag)) return
    const binding = this.account(scope).bindings.find(one => one.tag === tag)
    if (!binding) return
    this.activating.add(tag)
    try {
      await this.follow(binding, action, scope, this.generation)
    } finally {
      this.activating.delete(tag)
    }
  }

  dispose(): void {
    this.disposed = true
    // A poll or click that is still running finds itself outdated at its next check.
    this.generation++
    this.stopTimer?.()
    this.stopTimer = null
    this.options.dismissAll()
  }

  /**
   * Handles one page, moving the cursor by one completion at a time. With the cursor at '0' and
   * entries '1' and '2', a failure to show '2' leaves '1' saved, and the next poll begins with
   * '2'.
   */
  private async tellOfCompletions(scope: string, generation: number): Promise<void> {
    const { dismissAll, page, show } = this.options
    const isCurrent = () => this.isCurrent(scope, generation)
    const { cursor } = this.account(scope)
    const { completions, next_cursor } = await this.call(scope, generation, session => page(session, cursor))
    for (const { chat_id, cursor: place, document_work } of completions) {
      if (!isCurrent()) return
      // Throwing here leaves the cursor before this entry, so the next poll meets it again.
      if (document_work.state !== 'completed')
        throw new Error('Only verified work can create a completion notification.')
      // The binding is saved before the notification appears, so that a click on it can be
      // resolved even after a restart.
      const binding = await this.bind(scope, place, { chatId: chat_id, iterationId: document_work.iteration_id })
      if (!isCurrent()) return
      await show(binding, document_work)
      // The rights may have changed just before this notification reached the screen, after
      // sessionChanged had cleared it, so the late one is taken away here.
      if (!isCurrent()) return dismissAll()
      // Only now: what wasn't shown is told again.
      await this.save(scope, { ...this.account(scope), cursor: place })
    }
    // A further page is fetched by a new poll; the timer set here keeps the idle wait from being
    // used.
    if (next_cursor !== null && isCurrent()) this.wake()
  }

  private async bind(
    scope: string,
    place: string,
    { chatId, iterationId }: DocumentReviewTarget,
  ): Promise<DocumentNotificationBinding> {
    const account = this.account(scope)
    const known = account.bindings.find(one => one.chatId === chatId && one.iterationId === iterationId)
    // A retry, or the same work at a later place in the list, keeps its first tag, so the new
    // notification replaces the old one.
    if (known) return known
    const binding = { tag: documentNoticeTag(scope, place), chatId, iterationId }
    await this.save(scope, { ...account, bindings: latestBindings([...account.bindings, binding]) })
    return binding
  }

  private async follow(
    { chatId, iterationId }: DocumentNotificationBinding,
    action: DocumentNoticeAction,
    scope: string,
    generation: number,
  ): Promise<void> {
    const { currentSession, navigate, open, work } = this.options
    // The work is fetched afresh, since its state and documents may differ from when the
    // notification was shown.
    const found = await this.call(scope, generation, session => work(session, { chatId, iterationId }))
    const session = currentSession()
    // The stored id may hold capitals, so it is lowered before it is compared with the answer.
    const isSame = found.iteration_id === iterationId.toLowerCase() && found.state === 'completed'
    if (!session || !this.isCurrent(scope, generation) || !isSame) return
    const [document, ...others] = found.documents
    // Just one document can be opened directly. None, several or a wish to give feedback lead to
    // the chat.
    if (action === 'feedback' || !document || others.length > 0) return navigate({ chatId, iterationId })
    if (!session.companies.some(({ name }) => name === document.company))
      throw new Error('This document is no longer available to this account.')
    await open(vynAiNativeDocumentUrl(session.siteUrl, document))
  }

  private scope(): string | null {
    return documentNotificationScope(this.options.currentSession())
  }

  private account(scope: string): NotifiedAccount {
    return this.data.accounts[scope] ?? { cursor: '0', bindings: [] }
  }

  /** What couldn't be written isn't taken as told. */
  private async save(scope: string, account: NotifiedAccount): Promise<void> {
    const data = { ...this.data, accounts: { ...this.data.accounts, [scope]: account } }
    // Memory follows the file: when writing fails, this.data keeps the old cursor and the
    // completion is told again.
    await this.options.store.save(data)
    this.data = data
  }

  /**
   * Looks at the live session as well as the generation, because the session can change before
   * sessionChanged is called.
   */
  private isCurrent(scope: string, generation: number): boolean {
    const session = this.options.currentSession()
    return (
      !this.disposed &&
      this.generation === generation &&
      documentNotificationScope(session) === scope &&
      documentNotificationAuthorization(session) === this.authorization
    )
  }

  private call<T>(scope: string, generation: number, operation: (session: DesktopSession) => Promise<T>): Promise<T> {
    return this.options.withSession(session => {
      // The session handed in by withSession is checked too, so that the operation doesn't run
      // with one whose rights differ from those the caller began under.
      const isSame = documentNotificationAuthorization(session) === this.authorization
      if (!isSame || !this.isCurrent(scope, generation)) throw new Error('The notification account changed.')
      return operation(session)
    })
  }
}
