// What a snapshot knows. A figure can be measured, impossible in this view, or simply not there, and 0 is none of these.

import type { DashboardSnapshot, DashboardStatus } from '../../shared/dashboard.ts'
import { isSettled, type PaymentSummary, validPaymentSummary } from '../../shared/dashboard-arithmetic.ts'
import type { Backend } from '../../shared/session.ts'

export interface MeasuredAreas {
  cashflow: DashboardStatus
  invoices: DashboardStatus
  expenses: DashboardStatus
  revenue: DashboardStatus
  grossProfit: DashboardStatus
  netProfit: DashboardStatus
  purchases: DashboardStatus
  stock: DashboardStatus
  /** What is listed beside the totals, which are all that Vyn POS tells. */
  lists: Record<'sales' | 'purchases' | 'transactions', boolean>
  /** The expenses panel is about claims of the staff. */
  claims: boolean
  /** How much of the expenses is paid; null when that isn't known. */
  expensePayments: PaymentSummary | null
}

const expenseSplit = ({ expenses }: DashboardSnapshot, claims: boolean): unknown => {
  const { total, paid, unpaid, source, payments, expenseClaims } = expenses
  if (claims) return expenseClaims?.payments
  // Only the first version of the snapshot says neither; its expenses carry the split themselves.
  return payments === undefined && source === undefined ? { total: total.value, paid, unpaid } : payments
}

export const measuredAreas = (snapshot: DashboardSnapshot, backend?: Backend): MeasuredAreas => {
  const { availability, schemaVersion, invoices, expenses, purchases } = snapshot
  const revenue = availability?.revenue ?? 'measured'
  const bought = availability?.purchases ?? 'measured'
  const claims =
    (backend === 'erpnext' && schemaVersion === 2) ||
    expenses.source === 'generalLedger' ||
    expenses.source === 'expenseClaims'
  const split = expenseSplit(snapshot, claims)
  const listed = expenses.source !== 'vynTransactions'
  return {
    cashflow: availability?.cashflow ?? 'measured',
    invoices: isSettled(invoices) ? (availability?.invoices ?? 'measured') : 'unavailable',
    expenses: availability?.expenses ?? 'measured',
    revenue,
    grossProfit: availability?.grossProfit ?? revenue,
    netProfit: availability?.netProfit ?? 'measured',
    purchases: !purchases || isSettled(purchases) || bought === 'notApplicable' ? bought : 'unavailable',
    stock: availability?.stock ?? 'measured',
    lists: {
      sales: listed && revenue !== 'unavailable',
      purchases: listed && bought !== 'unavailable',
      transactions: listed,
    },
    claims,
    expensePayments: validPaymentSummary(split) ? split : null,
  }
}
