import type { DashboardSnapshot, DashboardTransaction } from '../dashboard.ts'
import { amount, anything, having, id, listOf, maybe, words } from './answers.ts'
import { filters, inPeriod, pageOf, reportPaging, scope, shiftId } from './common.ts'
import { oneOf, optional, record, type Shape } from './shapes.ts'

/** The dashboard's own filters, which name the shift differently. */
export const dashboardFilters = inPeriod({ ...scope, customer: filters.customer, shift: optional(shiftId) })

const transaction: Shape<DashboardTransaction> = having({
  id,
  type: oneOf('sale', 'purchase', 'payment', 'expense'),
  party: words,
  date: words,
  status: words,
  amount,
  currency: words,
})

const metric = having({ value: amount, previous: maybe(amount), changePercent: maybe(amount) })
const invoiced = {
  total: metric,
  paid: maybe(amount),
  unpaid: maybe(amount),
  overdue: maybe(amount),
  notYetDue: maybe(amount),
  outstanding: maybe(amount),
  dueToday: maybe(amount),
}
const ranking = listOf(
  having({
    id: words,
    name: words,
    value: amount,
    subtitle: maybe(words),
    formattedValue: maybe(words),
    image: maybe(words),
  }),
)

/** What the blocks hold that are drawn at once. Whether the figures agree with each other, the dashboard judges. */
const snapshot = having({
  currency: words,
  cashflow: having({
    currentBalance: maybe(amount),
    bankBalance: maybe(amount),
    cashBalance: maybe(amount),
    moneyIn: metric,
    moneyOut: metric,
    points: listOf(having({ label: words, moneyIn: amount, moneyOut: amount, cashBalance: maybe(amount) })),
  }),
  invoices: having(invoiced),
  expenses: having({ total: metric, paid: maybe(amount), unpaid: maybe(amount) }),
  profit: having({
    revenue: maybe(amount),
    cogs: maybe(amount),
    grossProfit: maybe(amount),
    netProfit: maybe(amount),
    points: maybe(listOf(having({ label: words, revenue: maybe(amount), grossProfit: amount, netProfit: amount }))),
  }),
  purchases: maybe(having({ ...invoiced, points: maybe(listOf(having({ label: words, value: amount }))) })),
  stock: having({
    totalItems: maybe(amount),
    lowStock: maybe(amount),
    outOfStock: maybe(amount),
    alerts: listOf(
      having({ itemCode: words, itemName: words, quantity: amount, reorderLevel: maybe(amount), uom: words }),
    ),
  }),
  trendingProducts: ranking,
  mostPurchased: maybe(ranking),
  topCustomers: ranking,
  topSuppliers: ranking,
  recentTransactions: listOf(transaction),
})

export const dashboardRequests = {
  // Whatever the site doesn't switch off counts as on: there is no wrong answer.
  capabilities: { asks: record({}), gives: anything },
  dashboard: { asks: inPeriod(filters), gives: snapshot as Shape<unknown> as Shape<DashboardSnapshot> },
  dashboard_activity: { asks: inPeriod({ ...filters, ...reportPaging }), gives: pageOf(transaction) },
}
