import { MAX_VYN_AI_JSON_REQUEST_BYTES, MAX_VYN_AI_JSON_RESPONSE_BYTES } from '../../../shared/assistant/index.ts'
import { type Http, type HttpRequest, type HttpResponse, type Log, vynHeaders } from '../../core/index.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { VynAiUnavailableError } from '../failures.ts'
import { COULD_NOT_COMPLETE, friendly, RefusedAnswer, unwrap } from './refusals.ts'

export interface AssistantServices {
  http: Http
  log: Log
  /** Read for each request. */
  vynApiUrl: () => string
}

interface AssistantCall {
  /** The body of a request with a JSON answer; a form is sent as it is. */
  body?: object
  /** 30 seconds when absent. */
  timeout?: number
  /** Repeated requests with one key count as one. Make it before the session may have the request run twice. */
  key?: string
  maximumBytes?: number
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

const json = (body: object): string => {
  const text = JSON.stringify(body)
  // It never leaves, so there is no outcome to be uncertain of.
  if (Buffer.byteLength(text) > MAX_VYN_AI_JSON_REQUEST_BYTES) refuse(COULD_NOT_COMPLETE)
  return text
}

/** The exchange with the assistant service, in the name of the session that each call is given. */
export class AssistantTransport {
  constructor(private readonly services: AssistantServices) {}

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

  /** The successful answer as it came. Fails with `RefusedAnswer` for any other. */
  async exchange(
    session: DesktopSession,
    method: Method,
    path: string,
    { body, key, timeout = TIMEOUT, maximumBytes = MAX_VYN_AI_JSON_RESPONSE_BYTES }: AssistantCall = {},
  ): Promise<HttpResponse> {
    const isJson = body !== undefined && !(body instanceof FormData)
    const answer = await this.services.http({
      method,
      url: `${this.services.vynApiUrl()}/vyn-ai${path}`,
      headers: { ...headers(session, key), ...(isJson && { 'Content-Type': 'application/json' }) },
      body: isJson ? json(body) : body,
      timeout,
      maximumBytes,
    })
    if (answer.status >= 200 && answer.status < 300) return answer
    throw new RefusedAnswer(answer.status, answer.json())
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
