import type { Fields } from '../../shared/checks.ts'
import {
  type Clock,
  type ConfigReader,
  type Http,
  type HttpRequest,
  isVynFailure,
  NoAnswerError,
  refusesCredential,
  type VynAccountRoute,
  vynHeaders,
} from '../core/index.ts'
import { SessionExpiredError } from '../identity/index.ts'
import { VynApiError } from './auth-failures.ts'
import { type DeviceDescriptor, type DeviceFacts, vynUserAgent } from './device.ts'
import { type VynBootstrap, vynBootstrapProjection } from './session-projections.ts'
import { orNull, serviceUrl } from './session-rules.ts'
import { vynData, vynErrorFromEnvelope } from './vyn-envelope.ts'
import { parseVynTokens, proofCredentials, type VynTokenSet } from './vyn-tokens.ts'

const TIMEOUT = 30_000
const REVOCATION_TIMEOUT = 10_000

interface VynClientDependencies {
  config: ConfigReader
  http: Http
  clock: Clock
  facts: DeviceFacts & { packaged: boolean }
  /** This installation as the servers know it. */
  device(): Promise<DeviceDescriptor>
}

/** How long the server asks to be left alone: 2 to 300 seconds, in milliseconds. */
const retryAfter = (headers: Headers): number | undefined => {
  const seconds = Number(/^\s*(\d+)/.exec(headers.get('retry-after') ?? '')?.[1] ?? 0)
  return seconds > 0 ? Math.min(Math.max(seconds, 2), 300) * 1_000 : undefined
}

const withoutAnswer = (failure: unknown): unknown => {
  if (!(failure instanceof NoAnswerError)) return failure
  const answered = failure.reason === 'redirect' || failure.reason === 'too-large'
  return new VynApiError(
    answered
      ? 'Vyn could not complete this request.'
      : 'Vyn could not be reached. Check your connection and try again.',
  )
}

/** The authentication routes of the Vyn POS service. Whatever the service refuses or breaks is a `VynApiError`. */
export class VynClient {
  /** Refresh tokens. One that nobody wants any more is taken out meanwhile, and revoked if nothing comes in its place. */
  private readonly beingReplaced = new Set<string>()

  constructor(private readonly outside: VynClientDependencies) {}

  /** Fails unless the site and its API share one origin: credentials go to no other. */
  trustedVynEndpoints(): { siteUrl: string; apiUrl: string } {
    const { vynUrl, vynApiUrl } = this.outside.config()
    const { packaged } = this.outside.facts
    const invalidApi = 'Vyn is not configured with a valid API address.'
    const siteUrl = serviceUrl(vynUrl, 'Vyn is not configured with a valid address.', packaged)
    const apiUrl = serviceUrl(vynApiUrl, invalidApi, packaged)
    if (siteUrl !== new URL(siteUrl).origin || new URL(apiUrl).origin !== siteUrl) throw new Error(invalidApi)
    return { siteUrl, apiUrl }
  }

  async vynPostWithStatus(
    path: VynAccountRoute,
    body: Fields,
    timeout = TIMEOUT,
    headers: Record<string, string> = this.plainHeaders(),
  ): Promise<{ data: Fields; status: number }> {
    return this.send({ method: 'POST', path, body, timeout, headers })
  }

  async vynPost(
    path: VynAccountRoute,
    body: Fields,
    timeout?: number,
    headers?: Record<string, string>,
  ): Promise<Fields> {
    return (await this.vynPostWithStatus(path, body, timeout, headers)).data
  }

  async vynBootstrap(tokens: VynTokenSet): Promise<VynBootstrap> {
    const headers = this.credentialHeaders(tokens)
    const { data } = await this.send({ method: 'GET', path: '/bootstrap', timeout: TIMEOUT, headers })
    return vynBootstrapProjection(data)
  }

  /** Once this has answered, the old refresh token is spent and must not be sent again. */
  async refreshVynTokens(tokens: VynTokenSet, timeout?: number): Promise<VynTokenSet> {
    const { clock, device } = this.outside
    if (Date.parse(tokens.refreshExpiresAt) <= clock.now()) throw new SessionExpiredError()
    const { device_uuid, app_version } = await device()
    const body = { refresh_token: tokens.refreshToken, device_uuid, app_version }
    this.beingReplaced.add(tokens.refreshToken)
    const answer = await this.vynPost('/auth/refresh', body, timeout).catch(async failure => {
      const isWanted = this.beingReplaced.delete(tokens.refreshToken)
      if (failure instanceof VynApiError && failure.refused) throw new SessionExpiredError()
      if (!isWanted) await this.revoke(tokens)
      throw failure
    })
    this.beingReplaced.delete(tokens.refreshToken)
    // The service has answered, so the old token is spent whatever came for it.
    const fresh = orNull(() => parseVynTokens(answer, clock.now()))
    if (!fresh) throw new SessionExpiredError()
    return fresh
  }

  /** Best effort: a credential that can't be revoked now runs out by itself, but only after a month. */
  async revoke(tokens: VynTokenSet | null): Promise<void> {
    // The old one is perhaps dead already, and whoever asked for the new one revokes that.
    if (!tokens || this.beingReplaced.delete(tokens.refreshToken)) return
    try {
      // The service takes no sign-out from one that has run out, as after a night without a network.
      const over = Date.parse(tokens.expiresAt) <= this.outside.clock.now()
      const current = over ? await this.refreshVynTokens(tokens, REVOCATION_TIMEOUT) : tokens
      await this.vynPost('/auth/logout', {}, REVOCATION_TIMEOUT, this.credentialHeaders(current))
    } catch {
      // The user is signed out on this machine either way, and can't do anything about it.
    }
  }

  private credentialHeaders(tokens: VynTokenSet): Record<string, string> {
    return { ...vynHeaders(proofCredentials(tokens)), ...this.plainHeaders() }
  }

  private plainHeaders(): Record<string, string> {
    return { Accept: 'application/json', 'User-Agent': vynUserAgent(this.outside.facts) }
  }

  private async send({
    path,
    ...request
  }: Omit<HttpRequest, 'url'> & { path: VynAccountRoute }): Promise<{ data: Fields; status: number }> {
    const url = `${this.trustedVynEndpoints().apiUrl}${path}`
    const answer = await this.outside.http({ ...request, url }).catch(failure => {
      throw withoutAnswer(failure)
    })
    const { status, headers } = answer
    const body = answer.json()
    if (status >= 200 && status < 300) return { data: vynData(body), status }
    const retryAfterMs = retryAfter(headers)
    throw isVynFailure(body)
      ? vynErrorFromEnvelope(body, status, retryAfterMs)
      : new VynApiError('Vyn could not complete this request.', {
          statusCode: status,
          retryAfterMs,
          fromService: refusesCredential(answer),
        })
  }
}
