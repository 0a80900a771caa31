// What the screens must show for a period, added up the plain way from the records alone. Tests compare it with what
// came through a service, the application and its screens; none of the routes use it.

import type { Book } from './book.ts'
import { moneyNumber } from './money.ts'

interface FigureFilters {
  /** The company's name; the first company when absent. */
  company?: string
  /**
   * Both days belong to the period, as yyyy-MM-dd texts.
   */
  from: string
  to: string
  /** A location's name. */
  warehouse?: string
}

interface ExpectedFigures {
  currency: string
  invoices: { count: number; total: number; paid: number; outstanding: number }
  purchases: { count: number; total: number; paid: number; outstanding: number }
  expenses: { count: number; total: number; paid: number; outstanding: number }
  moneyIn: number
  moneyOut: number
  grossProfit: number
  netProfit: number
}

export const dashboardFigures = (book: Book, filters: FigureFilters): ExpectedFigures => {
  // Without a name the test holds for the first company already, so that one is taken. A name that
  // matches none ends in the error below.
  const company = book.companies.find(one => filters.company === undefined || one.name === filters.company)
  if (!company) throw new Error(`There is no company ${filters.company}`)
  const place = company.locations.find(one => one.name === filters.warehouse)
  if (filters.warehouse !== undefined && !place) throw new Error(`There is no location ${filters.warehouse}`)

  // Days compare as texts, which gives calendar order. Drafts still pass here and are dropped by
  // the callers.
  const wanted = <T extends { companyId: number; locationId: number; date: string }>(records: T[]): T[] =>
    records.filter(
      one =>
        one.companyId === company.id &&
        (place === undefined || one.locationId === place.id) &&
        one.date >= filters.from &&
        one.date <= filters.to,
    )
  const money = (minor: number): number => moneyNumber(minor, company.currency)
  // Adds up in minor units and converts only the finished sums, so that outstanding is an exact
  // difference: 1000 less 400 is 600 before it becomes an amount of the currency.
  const settled = (records: { draft: boolean; total: number; paid: number }[]) => {
    const final = records.filter(one => !one.draft)
    const total = final.reduce((sum, one) => sum + one.total, 0)
    const paid = final.reduce((sum, one) => sum + one.paid, 0)
    return { count: final.length, total: money(total), paid: money(paid), outstanding: money(total - paid) }
  }
  // Payments count by their own day and not by that of the document, so money in can differ from
  // what the invoices of the period show as paid.
  const flow = (direction: string): number =>
    wanted(book.payments)
      .filter(one => one.direction === direction)
      .reduce((sum, one) => sum + one.amount, 0)

  const sales = wanted(book.sales).filter(one => !one.draft)
  const spent = wanted(book.expenses)
    .filter(one => !one.draft)
    .flatMap(one => one.lines)
    .reduce((sum, line) => sum + line.amount, 0)
  // Each line adds its total less its cost: a line of 1000 that cost 600 adds 400. Expenses come
  // off afterwards, for the net profit alone.
  const earned = sales.flatMap(one => one.lines).reduce((sum, line) => sum + line.total - line.cost, 0)
  return {
    currency: company.currency,
    invoices: settled(sales),
    purchases: settled(wanted(book.purchases)),
    expenses: settled(wanted(book.expenses)),
    moneyIn: money(flow('in')),
    moneyOut: money(flow('out')),
    grossProfit: money(earned),
    netProfit: money(earned - spent),
  }
}
