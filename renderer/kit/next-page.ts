import { useCallback } from 'react'

/**
 * For the `sentinelRef` of an infinite list: fetches the next page when the list's end comes near. Takes the result of
 * the paged query as it is.
 */
export const useNextPageSentinel = ({
  hasNextPage,
  isFetchingNextPage,
  fetchNextPage,
}: {
  hasNextPage: boolean
  isFetchingNextPage: boolean
  fetchNextPage: () => unknown
}) =>
  useCallback(
    (sentinel: HTMLElement | null) => {
      if (!sentinel || !hasNextPage || isFetchingNextPage) return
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
    [hasNextPage, isFetchingNextPage, fetchNextPage],
  )
