import type { Stop } from '../../platform/index.ts'
import type { FailureKind } from '../../shared/failures.ts'
import type { RendererSession } from '../../shared/session.ts'
import { type Clock, errorName, type LiveWindow, type Log, sendEvent } from '../core/index.ts'
import { type ApiClient, type DashboardCache, hasRendererWorkspace, hasUsableAppSession } from '../gateway/index.ts'
import {
  type DesktopSession,
  hasSameOutputIdentity,
  isSessionExpired,
  SessionExpiredError,
  sameEnterpriseIdentity,
  sameEnterprisePrimary,
  sameIdentity,
} from '../identity/index.ts'
import type { RealtimeService } from '../realtime/index.ts'
import { type AuthService, SessionEndedError, sessionRenewalDelay, toRendererSession } from '../sign-in/index.ts'

type SessionEnd = 'expired' | 'logout'
export type SessionObserver = (session: DesktopSession | null, reason?: SessionEnd) => void

interface BrokerServices {
  auth: Pick<AuthService, 'restore' | 'kept' | 'refresh' | 'isSpent' | 'isOver' | 'logout' | 'discard' | 'close'>
  api: Pick<ApiClient, 'configure'>
  realtime: Pick<RealtimeService, 'connect' | 'disconnect' | 'reconnectEnterpriseVynAi'>
  dashboardCache: Pick<DashboardCache, 'clear'>
  liveWindow: LiveWindow
  clock: Clock
  log: Log
}

/** Makes a new session the active one. */
type Adopt = (session: DesktopSession) => Promise<RendererSession>

/** There is a session, but its server could not say whether it still counts. */
class SessionNotReachedError extends Error {
  override readonly name = 'SessionNotReachedError'
  readonly kind: FailureKind = 'unavailable'
  constructor() {
    super('You are still signed in, but Orvanta could not reach your business. Check your connection and try again.')
  }
}

const SHORTEST_WAIT = 1_000
const LONGEST_WAIT = 24 * 60 * 60_000
const VYN_RETRY_DELAY = 60_000
export const JUST_GIVEN_MS = 5 * 60_000
const ENTERPRISE_RETRY_DELAY = 60 * 60_000
const AFTER_SLEEP_DELAY = 30_000

const sessionChanged = () => new Error('Your Orvanta session changed while it was reconnecting.')

/** Waits for the end of something whose failure is told to others. */
const settled = async (work: Promise<unknown> | null): Promise<void> => {
  await work?.then(
    () => {},
    () => {},
  )
}

/**
 * The one owner of the signed-in session. Everyone else reads the active record when it is needed and compares it
 * again after each wait. A sign-in, a sign-out and an expiry move the generation; a renewal replaces the record only.
 */
export class SessionBroker {
  private session: DesktopSession | null = null
  private sessionGeneration = 0
  private restoration: Promise<RendererSession | null> | null = null
  /** A page waits for the restoration, and so needs no word of it. */
  private pageWaits = false
  private readonly signIns = new Set<Promise<unknown>>()
  /** A page came while somebody was signing in elsewhere, and was told of nobody. */
  private pageMissedSignIn = false
  /** A stored session waits until its server can be reached. */
  private unreached = false
  private renewal: { expected: DesktopSession; promise: Promise<DesktopSession> } | null = null
  /** Until everyone has the new credential. The old one is perhaps dead already. */
  private replacement: Promise<DesktopSession> | null = null
  /** `asked` for a renewal that comes however long the token would still last. */
  private renewalTimer: { stop: Stop; asked: boolean } | null = null
  /** The active record's credentials, with the time at which a server gave them; undefined for restored ones. */
  private grants = new Map<string | undefined, number | undefined>()
  /** The sign-outs and expiries that still clean up. */
  private ending: Promise<void> | null = null
  private endings = 0
  private closed = false
  private enterpriseCredentials: Promise<void> = Promise.resolve()
  private readonly observers = new Set<SessionObserver>()

  constructor(private readonly services: BrokerServices) {}

  get active(): DesktopSession | null {
    return this.session
  }

  get generation(): number {
    return this.sessionGeneration
  }

  get closing(): boolean {
    return this.closed
  }

  observe(observer: SessionObserver): Stop {
    // A wrapper each time: the same function may observe twice, and each removal takes away its own.
    const entry: SessionObserver = (session, reason) => observer(session, reason)
    this.observers.add(entry)
    return () => this.observers.delete(entry)
  }

  // --- Signing in ---

  /**
   * Runs a sign-in once nothing else is at work on the stored session. `adopt` makes the new session the active one,
   * unless a sign-out or an expiry came before it was there.
   */
  async signIn<T>(authenticate: (adopt: Adopt) => Promise<T>): Promise<T> {
    while (this.restoration || this.ending) {
      await settled(this.restoration)
      await settled(this.ending)
    }
    const { endings } = this
    const run = async () => {
      // Without a network the stored session isn't active, and the new one takes its place in the file.
      const kept = this.session ? null : await this.services.auth.kept()
      return authenticate(session => this.adopt(session, endings, kept))
    }
    const signIn = run()
    this.signIns.add(signIn)
    try {
      return await signIn
    } finally {
      this.signIns.delete(signIn)
      if (this.signIns.size === 0) this.pageMissedSignIn = false
    }
  }

  private async adopt(session: DesktopSession, endings: number, kept: DesktopSession | null): Promise<RendererSession> {
    if (this.endings !== endings) {
      await this.discard(session)
      throw new SessionEndedError()
    }
    const shown = this.session
    const previous = shown ?? kept
    const answer = this.activate(session)
    // The page that asked for it has given way to another, or to the session before, and hears no answer.
    if (shown) this.takeAlong(session)
    else if (this.pageMissedSignIn) this.tellScreens(session)
    // Two sign-ins ran side by side. The later one counts, whichever of them was the last to write the file.
    if (previous) void this.discard(previous)
    return answer
  }

  /** Revokes a session that was made but must not be used, and leaves the active one stored. Never rejects. */
  discard(unwanted: DesktopSession): Promise<void> {
    return this.whileEnding(async earlier => {
      await earlier
      try {
        await this.services.auth.discard(unwanted, this.session)
      } catch (failure) {
        this.services.log('warn', 'Orvanta session cleanup failed', { name: errorName(failure) })
      }
    })
  }

  private activate(session: DesktopSession): RendererSession {
    this.sessionGeneration++
    this.unreached = false
    // The session before is perhaps still being renewed, and nobody waits for that any more.
    this.replacement = null
    this.session = session
    this.noteGrants(session, this.services.clock.now())
    this.notify()
    this.services.api.configure(session)
    this.scheduleRenewal()
    return toRendererSession(session)
  }

  /**
   * For a page. While a sign-in runs it gets nothing, since both would renew and store what they found, and hears of
   * the new session when that is there; that a session is kept stays true meanwhile. Rejects with `SessionNotReachedError` when it may be tried again.
   */
  restore(): Promise<RendererSession | null> {
    if (this.session) return Promise.resolve(toRendererSession(this.session))
    if (this.signIns.size > 0) {
      this.pageMissedSignIn = true
      return this.unreached ? Promise.reject(new SessionNotReachedError()) : Promise.resolve(null)
    }
    this.pageWaits = true
    return this.joinRestoration()
  }

  private joinRestoration(): Promise<RendererSession | null> {
    if (this.restoration) return this.restoration
    const restoration = this.restoreStored().finally(() => {
      if (this.restoration === restoration) this.restoration = null
    })
    this.restoration = restoration
    return restoration
  }

  /** For work without a page. It comes after a running sign-in, and a page that shows nobody signed in is told. */
  async restoreInBackground(): Promise<RendererSession | null> {
    while (this.signIns.size > 0) await Promise.allSettled(this.signIns)
    if (this.session) return toRendererSession(this.session)
    if (!this.restoration) this.pageWaits = false
    try {
      return await this.joinRestoration()
    } catch (failure) {
      if (failure instanceof SessionNotReachedError) return null
      throw failure
    } finally {
      if (this.session && !this.pageWaits) this.tellScreens(this.session)
    }
  }

  private async restoreStored(): Promise<RendererSession | null> {
    const generation = this.sessionGeneration
    // Only the endings of this moment: a later one waits for this restore.
    await settled(this.ending)
    const restored = this.sessionGeneration === generation ? await this.services.auth.restore() : null
    if (this.sessionGeneration === generation) {
      this.session = restored
      if (restored) this.noteGrants(restored, undefined)
      this.services.api.configure(restored)
      this.scheduleRenewal()
      this.notify()
      const kept = restored ? null : await this.services.auth.kept()
      if (this.sessionGeneration === generation) this.unreached = kept !== null
      if (kept) throw new SessionNotReachedError()
    }
    return this.session && toRendererSession(this.session)
  }

  // --- Ending ---

  /** Rejects when the stored session could not be removed; the broker has signed out nevertheless. */
  logout(): Promise<void> {
    const previous = this.end('logout')
    return this.whileEnding(async () => {
      const cleared = previous && this.clearDashboards(previous)
      await settled(this.restoration)
      try {
        await this.services.auth.logout(previous)
      } finally {
        await cleared
      }
    })
  }

  /** Never rejects. */
  expireSession(): Promise<void> {
    const previous = this.end('expired')
    return this.whileEnding(async () => {
      const cleared = previous && this.clearDashboards(previous)
      await settled(this.restoration)
      try {
        await this.services.auth.logout(previous)
      } catch (failure) {
        this.services.log('warn', 'Orvanta session cleanup failed', { name: errorName(failure) })
      }
      await cleared
      sendEvent(this.services.liveWindow, 'sessionExpired')
    })
  }

  /**
   * The process ends. A credential that is being replaced is dead at the server already: only once the new one is
   * stored can the next start go on with it. What is read with it afterwards, the next start reads itself.
   */
  async close(): Promise<void> {
    this.closed = true
    this.stopTimer()
    await Promise.all([this.services.auth.close(), settled(this.ending)])
  }

  private end(reason: SessionEnd): DesktopSession | null {
    const previous = this.session
    this.sessionGeneration++
    this.endings++
    this.unreached = false
    this.stopTimer()
    this.session = null
    this.notify(reason)
    this.services.realtime.disconnect()
    this.services.api.configure(null)
    return previous
  }

  private whileEnding(cleanUp: (earlier: Promise<void>) => Promise<void>): Promise<void> {
    const earlier = settled(this.ending)
    const work = cleanUp(earlier)
    const ending = Promise.all([earlier, settled(work)]).then(() => {
      if (this.ending === ending) this.ending = null
    })
    this.ending = ending
    return work
  }

  async clearDashboards(session: DesktopSession): Promise<void> {
    try {
      await this.services.dashboardCache.clear(session)
    } catch (failure) {
      this.services.log('warn', 'Orvanta dashboard cache cleanup failed', { name: errorName(failure) })
    }
  }

  // --- Requests that were refused ---

  /**
   * Sends something, and once more with the session's next record where the credential was refused: whoever refuses one
   * has done nothing yet.
   */
  async renewing<T>(session: DesktopSession, send: (current: DesktopSession) => Promise<T>): Promise<T> {
    // A dialog may have been open since.
    const current = this.continuation(session) ?? session
    try {
      return await send(current)
    } catch (failure) {
      if (!(failure instanceof SessionExpiredError)) throw failure
      return this.once(await this.successorOf(current, failure), send)
    }
  }

  /** Sends what must not go out twice. */
  async once<T>(session: DesktopSession, send: (current: DesktopSession) => Promise<T>): Promise<T> {
    try {
      return await send(session)
    } catch (failure) {
      throw failure instanceof SessionExpiredError ? await this.afterRefusal(failure, session) : failure
    }
  }

  /** The record that follows a refused one; without any, fails with what the refusal comes to. */
  private async successorOf(refused: DesktopSession, refusal: SessionExpiredError): Promise<DesktopSession> {
    const isGood = refusal.otherwise && this.isJustGiven(refused)
    if (refused.backend === 'vyn' && !isGood) return this.renewRefused(refused)
    const failure = await this.afterRefusal(refusal, refused)
    const successor = this.continuation(refused)
    if (!successor || this.counts(refused)) throw failure
    return successor
  }

  /** A newer record for a Vyn POS session whose credential was refused. When there can be none, the session ends. */
  async renewRefused(refused: DesktopSession): Promise<DesktopSession> {
    const successor = this.activeVynSuccessor(refused)
    if (successor) return successor
    try {
      return await this.renewActiveSession(refused)
    } catch (failure) {
      const late = this.activeVynSuccessor(refused)
      if (late) return late
      throw failure
    }
  }

  /**
   * The active session for a request that isn't sent again when it is refused. While its credential is being replaced,
   * the server has perhaps done so already. And a computer that slept wakes with a Vyn POS credential that has run out,
   * while the timer that renews it still waits; the refusal would end the session.
   */
  async upToDateSession(): Promise<DesktopSession | null> {
    const { session: asking } = this
    try {
      await this.replacement
    } catch (failure) {
      if (failure instanceof SessionExpiredError) throw failure
    }
    const { session } = this
    // Another person who has signed in meanwhile didn't ask for it.
    if (session && !sameIdentity(session, asking)) throw sessionChanged()
    if (session?.backend !== 'vyn') return session
    const isLate = isSessionExpired(session, this.services.clock.now()) || this.services.auth.isSpent(session)
    return isLate ? this.renewRefused(session) : session
  }

  /** A credential that its service gave a moment ago is good, whoever refuses it. */
  isJustGiven({ token }: Pick<DesktopSession, 'token'>): boolean {
    const since = this.grantedAt(token)
    return since !== undefined && this.services.clock.now() - since < JUST_GIVEN_MS
  }

  /**
   * What a refused request comes to. Where the refusal leaves open whether the session is over, a renewal tells, or the
   * workspace's site: one resource that refuses everybody signs nobody out.
   */
  async afterRefusal(refusal: SessionExpiredError, refused: DesktopSession | null): Promise<Error> {
    const { otherwise } = refusal
    if (otherwise && refused?.backend === 'vyn') {
      if (!this.isJustGiven(refused)) await this.renewRefused(refused)
      return otherwise
    }
    if (otherwise && refused) {
      await settled(this.replacement)
      const isOver = this.counts(refused) && (await this.services.auth.isOver(refused))
      if (!isOver) return otherwise
    }
    await this.expireRefused(refused)
    return refusal
  }

  /**
   * Ends the session whose request was refused with 401, unless it is no longer the one that counts: a request may
   * come back long after its credential was renewed. A renewal that is running decides first.
   */
  async expireRefused(refused: DesktopSession | null): Promise<void> {
    await settled(this.replacement)
    // Many may have waited, and only the first of them ends it.
    if (this.counts(refused)) await this.expireSession()
  }

  // --- Renewing ---

  /**
   * One renewal for each record: whoever asks meanwhile gets the same. After a failure the session has ended, or is to be
   * renewed later.
   */
  renewActiveSession(expected: DesktopSession): Promise<DesktopSession> {
    if (this.session !== expected) return Promise.reject(sessionChanged())
    if (this.renewal?.expected === expected) return this.renewal.promise
    const promise = this.renew(expected)
      .catch(failure => this.afterFailedRenewal(expected, failure))
      .finally(() => {
        if (this.renewal?.promise === promise) this.renewal = null
      })
    this.renewal = { expected, promise }
    return promise
  }

  private async afterFailedRenewal(expected: DesktopSession, failure: unknown): Promise<never> {
    if (this.counts(expected) && !this.closed) {
      const { clock, log } = this.services
      const isWorkspace = expected.backend !== 'vyn'
      const isOver = failure instanceof SessionExpiredError || (isWorkspace && isSessionExpired(expected, clock.now()))
      if (isOver) await this.expireSession()
      else {
        log('warn', 'Orvanta session renewal deferred', { name: errorName(failure) })
        this.scheduleRenewal(isWorkspace ? ENTERPRISE_RETRY_DELAY : VYN_RETRY_DELAY)
      }
    }
    throw failure
  }

  private renew(expected: DesktopSession): Promise<DesktopSession> {
    return this.changeCredentials(expected, async current => {
      // The token was renewed on the way to a new proof while this renewal waited its turn.
      if (current.token !== expected.token) return current
      const renewed = await this.replaceCredential(current, this.services.auth.refresh(current))
      if (hasUsableAppSession(renewed) || this.session !== renewed) return renewed
      void this.expireSession()
      throw new SessionExpiredError()
    })
  }

  /** Everyone goes over to the new credential as soon as it is there. */
  replaceCredential(current: DesktopSession, renewal: Promise<DesktopSession>): Promise<DesktopSession> {
    const replacement = this.adoptRenewed(current, renewal).finally(() => {
      if (this.replacement === replacement) this.replacement = null
    })
    this.replacement = replacement
    return replacement
  }

  private async adoptRenewed(current: DesktopSession, renewal: Promise<DesktopSession>): Promise<DesktopSession> {
    try {
      return this.publishRenewedSession(current, await renewal)
    } catch (failure) {
      if (!(failure instanceof SessionEndedError)) throw failure
      // A sign-in has taken the file meanwhile. The new credential is lost with that, and the old one is dead. The
      // sign-in takes over next; one that nobody waits for any more gives the file back.
      const isGivenBack = async () => (await this.services.auth.kept())?.token === current.token
      while (this.session === current && this.signIns.size > 0 && !(await isGivenBack()))
        await settled(Promise.race(this.signIns))
      if (this.session !== current) throw failure
      void this.expireSession()
      throw new SessionExpiredError()
    }
  }

  /**
   * Runs `change` with the newest record of the session. A workspace's token and the assistant's proof hang together,
   * and each replacement ends the one before: two at once would leave the session with a dead one.
   */
  async changeCredentials<T>(expected: DesktopSession, change: (current: DesktopSession) => Promise<T>): Promise<T> {
    const run = async () => {
      this.assertOpen()
      const current = this.continuation(expected)
      if (!current) throw sessionChanged()
      return change(current)
    }
    if (expected.backend !== 'erpnext') return run()
    const inTurn = this.enterpriseCredentials.then(run)
    this.enterpriseCredentials = settled(inTurn)
    return inTurn
  }

  /** Nobody waits any more for what begins now: the new credential might never reach the file. */
  private assertOpen(): void {
    if (this.closed) throw new Error('Orvanta is closing.')
  }

  /** Replaces the expected record, and nothing but that one. */
  publishRenewedSession(expected: DesktopSession, renewed: DesktopSession): DesktopSession {
    this.replace(expected, renewed)
    this.takeAlong(renewed)
    this.services.log('info', 'Orvanta session renewed', { expiresAt: renewed.expiresAt })
    this.scheduleRenewal()
    return renewed
  }

  /** The screens and their live connection go over to the new record. */
  private takeAlong(session: DesktopSession): void {
    const { realtime } = this.services
    this.tellScreens(session)
    if (hasRendererWorkspace(session)) realtime.connect(session)
    else {
      realtime.disconnect()
      // Some accounts of a workspace reach the assistant alone; for any other this does nothing.
      realtime.reconnectEnterpriseVynAi(session)
    }
  }

  /** For a record that differs in the assistant's proof alone: the workspace's connection and its renewal stay. */
  publishProof(expected: DesktopSession, renewed: DesktopSession): void {
    this.replace(expected, renewed)
    this.tellScreens(renewed)
  }

  private replace(expected: DesktopSession, renewed: DesktopSession): void {
    if (this.session !== expected) throw sessionChanged()
    this.session = renewed
    this.noteGrants(renewed, this.services.clock.now())
    this.notify()
    this.services.api.configure(renewed)
  }

  private tellScreens(session: DesktopSession): void {
    sendEvent(this.services.liveWindow, 'sessionUpdated', toRendererSession(session))
  }

  /** With a delay the session is renewed when that has passed, however long its token would still last. */
  scheduleRenewal(retryDelay?: number): void {
    this.stopTimer()
    if (!this.session || this.closed) return
    const delay = retryDelay ?? this.renewalDelay(this.session)
    if (delay === null) return
    const wait = Math.min(Math.max(delay, SHORTEST_WAIT), LONGEST_WAIT)
    const asked = retryDelay !== undefined
    const stop = this.services.clock.after(wait, () => {
      this.renewalTimer = null
      this.renewWhenDue(asked)
    })
    this.renewalTimer = { stop, asked }
  }

  /** Timers stand still while the computer sleeps, and the session runs out all the same. */
  afterSleep(): void {
    const isDue = this.renewalTimer?.asked || (this.session !== null && this.renewalDelay(this.session) === 0)
    // The network needs a moment to come back.
    this.scheduleRenewal(isDue ? AFTER_SLEEP_DELAY : undefined)
  }

  private renewWhenDue(asked: boolean): void {
    const { session } = this
    if (!session) return
    const delay = this.renewalDelay(session)
    if (!asked && delay !== null && delay > 0) this.scheduleRenewal()
    else void settled(this.renewActiveSession(session))
  }

  private renewalDelay(session: DesktopSession): number | null {
    return sessionRenewalDelay(session, this.services.clock.now(), this.grantedAt(session.token))
  }

  grantedAt(credential: string | undefined): number | undefined {
    return this.grants.get(credential)
  }

  private noteGrants({ token, vyn }: DesktopSession, now: number | undefined): void {
    const { grants } = this
    const since = (credential: string | undefined) => (grants.has(credential) ? grants.get(credential) : now)
    this.grants = new Map([token, vyn?.access_token].map(credential => [credential, since(credential)]))
  }

  private stopTimer(): void {
    this.renewalTimer?.stop()
    this.renewalTimer = null
  }

  // --- Telling one record from the next ---

  private counts(refused: DesktopSession | null): boolean {
    const { session } = this
    return session === refused || (session !== null && refused !== null && sameEnterprisePrimary(refused, session))
  }

  /** The renewal that has already taken the place of a Vyn POS session. */
  activeVynSuccessor(expected: DesktopSession): DesktopSession | null {
    const { session } = this
    const follows = session && session !== expected && session.backend === 'vyn' && session.vyn
    return follows && hasSameOutputIdentity(expected, session) ? session : null
  }

  /** The active record, if it is the expected one or renewed from it. */
  continuation(expected: DesktopSession): DesktopSession | null {
    const { session } = this
    if (!session || session === expected) return session
    return sameEnterpriseIdentity(expected, session) ? session : this.activeVynSuccessor(expected)
  }

  private notify(reason?: SessionEnd): void {
    for (const observer of [...this.observers]) {
      try {
        observer(this.session, reason)
      } catch (failure) {
        this.services.log('warn', 'Main session observer failed', { name: errorName(failure) })
      }
    }
  }
}
