import type { Stop } from '../../platform/index.ts'
import type { RendererSession } from '../../shared/session.ts'
import {
  DEVELOPER_MODE_NEEDS_SIGN_IN,
  VYN_AI_ASSERTION_STALE,
  type VynAiService,
  VynAiSessionInvalidError,
  VynAiUnavailableError,
} from '../assistant/index.ts'
import { type Clock, errorName, type Log } from '../core/index.ts'
import { type DesktopSession, SessionExpiredError, sameEnterprisePrimary } from '../identity/index.ts'
import type { RealtimeService } from '../realtime/index.ts'
import type { AuthService, ReplaceToken } from '../sign-in/index.ts'
import { enterpriseExchangeIsStale, vynProofNeedsExchange, vynProofRemainingMs } from './ai-access-proof.ts'
import { JUST_GIVEN_MS, type SessionBroker, type SessionObserver } from './broker.ts'

/** What voice, approvals, background assistance and computer control may do for the signed-in user. */
export interface VynAiAccess {
  readonly vynAi: VynAiService
  /** Runs an operation of the assistant with a usable proof, and once more when the service rejects the proof. */
  withVynAiSession<T>(operation: (session: DesktopSession) => Promise<T>): Promise<T>
  currentSession(): DesktopSession | null
  restoreSession(): Promise<RendererSession | null>
  onSessionChanged(listener: SessionObserver): Stop
  keepRealtimeInBackground(enabled: boolean, owner?: RealtimeOwner): void
}

export type RealtimeOwner = 'background-ai' | 'native-approvals'

interface ProofServices {
  auth: Pick<AuthService, 'vynAiProofIsLate' | 'refreshVynAiProof' | 'renewVynAiProofByExchange'>
  realtime: Pick<
    RealtimeService,
    | 'reconnectEnterpriseVynAi'
    | 'requestVynAiReconciliation'
    | 'setEnterpriseVynAiAuthExpiryHandler'
    | 'setVynAiReconcileHandler'
  >
  vynAi: VynAiService
  clock: Clock
  log: Log
}

/** A proof with more than this left is still sent when it can't be renewed. */
const VYN_PROOF_MINIMUM_REMAINING_MS = 15_000
const VYN_AI_PROOF_RETRY_DELAYS_MS = [5_000, 30_000, 120_000, 600_000, 3_600_000]
const REALTIME_RETRY_WINDOW_MS = 60_000

const sessionChanged = () => new Error('Your Orvanta session changed while Vyn AI was reconnecting.')
const notReconnected = () =>
  new VynAiUnavailableError('Vyn AI could not reconnect yet. Check your connection and try again.', true)
const secondProofRefused = () =>
  new VynAiUnavailableError('Vyn AI could not accept the replacement Enterprise proof. Try again.', true)

const isEnterpriseProof = (session: DesktopSession | null): session is DesktopSession =>
  session?.backend === 'erpnext' && session.vyn?.source === 'enterprise'

/** Keeps the proof that the assistant service asks for: a Vyn POS session's own credential, or a workspace's second one. */
export class AssistantProofUpkeep {
  private vynAiRenewalInFlight: { expected: DesktopSession; promise: Promise<DesktopSession> } | null = null
  /** The record whose proof was last renewed for the realtime service, and until when that counts. */
  private realtimeAuthRetry: { session: DesktopSession; until: number } | null = null
  private stopRecovery: Stop | null = null
  /** The last proof of a workspace that took the place of a refused one. */
  private secondProof: string | undefined

  constructor(
    private readonly broker: SessionBroker,
    private readonly services: ProofServices,
  ) {
    const { realtime, vynAi } = services
    broker.observe(session => {
      if (!session) this.realtimeAuthRetry = null
      this.scheduleRecovery(0)
    })
    realtime.setEnterpriseVynAiAuthExpiryHandler(() => void this.onRealtimeRefusal())
    realtime.setVynAiReconcileHandler(() => this.withVynAiSession(session => vynAi.chats(session)))
  }

  vynAiSession(): DesktopSession {
    if (!this.broker.active) throw new Error('Sign in to use Vyn AI.')
    return this.broker.active
  }

  async withVynAiSession<T>(operation: (session: DesktopSession) => Promise<T>): Promise<T> {
    const first = await this.preparedSession()
    try {
      return await operation(first.session)
    } catch (failure) {
      if (!(failure instanceof VynAiSessionInvalidError)) throw failure
      this.assertDoubtful(failure, first.session)
    }
    let session = this.vynAiSuccessor(first.session)
    if (!session) {
      if (first.renewed) throw await this.rejectedAgain(first.session)
      session = await this.refreshVynAiSession(first.session)
      if (session.backend === 'erpnext') this.secondProof = session.vyn?.access_token
    }
    try {
      return await operation(session)
    } catch (failure) {
      if (!(failure instanceof VynAiSessionInvalidError) || this.broker.active !== session) throw failure
      this.assertDoubtful(failure, session)
      throw await this.rejectedAgain(session)
    }
  }

  /**
   * A proof that was given a moment ago is good: then the assistant alone refuses it. Where its service says otherwise
   * and a new proof hasn't helped, the next one waits: each has the screens and the live connection begin anew.
   */
  private assertDoubtful({ otherwise }: VynAiSessionInvalidError, { vyn }: DesktopSession): void {
    if (!vyn || !this.broker.isJustGiven({ token: vyn.access_token })) return
    if (otherwise) throw otherwise
    if (vyn.access_token === this.secondProof) throw secondProofRefused()
  }

  private needsExchange(session: DesktopSession): boolean {
    return vynProofNeedsExchange(session, this.services.clock.now(), this.broker.grantedAt(session.vyn?.access_token))
  }

  private async preparedSession(): Promise<{ session: DesktopSession; renewed: boolean }> {
    const found = this.vynAiSession()
    let prepared = { session: found, renewed: false }
    if (this.needsExchange(found)) {
      try {
        prepared = { session: await this.refreshVynAiSession(found), renewed: true }
      } catch (failure) {
        const session = this.broker.continuation(found)
        const remainingMs = session ? vynProofRemainingMs(session, this.services.clock.now()) : 0
        const mayGoOn = failure instanceof VynAiUnavailableError && remainingMs > VYN_PROOF_MINIMUM_REMAINING_MS
        if (!session || !mayGoOn) throw failure
        this.services.log('warn', 'Vyn AI renewal deferred; continuing with the still-valid proof', { remainingMs })
        prepared = { session, renewed: false }
      }
    }
    if (!prepared.session.vyn) throw new VynAiUnavailableError('Vyn AI access is not available for this account.')
    return prepared
  }

  /** A proof that was renewed a moment ago is rejected: renewing once more would not help. */
  private async rejectedAgain(session: DesktopSession): Promise<Error> {
    if (session.backend !== 'vyn') return secondProofRefused()
    if (this.broker.active === session) await this.broker.expireSession()
    return new SessionExpiredError()
  }

  /** The active session, when it carries a newer proof of the same credential's owner. */
  private vynAiSuccessor(expected: DesktopSession): DesktopSession | null {
    if (expected.backend === 'vyn') return this.broker.activeVynSuccessor(expected)
    const { active } = this.broker
    return active?.vyn && active !== expected && sameEnterprisePrimary(expected, active) ? active : null
  }

  refreshVynAiSession(expected: DesktopSession): Promise<DesktopSession> {
    const successor = this.vynAiSuccessor(expected)
    if (successor) return Promise.resolve(successor)
    if (expected.backend === 'vyn') return this.renewVynSession(expected)
    if (this.vynAiRenewalInFlight?.expected === expected) return this.vynAiRenewalInFlight.promise
    const promise = this.renewEnterpriseProof(expected).finally(() => {
      if (this.vynAiRenewalInFlight?.promise === promise) this.vynAiRenewalInFlight = null
    })
    this.vynAiRenewalInFlight = { expected, promise }
    return promise
  }

  private async renewEnterpriseProof(expected: DesktopSession): Promise<DesktopSession> {
    const { auth, log } = this.services
    try {
      return await this.broker.changeCredentials(expected, async current => {
        // Another renewal came first; its proof does, unless it is the very one that was to be replaced.
        const replaced = current !== expected && current.vyn?.access_token !== expected.vyn?.access_token
        if (replaced && !this.needsExchange(current)) return current
        return this.publishEnterpriseVynProof(current, replace => auth.refreshVynAiProof(current, replace))
      })
    } catch (failure) {
      const successor = this.vynAiSuccessor(expected)
      if (successor) return successor
      const current = this.broker.continuation(expected)
      if (!current) throw sessionChanged()
      log('warn', 'Enterprise Vyn AI proof exchange deferred', { name: errorName(failure) })
      if (!(failure instanceof SessionExpiredError) || !current.vyn) throw notReconnected()
      // A site may refuse new proofs alone. A message that was refused waits for the next sign-in only if its page has
      // gone before it hears of the refusal.
      throw await this.broker.afterRefusal(new SessionExpiredError(notReconnected()), current)
    }
  }

  private async renewVynSession(expected: DesktopSession): Promise<DesktopSession> {
    try {
      return await this.broker.renewRefused(expected)
    } catch (failure) {
      if (failure instanceof SessionExpiredError) throw failure
      throw this.broker.active === expected ? notReconnected() : sessionChanged()
    }
  }

  private async publishEnterpriseVynProof(
    expected: DesktopSession,
    renew: (replace: ReplaceToken) => Promise<DesktopSession>,
  ): Promise<DesktopSession> {
    let current = expected
    const renewed = await renew(async renewal => {
      current = await this.broker.replaceCredential(expected, renewal)
      // Whoever asks for a proof from now on asks for the one that is on its way.
      if (this.vynAiRenewalInFlight?.expected === expected) this.vynAiRenewalInFlight.expected = current
      return current
    })
    if (this.broker.active !== current || !renewed.vyn || !sameEnterprisePrimary(current, renewed))
      throw sessionChanged()
    this.broker.publishProof(current, renewed)
    this.noteRealtimeRetry(renewed)
    this.services.realtime.reconnectEnterpriseVynAi(renewed)
    return renewed
  }

  // --- Developer Mode ---

  /** The service wants a recent exchange for it, however long the proof would still last. */
  async freshenDeveloperModeProof(force = false): Promise<void> {
    const { auth, clock, log } = this.services
    const session = this.broker.active
    if (!isEnterpriseProof(session)) return
    if (!force && !enterpriseExchangeIsStale(session, clock.now())) return
    try {
      await this.broker.changeCredentials(session, current =>
        this.publishEnterpriseVynProof(current, replace => auth.renewVynAiProofByExchange(current, replace)),
      )
    } catch (failure) {
      if (force) throw failure
      log('warn', 'Developer Mode proof refresh deferred', { name: errorName(failure) })
    }
  }

  developerModeNotOffered(session: DesktopSession): VynAiUnavailableError {
    return isEnterpriseProof(session) && enterpriseExchangeIsStale(session, this.services.clock.now())
      ? new VynAiUnavailableError(DEVELOPER_MODE_NEEDS_SIGN_IN, false, VYN_AI_ASSERTION_STALE)
      : new VynAiUnavailableError('Developer Mode is available only to eligible Vyn Enterprise businesses.')
  }

  // --- In the background ---

  /** A workspace that has no proof yet gets one as soon as the services allow. */
  private scheduleRecovery(attempt: number): void {
    this.stopRecovery?.()
    this.stopRecovery = null
    // What an ending application asks for fails at once, and would be asked for again without a pause.
    if (this.broker.closing) return
    const session = this.broker.active
    const late = this.services.auth.vynAiProofIsLate
    if (session?.backend !== 'erpnext' || (session.vyn && !late)) return
    const wait = VYN_AI_PROOF_RETRY_DELAYS_MS[Math.min(attempt, VYN_AI_PROOF_RETRY_DELAYS_MS.length - 1)] ?? 0
    const delay = late ? 0 : wait
    this.stopRecovery = this.services.clock.after(delay, () => {
      this.stopRecovery = null
      void this.recover(session, attempt)
    })
  }

  private async recover(session: DesktopSession, attempt: number): Promise<void> {
    const { log } = this.services
    try {
      await this.refreshVynAiSession(session)
      log('info', 'Enterprise Vyn AI proof re-established in the background', { attempt })
    } catch (failure) {
      // The attempt may have replaced the workspace's token before it failed; it still counts as one.
      if (!this.broker.continuation(session)) return
      log('warn', 'Enterprise Vyn AI proof recovery deferred', { attempt, name: errorName(failure) })
      this.scheduleRecovery(attempt + 1)
    }
  }

  /** The service has already dropped the assistant's connection. That alone signs nobody out of the workspace. */
  private async onRealtimeRefusal(): Promise<void> {
    const { clock, log } = this.services
    const session = this.broker.active
    if (!isEnterpriseProof(session)) return
    const retry = this.realtimeAuthRetry
    if (retry?.session === session && retry.until > clock.now()) return this.connectLater(session)
    this.noteRealtimeRetry(session)
    try {
      this.noteRealtimeRetry(await this.refreshVynAiSession(session))
    } catch (failure) {
      const current = this.broker.continuation(session)
      if (!current) return
      this.realtimeAuthRetry = null
      this.connectLater(current)
      log('warn', 'Enterprise Vyn AI realtime proof exchange deferred', { name: errorName(failure) })
    }
  }

  /** The chats are read meanwhile. A new proof or another session connects by itself, and ends the wait. */
  private connectLater(session: DesktopSession): void {
    const { clock, realtime } = this.services
    realtime.requestVynAiReconciliation(1)
    this.stopRecovery?.()
    this.stopRecovery = clock.after(JUST_GIVEN_MS, () => {
      this.noteRealtimeRetry(session)
      realtime.reconnectEnterpriseVynAi(session)
    })
  }

  private noteRealtimeRetry(session: DesktopSession): void {
    this.realtimeAuthRetry = { session, until: this.services.clock.now() + REALTIME_RETRY_WINDOW_MS }
  }
}
