import type { Stop } from '../../platform/index.ts'
import { exactText, fields, UUID_PATTERN } from '../../shared/checks.ts'
import { type Clock, errorName, type Log, NoAnswerError } from '../core/index.ts'
import { type DesktopSession, SessionExpiredError, type VynProof } from '../identity/index.ts'
import { SessionEndedError, VynApiError } from './auth-failures.ts'
import { type DeviceDescriptor, frappeDevice } from './device.ts'
import { type EnterpriseSite, erpNextLoginError, SiteStatusError } from './enterprise-site.ts'
import type { Hold, SessionKeeper } from './session-keeper.ts'
import { bootstrapProjection, methodAnswer } from './session-projections.ts'
import {
  deviceBearer,
  ENTERPRISE_ASSERTION_MAX_LIFETIME_MS,
  ENTERPRISE_ASSERTION_MAXIMUM,
  erpNextSiteUrl,
  futureAbsoluteExpiry,
  matching,
  orNull,
  vynEnterpriseLoginUrl,
} from './session-rules.ts'
import { VYN_SESSION_RENEWAL_WINDOW_MS } from './session-timing.ts'
import type { VynClient } from './vyn-client.ts'
import {
  nestedVynTokens,
  proofCredentials,
  storedEnterpriseVynTokens,
  stripInvalidEnterpriseVynProof,
  type VynTokenSet,
} from './vyn-tokens.ts'

interface EnterpriseSessionsDependencies {
  site: EnterpriseSite
  /** Exchanges and renews the assistant's proof. */
  client: VynClient
  keeper: SessionKeeper
  clock: Clock
  log: Log
  packaged: boolean
  device(): Promise<DeviceDescriptor>
}

interface ExpectedGrant {
  siteUrl: string
  deviceId: string
  userId?: string
  vyn?: VynProof
}

/**
 * A new proof may cost the workspace's token. Whoever holds the old record waits for the new one and goes on with it,
 * while the assistant's service may still be long.
 */
export type ReplaceToken = (renewal: Promise<DesktopSession>) => Promise<DesktopSession>
const unheld: ReplaceToken = renewal => renewal

type Prove = (session: DesktopSession, hold: Hold) => Promise<DesktopSession>
type InTime = (proof: Promise<DesktopSession>) => Promise<DesktopSession>

const REVOCATION_TIMEOUT = 10_000
const CHECK_TIMEOUT = 10_000
const CHECK_PAUSE_MS = 30_000
const ASSISTANT_PATIENCE_MS = 5_000
const ROTATION_PAUSE_MS = 60 * 60_000

const bearer = ({ token }: Pick<DesktopSession, 'token'>) => ({ Authorization: `Bearer ${token}` })

/** The assistant service doesn't take the word of the device's token. */
const refusesDevice = (failure: unknown): failure is VynApiError =>
  failure instanceof VynApiError && failure.refused && failure.statusCode === 401

const failureStatus = (failure: unknown): number | undefined => {
  if (failure instanceof VynApiError) return failure.statusCode
  return failure instanceof SiteStatusError ? failure.status : undefined
}

/** Where the site no longer knows the device's token, the session is over. */
const orExpiry = (failure: unknown): unknown =>
  failure instanceof SiteStatusError && failure.refused && failure.status === 401 ? new SessionExpiredError() : failure

/** Sessions of Vyn Enterprise workspaces, and the proof with which they reach the assistant. */
export class EnterpriseSessions {
  /** A proof that the workspace was opened without, because it took too long. */
  private late: { proof: Promise<DesktopSession>; hold: Hold } | null = null
  /** A new token that was refused like the one before it, and until when another isn't worth a try. */
  private inVain: { token: string; until: number } | null = null
  private check: { token: string; until: number; isOver: Promise<boolean> } | null = null

  constructor(private readonly outside: EnterpriseSessionsDependencies) {}

  get proofIsLate(): boolean {
    return this.late?.hold() === true
  }

  async login(siteUrl: unknown, username: string, password: string): Promise<DesktopSession> {
    const { site, keeper, packaged } = this.outside
    const address = vynEnterpriseLoginUrl(siteUrl, packaged)
    const device = await this.outside.device()
    const register = async () => {
      const sid = await site.login(address, username, password)
      const answer = await site.call(address, 'register_device', {
        headers: { Cookie: `sid=${sid}` },
        body: { device: frappeDevice(device) },
      })
      const session = this.readGrant(answer, { siteUrl: address, deviceId: device.device_uuid })
      try {
        await keeper.signedIn(session)
      } catch (failure) {
        void keeper.finishing(this.revoke(session))
        throw failure
      }
      return session
    }
    try {
      // It replaces the token of a session that was kept, which must not be the price of a full disk.
      await keeper.tryFile()
      const session = await keeper.exchanging(register)
      return await this.attachEnterpriseVynProofBestEffort(session, keeper.hold())
    } catch (failure) {
      throw erpNextLoginError(failure)
    }
  }

  async restore(found: DesktopSession): Promise<DesktopSession | null> {
    const { site, keeper, clock, log } = this.outside
    const hold = keeper.hold()
    const stored = this.checkStored(keeper.newestOf(found))
    if (!stored) {
      if (hold()) await keeper.end()
      return null
    }
    try {
      const answer = await site.call(stored.siteUrl, 'bootstrap', { method: 'GET', headers: bearer(stored) })
      const { appLogo: _, ...credentials } = stripInvalidEnterpriseVynProof(stored, clock.now())
      const session = { ...credentials, ...bootstrapProjection(answer, stored.user.id) }
      await keeper.renewed(session, hold)
      return await this.attachEnterpriseVynProofBestEffort(session, hold)
    } catch (failure) {
      const status = failureStatus(failure)
      log('warn', 'Orvanta session restore revalidation failed', { status, name: errorName(failure) })
      if (failure instanceof SiteStatusError && failure.refused && hold()) await keeper.end()
      return null
    }
  }

  async refresh(held: DesktopSession): Promise<DesktopSession> {
    const { keeper } = this.outside
    const hold = keeper.holdFor(held)
    try {
      const rotated = await this.rotateEnterpriseDeviceSession(keeper.newestOf(held), hold)
      return await this.attachEnterpriseVynProofBestEffort(rotated, hold, false)
    } catch (failure) {
      throw orExpiry(failure)
    }
  }

  /**
   * Whether the site no longer knows the device's token. Without an answer it may. Many are refused at a time, and again
   * soon: one answer does for all.
   */
  isOver({ siteUrl, token }: DesktopSession): Promise<boolean> {
    const { clock, site } = this.outside
    const { check } = this
    if (check?.token === token && clock.elapsed() < check.until) return check.isOver
    const request = { method: 'GET', headers: bearer({ token }), timeout: CHECK_TIMEOUT } as const
    const isOver = site.call(siteUrl, 'bootstrap', request).then(
      () => false,
      failure => failure instanceof SiteStatusError && failure.refused,
    )
    this.check = { token, until: clock.elapsed() + CHECK_PAUSE_MS, isOver }
    return isOver
  }

  /** A proof with new credentials; an assertion is spent only when the old one can't be renewed. */
  async refreshProof(held: DesktopSession, replace = unheld): Promise<DesktopSession> {
    const { keeper, clock } = this.outside
    const hold = keeper.holdFor(held)
    const { late } = this
    this.late = null
    if (late?.hold()) {
      await late.proof
      return keeper.newestOf(held)
    }
    const session = stripInvalidEnterpriseVynProof(keeper.newestOf(held), clock.now())
    try {
      const prove: Prove = (...given) => this.renewEnterpriseVynProof(...given)
      return await this.proveWithRotation(session, hold, prove, replace)
    } catch (failure) {
      throw orExpiry(failure)
    }
  }

  /** A proof from a new assertion, however long the old one would still last. */
  async exchangeProof(held: DesktopSession, replace = unheld): Promise<DesktopSession> {
    const { keeper, clock } = this.outside
    const hold = keeper.holdFor(held)
    const session = stripInvalidEnterpriseVynProof(keeper.newestOf(held), clock.now())
    const prove: Prove = (...given) => this.exchangeEnterpriseVynProof(...given)
    return this.proveWithRotation(session, hold, prove, replace)
  }

  /** Best effort: a device that can't be revoked now stays listed in the workspace until its session ends. */
  async revoke(session: DesktopSession): Promise<void> {
    try {
      await this.outside.site.call(session.siteUrl, 'revoke_device', {
        headers: { Authorization: `${session.tokenType} ${session.token}` },
        body: { device_id: session.deviceRecord ?? session.deviceId },
        timeout: REVOCATION_TIMEOUT,
      })
    } catch {
      // The user is signed out on this machine either way, and can't do anything about it.
    }
  }

  /** The stored record when it is complete and still runs, its address in the normal form. */
  private checkStored(stored: DesktopSession): DesktopSession | null {
    const { clock, packaged } = this.outside
    const siteUrl = orNull(() => erpNextSiteUrl(stored.siteUrl, packaged))
    const complete =
      stored.backend === 'erpnext' &&
      stored.provider === 'erpnext' &&
      stored.authMethod === 'password' &&
      stored.tokenType === 'Bearer' &&
      deviceBearer(stored.token) &&
      exactText(stored.user.id, 240) &&
      matching(stored.deviceId, 64, UUID_PATTERN) &&
      exactText(stored.deviceRecord, 240) &&
      futureAbsoluteExpiry(stored.expiresAt, clock.now())
    return siteUrl !== null && complete ? { ...stored, siteUrl } : null
  }

  /** The session that a site grants to this device. */
  private readGrant(answer: unknown, expected: ExpectedGrant): DesktopSession {
    const invalid = 'The server did not establish a valid Orvanta session'
    const { clock, packaged } = this.outside
    const grant = methodAnswer(answer)
    const userId = exactText(fields(grant.user).id, 240)
    const projected = orNull(() => {
      erpNextSiteUrl(grant.site_url, packaged)
      return bootstrapProjection(answer, expected.userId ?? userId)
    })
    const token = deviceBearer(grant.token)
    const deviceRecord = exactText(grant.device_record, 240)
    const expiresAt = futureAbsoluteExpiry(grant.expires_at, clock.now())
    const bound = grant.token_type === 'Bearer' && grant.device_id === expected.deviceId
    if (!projected || !userId || !token || !deviceRecord || !expiresAt || !bound) throw new Error(invalid)
    return {
      provider: 'erpnext',
      backend: 'erpnext',
      authMethod: 'password',
      ...projected,
      siteUrl: erpNextSiteUrl(expected.siteUrl, packaged),
      token,
      tokenType: 'Bearer',
      deviceId: expected.deviceId,
      deviceRecord,
      expiresAt,
      ...(expected.vyn && { vyn: expected.vyn }),
    }
  }

  /** Replaces the device's token. From the site's answer on, the old one is dead. */
  private rotateEnterpriseDeviceSession(session: DesktopSession, hold: Hold): Promise<DesktopSession> {
    return this.outside.keeper.exchanging(() => this.replaceDeviceToken(session, hold))
  }

  private async replaceDeviceToken(session: DesktopSession, hold: Hold): Promise<DesktopSession> {
    const { site, keeper, clock, packaged } = this.outside
    const device = await this.outside.device()
    const siteUrl = erpNextSiteUrl(session.siteUrl, packaged)
    const answer = await site.call(siteUrl, 'refresh_device_session', {
      headers: bearer(session),
      body: { device: frappeDevice(device) },
    })
    const rotated = this.readGrant(answer, {
      siteUrl,
      deviceId: device.device_uuid,
      userId: session.user.id,
      vyn: stripInvalidEnterpriseVynProof(session, clock.now()).vyn,
    })
    if (!hold()) {
      // The sign-out could not know this credential.
      await this.revoke(rotated)
      throw new SessionEndedError()
    }
    await keeper.renewed(rotated, hold)
    return rotated
  }

  private async mintEnterpriseAssertion(session: DesktopSession): Promise<string> {
    const answer = await this.outside.site.call(session.siteUrl, 'create_vyn_ai_exchange', {
      headers: bearer(session),
      body: {},
    })
    const record = methodAnswer(answer)
    const now = this.outside.clock.now()
    const assertion = exactText(record.assertion, ENTERPRISE_ASSERTION_MAXIMUM)
    const expiry = Date.parse(futureAbsoluteExpiry(record.expires_at, now))
    if (assertion.length < 32 || !(expiry - now <= ENTERPRISE_ASSERTION_MAX_LIFETIME_MS))
      throw new Error('The workspace did not return a valid Vyn AI exchange.')
    return assertion
  }

  private async exchangeEnterpriseVynProof(session: DesktopSession, hold: Hold): Promise<DesktopSession> {
    const { client, clock, keeper } = this.outside
    const { provider, backend, tokenType, token, deviceRecord } = session
    const isDeviceSession = provider === 'erpnext' && backend === 'erpnext' && tokenType === 'Bearer'
    if (!isDeviceSession || !deviceBearer(token) || !exactText(deviceRecord, 240)) throw new SessionExpiredError()
    client.trustedVynEndpoints()
    const device = await this.outside.device()
    return keeper.exchanging(async () => {
      const assertion = await this.mintEnterpriseAssertion(session)
      const data = await client.vynPost('/auth/enterprise/exchange', { assertion, device })
      const now = clock.now()
      return this.withEnterpriseVynProof(session, nestedVynTokens(data, now), hold, new Date(now).toISOString())
    })
  }

  private async renewEnterpriseVynProof(session: DesktopSession, hold: Hold): Promise<DesktopSession> {
    const { client, clock, keeper } = this.outside
    const tokens = storedEnterpriseVynTokens(session, clock.now())
    if (tokens) {
      try {
        return await keeper.exchanging(async () =>
          this.withEnterpriseVynProof(session, await client.refreshVynTokens(tokens), hold),
        )
      } catch (failure) {
        if (!(failure instanceof SessionExpiredError)) throw failure
      }
    }
    return this.exchangeEnterpriseVynProof(session, hold)
  }

  /**
   * Replaces the device's token when the assistant service refuses it, and tries once more. Everyone goes over to the
   * new token and asks for a proof again, so one that was refused as well must not be replaced at once.
   */
  private async proveWithRotation(
    session: DesktopSession,
    hold: Hold,
    prove: Prove,
    replace: ReplaceToken,
    inTime: InTime = proof => proof,
  ): Promise<DesktopSession> {
    const { clock, log } = this.outside
    try {
      return await inTime(prove(session, hold))
    } catch (failure) {
      const { inVain } = this
      const wasInVain = inVain?.token === session.token && clock.now() < inVain.until
      if (!refusesDevice(failure) || wasInVain) throw failure
      log('info', 'Vyn rejected the Enterprise device proof; rotating the ERP device session', {
        reason: failure.code,
      })
    }
    const rotated = await replace(this.rotateEnterpriseDeviceSession(session, hold))
    try {
      return await inTime(this.exchangeEnterpriseVynProof(rotated, hold))
    } catch (failure) {
      if (refusesDevice(failure)) this.inVain = { token: rotated.token, until: clock.now() + ROTATION_PAUSE_MS }
      throw failure
    }
  }

  /**
   * The session with a proof that can be used, or the best there is without one. The workspace doesn't wait long for the
   * assistant: `refreshProof` takes up what comes late.
   */
  private async attachEnterpriseVynProofBestEffort(
    session: DesktopSession,
    hold: Hold,
    allowDeviceRotation = true,
  ): Promise<DesktopSession> {
    const { clock, log } = this.outside
    const now = clock.now()
    let best = stripInvalidEnterpriseVynProof(session, now)
    if (best.vyn && Date.parse(best.vyn.expires_at) - now > VYN_SESSION_RENEWAL_WINDOW_MS) return best
    let stopTimer: Stop = () => {}
    const patience = new Promise<null>(resolve => {
      // While a token is replaced, every request waits for it.
      const isAwaited = !allowDeviceRotation && best.vyn
      stopTimer = clock.after(isAwaited ? 0 : ASSISTANT_PATIENCE_MS, () => resolve(null))
    })
    const inTime: InTime = async proof => {
      const proven = await Promise.race([proof, patience])
      if (proven) return proven
      this.late = { proof, hold }
      // Whoever takes it up hears of its failure.
      proof.catch(() => {})
      throw new NoAnswerError('timeout')
    }
    const prove: Prove = (...given) => this.renewEnterpriseVynProof(...given)
    const replace: ReplaceToken = async renewal => {
      best = await renewal
      return best
    }
    try {
      best = await (allowDeviceRotation
        ? this.proveWithRotation(best, hold, prove, replace, inTime)
        : inTime(prove(best, hold)))
    } catch (failure) {
      log('warn', 'Enterprise Vyn AI proof was not attached', {
        status: failureStatus(failure),
        reason: failure instanceof VynApiError ? failure.code : undefined,
        name: errorName(failure),
      })
    } finally {
      stopTimer()
    }
    return best
  }

  /** Stored at once: the proof before it is spent, and a quit may come before anybody uses this one. */
  private async withEnterpriseVynProof(
    session: DesktopSession,
    tokens: VynTokenSet,
    hold: Hold,
    exchangedAt = session.vyn?.source === 'enterprise' ? session.vyn.exchanged_at : undefined,
  ): Promise<DesktopSession> {
    if (!hold()) {
      await this.outside.client.revoke(tokens)
      throw new SessionEndedError()
    }
    const proven: DesktopSession = {
      ...session,
      vyn: {
        ...proofCredentials(tokens),
        business_id: 0,
        locations: [],
        source: 'enterprise',
        ...(exchangedAt !== undefined && { exchanged_at: exchangedAt }),
      },
    }
    await this.outside.keeper.persistRefreshedVynAiProof(proven, hold)
    return proven
  }
}
