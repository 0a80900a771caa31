import type { DashboardSnapshot, DashboardTransaction } from '../dashboard.ts'
import { amount, anything, block, each, figure, having, id, maybe, words } from './answers.ts'
import { filters, inPeriod, pageOf, reportPaging, scope, shiftId } from './common.ts'
import { optional, record, type Shape } from './shapes.ts'

/** The dashboard's own filters, which name the shift differently. */
export const dashboardFilters = inPeriod({ ...scope, customer: filters.customer, shift: optional(shiftId) })

const types: readonly string[] = ['sale', 'purchase', 'payment', 'expense'] satisfies DashboardTransaction['type'][]
/** What the screens have a page for. */
const isShown = ({ type }: DashboardTransaction) => types.includes(type)
const transaction: Shape<DashboardTransaction> = having({
  id,
  type: words as Shape<DashboardTransaction['type']>,
  party: words,
  date: words,
  status: words,
  amount: figure,
  currency: words,
})

const metric = block({ value: figure, previous: maybe(amount), changePercent: maybe(amount) })
const invoiced = {
  total: metric,
  paid: figure,
  unpaid: figure,
  overdue: figure,
  notYetDue: figure,
  outstanding: figure,
  dueToday: maybe(amount),
}
const ranking = each(
  having({
    id: words,
    name: words,
    value: figure,
    subtitle: maybe(words),
    formattedValue: maybe(words),
    image: maybe(words),
  }),
)

/** What the blocks hold that are drawn at once. Whether the figures agree with each other, the dashboard judges. */
const snapshot = having({
  currency: words,
  cashflow: having({
    currentBalance: figure,
    bankBalance: maybe(amount),
    cashBalance: maybe(amount),
    moneyIn: metric,
    moneyOut: metric,
    points: each(having({ label: words, moneyIn: figure, moneyOut: figure, cashBalance: maybe(amount) })),
  }),
  invoices: having(invoiced),
  expenses: having({ total: metric, paid: maybe(amount), unpaid: maybe(amount) }),
  profit: having({
    revenue: figure,
    cogs: figure,
    grossProfit: figure,
    netProfit: figure,
    points: maybe(each(having({ label: words, revenue: maybe(amount), grossProfit: figure, netProfit: figure }))),
  }),
  purchases: maybe(having({ ...invoiced, points: maybe(each(having({ label: words, value: figure }))) })),
  stock: having({
    totalItems: figure,
    lowStock: figure,
    outOfStock: figure,
    alerts: each(having({ itemCode: words, itemName: words, quantity: figure, reorderLevel: figure, uom: words })),
  }),
  trendingProducts: ranking,
  mostPurchased: maybe(ranking),
  topCustomers: ranking,
  topSuppliers: ranking,
  recentTransactions: each(transaction, isShown),
})

export const dashboardRequests = {
  // Whatever the site doesn't switch off counts as on: there is no wrong answer.
  capabilities: { asks: record({}), gives: anything },
  dashboard: { asks: inPeriod(filters), gives: snapshot as Shape<unknown> as Shape<DashboardSnapshot> },
  dashboard_activity: { asks: inPeriod({ ...filters, ...reportPaging }), gives: pageOf(transaction, isShown) },
}
