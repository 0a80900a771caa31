import { MAX_VYN_AI_JSON_REQUEST_BYTES, MAX_VYN_AI_JSON_RESPONSE_BYTES } from '../../../shared/assistant/index.ts'
import {
  type Clock,
  type Http,
  type HttpRequest,
  type HttpResponse,
  type Log,
  sha256,
  vynHeaders,
} from '../../core/index.ts'
import { OpenCreations } from '../../gateway/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { VynAiUnavailableError } from '../failures.ts'
import { COULD_NOT_COMPLETE, friendly, isDecision, RefusedAnswer, unwrap } from './refusals.ts'

export interface AssistantServices {
  http: Http
  clock: Pick<Clock, 'now'>
  log: Log
  /** Read for each request. */
  vynApiUrl: () => string
}

interface AssistantCall {
  /** Sent as JSON; a form is sent as it is. */
  body?: object
  /** 30 seconds when absent. */
  timeout?: number
  /** Repeated requests with one key count as one. Make it before the session may have the request run twice. */
  key?: string
  maximumBytes?: number
}

interface NewRecord<T> {
  /** All that tells this record from others: the same input asks for the same record. */
  input: unknown
  /** Makes the request. For one key it is the same each time, to the last byte. */
  write: (key: string) => Pick<AssistantCall, 'body' | 'timeout'>
  read: (answer: unknown) => T
  /** The path at which the record can be deleted, if it can. */
  addressOf?: (record: T) => string
  /** The key of a caller that keeps one of its own for this record. */
  givenKey?: string
  /** For the log. */
  name?: string
}

type Method = HttpRequest['method']

const TIMEOUT = 30_000
/** A text that names one operation, so that a repeated request counts as the same. */
export const VYN_AI_IDEMPOTENCY_KEY = /^[A-Za-z0-9._:-]{16,128}$/

/** Ends a method that can't go on with what it was given, or with what the service answered. */
export const refuse = (sentence: string, retrySameToken = false): never => {
  throw new VynAiUnavailableError(sentence, retrySameToken)
}

const headers = ({ vyn }: DesktopSession, key?: string): Record<string, string> => {
  if (!vyn) return refuse('Vyn AI is available only when signed in with Vyn POS.')
  if (key === undefined) return vynHeaders(vyn)
  if (!VYN_AI_IDEMPOTENCY_KEY.test(key)) return refuse('Vyn AI could not safely identify this operation.')
  return { ...vynHeaders(vyn), 'Idempotency-Key': key }
}

const accountOf = ({ siteUrl, user, deviceId, vyn }: DesktopSession) => [siteUrl, user.id, deviceId, vyn?.business_id]
const recordAt = (session: DesktopSession, path: string) => JSON.stringify([accountOf(session), path])

const json = (body: object): string => {
  const text = JSON.stringify(body)
  // It never leaves, so there is no outcome to be uncertain of.
  if (Buffer.byteLength(text) > MAX_VYN_AI_JSON_REQUEST_BYTES) refuse(COULD_NOT_COMPLETE)
  return text
}

/** The exchange with the assistant service, in the name of the session that each call is given. */
export class AssistantTransport {
  private readonly creations: OpenCreations
  private readonly openDeletions = new Set<string>()
  private readonly deleted = new Set<string>()

  constructor(private readonly services: AssistantServices) {
    this.creations = new OpenCreations(services.clock)
  }

  /** The data of the service's answer, unchecked. */
  request(
    session: DesktopSession,
    method: Method,
    path: string,
    call: AssistantCall = {},
    mapError = friendly,
  ): Promise<unknown> {
    const name = `request failed: ${method} ${path.replace(/\?.*$/, '')}`
    return this.reporting(name, async () => unwrap((await this.exchange(session, method, path, call)).json()), mapError)
  }

  /**
   * Makes a record and reads what the service says of it. Until that has been understood, the same `input` of the same
   * account goes out under the same key: a user who repeats it gets one record.
   */
  create<T>(session: DesktopSession, path: string, creation: NewRecord<T>): Promise<T> {
    const { name = `request failed: POST ${path}` } = creation
    return this.reporting(name, () => this.askFor(session, path, creation))
  }

  private async askFor<T>(session: DesktopSession, path: string, creation: NewRecord<T>): Promise<T> {
    const { input, write, read, addressOf, givenKey } = creation
    // Only the digest is kept: there may be passwords in it.
    const digest = sha256(JSON.stringify([accountOf(session), path, input]))
    const attempt = this.creations.begin(digest)
    const key = givenKey ?? attempt.idempotencyKey
    let record: T
    try {
      record = read(unwrap((await this.exchange(session, 'POST', path, { ...write(key), key })).json()))
    } catch (failure) {
      if (!(failure instanceof RefusedAnswer && isDecision(failure))) this.creations.leaveOpen(attempt)
      throw failure
    }
    const known = addressOf && recordAt(session, addressOf(record))
    const isGone = known !== undefined && (this.deleted.has(known) || this.openDeletions.has(known))
    // The key was kept for a record that the user has found and deleted since: this is to be another one.
    return attempt.isRepeated && isGone ? this.askFor(session, path, creation) : record
  }

  /**
   * Deletes a record. When an earlier deletion was never answered and the record is gone now, that one has done it: the
   * answer is `done` then.
   */
  delete(session: DesktopSession, path: string, done: object, call: AssistantCall = {}): Promise<unknown> {
    const record = recordAt(session, path)
    return this.reporting(`request failed: DELETE ${path}`, async () => {
      try {
        const answer = unwrap((await this.exchange(session, 'DELETE', path, call)).json())
        this.openDeletions.delete(record)
        this.deleted.add(record)
        return answer
      } catch (failure) {
        if (!(failure instanceof RefusedAnswer) || failure.status >= 500) this.openDeletions.add(record)
        else if (isDecision(failure) && this.openDeletions.delete(record) && failure.status === 404) {
          this.deleted.add(record)
          return done
        }
        throw failure
      }
    })
  }

  /** The successful answer as it came. Fails with `RefusedAnswer` for any other. */
  async exchange(
    session: DesktopSession,
    method: Method,
    path: string,
    { body, key, timeout = TIMEOUT, maximumBytes = MAX_VYN_AI_JSON_RESPONSE_BYTES }: AssistantCall = {},
  ): Promise<HttpResponse> {
    const isJson = body !== undefined && !(body instanceof Blob)
    const answer = await this.services.http({
      method,
      url: `${this.services.vynApiUrl()}/vyn-ai${path}`,
      headers: { ...headers(session, key), ...(isJson && { 'Content-Type': 'application/json' }) },
      body: isJson ? json(body) : body,
      timeout,
      maximumBytes,
    })
    if (answer.status >= 200 && answer.status < 300) return answer
    throw new RefusedAnswer(answer)
  }

  /** Words the failure for the user and logs it under the name. */
  async reporting<T>(
    name: string,
    work: () => Promise<T>,
    mapError: (failure: unknown) => Error = friendly,
  ): Promise<T> {
    try {
      return await work()
    } catch (failure) {
      const mapped = mapError(failure)
      this.services.log('warn', `Vyn AI ${name} — ${mapped.message}`)
      throw mapped
    }
  }
}
