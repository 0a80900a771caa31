// What each reading endpoint takes as parameters. A key that a schema names may also come without a value, which counts
// as absent; a key that it doesn't name may not come at all.

import { absent, exactLine, isoDate, line, textOrEmpty, wholeNumber, z } from '../../../shared/checks.ts'
import { contactKinds } from '../../../shared/contact-access.ts'
import { datePresets } from '../../../shared/date-presets.ts'
import type { GetEndpoint } from '../../../shared/endpoint-policy.ts'
import { isPerformancePeriod, isWithinTwoYears } from './periods.ts'

/**
 * Strict, so a misspelt or surplus key fails the request instead of being dropped.
 */
const record = z.strictObject
const name = line(140)
const search = textOrEmpty(140).optional()
const kind = z.enum(contactKinds)
const shiftId = wholeNumber(4_294_967_295)

const page = wholeNumber(100_000)
const reportPage = wholeNumber(10_000)
const pageSize = wholeNumber(100)

/**
 * The dates must be in order and may span two calendar years, both ends included: 2024-03-10 to
 * 2026-03-10 passes, 2026-03-11 doesn't. Schemas built on this one use safeExtend, which keeps
 * this check.
 */
const period = record({ preset: z.enum(datePresets), from: isoDate, to: isoDate }).refine(({ from, to }) =>
  isWithinTwoYears(from, to),
)
/**
 * Names the date keys just to close them. The screens may then send them without a value, which a
 * strict record would refuse for keys it doesn't know.
 */
const noDates = { preset: absent, from: absent, to: absent }

const filters = {
  company: name.optional(),
  warehouse: name.optional(),
  customer: name.optional(),
  shift_id: shiftId.optional(),
}

/** A sales report covers either a period or one shift of one day. */
const periodReport = period.safeExtend({ company: name.optional(), shift: absent, business_date: absent })
/**
 * Needs the company, the shift and the day together. Since the dates are closed here and required
 * in the period report, a request can fit just one of the two, and one that mixes a shift with a
 * period fits neither. It has no check attached, so plain extend is enough for it.
 */
const shiftReport = record({ ...noDates, company: name, shift: name, business_date: isoDate })
const reportPaging = { page: reportPage, page_size: pageSize }

/**
 * The page and its size are required; just the search may be left out.
 */
const list = { search, page, page_size: pageSize }
const invoiceView = z.enum(['paid', 'not_yet_due', 'due', 'all']).optional()
/** What a list may take at most, beside its dates. Each domain below opens the keys that it knows. */
const closed = {
  company: absent,
  warehouse: absent,
  customer: absent,
  shift_id: absent,
  invoice_view: absent,
  archived: absent,
}

/**
 * The domain picks the schema. Inside each one the order of the spreads matters: closed comes
 * first, so that the keys after it replace its entries, and placed last it would shut them again.
 * Sales thus opens the warehouse and the invoice view while archived stays closed, and inventory
 * does the reverse for the last two. Contacts are no domain here, as they have contact_list.
 */
const listRecords = z.discriminatedUnion('domain', [
  period.safeExtend({
    ...closed,
    ...list,
    ...filters,
    domain: z.enum(['sales', 'purchases']),
    invoice_view: invoiceView,
  }),
  period.safeExtend({
    ...closed,
    ...list,
    domain: z.enum(['expenses', 'wallet']),
    company: name.optional(),
    shift_id: shiftId.optional(),
  }),
  record({
    ...closed,
    ...noDates,
    ...list,
    domain: z.literal('inventory'),
    company: name.optional(),
    warehouse: name.optional(),
    archived: z.boolean().optional(),
  }),
  record({ ...closed, ...noDates, ...list, domain: z.literal('projects'), company: name.optional() }),
  record({ ...closed, ...noDates, ...list, domain: z.literal('settings'), invoice_view: invoiceView }),
])

/**
 * The dates come as a pair or not at all. 2024-01-01 to 2024-12-31 is 365 days apart and passes;
 * one day more fails. The extensions for contacts and inventory keep this check.
 */
const performance = record({
  name,
  from: isoDate.optional(),
  to: isoDate.optional(),
  company: name.optional(),
  warehouse: name.optional(),
}).refine(isPerformancePeriod)

/**
 * The type asks for a schema per reading endpoint. A search needs two characters besides the
 * spaces around them, so ' a ' fails although it is three long. In record_detail the kind is
 * optional for contacts and closed for the other domains; in record_performance contacts must give
 * it.
 */
export const parameters: Record<GetEndpoint, z.ZodType> = {
  business_contact_form: record({ kind, name }),
  business_contact_options: record({}),
  capabilities: record({}),
  contact_list: z.discriminatedUnion('kind', [
    record({ ...list, kind: z.literal('customer'), company: name.optional(), archived: absent }),
    record({ ...list, kind: z.literal('supplier'), company: name.optional(), archived: z.boolean().optional() }),
  ]),
  dashboard: period.safeExtend(filters),
  dashboard_activity: period.safeExtend({ ...filters, ...reportPaging }),
  expense_claim_form: record({ name }),
  expense_claim_options: record({ company: name }),
  global_search: record({ query: name.refine(query => query.trim().length >= 2) }),
  list_records: listRecords,
  product_form: record({ name }),
  product_options: record({}),
  product_stock_history: record({
    name,
    page,
    page_size: pageSize,
    company: name.optional(),
    warehouse: name.optional(),
  }),
  products_sold: z.union([periodReport.safeExtend(reportPaging), shiftReport.extend(reportPaging)]),
  project_workspace: record({ project: name, page, page_size: wholeNumber(50) }),
  purchase_invoice_summary: period.safeExtend(filters),
  record_detail: z.discriminatedUnion('domain', [
    record({ domain: z.literal('contacts'), name, contact_kind: kind.optional() }),
    record({
      domain: z.enum(['sales', 'purchases', 'inventory', 'expenses', 'projects', 'wallet', 'settings']),
      name,
      contact_kind: absent,
    }),
  ]),
  record_performance: z.discriminatedUnion('domain', [
    performance.safeExtend({ domain: z.literal('contacts'), contact_kind: kind }),
    performance.safeExtend({ domain: z.literal('inventory'), contact_kind: absent }),
  ]),
  sales_invoice_draft: record({ name: exactLine(140) }),
  sales_invoice_options: record({
    company: name,
    warehouse: name.optional(),
    customer_query: line(100).optional(),
    item_query: line(100).optional(),
  }),
  sales_person_performance: z.union([periodReport, shiftReport]),
  shift_options: record({ company: name }),
}

/** The dashboard's own filters, which name the shift differently. */
export const dashboardFilters = period.safeExtend({
  company: name.optional(),
  warehouse: name.optional(),
  customer: name.optional(),
  shift: shiftId.optional(),
})
