import { randomUUID } from 'node:crypto'
import { fields, firstTextIn, isRecord } from '../../../shared/checks.ts'
import {
  type Http,
  type HttpRequest,
  type HttpResponse,
  type Log,
  NoAnswerError,
  type VynBusinessRoute,
  vynHeaders,
} from '../../core/index.ts'
import type { DesktopSession, VynProof } from '../../identity/index.ts'
import { PermissionDeniedError, SessionExpiredError } from '../../identity/index.ts'
import { VynRequestError } from '../errors.ts'
import { query } from '../query.ts'
import { text } from './readers.ts'

export interface VynServices {
  http: Http
  log: Log
  /** Read when a session is bound. */
  vynApiUrl: () => string
}

/** A Vyn POS session with its credential. */
export type VynSession = DesktopSession & { readonly vyn: VynProof }

export interface VynRequest extends Pick<HttpRequest, 'method' | 'body' | 'maximumBytes'> {
  /** Relative to the API's address. */
  path: VynBusinessRoute
  params?: Record<string, string | number | undefined>
  /** 30 seconds when absent. */
  timeout?: number
}

const TIMEOUT = 30_000

const INVALID_RESPONSE = 'Vyn returned an invalid response.'

const vynFailure = (answer: unknown, status?: number): VynRequestError => {
  const error = fields(fields(answer).error)
  const message =
    (status === 422 && firstTextIn(error.details)) ||
    text(error.message) ||
    (status === undefined ? INVALID_RESPONSE : `Vyn could not complete this request (returned ${status}).`)
  return new VynRequestError(message, status, text(error.code) || undefined)
}

/**
 * The mobile API of the Vyn POS service, asked in the name of one session. After every wait the session must still be
 * the active one: no answer and no failure outlives it.
 */
export class VynTransport {
  readonly apiUrl: string
  readonly http: Http
  readonly log: Log

  constructor(
    services: VynServices,
    readonly session: VynSession,
    readonly assertActive: () => void = () => {},
  ) {
    this.apiUrl = services.vynApiUrl()
    this.http = services.http
    this.log = services.log
  }

  /** The data of the answer's envelope. */
  async send(method: VynRequest['method'], path: VynBusinessRoute, options: Omit<VynRequest, 'method' | 'path'> = {}) {
    const answer = await this.exchange({ method, path, ...options })
    const body = answer?.json()
    if (answer && answer.status >= 200 && answer.status < 300) {
      if (isRecord(body) && body.ok === true && 'data' in body) return body.data
      throw fields(body).ok === false ? vynFailure(body) : new VynRequestError(INVALID_RESPONSE)
    }
    const status = answer?.status
    const failure = vynFailure(body, status)
    this.log('warn', 'Vyn API request failed', { path, status, code: failure.code })
    if (status === 401) throw new SessionExpiredError()
    if (status === 403) throw new PermissionDeniedError(failure.message)
    throw failure
  }

  /** Null when the service doesn't know the record. */
  async optionalGet(path: VynBusinessRoute): Promise<unknown> {
    try {
      return await this.send('GET', path)
    } catch (failure) {
      if (failure instanceof VynRequestError && failure.status === 404) return null
      throw failure
    }
  }

  /** The answer as it came, with any status; null when there was none. For what has no envelope. */
  async exchange({ path, params, timeout = TIMEOUT, ...request }: VynRequest): Promise<HttpResponse | null> {
    const headers = vynHeaders(this.session.vyn)
    if (request.method !== 'GET') headers['Idempotency-Key'] = randomUUID()
    this.assertActive()
    try {
      return await this.http({ ...request, url: `${this.apiUrl}${path}${query(params)}`, headers, timeout })
    } catch (failure) {
      if (failure instanceof NoAnswerError) return null
      throw failure
    } finally {
      this.assertActive()
    }
  }
}
