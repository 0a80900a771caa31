// Whatever the screens may ask for, both back ends of this machine answer it in the form that the screens read.

import { expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { fields, isIsoDate, isoDate, z } from '../../shared/checks.ts'
import { dashboardSnapshot } from '../../shared/dashboard.ts'
import { type GetEndpoint, type PostEndpoint, rendererApiRequestPolicy } from '../../shared/endpoint-policy.ts'
import { normalizeRecordPerformance, type PerformanceEntity } from '../../shared/record-performance.ts'
import type {
  ContactPage,
  GlobalSearchResult,
  PurchaseInvoiceSummary,
  RecordDetail,
  RecordPage,
  RecordSummary,
  StockMovementRow,
} from '../../shared/records.ts'
import { createHttp, systemClock } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { ApiClient } from './api-client.ts'
import { localSiteSession } from './local-site.ts'
import { assertRendererApiRequest } from './policy/request.ts'
import { localPos } from './vyn/local-pos.ts'

const vynApi = 'https://pos.vyn.test/mobile-app/v1'
const period = { preset: 'custom', from: '2026-03-01', to: '2026-03-31' }
const paged = { page: 1, page_size: 50 }

// --- What the screens read of each answer ---

const text = z.string()
const number = z.number()
const flag = z.boolean()
const optionalText = text.optional()
const dayOrEmpty = text.refine(value => value === '' || isIsoDate(value))
const flags = <Name extends string>(...names: Name[]) => z.record(z.enum(names), flag)
const texts = z.array(text)
/** Never empty: an empty list would prove nothing about its rows. */
const rowsOf = <Row extends z.ZodType>(row: Row) => z.array(row).min(1)
const pageOf = <Row extends z.ZodType>(row: Row) =>
  z.object({ records: rowsOf(row), total: number, page: number, pageSize: number })

const archiving = z.object({ canArchive: flag, canRestore: flag })
const domain = z.enum(['contacts', 'inventory', 'sales', 'purchases', 'expenses', 'wallet', 'projects', 'settings'])
const named = z.object({ name: text, company: text })

const recordPage = pageOf(
  z.object({
    id: text,
    title: text,
    subtitle: text,
    date: dayOrEmpty.optional(),
    status: text,
    amount: number.optional(),
    quantity: number.optional(),
    archived: flag.optional(),
    actions: archiving.optional(),
    currency: optionalText,
    metadata: z.record(text, z.union([text, number])).optional(),
    image: optionalText,
  }),
) satisfies z.ZodType<RecordPage>

const contactPage = pageOf(
  z.object({
    id: text,
    kind: z.enum(['customer', 'supplier']),
    name: text,
    email: optionalText,
    phone: optionalText,
    address: optionalText,
    taxId: optionalText,
    balance: number,
    currency: text,
    disabled: flag,
    archived: flag.optional(),
    actions: archiving.optional(),
  }),
) satisfies z.ZodType<Omit<ContactPage, 'currency' | 'kind'>>

const recordDetail = z.object({
  id: text,
  domain,
  doctype: text,
  title: text,
  status: text,
  docstatus: number.optional(),
  currency: text,
  fields: rowsOf(
    z.object({
      field: text,
      label: text,
      value: z.union([text, number, flag]),
      type: z.enum(['Data', 'Date', 'Currency', 'Float', 'Int', 'Check']),
      currency: optionalText,
    }),
  ),
  lineItems: z.array(z.record(text, z.union([text, number]))),
  metadata: z.record(text, z.unknown()).optional(),
  actions: z.object({
    canEdit: flag,
    canDelete: flag,
    canSubmit: flag,
    canPrint: flag,
    canArchive: flag.optional(),
    canRestore: flag.optional(),
  }),
}) satisfies z.ZodType<RecordDetail>

const invoiceItem = z.object({
  itemCode: text,
  itemName: text,
  itemGroup: text,
  stockUom: text,
  availableQty: number,
  units: rowsOf(z.object({ uom: text, conversionFactor: number, rate: number })),
})
const customer = z.object({ name: text, customer_name: text, email_id: optionalText, mobile_no: optionalText })
const reportWindow = z.record(text, z.unknown())
const price = z.union([number, z.literal('')])
const saved = z.object({ id: text })
const archived = z.object({ id: text, archived: flag })
const whatever = z.unknown()

const answers: Record<GetEndpoint | PostEndpoint, z.ZodType> = {
  capabilities: z.object({ files: z.object({ enabled: flag }) }),
  dashboard: dashboardSnapshot,
  dashboard_activity: pageOf(
    z.object({
      id: text,
      type: z.enum(['sale', 'purchase', 'payment', 'expense']),
      party: text,
      date: isoDate,
      status: text,
      amount: number,
      currency: text,
    }),
  ),
  global_search: rowsOf(
    z.object({ id: text, domain, doctype: text, title: text, subtitle: text }) satisfies z.ZodType<GlobalSearchResult>,
  ),
  list_records: recordPage,
  record_detail: recordDetail,
  record_performance: z.custom(value => {
    const { type, id } = fields(fields(value).entity)
    return normalizeRecordPerformance(value, { type, id } as PerformanceEntity)
  }),
  purchase_invoice_summary: z.object({
    currency: text,
    paid: number,
    due: number,
    overdue: number,
    total: number,
  }) satisfies z.ZodType<PurchaseInvoiceSummary>,
  product_stock_history: pageOf(
    z.object({
      id: text,
      date: isoDate,
      time: text,
      voucherType: text,
      voucherNo: text,
      quantity: number,
      balance: number,
      valuationRate: number,
      warehouse: text,
    }) satisfies z.ZodType<StockMovementRow>,
  ),
  products_sold: z.object({
    rows: rowsOf(z.object({ itemCode: text, itemName: text, uom: text, qtySold: number, revenue: number })),
    total: number,
    page: number,
    pageSize: number,
    totals: z.object({ distinctItems: number, qtySold: number, revenue: number }),
    currency: text,
    window: reportWindow,
    untimedInvoices: number,
  }),
  sales_person_performance: z.object({
    rows: rowsOf(
      z.object({
        rank: number,
        personId: text,
        personName: text,
        source: text,
        totalSales: number,
        totalAmount: number,
        avgSale: number,
        sharePercent: number,
      }),
    ),
    totals: z.object({ people: number, totalSales: number, totalAmount: number }),
    currency: text,
    window: reportWindow,
    untimedInvoices: number,
  }),
  shift_options: z.object({
    available: flag,
    shifts: rowsOf(
      z.object({
        id: text,
        name: text,
        startTime: text,
        endTime: text,
        spansMidnight: flag,
        currentBusinessDate: isoDate,
      }),
    ),
    defaultShift: text.nullish(),
  }),

  sales_invoice_options: z.object({
    company: text,
    currency: text,
    canCreate: flag,
    canSubmit: flag,
    warehouses: rowsOf(named),
    taxTemplates: z.array(z.object({ name: text, title: text, isDefault: flag, estimatedRate: number })),
    customers: rowsOf(customer),
    items: rowsOf(invoiceItem),
  }),
  sales_invoice_draft: z.object({
    name: text,
    modified: text,
    company: text,
    warehouse: text,
    customer,
    postingDate: isoDate,
    dueDate: isoDate,
    discountPercentage: number,
    updateStock: flag,
    items: rowsOf(invoiceItem.extend({ key: text, quantity: number, uom: text, rate: number, warehouse: text })),
    actions: flags('canEdit', 'canDelete'),
  }),
  create_sales_invoice: recordDetail,
  update_sales_invoice: recordDetail,
  delete_sales_invoice: whatever,

  contact_list: contactPage,
  business_contact_options: z.object({
    createFields: z.object({ customer: texts, supplier: texts }),
    ...Object.fromEntries(['customerGroups', 'supplierGroups', 'territories', 'countries'].map(name => [name, texts])),
  }),
  business_contact_form: z.object({
    name: text,
    kind: text,
    displayName: text,
    actions: flags('canEdit', 'canEditContact', 'canCreateContact', 'canEditAddress', 'canCreateAddress'),
    readableFields: texts,
    writableFields: texts,
  }),
  save_business_contact: saved,
  set_contact_archived: archived,
  delete_business_contact: whatever,

  product_options: z.object({
    itemGroups: texts.min(1),
    brands: texts,
    uoms: texts.min(1),
    companies: rowsOf(z.object({ name: text, currency: text })),
    warehouses: rowsOf(named),
    sellingPriceList: text,
    buyingPriceList: text,
    canCreate: flag,
    canCreateBrand: flag,
    canCreateItemGroup: flag,
    canCreateVariants: flag,
    attributes: z.array(z.object({ name: text, numeric: flag, values: texts })),
    createFields: texts,
  }),
  product_form: z.object({
    itemCode: text,
    itemName: text,
    itemGroup: text,
    stockUom: text,
    sellingPrice: price,
    buyingPrice: price,
    stock: z.array(
      z.object({ warehouse: text, quantity: number, reservedQuantity: number, projectedQuantity: number }),
    ),
    actions: flags('canEdit', 'canDelete', 'canEditImage', 'canUploadImage', 'canRemoveImage'),
    readableFields: texts,
    writableFields: texts,
  }),
  save_product: saved,
  set_product_archived: archived,
  delete_product: whatever,
  create_product_brand: z.object({ name: text }),
  create_product_category: z.object({ name: text }),

  expense_claim_options: z.object({
    company: text,
    canCreate: flag,
    currency: text,
    employees: rowsOf(z.object({ name: text, employee_name: text })),
    expenseTypes: texts.min(1),
    projects: z.array(z.object({ name: text, project_name: text })),
    costCenters: texts,
  }),
  expense_claim_form: z.object({
    name: text,
    company: text,
    employee: text,
    postingDate: isoDate,
    expenses: rowsOf(z.object({ expenseDate: isoDate, expenseType: text, amount: number })),
    actions: flags('canEdit', 'canDelete'),
  }),
  create_expense_claim: saved,
  update_expense_claim: saved,
  delete_expense_claim: whatever,

  project_workspace: z.object({
    selectedProject: z.object({ id: text, name: text, percentComplete: number }),
    tasks: rowsOf(z.object({ id: text, subject: text, status: text, modified: text, canUpdateStatus: flag })),
    taskPage: number,
    taskPageSize: number,
    taskTotal: number,
    hasMore: flag,
  }),
  set_project_task_status: whatever,
}

// --- Asking ---

const { password, workspaces } = await startRoutedServices({ today: period.to })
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

it.each([
  ['the POS', notAtThePos],
  ['a workspace', []],
])('%s answers every endpoint', async (place, refused) => {
  const session = sessions[place]
  const client = new ApiClient({ http: createHttp(), clock: systemClock, log: () => {}, vynApiUrl: () => vynApi })
  client.configure(session ?? null)
  const asked = new Set<string>()
  const refusals = new Set<string>()
  // biome-ignore lint/suspicious/noExplicitAny: the answers have been checked
  const ask = async (endpoint: GetEndpoint | PostEndpoint, values: Record<string, unknown> = {}): Promise<any> => {
    const entry = rendererApiRequestPolicy.find(one => one.endpoint === endpoint)
    const { method, path } = entry ?? { method: 'GET', path: '' }
    const request = method === 'GET' ? { method, path, params: values } : { method, path, body: values }
    assertRendererApiRequest(request)
    asked.add(endpoint)
    try {
      const answer = await client.request(request)
      const { error } = answers[endpoint].safeParse(answer)
      expect(error?.issues, `${endpoint} ${JSON.stringify(values)}`).toBeUndefined()
      return answer
    } catch (failure) {
      if (!(failure instanceof Error) || failure.name !== 'VynCapabilityError') throw failure
      refusals.add(endpoint)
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

  const first: Record<string, string> = {}
  for (const domain of ['sales', 'purchases', 'expenses', 'wallet', 'inventory', 'projects', 'settings']) {
    const dates = ['sales', 'purchases', 'expenses', 'wallet'].includes(domain) ? period : {}
    const { records } = await ask('list_records', { domain, ...paged, ...dates })
    for (const { id } of records) await ask('record_detail', { domain, name: id })
    // Of the products one that has moved.
    const [one] = records.filter((record: RecordSummary) => domain !== 'inventory' || (record.quantity ?? 0) > 0)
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
  const { id: supplier } = await ask('save_business_contact', { payload: { kind: 'supplier', displayName: 'Quay' } })
  await ask('business_contact_form', { kind: 'supplier', name: supplier })
  await ask('set_contact_archived', { kind: 'supplier', name: supplier, archived: true })
  await ask('delete_business_contact', { kind: 'supplier', name: supplier })

  const { itemGroups, uoms } = await ask('product_options')
  await ask('create_product_brand', { name: 'Quay' })
  await ask('create_product_category', { name: 'Quay' })
  const { id: product } = await ask('save_product', {
    payload: { itemCode: `Lamp of ${place}`, itemName: 'Lamp', itemGroup: itemGroups[0], stockUom: uoms[0] },
  })
  await ask('product_form', { name: product })
  await ask('set_product_archived', { name: product, archived: true })
  await ask('delete_product', { name: product })

  const { customers, items, warehouses } = await ask('sales_invoice_options', { company })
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
  await ask('update_sales_invoice', { name, modified, payload, submit: 0 })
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
  const { id: task, modified: seen } = board?.tasks[0] ?? { id: '1', modified: '1' }
  await ask('set_project_task_status', { project: first.projects, name: task, status: 'Working', modified: seen })

  expect([...asked].sort()).toEqual(rendererApiRequestPolicy.map(one => one.endpoint).sort())
  expect([...refusals].sort()).toEqual(refused)
})
