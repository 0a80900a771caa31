// @vitest-environment jsdom
import { cleanup, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useAppStore } from './app-store.ts'
import { presetRange } from './filters.ts'
import { usePassingTime } from './passing-time.ts'
import { usePeriodOfToday } from './period-of-today.ts'

const store = useAppStore.getState
const held = () => {
  const { preset, from, to } = store().filters
  return `${preset} ${from} ${to}`
}

beforeEach(() => {
  vi.useFakeTimers()
  // Thirty seconds before midnight at the end of March, so that one minute later both the day and
  // the month have changed.
  vi.setSystemTime(new Date(2026, 2, 31, 23, 59, 30))
  useAppStore.setState(useAppStore.getInitialState(), true)
})
afterEach(() => {
  // Unmounts while the fake timers still stand, since the hook's interval was made with them.
  cleanup()
  vi.useRealTimers()
})

it('moves a preset on when the day changes and when the window comes back, but no chosen dates', () => {
  store().setFilters(presetRange('this_month'))
  const { unmount } = renderHook(usePeriodOfToday)
  const before = store().filters
  window.dispatchEvent(new Event('focus'))
  // The very same object: a look that finds the window unchanged sets nothing.
  expect(store().filters).toBe(before)
  vi.advanceTimersByTime(60_000)
  expect(held()).toBe('this_month 2026-04-01 2026-04-01')

  // Its timers stood still while the computer slept. Then the clock is set back.
  for (const day of ['03', '02']) {
    // Moves the clock without running a timer. The next tick finds a jump of more than a minute,
    // forwards to the 3rd, then backwards to the 2nd.
    vi.setSystemTime(new Date(`2026-04-${day}T08:00`))
    vi.advanceTimersByTime(1_000)
    expect(held()).toBe(`this_month 2026-04-01 2026-04-${day}`)
  }
  vi.setSystemTime(new Date(2026, 3, 3, 8))
  window.dispatchEvent(new Event('focus'))
  expect(held()).toBe('this_month 2026-04-01 2026-04-03')

  // Without a `to` of its own it keeps the 3rd, which must still stand on the 4th.
  store().setFilters({ preset: 'custom', from: '2026-04-03' })
  vi.setSystemTime(new Date(2026, 3, 4, 8))
  document.dispatchEvent(new Event('visibilitychange'))
  expect(held()).toBe('custom 2026-04-03 2026-04-03')

  unmount()
  expect(vi.getTimerCount()).toBe(0)
})

it('looks each minute, but soon again while a woken computer has no network yet', () => {
  const look = vi.fn<() => void>()
  renderHook(() => usePassingTime(look))
  const onLine = vi.spyOn(navigator, 'onLine', 'get')
  // Offline, the look at 60 s counts as made 55 s ago, so 5 s more bring the next. Online it takes
  // the full minute, 59 s and 1 s.
  for (const [isOnLine, after, looks] of [
    [false, 60_000, 1],
    [true, 5_000, 2],
    [true, 59_000, 2],
    [true, 1_000, 3],
  ] as const) {
    onLine.mockReturnValue(isOnLine)
    vi.advanceTimersByTime(after)
    expect(look).toHaveBeenCalledTimes(looks)
  }
  onLine.mockRestore()
})
