import type { Stop } from '../../platform/index.ts'
import { type Clock, errorName, type Log } from '../core/index.ts'
import { type DesktopSession, sharesCredentials } from '../identity/index.ts'
import { SessionEndedError } from './auth-failures.ts'
import type { SecureStore } from './secure-store.ts'

const SAVE_RETRY_MS = 60_000

/** Whether the work that holds it still belongs to the session it began with. */
export type Hold = () => boolean

/**
 * Stores sessions, remembers the newest credential whatever record the callers still hold, and keeps work that was
 * begun before a sign-in or sign-out from storing anything after it.
 */
export class SessionKeeper {
  private stretch = 0
  private newest: DesktopSession | null = null
  /** Every token that the session in the file has had since its sign-in. */
  private tokens = new Set<string>()
  private closed = false
  private readonly unfinished = new Set<Promise<unknown>>()
  /** Set while the file doesn't hold the newest record. */
  private stopSaving: Stop | null = null

  constructor(
    private readonly store: SecureStore,
    private readonly outside: { clock: Clock; log: Log },
  ) {}

  /**
   * Runs what has a server grant or replace a credential, up to the point where it is stored. A replaced one is dead as
   * soon as the server has answered, and a new one that nobody holds would live on.
   */
  async exchanging<T>(exchange: () => Promise<T>): Promise<T> {
    this.assertOpen()
    return this.finishing(exchange())
  }

  /** The process doesn't end before this work. */
  async finishing<T>(work: Promise<T>): Promise<T> {
    this.unfinished.add(work)
    try {
      return await work
    } finally {
      this.unfinished.delete(work)
    }
  }

  get closing(): boolean {
    return this.closed
  }

  assertOpen(): void {
    if (this.closed) throw new Error('Orvanta is closing.')
  }

  /** The process ends: no credential is asked for any more, and what is under way comes to its end. */
  async close(): Promise<void> {
    this.closed = true
    while (this.unfinished.size > 0) await Promise.allSettled(this.unfinished)
    if (this.stopSaving) await this.save()
  }

  hold(): Hold {
    const begun = this.stretch
    return () => begun === this.stretch
  }

  /** For renewing a session. Another sign-in may be in the file already, a few seconds before it takes over. */
  holdFor({ token }: DesktopSession): Hold {
    if (this.newest && !this.tokens.has(token))
      throw new Error('Your Orvanta session changed. Try the operation again.')
    return this.hold()
  }

  /** Rejects when nothing can be stored now. */
  tryFile(): Promise<void> {
    return this.store.rewrite()
  }

  async signedIn(session: DesktopSession): Promise<void> {
    this.assertOpen()
    await this.begin(session)
  }

  private async begin(session: DesktopSession): Promise<void> {
    this.stretch++
    await this.store.saveSession(session)
    // What began meanwhile began with the session before.
    this.stretch++
    this.forgetUnsaved()
    this.newest = session
    this.tokens = new Set([session.token])
  }

  async renewed(session: DesktopSession, hold: Hold): Promise<void> {
    if (!hold()) throw new SessionEndedError()
    this.newest = session
    this.tokens.add(session.token)
    await this.save()
  }

  /** A full disk must not cost the only credential that still works: it goes on in memory until the file takes it. */
  private async save(): Promise<void> {
    const { newest, outside } = this
    this.forgetUnsaved()
    if (!newest) return
    try {
      await this.store.saveSession(newest)
    } catch (failure) {
      const { cause } = failure as Error
      outside.log('warn', 'The renewed session could not be stored and goes on in memory', { name: errorName(cause) })
      if (this.newest !== newest || this.closed) return
      this.stopSaving = outside.clock.after(SAVE_RETRY_MS, () => void this.save())
    }
  }

  private forgetUnsaved(): void {
    this.stopSaving?.()
    this.stopSaving = null
  }

  /** The device's token may have been replaced since the proof was asked for; the file must not go back to the old one. */
  async persistRefreshedVynAiProof(session: DesktopSession, hold: Hold): Promise<void> {
    const { newest } = this
    await this.renewed(newest && newest.token !== session.token ? { ...newest, vyn: session.vyn } : session, hold)
  }

  /** The newest record of the same account; without a session, of whichever account there was. */
  newestOf<T extends DesktopSession | null>(session: T): T | DesktopSession {
    const { newest } = this
    return newest && (!session || sharesCredentials(session, newest)) ? newest : session
  }

  /** The same session as it is in the file: the assistant's proof may have come since. */
  recordOf(session: DesktopSession): DesktopSession {
    return this.newest?.token === session.token ? this.newest : session
  }

  async end(): Promise<void> {
    this.stretch++
    this.newest = null
    this.forgetUnsaved()
    await this.store.clearSession()
  }

  /** Takes a session that nobody adopted out of the file and puts the active one back. */
  async replace(unwanted: DesktopSession, active: DesktopSession | null): Promise<void> {
    if (this.newest !== unwanted) return
    if (active) await this.begin(active)
    else await this.end()
  }
}
