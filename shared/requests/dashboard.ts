import type { DashboardTransaction } from '../dashboard.ts'
import { amount, anything, having, id, words } from './answers.ts'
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

export const dashboardRequests = {
  // Both have readers of their own where they are used, which forgive more.
  capabilities: { asks: record({}), gives: anything },
  dashboard: { asks: inPeriod(filters), gives: anything },
  dashboard_activity: { asks: inPeriod({ ...filters, ...reportPaging }), gives: pageOf(transaction) },
}
