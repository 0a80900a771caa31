// Purchases and expenses, which the service keeps alike.

import { type Fields, fields } from '../../../../shared/checks.ts'
import { amountsEqual } from '../../../../shared/dashboard-arithmetic.ts'
import type { LineItem, RecordDetail } from '../../../../shared/records.ts'
import type { Asks } from '../../../../shared/requests/index.ts'
import { dashboard } from '../dashboard/index.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { amount, datePart, firstText, items, numeric, text, variationName } from '../readers.ts'
import { companyName } from '../scope.ts'
import type { VynTransport } from '../transport.ts'
import { compactFields, field, NO_ACTIONS, numbered } from './fields.ts'
import { matchesFilters } from './filters.ts'
import type { RowProjection, Source } from './source.ts'

/**
 * The first of these with text wins, so a purchase that has only the lifecycle "received" shows
 * that as its status.
 */
const statusOf = (record: Fields): string => firstText(record.payment_status, record.lifecycle, record.raw_status)

/**
 * The title doesn't try the reference, which is the subtitle already. The detail below has no
 * subtitle and does try it.
 */
export const purchaseRecord: RowProjection = (record, currency) => ({
  id: text(record.id),
  ...numbered(record),
  title: text(record.supplier_name) || `Supplier purchase ${text(record.id)}`,
  subtitle: firstText(record.reference, record.location_name),
  date: datePart(record.transaction_date),
  status: statusOf(record),
  amount: numeric(record.total),
  currency,
  metadata: {
    reference: text(record.reference),
    supplier: text(record.supplier_id),
    location: text(record.location_name),
  },
})

export const expenseRecord: RowProjection = (record, currency) => ({
  id: text(record.id),
  ...numbered(record),
  title: firstText(record.expense_category_name, record.contact_name) || `Expense ${text(record.id)}`,
  subtitle: firstText(record.reference, record.location_name),
  date: datePart(record.transaction_date),
  status: statusOf(record),
  amount: numeric(record.total),
  currency,
})

/**
 * The amount is worked out from the quantity and the unit cost with tax, so 2 at 3.5 give 7.
 */
const lineItem = (source: unknown): LineItem => {
  const line = fields(source)
  const quantity = numeric(line.quantity)
  const rate = numeric(line.unit_cost_including_tax)
  return {
    item_code: firstText(line.variation_id, line.product_id),
    item_name: variationName(line) || text(line.product_id),
    qty: quantity,
    uom: text(line.unit_name),
    rate,
    amount: amount(quantity * rate),
  }
}

/**
 * One projection serves both domains. Only the doctype, the title and the lines depend on which it
 * is, and an expense gets no lines even if its record has some.
 */
export const procurementDetail = ({ id, record, currency }: Source, domain: 'purchases' | 'expenses'): RecordDetail => {
  const purchase = domain === 'purchases'
  return {
    id,
    ...numbered(record),
    domain,
    doctype: purchase ? 'Purchase Invoice' : 'Expense Claim',
    title: purchase
      ? firstText(record.supplier_name, record.reference) || `Purchase ${id}`
      : firstText(record.expense_category_name, record.contact_name, record.reference) || `Expense ${id}`,
    status: statusOf(record),
    currency,
    fields: compactFields([
      field('reference', 'Reference', record.reference),
      field('posting_date', 'Transaction date', datePart(record.transaction_date), 'Date'),
      field('location', 'Location', record.location_name),
      field('supplier', 'Supplier', record.supplier_name),
      field('expense_category', 'Expense category', record.expense_category_name),
      field('grand_total', 'Total', record.total, 'Currency', currency),
      field('payment_status', 'Payment status', record.payment_status),
      field('remarks', 'Notes', record.notes),
    ]),
    lineItems: purchase ? items(record.lines).map(lineItem) : [],
    metadata: { baseVersion: text(record.base_version) },
    actions: NO_ACTIONS,
  }
}

/**
 * The summary waits for the list and the dashboard together, so this bounds how long the dashboard
 * may hold back sums that the list can give alone.
 */
const DASHBOARD_PATIENCE_MS = 5_000

/** A purchase doesn't say how much of it was paid. The dashboard has the sums, where it can be read soon. */
const settledPurchases = async (vyn: VynTransport, filters: Asks<'purchase_invoice_summary'>) => {
  try {
    // The list in purchaseSummary is filtered by neither customer nor shift. The dashboard has to
    // count the same purchases, or the totals couldn't be compared.
    const asked = { ...filters, customer: undefined, shift_id: undefined }
    const { availability, purchases } = await dashboard(vyn, asked, DASHBOARD_PATIENCE_MS)
    return availability?.purchases === 'measured' ? purchases : undefined
  } catch {
    // The totals do without. That the session has ended shows in the list too.
    return undefined
  }
}

/**
 * The list gives a first split, where a purchase that isn't "paid" goes to due with its whole
 * total. The dashboard's split replaces it only if both totals agree. With 10 paid and 5 partial
 * the list says 10 and 5; a dashboard with 14 and 1 has the same total of 15 and is followed, one
 * with a total of 20 is not.
 */
export const purchaseSummary: EndpointHandler<'purchase_invoice_summary'> = async (vyn, values) => {
  companyName(vyn.session, values.company)
  const { from, to, warehouse } = values
  // Applied to each purchase although the list is given the period too, as it can come back with
  // purchases from outside it.
  const matches = matchesFilters(vyn.session, { from, to, warehouse })
  // Both start at once. settledPurchases turns its own failures into undefined, so only the list
  // can make this reject.
  const [{ items: purchases, currency }, settled] = await Promise.all([
    vyn.lists.whole('/purchases', {}, { from, to }),
    settledPurchases(vyn, values),
  ])
  let paid = 0
  let due = 0
  for (const purchase of purchases) {
    if (!matches(purchase)) continue
    if (text(purchase.payment_status) === 'paid') paid += numeric(purchase.total)
    else due += numeric(purchase.total)
  }
  const total = amount(paid + due)
  const isSame = settled !== undefined && amountsEqual(settled.total.value, total)
  return {
    currency: currency || vyn.session.currency,
    paid: isSame ? settled.paid : amount(paid),
    due: isSame ? settled.unpaid : amount(due),
    overdue: 0,
    total,
  }
}
