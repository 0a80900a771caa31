/*
 * Measures what the application's own work on POS lists costs, with the network replaced by
 * answers held in memory. `service` prepares every page of a long invoice list as bytes and puts a
 * real adapter before them; `posLists` requests a list through it and takes the longest stop
 * meanwhile. The projection of records into rows is timed apart from that, directly on records
 * from the same makers. Those times are averages over many rounds, since a single one is too short
 * to measure well.
 */
import { performance } from 'node:perf_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { systemClock } from '../main/core/index.ts'
import { VynApiAdapter } from '../main/gateway/vyn/adapter.ts'
import { salesRecord } from '../main/gateway/vyn/reads/invoices.ts'
import { pageOf } from '../main/gateway/vyn/reads/paging.ts'
import { productListRecord } from '../main/gateway/vyn/reads/products.ts'
import type { VynServices } from '../main/gateway/vyn/transport.ts'
import { posSession } from '../main/identity/scripted-sessions.ts'
import { desktopApiPath } from '../shared/endpoint-policy.ts'
import { type Figure, longestStop, milliseconds } from './figure.ts'

/**
 * Has to be a multiple of `PAGE`: the number of prepared pages is the quotient, and a remainder
 * would be left out of them.
 */
const RECORDS = 10_000
const PAGE = 100

/**
 * Every third invoice, beginning with index 0, is due and the others are paid, so a view of the
 * paid ones has something to leave out.
 */
const invoice = (index: number) => ({
  id: String(index + 1),
  reference: `SINV-2026-${index}`,
  location_id: '1',
  location_name: 'Quay',
  transaction_date: '2026-03-01T10:00:00+04:00',
  payment_status: index % 3 ? 'paid' : 'due',
  status: 'final',
  total: '1250.50',
  revision: 1,
  contact: { id: '5', type: 'customer', name: 'Ada', business_name: 'Ada Ltd', email: 'ada@ada.test', mobile: null },
})

const product = (index: number) => ({
  id: String(index + 1),
  name: `Lamp ${index}`,
  sku: `L-${index}`,
  active: true,
  tracks_inventory: true,
  category: { id: '1', name: 'Lamps' },
  unit: { id: '1', name: 'Piece', symbol: 'pc' },
  location_ids: ['1'],
  variations: Array.from({ length: 5 }, () => ({ id: '1', quantity_available: '4', selling_price: '9.5' })),
})

/** Answers each page in a turn of its own, as a network does. */
const service = () => {
  // Encoded in advance, so that making the answers does not count as a stop. Decoding and parsing
  // them does count, because `json` does both when it is called.
  const pages = Array.from({ length: RECORDS / PAGE }, (_, page) => {
    // The cursor is the offset of the next record. Page 0 names 100; the last page names 10,000
    // and says that there is no more.
    const next = (page + 1) * PAGE
    const items = Array.from({ length: PAGE }, (_, index) => invoice(page * PAGE + index))
    const data = { items, currency: 'EUR', page: { next_cursor: String(next), has_more: next < RECORDS } }
    return new TextEncoder().encode(JSON.stringify({ ok: true, data }))
  })
  const services: VynServices = {
    async http({ url }) {
      // Without this turn the answers would follow each other as microtasks, and reading the whole
      // list would look like one long stop.
      await nextTurn()
      // A cursor of 200 picks the page at index 2. A request without one picks the first page, as
      // `Number(null)` is 0.
      const bytes = pages[Number(new URL(url).searchParams.get('cursor')) / PAGE] ?? new Uint8Array()
      return { status: 200, headers: new Headers(), bytes, json: () => JSON.parse(new TextDecoder().decode(bytes)) }
    },
    clock: systemClock,
    log: () => {},
    vynApiUrl: () => 'https://pos.test/api',
  }
  return new VynApiAdapter(services, posSession)
}

export const posLists = async (): Promise<Figure[]> => {
  const adapter = service()
  const params = {
    domain: 'sales',
    preset: 'this_year',
    from: '2026-01-01',
    to: '2026-12-31',
    invoice_view: 'paid',
    search: '',
    page: 2,
    page_size: PAGE,
  }
  const list = () => adapter.request({ method: 'GET', path: desktopApiPath('list_records'), params })

  const rounds = 1_000
  const paging = { page: 1, pageSize: PAGE }
  // Gives the average time in milliseconds for one pass over the records: 400 ms for 1,000 rounds
  // are 0.4.
  const projection = (records: Record<string, unknown>[], row: typeof salesRecord) => {
    const run = () => {
      const start = performance.now()
      for (let round = 0; round < rounds; round++) pageOf(records, paging, record => row(record, 'EUR', posSession))
      return (performance.now() - start) / rounds
    }
    // The first run lets the engine optimise the code; its result is dropped.
    run()
    return run()
  }
  const hundred = <T>(make: (index: number) => T) => Array.from({ length: PAGE }, (_, index) => make(index))
  return [
    ...milliseconds({ 'longest stop while a POS list of 10,000 records is read': await longestStop(list) }, 50),
    ...milliseconds(
      {
        'projection of 100 invoices': projection(hundred(invoice), salesRecord),
        'projection of 100 products': projection(hundred(product), productListRecord),
      },
      1,
    ),
  ]
}
