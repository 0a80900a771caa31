/*
 * Checks how `useVynShifts` treats a chosen shift while its list is awaited and after it came,
 * with the real store and a scripted bridge. The label of a shift and the debounced value are
 * checked here as well.
 */
import { act, cleanup, renderHook } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useAppStore } from './app-store.ts'
import { useDebouncedValue } from './debounced-value.ts'
import { erpnextSession, vynSession } from './sessions.fixture.ts'
import { vynShiftLabel } from './vyn-shift-labels.ts'
import { useVynShifts } from './vyn-shifts.ts'

const shifts = vi.fn<() => Promise<unknown>>()
const store = useAppStore.getState
const night = { id: 4, name: 'Night', start_time: '22:00', end_time: '06:00', crosses_midnight: true }

beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  // The hook reaches the bridge through `window`, so the scripted one must be there before it is
  // rendered.
  Object.assign(window, { orvanta: { vyn: { shifts } } })
})
afterEach(cleanup)

it.each([
  ['it is listed', async () => [night], 4],
  ['it is gone', async () => [], undefined],
  ['the answer is no list', async () => ({}), undefined],
  ['the read fails', () => Promise.reject(new Error('no answer')), undefined],
])('decides on a chosen shift once the list has come: %s', async (_, read, kept) => {
  let answer = () => undefined as void
  // Holds the read back until `answer` is called, which gives the test a moment when the list is
  // still awaited.
  const held = new Promise<void>(resolve => {
    answer = resolve
  })
  shifts.mockImplementation(() => held.then(read))
  store().setSession(vynSession())
  store().setFilters({ shift: 4 })
  const { result } = renderHook(useVynShifts)
  // Lets the effects run. The choice must survive this, since nothing is known about the list yet.
  await act(async () => undefined)
  expect(store().filters.shift).toBe(4)
  await act(async () => answer())
  expect(result.current.loaded).toBe(true)
  expect(store().filters.shift).toBe(kept)
})

it('offers none on ERPNext', () => {
  store().setSession(erpnextSession())
  store().setFilters({ shift: 4 })
  const { result } = renderHook(useVynShifts)
  // `loaded` is true without any request, so nobody waits for shifts that this backend does not
  // have.
  expect(result.current).toEqual({ shifts: [], loaded: true })
  expect(store().filters.shift).toBeUndefined()
})

it('names a shift with its hours', () => {
  expect(vynShiftLabel(night)).toBe('Night (22:00–06:00 +1)')
})

it('lets a value settle only after it has rested', () => {
  vi.useFakeTimers()
  const { result, rerender } = renderHook(useDebouncedValue<string>, { initialProps: '' })
  // 900 ms pass in all, but never more than 300 without a change, so the value stays empty. The
  // last 50 make it 350 at rest, and "abc" comes through.
  for (const text of ['a', 'ab', 'abc']) {
    rerender(text)
    act(() => void vi.advanceTimersByTime(300))
    expect(result.current).toBe('')
  }
  act(() => void vi.advanceTimersByTime(50))
  expect(result.current).toBe('abc')
  vi.useRealTimers()
})
