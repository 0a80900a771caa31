// The sums that dashboards and reports show, all from the same documents and payments. Amounts are in minor units.

import type { Book } from './book.ts'
import { addDays, daysBetween } from './days.ts'
import {
  type Document,
  type Expense,
  lineQuantityOf,
  type Payment,
  type Purchase,
  type Sale,
  type Shift,
} from './records.ts'

/** What is asked for, already cut down to what the asking account may see. */
export interface Scope {
  /**
   * An empty list lets nothing through; it does not stand for all companies. The same holds for
   * the locations.
   */
  companyIds: readonly number[]
  locationIds: readonly number[]
  /**
   * The window includes both its first and its last day.
   */
  from: string
  to: string
  /**
   * Absent means no narrowing by customer. An empty list is a narrowing that no sale and no
   * payment meets.
   */
  customerIds?: readonly number[]
  shift?: Shift
}

/**
 * The start belongs to the shift and the end does not. A shift that runs past midnight, say 22:00
 * to 06:00, takes 23:30 by its first test and 05:59 by its second. When start and end are equal,
 * every time passes. Seconds are cut off because shift times are compared as HH:mm.
 */
export const inShift = (shift: Shift | undefined, time: string): boolean => {
  if (!shift) return true
  const clock = time.slice(0, 5)
  return shift.start < shift.end ? clock >= shift.start && clock < shift.end : clock >= shift.start || clock < shift.end
}

/**
 * Says nothing about drafts; figuresOf leaves those out itself.
 */
const within = (scope: Scope, one: Document | Payment): boolean =>
  one.date >= scope.from &&
  one.date <= scope.to &&
  scope.companyIds.includes(one.companyId) &&
  scope.locationIds.includes(one.locationId) &&
  inShift(scope.shift, one.time)

/**
 * The last three parts add up to outstanding, since split puts the open amount of a document into
 * exactly one of them.
 */
export interface Split {
  total: number
  paid: number
  outstanding: number
  overdue: number
  dueToday: number
  notYetDue: number
}

export interface Figures {
  sales: Sale[]
  purchases: Purchase[]
  expenses: Expense[]
  payments: Payment[]
  salesSplit: Split
  purchaseSplit: Split
  expenseSplit: Split
  revenue: number
  cost: number
  grossProfit: number
  netProfit: number
  moneyIn: number
  moneyOut: number
}

const sum = <T>(list: readonly T[], value: (one: T) => number): number => {
  let total = 0
  for (const one of list) total += value(one)
  return total
}

const split = (today: string, list: readonly (Document & { dueDate?: string })[]): Split => {
  const result = { total: 0, paid: 0, outstanding: 0, overdue: 0, dueToday: 0, notYetDue: 0 }
  for (const one of list) {
    const open = one.total - one.paid
    result.total += one.total
    result.paid += one.paid
    result.outstanding += open
    // Documents without a due date, such as expenses, fall due on their own day. With a total of
    // 1000, 400 paid and a due date before today, 600 goes to overdue. What is fully paid adds 0,
    // wherever it lands.
    const due = one.dueDate ?? one.date
    result[due < today ? 'overdue' : due === today ? 'dueToday' : 'notYetDue'] += open
  }
  return result
}

/** With a customer only what concerns that customer is left: no purchases and no expenses. */
export const figuresOf = (book: Book, scope: Scope): Figures => {
  const { customerIds } = scope
  const sales = book.sales.filter(
    one => !one.draft && within(scope, one) && (customerIds?.includes(one.customerId) ?? true),
  )
  const general = customerIds === undefined
  const purchases = general ? book.purchases.filter(one => !one.draft && within(scope, one)) : []
  const expenses = general ? book.expenses.filter(one => !one.draft && within(scope, one)) : []
  // Payments are chosen by their own date, so one in the window may settle a sale from before it.
  // For a customer, payments to suppliers and employees drop out.
  const payments = book.payments.filter(
    one => within(scope, one) && (general || (one.party.kind === 'customer' && customerIds.includes(one.party.id))),
  )
  const revenue = sum(sales, one => one.total)
  const cost = sum(sales, one => one.cost)
  // The whole total of the expenses lowers the net profit, whether they have been paid or not.
  const expenseSplit = split(book.today, expenses)
  return {
    sales,
    purchases,
    expenses,
    payments,
    salesSplit: split(book.today, sales),
    purchaseSplit: split(book.today, purchases),
    expenseSplit,
    revenue,
    cost,
    grossProfit: revenue - cost,
    netProfit: revenue - cost - expenseSplit.total,
    moneyIn: sum(payments, one => (one.direction === 'in' ? one.amount : 0)),
    moneyOut: sum(payments, one => (one.direction === 'out' ? one.amount : 0)),
  }
}

/** The window of the same length that ends the day before. */
export const previousScope = (scope: Scope): Scope => ({
  ...scope,
  from: addDays(scope.from, -daysBetween(scope.from, scope.to) - 1),
  to: addDays(scope.from, -1),
})

/**
 * There is no percentage of nothing, hence undefined for a previous 0. The absolute value keeps
 * the sign right after a loss: from -200 to -100 gives +50.
 */
export const changePercent = (current: number, previous: number): number | undefined =>
  previous === 0 ? undefined : ((current - previous) / Math.abs(previous)) * 100

/** Cash and bank at the end of a day. */
export const balancesAt = (book: Book, companyIds: readonly number[], day: string): { cash: number; bank: number } => {
  const balances = { cash: 0, bank: 0 }
  for (const id of companyIds) {
    balances.cash += book.company(id).openingCash
    balances.bank += book.company(id).openingBank
  }
  // Starts from the opening amounts and takes in each payment up to and including the day, at any
  // location of these companies.
  for (const one of book.payments)
    if (one.date <= day && companyIds.includes(one.companyId))
      balances[one.account] += one.direction === 'in' ? one.amount : -one.amount
  return balances
}

type Granularity = 'hour' | 'day' | 'month' | 'year'

/**
 * Counts both end days: 1 to 31 January is 31 days and shown by day, while 1 January to 1 February
 * is 32 and shown by month.
 */
export const granularityOf = (from: string, to: string): Granularity => {
  const days = daysBetween(from, to) + 1
  return days <= 1 ? 'hour' : days <= 31 ? 'day' : days <= 366 ? 'month' : 'year'
}

/**
 * How much of a yyyy-MM-dd text names the day, the month or the year.
 */
const LABEL_LENGTH = { day: 10, month: 7, year: 4 } as const

/**
 * The labels must come out exactly as axisOf writes them, so the granularity has to be that of the
 * same window.
 */
export const labelOf = (granularity: Granularity, one: { date: string; time: string }): string =>
  granularity === 'hour' ? `${one.time.slice(0, 2)}:00` : one.date.slice(0, LABEL_LENGTH[granularity])

/** One label for each hour, day, month or year that the window touches, in order. */
export const axisOf = (from: string, to: string): string[] => {
  const granularity = granularityOf(from, to)
  if (granularity === 'hour') return Array.from({ length: 24 }, (_, hour) => `${String(hour).padStart(2, '0')}:00`)
  // Walks day by day and lets the set drop repeats, so months touched only in part are included.
  // From 2023-11-20 to 2024-01-10 gives 2023-11, 2023-12 and 2024-01.
  const labels = new Set<string>()
  for (let day = from; day <= to; day = addDays(day, 1)) labels.add(day.slice(0, LABEL_LENGTH[granularity]))
  return [...labels]
}

/** Adds up a value under a key; the keys stay in the order in which they first came. */
export const sumBy = <T, K>(list: readonly T[], keyOf: (one: T) => K, value: (one: T) => number): Map<K, number> => {
  const sums = new Map<K, number>()
  for (const one of list) {
    const key = keyOf(one)
    sums.set(key, (sums.get(key) ?? 0) + value(one))
  }
  return sums
}

/** The largest first. */
export const ranked = <K>(sums: ReadonlyMap<K, number>, count: number): [K, number][] =>
  [...sums].sort((left, right) => right[1] - left[1]).slice(0, count)

export const expenseLinesOf = (expenses: readonly Expense[]) => expenses.flatMap(expense => expense.lines)

/** Quantities in stock units by the form of the product. */
export const quantitiesOf = (documents: readonly (Sale | Purchase)[]): Map<number, number> =>
  sumBy(
    documents.flatMap(document => document.lines),
    line => line.variantId,
    lineQuantityOf,
  )

/**
 * A product stands in one of the two lists at most: at a quantity of 0 it is out and no longer
 * low.
 */
interface StockFigures {
  totalItems: number
  low: { productId: number; quantity: number }[]
  out: { productId: number; quantity: number }[]
}

/** Active products kept at these places, and those that have run low or out there. */
export const stockFigures = (book: Book, scope: Pick<Scope, 'companyIds' | 'locationIds'>): StockFigures => {
  const figures: StockFigures = { totalItems: 0, low: [], out: [] }
  for (const product of book.products) {
    if (product.archived || !scope.companyIds.includes(product.companyId)) continue
    if (!product.locationIds.some(id => scope.locationIds.includes(id))) continue
    // Products whose stock is not tracked count here too, though they never reach the lists.
    figures.totalItems++
    const state = stockState(book, product.id, scope.locationIds)
    if (state === 'low' || state === 'out')
      figures[state].push({ productId: product.id, quantity: book.stockOf(product, scope.locationIds) })
  }
  return figures
}

export const stockState = (
  book: Book,
  productId: number,
  locationIds: readonly number[],
): 'untracked' | 'fine' | 'low' | 'out' => {
  const product = book.product(productId)
  if (!product?.tracksStock) return 'untracked'
  const quantity = book.stockOf(product, locationIds)
  // Out is tested first, so a quantity of 0 is never called low. With a reorder level of 5, a
  // quantity of 5 is low and 6 is fine. An unknown product has already left as untracked.
  return quantity <= 0 ? 'out' : quantity <= product.reorderLevel ? 'low' : 'fine'
}
