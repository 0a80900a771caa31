// The adapter and the POS service of this machine must understand each other, by TLS and with its own records.

import { describe, expect, it } from 'vitest'
import { dashboardFigures } from '../../../local-services/business/index.ts'
import { startRoutedServices } from '../../../local-services/routed-services.ts'
import type { GlobalSearchResult, RecordPage, RecordSummary, StockMovementRow } from '../../../shared/records.ts'
import { localPos } from './local-pos.ts'

const API = 'https://pos.vyn.test/mobile-app/v1'
const period = { from: '2026-03-01', to: '2026-03-31' }
const dated = ['sales', 'purchases', 'expenses', 'wallet']
const others = ['inventory', 'projects', 'settings']

const services = await startRoutedServices({ today: period.to })
const owner = await localPos(API, 'mara', services.password)

/**
 * Collects all pages of a list. It stops once the rows reach the total or a page comes back empty:
 * 250 rows arrive as 100, 100 and 50, and the third page ends it. The check for an empty page
 * keeps a total that is too high from looping forever; without a total, only the first page is
 * read.
 */
const pages = async <Row = RecordSummary>(endpoint: string, values: Record<string, unknown>): Promise<Row[]> => {
  const rows: Row[] = []
  for (let page = 1; ; page++) {
    const { records, total = 0 }: RecordPage<Row> = await owner.ask(endpoint, { ...values, page, page_size: 100 })
    rows.push(...records)
    if (rows.length >= total || records.length === 0) return rows
  }
}
const everything = (values: Record<string, unknown>) => pages('list_records', values)
const sum = (rows: readonly { amount?: number }[]) => rows.reduce((total, { amount = 0 }) => total + amount, 0)

describe('lists add up to the books', () => {
  it.each([undefined, 'Marina Shop'])('at %s', async warehouse => {
    const expected = dashboardFigures(services.book, { ...period, warehouse })
    const values = { ...period, warehouse }
    // The books' figures leave drafts out, so these are removed before counting and summing.
    const final = async (domain: string) =>
      (await everything({ ...values, domain })).filter(one => one.status !== 'draft')
    const sales = await final('sales')
    expect(sales).toHaveLength(expected.invoices.count)
    expect(sum(sales)).toBeCloseTo(expected.invoices.total)
    const payments = await everything({ ...values, domain: 'wallet' })
    // Payments carry no sign for their direction, so the list adds up to money in plus money out,
    // not to the difference.
    expect(sum(payments)).toBeCloseTo(expected.moneyIn + expected.moneyOut)
    expect(sum(await final('purchases'))).toBeCloseTo(expected.purchases.total)
    expect(sum(await final('expenses'))).toBeCloseTo(expected.expenses.total)
    // Unlike the purchases above, the summary is held against the list with its drafts still in.
    const summary = await owner.ask('purchase_invoice_summary', values)
    expect(summary.total).toBeCloseTo(sum(await everything({ ...values, domain: 'purchases' })))
  })

  it('of a shift', async () => {
    const [shift] = services.book.companies[0]?.shifts ?? []
    const all = await everything({ ...period, domain: 'sales' })
    // If the book had no shift, the filter would be undefined and both lists equal, so the last
    // check would fail rather than pass unnoticed.
    const some = await everything({ ...period, domain: 'sales', shift_id: shift?.id })
    expect(some.length).toBeGreaterThan(0)
    expect(some.length).toBeLessThan(all.length)
  })
})

describe('every record opens', () => {
  it.each([...dated, ...others])('of %s', async domain => {
    const values = { domain, ...(dated.includes(domain) ? period : {}), page: 1, page_size: 5 }
    const { records }: RecordPage = await owner.ask('list_records', values)
    expect(records.length).toBeGreaterThan(0)
    for (const row of records) {
      // Row and detail are projected by separate code, so the members they share are compared
      // here.
      const detail = await owner.ask('record_detail', { domain, name: row.id })
      expect(detail).toMatchObject({ id: row.id, title: row.title, status: row.status, currency: row.currency })
    }
  })

  it.each(['customer', 'supplier'])('of kind %s, with its figures', async kind => {
    const { records } = await owner.ask('contact_list', { kind, page: 1, page_size: 5 })
    for (const { id, name } of records) {
      // The kind must go along, because the detail falls back to customer and would look for a
      // supplier among the customers.
      const values = { domain: 'contacts', contact_kind: kind, name: id }
      expect(await owner.ask('record_detail', values)).toMatchObject({ id, title: name })
      expect((await owner.ask('record_performance', values)).entity).toEqual({ type: kind, id })
    }
  })

  it('that the search finds', async () => {
    const found: GlobalSearchResult[] = []
    for (const query of ['an', 'SINV', 'PAY', 'PINV', 'EXP', 'PROJ'])
      found.push(...(await owner.ask('global_search', { query })))
    // Six queries have to bring up seven domains, so at least one of them must match records of
    // more than one.
    expect(new Set(found.map(one => one.domain)).size).toBe(7)
    for (const { id, domain, doctype } of found) {
      // Customers and suppliers share the contacts domain; the doctype tells them apart, Supplier
      // becoming supplier.
      const kind = domain === 'contacts' ? { contact_kind: doctype.toLowerCase() } : {}
      expect(await owner.ask('record_detail', { domain, name: id, ...kind })).toMatchObject({ id, doctype })
    }
  })

  it('that is a draft', async () => {
    // Taken from the books directly. Should there be no draft, the name becomes the text
    // undefined, which positiveId refuses, so the test cannot pass by accident.
    const draft = services.book.sales.find(one => one.draft && one.companyId === services.book.companies[0]?.id)
    expect(await owner.ask('record_detail', { domain: 'sales', name: `${draft?.id}` })).toMatchObject({
      docstatus: 0,
      status: 'draft',
      actions: { canEdit: true, canDelete: true, canPrint: false },
    })
  })
})

it('a product’s movements add up to its stock', async () => {
  const [product] = (await everything({ domain: 'inventory', warehouse: '12' })).filter(one => (one.quantity ?? 0) > 0)
  const values = { name: product?.id, warehouse: '12' }
  const movements = await pages<StockMovementRow>('product_stock_history', values)
  expect(new Set(movements.map(one => one.warehouse))).toEqual(new Set(['Marina Shop']))
  const { metrics } = await owner.ask('record_performance', { ...values, domain: 'inventory' })
  const stock = metrics.find((one: { key: string }) => one.key === 'stock')
  // No period is given above, because the sum can equal the stock only over the entire history at
  // this location.
  expect(movements.reduce((total, { quantity }) => total + quantity, 0)).toBeCloseTo(Number(stock.value))
})

it('a person sees only what is permitted', async () => {
  const { ask, session } = await localPos(API, 'tomas', services.password)
  expect(session.vyn.locations).toHaveLength(1)
  await expect(ask('list_records', { domain: 'wallet', ...period, page: 1, page_size: 5 })).rejects.toMatchObject({
    name: 'PermissionDeniedError',
  })
  // This comes last: with the access token ended, the refusal above would be an expired session
  // instead of a missing right.
  services.switches.endTokens('tomas', 'access')
  await expect(ask('global_search', { query: 'an' })).rejects.toMatchObject({ name: 'SessionExpiredError' })
})
