// Whatever the screens may ask for, both back ends of this machine answer it in the form that the screens read.

import { expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { fields, isRecord } from '../../shared/checks.ts'
import { dashboardSnapshot } from '../../shared/dashboard.ts'
import { type GetEndpoint, type PostEndpoint, rendererApiRequestPolicy } from '../../shared/endpoint-policy.ts'
import { normalizeRecordPerformance, type PerformanceEntity } from '../../shared/record-performance.ts'
import type { RecordSummary } from '../../shared/records.ts'
import { businessRequests } from '../../shared/requests/index.ts'
import { fits } from '../../shared/requests/shapes.ts'
import { createHttp, systemClock } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { ApiClient } from './api-client.ts'
import { localSiteSession } from './local-site.ts'
import { assertRendererApiRequest } from './policy/request.ts'
import { localPos } from './vyn/local-pos.ts'

const vynApi = 'https://pos.vyn.test/mobile-app/v1'
const period = { preset: 'custom', from: '2026-03-01', to: '2026-03-31' }
const paged = { page: 1, page_size: 50 }

/** Its lists have rows: an empty one would prove nothing about them. */
const hasRows = (answer: unknown): boolean => {
  // The answer may be a list itself or hold one under these names. Whatever is no list passes, so
  // an answer without any of them is not judged here.
  const { records, rows, tasks } = fields(answer)
  return [answer, records, rows, tasks].every(list => !Array.isArray(list) || list.length > 0)
}

/** What is judged by rules of its own. */
const judges: Partial<Record<GetEndpoint | PostEndpoint, (answer: unknown) => unknown>> = {
  // `parse` throws on a wrong form, and that fails the test.
  dashboard: answer => dashboardSnapshot.parse(answer),
  record_performance: answer => {
    // The entity is taken from the answer itself, since the request names it in other terms.
    const { type, id } = fields(fields(answer).entity)
    return normalizeRecordPerformance(answer, { type, id } as PerformanceEntity)
  },
}

/** The answer without each of its members in turn, missing and empty. Of a list, the first rows stand for all. */
function* lacking(value: unknown, place = ''): Generator<[place: string, answer: unknown]> {
  if (Array.isArray(value)) {
    // Three rows are enough to find members that only some rows have. The place carries no row
    // number, so the same loss in several rows counts as one.
    for (const [at, row] of value.slice(0, 3).entries()) {
      // `with` copies the list, so the answer that is being taken apart stays whole for the next
      // variant.
      for (const [where, one] of lacking(row, place)) yield [where, value.with(at, one)]
    }
  }
  if (!isRecord(value)) return
  // Yields each member twice, first gone and then null, before it goes deeper. For an answer whose
  // `items` have a `rate`, the places are `items` and, one level down, `items rate`.
  for (const [key, member] of Object.entries(value)) {
    const where = `${place} ${key}`.trim()
    const { [key]: _, ...rest } = value
    yield [where, rest]
    yield [where, { ...value, [key]: null }]
    // Puts the damaged inner value back into a copy of its parent, so that each variant is a
    // complete answer with a single loss.
    for (const [deeper, one] of lacking(member, where)) yield [deeper, { ...value, [key]: one }]
  }
}

// --- Asking ---

const { password, workspaces } = await startRoutedServices({ today: period.to })
/**
 * Both places come from one start of the services, whose today is the last day of `period`.
 */
const sessions: Record<string, DesktopSession> = {
  'the POS': (await localPos(vynApi, 'mara', password)).session,
  'a workspace': await localSiteSession(workspaces[0] ?? '', 'mara@acme.test', password),
}

/** What the POS service has nothing for. */
const notAtThePos = [
  'business_contact_options',
  'capabilities',
  'create_expense_claim',
  'create_product_brand',
  'create_product_category',
  'dashboard_activity',
  'delete_expense_claim',
  'delete_product',
  'expense_claim_form',
  'expense_claim_options',
  'products_sold',
  'project_workspace',
  'sales_person_performance',
  'set_project_task_status',
  'shift_options',
  'update_expense_claim',
]

/** What no answer of a workspace can do without: what it is about, and what is sent back some day. */
const neededOfSites = [
  'business_contact_form: name',
  'contact_list: records',
  ...['cashflow', 'expenses', 'invoices', 'profit', 'stock'].map(block => `dashboard: ${block}`),
  'dashboard_activity: records',
  'expense_claim_form: expenses',
  'expense_claim_form: expenses amount',
  'list_records: records',
  'product_form: itemCode',
  'product_stock_history: records',
  'products_sold: rows',
  'record_detail: id',
  'sales_invoice_draft: customer',
  'sales_invoice_draft: items',
  ...['discountPercentage', 'itemCode', 'key', 'quantity', 'rate'].map(name => `sales_invoice_draft: items ${name}`),
  'sales_invoice_draft: name',
  'sales_person_performance: rows',
]

// The last two columns are compared with sorted lists, so `notAtThePos` and `neededOfSites` have
// to stay in alphabetical order. A refusal or a need that disappears fails the test just as a new
// one does.
it.each<[string, string[], string[]]>([
  ['the POS', notAtThePos, []],
  ['a workspace', [], neededOfSites],
])('%s answers every endpoint', async (place, refused, needed) => {
  const session = sessions[place]
  const client = new ApiClient({ http: createHttp(), clock: systemClock, log: () => {}, vynApiUrl: () => vynApi })
  client.configure(session ?? null)
  // Three sets grow while `ask` runs and are judged at the end: what was asked, what was refused,
  // and which members the reading couldn't do without.
  const asked = new Set<string>()
  const refusals = new Set<string>()
  const missed = new Set<string>()
  // biome-ignore lint/suspicious/noExplicitAny: the answers have been checked
  const ask = async (endpoint: GetEndpoint | PostEndpoint, values: Record<string, unknown> = {}): Promise<any> => {
    const entry = rendererApiRequestPolicy.find(one => one.endpoint === endpoint)
    const { method, path } = entry ?? { method: 'GET', path: '' }
    const request = method === 'GET' ? { method, path, params: values } : { method, path, body: values }
    // Holds each request to the rules for what a screen may send, before it goes out.
    assertRendererApiRequest(request)
    // Noted before the answer comes, so that a refused endpoint counts as asked too.
    asked.add(endpoint)
    try {
      const answer = await client.request(request)
      // Nothing has to be guessed, added or turned into something else.
      expect(answer, endpoint).toEqual(businessRequests[endpoint].gives.read(answer))
      expect(hasRows(answer), endpoint).toBe(true)
      // Reads a damaged answer as the reply to the same values, with a new `leftOut` for each
      // reading.
      const read = (given: unknown) => businessRequests[endpoint].gives.read(given, { asked: values, leftOut: [] })
      // Only what a workspace answers to a GET is taken apart; for the POS the third column is
      // therefore empty.
      const lacks = place === 'a workspace' && method === 'GET' ? lacking(answer) : []
      // A variant that no longer fits puts its place on the list, such as `list_records: records`.
      for (const [where, one] of lacks) if (!fits({ read }, one)) missed.add(`${endpoint}: ${where}`)
      judges[endpoint]?.(answer)
      return answer
    } catch (failure) {
      // Failed expectations are thrown within this `try` as well. Only the refusal with this name
      // may be swallowed; everything else has to reach the test.
      if (!(failure instanceof Error) || failure.name !== 'VynCapabilityError') throw failure
      refusals.add(endpoint)
      // The steps that build on an endpoint the POS refuses must therefore cope with null.
      return null
    }
  }

  const company = session?.companies[0]?.name
  const inCompany = { ...period, company }
  await ask('capabilities')
  await ask('dashboard', inCompany)
  await ask('dashboard_activity', { ...inCompany, ...paged })
  await ask('global_search', { query: 'an' })
  await ask('purchase_invoice_summary', inCompany)
  await ask('products_sold', { ...inCompany, ...paged })
  await ask('sales_person_performance', inCompany)
  await ask('shift_options', { company })

  // Keeps one record id of each domain for the requests below that need an existing record.
  const first: Record<string, string> = {}
  for (const domain of ['sales', 'purchases', 'expenses', 'wallet', 'inventory', 'projects', 'settings']) {
    // Only these four domains are asked with a period; the others get no dates at all.
    const dates = ['sales', 'purchases', 'expenses', 'wallet'].includes(domain) ? period : {}
    const { records } = await ask('list_records', { domain, ...paged, ...dates })
    // Opens every record of the page, not just the first, because their details may differ in
    // form.
    for (const { id } of records) await ask('record_detail', { domain, name: id })
    // Of the products one that has moved.
    const [one] = records.filter((record: RecordSummary) => domain !== 'inventory' || (record.quantity ?? 0) > 0)
    // Throws when no record qualifies, so the inventory needs at least one product with a quantity
    // above 0.
    first[domain] = one.id
  }
  await ask('record_performance', { domain: 'inventory', name: first.inventory })
  await ask('product_stock_history', { name: first.inventory, ...paged })

  for (const kind of ['customer', 'supplier']) {
    const { records } = await ask('contact_list', { kind, ...paged })
    for (const { id } of records) await ask('record_detail', { domain: 'contacts', contact_kind: kind, name: id })
    await ask('record_performance', { domain: 'contacts', contact_kind: kind, name: records[0].id })
  }
  await ask('business_contact_options')
  // The new supplier is read, archived and deleted under the id that this answer gives, so these
  // four requests have to keep their order.
  const { id: supplier } = await ask('save_business_contact', { payload: { kind: 'supplier', displayName: 'Quay' } })
  await ask('business_contact_form', { kind: 'supplier', name: supplier })
  await ask('set_contact_archived', { kind: 'supplier', name: supplier, archived: true })
  await ask('delete_business_contact', { kind: 'supplier', name: supplier })

  const { itemGroups, uoms } = await ask('product_options')
  await ask('create_product_brand', { name: 'Quay' })
  await ask('create_product_category', { name: 'Quay' })
  // The place is part of the item code, since both runs use the same services and would otherwise
  // ask for the same code twice.
  const { id: product } = await ask('save_product', {
    payload: { itemCode: `Lamp of ${place}`, itemName: 'Lamp', itemGroup: itemGroups[0], stockUom: uoms[0] },
  })
  await ask('product_form', { name: product })
  await ask('set_product_archived', { name: product, archived: true })
  await ask('delete_product', { name: product })

  const { customers, items, warehouses } = await ask('sales_invoice_options', { company })
  // Takes the first item; an empty list would end the test here.
  const [{ itemCode, stockUom: uom }] = items
  const payload = {
    company,
    customer: customers[0].name,
    warehouse: warehouses[0].name,
    postingDate: period.to,
    dueDate: period.to,
    discountPercentage: 0,
    updateStock: false,
    items: [{ itemCode, uom, quantity: 1, rate: 5, discountPercentage: 0 }],
  }
  const { id: name } = await ask('create_sales_invoice', { payload, submit: 0 })
  const { modified } = await ask('sales_invoice_draft', { name })
  // Sends back the `modified` of the draft just read, which ties the change to that state of the
  // invoice.
  await ask('update_sales_invoice', { name, modified, payload, submit: 0 })
  // The draft is read again before the deletion, as the update may have given it another
  // `modified`.
  await ask('delete_sales_invoice', { name, modified: (await ask('sales_invoice_draft', { name })).modified })

  const options = await ask('expense_claim_options', { company })
  const claim = {
    company,
    employee: options?.employees[0].name ?? 'E1',
    postingDate: period.to,
    expenses: [{ expenseDate: period.to, expenseType: options?.expenseTypes[0] ?? 'Travel', amount: 5 }],
  }
  const expense = (await ask('create_expense_claim', { payload: claim, submit: 0 }))?.id ?? '1'
  await ask('expense_claim_form', { name: expense })
  await ask('update_expense_claim', { name: expense, payload: claim, submit: 0 })
  await ask('delete_expense_claim', { name: expense })

  const board = await ask('project_workspace', { project: first.projects, ...paged })
  // Without a board there is no task either; the made-up one only serves to get the status request
  // refused.
  const { id: task, modified: seen } = board?.tasks[0] ?? { id: '1', modified: '1' }
  await ask('set_project_task_status', { project: first.projects, name: task, status: 'Working', modified: seen })

  // An endpoint that is added to the policy fails here until this test asks for it.
  expect([...asked].sort()).toEqual(rendererApiRequestPolicy.map(one => one.endpoint).sort())
  expect([...refusals].sort()).toEqual(refused)
  expect([...missed].sort()).toEqual(needed)
})
