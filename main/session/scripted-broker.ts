// Stand-ins for the tests of the signed-in session: accounts, the sign-in service with its servers and file, and a
// whole set of session parts around them.

import type { AppWindow } from '../../platform/index.ts'
import type { VynAiService } from '../assistant/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { type DesktopSession, SessionExpiredError, type VynProof } from '../identity/index.ts'
import { siteSession } from '../identity/scripted-sessions.ts'
import type { RealtimeService } from '../realtime/index.ts'
import { type ReplaceToken, SessionEndedError } from '../sign-in/index.ts'
import { AssistantProofUpkeep } from './ai-access.ts'
import { SessionBroker } from './broker.ts'
import { RealtimeBinding } from './broker-realtime.ts'

/**
 * In milliseconds, the unit of the scripted clock.
 */
export const HOUR = 60 * 60_000
export const DAY = 24 * HOUR

/** What the servers say to one call. A proof may cost the workspace's token: "rotated" fails after that, "both" doesn't. */
export type Outcome = 'ok' | 'network' | 'refused' | 'rotated' | 'both'
/**
 * Names the point at which `answer` is asked, so a test can fail or delay one step and let the
 * others pass.
 */
export type Call = 'signIn' | 'restore' | 'refresh' | 'check' | 'revoke' | 'proof' | 'exchange'

/**
 * Plays the sign-in service with a file that holds one session. Work that waits notes `stretch`
 * before it starts and compares it afterwards, which is how it finds out that a sign-in or
 * sign-out came between.
 */
class ScriptedAuth {
  file: DesktopSession | null = null
  vynAiProofIsLate = false
  readonly calls: string[] = []
  /** Every time a credential was sent that its owner had already seen replaced. */
  readonly misuses: string[] = []
  /**
   * A test replaces this to choose outcomes. A promise that it holds back keeps the call under
   * way, so that something else can happen in the meantime.
   */
  answer: (call: Call) => Outcome | Promise<Outcome> = () => 'ok'
  /** A sign-in to a workspace waits for the first proof when it is stored already. */
  isSlow = () => false
  lifetime = HOUR
  /**
   * Holds replaced tokens and proofs alike. Nothing is taken out, so `use` notices an old
   * credential however late it is sent.
   */
  private readonly replaced = new Set<string>()
  /**
   * Goes up with each stored sign-in, each sign-out and each discard that touches the file, but
   * not with a refresh, which continues the same session.
   */
  private stretch = 0
  /**
   * Tokens of the session in the file, replaced ones included: a caller with an older record of
   * the same session passes `assertKept`, one of another session doesn't.
   */
  private tokens = new Set<string>()
  /**
   * Counts tokens and proofs together. The first session of a "vyn" account gets token-1, its
   * proof takes number 2 although that name is overwritten, and the next session gets token-3.
   */
  private issued = 0
  private refreshing: Promise<DesktopSession> | null = null

  constructor(private readonly clock: ManualClock) {}

  /** A session of the account with fresh credentials. */
  issue(backend: DesktopSession['backend'], user: string, more: Partial<DesktopSession> = {}): DesktopSession {
    const token = `token-${++this.issued}`
    const expiresAt = this.clock.in(this.lifetime)
    // `more` is spread last, so a test can override any field, even the token. A "vyn" session's
    // proof carries the session's own token and expiry.
    return {
      ...siteSession,
      provider: backend,
      backend,
      user: { id: user, email: `${user}@acme.test`, fullName: user },
      permissions: ['dashboard'],
      siteUrl: `https://${backend}.test`,
      token,
      expiresAt,
      ...(backend === 'vyn'
        ? { vyn: this.proof({ access_token: token, expires_at: expiresAt }) }
        : { deviceRecord: 'D1' }),
      ...more,
    }
  }

  proof(more: Partial<VynProof> = {}): VynProof {
    return {
      access_token: `proof-${++this.issued}`,
      refresh_token: 'r',
      session_id: 's',
      device_id: 'd',
      expires_at: this.clock.in(HOUR),
      refresh_expires_at: this.clock.in(30 * DAY),
      business_id: 1,
      locations: [],
      ...more,
    }
  }

  enterpriseProof(more: Partial<VynProof> = {}): VynProof {
    return this.proof({ business_id: 0, source: 'enterprise', exchanged_at: this.clock.in(0), ...more })
  }

  /**
   * The server is asked before the file changes, so a failed sign-in leaves the earlier session
   * stored.
   */
  async signIn(session: DesktopSession): Promise<DesktopSession> {
    await this.ask('signIn')
    this.stretch++
    this.file = session
    this.tokens = new Set([session.token])
    // The session is in the file already while this wait lasts. The outcome is ignored: a missing
    // proof doesn't fail the sign-in.
    if (session.backend === 'erpnext' && this.isSlow()) await this.answer('exchange')
    return session
  }

  async restore(): Promise<DesktopSession | null> {
    const { file, stretch } = this
    if (file) this.use(file.token)
    try {
      await this.ask('restore')
    } catch (failure) {
      // Only a refusal empties the file, and only if no other sign-in has filled it since. After a
      // network failure the session stays for a later attempt, though the result is null as well.
      if (failure instanceof SessionExpiredError && stretch === this.stretch) this.file = null
      return null
    }
    if (!file || stretch !== this.stretch) return null
    // The file gets a new object, so a record from before the restore no longer equals it in
    // `discard`.
    this.file = { ...file }
    this.tokens.add(file.token)
    return this.file
  }

  async kept(): Promise<DesktopSession | null> {
    return this.file
  }

  async close(): Promise<void> {
    // Waits for a refresh under way but doesn't pass on its failure; without one it resolves at
    // once.
    await Promise.allSettled([this.refreshing])
  }

  refresh(session: DesktopSession): Promise<DesktopSession> {
    this.refreshing = this.refreshOnce(session)
    return this.refreshing
  }

  private async refreshOnce(session: DesktopSession): Promise<DesktopSession> {
    const { stretch } = this
    this.assertKept(session)
    this.use(session.token)
    await this.ask('refresh')
    return this.replace(session, stretch)
  }

  isSpent({ token }: DesktopSession): boolean {
    return this.replaced.has(token)
  }

  async isOver(session: DesktopSession): Promise<boolean> {
    this.use(session.token)
    // The failure is caught as a value, so a network error gives false: it doesn't prove that the
    // session is over.
    return (await this.ask('check').catch(failure => failure)) instanceof SessionExpiredError
  }

  async logout(session: DesktopSession | null): Promise<void> {
    this.calls.push(`logout ${session?.user.id}`)
    // Comes before the wait for the server, so a renewal that finishes during the revocation
    // already finds itself outdated.
    this.stretch++
    this.file = null
    await this.answer('revoke')
  }

  async discard(unwanted: DesktopSession, active: DesktopSession | null): Promise<void> {
    this.calls.push(`discard ${unwanted.user.id}`)
    // Compares the object itself, not the account: if anything else has been stored since, the
    // file stays as it is.
    if (this.file !== unwanted) return
    this.stretch++
    this.file = active
    this.tokens = new Set(active ? [active.token] : [])
  }

  refreshVynAiProof(session: DesktopSession, replace: ReplaceToken): Promise<DesktopSession> {
    return this.renewProof(session, 'proof', replace)
  }

  renewVynAiProofByExchange(session: DesktopSession, replace: ReplaceToken): Promise<DesktopSession> {
    return this.renewProof(session, 'exchange', replace)
  }

  private async renewProof(session: DesktopSession, call: Call, replace: ReplaceToken): Promise<DesktopSession> {
    const { stretch } = this
    this.assertKept(session)
    this.use(session.token)
    if (session.vyn) this.use(session.vyn.access_token)
    const outcome = await this.ask(call)
    let current = session
    if (outcome === 'rotated' || outcome === 'both') {
      // `replace` gets the promise of the rotation before it is settled. The new token is in the
      // file before the second exchange is heard, so with "rotated" the call fails although the
      // token has changed; with "both" it goes on from the new record.
      current = await replace(this.hear('refresh').then(() => this.replace(session, stretch)))
      // The assistant's service may take long for its second answer.
      await this.hear('exchange')
      if (outcome === 'rotated') throw new Error('offline')
    }
    if (stretch !== this.stretch) throw new SessionEndedError()
    if (session.vyn) this.replaced.add(session.vyn.access_token)
    // Built on `current`, not on `session`: otherwise a rotation just made would be undone by the
    // old token.
    this.file = { ...current, vyn: this.enterpriseProof() }
    return this.file
  }

  private replace(session: DesktopSession, stretch: number): DesktopSession {
    // Marked before the check below, because the server has replaced the token even if the session
    // ended meanwhile.
    this.replaced.add(session.token)
    if (stretch !== this.stretch) throw new SessionEndedError()
    const { token, expiresAt } = this.issue(session.backend, session.user.id)
    const vyn = session.backend === 'vyn' ? this.proof({ access_token: token, expires_at: expiresAt }) : session.vyn
    // A workspace may file the device under another name each time.
    const deviceRecord = session.deviceRecord && `of ${token}`
    this.file = { ...session, token, expiresAt, deviceRecord, vyn }
    this.tokens.add(token)
    return this.file
  }

  /** Another sign-in is in the file, and takes over next. */
  private assertKept({ token }: DesktopSession): void {
    // With an empty file there is no other session to protect, so the call passes.
    if (this.file && !this.tokens.has(token)) throw new Error('Another session has signed in.')
  }

  private use(credential: string): void {
    if (this.replaced.has(credential)) this.misuses.push(credential)
  }

  /**
   * Logs the call and then hears the answer. The inner steps of `renewProof` use `hear` directly
   * and so leave no entry in `calls`.
   */
  private async ask(call: Call): Promise<Outcome> {
    this.calls.push(call)
    return this.hear(call)
  }

  /**
   * Turns "refused" into an expired session and "network" into a plain error; the other outcomes
   * are returned for the caller to act on.
   */
  private async hear(call: Call): Promise<Outcome> {
    const outcome = await this.answer(call)
    if (outcome === 'refused') throw new SessionExpiredError()
    if (outcome === 'network') throw new Error('offline')
    return outcome
  }
}

/** The session's parts around a scripted sign-in service. `said` lists what the screens and realtime were told. */
export const scriptedSession = () => {
  const clock = new ManualClock()
  const auth = new ScriptedAuth(clock)
  const said: string[] = []
  const logged: string[] = []
  // Both do nothing until a handler is set on `realtime`. The object is handed out whole, so a
  // test that calls through it reaches the handler set later.
  const refusals = { vyn: (_reason?: string) => {}, enterprise: () => {} }
  const say = (event: string) => () => void said.push(event)
  const bound: { session: DesktopSession | null } = { session: null }
  const window = { destroyed: false, messages: { send: (channel: string) => said.push(channel) } }
  // `serves` compares by identity, so a renewed record of the same account counts as not served
  // until `connect` gets it.
  let served: DesktopSession | null = null
  const realtime = {
    connect(session: DesktopSession) {
      served = session
      said.push('connect')
    },
    disconnect() {
      served = null
      said.push('disconnect')
    },
    serves: (session: DesktopSession) => served === session,
    publishStatus: say('status'),
    reconnectEnterpriseVynAi: say('reconnect assistant'),
    requestVynAiReconciliation: say('reconcile'),
    setAuthExpiryHandler: (handler: (reason: string) => void) => {
      refusals.vyn = (reason = 'refused') => handler(reason)
    },
    setEnterpriseVynAiAuthExpiryHandler: (handler: (reason: string) => void) => {
      refusals.enterprise = () => handler('refused')
    },
    setVynAiReconcileHandler: () => {},
  } satisfies Partial<RealtimeService>
  const services = {
    auth,
    clock,
    realtime,
    api: {
      configure: (session: DesktopSession | null) => {
        bound.session = session
      },
    },
    dashboardCache: { clear: async (session: DesktopSession) => void said.push(`clear ${session.user.id}`) },
    liveWindow: () => window as unknown as AppWindow,
    log: (_level: string, message: string) => void logged.push(message),
    vynAi: {} as VynAiService,
  }
  const broker = new SessionBroker(services)
  const proofs = new AssistantProofUpkeep(broker, services)
  const binding = new RealtimeBinding(broker, services)
  // The service's sign-in runs inside the broker's, and its result goes through `adopt`; signing
  // in at `auth` directly would fill the file without the broker knowing.
  const signIn = (session: DesktopSession) => broker.signIn(async adopt => adopt(await auth.signIn(session)))
  return { auth, binding, bound, broker, clock, logged, proofs, refusals, said, signIn }
}
