/*
 * Tests the whole business through its two faces, the POS routes over HTTP and the workspace
 * methods called directly, and holds both against the same book. A fresh business is generated
 * from a fixed seed, day and clock before each test, so writes don't leak from one test into the
 * next. pos() and workspace() build an account with chosen companies, locations and permissions
 * and return functions that ask in its name. Many tests write through one service and read through
 * the other, which shows that the two share their records, revisions and refusals.
 */
import { createHash } from 'node:crypto'
import { Hono } from 'hono'
import type { ContentfulStatusCode } from 'hono/utils/http-status'
import { beforeEach, describe, expect, it } from 'vitest'
import {
  type Account,
  type Permission,
  type PosEnv,
  PosError,
  posPermissions,
  SiteError,
  workspacePermissions,
} from '../contract.ts'
import type { Business } from './business.ts'
import { addDays } from './days.ts'
import { createBusiness, dashboardFigures } from './index.ts'

const today = '2026-03-12'
/**
 * Without a zone this is read as local time, so the clock shows 09:30 wherever the tests run.
 */
const now = () => new Date('2026-03-12T09:30')

let business: Business
beforeEach(() => {
  business = createBusiness({ seed: 7, today, now })
})

// biome-ignore lint/suspicious/noExplicitAny: the answers are read here as loosely as JSON comes
type Wire = Record<string, any>

/**
 * companies holds positions in business.companies, not ids: position 0 is the company with id 1.
 * places keeps that many locations from the start, and without it they all stay.
 */
interface Who {
  companies?: number[]
  places?: number
  without?: Permission[]
}

const accountOf = (service: Account['service'], { companies = [0], places, without = [] }: Who): Account => {
  const own = companies.flatMap(index => business.companies[index] ?? [])
  // The two services have separate lists of permissions, so a name in without takes effect only
  // for the service that knows it.
  const all: readonly Permission[] = service === 'pos' ? posPermissions : workspacePermissions
  return {
    service,
    id: 11,
    email: 'mara@acme.test',
    username: 'mara',
    fullName: 'Mara Lindqvist',
    roles: [],
    permissions: all.filter(one => !without.includes(one)),
    companies: own,
    locationIds: own.flatMap(one => one.locations.map(place => place.id)).slice(0, places),
  }
}

const pos = (who: Who = {}) => {
  const account = accountOf('pos', who)
  const app = new Hono<PosEnv>()
  // Turns a refusal into the status and envelope that call() unpacks. Any other error is thrown
  // on, so a bug doesn't pass for a refusal.
  app.onError((failure, context) => {
    if (!(failure instanceof PosError)) throw failure
    return context.json({ ok: false, error: { ...failure } }, failure.status as ContentfulStatusCode)
  })
  // Takes the place of signing in. It has to be registered before the routes, because Hono runs
  // handlers in the order they were added.
  app.use(async (context, next) => {
    context.set('account', account)
    if (account.companies[0]) context.set('business', account.companies[0])
    await next()
  })
  business.posRoutes(app)
  // A success gives the bare data, a refusal its status merged with the fields of the error, so
  // that a test can match either with toMatchObject.
  const call = async (path: string, method = 'GET', body?: unknown): Promise<Wire> => {
    const answer = await app.request(path, { method, ...(body ? { body: JSON.stringify(body) } : {}) })
    const envelope = (await answer.json()) as Wire
    return answer.ok ? envelope.data : { status: answer.status, ...envelope.error }
  }
  // Follows next_cursor in pages of 100 until has_more is false, and so gathers the complete list.
  const all = async (path: string): Promise<Wire[]> => {
    const items: Wire[] = []
    const mark = path.includes('?') ? '&' : '?'
    for (let cursor = '0'; ; ) {
      const page = await call(`${path}${mark}cursor=${cursor}&limit=100`)
      items.push(...page.items)
      if (!page.page.has_more) return items
      cursor = page.page.next_cursor
    }
  }
  return { app, call, all }
}

/**
 * Runs a method without HTTP and without waiting. A refusal therefore arrives as an exception
 * here, where pos() gives an object with a status.
 */
const workspace = (who: Who = {}) => {
  const account = accountOf('erpnext', who)
  const siteUrl = 'https://acme.enterprise.vyn.test'
  return (name: string, args: Record<string, unknown> = {}): Wire => {
    const method = business.erpnextMethods[`orvanta.desktop_api.${name}`]
    if (!method) throw new Error(`There is no method ${name}`)
    const device = { id: 'device', record: 'record' }
    return method.run({ method: method.http, args, files: [], account, siteUrl, device }) as Wire
  }
}

/**
 * The POS sends amounts as text and the workspace as numbers; Number() takes both. A missing field
 * makes the sum NaN, which fails the comparison.
 */
const sum = (records: Wire[], field: string): number => records.reduce((total, one) => total + Number(one[field]), 0)
const split = ({ total, paid, outstanding }: Wire) => ({
  total: Number(total),
  paid: Number(paid),
  outstanding: Number(outstanding),
})

describe('the ledger', () => {
  it('is the same for the same seed and different for another', () => {
    const again = createBusiness({ seed: 7, today, now })
    expect(again.book.sales).toEqual(business.book.sales)
    expect(createBusiness({ seed: 8, today, now }).book.sales).not.toEqual(business.book.sales)
  })

  it('has paid for documents exactly what the payments say, and never sold what was not there', () => {
    const { book } = business
    const paid = new Map<number, number>()
    // One map serves sales, purchases and expenses together, which works because an id belongs to
    // a single document among the three.
    for (const one of book.payments) paid.set(one.document.id, (paid.get(one.document.id) ?? 0) + one.amount)
    for (const one of [...book.sales, ...book.purchases, ...book.expenses]) {
      expect(one.paid).toBe(paid.get(one.id) ?? 0)
      expect(one.paid).toBeLessThanOrEqual(one.total)
    }
    const stock = new Map<string, number>()
    // The list is copied first, since reverse() works in place and would turn the book's own list
    // around. Reversed, the movements run from the oldest to the newest.
    for (const movement of [...book.movements].reverse())
      for (const line of movement.lines) {
        const spot = `${line.variantId}:${movement.locationId}`
        stock.set(spot, (stock.get(spot) ?? 0) + line.quantity)
        // The balance is what was left right after the movement, so this covers the whole history
        // and not just the stock at the end.
        expect(line.balance).toBeGreaterThanOrEqual(0)
      }
    for (const [spot, quantity] of stock) {
      const [variant = 0, place = 0] = spot.split(':').map(Number)
      // The book rounds to six decimals after each movement and this sum doesn't, hence the
      // tolerance.
      expect(book.quantityAt(variant, place)).toBeCloseTo(quantity, 6)
    }
  })
})

/**
 * With both end days counted these are 1, 7, 12, 365 and 731 days, so that short and long spans
 * are both tried.
 */
const periods = [
  ['today', today, today],
  ['last week', addDays(today, -6), today],
  ['this month', '2026-03-01', today],
  ['a year', '2025-03-13', today],
  ['two years', '2024-03-12', today],
] as const

describe.each([0, 1])('company %i', index => {
  it.each(periods)('shows the same figures everywhere for %s', async (_name, from, to) => {
    const company = business.companies[index]?.name ?? ''
    // Worked out from the book directly; the answers of both services are measured against it.
    const expected = dashboardFigures(business.book, { company, from, to })
    // Without this, two zeros could agree and the comparisons would prove nothing.
    for (const part of [expected.invoices, expected.purchases, expected.expenses]) expect(part.total).toBeGreaterThan(0)
    expect(expected.moneyIn).toBeGreaterThan(0)

    // This account sees both companies, so the company filter has to do the narrowing. The POS
    // account further down has a single company and is narrowed by that.
    const ask = workspace({ companies: [0, 1] })
    const filters = { preset: 'custom', from, to, company }
    const site = ask('dashboard', filters)
    expect(site.invoices).toMatchObject({ total: { value: expected.invoices.total }, paid: expected.invoices.paid })
    expect(site.purchases).toMatchObject({ total: { value: expected.purchases.total }, paid: expected.purchases.paid })
    expect(site.expenses.payments).toMatchObject({ total: expected.expenses.total, paid: expected.expenses.paid })
    expect(site.cashflow.moneyIn.value).toBe(expected.moneyIn)
    expect(site.cashflow.moneyOut.value).toBe(expected.moneyOut)
    expect(site.profit).toMatchObject({ grossProfit: expected.grossProfit, netProfit: expected.netProfit })
    // Totals have to match exactly, while points are added up here as floating numbers and so are
    // compared to three decimals.
    expect(sum(site.cashflow.points, 'moneyIn')).toBeCloseTo(expected.moneyIn, 3)
    expect(sum(site.profit.points, 'netProfit')).toBeCloseTo(expected.netProfit, 3)
    expect(sum(site.expenseDistribution.items, 'amount')).toBeCloseTo(expected.expenses.total, 3)
    // The balance that runs along the chart has to end at the balance shown beside it.
    expect(site.cashflow.points.at(-1).cashBalance).toBe(site.cashflow.currentBalance)
    const sold = ask('products_sold', { ...filters, page: '1', page_size: '100' })
    expect(sold.totals.revenue).toBe(expected.invoices.total)
    expect(ask('sales_person_performance', filters).totals.totalAmount).toBe(expected.invoices.total)
    expect(ask('purchase_invoice_summary', filters)).toMatchObject({ total: expected.purchases.total })

    const { call, all } = pos({ companies: [index] })
    const { cards, desktop_summary: summary } = await call(`/dashboard?from=${from}&to=${to}&desktop_summary_version=1`)
    expect(split(summary.payments.sales)).toMatchObject(split(expected.invoices))
    expect(split(summary.payments.purchases)).toMatchObject(split(expected.purchases))
    expect(split(summary.payments.expenses)).toMatchObject(split(expected.expenses))
    expect(Number(summary.cashflow.money_in)).toBe(expected.moneyIn)
    expect(Number(summary.cashflow.money_out)).toBe(expected.moneyOut)
    expect(Number(cards.find((one: Wire) => one.key === 'gross_profit').value)).toBe(expected.grossProfit)
    for (const card of cards) expect(Math.abs(sum(card.series, 'value') - Number(card.value))).toBeLessThan(1e-8)

    // The list also holds drafts, which the figures leave out, so they are filtered away before
    // counting.
    const listed = (await all(`/invoices?from=${from}&to=${to}`)).filter(one => one.status === 'final')
    expect(listed).toHaveLength(expected.invoices.count)
    expect(sum(listed, 'total')).toBeCloseTo(expected.invoices.total, 3)
  })
})

it('finds sales by what is typed of the customer', () => {
  const call = workspace({})
  const list = (customer: string) => call('list_records', { domain: 'sales', customer, page: 1, page_size: 100 })
  const [sale] = call('list_records', { domain: 'sales', page: 1, page_size: 1 }).records
  // The leading space and the capitals show that the search trims and ignores letter case.
  const names: string[] = list(` ${sale.title.slice(0, 5).toUpperCase()}`).records.map((one: Wire) => one.title)
  expect(names).toContain(sale.title)
  // Checks the other direction too: a filter that was ignored would still have found the sale, but
  // along with strangers.
  expect(names.every(name => name.toLowerCase().includes(sale.title.slice(0, 5).toLowerCase()))).toBe(true)
  expect(list('nobody of that name').total).toBe(0)
})

it.each<[string, Who, Record<string, string>]>([
  ['all companies', { companies: [0, 1] }, {}],
  ['one customer', {}, { customer: 'CUST-00001' }],
  ['one warehouse', {}, { warehouse: 'Marina Shop' }],
  ['sales only', { without: ['purchases', 'expenses', 'wallet', 'inventory'] }, {}],
])('answers a dashboard whose blocks add up for %s', (_name, who, filters) => {
  for (const [, from, to] of periods) {
    const { invoices, purchases, expenses, cashflow, profit, expenseDistribution } = workspace(who)('dashboard', {
      preset: 'custom',
      from,
      to,
      ...filters,
    })
    for (const block of [invoices, purchases, expenses]) {
      expect(block.paid + block.unpaid).toBeCloseTo(block.total.value, 6)
      // Not all blocks carry outstanding; where it exists it is the same as unpaid.
      if (block.outstanding !== undefined) expect(block.outstanding).toBe(block.unpaid)
    }
    // What is owed is overdue, due today or due later, and the three leave no remainder.
    expect(invoices.overdue + invoices.dueToday + invoices.notYetDue).toBeCloseTo(invoices.outstanding, 6)
    expect(sum(expenseDistribution.items, 'amount')).toBeCloseTo(expenseDistribution.total, 6)
    // Joins the labels of each chart into one text. A block without points gives an empty text and
    // is left out; the remaining ones must share a single time axis.
    const axes = [cashflow, profit, purchases].map(one => one.points.map((point: Wire) => point.label).join())
    expect(new Set(axes.filter(axis => axis !== '')).size).toBe(1)
  }
})

// The keys are looked up by functions because this table is built before beforeEach has made a
// business.
it.each([
  ['products', 'inventory', (id: number) => business.book.product(id)?.key],
  ['customers', 'contacts', (id: number) => business.book.contact(id)?.key],
])('tells how %s have done, the same at both services', async (path, domain, keyOf) => {
  const { call } = pos()
  // Sales stand newest first, so this is the company's latest final sale, which is why it can be
  // expected among the recent documents below.
  const sale = business.book.sales.find(one => !one.draft && one.companyId === 1)
  const line = sale?.lines[0]
  const id = domain === 'contacts' ? sale?.customerId : business.book.productOf(line?.variantId ?? 0)?.id
  const shown = await call(`/${path}/${id}/performance`)
  // Just contacts need a kind; for a product the destructuring leaves it undefined.
  const [kind] = domain === 'contacts' ? ['customer'] : []
  const site = workspace()('record_performance', { domain, name: keyOf(id ?? 0), contact_kind: kind })
  expect(site.metrics).toEqual(shown.metrics)
  expect(site.series).toEqual(shown.series)
  expect(shown.series[0].points.length).toBeLessThanOrEqual(24)
  const money = shown.metrics.find((one: Wire) => one.unit === 'money')
  expect(sum(shown.series[0].points, 'value')).toBeCloseTo(Number(money.value), 3)
  expect(shown.recent_documents.map((one: Wire) => one.reference)).toContain(sale?.key)
})

it('gives each record of a list exactly once through its cursors', async () => {
  const { all, call } = pos()
  const ids = (await all('/payments')).map(one => one.id)
  // More than a thousand payments make at least eleven pages of 100, enough for a faulty cursor to
  // repeat or skip something.
  expect(ids.length).toBeGreaterThan(1000)
  expect(new Set(ids).size).toBe(ids.length)
  // The cursor is the number of records already given: after a page of two it is 2.
  expect((await call('/payments?limit=2')).page).toEqual({ next_cursor: '2', has_more: true })
  expect(await call('/payments?cursor=x')).toMatchObject({ status: 422 })
})

describe('a sales draft', () => {
  // Makes a valid body from what the POS itself offers. It only reads, so calling it leaves the
  // book as it was. The client_id is fixed, which makes two posts of the body the same request.
  const draft = async () => {
    const { call } = pos()
    const [place] = (await call('/sales/options')).locations
    const item = (await call(`/sales/variations?location_id=${place.id}`)).items[0]
    const customer = (await call('/sales/customers')).items[0]
    return {
      client_id: 'b1b9d8a0-5a9f-4d5e-9a57-1a1f0a3a0c11',
      contact_id: Number(customer.id),
      location_id: Number(place.id),
      transaction_date: today,
      notes: null,
      lines: [{ variation_id: Number(item.variation_id), quantity: '2.5', unit_price: '19.95', memo: null }],
    }
  }

  it('written at the POS is read in the workspace, changed there, and the POS sees the change', async () => {
    const { call } = pos()
    const ask = workspace()
    const body = await draft()
    const { record } = await call('/sales', 'POST', body)
    // 2.5 times 19.95 is 49.875, which rounds to 49.88.
    expect(record).toMatchObject({ status: 'draft', total: '49.88', revision: 1 })
    expect(record.lines[0].unit_price_including_tax).toBe('19.95')
    // Posting the same client_id again gives back the first record and makes no second one.
    expect((await call('/sales', 'POST', body)).record.id).toBe(record.id)
    // A draft appears in the list of invoices, as the next check shows, but can't be opened there
    // as an invoice.
    expect(await call(`/invoices/${record.id}`)).toMatchObject({ status: 404 })
    expect((await call('/invoices?limit=5')).items.map((one: Wire) => one.id)).toContain(record.id)

    const form = ask('sales_invoice_draft', { name: record.reference })
    expect(form.items[0]).toMatchObject({ quantity: 2.5, rate: 19.95 })
    const payload = {
      company: form.company,
      customer: form.customer.name,
      postingDate: today,
      dueDate: addDays(today, 30),
      discountPercentage: 10,
      taxesAndCharges: 'VAT 5% added - TLT',
      updateStock: false,
      items: form.items.map(({ key, itemCode, uom }: Wire) => ({
        key,
        itemCode,
        uom,
        quantity: 3,
        rate: 100,
        discountPercentage: 0,
      })),
    }
    // modified is the fence: it must still be the stamp of the stored draft when the change
    // arrives.
    const change = { name: form.name, modified: form.modified, payload, submit: 0 }
    // An unknown field is refused by name. The good change below still passes with the same stamp,
    // so the refused one has touched nothing.
    const misspelt = { ...change, payload: { ...payload, items: [{ ...payload.items[0], note: 'Blue' }] } }
    expect(() => ask('update_sales_invoice', misspelt)).toThrow('note is not known')
    const saved = ask('update_sales_invoice', change)
    // 3 times 100 is 300, less 10 percent 270, plus 5 percent VAT 283.50.
    expect(saved.fields.find((one: Wire) => one.field === 'grand_total').value).toBe(283.5)
    // The first save gave the draft a new stamp, so the same change is now out of date.
    expect(() => ask('update_sales_invoice', change)).toThrow(/modified after/)

    const read = await call(`/sales/${record.id}`)
    expect(read).toMatchObject({ total: '283.50', revision: 2 })
    // The discount and the tax are spread over the pieces: 283.50 over 3 is 94.50.
    expect(read.lines[0].unit_price_including_tax).toBe('94.50')
    // The workspace's save raised the revision to 2, so a change based on 1 conflicts, while the
    // deletion based on 2 goes through.
    expect(await call(`/sales/${record.id}`, 'PUT', { ...body, base_revision: 1 })).toMatchObject({ status: 409 })
    expect(await call(`/sales/${record.id}`, 'DELETE', { base_revision: 2 })).toMatchObject({ deleted: true })
    expect(() => ask('sales_invoice_draft', { name: record.reference })).toThrow(/not found/)
  })

  // The first value names the test and is also the path under which the refusal must report the
  // fault. The cases replace one field of a valid body or add an unknown one, so nothing else can
  // be the cause.
  it.each([
    ['lines.0.quantity', { lines: [{ variation_id: 1, quantity: '0', unit_price: '1' }] }],
    ['lines.0.unit_price', { lines: [{ variation_id: 1, quantity: '1', unit_price: '1.23456' }] }],
    ['lines', { lines: [] }],
    ['contact_id', { contact_id: 999_999 }],
    ['location_id', { location_id: 21 }],
    ['transaction_date', { transaction_date: '2026-02-30' }],
    ['remarks', { remarks: 'Ring twice' }],
    ['lines.0.note', { lines: [{ variation_id: 1, quantity: '1', unit_price: '1', note: 'Blue' }] }],
  ])('is refused for its %s, and nothing is written', async (field, wrong) => {
    const before = business.book.sales.length
    const refusal = await pos().call('/sales', 'POST', { ...(await draft()), ...wrong })
    expect(refusal).toMatchObject({ status: 422, details: { [field]: [expect.any(String)] } })
    expect(business.book.sales).toHaveLength(before)
  })

  it('takes no part in the figures', async () => {
    const before = dashboardFigures(business.book, { from: today, to: today })
    // The draft is dated today and so lies inside the period asked for; it is left out for being a
    // draft and not for its date.
    await pos().call('/sales', 'POST', await draft())
    expect(dashboardFigures(business.book, { from: today, to: today })).toEqual(before)
  })
})

describe('what an account may see', () => {
  it('ends at its locations', async () => {
    // With one place the account keeps location 11 alone, and 12 lies outside its reach.
    const { all, call } = pos({ places: 1 })
    const rows = await all('/invoices')
    expect(new Set(rows.map(one => one.location_id))).toEqual(new Set(['11']))
    const elsewhere = business.book.sales.find(one => one.locationId === 12)
    // The answer is the same as for an invoice that doesn't exist. Naming the foreign location as
    // a filter is instead a fault of the request, 422.
    expect(await call(`/invoices/${elsewhere?.id}`)).toMatchObject({ status: 404 })
    expect(await call('/dashboard?from=2026-01-01&to=2026-02-01&location_id=12')).toMatchObject({ status: 422 })
    const ask = workspace({ places: 1 })
    expect(() => ask('record_detail', { domain: 'sales', name: elsewhere?.key })).toThrow(/not found/)
    expect(() =>
      ask('list_records', { domain: 'inventory', page: 1, page_size: 20, warehouse: 'Marina Shop' }),
    ).toThrow(SiteError)
  })

  it('ends at its permissions', async () => {
    // Seeing purchases in general and seeing one's own are separate permissions, so both are
    // withheld here.
    const { call } = pos({ without: ['purchase.view', 'view_own_purchase', 'customer.delete'] })
    expect(await call('/purchases')).toMatchObject({ status: 403 })
    const figures = '/dashboard?from=2026-01-01&to=2026-02-01'
    // The summary comes only when its version is asked for. With the version given it is there,
    // but without the part on purchases.
    expect(await call(figures)).not.toHaveProperty('desktop_summary')
    const { desktop_summary: summary } = await call(`${figures}&desktop_summary_version=1`)
    expect(summary.payments).not.toHaveProperty('purchases')
    expect(await call('/customers/1001', 'DELETE', {})).toMatchObject({ status: 403 })

    const ask = workspace({ without: ['purchases'] })
    const period = { preset: 'custom', from: '2026-01-01', to: '2026-02-01' }
    expect(() => ask('purchase_invoice_summary', period)).toThrow(/permission/)
    // The dashboard still answers and marks the block as unavailable, whereas the method that is
    // about purchases alone refuses.
    expect(ask('dashboard', period).availability.purchases).toBe('unavailable')

    // Without both contact permissions the detail of a single customer can still be read, but the
    // list of suppliers is refused.
    const byOldRole = workspace({ without: ['customers', 'suppliers'] })
    expect(byOldRole('record_detail', { domain: 'contacts', name: 'CUST-00001' }).doctype).toBe('Customer')
    expect(() => byOldRole('contact_list', { kind: 'supplier', page: 1, page_size: 1 })).toThrow(/permission/)
  })

  it('shrinks to its own invoices where only those are permitted', async () => {
    const { all } = pos({ without: ['invoice.view', 'sell.view', 'direct_sell.view'] })
    expect(await all('/invoices')).toHaveLength(0)
    const sale = business.book.sales.find(one => one.companyId === 1)
    // 11 is the id of the test account. Making it the creator of one sale is enough to bring
    // exactly that sale into its list.
    business.change('invoices', String(sale?.id), { createdBy: 11 })
    expect((await all('/invoices')).map(one => one.id)).toEqual([String(sale?.id)])
  })
})

describe('the PDF of a final invoice', () => {
  it('lies at a signed address of the POS site', async () => {
    const { call } = pos()
    // This app sets no account, so the address has to open the file by itself.
    const site = new Hono()
    site.onError((failure, context) => context.text('', (failure as PosError).status as ContentfulStatusCode))
    business.posOpenRoutes?.(site)
    const sale = business.book.sales.find(one => !one.draft && one.companyId === 1)
    const { download_url: address } = await call(`/invoices/${sale?.id}/pdf`)
    const file = await site.request(address)
    expect(file.headers.get('content-type')).toBe('application/pdf')
    expect(await file.text()).toMatch(/^%PDF-1\.4[\s\S]*%%EOF\n$/)
    const other = business.book.sales.find(one => !one.draft && one !== sale)
    // Another invoice's id is put into the address while the rest stays the same; the signature no
    // longer fits, hence 403.
    expect((await site.request(address.replace(String(sale?.id), String(other?.id)))).status).toBe(403)
    const draft = business.book.sales.find(one => one.draft && one.companyId === 1)
    // A draft has no PDF to offer.
    expect(await call(`/invoices/${draft?.id}/pdf`)).toMatchObject({ status: 404 })
  })

  it('comes from the workspace with a receipt that holds', () => {
    const ask = workspace()
    const document = {
      doctype: 'Sales Invoice',
      name: business.book.sales.find(one => !one.draft && one.companyId === 1)?.key,
    }
    const receipt = ask('render_document_pdf', { ...document, format_key: 'vyn_pdf', statement: true })
    // Length and hash are worked out again from the decoded bytes and not merely compared between
    // two answers.
    const bytes = Buffer.from(receipt.content_base64, 'base64')
    expect(bytes.length).toBe(receipt.byte_length)
    expect(createHash('sha256').update(bytes).digest('hex')).toBe(receipt.sha256)
    // Asking by receipt_id gives the same receipt again, content included.
    expect(ask('resolve_document_pdf', { ...document, receipt_id: receipt.receipt_id })).toEqual(receipt)
    expect(() => ask('render_document_pdf', { ...document, format_key: 'Compact', statement: true })).toThrow(SiteError)
  })
})

describe('other writes', () => {
  it('keeps a product from either service, with its fence', async () => {
    const { call } = pos()
    const ask = workspace()
    const { categories, units } = await call('/inventory/options')
    const { record } = await call('/products', 'POST', {
      client_id: 'b1b9d8a0-5a9f-4d5e-9a57-1a1f0a3a0c12',
      name: 'Travel kettle',
      sku: 'KET-1',
      type: 'single',
      unit_id: Number(units[0].id),
      category_id: Number(categories[0].id),
      location_ids: [11],
      for_selling: true,
      tracks_inventory: true,
      active: true,
      purchase_price_including_tax: '40',
      selling_price_including_tax: '79.5',
    })
    expect(ask('product_form', { name: 'KET-1' })).toMatchObject({ itemName: 'Travel kettle', sellingPrice: 79.5 })
    // Sends the price alone. The name stays as it was, and the product's version moves on.
    ask('save_product', { name: 'KET-1', payload: { sellingPrice: 85 } })
    const archive = { archived: true, base_version: record.version }
    // record still has the version from before the price changed, so the POS must refuse. After a
    // fresh read the same request passes.
    expect(await call(`/products/${record.id}/archive`, 'PUT', archive)).toMatchObject({ status: 409 })
    const read = (await call(`/products/${record.id}`)).record
    expect(read.variations[0].selling_price).toBe('85.00')
    const done = await call(`/products/${record.id}/archive`, 'PUT', { ...archive, base_version: read.version })
    expect(done.record.active).toBe(false)
    // Undone through the other service, which shows that both switch the same flag.
    expect(ask('set_product_archived', { name: 'KET-1', archived: false })).toEqual({ id: 'KET-1', archived: false })
    expect(ask('delete_product', { name: 'KET-1' })).toMatchObject({ deleted: true })
    expect(await call(`/products/${record.id}`)).toMatchObject({ status: 404 })
  })

  it('makes a variant of each combination, and counts opening stock', () => {
    const ask = workspace()
    const product = { itemName: 'Scarf', itemGroup: 'Textiles', stockUom: 'Piece' }
    const variantAttributes = [
      { attribute: 'Colour', values: ['Red', 'Blue'] },
      { attribute: 'Size', values: ['S', 'M', 'L'] },
    ]
    ask('save_product', { payload: { ...product, itemCode: 'SCARF', productType: 'variable', variantAttributes } })
    const { variants } = ask('product_form', { name: 'SCARF' })
    expect(variants.map((one: Wire) => one.itemCode)).toContain('SCARF-Blue-L')
    // Two colours times three sizes.
    expect(variants).toHaveLength(6)

    // Each is an item of its own: it is listed, found and given its price.
    const name = 'SCARF-Blue-L'
    const listed = () => ask('list_records', { domain: 'inventory', search: name, page: 1, page_size: 20 }).records
    expect(listed()).toMatchObject([{ id: name, title: 'Scarf · Blue / L', quantity: 0 }])
    // A variant without a price leaves the field out and doesn't show a zero.
    expect(listed()[0].metadata).not.toHaveProperty('sellingPrice')
    expect(ask('global_search', { query: name })).toContainEqual(
      expect.objectContaining({ id: name, domain: 'inventory' }),
    )
    ask('save_product', { name, payload: { sellingPrice: 12.5 } })
    expect(listed()).toMatchObject([{ metadata: { sellingPrice: 12.5 } }])
    ask('save_product', { name, payload: { disabled: true } })
    // Disabling one variant takes it out of the list while its product remains.
    expect(listed()).toEqual([])

    const openingStock = [{ warehouse: 'Marina Shop', quantity: 9, valuationRate: 4 }]
    const company = 'Tamarind Lane Trading'
    ask('save_product', { payload: { ...product, itemCode: 'SCARF-ONE', company, openingStock } })
    const stock = ask('product_form', { name: 'SCARF-ONE' }).stock
    expect(stock.find((one: Wire) => one.warehouse === 'Marina Shop').quantity).toBe(9)
    const history = ask('product_stock_history', { name: 'SCARF-ONE', page: 1, page_size: 20 })
    // Opening stock is booked as an ordinary movement, the first of this product, so its balance
    // equals its quantity.
    expect(history.records).toMatchObject([{ quantity: 9, balance: 9, warehouse: 'Marina Shop' }])
  })

  it('keeps contacts, expense claims and tasks', async () => {
    const { call } = pos()
    const ask = workspace()
    const payload = { kind: 'supplier', displayName: 'Blue Heron Mills', email: 'post@heron.test', city: 'Sharjah' }
    const { id } = ask('save_business_contact', { payload })
    const [supplier] = (await call('/suppliers?q=heron')).items
    expect(supplier).toMatchObject({ reference: id, email: 'post@heron.test', address: { city: 'Sharjah' } })
    const fence = { archived: true, base_revision: supplier.revision }
    expect((await call(`/suppliers/${supplier.id}/archive`, 'PUT', fence)).record.status).toBe('inactive')
    // Archiving raised the revision, so the same fence is out of date even though it asks for what
    // is already so.
    expect(await call(`/suppliers/${supplier.id}/archive`, 'PUT', fence)).toMatchObject({ status: 409 })
    const used = business.book.purchases.find(one => one.companyId === 1)
    // A supplier that a purchase refers to can't be deleted.
    expect(await call(`/suppliers/${used?.supplierId}`, 'DELETE', {})).toMatchObject({ status: 409 })

    const company = 'Tamarind Lane Trading'
    const { defaultEmployee: employee } = ask('expense_claim_options', { company })
    const expenses = [{ expenseDate: today, expenseType: 'Courier', amount: 12.25 }]
    const claim = { company, employee, postingDate: today, expenses }
    // submit 0 leaves the claim a draft; the POS still finds it by its number.
    const expense = ask('create_expense_claim', { payload: claim, submit: 0 })
    expect((await call(`/expenses?q=${expense.id}`)).items[0]).toMatchObject({ reference: expense.id, total: '12.25' })

    const project = business.book.projects[0]?.key
    const board = ask('project_workspace', { project, page: '1', page_size: '50' })
    // With 64 tasks, a first page of 50 leaves 14, hence hasMore.
    expect(board).toMatchObject({ taskTotal: 64, hasMore: true, taskPage: 1 })
    const task = board.tasks[0]
    const move = { project, name: task.id, status: 'Pending Review', modified: task.modified }
    expect(ask('set_project_task_status', move).status).toBe('Pending Review')
    // The first move gave the task a new stamp, so repeating it with the old one is refused.
    expect(() => ask('set_project_task_status', move)).toThrow(/modified after/)
  })

  it('keeps documents, and refuses to delete one that a record needs', async () => {
    const { app, call } = pos()
    const form = new FormData()
    form.set('file', new File(['hello'], 'note.txt', { type: 'text/plain' }))
    form.set('folder', 'Letters/2026')
    // Goes past call(), which turns its body into JSON, because a file has to be sent as form
    // data.
    const answer = await app.request('/documents', { method: 'POST', body: form })
    const { data } = (await answer.json()) as Wire
    expect(data).toMatchObject({ name: 'note.txt', folder: 'Letters/2026', size_bytes: 5 })
    // A download gives the bare bytes without an envelope, so it is read directly too.
    expect(await (await app.request(`/documents/${data.id}/download`)).text()).toBe('hello')
    expect((await call('/documents/folders')).folders).toContainEqual({ path: 'Letters/2026', count: 1 })
    expect((await call(`/documents/${data.id}`, 'PATCH', { folder: '' })).document.folder).toBe('')
    // A name that would lead out of its folder is refused.
    expect(await call(`/documents/${data.id}`, 'PATCH', { name: '../x' })).toMatchObject({ status: 422 })
    expect(await call(`/documents/${data.id}`, 'DELETE')).toMatchObject({ deleted: true })
    const linked = business.book.files.find(one => one.attachedTo !== '')
    // The file is attached to a record, and the refusal has a code of its own to tell it from an
    // outdated revision, which is also a 409.
    expect(await call(`/documents/${linked?.id}`, 'DELETE')).toMatchObject({ status: 409, code: 'DOCUMENT_LINKED' })
  })
})
