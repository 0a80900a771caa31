import { useEffect } from 'react'

const MINUTE = 60_000

/** For what the time of day decides. A long timer would lose the time that the computer sleeps, so `look` runs each minute. */
export const usePassingTime = (look: () => void): void => {
  useEffect(() => {
    const timer = window.setInterval(look, MINUTE)
    window.addEventListener('focus', look)
    document.addEventListener('visibilitychange', look)
    return () => {
      window.clearInterval(timer)
      window.removeEventListener('focus', look)
      document.removeEventListener('visibilitychange', look)
    }
  }, [look])
}
