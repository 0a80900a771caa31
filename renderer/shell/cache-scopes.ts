// Which server reads a change makes stale, by the kind of record that changed. Every screen keys its reads under these
// beginnings. The user's own changes and those that events tell of follow the same table.

import { partialMatchKey, type Query, type QueryClient } from '@tanstack/react-query'
import type { RecordDomain } from '../../shared/area-access.ts'
import { fields } from '../../shared/plain-checks.ts'
import type { OrvantaEvent } from '../../shared/realtime.ts'
import { isRefusal } from '../kit/index.ts'
import { ownChanges } from './query-client.ts'

type KeyPrefix = readonly string[]
type Table<Kind extends string> = Readonly<Record<Kind, readonly KeyPrefix[]>>

const customers: readonly KeyPrefix[] = [
  ['contact-list'],
  ['record-detail', 'contacts'],
  ['business-contact-options'],
  ['business-contact-form'],
  ['sales-invoice-options'],
]

type EventScope = 'dashboard' | 'customers' | RecordDomain

export const scopeToQueries: Table<EventScope> = {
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

/** What no event tells of. */
const untold = {
  /** Categories and brands. */
  productNames: [['product-options']],
  mail: [['communication-history']],
  files: [['files']],
} satisfies Table<string>

/** Everything that one event makes stale, each key once. */
export const eventQueryKeys = ({ invalidate, domain }: Pick<OrvantaEvent, 'invalidate' | 'domain'>): KeyPrefix[] => {
  const table: Table<string> = scopeToQueries
  const scopes = invalidate.includes('all') ? Object.keys(table) : [...invalidate, domain]
  const named = scopes.flatMap(scope => (Object.hasOwn(table, scope) ? (table[scope] ?? []) : []))
  return [...new Map(named.map(prefix => [JSON.stringify(prefix), prefix])).values()]
}

/** Whoever saves a form leaves it: the next one reads what is stale, and nothing needs to be read for this one. */
const isForForms = ([name = '']: KeyPrefix) => /-(options|form|draft)$/.test(name)

/** What took long is read again less often, as it is after events, but nothing on screen gets older than some minutes. */
const SPACING_PER_READING = 300
const LONGEST_SPACING_MS = 5 * 60_000

/**
 * Read again only when they couldn't be read. No event tells of files, and the actions of an open record wait for each
 * reading: the click that brings the window back would do nothing.
 */
const readOnce: ReadonlySet<unknown> = new Set(['record-detail', 'files'])

/**
 * For when no events come: `read` reads what is no longer fresh on screen, of that which they would tell of. Forms are
 * left alone: a reading that fails would stand in the way of who fills one in. So is what the account may not see.
 */
export const untoldReadings = (client: QueryClient) => {
  const watched = [...Object.values(scopeToQueries).flat(), ...untold.files].filter(prefix => !isForForms(prefix))
  /** When each was read last, or is being read since. */
  const begun = new WeakMap<Query, number>()
  const isDue = (query: Query): boolean => {
    const { queryKey, state } = query
    if (isRefusal(state.error) || !watched.some(prefix => partialMatchKey(queryKey, prefix))) return false
    // The dashboard's stored figures only stand in for those that couldn't be read.
    if (state.error || fields(state.data).source === 'cache') return true
    const took = state.dataUpdatedAt - (begun.get(query) ?? state.dataUpdatedAt)
    const spacing = Math.min(LONGEST_SPACING_MS, took * SPACING_PER_READING)
    return !readOnce.has(queryKey[0]) && Date.now() - state.dataUpdatedAt >= spacing
  }
  return {
    /** Hears how long each reading takes. Returns its end. */
    follow: () =>
      client.getQueryCache().subscribe(event => {
        if (event.type === 'updated' && event.action.type === 'fetch') begun.set(event.query, Date.now())
      }),
    read: (): void => {
      if (document.hidden || !navigator.onLine) return
      void client.invalidateQueries({ type: 'active', stale: true, predicate: isDue }, { cancelRefetch: false })
    },
  }
}

/**
 * After a change of the user's own: has whatever shows records of this kind read again, as an event has it for others.
 * `gone` are the keys of what is forgotten instead: it belongs to a record that is no more, or is another one now.
 */
export const refreshAfter = (
  client: QueryClient,
  kind: EventScope | keyof typeof untold,
  gone: readonly (readonly unknown[])[] = [],
): Promise<unknown> => {
  for (const queryKey of gone) client.removeQueries({ queryKey, exact: true })
  if (kind in untold) {
    const stale: readonly KeyPrefix[] = untold[kind as keyof typeof untold]
    return Promise.all(stale.map(queryKey => client.invalidateQueries({ queryKey })))
  }
  const stale = [...eventQueryKeys({ invalidate: ['dashboard'], domain: kind }), ['global-search']]
  ownChanges.noteRead(stale)
  return Promise.all(
    stale.map(queryKey =>
      client.invalidateQueries({ queryKey, refetchType: isForForms(queryKey) ? 'none' : 'active' }),
    ),
  )
}
