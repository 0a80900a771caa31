// Which server reads a change in one area makes stale. Every screen keys its reads under these beginnings.

import type { OrvantaEvent } from '../../shared/realtime.ts'

type KeyPrefix = readonly string[]

const customers: readonly KeyPrefix[] = [
  ['contact-list'],
  ['record-detail', 'contacts'],
  ['business-contact-options'],
  ['business-contact-form'],
  ['sales-invoice-options'],
]

export const scopeToQueries: Readonly<Record<string, readonly KeyPrefix[]>> = {
  dashboard: [['dashboard'], ['dashboard-activity']],
  sales: [
    ['module', 'sales'],
    ['record-detail', 'sales'],
    ['sales-invoices-summary'],
    ['sales-invoice-draft'],
    ['sales-invoice-options'],
    ['dashboard-activity'],
  ],
  purchases: [
    ['module', 'purchases'],
    ['record-detail', 'purchases'],
    ['purchase-invoices-summary'],
    ['dashboard-activity'],
  ],
  inventory: [
    ['module', 'inventory'],
    ['record-detail', 'inventory'],
    ['product-options'],
    ['product-form'],
    ['product-stock-history'],
    ['sales-invoice-options'],
  ],
  customers,
  contacts: customers,
  expenses: [
    ['module', 'expenses'],
    ['record-detail', 'expenses'],
    ['expense-claim-options'],
    ['expense-claim-form'],
    ['dashboard-activity'],
  ],
  projects: [['module', 'projects'], ['record-detail', 'projects'], ['project-workspace']],
  wallet: [['module', 'wallet'], ['record-detail', 'wallet'], ['dashboard-activity']],
  settings: [['module', 'settings'], ['record-detail', 'settings'], ['project-workspace']],
}

/** Everything that one event makes stale, each key once. */
export const eventQueryKeys = ({ invalidate, domain }: Pick<OrvantaEvent, 'invalidate' | 'domain'>): KeyPrefix[] => {
  const scopes = invalidate.includes('all') ? Object.keys(scopeToQueries) : [...invalidate, domain]
  const named = scopes.flatMap(scope => (Object.hasOwn(scopeToQueries, scope) ? (scopeToQueries[scope] ?? []) : []))
  return [...new Map(named.map(prefix => [JSON.stringify(prefix), prefix])).values()]
}
