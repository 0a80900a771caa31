// The dashboard's data: the live figures, the stored ones that stand in for them, and the activity feed.
//
// A change event makes every key under "dashboard" and "dashboard-activity" stale. So does every change
// of the user's own.

import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useRef } from 'react'
import type { DashboardFilters, DashboardSnapshot, DashboardTransaction } from '../../shared/dashboard.ts'
import { KnownFailure } from '../../shared/failures.ts'
import { isRecord } from '../../shared/plain-checks.ts'
import type { RecordPage } from '../../shared/records.ts'
import { desktopBridge } from '../desktop-bridge.ts'
import { isRefusal, type ReadProblem, useReading } from '../kit/index.ts'
import { useEndlessRecords } from '../record-frame/index.ts'
import { filterParams, readBusiness, seesNoLess, useAppStore, type WorkspaceFilters } from '../shell/index.ts'
import { canUseOfflineSnapshot } from './offline-rule.ts'

export interface DashboardResult {
  snapshot: DashboardSnapshot
  source: 'live' | 'cache'
  /** When the figures were made, or stored. */
  updatedAt: string
}

const liveKey = (filters: DashboardFilters) => ['dashboard', filters]
const storedKey = (filters: DashboardFilters) => ['stored-dashboard', filters]

const readStored = async (filters: DashboardFilters): Promise<DashboardResult | null> => {
  try {
    const entry = await desktopBridge().dashboardCache.read(filters)
    return entry ? { snapshot: entry.snapshot, source: 'cache', updatedAt: entry.cachedAt } : null
  } catch {
    // A store that can't be read holds nothing for us.
    return null
  }
}

const store = async (snapshot: DashboardSnapshot): Promise<void> => {
  try {
    await desktopBridge().dashboardCache.write(snapshot)
  } catch {
    // The figures are good all the same; there will only be none to show offline.
  }
}

/** Whether the blocks that every dashboard has are there. What is in them is for the screen to judge. */
const isDashboard = (answer: unknown): answer is DashboardSnapshot => {
  if (!isRecord(answer)) return false
  const { cashflow, invoices, expenses, profit, purchases, stock } = answer
  return (
    isRecord(cashflow) &&
    [cashflow.moneyIn, cashflow.moneyOut, profit].every(isRecord) &&
    [invoices, expenses, ...(purchases ? [purchases] : [])].every(block => isRecord(block) && isRecord(block.total)) &&
    isRecord(stock) &&
    [
      cashflow.points,
      stock.alerts,
      answer.trendingProducts,
      answer.topCustomers,
      answer.topSuppliers,
      answer.recentTransactions,
    ].every(Array.isArray)
  )
}

const loadDashboard = async (filters: DashboardFilters): Promise<DashboardResult> => {
  const { session } = useAppStore.getState()
  try {
    const answer = await readBusiness('dashboard', filterParams(filters))
    if (!isDashboard(answer)) throw new KnownFailure('unavailable', 'Orvanta could not load this data')
    // Stored under the filters that the page asks the store with, however the server wrote them.
    const snapshot = { ...answer, filters: { ...filters } }
    // Another account may have come meanwhile; the figures are not its own.
    if (seesNoLess(session, useAppStore.getState().session)) await store(snapshot)
    return { snapshot, source: 'live', updatedAt: snapshot.generatedAt }
  } catch (failure) {
    // A session that was renewed meanwhile has its request refused: that isn't a service out of reach.
    const isSame = useAppStore.getState().session === session
    const stored = isSame && canUseOfflineSnapshot(failure) ? await readStored(filters) : null
    if (stored) return stored
    throw failure
  }
}

interface DashboardView {
  result?: DashboardResult
  /** Stands in place of the figures. */
  error: Error | null
  /** There may still be something to show. */
  loading: boolean
  /** The figures only stand in until those that were asked for are there. */
  updating: boolean
  /** The figures are there, but couldn't be read anew. */
  problem: ReadProblem | null
  /** The figures come from the store: the last reading that succeeded found the service away. */
  offline: Omit<ReadProblem, 'message'> | null
  retry: () => void
}

/** The frame names both, and so the figures below it must be theirs. */
const isSamePlace = (left: DashboardFilters, right: DashboardFilters): boolean =>
  left.company === right.company && left.warehouse === right.warehouse

/**
 * The figures for these filters: the stored ones until the live ones are there. Until either can be had, those of another
 * period stay, and with them the place that somebody has scrolled to. `account` tells whose they are.
 */
export const useDashboard = (filters: DashboardFilters, account: string | null, enabled: boolean): DashboardView => {
  const client = useQueryClient()
  const live = useQuery({ queryKey: liveKey(filters), queryFn: () => loadDashboard(filters), enabled })
  // Read anew each time: other filters, or another day, may have left a newer snapshot.
  const stored = useQuery({
    queryKey: storedKey(filters),
    queryFn: () => readStored(filters),
    enabled,
    staleTime: 0,
    gcTime: 0,
  })
  const { error, problem } = useReading(live)
  const result = live.data ?? stored.data ?? undefined

  const before = useRef<{ account: string | null; result: DashboardResult }>(null)
  useEffect(() => {
    if (error || !enabled) before.current = null
    else if (result) before.current = { account, result }
  })
  // A later reading must not show for its while what the account may no longer see.
  const refused = error !== null && isRefusal(error)
  useEffect(() => {
    if (refused) client.setQueryData(storedKey(filters), null)
  }, [refused, client, filters])
  const last = before.current?.account === account ? before.current.result : undefined
  const held = last && isSamePlace(last.snapshot.filters, filters) ? last : undefined

  return {
    result: result ?? held,
    error,
    loading: live.isPending || stored.isPending,
    updating: !live.data,
    problem,
    offline: live.data?.source === 'cache' ? { busy: live.isFetching, retry: () => void live.refetch() } : null,
    retry: () => {
      // What the store held may be gone too: it is cleared once the account may no longer see the figures.
      void client.resetQueries({ queryKey: storedKey(filters), exact: true })
      void client.resetQueries({ queryKey: liveKey(filters), exact: true })
    },
  }
}

/** Ids are told apart only within their kind. */
export interface ActivityEntry {
  id: string
  transaction: DashboardTransaction
}

const entriesOf = ({ records }: RecordPage<DashboardTransaction>): ActivityEntry[] =>
  records.map(transaction => ({ id: `${transaction.type} ${transaction.id}`, transaction }))

export const useActivity = (filters: WorkspaceFilters) =>
  useEndlessRecords({ endpoint: 'dashboard_activity', params: filterParams(filters) }, entriesOf)
