import { parseJson } from '../../shared/plain-checks.ts'
import type { HttpResponse } from './http.ts'

export interface ScriptedAnswer {
  status?: number
  /** Text and bytes are sent as they are, any other value as JSON. */
  body?: unknown
  headers?: Record<string, string>
}

/** What tests let a server answer. */
export const answerWith = ({ status = 200, body = '', headers }: ScriptedAnswer = {}): HttpResponse => {
  const text = typeof body === 'string' ? body : JSON.stringify(body)
  const bytes = body instanceof Uint8Array ? new Uint8Array(body) : new TextEncoder().encode(text)
  return { status, headers: new Headers(headers), bytes, json: () => parseJson(new TextDecoder().decode(bytes)) }
}
