// For the tests of what the POS service is asked: an adapter with a signed-in session and scripted answers.

import type { Fields } from '../../../shared/checks.ts'
import { desktopApiPath, rendererGetApiEndpoints } from '../../../shared/endpoint-policy.ts'
import { type HttpRequest, type HttpResponse, NoAnswerError } from '../../core/index.ts'
import { VynApiAdapter } from './adapter.ts'
import type { VynSession } from './transport.ts'

export const posSession: VynSession = {
  provider: 'vyn',
  backend: 'vyn',
  authMethod: 'password',
  user: { id: '11', email: 'ada@acme.test', fullName: 'Ada' },
  companies: [{ name: 'Acme', currency: 'EUR' }],
  warehouses: [],
  roles: [],
  permissions: ['sales'],
  permissionProjectionVersion: 5,
  currency: 'EUR',
  siteUrl: 'https://pos.test',
  token: 'access',
  tokenType: 'Bearer',
  deviceId: 'device',
  vyn: {
    access_token: 'access',
    refresh_token: 'refresh',
    session_id: 'session',
    device_id: 'device',
    expires_at: '2027-01-01T00:00:00Z',
    refresh_expires_at: '2027-01-01T00:00:00Z',
    business_id: 7,
    locations: [
      { id: 1, name: 'Quay', code: 'MAIN' },
      { id: 2, name: '12', code: 'MAIN' },
    ],
  },
}

export interface PosRequest {
  method: HttpRequest['method']
  /** Below the API's address, without the query. */
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  body: unknown
}

export interface PosAnswer {
  status?: number
  /** Sent in a successful envelope. */
  data?: unknown
  /** Sent as it is, in place of `data`. */
  body?: unknown
  headers?: Record<string, string>
}

export type PosScript = (request: PosRequest) => PosAnswer | Error | Promise<PosAnswer | Error>

/** What the service answers at each path; any other path is unknown to it. */
export const byPath =
  (answers: Record<string, unknown>): PosScript =>
  ({ path }) =>
    path in answers ? { data: answers[path] } : { status: 404, body: {} }

/** A list that is answered in pages. */
export const pagesOf =
  (records: readonly unknown[], currency?: string): PosScript =>
  ({ query }) => {
    const from = Number(query.cursor)
    const next = from + Number(query.limit)
    return {
      data: {
        items: records.slice(from, next),
        currency,
        page: { next_cursor: String(next), has_more: next < records.length },
      },
    }
  }

const respond = ({ status = 200, data, body = { ok: true, data }, headers }: PosAnswer): HttpResponse => {
  const bytes = body instanceof Uint8Array ? new Uint8Array(body) : new TextEncoder().encode(JSON.stringify(body))
  return {
    status,
    headers: new Headers(headers),
    bytes,
    json() {
      try {
        return JSON.parse(new TextDecoder().decode(bytes))
      } catch {
        return undefined
      }
    },
  }
}

/** Asks a desktop endpoint with the method that the screens use for it. */
export const asking =
  (adapter: VynApiAdapter) =>
  // biome-ignore lint/suspicious/noExplicitAny: tests compare the answers field by field
  async (endpoint: string, values: Fields = {}): Promise<any> =>
    adapter.request({
      path: desktopApiPath(endpoint),
      ...(rendererGetApiEndpoints.some(name => name === endpoint)
        ? { method: 'GET', params: values }
        : { method: 'POST', body: values }),
    })

export const scriptedPos = (script: PosScript, session: VynSession = posSession, assertActive?: () => void) => {
  const sent: PosRequest[] = []
  const logged: unknown[] = []
  const adapter = new VynApiAdapter(
    {
      async http({ url, method, headers = {}, body }) {
        const { origin, pathname, searchParams } = new URL(url)
        const path = pathname.replace(/^\/api(?=\/)/, '')
        const request = { method, path, query: Object.fromEntries(searchParams), headers, body }
        if (origin !== 'https://pos.test') throw new NoAnswerError('unreachable')
        sent.push(request)
        const answer = await script(request)
        if (answer instanceof Error) throw answer
        return respond(answer)
      },
      log: (_level, message, context) => logged.push({ message, ...context }),
      vynApiUrl: () => 'https://pos.test/api',
    },
    assertActive,
  )
  adapter.configure(session)
  return { adapter, sent, logged, ask: asking(adapter) }
}
