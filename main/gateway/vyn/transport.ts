import { randomUUID } from 'node:crypto'
import { type Fields, fields, firstTextIn, isRecord } from '../../../shared/checks.ts'
import {
  type Clock,
  type Http,
  type HttpRequest,
  type HttpResponse,
  isVynFailure,
  type Log,
  NoAnswerError,
  refusesCredential,
  type VynBusinessRoute,
  vynHeaders,
} from '../../core/index.ts'
import { type DesktopSession, PermissionDeniedError, SessionExpiredError, type VynProof } from '../../identity/index.ts'
import { LONG_TIMEOUT } from '../api-request.ts'
import { kindOfAnswer, VynRequestError } from '../errors.ts'
import type { CreationIds, OpenCreations } from '../open-creations.ts'
import { query } from '../query.ts'
import { nativeRecord, text } from './readers.ts'
import { RecordLists } from './record-lists.ts'

export interface VynServices {
  http: Http
  clock: Clock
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
  /** A new one for each write when absent. */
  idempotencyKey?: string
}

const TIMEOUT = 30_000

const INVALID_RESPONSE = 'Vyn returned an invalid response.'

/**
 * The service has decided against a request. A failure of its own leaves open what was done before it, a conflict may be
 * with the first attempt, still at work, and whoever isn't let in or comes too often isn't told of it.
 */
const isRefusal = ({ status }: HttpResponse, body: unknown): boolean =>
  isVynFailure(body) && status < 500 && ![401, 409, 429].includes(status)

/** Of the record that was made, or of each document of an upload. */
const idsOf = (data: unknown): string[] => {
  const { documents } = fields(data)
  return (Array.isArray(documents) ? documents : [nativeRecord(data)]).map(record => text(fields(record).id))
}

const vynFailure = (answer: unknown, status?: number): VynRequestError => {
  const error = fields(fields(answer).error)
  const message =
    (status === 422 && firstTextIn(error.details)) ||
    text(error.message) ||
    (status === undefined ? INVALID_RESPONSE : `Vyn could not complete this request (returned ${status}).`)
  const kind = kindOfAnswer(status, isVynFailure(answer))
  return new VynRequestError(message, status, text(error.code) || undefined, kind)
}

/**
 * The mobile API of the Vyn POS service, asked in the name of one session. After every wait the session must still be
 * the active one: no answer and no failure outlives it.
 */
export class VynTransport {
  readonly apiUrl: string
  readonly http: Http
  readonly log: Log
  readonly lists: RecordLists

  constructor(
    services: VynServices,
    readonly session: VynSession,
    private readonly creations: OpenCreations,
    readonly assertActive: () => void = () => {},
  ) {
    this.apiUrl = services.vynApiUrl()
    this.http = services.http
    this.log = services.log
    this.lists = new RecordLists(this, services.clock)
  }

  /** The data of the answer's envelope. */
  async send(method: VynRequest['method'], path: VynBusinessRoute, options: Omit<VynRequest, 'method' | 'path'> = {}) {
    const { deleted } = this.creations
    if (method === 'DELETE') deleted.add(path)
    const answer = await this.exchange({ method, path, ...options })
    if (method === 'DELETE' && answer && isRefusal(answer, answer.json())) deleted.delete(path)
    return this.dataOf(path, answer)
  }

  /**
   * Makes a record and reads what the service says of it. Until that has been understood, the same creation goes out
   * as the same one: a user who repeats it gets one record.
   */
  async create<T>(path: VynBusinessRoute, given: Fields, read: (data: unknown) => T, formKey?: string): Promise<T> {
    return this.createAs(path, given, ({ clientId }) => ({ body: { client_id: clientId, ...given } }), read, formKey)
  }

  /** For a record that isn't sent as JSON. `given` tells all that is sent; `write` makes the same of it each time. */
  async createAs<T>(
    path: VynBusinessRoute,
    given: Fields,
    write: (ids: CreationIds) => Pick<VynRequest, 'body'>,
    read: (data: unknown) => T,
    formKey?: string,
  ): Promise<T> {
    const creation = this.creations.begin(JSON.stringify([path, given]), formKey)
    let isOpen = true
    try {
      const answer = await this.exchange({
        method: 'POST',
        path,
        timeout: LONG_TIMEOUT,
        idempotencyKey: creation.idempotencyKey,
        ...write(creation),
      })
      isOpen = !(answer && isRefusal(answer, answer.json()))
      const data = this.dataOf(path, answer)
      const record = read(data)
      isOpen = false
      const isGone = idsOf(data).some(id => this.creations.deleted.has(`${path}/${id}`))
      // The ids were kept for a record that the user has found and deleted since: this is to be another one.
      return creation.isRepeated && isGone ? this.createAs(path, given, write, read, formKey) : record
    } finally {
      if (isOpen) this.creations.leaveOpen(creation)
    }
  }

  private dataOf(path: VynBusinessRoute, answer: HttpResponse | null): unknown {
    const body = answer?.json()
    if (answer && answer.status >= 200 && answer.status < 300) {
      if (isRecord(body) && body.ok === true && 'data' in body) return body.data
      throw vynFailure(isVynFailure(body) ? body : undefined)
    }
    const status = answer?.status
    const failure = vynFailure(body, status)
    this.log('warn', 'Vyn API request failed', { path, status, reason: failure.code })
    if (refusesCredential(answer)) throw new SessionExpiredError(isVynFailure(body) ? undefined : failure)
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
  async exchange({
    path,
    params,
    timeout = TIMEOUT,
    idempotencyKey = randomUUID(),
    ...request
  }: VynRequest): Promise<HttpResponse | null> {
    const headers = vynHeaders(this.session.vyn)
    if (request.method !== 'GET') headers['Idempotency-Key'] = idempotencyKey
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
