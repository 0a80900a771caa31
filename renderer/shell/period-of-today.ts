// A chosen preset means the calendar: "This month" ends today, whichever day that has become.

import { useEffect } from 'react'
import { useAppStore } from './app-store.ts'
import { presetRange } from './filters.ts'

const MINUTE = 60_000

const followToday = (): void => {
  const { filters, setFilters } = useAppStore.getState()
  if (filters.preset === 'custom') return
  const window = presetRange(filters.preset)
  if (window.from !== filters.from || window.to !== filters.to) setFilters(window)
}

/** Keeps the period at today's window. A long timer would lose the time that the computer sleeps, so it looks each minute. */
export const usePeriodOfToday = (): void => {
  useEffect(() => {
    const timer = window.setInterval(followToday, MINUTE)
    window.addEventListener('focus', followToday)
    document.addEventListener('visibilitychange', followToday)
    return () => {
      window.clearInterval(timer)
      window.removeEventListener('focus', followToday)
      document.removeEventListener('visibilitychange', followToday)
    }
  }, [])
}
