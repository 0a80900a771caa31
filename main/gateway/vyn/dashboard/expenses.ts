/*
 * Reads the service's expense distribution all or nothing: one unreadable entry makes the whole
 * block unavailable, because slices without it would no longer explain the total. The sum and the
 * totals reported elsewhere are checked only after the entries are read.
 */
import { fields } from '../../../../shared/checks.ts'
import type { ExpenseDistribution } from '../../../../shared/dashboard.ts'
import { expenseDistributionSlices } from '../../../../shared/dashboard-arithmetic.ts'
import { decimal, matchesRoundedTotal } from './decimals.ts'

const unavailable: ExpenseDistribution = { source: 'categories', availability: 'unavailable', total: 0, items: [] }

/**
 * Only null stands for expenses without a category. A missing id is unreadable, and a number such
 * as 7 becomes '7'.
 */
const categoryId = (id: unknown): string | undefined => {
  if (id === null) return 'uncategorized'
  return typeof id === 'string' || typeof id === 'number' ? String(id) : undefined
}

/** The expenses by category, when they agree with each of the totals that the service reported elsewhere. */
export const distributionOf = (source: unknown, reportedTotals: unknown[]): ExpenseDistribution => {
  const distribution = fields(source)
  const total = decimal(distribution.total)
  if (distribution.source !== 'categories' || total === undefined || !Array.isArray(distribution.items))
    return unavailable
  const items: ExpenseDistribution['items'] = []
  for (const entry of distribution.items) {
    const { id: given, name, amount: value } = fields(entry)
    const id = categoryId(given)
    const amount = decimal(value)
    if (id === undefined || typeof name !== 'string' || name === '' || amount === undefined) return unavailable
    items.push({ id, name, amount })
  }
  // A reported '12.3' accepts a total of 12.34, since 0.04 is within half of its last place, 0.05.
  // Without reported totals, the slices alone decide.
  const isSound =
    expenseDistributionSlices({ total, items }) !== null &&
    reportedTotals.every(reported => matchesRoundedTotal(total, reported))
  return isSound ? { source: 'categories', availability: 'measured', total, items } : unavailable
}
