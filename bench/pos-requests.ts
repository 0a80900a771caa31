// What reading a long POS list asks of the service. Each request takes a round trip, whatever this computer can do.

import { systemClock } from '../main/core/index.ts'
import { VynApiAdapter } from '../main/gateway/vyn/adapter.ts'
import type { VynServices } from '../main/gateway/vyn/transport.ts'
import { posSession } from '../main/identity/scripted-sessions.ts'
import { desktopApiPath } from '../shared/endpoint-policy.ts'
import type { Figure } from './figure.ts'

/**
 * Spread evenly over the twelve months of a year, so about 1,000 fall in each.
 */
const INVOICES = 12_000
const DAYS = 28

/**
 * Days stop at 28, so that each date exists in February too.
 */
const day = (index: number) => String((index % DAYS) + 1).padStart(2, '0')
/**
 * Index 2,500 lies 2.5 twelfths into the list, which gives month 03, and 2,500 % 28 = 8 gives day
 * 09. Within a month the days repeat, so the list is not in order of date.
 */
const invoices = Array.from({ length: INVOICES }, (_, index) => ({
  id: String(index + 1),
  transaction_date: `2026-${String(Math.floor((index / INVOICES) * 12) + 1).padStart(2, '0')}-${day(index)}`,
}))

const service = () => {
  // Shared by all reads of one adapter; `read` reports differences of it.
  let requests = 0
  const services: VynServices = {
    async http({ url }) {
      requests++
      const query = Object.fromEntries(new URL(url).searchParams)
      const { from = '', to = '9999', cursor = '0', limit = '25' } = query
      // Dates written as year, month and day with leading zeros sort as text, so plain comparison
      // is enough. Both ends are included.
      const found = invoices.filter(({ transaction_date: date }) => from <= date && date <= to)
      // The cursor is an offset into the matches. With 1,000 of them and a limit of 100, cursor
      // 900 leads to 1,000, and `has_more` is false.
      const next = Number(cursor) + Number(limit)
      const page = { next_cursor: String(next), has_more: next < found.length }
      const body = { ok: true, data: { items: found.slice(Number(cursor), next), currency: 'EUR', page } }
      return { status: 200, headers: new Headers(), bytes: new Uint8Array(), json: () => body }
    },
    clock: systemClock,
    log: () => {},
    vynApiUrl: () => 'https://pos.test/api',
  }
  const adapter = new VynApiAdapter(services, posSession)
  /** How many requests it takes; a refusal counts like an answer. */
  return async (from: string, to: string, page: number): Promise<number> => {
    // The difference is right only while reads follow one another; two at once would count each
    // other's requests.
    const before = requests
    const params = { domain: 'sales', from, to, page, page_size: 20 }
    await adapter.request({ method: 'GET', path: desktopApiPath('list_records'), params }).catch(() => undefined)
    return requests - before
  }
}

export const posRequests = async (): Promise<Figure[]> => {
  const read = service()
  const figure = (name: string, value: number, limit: number): Figure => ({ name, value, unit: 'req', limit })
  const year = ['2026-01-01', '2026-12-31'] as const
  const month = ['2026-03-01', '2026-03-31'] as const
  const first = await read(...month, 1)
  // Goes through the same adapter as the read before it, so it counts only what that one did not
  // leave ready.
  const second = await read(...month, 2)
  // Its own requests are not reported. The figure below is for asking for the same year once more.
  await read(...year, 1)
  return [
    figure(`a month of ${INVOICES} POS invoices`, first, 10),
    figure('20 more rows of it', second, 1),
    figure('a POS list that was too long before', await read(...year, 1), 1),
  ]
}
