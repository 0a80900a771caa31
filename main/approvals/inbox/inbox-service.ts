/*
 * Keeps the list of native approval requests for the signed-in account, and decides when to read
 * it again and when to announce what is new. A session change resets everything, loads the stored
 * settings and starts a reading; later wakes, settings and callers go through refresh, which runs
 * reconcile, read and show in turn. The outcome lands in one shared state object, of which others
 * get copies. Readings and settings work compare a generation number after waiting, so what began
 * for an earlier session doesn't alter the state of the current one.
 */
import type { Stop } from '../../../platform/index.ts'
import type { ApprovalAlertSettings, ApprovalInboxStatus } from '../../../shared/approvals.ts'
import { withoutHiddenCharacters } from '../../../shared/assistant/index.ts'
import { hasOnlyKeys, isRecord } from '../../../shared/checks.ts'
import type { Clock } from '../../core/index.ts'
import { approvalPreferenceScope, type DesktopSession } from '../../identity/index.ts'
import { approvalKinds, type NativeApprovalConnection, type NativeApprovalSource } from '../connection.ts'
import type { NativeDocument } from '../native-document.ts'
import type { ApprovalRequest } from '../records/records.ts'
import { voiceActions } from '../words/spoken-grammar.ts'
import { nativeApprovalSummary } from '../words/summary.ts'
import type { ApprovalPreferencesStore } from './preferences.ts'
import { RecentSet } from './recent-set.ts'
import { isApprovalWake } from './wake.ts'

/**
 * Counted from the first wake: later ones don't restart the timer, so a steady stream can't put
 * the reading off for ever.
 */
const WAKE_DELAY_MS = 400
/** How long the first reading waits for the connection that tells of what changes after it. */
const CONNECTING_MS = 2_000
/**
 * For each category. A cursor that is left after the last of them sets hasMore.
 */
const MAX_PAGES = 10
/**
 * Checked after a whole page is added, so the list can be longer: 90 held and a page of 20 new
 * ones make 110.
 */
const ENOUGH_REQUESTS = 100
/**
 * Beyond this the oldest version is forgotten, and would be announced again if it were still
 * listed.
 */
const MAX_NOTIFIED = 500
const MAX_WAKES = 128

const SIGN_IN = 'Sign in to an Enterprise account to review native approvals.'

export interface ApprovalInboxOptions {
  currentSession(): DesktopSession | null
  source: Pick<NativeApprovalSource, 'open'>
  voiceSupported: boolean
  store: ApprovalPreferencesStore
  /** Keeps the site's live connection open without a window. */
  keepRealtime(enabled: boolean): void
  /** That connection is being made, and will wake the inbox. */
  isConnecting(): boolean
  /** Whether an alert would be seen, and not by somebody who has the window before them. */
  canNotify(): boolean
  notify(request: ApprovalRequest, additional: number): void
  dismissNotifications(): void
  offerAutomatic(connection: NativeApprovalConnection, requests: ApprovalRequest[]): Promise<void>
  emit(status: ApprovalInboxStatus): void
  clock: Clock
}

/**
 * A key that is present must hold a boolean, even undefined is refused: configure spreads the
 * input over the state, where undefined would replace a real setting.
 */
const isSetting = (value: unknown): value is Partial<ApprovalAlertSettings> =>
  isRecord(value) &&
  Object.keys(value).length > 0 &&
  hasOnlyKeys(value, ['enabled', 'automaticSpokenPrompts']) &&
  Object.values(value).every(setting => typeof setting === 'boolean')

/**
 * The same id with another digest is a new version and is announced again. The two revision fields
 * don't count here.
 */
const versionOf = ({ request_id, request_digest, document_digest, policy_digest }: ApprovalRequest): string =>
  [request_id, request_digest, document_digest, policy_digest].join(':')

/** The requests that the signed-in person may decide on, and whether new ones are announced. */
export class ApprovalInboxService {
  /**
   * Changed in place, and handed out only as a structuredClone, so no receiver can alter it.
   */
  private state: ApprovalInboxStatus
  /**
   * Null when the session has no approval scope. It is compared with a freshly computed one before
   * settings or requests are touched, as the session may have changed before sessionChanged is
   * called.
   */
  private scope: string | null = null
  /** Moves with every session: what began before it changes nothing any more. */
  private generation = 0
  /**
   * What the last successful reading found, by request id; nativeDocument accepts no other ids.
   */
  private requests = new Map<string, ApprovalRequest>()
  private readonly notified = new RecentSet(MAX_NOTIFIED)
  /**
   * Ids of pushed wakes already acted on, so a push that is delivered twice causes one reading.
   */
  private readonly wakes = new RecentSet(MAX_WAKES)
  private connection: NativeApprovalConnection | null = null
  private stopTimer: Stop | null = null
  /**
   * True while the first reading waits for the live connection. The next wake then replaces the
   * long timer with the short one.
   */
  private connecting = false
  private refreshing: Promise<ApprovalInboxStatus> | null = null
  /** Something may have changed since the running refresh began. */
  private dirty = false
  /**
   * The end of the queue of settings writes. It never rejects, or one failed write would block
   * those after it.
   */
  private writing: Promise<unknown> = Promise.resolve()
  /**
   * Counts each "no" to spoken prompts, so that a "yes" queued before it can tell that it has been
   * overruled.
   */
  private automaticOptOut = 0
  /**
   * Lets sessionChanged see that settings were changed while it was loading the stored ones.
   */
  private configurationRevision = 0
  private readonly listeners = new Set<() => void>()

  constructor(private readonly options: ApprovalInboxOptions) {
    this.state = this.emptyStatus(SIGN_IN)
  }

  /**
   * Also the gate for wake: with both settings off, no wake starts a reading.
   */
  get keepsProcessAlive(): boolean {
    return this.scope !== null && (this.state.enabled || this.state.automaticSpokenPrompts)
  }

  status(): ApprovalInboxStatus {
    return structuredClone(this.state)
  }

  onStatus(listener: () => void): Stop {
    // A wrapper each time: the same function may listen twice.
    const entry = () => listener()
    this.listeners.add(entry)
    return () => this.listeners.delete(entry)
  }

  /** Starts over for the account that is signed in now. Resolves with its settings; its requests follow. */
  async sessionChanged(): Promise<void> {
    // The functions are called detached from the options object, so an implementation can't rely
    // on "this".
    const { clock, currentSession, dismissNotifications, isConnecting, keepRealtime, store, voiceSupported } =
      this.options
    // Raised before the first await, so that work still running for the earlier session is
    // outdated from here on.
    const generation = ++this.generation
    const { configurationRevision } = this
    const scope = approvalPreferenceScope(currentSession(), clock.now())
    this.scope = scope
    this.connection?.invalidate()
    this.connection = null
    // Lets a new refresh start while the old one may still be running; the old one finds another
    // value here when it ends and leaves the fields alone.
    this.refreshing = null
    this.dirty = false
    this.stopTimer?.()
    this.stopTimer = null
    this.requests.clear()
    this.notified.clear()
    this.wakes.clear()
    dismissNotifications()
    this.state = this.emptyStatus(scope ? 'Refresh to check current native approvals.' : SIGN_IN)
    keepRealtime(false)
    // Published before any waiting, so the requests of the earlier account disappear at once.
    this.publish()
    if (!scope) return
    try {
      // Lets queued saves finish first, so that load reads their result.
      await this.writing
      if (this.generation !== generation) return
      const saved = await store.load()
      if (this.generation !== generation) return
      // When configure was accepted during the wait, its values are newer than the loaded ones and
      // stay.
      if (this.configurationRevision === configurationRevision) {
        // The file holds the settings of one account. Those of another count as none, and both
        // settings start as off.
        const own = saved?.scope === scope ? saved : null
        this.state.enabled = own?.enabled ?? false
        this.state.automaticSpokenPrompts = voiceSupported && (own?.automaticSpokenPrompts ?? false)
      }
      keepRealtime(this.keepsProcessAlive)
      // Asked after keepRealtime, in case that call is what starts the connection.
      this.connecting = this.keepsProcessAlive && isConnecting()
      this.state.loading = this.connecting
      this.publish()
      // With a connection on its way the reading waits 2000 ms, or 400 ms from the wake that comes
      // first. Otherwise it starts now, and isn't awaited, so a slow site doesn't hold up the
      // settings.
      if (this.connecting) this.refreshAfter(CONNECTING_MS)
      else void this.refresh()
    } catch {
      if (this.generation !== generation) return
      this.state.message = 'The native approval settings could not be loaded.'
      this.publish()
    }
  }

  async configure(input: unknown): Promise<ApprovalInboxStatus> {
    const { clock, currentSession, dismissNotifications, keepRealtime, store, voiceSupported } = this.options
    if (!isSetting(input))
      throw new Error('Choose whether to enable native approval alerts or automatic spoken prompts.')
    const scope = approvalPreferenceScope(currentSession(), clock.now())
    if (!scope || scope !== this.scope)
      throw new Error('Sign in to an Enterprise account to configure approval alerts.')
    if (input.automaticSpokenPrompts && !voiceSupported)
      throw new Error('Automatic spoken prompts require an unlocked Windows or Mac.')
    this.configurationRevision++
    const { generation } = this
    // A "no" holds before it is written. Example: a "yes" is queued with count 0, then a "no"
    // raises the count to 1; when the "yes" has been saved, 1 differs from 0 and the state stays
    // off. The "no" is saved after it, so the file ends as off too.
    if (input.automaticSpokenPrompts === false) {
      this.automaticOptOut++
      this.state.automaticSpokenPrompts = false
      this.publish()
    }
    // Read after the increase above, so a call doesn't overrule itself.
    const optOut = this.automaticOptOut
    const assertSame = () => {
      if (this.generation !== generation) throw new Error('The signed-in approval session changed.')
    }
    const write = this.writing.then(async () => {
      assertSame()
      // The state is read when this write has its turn, not when configure was called, so queued
      // partial changes add up instead of undoing each other.
      const { enabled, automaticSpokenPrompts } = { ...this.state, ...input }
      await store.save({ scope, enabled, automaticSpokenPrompts })
      // The session can change during the save. The file then has the settings under their own
      // scope, but the state of the new session isn't touched.
      assertSame()
      this.state.enabled = enabled
      this.state.automaticSpokenPrompts = automaticSpokenPrompts && this.automaticOptOut === optOut
      if (!enabled) dismissNotifications()
      keepRealtime(this.keepsProcessAlive)
      this.publish()
    })
    // Only the queue swallows the failure; the caller still gets it from the await below.
    this.writing = write.catch(() => undefined)
    await write
    return this.generation === generation && this.keepsProcessAlive ? this.refresh() : this.status()
  }

  /** Something may have changed: without a value after a silence, with one as the site says it. */
  wake(value?: unknown): void {
    if (!this.keepsProcessAlive) return
    if (value !== undefined) {
      // Pushed wakes count only after a reading has found that the site supports background push.
      // A wake without a value skips these checks.
      if (!this.state.backgroundPush || !isApprovalWake(value) || this.wakes.has(value.id)) return
      this.wakes.add(value.id)
    }
    // The running reading may have passed the change already, so one more follows when it ends,
    // however many wakes come meanwhile.
    if (this.refreshing) {
      this.dirty = true
      return
    }
    if (this.connecting || !this.stopTimer) this.refreshAfter(WAKE_DELAY_MS)
    this.connecting = false
  }

  private refreshAfter(delay: number): void {
    this.stopTimer?.()
    this.stopTimer = this.options.clock.after(delay, () => void this.refresh())
  }

  /**
   * Callers that come during a reading share its promise. A new reading cancels the waiting timer,
   * which would only repeat it.
   */
  refresh(): Promise<ApprovalInboxStatus> {
    if (this.refreshing) return this.refreshing
    this.stopTimer?.()
    this.stopTimer = null
    this.connecting = false
    const refreshing = this.reconcile(this.generation).finally(() => {
      if (this.refreshing !== refreshing) return
      this.refreshing = null
      if (!this.dirty) return
      this.dirty = false
      // Goes through wake, so the reading is dropped if both settings are off by now, and is
      // delayed like any other.
      this.wake()
    })
    this.refreshing = refreshing
    return refreshing
  }

  /** The document of a listed request, as the site names it now. */
  async nativeDocument(requestId: string): Promise<NativeDocument> {
    if (!this.requests.has(requestId)) throw new Error('Refresh the native approval inbox before opening this request.')
    // Asks the site again instead of using the listed summary, which may be out of date.
    const { summary } = await (await this.options.source.open()).detail(requestId)
    return { doctype: summary.doctype, name: summary.name }
  }

  /**
   * Running work is outdated by the new generation, and the null scope makes late wakes do
   * nothing.
   */
  dispose(): void {
    this.generation++
    this.scope = null
    this.connection?.invalidate()
    this.stopTimer?.()
    this.stopTimer = null
    this.options.dismissNotifications()
    this.options.keepRealtime(false)
    this.listeners.clear()
  }

  private emptyStatus(message: string): ApprovalInboxStatus {
    return {
      enabled: false,
      automaticSpokenPrompts: false,
      available: false,
      backgroundPush: false,
      voiceSupported: this.options.voiceSupported,
      items: [],
      hasMore: false,
      loading: false,
      message,
    }
  }

  private publish(): void {
    this.options.emit(this.status())
    // Goes through a copy, so a listener may stop itself or add others during the round.
    for (const listener of [...this.listeners]) listener()
  }

  /**
   * A failed reading doesn't reject: it becomes a message in the status, so callers need no
   * handling of their own.
   */
  private async reconcile(generation: number): Promise<ApprovalInboxStatus> {
    const { clock, currentSession, source } = this.options
    const moved = () => this.generation !== generation
    if (!this.scope || approvalPreferenceScope(currentSession(), clock.now()) !== this.scope) return this.status()
    this.state.loading = true
    this.publish()
    try {
      const connection = await source.open()
      if (moved()) return this.status()
      this.connection = connection
      const found = await this.read(connection, moved)
      if (moved()) return this.status()
      await this.show(connection, found, moved)
    } catch {
      if (moved()) return this.status()
      // Old requests are removed rather than shown as current. The alert settings stay, but with
      // backgroundPush false pushed wakes are ignored until a reading succeeds.
      this.requests.clear()
      Object.assign(this.state, {
        items: [],
        available: false,
        backgroundPush: false,
        message: 'Native approvals are unavailable for this account or site. Use the native application.',
      })
    }
    if (!moved()) {
      this.state.loading = false
      this.publish()
    }
    return this.status()
  }

  /** What waits in every category, up to a number that somebody would still read through. */
  private async read(
    connection: NativeApprovalConnection,
    moved: () => boolean,
  ): Promise<{ requests: Map<string, ApprovalRequest>; hasMore: boolean }> {
    // Keyed by id, so a request that turns up on two pages or in two categories is listed once, as
    // read last.
    const requests = new Map<string, ApprovalRequest>()
    const { categories } = connection.capabilities
    let hasMore = false
    for (const kind of approvalKinds.filter(each => categories[each])) {
      let cursor: string | null = '0'
      for (let page = 0; cursor !== null && page < MAX_PAGES; page++) {
        const { items, next_cursor } = await connection.inbox(kind, cursor)
        if (moved()) return { requests, hasMore }
        for (const item of items) requests.set(item.request_id, item)
        // The same cursor would fetch the same page again. The error fails the whole reading,
        // including pages already read.
        if (next_cursor === cursor) throw new Error('The native approval page did not advance.')
        cursor = next_cursor
        // Says that there may be more even without a further cursor, since the remaining
        // categories haven't been asked.
        if (requests.size >= ENOUGH_REQUESTS) return { requests, hasMore: true }
      }
      hasMore ||= cursor !== null
    }
    return { requests, hasMore }
  }

  private async show(
    connection: NativeApprovalConnection,
    { requests, hasMore }: { requests: Map<string, ApprovalRequest>; hasMore: boolean },
    moved: () => boolean,
  ): Promise<void> {
    const { canNotify, notify, offerAutomatic } = this.options
    const { background_push, decisions_available } = connection.capabilities
    this.requests = requests
    const all = [...requests.values()]
    let message = 'No pending native requests are available to you.'
    if (all.length > 0) message = 'Current requests you are permitted to review.'
    if (hasMore) message = 'More requests may be available in the native application.'
    if (this.keepsProcessAlive && !background_push)
      message += ' This site supports refresh and reconnect checks; background push is unavailable.'
    Object.assign(this.state, {
      available: true,
      backgroundPush: background_push,
      hasMore,
      message,
      items: all.map(request => ({
        requestId: request.request_id,
        summary: withoutHiddenCharacters(nativeApprovalSummary(request)),
        voiceAvailable:
          !request.summary.document_action && decisions_available && voiceActions(request.actions).length > 0,
        manualAvailable: decisions_available && request.actions.some(({ available }) => available),
      })),
    })
    // Offered before the alert below. A failure only adds to the message, and the list is still
    // shown.
    if (this.state.automaticSpokenPrompts) {
      try {
        await offerAutomatic(connection, all)
      } catch {
        if (!moved())
          this.state.message +=
            ' Automatic spoken prompts could not be saved safely. Use Review by voice or the native application.'
      }
    }
    // When no alert can be shown now, nothing is marked as notified, so a later reading can still
    // announce it.
    if (moved() || !this.state.enabled || !canNotify()) return
    // One alert speaks for all new versions: with three of them, notify gets the first and the
    // number 2.
    const [first, ...others] = all.filter(request => !this.notified.has(versionOf(request)))
    if (!first) return
    notify(first, others.length)
    // Marked only after notify has returned; if it throws, they still count as new.
    for (const request of [first, ...others]) this.notified.add(versionOf(request))
  }
}
