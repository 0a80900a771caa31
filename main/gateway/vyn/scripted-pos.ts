// For the tests of what the POS service is asked: an adapter with a signed-in session and scripted answers.

import type { Fields } from '../../../shared/checks.ts'
import { desktopApiPath, rendererGetApiEndpoints } from '../../../shared/endpoint-policy.ts'
import { type HttpRequest, NoAnswerError } from '../../core/index.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import { answerWith, type ScriptedAnswer } from '../../core/scripted-http.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import { VynApiAdapter } from './adapter.ts'
import type { VynSession } from './transport.ts'

interface PosRequest {
  method: HttpRequest['method']
  /** Below the API's address, without the query. */
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  body: unknown
}

/** The body is by default a successful envelope with `data`. */
export interface PosAnswer extends ScriptedAnswer {
  data?: unknown
}

/** `timeout` is how long the answer is waited for. */
export type PosScript = (request: PosRequest, timeout: number) => PosAnswer | Error | Promise<PosAnswer | Error>

/** What the service answers at each path; any other path is unknown to it. */
export const byPath =
  (answers: Record<string, unknown>) =>
  ({ path }: PosRequest): PosAnswer =>
    path in answers ? { data: answers[path] } : { status: 404, body: {} }

/** A list that is answered in pages. */
export const pagesOf =
  (records: readonly unknown[], currency?: string) =>
  ({ query }: Pick<PosRequest, 'query'>): PosAnswer => {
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

/** Asks a desktop endpoint with the method that the screens use for it. */
export const asking =
  (adapter: VynApiAdapter) =>
  // biome-ignore lint/suspicious/noExplicitAny: tests compare the answers field by field
  async (endpoint: string, values: Fields = {}, anew?: boolean): Promise<any> =>
    adapter.request({
      anew,
      path: desktopApiPath(endpoint),
      ...(rendererGetApiEndpoints.some(name => name === endpoint)
        ? { method: 'GET', params: values }
        : { method: 'POST', body: values }),
    })

export const scriptedPos = (script: PosScript, session: VynSession = posSession, assertActive?: () => void) => {
  const sent: PosRequest[] = []
  const logged: unknown[] = []
  const clock = new ManualClock()
  const adapter = new VynApiAdapter(
    {
      async http({ url, method, headers = {}, body, timeout }) {
        const { origin, pathname, searchParams } = new URL(url)
        const path = pathname.replace(/^\/api(?=\/)/, '')
        const request = { method, path, query: Object.fromEntries(searchParams), headers, body }
        if (origin !== 'https://pos.test') throw new NoAnswerError('unreachable')
        sent.push(request)
        const answer = await script(request, timeout)
        if (answer instanceof Error) throw answer
        return answerWith({ body: { ok: true, data: answer.data }, ...answer })
      },
      clock,
      log: (_level, message, context) => logged.push({ message, ...context }),
      vynApiUrl: () => 'https://pos.test/api',
    },
    session,
    assertActive,
  )
  return { adapter, clock, sent, logged, ask: asking(adapter) }
}
