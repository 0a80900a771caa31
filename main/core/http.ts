import { fields, parseJson } from '../../shared/plain-checks.ts'

/** One exchange with a server. Sending never follows a redirect to another origin: credentials stay where they belong. */
export interface HttpRequest {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  url: string
  headers?: Record<string, string>
  /** A record or list is sent as JSON, anything else as it is. */
  body?: unknown
  timeout: number
  /** The largest answer that is read, in bytes. */
  maximumBytes?: number
  signal?: AbortSignal
}

export interface HttpResponse {
  status: number
  headers: Headers
  bytes: Uint8Array<ArrayBuffer>
  /** The body read as JSON; undefined when it is none. */
  json(): unknown
}

/** What a connection can end with before anything is sent over it, beside what the system says of its making. */
const refusedBeforehand = [
  'UND_ERR_CONNECT_TIMEOUT',
  // The certificate isn't the server's own: a guest network answers in its place.
  'CERT_HAS_EXPIRED',
  'CERT_NOT_YET_VALID',
  'DEPTH_ZERO_SELF_SIGNED_CERT',
  'ERR_TLS_CERT_ALTNAME_INVALID',
  'SELF_SIGNED_CERT_IN_CHAIN',
  'UNABLE_TO_GET_ISSUER_CERT_LOCALLY',
  'UNABLE_TO_VERIFY_LEAF_SIGNATURE',
]

const neverConnected = (failure: unknown): boolean => {
  const { code, errors, syscall } = fields(failure)
  // A name can stand for several addresses, which are tried in turn.
  if (Array.isArray(errors) && errors.length > 0) return errors.every(neverConnected)
  return syscall === 'connect' || syscall === 'getaddrinfo' || refusedBeforehand.includes(String(code))
}

/** No answer was had: no network, a refused connection, a time-out, an answer cut off or too large. */
export class NoAnswerError extends Error {
  override readonly name = 'NoAnswerError'
  constructor(
    readonly reason: 'timeout' | 'aborted' | 'unreachable' | 'too-large' | 'redirect',
    options?: ErrorOptions,
  ) {
    super(`No answer: ${reason}`, options)
  }

  /** There was no connection to send the request over. Without this, it may have arrived. */
  get neverLeft(): boolean {
    return neverConnected(fields(this.cause).cause)
  }
}

/** Any HTTP status resolves; only a missing answer rejects, with `NoAnswerError`. */
export type Http = (request: HttpRequest) => Promise<HttpResponse>

const DEFAULT_MAXIMUM_BYTES = 64 * 1024 * 1024
const MAXIMUM_REDIRECTS = 5

const isRaw = (body: unknown): body is NonNullable<RequestInit['body']> =>
  typeof body === 'string' || [Uint8Array, Blob, FormData, URLSearchParams].some(kind => body instanceof kind)

const readBounded = async (response: Response, maximum: number): Promise<Uint8Array<ArrayBuffer>> => {
  const declared = Number(response.headers.get('content-length') ?? 0)
  if (declared > maximum) {
    await response.body?.cancel()
    throw new NoAnswerError('too-large')
  }
  const pieces: Uint8Array[] = []
  let size = 0
  for await (const piece of response.body ?? []) {
    size += piece.length
    if (size > maximum) throw new NoAnswerError('too-large')
    pieces.push(piece)
  }
  const bytes = new Uint8Array(size)
  let at = 0
  for (const piece of pieces) {
    bytes.set(piece, at)
    at += piece.length
  }
  return bytes
}

/**
 * Servers close connections that nothing has used for a while. A request that goes out over one at that moment is lost,
 * though the server is well.
 */
const wasKeptTooLong = (failure: unknown): boolean => {
  const { code, socket } = fields(fields(failure).cause)
  // A reset doesn't tell whether the connection had served before.
  if (code === 'ECONNRESET' || code === 'EPIPE') return true
  return code === 'UND_ERR_SOCKET' && Number(fields(socket).bytesRead) > 0
}

/** Reads once more where the connection was at fault. A write may have been done, so it is never repeated. */
const sendOver = async (send: typeof fetch, url: string, options: RequestInit): Promise<Response> => {
  try {
    return await send(url, options)
  } catch (failure) {
    if (options.method !== 'GET' || !wasKeptTooLong(failure)) throw failure
    return send(url, options)
  }
}

export const createHttp =
  (send: typeof fetch = fetch): Http =>
  async request => {
    const timer = AbortSignal.timeout(request.timeout)
    const signal = request.signal ? AbortSignal.any([timer, request.signal]) : timer
    const headers = new Headers(request.headers)
    let body: RequestInit['body']
    if (request.body !== undefined) {
      if (isRaw(request.body)) body = request.body
      else {
        body = JSON.stringify(request.body)
        if (!headers.has('content-type')) headers.set('content-type', 'application/json')
      }
    }
    try {
      let url = request.url
      const method: string = request.method
      for (let hop = 0; ; hop++) {
        const response = await sendOver(send, url, { method, headers, body, signal, redirect: 'manual' })
        const location = response.status >= 300 && response.status < 400 ? response.headers.get('location') : null
        if (location !== null) {
          await response.body?.cancel()
          const next = new URL(location, url)
          const repeats = response.status === 307 || response.status === 308 || method === 'GET'
          // A write that would become a read has not been done; saying so beats a false success.
          if (next.origin !== new URL(request.url).origin || !repeats || hop === MAXIMUM_REDIRECTS)
            throw new NoAnswerError('redirect')
          url = next.href
          continue
        }
        const bytes = await readBounded(response, request.maximumBytes ?? DEFAULT_MAXIMUM_BYTES)
        return {
          status: response.status,
          headers: response.headers,
          bytes,
          json: () => parseJson(new TextDecoder().decode(bytes)),
        }
      }
    } catch (failure) {
      if (failure instanceof NoAnswerError) throw failure
      if (timer.aborted) throw new NoAnswerError('timeout', { cause: failure })
      if (request.signal?.aborted) throw new NoAnswerError('aborted', { cause: failure })
      throw new NoAnswerError('unreachable', { cause: failure })
    }
  }
