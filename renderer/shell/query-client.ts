import { type InvalidateOptions, type InvalidateQueryFilters, QueryCache, QueryClient } from '@tanstack/react-query'
import { failureKind, isRefusal } from '../kit/index.ts'
import { OwnChanges } from './own-changes.ts'

const RETRIES = 2

const isFinal = (failure: unknown): boolean =>
  isRefusal(failure) || ['unsupported', 'gone'].includes(failureKind(failure) ?? '')

/** The one cache of server data. */
export const queryClient = new QueryClient({
  queryCache: new QueryCache({
    // What the account may no longer see is not kept: a later failure of another kind would bring it back.
    onError: (failure, query) => {
      if (isRefusal(failure)) query.setState({ data: undefined, dataUpdatedAt: 0 })
    },
  }),
  defaultOptions: {
    queries: {
      staleTime: 30_000,
      // The same answer would come again, each time after all the requests that led to it.
      retry: (failures, failure) => failures < RETRIES && !isFinal(failure),
      refetchOnWindowFocus: false,
      // The main process knows better than the page's guess whether a server can be reached.
      networkMode: 'always',
    },
    mutations: { networkMode: 'always' },
  },
})

/** What the user has changed of it. */
export const ownChanges = new OwnChanges()

/** Has what has changed read again: at once what is on screen, but nothing for a window that nobody can see. */
export const readAnew = async (
  client: QueryClient,
  filters: InvalidateQueryFilters = {},
  options?: InvalidateOptions,
): Promise<void> => {
  if (document.hidden) {
    // What is being read already may have missed the change, and would count as fresh at its end: that is waited for.
    const running = { ...filters, type: 'active', fetchStatus: 'fetching' } as const
    await client.refetchQueries(running, { cancelRefetch: false })
  }
  await client.invalidateQueries(document.hidden ? { ...filters, refetchType: 'none' } : filters, options)
}

/** Reads what is on screen anew. */
export const readScreen = (client: QueryClient): void => {
  void readAnew(client, { type: 'active' })
}

/** Reads what is stale on screen, but nothing for a window that nobody can see. */
const readStale = (client: QueryClient): void => {
  if (document.hidden) return
  const isStale = ({ state }: { state: { isInvalidated: boolean } }) => state.isInvalidated
  void client.refetchQueries({ type: 'active', predicate: isStale }, { cancelRefetch: false })
}

/** A renewed session makes a new live connection, as a rule at once. */
const CONNECTION_PATIENCE_MS = 3_000

/**
 * Reads the screen anew for a renewed session: together with its new live connection, which has it read in any case,
 * since nobody told what changed before it was there. Once it has, nothing is stale any more. Returns its end.
 */
export const readScreenWhenConnected = (client: QueryClient): (() => void) => {
  void client.invalidateQueries({ refetchType: 'none' })
  const timer = window.setTimeout(() => readStale(client), CONNECTION_PATIENCE_MS)
  return () => window.clearTimeout(timer)
}

/** Reads what became stale while the window couldn't be seen, as soon as it can. Returns its end. */
export const readOnReturn = (client: QueryClient): (() => void) => {
  const returned = () => readStale(client)
  document.addEventListener('visibilitychange', returned)
  return () => document.removeEventListener('visibilitychange', returned)
}

/** Forgets everything. What screens still show then is read again, once they have drawn with the new session. */
export const emptyQueryCache = (client: QueryClient = queryClient): void => {
  const cache = client.getQueryCache()
  for (const query of cache.getAll()) {
    if (query.getObserversCount() === 0) cache.remove(query)
    else query.reset()
  }
  window.setTimeout(() => {
    void client.refetchQueries(
      { type: 'active', predicate: ({ state }) => state.status === 'pending' },
      { cancelRefetch: false },
    )
  })
}
