import { useCallback, useEffect, useRef } from 'react'

/** Asks, after a wait, whether the part that waited is still there. */
export const useIsShown = (): (() => boolean) => {
  const shown = useRef(false)
  useEffect(() => {
    shown.current = true
    return () => {
      shown.current = false
    }
  }, [])
  return useCallback(() => shown.current, [])
}
