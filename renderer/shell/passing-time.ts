import { useEffect } from 'react'

const SECOND = 1_000
const MINUTE = 60_000

/**
 * For what the time of day decides: `look` runs each minute. A timer loses the time that the computer sleeps, so a short
 * one asks the clock. A computer that wakes finds its network some seconds later, and what needs it looks again then.
 */
export const usePassingTime = (look: () => void): void => {
  useEffect(() => {
    let looked = Date.now()
    const ask = () => {
      const now = Date.now()
      // The clock may also have been set back.
      if (Math.abs(now - looked) < MINUTE) return
      looked = navigator.onLine ? now : now - MINUTE + 5 * SECOND
      look()
    }
    const timer = window.setInterval(ask, SECOND)
    window.addEventListener('focus', look)
    document.addEventListener('visibilitychange', look)
    return () => {
      window.clearInterval(timer)
      window.removeEventListener('focus', look)
      document.removeEventListener('visibilitychange', look)
    }
  }, [look])
}
