// How one product, customer or supplier has done over a period, in the form that both services answer.

import type { Book } from './book.ts'
import { addDays } from './days.ts'
import { type Scope, stockState, sumBy } from './figures.ts'
import { minorDigits, moneyText, quantityOf } from './money.ts'
import { type Document, type Line, lineQuantityOf, type Stamped } from './records.ts'

/**
 * For an item the id is that of a product, and its variants are counted together.
 */
export type PerformanceEntity = { type: 'item' | 'customer' | 'supplier'; id: number }

type Unit = 'money' | 'count' | 'quantity'

/**
 * Rounding first hides the noise of fractions: 0.1 + 0.2 is given as "0.3".
 */
const decimal = (value: number): string => quantityOf(value).toString()

/** The twelve months up to today, when no period is asked for. */
export const defaultPeriod = (book: Book): { from: string; to: string } => ({
  from: addDays(book.today, -364),
  to: book.today,
})

/**
 * Filters the documents by scope, sums them into metrics and monthly series, and lists the latest
 * ones. Records are looked up by entity.id, while entityId and idOf only supply the ids shown in
 * the answer. The limited flag filters nothing: it sets a field and a note, so the caller must
 * already have narrowed scope.locationIds.
 */
export const performanceOf = (
  book: Book,
  entity: PerformanceEntity,
  scope: Scope,
  idOf: (record: Stamped) => string,
  entityId: string,
  limited: boolean,
) => {
  // The first company of the scope decides the currency, name and timezone of the whole answer.
  const company = book.company(scope.companyIds[0] ?? 0)
  const { currency } = company
  const money = (minor: number) => moneyText(minor, currency)
  // Drafts are left out, and both ends of the period are included. A document must match on
  // company as well as location.
  const wanted = <T extends Document>(list: readonly T[]): T[] =>
    list.filter(
      one =>
        !one.draft &&
        scope.companyIds.includes(one.companyId) &&
        scope.locationIds.includes(one.locationId) &&
        one.date >= scope.from &&
        one.date <= scope.to,
    )
  const months: string[] = []
  // From the first of a month, 31 days later is in the next month, and the slice goes back to its
  // first day: 2024-02-01 gives 2024-03-03, then 2024-03-01. A period from 2024-01-15 to
  // 2024-03-10 yields 2024-01, 2024-02 and 2024-03.
  for (let day = `${scope.from.slice(0, 7)}-01`; day <= scope.to; day = `${addDays(day, 31).slice(0, 7)}-01`)
    months.push(day.slice(0, 7))

  const metrics: { key: string; label: string; value: string; unit: Unit; basis: string; as_of?: string }[] = []
  const metric = (key: string, label: string, value: string, unit: Unit) =>
    metrics.push({ key, label, value, unit, basis: 'period' })
  const series: { key: string; label: string; unit: Unit; points: { date: string; value: string }[] }[] = []
  // Goes through the months rather than the sums, so a month without documents still gets a zero
  // point and the series in one answer have equal length.
  const trend = (key: string, label: string, unit: Unit, sums: Map<string, number>) =>
    series.push({
      key,
      label,
      unit,
      points: months.map(date => ({
        date,
        value: unit === 'money' ? money(sums.get(date) ?? 0) : decimal(sums.get(date) ?? 0),
      })),
    })

  // Must give the same year-and-month form as the months list, or trend would find no sums.
  const month = (one: { date: string }) => one.date.slice(0, 7)
  const recent: { document: Document; resource: 'invoices' | 'purchases' }[] = []
  if (entity.type === 'item') {
    const product = book.product(entity.id)
    // When the product is not found no line matches, so the sums below come out as zero instead of
    // failing.
    const lineOf = (lines: readonly Line[]) =>
      lines.filter(line => product?.variants.some(variant => variant.id === line.variantId))
    // Each line takes along its document's date, which lines are grouped by later.
    const flat = (documents: readonly (Document & { lines: Line[] })[]) =>
      documents.flatMap(({ date, lines }) => lineOf(lines).map(line => ({ date, line })))
    // Whole documents are kept if at least one line matches. They feed the recent list, which
    // therefore shows the full document total, not the product's share.
    const sales = wanted(book.sales).filter(one => lineOf(one.lines).length > 0)
    const purchases = wanted(book.purchases).filter(one => lineOf(one.lines).length > 0)
    const sold = flat(sales)
    const bought = flat(purchases)
    const total = (lines: typeof sold, value: (line: Line) => number) =>
      lines.reduce((sum, { line }) => sum + value(line), 0)
    metric('quantity_sold', 'Quantity sold', decimal(total(sold, lineQuantityOf)), 'quantity')
    metric('revenue', 'Revenue', money(total(sold, line => line.total)), 'money')
    // A line with a total of 12000 and a cost of 9000 adds 3000, or "30.00" in a currency with two
    // decimals.
    metric('gross_profit', 'Gross profit', money(total(sold, line => line.total - line.cost)), 'money')
    metric('quantity_purchased', 'Quantity purchased', decimal(total(bought, lineQuantityOf)), 'quantity')
    // Pushed directly because metric would mark it as a period figure. Stock is the level now,
    // whatever the period, so it carries the time it was read.
    if (product && stockState(book, product.id, scope.locationIds) !== 'untracked')
      metrics.push({
        key: 'stock',
        label: 'In stock',
        value: decimal(book.stockOf(product, scope.locationIds)),
        unit: 'quantity',
        basis: 'current',
        as_of: book.clock().toISOString(),
      })
    const byMonth = (lines: typeof sold, value: (line: Line) => number) =>
      sumBy(lines, month, ({ line }) => value(line))
    trend(
      'revenue',
      'Revenue',
      'money',
      byMonth(sold, line => line.total),
    )
    trend('quantity_sold', 'Quantity sold', 'quantity', byMonth(sold, lineQuantityOf))
    for (const document of sales) recent.push({ document, resource: 'invoices' })
    for (const document of purchases) recent.push({ document, resource: 'purchases' })
  } else {
    // Customers and suppliers share the same sums; only the source list and the labels differ.
    const selling = entity.type === 'customer'
    const documents: Document[] = selling
      ? wanted(book.sales).filter(one => one.customerId === entity.id)
      : wanted(book.purchases).filter(one => one.supplierId === entity.id)
    const total = documents.reduce((sum, one) => sum + one.total, 0)
    const paid = documents.reduce((sum, one) => sum + one.paid, 0)
    metric('total', selling ? 'Total sales' : 'Total purchases', money(total), 'money')
    metric('documents', selling ? 'Invoices' : 'Purchase invoices', String(documents.length), 'count')
    metric('paid', 'Paid', money(paid), 'money')
    // Covers only documents dated within the period, so older debts are not in it.
    metric('outstanding', 'Outstanding', money(total - paid), 'money')
    trend(
      'total',
      selling ? 'Sales' : 'Purchases',
      'money',
      sumBy(documents, month, one => one.total),
    )
    for (const document of documents) recent.push({ document, resource: selling ? 'invoices' : 'purchases' })
  }
  // Sorting has to come before the cut to ten below. The sort is stable, so on the same date an
  // item's sales stay ahead of its purchases.
  recent.sort((left, right) => right.document.date.localeCompare(left.document.date))

  // Status depends on the amounts alone: 0 of 500 paid is "Unpaid", 200 is "Partly paid", and a
  // document with a zero total reads "Paid".
  return {
    entity: { type: entity.type, id: entityId },
    currency: { code: currency, scale: minorDigits(currency) },
    scope: { company: company.name, location_ids: scope.locationIds.map(String), limited_by_permissions: limited },
    period: { from: scope.from, to: scope.to, timezone: company.timezone },
    metrics,
    series,
    recent_documents: recent.slice(0, 10).map(({ document, resource }) => ({
      id: idOf(document),
      resource,
      reference: document.key,
      date: document.date,
      total: money(document.total),
      status: document.paid >= document.total ? 'Paid' : document.paid > 0 ? 'Partly paid' : 'Unpaid',
    })),
    unavailable: [] as string[],
    notes: limited ? ['Only the locations that you may see are counted.'] : [],
  }
}
