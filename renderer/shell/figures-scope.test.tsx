/*
 * Checks the line of text that names what narrows the figures, rendered against a session in the
 * real store and a fixed clock.
 */
import { act, cleanup, render } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useAppStore } from './app-store.ts'
import { FiguresScope } from './figures-scope.tsx'
import { vynSession } from './sessions.fixture.ts'

beforeEach(() => {
  // The label leaves out the current year, so the expected texts hold only while today is in 2026.
  vi.useFakeTimers({ now: new Date('2026-03-12T12:00') })
  act(() => useAppStore.getState().setSession(vynSession()))
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

// A year is added for 2025 but not where the label already has it. `#8` appears because more than
// one location is called Harbour.
it.each([
  [{ from: '2026-03-01', to: '2026-03-12' }, 'Mar 1–12'],
  [{ from: '2025-03-01', to: '2025-03-31', warehouse: '7' }, 'Mar 1–31, 2025 · High Street'],
  [{ from: '2025-12-28', to: '2026-01-03' }, 'Dec 28, 2025–Jan 3, 2026'],
  [{ warehouse: '8', shift: 4, customer: 'Bo' }, 'Harbour · #8 · Shift 4 · Customer “Bo”'],
  [{}, ''],
])('names what %j narrows', (filters, text) => {
  expect(render(<FiguresScope filters={filters} ofSales />).container.textContent).toBe(text)
})

it('says that sales are those of all customers only while one is chosen', () => {
  // The choice sits in the store, not in the `filters` prop: only `ofSales` makes the component
  // mention it.
  act(() => useAppStore.getState().setFilters({ customer: 'Bo' }))
  const march = { from: '2026-03-01', to: '2026-03-12' }
  expect(render(<FiguresScope filters={march} ofSales />).container.textContent).toBe('Mar 1–12 · All customers')
  expect(render(<FiguresScope filters={march} />).container.textContent).toBe('Mar 1–12')
})
