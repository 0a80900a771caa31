// What a dashboard must satisfy to be stored. Records may carry more members than are named here.

import { positiveId, z } from './checks.ts'
import {
  dashboardPulseAxesMatch,
  dashboardPulseGranularity,
  expenseDistributionSlices,
  isSettled,
  validPaymentSummary,
} from './dashboard-arithmetic.ts'
import { datePresets } from './date-presets.ts'
import type { DashboardFilters, DashboardSnapshot } from './requests/dashboard.ts'

/**
 * The limit itself is allowed: text(240) takes 240 characters and refuses 241. An empty string
 * passes.
 */
const text = (maximum: number) => z.string().max(maximum)
/**
 * Refuses NaN, the infinities and numbers written as text, so the arithmetic below starts from
 * finite values. Negative amounts pass.
 */
const number = z.number()
/**
 * A list over its limit fails as a whole and is not cut short; an empty one passes.
 */
const listOf = <S extends z.ZodType>(schema: S, maximum = 1_000) => z.array(schema).max(maximum)

/** An ISO 8601 date with its time; without a zone it is the server's own time. */
export const dateTime = text(80).pipe(z.iso.datetime({ offset: true, local: true }))

/**
 * The zeros are needed: '2026-3-1' fails. With one spelling for each day, hasSoundPulse can
 * compare days as plain strings.
 */
const day = z.string().regex(/^\d{4}-\d{2}-\d{2}$/)

/**
 * The annotation ties the schema to the declared type, so the compiler objects when the schema's
 * output no longer fits it.
 */
const filters: z.ZodType<DashboardFilters> = z.object({
  preset: z.enum(datePresets),
  from: day,
  to: day,
  company: text(240).optional(),
  warehouse: text(240).optional(),
  customer: text(240).optional(),
  shift: positiveId.optional(),
})

const metric = z.object({
  value: number,
  previous: number.optional(),
  changePercent: number.optional(),
})

/**
 * The parts must make the total, within the tolerance of amountsEqual: 4 and 6 pass for 10, 4 and
 * 5 do not.
 */
const paymentSummary = z.object({ total: number, paid: number, unpaid: number }).refine(validPaymentSummary)

const status = z.enum(['measured', 'unavailable', 'notApplicable'])

/**
 * Stock alone may be left out; the other seven must be named whenever this block is present.
 */
const availability = z.object({
  cashflow: status,
  invoices: status,
  expenses: status,
  revenue: status,
  grossProfit: status,
  netProfit: status,
  purchases: status,
  stock: status.optional(),
})

/**
 * The cash balance is optional for the block but needed in each point. The points may be empty,
 * not absent.
 */
const cashflow = z.object({
  balanceKind: z.enum(['balance', 'movement']).optional(),
  currentBalance: number,
  bankBalance: number.optional(),
  cashBalance: number.optional(),
  moneyIn: metric,
  moneyOut: metric,
  points: listOf(z.object({ label: text(120), moneyIn: number, moneyOut: number, cashBalance: number })),
})

/**
 * Plain members and not yet a schema, so that invoices and purchases can each spread them beside
 * their own. The check of the sums has to follow on each finished object, because it compares
 * several members.
 */
const settlement = {
  total: metric,
  paid: number,
  unpaid: number,
  overdue: number,
  notYetDue: number,
  outstanding: number,
}

const invoices = z.object({ ...settlement, dueToday: number.optional() }).refine(isSettled)

/**
 * The points are optional, and hasSoundPulse treats their absence like an empty series. When there
 * are some, their labels must be those of the other series.
 */
const purchases = z
  .object({ ...settlement, points: listOf(z.object({ label: text(120), value: number })).optional() })
  .refine(isSettled)

/**
 * The members are checked here one by one. Whether they suffice together depends on the schema
 * version, which this block cannot see, so hasSoundExpenses decides that on the whole record. Keep
 * null and absent payments apart: null states that the payments are unknown, absence states
 * nothing.
 */
const expenses = z.object({
  total: metric,
  paid: number.optional(),
  unpaid: number.optional(),
  source: z.enum(['generalLedger', 'expenseClaims', 'vynTransactions']).optional(),
  payments: paymentSummary.nullish(),
  expenseClaims: z.object({ total: metric, payments: paymentSummary.nullish() }).optional(),
})

/**
 * Accepts exactly what can be turned into slices, since it asks the same function that computes
 * them. Ids that repeat or items that miss the total give null and are refused. No items with a
 * total of 0 give an empty list, which is not null and passes; with a total of 1 they fail.
 */
const expenseDistribution = z
  .object({
    source: z.enum(['categories', 'indirectExpenses']),
    availability: status,
    total: number,
    items: listOf(z.object({ id: text(240), name: text(500), amount: number }), 5_000),
  })
  .refine(distribution => expenseDistributionSlices(distribution) !== null)

/**
 * The points may be absent here, unlike those of the cashflow, and then take no part in the
 * comparison of the axes.
 */
const profit = z.object({
  revenue: number,
  revenuePrevious: number.optional(),
  revenueChangePercent: number.optional(),
  cogs: number,
  grossProfit: number,
  grossProfitPrevious: number.optional(),
  grossProfitChangePercent: number.optional(),
  netProfit: number,
  netProfitPrevious: number.optional(),
  netProfitChangePercent: number.optional(),
  points: listOf(
    z.object({ label: text(120), revenue: number.optional(), grossProfit: number, netProfit: number }),
  ).optional(),
})

const stock = z.object({
  totalItems: number,
  lowStock: number,
  outOfStock: number,
  alerts: listOf(
    z.object({ itemCode: text(240), itemName: text(500), quantity: number, reorderLevel: number, uom: text(80) }),
  ),
})

const rankedItem = z.object({
  id: text(240),
  name: text(500),
  value: number,
  subtitle: text(500).optional(),
  formattedValue: text(500).optional(),
  image: text(4_096).optional(),
})

/**
 * The date is text of bounded length and need not be in the form that generatedAt must have.
 */
const transaction = z.object({
  id: text(240),
  type: z.enum(['sale', 'purchase', 'payment', 'expense']),
  party: text(500),
  date: text(80),
  status: text(120),
  amount: number,
  currency: text(20),
})

/**
 * Unknown members do not fail the check, but the parsed output leaves them out. The guards below
 * only ask whether parsing succeeded, so a caller who keeps the original value keeps its
 * additional members too.
 */
const record = z.object({
  schemaVersion: z.union([z.literal(1), z.literal(2)]),
  generatedAt: dateTime,
  currency: text(20),
  filters,
  pulse: z.object({ granularity: z.enum(['hour', 'day', 'month', 'year']), from: day, to: day }).optional(),
  availability: availability.optional(),
  cashflow,
  invoices,
  expenses,
  expenseDistribution: expenseDistribution.optional(),
  profit,
  purchases: purchases.optional(),
  stock,
  trendingProducts: listOf(rankedItem),
  mostPurchased: listOf(rankedItem).optional(),
  topCustomers: listOf(rankedItem),
  topSuppliers: listOf(rankedItem),
  recentTransactions: listOf(transaction),
})

/** The series belong to the period that was asked for, and to the same axis. */
const hasSoundPulse = ({ pulse, filters, cashflow, profit, purchases }: DashboardSnapshot): boolean =>
  pulse === undefined ||
  (pulse.from === filters.from &&
    pulse.to === filters.to &&
    pulse.granularity === dashboardPulseGranularity(filters.from, filters.to) &&
    dashboardPulseAxesMatch(cashflow.points, profit.points, purchases?.points))

/** Expenses say where they come from or how much of them is paid. Since version 2 they may say that nobody knows. */
const hasSoundExpenses = ({ schemaVersion, expenses }: DashboardSnapshot): boolean => {
  // Any one of the three grounds is enough. Paid and unpaid may be undefined at this point;
  // validPaymentSummary refuses that, so no check of their presence is needed. In version 1, a
  // total of 10 with 4 paid and 6 unpaid passes without a source.
  const { total, paid, unpaid, source, payments } = expenses
  return (
    source !== undefined ||
    (schemaVersion === 2 && payments === null) ||
    validPaymentSummary({ total: total.value, paid, unpaid })
  )
}

/**
 * Both refinements compare members of different blocks and so belong on the whole record, after
 * the blocks have been checked for themselves.
 */
export const dashboardSnapshot: z.ZodType<DashboardSnapshot> = record.refine(hasSoundPulse).refine(hasSoundExpenses)

/**
 * Answers false for unsound input and does not throw, whatever the value is.
 */
export const isDashboardFilters = (value: unknown): value is DashboardFilters => filters.safeParse(value).success
export const isDashboardSnapshot = (value: unknown): value is DashboardSnapshot =>
  dashboardSnapshot.safeParse(value).success

export type { DashboardFilters, DashboardSnapshot }
/**
 * This and the types below are looked up in DashboardSnapshot and follow its changes by
 * themselves. NonNullable takes away the undefined of optional blocks, whose members could not be
 * named otherwise.
 */
export type DashboardAvailability = NonNullable<DashboardSnapshot['availability']>
export type DashboardStatus = NonNullable<DashboardAvailability['cashflow']>
export type CashflowBlock = DashboardSnapshot['cashflow']
export type MoneyPoint = CashflowBlock['points'][number]
export type InvoiceBlock = DashboardSnapshot['invoices']
export type DashboardMetric = InvoiceBlock['total']
export type ExpenseBlock = DashboardSnapshot['expenses']
export type ExpenseDistribution = NonNullable<DashboardSnapshot['expenseDistribution']>
export type ProfitBlock = DashboardSnapshot['profit']
export type ProfitPoint = NonNullable<ProfitBlock['points']>[number]
export type PurchaseBlock = NonNullable<DashboardSnapshot['purchases']>
export type PurchasePoint = NonNullable<PurchaseBlock['points']>[number]
export type StockBlock = DashboardSnapshot['stock']
export type StockAlert = StockBlock['alerts'][number]
/**
 * Customers stand for all four ranked lists, which share one schema.
 */
export type RankedItem = DashboardSnapshot['topCustomers'][number]
export type DashboardTransaction = DashboardSnapshot['recentTransactions'][number]

/** What the offline store gives. */
export interface CachedDashboardSnapshot {
  /**
   * The version of this wrapper, counted apart from that of the snapshot inside, which may be 1 or
   * 2.
   */
  schemaVersion: 1
  /** When it was stored. */
  cachedAt: string
  snapshot: DashboardSnapshot
}
