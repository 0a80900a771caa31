import { useLayoutEffect, useRef, useState } from 'react'
import { useNextPageSentinel } from '../../kit/index.ts'
import type { TranscriptEnd } from './transcript-end.ts'

/** A chat opens with its newest rows. Earlier ones follow as the reader comes near them. */
const FIRST_ROWS = 12
const MORE_ROWS = 40

/** The first row that is drawn, and what draws more of them above it. */
export const useEarlierRows = (count: number, { scroller, showJump }: Pick<TranscriptEnd, 'scroller' | 'showJump'>) => {
  const latest = Math.max(0, count - FIRST_ROWS)
  const [held, setHeld] = useState(latest)
  const start = Math.min(held, latest)
  const [counted, setCounted] = useState(count)
  if (counted !== count) {
    setCounted(count)
    // Whoever is back at the end needs the earlier rows no more, and each message would cost more with them.
    if (!showJump && count - start > FIRST_ROWS + MORE_ROWS) setHeld(latest)
  }
  const fromEnd = useRef<number | null>(null)

  const sentinel = useNextPageSentinel({
    hasNextPage: start > 0,
    isFetchingNextPage: false,
    fetchNextPage: () => {
      const area = scroller.current
      fromEnd.current = area && area.scrollTop < 1 ? area.scrollHeight : null
      setHeld(Math.max(0, start - MORE_ROWS))
    },
  })

  // At the very top the browser wouldn't keep what is read in its place.
  // biome-ignore lint/correctness/useExhaustiveDependencies: only more rows move it
  useLayoutEffect(() => {
    if (scroller.current && fromEnd.current !== null)
      scroller.current.scrollTop = scroller.current.scrollHeight - fromEnd.current
    fromEnd.current = null
  }, [start])
  return { start, sentinel }
}
