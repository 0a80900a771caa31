import { randomUUID } from 'node:crypto'
import type { Facts, Opener } from '../../platform/index.ts'
import { fields } from '../../shared/checks.ts'
import type { QrSignInChallenge, TwoFactorChallenge } from '../../shared/session.ts'
import {
  assertAuthProviderEnabled,
  type Clock,
  type ConfigReader,
  type Http,
  type Log,
  OAUTH_AUTH_PROVIDERS,
  PASSWORD_AUTH_PROVIDERS,
  QR_AUTH_PROVIDERS,
} from '../core/index.ts'
import { type DesktopSession, sameEnterpriseIdentity } from '../identity/index.ts'
import { VynApiError } from './auth-failures.ts'
import { BrowserSignIn } from './browser-sign-in.ts'
import { type DeviceDescriptor, describeDevice } from './device.ts'
import { EnterpriseSessions, type ReplaceToken } from './enterprise-sessions.ts'
import { EnterpriseSite } from './enterprise-site.ts'
import { QrSignIn } from './qr-sign-in.ts'
import type { SecureStore } from './secure-store.ts'
import { SessionKeeper } from './session-keeper.ts'
import { loginText } from './session-rules.ts'
import { TwoFactorSignIn } from './two-factor.ts'
import { VynClient } from './vyn-client.ts'
import { VynSessions } from './vyn-sessions.ts'
import { nestedVynTokens, storedEnterpriseVynTokens, storedVynTokens } from './vyn-tokens.ts'

interface AuthDependencies {
  store: SecureStore
  config: ConfigReader
  http: Http
  clock: Clock
  log: Log
  facts: Pick<Facts, 'os' | 'osRelease' | 'hostName' | 'packaged' | 'version'>
  opener: Pick<Opener, 'url'>
  randomId?: () => string
}

type LoginOutcome =
  { kind: 'authenticated'; session: DesktopSession } | { kind: 'two_factor'; challenge: TwoFactorChallenge }

/**
 * The one client of the servers that sign people in. It makes, renews, stores and revokes sessions but holds none:
 * the broker does. Inputs are checked here, so they may come as the screens sent them.
 */
export class AuthService {
  private readonly device: () => Promise<DeviceDescriptor>
  private readonly keeper: SessionKeeper
  private readonly vyn: VynClient
  private readonly vynSessions: VynSessions
  private readonly enterprise: EnterpriseSessions
  private readonly twoFactor: TwoFactorSignIn
  private readonly browser: BrowserSignIn
  private readonly qr: QrSignIn

  constructor(private readonly outside: AuthDependencies) {
    const { store, http, facts, randomId = randomUUID } = outside
    this.device = async () => describeDevice(await store.deviceId(), facts)
    const shared = { ...outside, packaged: facts.packaged, device: this.device, randomId }
    this.keeper = new SessionKeeper(store, outside)
    this.vyn = new VynClient(shared)
    const client = this.vyn
    this.vynSessions = new VynSessions({ ...shared, client, keeper: this.keeper })
    this.enterprise = new EnterpriseSessions({
      ...shared,
      client,
      keeper: this.keeper,
      site: new EnterpriseSite(http),
    })
    const signIns = { ...shared, client, keeper: this.keeper, sessions: this.vynSessions }
    this.twoFactor = new TwoFactorSignIn(signIns)
    this.browser = new BrowserSignIn(signIns)
    this.qr = new QrSignIn(signIns)
  }

  // --- Signing in ---

  async login(request: unknown): Promise<LoginOutcome> {
    const { provider, username, password, siteUrl } = fields(request)
    assertAuthProviderEnabled(provider, PASSWORD_AUTH_PROVIDERS, this.outside.config().authProviders)
    const native = provider === 'vyn'
    const name = loginText(username, 'Email or username', native ? 191 : 320, true)
    const secret = loginText(password, 'Password', native ? 1_024 : 4_096, false)
    return native
      ? this.keeper.exchanging(() => this.loginToVyn(name, secret))
      : { kind: 'authenticated', session: await this.enterprise.login(siteUrl, name, secret) }
  }

  verifyTwoFactor(input: unknown): Promise<DesktopSession> {
    return this.keeper.exchanging(() => this.twoFactor.verifyTwoFactor(input))
  }

  resendTwoFactor(input: unknown): Promise<TwoFactorChallenge> {
    return this.twoFactor.resendTwoFactor(input)
  }

  cancelTwoFactor(handle: unknown): void {
    this.twoFactor.cancelTwoFactor(handle)
  }

  async beginOAuth(input: unknown): Promise<DesktopSession> {
    const { provider } = fields(input)
    assertAuthProviderEnabled(provider, OAUTH_AUTH_PROVIDERS, this.outside.config().authProviders)
    return this.browser.begin(provider === 'google' ? 'google' : 'apple')
  }

  receiveDeepLink(url: string): void {
    this.browser.receiveDeepLink(url)
  }

  async createQr(): Promise<QrSignInChallenge> {
    this.assertQrEnabled()
    return this.qr.createQr()
  }

  async qrStatus(handle: unknown): Promise<QrSignInChallenge> {
    this.assertQrEnabled()
    return this.qr.qrStatus(handle)
  }

  async finalizeQr(handle: unknown): Promise<DesktopSession> {
    this.assertQrEnabled()
    return this.keeper.exchanging(() => this.qr.finalizeQr(handle))
  }

  async cancelQr(handle: unknown): Promise<void> {
    this.assertQrEnabled()
    await this.qr.cancelQr(handle)
  }

  cancelAllQr(): Promise<void> {
    return this.qr.release()()
  }

  // --- The session ---

  /** The stored session with its account read anew; null when there is none to go on with. */
  async restore(): Promise<DesktopSession | null> {
    const stored = await this.outside.store.restoreSession()
    if (!stored) return null
    return stored.backend === 'vyn' ? this.vynSessions.restore(stored) : this.enterprise.restore(stored)
  }

  /** The session in the file, which may be another than the active one, or none that could be restored yet. */
  async kept(): Promise<DesktopSession | null> {
    const stored = await this.outside.store.restoreSession()
    return stored && this.keeper.newestOf(stored)
  }

  /** Rejects with `SessionExpiredError` when the session is over for good; anything else may pass. */
  refresh(session: DesktopSession): Promise<DesktopSession> {
    return session.backend === 'vyn' ? this.vynSessions.refresh(session) : this.enterprise.refresh(session)
  }

  /** Its credential was replaced, but then the account could not be read: the next `refresh` goes on from there. */
  isSpent(session: DesktopSession): boolean {
    return this.keeper.newestOf(session).token !== session.token
  }

  /** For a workspace where a refused request leaves it open whether the session is over. */
  isOver(session: DesktopSession): Promise<boolean> {
    return this.enterprise.isOver(session)
  }

  /** The file comes first, so that no crash or slow server leaves a session behind; then the newest credential. */
  async logout(session: DesktopSession | null): Promise<void> {
    const newest = this.keeper.newestOf(session)
    this.twoFactor.forgetAll()
    const cancelQrAtServer = this.qr.release()
    this.qr.forgetAll()
    try {
      await this.keeper.end()
    } finally {
      await Promise.all([cancelQrAtServer(), newest && this.revoke(newest)])
    }
  }

  /**
   * For a session that nobody uses any more, or must not: revokes it and leaves `active`, or nothing, in the file. A
   * workspace that knows the device already has given its record a new token, which must live.
   */
  async discard(given: DesktopSession, active: DesktopSession | null): Promise<void> {
    const unwanted = this.keeper.recordOf(given)
    const sameRecord =
      active && sameEnterpriseIdentity(unwanted, active) && unwanted.deviceRecord === active.deviceRecord
    try {
      await this.keeper.replace(unwanted, active)
    } finally {
      await (sameRecord ? this.revokeProof(unwanted) : this.revoke(unwanted))
    }
  }

  /** The process ends: resolves once every credential that is being replaced is stored, and lets no other begin. */
  close(): Promise<void> {
    return this.keeper.close()
  }

  // --- The assistant's proof ---

  /** A workspace was opened before the assistant answered: the next `refreshVynAiProof` gives its answer. */
  get vynAiProofIsLate(): boolean {
    return this.enterprise.proofIsLate
  }

  /** The session with a renewed proof, which is in the file already. */
  refreshVynAiProof(session: DesktopSession, replace?: ReplaceToken): Promise<DesktopSession> {
    return session.backend === 'vyn' ? this.refresh(session) : this.enterprise.refreshProof(session, replace)
  }

  /** The session with a proof from a new exchange, however long the old one would still last. */
  renewVynAiProofByExchange(session: DesktopSession, replace?: ReplaceToken): Promise<DesktopSession> {
    return session.backend === 'vyn' ? this.refresh(session) : this.enterprise.exchangeProof(session, replace)
  }

  private async loginToVyn(identifier: string, password: string): Promise<LoginOutcome> {
    const device = await this.device()
    const { data, status } = await this.vyn.vynPostWithStatus('/auth/login', { identifier, password, device })
    const challenged = data.two_factor_required === true
    if (status === 202 || challenged) {
      if (status !== 202 || !challenged) throw new VynApiError('Vyn returned an invalid verification challenge.')
      return { kind: 'two_factor', challenge: this.twoFactor.rememberTwoFactor(data) }
    }
    if (status !== 200) throw new VynApiError('Vyn returned an invalid sign-in response.')
    const session = await this.vynSessions.signIn(nestedVynTokens(data, this.outside.clock.now()), 'vyn', 'password')
    return { kind: 'authenticated', session }
  }

  private async revoke(session: DesktopSession): Promise<void> {
    await Promise.all([
      this.revokeProof(session),
      session.backend === 'vyn' ? undefined : this.enterprise.revoke(session),
    ])
  }

  private revokeProof(session: DesktopSession): Promise<void> {
    const now = this.outside.clock.now()
    const native = session.backend === 'vyn'
    return this.vyn.revoke(native ? storedVynTokens(session, now) : storedEnterpriseVynTokens(session, now))
  }

  private assertQrEnabled(): void {
    assertAuthProviderEnabled('qr', QR_AUTH_PROVIDERS, this.outside.config().authProviders)
  }
}
