import { useCallback } from 'react'
import { useOneRun } from './one-run.ts'

/**
 * For the `sentinelRef` of an infinite list: fetches the next page when the list's end comes near. Takes the result of
 * the paged query as it is. After a failure the user decides when to go on.
 */
export const useNextPageSentinel = ({
  hasNextPage,
  isFetchingNextPage,
  isFetching = isFetchingNextPage,
  isFetchNextPageError = false,
  fetchNextPage,
}: {
  hasNextPage: boolean
  isFetchingNextPage: boolean
  /** The next page waits while others are read anew: it would end that, and the list would pass for fresh. */
  isFetching?: boolean
  isFetchNextPageError?: boolean
  fetchNextPage: () => unknown
}) =>
  useCallback(
    (sentinel: HTMLElement | null) => {
      if (!sentinel || !hasNextPage || isFetching || isFetchNextPageError) return
      const observer = new IntersectionObserver(
        entries => {
          if (entries.some(({ isIntersecting }) => isIntersecting)) fetchNextPage()
        },
        // The page scrolls inside the window, whose own margin wouldn't count.
        { scrollMargin: '180px' },
      )
      observer.observe(sentinel)
      return () => observer.disconnect()
    },
    [hasNextPage, isFetching, isFetchNextPageError, fetchNextPage],
  )

/**
 * For a button that reads the next page. Another reading under way comes to its end first: the next page would end it, and
 * the list would pass for fresh.
 */
export const useNextPageRun = (query: {
  isFetching: boolean
  isFetchingNextPage: boolean
  refetch: (options: { cancelRefetch: false }) => Promise<unknown>
  fetchNextPage: () => Promise<unknown>
}) => {
  const { running, run } = useOneRun('')
  const loadMore = () =>
    run(async () => {
      if (query.isFetching) await query.refetch({ cancelRefetch: false })
      await query.fetchNextPage()
    })
  return { running: running || query.isFetchingNextPage, loadMore }
}
