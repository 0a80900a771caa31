/*
 * Turns a Vyn credential into a desktop session and keeps that session usable. Signing in,
 * refreshing and restoring end in one shared step that reads the account with the tokens, builds
 * the session and hands it to the keeper. Refreshing and restoring first take a hold and the
 * newest session from the keeper, then try the tokens at hand or exchange them. The hold is asked
 * again after slow calls, because a sign-out may have come in between. What is held lives in the
 * keeper, not here.
 */
import { UUID_V4_PATTERN } from '../../shared/checks.ts'
import type { AuthMethod, SessionProvider } from '../../shared/session.ts'
import { type Clock, errorName, type Log } from '../core/index.ts'
import { type DesktopSession, isSessionExpired, SessionExpiredError } from '../identity/index.ts'
import { SessionEndedError, VynApiError } from './auth-failures.ts'
import type { DeviceDescriptor } from './device.ts'
import type { Hold, SessionKeeper } from './session-keeper.ts'
import { matching, orNull, serviceUrl, VYN_PROVIDERS } from './session-rules.ts'
import type { VynClient } from './vyn-client.ts'
import { proofCredentials, storedVynTokens, type VynTokenSet } from './vyn-tokens.ts'

interface VynSessionsDependencies {
  client: VynClient
  keeper: SessionKeeper
  clock: Clock
  log: Log
  packaged: boolean
  device(): Promise<DeviceDescriptor>
}

/**
 * A network failure is no refusal, so it neither uses up the refresh token nor ends the stored
 * session.
 */
const isRefused = (failure: unknown): boolean => failure instanceof VynApiError && failure.refused

/** Vyn POS sessions: made from a credential, restored, renewed. */
export class VynSessions {
  constructor(private readonly outside: VynSessionsDependencies) {}

  /** Whoever keeps the tokens to try again when this fails revokes them in the end. */
  async signIn(
    tokens: VynTokenSet,
    provider: SessionProvider,
    authMethod: AuthMethod,
    { tokensAreKept = false } = {},
  ): Promise<DesktopSession> {
    const { client, keeper } = this.outside
    try {
      // Inside the try, so that tokens arriving after the keeper has closed are revoked below too.
      keeper.assertOpen()
      return await this.establishVynSession(tokens, { provider, authMethod }, null)
    } catch (failure) {
      // Not awaited: the caller learns of the failure at once, while the keeper is given the
      // revocation to finish. Kept tokens are left alone for another try unless the keeper is
      // closing.
      if (!tokensAreKept || keeper.closing) void keeper.finishing(client.revoke(tokens))
      throw failure
    }
  }

  /**
   * If the keeper returns another object than the one passed in, its tokens are tried before any
   * exchange; with the same object they are exchanged straight away.
   */
  async refresh(session: DesktopSession): Promise<DesktopSession> {
    const { keeper, clock } = this.outside
    const hold = keeper.holdFor(session)
    const base = keeper.newestOf(session)
    const tokens = storedVynTokens(base, clock.now())
    if (!tokens) throw new SessionExpiredError()
    // Tokens that were rotated before the account could not be read have served nobody yet.
    return this.readAnew(base, tokens, hold, base !== session)
  }

  /** The stored session with its account read anew; null when it can't be used now, or never again. */
  async restore(stored: DesktopSession): Promise<DesktopSession | null> {
    const { clock, keeper, log, device } = this.outside
    // Taken before the first await, so a sign-out during the wait for the device shows in the
    // hold.
    const hold = keeper.hold()
    const { device_uuid } = await device()
    const base = keeper.newestOf(stored)
    const tokens = storedVynTokens(base, clock.now())
    if (!tokens || !this.belongsHere(stored, device_uuid)) {
      await this.forget(hold)
      return null
    }
    try {
      return await this.readAnew(base, tokens, hold, !isSessionExpired(base, clock.now()))
    } catch (failure) {
      const status = failure instanceof VynApiError ? failure.statusCode : undefined
      log('warn', 'Vyn session restore revalidation failed', { status, name: errorName(failure) })
      // Being offline gives null too, but leaves the stored session for a later try.
      if (failure instanceof SessionExpiredError || isRefused(failure)) await this.forget(hold)
      return null
    }
  }

  private belongsHere(stored: DesktopSession, deviceId: string): boolean {
    const { client, packaged } = this.outside
    const { provider, authMethod, tokenType } = stored
    // Null stands for an address that can't be had. Two of them would be equal, hence the separate
    // null check below.
    const site = orNull(() => client.trustedVynEndpoints().siteUrl)
    return (
      VYN_PROVIDERS.includes(provider) &&
      authMethod === (provider === 'vyn' ? 'password' : provider) &&
      site !== null &&
      site === orNull(() => serviceUrl(stored.siteUrl, '', packaged)) &&
      tokenType === 'Bearer' &&
      matching(stored.deviceId, 64, UUID_V4_PATTERN) === deviceId
    )
  }

  /** The session with its account as it is now. Tokens that may still serve are replaced only once they are refused. */
  private async readAnew(base: DesktopSession, tokens: VynTokenSet, hold: Hold, mayServe: boolean) {
    if (mayServe) {
      try {
        return await this.establishVynSession(tokens, base, hold)
      } catch (failure) {
        if (!isRefused(failure)) throw failure
      }
    }
    return this.establishVynSession(await this.rotate(base, tokens, hold), base, hold)
  }

  private rotate(base: DesktopSession, tokens: VynTokenSet, hold: Hold): Promise<VynTokenSet> {
    return this.outside.keeper.exchanging(() => this.exchange(base, tokens, hold))
  }

  private async exchange(base: DesktopSession, tokens: VynTokenSet, hold: Hold): Promise<VynTokenSet> {
    const { client, keeper } = this.outside
    if (!base.vyn) throw new SessionExpiredError()
    const fresh = await client.refreshVynTokens(tokens)
    if (!hold()) {
      // The sign-out could not know this credential.
      await client.revoke(fresh)
      throw new SessionEndedError()
    }
    // token and expiresAt must equal the copies in the proof, or storedVynTokens gives null for
    // this session. Storing comes before the account is read, so a failed reading doesn't lose the
    // fresh tokens.
    const rotated = {
      ...base,
      token: fresh.accessToken,
      expiresAt: fresh.expiresAt,
      vyn: { ...base.vyn, ...proofCredentials(fresh) },
    }
    await keeper.renewed(rotated, hold)
    return fresh
  }

  private async establishVynSession(
    tokens: VynTokenSet,
    { provider, authMethod }: Pick<DesktopSession, 'provider' | 'authMethod'>,
    /** None for a sign-in, which ends whatever was held before. */
    hold: Hold | null,
  ): Promise<DesktopSession> {
    const { client, keeper, device } = this.outside
    // Read first: refused tokens throw here, before the keeper has been given anything.
    const { account, businessId, locations, capabilities } = await client.vynBootstrap(tokens)
    const { device_uuid } = await device()
    const session: DesktopSession = {
      provider,
      backend: 'vyn',
      authMethod,
      ...account,
      siteUrl: client.trustedVynEndpoints().siteUrl,
      token: tokens.accessToken,
      tokenType: 'Bearer',
      deviceId: device_uuid,
      expiresAt: tokens.expiresAt,
      vyn: {
        ...proofCredentials(tokens),
        business_id: businessId,
        locations,
        ...(capabilities && { capabilities }),
      },
    }
    await (hold ? keeper.renewed(session, hold) : keeper.signedIn(session))
    return session
  }

  /**
   * Without the check, a restore that fails late could end a session signed in meanwhile.
   */
  private async forget(hold: Hold): Promise<void> {
    if (hold()) await this.outside.keeper.end()
  }
}
