/*
 * Sends the three account-deletion calls to the POS service: loading the policy, checking the
 * password and submitting the request. All go through one private method that takes the credential
 * from the session, builds the address, sends, and unwraps the answer's data. The readers of the
 * neighbouring module then validate that data. The class keeps no state between calls, so
 * remembering the workflow id and the identity check is left to the caller.
 */
import { randomUUID } from 'node:crypto'
import type {
  AccountDeletionReauthentication,
  AccountDeletionResult,
  AccountDeletionSubmitInput,
  AccountDeletionWorkflow,
} from '../../shared/account-deletion.ts'
import { boundedPositiveInteger, type Fields, fields, firstTextIn, isRecord } from '../../shared/checks.ts'
import { settings } from '../../shared/settings.ts'
import {
  type ConfigReader,
  type Http,
  type HttpRequest,
  type HttpResponse,
  NoAnswerError,
  refusesCredential,
  vynHeaders,
} from '../core/index.ts'
import { type DesktopSession, SessionExpiredError, type VynProof } from '../identity/index.ts'
import { parseUrl } from '../sign-in/index.ts'
import { readConfirmation, readPolicy, readResult } from './account-deletion-answers.ts'

const TIMEOUT = 30_000
const DELETION = '/account/deletion-request'

export const notNative = () => new Error('Account deletion is available for native Vyn accounts in Orvanta.')

/** The session's own POS credential: not the one that a workspace's assistant works with. */
const nativeProof = (session: DesktopSession): VynProof => {
  // The proof must be complete and must carry the very token the session uses, or the deletion
  // could concern another account than the one signed in.
  const { backend, token, deviceId, vyn } = session
  const complete = vyn && vyn.session_id !== '' && vyn.device_id !== '' && boundedPositiveInteger(vyn.business_id) > 0
  if (backend !== 'vyn' || !complete || vyn.source === 'enterprise') throw notNative()
  if (token === '' || token !== vyn.access_token || deviceId === '') throw notNative()
  return vyn
}

/**
 * Picks the sentence to show: the first text in the details, else the message, else a general one,
 * cut to 500 characters. Null stands for no answer at all and gives the general sentence.
 */
const responseError = (answer: HttpResponse | null): Error => {
  const { code, message, details } = fields(fields(answer?.json()).error)
  // A wrong password is refused with the same status as an ended session.
  if (refusesCredential(answer) && code !== 'REAUTHENTICATION_FAILED') return new SessionExpiredError()
  const sentence = firstTextIn(details) || (typeof message === 'string' && message.trim())
  return new Error((sentence || 'Vyn could not complete account deletion.').slice(0, 500))
}

/** What the POS service offers for deleting the account of a session. */
export class AccountDeletionService {
  constructor(private readonly outside: { config: ConfigReader; http: Http }) {}

  async load(session: DesktopSession): Promise<AccountDeletionWorkflow> {
    const policy = readPolicy(await this.request(session, { method: 'GET', path: DELETION }))
    // Each loading makes a new id, which a later submission sends as its idempotency key.
    return { workflowId: randomUUID(), policy }
  }

  async reauthenticatePassword(
    session: DesktopSession,
    password: string,
  ): Promise<AccountDeletionReauthentication & { method: 'password' }> {
    const path = '/auth/reauthenticate/password'
    const expiresIn = readConfirmation(await this.request(session, { method: 'POST', path, body: { password } }))
    return { reauthenticated: true, method: 'password', expiresIn }
  }

  /** Sent again with the same workflow id, it is the same request to the service. */
  async submit(session: DesktopSession, input: AccountDeletionSubmitInput): Promise<AccountDeletionResult> {
    const { workflowId, confirmation } = input
    const reason = input.reason?.trim()
    // A reason of spaces only is left out of the body.
    const body = { confirmation, ...(reason ? { reason } : {}) }
    const headers = { 'Idempotency-Key': workflowId }
    return readResult(await this.request(session, { method: 'POST', path: DELETION, body, headers }))
  }

  private async request(
    session: DesktopSession,
    { path, headers, ...request }: Pick<HttpRequest, 'method' | 'body' | 'headers'> & { path: string },
  ): Promise<Fields> {
    // Credential and address are both checked before anything is sent; either can throw.
    const proof = nativeProof(session)
    const url = this.endpoint(path)
    const answer = await this.outside
      .http({ ...request, url, timeout: TIMEOUT, headers: { ...vynHeaders(proof), ...headers } })
      .catch(failure => {
        // Only a lack of answer is reworded. Other failures reach the caller as they are.
        throw failure instanceof NoAnswerError ? responseError(null) : failure
      })
    const { ok, data } = fields(answer.json())
    // A 2xx status isn't enough: a 200 whose data is a list is still a failure.
    if (answer.status >= 200 && answer.status < 300 && ok === true && isRecord(data)) return data
    throw responseError(answer)
  }

  /**
   * Site and API must share one https origin, carry no user name or password, and the API path
   * must be the expected one apart from slashes at its end. The raw text is searched for ? and #
   * because a parsed URL shows an empty query or fragment as if there were none.
   */
  private endpoint(path: string): string {
    const { vynUrl, vynApiUrl } = this.outside.config()
    const [site, api] = [parseUrl(vynUrl), parseUrl(vynApiUrl)]
    const trusted =
      site?.protocol === 'https:' &&
      api?.origin === site.origin &&
      [site, api].every(({ username, password }) => username === '' && password === '') &&
      !/[?#]/.test(vynApiUrl) &&
      api.pathname.replace(/\/+$/, '') === settings.vynApiPath
    if (!trusted) throw new Error('Vyn is not configured with a valid account-deletion address.')
    // Put together from the checked parts, so extra slashes in the configured address don't get
    // into the path.
    return `${site.origin}${settings.vynApiPath}${path}`
  }
}
