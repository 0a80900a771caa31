// What the panel of a record reads. Its keys are shared with the lists and the composers; a change event makes them
// stale.

import { useInfiniteQuery, useQuery } from '@tanstack/react-query'
import type { RecordDetail, RecordPage, StockMovementRow } from '../../shared/records.ts'
import { invoiceDraftQuery } from '../invoices/index.ts'
import {
  pageAfter,
  productFormQuery,
  type RecordTarget,
  readAgain,
  recordDetailQuery,
  useReadSinceOpened,
} from '../record-frame/index.ts'
import { businessPagesQuery, inventoryScopeParams, useAppStore } from '../shell/index.ts'

/**
 * The part of a query that the helpers here rely on, so that records, product forms and drafts can
 * all pass through `useDeciding`.
 */
export interface Read<Data> {
  data?: Data
  error: Error | null
  isSuccess: boolean
  isFetching: boolean
  dataUpdatedAt: number
  refetch: () => Promise<{ data?: Data; error: Error | null; isPending: boolean }>
}

/**
 * Joins a query with what tells whether it was read since the panel opened, and with `again` for
 * the read right before an action. `failed` goes by the error alone, so it can be true while older
 * data is still there.
 */
const useDeciding = <Data>(query: Read<Data>) => ({
  ...useReadSinceOpened(query),
  query,
  data: query.data,
  failed: query.error !== null,
  again: () => readAgain(query),
})

/** `fresh`: read at every opening, since something may be done with the record. */
export const useRecord = (target: RecordTarget, { enabled, fresh }: { enabled: boolean; fresh: boolean }) => {
  // `staleTime` comes last to override one set by `recordDetailQuery`. Spreading `false` adds
  // nothing, so without `fresh` the usual stale time holds.
  const query = useQuery({ ...recordDetailQuery(target), enabled, ...(fresh && { staleTime: 0 }) })
  // Puts the full query back in place of the narrower `Read`.
  return { ...useDeciding<RecordDetail>(query), query }
}

export const useProductForm = (id: string, enabled: boolean) =>
  useDeciding(useQuery({ ...productFormQuery(id), enabled }))

export const useInvoiceDraft = (id: string, enabled: boolean) =>
  useDeciding(useQuery({ ...invoiceDraftQuery(id), enabled }))

const MOVEMENTS_PER_PAGE = 20

/**
 * A movement that is on two pages counts once, with the values of the later page.
 */
const mergedById = (pages: readonly RecordPage<StockMovementRow>[]) =>
  new Map(pages.flatMap(({ records }) => records.map(one => [one.id, one] as const)))

export const useStockHistory = (id: string, enabled: boolean) => {
  const params = { name: id, ...inventoryScopeParams(useAppStore(state => state.filters)) }
  const query = useInfiniteQuery({
    ...businessPagesQuery(['product-stock-history'], 'product_stock_history', params, MOVEMENTS_PER_PAGE),
    initialPageParam: 1,
    // Different movements are compared with the total: counted twice, overlapping rows could reach
    // it too early and cut off the rest.
    getNextPageParam: (last, pages, page) => {
      if (last.total === undefined) return pageAfter(pages, { page, size: MOVEMENTS_PER_PAGE })
      // An empty page ends the history, whatever the total promises.
      return last.records.length === 0 || mergedById(pages).size >= last.total ? undefined : (last.page ?? page) + 1
    },
    enabled,
  })
  const pages = query.data?.pages ?? []
  const movements = [...mergedById(pages).values()]
  // The total of the last page loaded counts; without one, it's the number of movements at hand.
  return { query, movements, total: pages.at(-1)?.total ?? movements.length }
}
