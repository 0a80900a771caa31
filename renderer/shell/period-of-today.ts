// A chosen preset means the calendar: "This month" ends today, whichever day that has become.

import { useAppStore } from './app-store.ts'
import { presetRange } from './filters.ts'
import { usePassingTime } from './passing-time.ts'

const followToday = (): void => {
  const { filters, setFilters } = useAppStore.getState()
  if (filters.preset === 'custom') return
  const window = presetRange(filters.preset)
  if (window.from !== filters.from || window.to !== filters.to) setFilters(window)
}

/** Keeps the period at today's window. */
export const usePeriodOfToday = (): void => usePassingTime(followToday)
