import { type RefObject, useCallback, useMemo, useRef, useState } from 'react'

/** Within this distance the reader counts as being at the end. */
const NEAR = 72

export interface TranscriptEnd {
  scroller: RefObject<HTMLDivElement | null>
  /** The reader is elsewhere and may want to come back. */
  showJump: boolean
  onScroll: () => void
  /** The transcript has changed: its end stays in view, unless the reader is elsewhere. */
  follow: (how?: { instant: boolean }) => void
  /** From now on the end stays in view; `instant` says how the next change gets there. */
  showEnd: (how?: { instant: boolean }) => void
  jumpToLatest: () => void
  /** Stays at the end when the composer below grows or the window changes. Returns its stop. */
  watchSize: () => () => void
}

const movesLittle = () => window.matchMedia?.('(prefers-reduced-motion: reduce)').matches

/** Keeps the newest message in view for as long as the reader stays there. */
export const useTranscriptEnd = (): TranscriptEnd => {
  const scroller = useRef<HTMLDivElement>(null)
  const reader = useRef({ isAtEnd: true, isInstant: false, isLeaving: false, top: 0 })
  const [showJump, setShowJump] = useState(false)

  const scroll = useCallback((instant: boolean) => {
    const area = scroller.current
    if (!area?.scrollTo) return
    const isFar = area.scrollHeight - area.scrollTop > 3 * area.clientHeight
    const behavior = instant || isFar || movesLittle() ? 'instant' : 'smooth'
    area.scrollTo({ top: area.scrollHeight, behavior })
  }, [])

  const actions = useMemo(() => {
    const distance = () => {
      const area = scroller.current
      return area ? area.scrollHeight - area.scrollTop - area.clientHeight : 0
    }
    const showEnd: TranscriptEnd['showEnd'] = how => {
      Object.assign(reader.current, { isAtEnd: true, isLeaving: false }, how && { isInstant: how.instant })
      setShowJump(false)
    }
    return {
      showEnd,
      follow: ({ instant } = { instant: false }) => {
        const { isInstant, isLeaving } = reader.current
        // A hand that moves up slowly must not be pulled back with every word that comes.
        const isHeld = instant && isLeaving
        if (isHeld) reader.current.isAtEnd &&= distance() <= NEAR
        setShowJump(!reader.current.isAtEnd)
        if (isHeld || !reader.current.isAtEnd) return
        scroll(instant || isInstant)
        reader.current.isInstant = false
      },
      onScroll: () => {
        const area = scroller.current
        if (!area) return
        const { isAtEnd, top } = reader.current
        const isNear = distance() <= NEAR
        if (area.scrollTop !== top) reader.current.isLeaving = area.scrollTop < top && distance() > 1
        // On the way down nobody leaves the end: it has only moved on meanwhile.
        reader.current.isAtEnd = isNear || (isAtEnd && area.scrollTop >= top)
        reader.current.top = area.scrollTop
        setShowJump(!reader.current.isAtEnd)
      },
      jumpToLatest: () => {
        showEnd()
        scroll(false)
      },
      watchSize: () => {
        const observer = new ResizeObserver(() => {
          if (reader.current.isAtEnd) scroll(true)
        })
        if (scroller.current) observer.observe(scroller.current)
        return () => observer.disconnect()
      },
    } satisfies Partial<TranscriptEnd>
  }, [scroll])

  return { scroller, showJump, ...actions }
}
