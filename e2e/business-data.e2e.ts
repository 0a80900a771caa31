// Business requests as the screens make them, through the bridge of the running application, compared with the books
// of the services. Both back ends show the same business.

import { createHash } from 'node:crypto'
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest'
import { dashboardFigures } from '../local-services/business/index.ts'
import { invoicePdf } from '../local-services/business/invoice-pdf.ts'
import { moneyNumber, priceNumber } from '../local-services/business/money.ts'
import type { Document, Sale, Stamped } from '../local-services/business/records.ts'
import type { DashboardFilters, DashboardSnapshot } from '../shared/dashboard.ts'
import { desktopApiPath, rendererPostApiEndpoints } from '../shared/endpoint-policy.ts'
import type { LoginRequest } from '../shared/session.ts'
import { type Application, launch, serve, until } from './harness.ts'

/**
 * The last day is also today for the services, so the period ends with the present.
 */
const period = { preset: 'custom', from: '2026-03-20', to: '2026-03-31' } as const
const MARINA = 12
/** Each back end has its own words for a record that is no longer as it was read. */
const CHANGED = /changed|modified/

/**
 * Whatever differs between the back ends is kept here or decided by the provider, so that the same
 * tests can run against both.
 */
interface Side {
  name: string
  provider: 'vyn' | 'erpnext'
  /** How this back end names a record and a location. */
  nameOf(record: Stamped): string
  /**
   * Location 12 is "12" for the POS, while a workspace goes by the name the books have for it.
   */
  warehouse(id: number): string
}
const sides: Side[] = [
  { name: 'the POS', provider: 'vyn', nameOf: ({ id }) => String(id), warehouse: String },
  {
    name: 'a workspace',
    provider: 'erpnext',
    nameOf: ({ key }) => key,
    // The services are created further down. This is no trouble, as the function first runs inside
    // a test.
    warehouse: id => services.book.locationName(id),
  },
]

const services = await serve({ today: period.to })
let application: Application
const folder = mkdtempSync(join(tmpdir(), 'orvanta-business-'))

// One application serves all tests, and both sides in turn. What one test leaves in the books or
// the switches is there for the next.
beforeAll(async () => {
  application = await launch({ services })
})
afterAll(() => rmSync(folder, { recursive: true }))

/**
 * Signing in goes through the bridge, without the form. Any answer short of a full session ends
 * the test here, before a later request fails for a less clear reason.
 */
const signIn = async ({ provider }: Side, who = 'mara') => {
  const { password, workspaces } = services
  const request: LoginRequest = { provider, username: `${who}@acme.test`, password }
  if (provider === 'erpnext') request.siteUrl = workspaces[0]
  const answer = await application.onScreen((orvanta, input) => orvanta.session.login(input), request)
  if (answer.kind !== 'authenticated') throw new Error('There is a second factor')
  return answer.session
}

// biome-ignore lint/suspicious/noExplicitAny: answers are compared field by field
const ask = (endpoint: string, values: Record<string, unknown> = {}): Promise<any> => {
  const path = desktopApiPath(endpoint)
  // The application's own list decides the method: endpoints named there are posted with a body,
  // the others are read with parameters.
  return application.onScreen(
    (orvanta, request) => orvanta.api(request),
    rendererPostApiEndpoints.some(name => name === endpoint)
      ? ({ method: 'POST', path, body: values } as const)
      : ({ method: 'GET', path, params: values } as const),
  )
}
/**
 * The values of the caller come last and may replace the page or its size. With 100 rows to a
 * page, a total can be larger than what is returned.
 */
const list = (domain: string, more: object = {}) => ask('list_records', { domain, page: 1, page_size: 100, ...more })

const company = () => {
  const [first] = services.book.companies
  if (!first) throw new Error('There is no company')
  return first
}
/**
 * A record without a company has null here and never counts as the first company's.
 */
const ofFirst = (one: { companyId: number | null }) => one.companyId === company().id
/**
 * The books keep whole minor units and the screens show numbers, as with 4319 and 43.19 further
 * down.
 */
const money = (minor: number) => moneyNumber(minor, company().currency)
/**
 * Drafts are passed over, since the tests that open and print an invoice need a final one.
 */
const finalInvoice = (): Sale => {
  const sale = services.book.sales.find(one => ofFirst(one) && !one.draft)
  if (!sale) throw new Error('Nothing was sold')
  return sale
}

describe.each(sides)('at $name', side => {
  const { nameOf, provider } = side
  const isPos = provider === 'vyn'
  beforeEach(async () => {
    // A test that failed halfway may have left a fault behind, which could then hinder this
    // sign-in.
    services.switches.clearFaults()
    await signIn(side)
  })

  it('lists, opens and finds what is in the books', async () => {
    const { book } = services
    const dated = { ...period, company: company().name }
    // Dates written year first can be compared as text. Both ends belong to the period, so a sale
    // of 2026-03-31 is counted.
    const during = <T extends Document>(all: T[]) =>
      all.filter(one => ofFirst(one) && one.date >= period.from && one.date <= period.to)
    // Rows become a map from name to amount, which leaves their order out of the comparison.
    const amounts = (rows: { id: string; amount: number }[]) =>
      Object.fromEntries(rows.map(one => [one.id, one.amount]))
    const books: [string, Document[]][] = [
      ['sales', during(book.sales)],
      ['purchases', during(book.purchases)],
      ['expenses', during(book.expenses)],
    ]
    for (const [domain, expected] of books) {
      const { records, total } = await list(domain, dated)
      expect(total).toBe(expected.length)
      // Two empty lists would agree as well, so the books must have something in the period.
      expect(expected.length).toBeGreaterThan(0)
      const all = Object.fromEntries(expected.map(one => [nameOf(one), money(one.total)]))
      // Up to 100 records the page holds everything and both maps must be equal. With 250, say,
      // only the 100 rows received are looked up among those of the books.
      if (total <= 100) expect(amounts(records)).toEqual(all)
      else expect(all).toMatchObject(amounts(records))
    }

    const product = book.products.find(ofFirst)
    const customer = book.contacts.find(one => one.kind === 'customer' && ofFirst(one))
    if (!product || !customer) throw new Error('The books are empty')
    const sale = finalInvoice()
    const detail = await ask('record_detail', { domain: 'sales', name: nameOf(sale) })
    expect(detail.fields).toContainEqual(
      expect.objectContaining({ field: 'grand_total', value: money(sale.total), currency: company().currency }),
    )
    expect(detail.lineItems).toHaveLength(sale.lines.length)
    expect(await ask('record_performance', { domain: 'inventory', name: nameOf(product) })).toMatchObject({
      entity: { type: 'item', id: nameOf(product) },
    })
    const found = await ask('global_search', { query: customer.displayName })
    expect(found).toContainEqual(expect.objectContaining({ id: nameOf(customer), title: customer.displayName }))
    const shifts = await application.onScreen(orvanta => orvanta.vyn.shifts())
    const active = company().shifts.filter(one => one.isActive)
    // Shifts belong to the POS. A workspace has to answer with an empty list and not with an
    // error.
    expect(shifts.map(one => one.name)).toEqual(isPos ? active.map(one => one.name) : [])
  })

  it('writes, reads, changes and deletes a draft, but never over somebody else’s change', async () => {
    const { book } = services
    const warehouse = side.warehouse(MARINA)
    const options = await ask('sales_invoice_options', { company: company().name, warehouse })
    const [item, other] = options.items
    const line = { itemCode: item.itemCode, quantity: 2.5, uom: item.stockUom, rate: 12.34, discountPercentage: 0 }
    const payload = {
      company: company().name,
      warehouse,
      customer: options.customers[0].name,
      postingDate: period.to,
      dueDate: period.to,
      discountPercentage: 0,
      remarks: 'Ring twice',
      updateStock: false,
      items: [line],
    }
    // With submit at 0 the invoice remains a draft, which the tests below can change and delete.
    const { id: name } = await ask('create_sales_invoice', { payload, submit: 0 })
    // The record is looked up on every call, so each check sees the books as they are at that
    // moment, and undefined once it is deleted.
    const stored = () => book.sales.find(one => nameOf(one) === name)
    // 2.5 times 12.34 is 30.85, which the books hold as 3085.
    expect(stored()).toMatchObject({ draft: true, locationId: MARINA, remarks: 'Ring twice', total: 3085 })
    // The value of modified tells which state of the draft was read. Changes and deletion have to
    // send it back.
    const { modified, items } = await ask('sales_invoice_draft', { name })
    expect(items).toMatchObject([line])

    const second = { ...line, itemCode: other.itemCode, uom: other.stockUom, quantity: 1 }
    // The first line carries the key it got when it was stored and so remains the same line; the
    // second has none and is added.
    const changed = { ...payload, items: [{ ...line, key: items[0].key }, second] }
    await ask('update_sales_invoice', { name, modified, payload: changed, submit: 0 })
    // One more piece at 12.34 is added to the 30.85, which makes 43.19.
    expect(stored()?.total).toBe(4319)
    // The search uses the key of the books on both sides, although the POS names the record by its
    // id.
    expect((await list('sales', { ...period, search: stored()?.key })).records).toMatchObject([
      { id: name, amount: 43.19 },
    ])

    const seen = (await ask('sales_invoice_draft', { name })).modified
    // This change is made in the service itself, behind the back of the application, so the state
    // read just before is out of date.
    services.switches.change('sales', name, { remarks: 'Ring once' })
    await expect(ask('update_sales_invoice', { name, modified: seen, payload, submit: 0 })).rejects.toThrow(CHANGED)
    await expect(ask('delete_sales_invoice', { name, modified: seen })).rejects.toThrow(CHANGED)
    // The refused update had a single line and would have brought the total back to 3085. That it
    // is still 4319 shows that nothing of it was written.
    expect(stored()).toMatchObject({ remarks: 'Ring once', total: 4319 })
    // Reading once more gives the current state, and with that the deletion is accepted.
    const now = await ask('sales_invoice_draft', { name })
    await ask('delete_sales_invoice', { name, modified: now.modified })
    expect(stored()).toBeUndefined()
  })

  it('keeps contacts and products, with the image that was picked', async () => {
    const { book } = services
    const payload = { kind: 'supplier', displayName: `Harbour ${provider}`, partyType: 'Company', city: 'Hull' }
    const { id: name } = await ask('save_business_contact', { payload })
    const contact = () => book.contacts.find(one => nameOf(one) === name)
    expect(contact()).toMatchObject({ displayName: payload.displayName, address: { city: 'Hull' } })
    const listed = await ask('contact_list', { kind: 'supplier', search: payload.displayName, page: 1, page_size: 5 })
    expect(listed).toMatchObject({ total: 1, records: [{ id: name, name: payload.displayName }] })
    await ask('set_contact_archived', { kind: 'supplier', name, archived: true })
    expect(contact()?.archived).toBe(true)
    await ask('delete_business_contact', { kind: 'supplier', name })
    expect(contact()).toBeUndefined()

    const path = join(folder, 'lamp.png')
    writeFileSync(path, readFileSync('build/icon.png'))
    // The path stands for what the user picks in the file dialog.
    application.system.script.openFiles = [path]
    const image = await application.onScreen(orvanta => orvanta.app.selectProductMedia())
    // The page gets the name, the type and the content of the file, but not the path it was read
    // from.
    expect(image).toEqual({ name: 'lamp.png', mimeType: 'image/png', dataBase64: readFileSync(path, 'base64') })
    const { itemGroups, uoms } = await ask('product_options')
    // The product is not deleted afterwards and both sides write to the same books, so the code
    // has to differ: LAMP-vyn and LAMP-erpnext.
    const product = { itemCode: `LAMP-${provider}`, itemName: 'Lamp', itemGroup: itemGroups[1], stockUom: uoms[0] }
    // An image is sent to the workspace only; the POS gets the product without one.
    const saved = await ask('save_product', {
      payload: { ...product, sellingPrice: 49.995, ...(isPos ? {} : { imageUpload: image }) },
    })
    const made = () => book.products.find(one => nameOf(one) === saved.id)
    // Prices are finer than amounts of money: 49.995 is kept as 499950, in steps of a
    // ten-thousandth, so its third decimal survives.
    expect(priceNumber(made()?.variants[0]?.price ?? 0)).toBe(49.995)
    if (!isPos) expect(made()?.image?.base64).toBe(image?.dataBase64)
    // A name makes this a change of the existing product. Only the description is sent, and the
    // fields left out must keep their values.
    await ask('save_product', { name: saved.id, payload: { description: 'Warm light' } })
    expect(made()).toMatchObject({ name: 'Lamp', description: 'Warm light', variants: [{ price: 499_950 }] })
  })

  it('shows the dashboard of the books, and the stored one without the network', async () => {
    const filters: DashboardFilters = { ...period, company: company().name }
    const shown: DashboardSnapshot = await ask('dashboard', filters)
    // The expected figures are worked out straight from the books, without a request.
    const figures = dashboardFigures(services.book, filters as { from: string; to: string })
    // Sums of fractions may differ in their last digits, so close is good enough.
    expect(shown.invoices.total.value).toBeCloseTo(figures.invoices.total)
    expect(shown.cashflow.moneyIn.value).toBeCloseTo(figures.moneyIn)
    expect(shown.profit.netProfit).toBeCloseTo(figures.netProfit)

    await application.onScreen((orvanta, snapshot) => orvanta.dashboardCache.write(snapshot), shown)
    const file = readFileSync(join(application.userData, 'orvanta-dashboard-cache.json'), 'utf8')
    // The filters of the snapshot name the company, yet the name must not be legible in the file
    // on disk.
    expect(file).not.toContain(company().name)
    // Every request is now lost before it reaches a service, so whatever is still shown comes from
    // the computer itself.
    services.switches.fault({ path: '*', drop: 'before', times: 0 })
    await expect(ask('dashboard', filters)).rejects.toThrow(
      isPos ? 'Vyn returned an invalid response.' : 'Orvanta could not load this data',
    )
    // The stored dashboard is asked for with the filters it was made with.
    const read = () => application.onScreen((orvanta, wanted) => orvanta.dashboardCache.read(wanted), filters)
    expect((await read())?.snapshot).toEqual(shown)

    // Whoever may not see it any more doesn't find it here either.
    services.switches.clearFaults()
    // The POS spreads this right over two permissions, and both have to go; a workspace has one.
    const permit = (granted: boolean) => {
      for (const permission of isPos ? (['analytics.view', 'dashboard.data'] as const) : (['dashboard'] as const))
        services.switches.setPermission('mara', permission, granted)
    }
    permit(false)
    await expect(ask('dashboard', filters)).rejects.toThrow(/not allowed|permission/)
    permit(true)
    // The refusal has removed the stored copy for good: giving the permission back doesn't bring
    // it back.
    expect(await read()).toBeNull()
  })

  it('refuses before anything is sent', async () => {
    const unsupported = 'This API request is not supported'
    const outOfScope = 'This Orvanta data scope is not available'
    const paged = { ...period, page: 1, page_size: 5 }
    // The first three are refused for their form: an unknown endpoint, a parameter that isn't
    // known, an empty name. The others are well formed but reach for a company, a location or a
    // domain outside what this user has.
    const refusals: [string, Record<string, unknown>, string][] = [
      ['get_list', { doctype: 'User' }, unsupported],
      ['list_records', { ...paged, domain: 'sales', owner: 'me' }, unsupported],
      ['delete_product', { name: '' }, unsupported],
      ['list_records', { ...paged, domain: 'sales', company: 'Elsewhere' }, outOfScope],
      ['list_records', { ...paged, domain: 'sales', warehouse: side.warehouse(MARINA) }, outOfScope],
      ['list_records', { ...paged, domain: 'wallet' }, outOfScope],
    ]
    // This user has fewer rights than the one signed in before each test: the location refused
    // here is the one that the drafts above are written for.
    await signIn(side, 'tomas')
    // The earlier sign-in may still be revoked meanwhile. The live connection comes when it can, and has the dashboard
    // read anew; approvals and the assistant ask for what is new.
    const others = /logout|revoke_device|realtime|capabilities|dashboard|approval_|vyn[-_]ai|enterprise\/exchange/
    // Requests that the application makes on its own account are left out, or they could change
    // the count while the refusals are tested.
    const asked = () => services.switches.requests().filter(({ path }) => !others.test(path)).length
    let before = asked()
    // The screens are done when a whole second has passed without another request that counts. If
    // the number goes from 7 to 9, one more second is waited. The last number is then what the end
    // is measured against.
    await until('the screens to have read what they show', async () => {
      const earlier = before
      await pause(1000)
      before = asked()
      return before === earlier
    })
    for (const [endpoint, values, sentence] of refusals)
      await expect(ask(endpoint, values), JSON.stringify(values)).rejects.toThrow(sentence)
    // An unchanged count shows that the refusals came from the application and not from a service.
    expect(asked()).toBe(before)
  })

  it('previews, saves and prints an invoice, unless the view changes', async () => {
    const sale = finalInvoice()
    // The invoice is drawn here from the same books and by the same function as in the services,
    // so it can be compared byte for byte.
    const content = Buffer.from(invoicePdf(services.book, sale))
    const target = { doctype: 'Sales Invoice', name: nameOf(sale) } as const
    const { page, system } = application
    // The preview opens in a window of its own, which is recognised by the address it shows.
    const windows = () =>
      page
        .browser()
        .targets()
        .filter(one => one.url().startsWith('https://document.orvanta/'))

    const preview = await application.onScreen((orvanta, input) => orvanta.documents.previewPdf(input), target)
    expect(preview).toMatchObject({ sha256: createHash('sha256').update(content).digest('hex') })
    // The type of null is 'object' too, so this asks of the POS no more than that there is no text
    // here. A workspace has to give a receipt.
    expect(typeof preview.receiptId).toBe(isPos ? 'object' : 'string')
    await until('the window of the PDF', () => windows().length === 1)

    const { previewId } = preview
    const path = join(folder, `${provider}.pdf`)
    system.script.saveFile = path
    // The preview is named along with the document, and what is saved and printed has to be the
    // very bytes that were previewed.
    const chosen = { ...target, previewId }
    expect(await application.onScreen((orvanta, input) => orvanta.documents.savePdf(input), chosen)).toBe(true)
    expect(readFileSync(path).equals(content)).toBe(true)
    expect(await application.onScreen((orvanta, input) => orvanta.documents.print(input), chosen)).toBe(true)
    expect(Buffer.from(system.calls.print.at(-1)?.pdf ?? []).equals(content)).toBe(true)

    // The number is taken before the attempts that must fail, and none of them may raise it.
    const printed = system.calls.print.length
    // These attempts name no preview and ask for the document anew, so they run into the faults
    // set below.
    const anew = { ...target, refresh: true }
    // What can't be proven to be the invoice goes nowhere.
    const body = isPos ? 'no PDF' : { message: { content_base64: content.toString('base64') } }
    // The POS answers with something that is no PDF at all. The workspace sends the right bytes
    // but nothing else with them, and that is refused as well.
    services.switches.fault({ path: isPos ? '/mobile/invoices/*/pdf' : '*.render_document_pdf', body })
    const unproven = application.onScreen((orvanta, input) => orvanta.documents.print(input), anew)
    await expect(unproven).rejects.toThrow(/valid PDF/)

    // Two seconds leave enough time for the view to change before the document arrives.
    services.switches.fault({ path: isPos ? '/invoices/*/pdf' : '*.render_document_pdf', delay: 2_000 })
    const left = application.onScreen((orvanta, input) => {
      const printing = orvanta.documents.print(input)
      // The address changes in the same step that began the printing, so the change surely comes
      // before the delayed answer.
      location.hash = `#/left/${input.name}`
      return printing
    }, anew)
    await expect(left).rejects.toThrow('Document output was canceled because this view changed.')
    expect(system.calls.print).toHaveLength(printed)
  })

  it('writes only after a renewal that runs', async () => {
    const { switches } = services
    const renewal = isPos ? '/auth/refresh' : '*.refresh_device_session'
    // The lifetimes are set before signing in, so that this session is short and soon in need of
    // renewal.
    switches.setLifetimes({ posAccess: 10, workspaceDevice: 10 })
    switches.fault({ path: renewal, delay: 1_000 })
    await signIn(side)
    // Longer lifetimes are back before the slowed renewal is answered, so that the rest of the
    // test is not disturbed by further ones.
    switches.setLifetimes({ posAccess: 60 * 60, workspaceDevice: 30 * 24 * 60 * 60 })
    // The star is taken off because requests are recorded with their real path; what is left must
    // be its end. The latest renewal is the one that counts.
    const renewing = () => switches.requests().findLast(({ path }) => path.endsWith(renewal.replace('*', '')))
    // A request without a status has arrived but has no answer yet. This is the moment at which
    // the write has to be made.
    await until('the renewal', () => renewing()?.status === null)
    // The record isn't there; had the old token been sent, the session would be over.
    await expect(ask('delete_business_contact', { kind: 'supplier', name: '1' })).rejects.not.toThrow('expired')
    // The write has come back, and the renewal is finished by then: it was waited for and not
    // overtaken.
    expect(renewing()?.status).toBe(200)
    expect((await list('settings')).records).not.toEqual([])
    expect((await list('inventory')).total).toBeGreaterThan(0)
  })
})

it('saves an export where the user says', async () => {
  const path = join(folder, 'products.csv')
  // The script answers the save dialog with this path, whatever name the application suggests.
  application.system.script.saveFile = path
  const save = () =>
    application.onScreen(({ app }) => app.saveFile({ filename: 'my products.csv', content: 'Lamp;49.995\n' }))
  expect(await save()).toBe(true)
  expect(readFileSync(path, 'utf8')).toBe('Lamp;49.995\n')
  // The space in the wanted name becomes a hyphen before the dialog suggests it.
  expect(application.system.calls.saveFile.at(-1)?.options.suggested).toBe('my-products.csv')
  // Here null means that the user closes the dialog without choosing. That gives false and is not
  // an error.
  application.system.script.saveFile = null
  expect(await save()).toBe(false)
})
