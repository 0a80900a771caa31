// Which series of a snapshot may be drawn beside its figures.

import type { DashboardFilters, DashboardSnapshot, MoneyPoint, ProfitPoint } from '../../shared/dashboard.ts'
import { dashboardPulseAxesMatch } from '../../shared/dashboard-arithmetic.ts'
import { isCanonicalDashboardPulse } from './periods.ts'

interface PulseHistory {
  cashflow: boolean
  profit: boolean
  revenue: boolean
  purchases: boolean
}

/** Points may lack a revenue that the back end didn't report. */
export const reportedRevenueSeries = (points: readonly ProfitPoint[]): number[] =>
  points.flatMap(({ revenue }) => (revenue !== undefined && Number.isFinite(revenue) ? [revenue] : []))

export const filteredCashflowSeries = (points: readonly MoneyPoint[]): readonly MoneyPoint[] => points

/**
 * Series that disagree with the window or with each other are not shown. Where nothing happened, no points are a
 * history too, provided that the snapshot says for which window.
 */
export const pulseHistory = (
  { pulse, cashflow, profit, purchases }: DashboardSnapshot,
  { from, to }: Pick<DashboardFilters, 'from' | 'to'>,
): PulseHistory => {
  const consistent =
    (!pulse || isCanonicalDashboardPulse(pulse, from, to)) &&
    dashboardPulseAxesMatch(cashflow.points, profit.points, purchases?.points)
  const has = (points: readonly unknown[] | undefined, ...figures: number[]) =>
    consistent && ((points?.length ?? 0) > 0 || (pulse !== undefined && figures.every(figure => figure === 0)))

  const profits = has(profit.points, profit.revenue, profit.cogs, profit.grossProfit, profit.netProfit)
  return {
    cashflow: has(cashflow.points, cashflow.moneyIn.value, cashflow.moneyOut.value),
    profit: profits,
    revenue: profits && has(reportedRevenueSeries(profit.points ?? []), profit.revenue),
    purchases: has(purchases?.points, purchases?.total.value ?? 0),
  }
}
