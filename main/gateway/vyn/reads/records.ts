/*
 * Answers a request for one page of a desktop record list. A table gives each domain its native
 * path, its row projection and, where needed, parameters and a filter. The handler checks company
 * and location, gets the whole list through `vyn.lists`, filters it, and only then has the page
 * cut and its records turned into rows. Settings branch off to the companies before any of this.
 */
import type { Fields } from '../../../../shared/checks.ts'
import type { Asks } from '../../../../shared/requests/index.ts'
import type { VynList } from '../../../core/index.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { idText, items, text } from '../readers.ts'
import { companyName, location } from '../scope.ts'
import type { VynRequest, VynSession } from '../transport.ts'
import { companyRecords } from './companies.ts'
import { matchesFilters, periodOf } from './filters.ts'
import { salesRecord } from './invoices.ts'
import { pageOf, pageParams } from './paging.ts'
import { paymentRecord } from './payments.ts'
import { expenseRecord, purchaseRecord } from './procurement.ts'
import { productListRecord } from './products.ts'
import { projectRecord } from './projects.ts'
import type { RowProjection } from './source.ts'

type Listed = Asks<'list_records'>
/**
 * Works in two steps: the outer call looks at the request once and may throw, the inner one then
 * runs for each record.
 */
type Filter = (session: VynSession, values: Listed) => (record: Fields) => boolean

interface RecordList {
  path: VynList
  row: RowProjection
  /** What the service itself filters by, beside the search. */
  params?: (values: Listed) => VynRequest['params']
  /** Its records have a day. */
  dated?: boolean
  /** What is left to the desktop. */
  filter?: Filter
}

/** The service knows which sales belong to a shift, but wants to know the days. */
const shiftParams = (values: Listed): VynRequest['params'] => {
  // Shift and days go out together or not at all. If either is missing nothing is added here, and
  // the handler hands on whatever period there is.
  const { shift_id } = values
  const period = periodOf(values)
  return shift_id && period ? { ...period, shift_id } : {}
}

/**
 * Null leaves the payment status untested. A `partial` record passes under `due` but not under
 * `paid`.
 */
const invoiceViews = { paid: ['paid'], due: ['due', 'partial'], all: null }

const invoiceFilter: Filter = (session, values) => {
  const { invoice_view: view = 'all' } = values
  // Thrown while the filter is being built, so before the service is asked for anything.
  if (view === 'not_yet_due')
    throw new VynCapabilityError('the not-yet-due invoice view', 'Vyn invoice rows do not expose a due date')
  const matches = matchesFilters(session, values)
  const statuses = invoiceViews[view]
  return record => matches(record) && (!statuses || statuses.includes(text(record.payment_status)))
}

const stockedAt: Filter = (session, values) => {
  const place = location(session, values.warehouse)
  // One matching location is enough, and without a named warehouse every record passes.
  return record => !place || items(record.location_ids).some(id => idText(id) === String(place.id))
}

const lists = new Map<Listed['domain'], RecordList>([
  ['sales', { dated: true, path: '/invoices', row: salesRecord, params: shiftParams, filter: invoiceFilter }],
  ['purchases', { dated: true, path: '/purchases', row: purchaseRecord, filter: invoiceFilter }],
  ['expenses', { dated: true, path: '/expenses', row: expenseRecord, filter: matchesFilters }],
  ['wallet', { dated: true, path: '/payments', row: paymentRecord, params: shiftParams, filter: matchesFilters }],
  ['projects', { path: '/projects', row: projectRecord }],
  [
    'inventory',
    {
      path: '/products',
      row: productListRecord,
      params: ({ archived }) => ({ archived: archived ? 1 : undefined }),
      filter: stockedAt,
    },
  ],
])

export const listRecords: EndpointHandler<'list_records'> = async (vyn, values, { anew }) => {
  const { session } = vyn
  if (values.domain === 'settings') return companyRecords(session, values)
  const list = lists.get(values.domain)
  if (!list)
    throw new VynCapabilityError(`${values.domain} records`, 'there is no native Vyn list for this desktop domain')
  // Called only for its check: it throws when the named company isn't one of the session's.
  companyName(session, values.company)
  const paging = pageParams(values)
  const place = location(session, values.warehouse)
  const matches = list.filter?.(session, values)
  const params = { q: paging.search, ...list.params?.(values) }
  // With a shift the days are already in `params`, so `forPage` reads once with them instead of
  // treating them as a period that it may leave out.
  const period = list.dated && !('shift_id' in params) ? periodOf(values) : undefined
  // Kept lists are found by path and `values` without the page; `params` and `period` are not in
  // that key. Both must therefore follow from `values` alone, or a later page could be cut from a
  // list read with other parameters.
  const { items: all, currency } = await vyn.lists.forPage(list.path, { ...values, anew }, params, period)
  return pageOf(matches ? all.filter(matches) : all, paging, record =>
    list.row(record, currency || session.currency, session, place),
  )
}
