import {
  amount,
  anything,
  block,
  each,
  figure,
  having,
  id,
  ifReadable,
  kindOfRow,
  known,
  maybe,
  words,
} from './answers.ts'
import { filters, inPeriod, pageOf, reportPaging, scope, shiftId } from './common.ts'
import { type Of, optional, record, type Shape } from './shapes.ts'

/** The dashboard's own filters, which name the shift differently. */
export const dashboardFilters = inPeriod({ ...scope, customer: filters.customer, shift: optional(shiftId) })
export type DashboardFilters = Of<typeof dashboardFilters>

const transaction = having({
  id,
  /** What the screens have a page for. */
  type: kindOfRow('sale', 'purchase', 'payment', 'expense'),
  party: words,
  date: words,
  status: words,
  amount: figure,
  currency: words,
})

/** Of the period before, or the change since then in percent. */
const compared = ifReadable(amount)
const metric = block({ value: figure, previous: compared, changePercent: compared })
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

const statuses = ['measured', 'unavailable', 'notApplicable'] as const
/** What is called by another word is not measured either. */
const status: Shape<(typeof statuses)[number] | undefined> = maybe({
  read: value => statuses.find(one => one === value) ?? 'unavailable',
})

/**
 * The one form of a dashboard, whichever back end made it. Whether the figures agree with each other, the dashboard
 * judges.
 */
const snapshot = having({
  schemaVersion: known(1, 2),
  /** When the figures were made. */
  generatedAt: words,
  /** That of every amount; may be empty. */
  currency: words,
  /** The window of the series. */
  pulse: ifReadable(having({ granularity: known('hour', 'day', 'month', 'year'), from: words, to: words })),
  /** Whatever it doesn't name counts as measured. */
  availability: ifReadable(
    having({
      cashflow: status,
      invoices: status,
      expenses: status,
      revenue: status,
      grossProfit: status,
      netProfit: status,
      purchases: status,
      stock: status,
    }),
  ),
  cashflow: having({
    /** The cash position at the end of the period, which an absent kind means too, or how it moved during it. */
    balanceKind: known('balance', 'movement'),
    currentBalance: figure,
    bankBalance: maybe(amount),
    cashBalance: maybe(amount),
    moneyIn: metric,
    moneyOut: metric,
    points: each(having({ label: words, moneyIn: figure, moneyOut: figure, cashBalance: maybe(amount) })),
  }),
  invoices: having(invoiced),
  expenses: having({
    total: metric,
    paid: maybe(amount),
    unpaid: maybe(amount),
    source: known('generalLedger', 'expenseClaims', 'vynTransactions'),
    /** How much of them is paid. Null says that nobody knows, and is more than no value. */
    payments: anything,
    expenseClaims: ifReadable(having({ total: metric, payments: anything })),
  }),
  expenseDistribution: ifReadable(
    having({
      source: known('categories', 'indirectExpenses'),
      availability: status,
      total: amount,
      items: each(having({ id: words, name: words, amount })),
    }),
  ),
  profit: having({
    revenue: figure,
    revenuePrevious: compared,
    revenueChangePercent: compared,
    cogs: figure,
    grossProfit: figure,
    grossProfitPrevious: compared,
    grossProfitChangePercent: compared,
    netProfit: figure,
    netProfitPrevious: compared,
    netProfitChangePercent: compared,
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
  recentTransactions: each(transaction),
})
/** Its filters are those that it was asked with, however the back end writes them. */
export type DashboardSnapshot = Of<typeof snapshot> & { filters: DashboardFilters }

export const dashboardRequests = {
  // Whatever the site doesn't switch off counts as on: there is no wrong answer.
  capabilities: { asks: record({}), gives: anything },
  dashboard: { asks: inPeriod(filters), gives: snapshot },
  dashboard_activity: { asks: inPeriod({ ...filters, ...reportPaging }), gives: pageOf(transaction) },
}
