import { RefreshCw } from 'lucide-react'
import { useState } from 'react'
import { Button } from './button.tsx'
import { isRefusal } from './failure-message.ts'
import { Notice } from './notice.tsx'

/** A query's result as it is, paged or not. */
export interface Read {
  data: unknown
  error: Error | null
  isFetching: boolean
  isPlaceholderData?: boolean
  refetch: () => unknown
  isFetchNextPageError?: boolean
  fetchNextPage?: () => unknown
}

/** What is to be said beside content that stays. */
export interface ReadProblem {
  message: string
  busy: boolean
  retry: () => void
}

export interface Reading {
  /** There is nothing to show yet. */
  loading: boolean
  /** Stands in place of the content: nothing was read before, or the account may no longer see it. */
  error: Error | null
  retry: () => void
  /** The content is there, but couldn't be read anew: for a `ReadNotice` above it. */
  problem: ReadProblem | null
  /** The next page couldn't be read: for the list's `RecordListLoadMore`. */
  nextProblem: ReadProblem | null
}

/** How a screen stands with what it reads. A later failure doesn't take away what somebody is reading. */
export const useReading = (read: Read): Reading => {
  const { data, error, isFetching, isPlaceholderData = false, isFetchNextPageError = false } = read
  const kept = data !== undefined && !isPlaceholderData && !(error && isRefusal(error))
  // While it is read again, what was said stays as it was, so that nothing moves until the answer is there.
  const [stale, setStale] = useState(false)
  const nowStale = kept && error !== null && (isFetching ? stale : !isFetchNextPageError)
  if (nowStale !== stale) setStale(nowStale)

  const problem = (retry?: () => unknown): ReadProblem => ({
    message: error?.message ?? '',
    busy: isFetching,
    retry: () => void retry?.(),
  })
  return {
    loading: !kept && (isFetching || !error),
    error: kept || isFetching ? null : error,
    retry: () => void read.refetch(),
    problem: nowStale ? problem(read.refetch) : null,
    nextProblem: kept && isFetchNextPageError ? problem(read.fetchNextPage) : null,
  }
}

export const RetryButton = ({
  busy = false,
  retry,
  label,
}: {
  busy?: boolean
  retry: () => void
  /** Tells assistive technology what is tried again. */
  label?: string
}) => (
  <Button variant="text" size="small" icon={RefreshCw} aria-label={label} loading={busy} onClick={retry}>
    Try again
  </Button>
)

/** Above content that couldn't be read anew. Draws nothing while all is well. */
export const ReadNotice = ({ problem }: { problem: ReadProblem | null }) =>
  problem && (
    <Notice tone="warning" action={<RetryButton {...problem} />}>
      {problem.message}
    </Notice>
  )
