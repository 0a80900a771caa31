import { QueryCache, QueryClient } from '@tanstack/react-query'
import { isRefusal } from '../kit/index.ts'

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
      retry: 2,
      refetchOnWindowFocus: false,
      // The main process knows better than the page's guess whether a server can be reached.
      networkMode: 'always',
    },
    mutations: { networkMode: 'always' },
  },
})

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
