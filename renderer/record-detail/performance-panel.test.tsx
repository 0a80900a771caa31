/*
 * Tests the performance panel against a scripted bridge: what it shows and links, which periods it
 * asks for, and that it refuses figures of another record. Each test scripts the answer first,
 * then calls `start`, and reads the page or the recorded requests. The account lacks the right to
 * purchases throughout.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { useAppStore } from '../shell/index.ts'
import { erpnextSession, everyPermission } from '../shell/sessions.fixture.ts'
import { RecordPerformancePanel } from './performance-panel.tsx'

let main: ReturnType<typeof scriptBridge>
beforeEach(() => {
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      unobserve() {}
      disconnect() {}
    },
  )
  // `true` replaces the whole state instead of merging into it, so no filters or session of an
  // earlier test remain.
  useAppStore.setState(useAppStore.getInitialState(), true)
  // With this right gone, the purchase among the recent documents must appear without a link.
  const permissions = everyPermission.filter(name => name !== 'purchases')
  act(() => useAppStore.getState().setSession(erpnextSession({ permissions })))
  main = scriptBridge()
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

/**
 * Holds the edge cases on purpose: an amount beyond the whole numbers that a JavaScript number
 * holds exactly, a series without points, and a document without a reference.
 */
const performance = (period: { from: string; to: string }, id = '012') => ({
  entity: { type: 'item', id },
  currency: { code: 'AED', scale: 2 },
  scope: { location_ids: [], limited_by_permissions: false },
  period: { ...period, timezone: 'Asia/Dubai' },
  metrics: [
    { key: 'a', label: 'Stock', value: '3.50', unit: 'quantity', basis: 'current', as_of: '2026-05-01T10:20:30.123Z' },
  ],
  series: [
    { key: 's', label: 'Huge', unit: 'money', points: [{ date: '2026-04', value: '9007199254740993.005' }] },
    { key: 'n', label: 'None', unit: 'count', points: [] },
  ],
  recent_documents: [
    { id: '1', resource: 'invoices', reference: 'S/1', date: '2026-05-01', total: '5', status: 'Paid' },
    { id: '2', resource: 'purchases', reference: '', date: '2026-05-01', total: '6', status: 'Paid' },
  ],
  unavailable: ['Margins'],
})
/**
 * 364 days apart, so the start can move back by one day and still be within the limit of 365.
 */
const year = { from: '2025-06-01', to: '2026-05-31' }

const start = () => {
  // An answer stays fresh for 30 seconds, so going back to a period already read sends nothing.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
  render(
    <QueryClientProvider client={client}>
      <RecordPerformancePanel domain="inventory" id="012" />
    </QueryClientProvider>,
  )
}
const field = (name: RegExp) => screen.getByLabelText<HTMLInputElement>(name)
const apply = () => screen.getByRole<HTMLButtonElement>('button', { name: 'Apply' })
const asked = () => main.bridge.api.mock.calls.map(([request]) => 'params' in request && request.params)

it('shows what is known exactly, and links only to what the account may open', async () => {
  main.bridge.api.mockResolvedValue(performance(year))
  start()
  await screen.findByText('As of 2026-05-01 10:20:30 UTC')
  // Too large for a bar, not for the table.
  const months = screen.getAllByText('View monthly values').map(one => one.closest('details'))
  // Both tables are open as neither series has a chart. The amount ends in 993.01: rounded from
  // its text, since a number would already have lost the last digits.
  expect(months.map(one => [one?.open, one?.textContent?.replace('View monthly values', '')])).toEqual([
    [true, 'MonthHuge2026-04AED 9,007,199,254,740,993.01'],
    [true, 'No monthly values in this period.'],
  ])
  expect(screen.getAllByRole('link').map(link => link.getAttribute('href'))).toEqual(['#/sales/1'])
  expect(screen.getByText('2').closest('a')).toBeNull()
})

it('asks for a period of a year at most, and goes back to the own one of the server', async () => {
  // Answers with the period asked for, or with the server's own one when none is given.
  main.bridge.api.mockImplementation(async request => {
    const { from, to } = ('params' in request ? request.params : {}) as Partial<typeof year>
    return performance(from && to ? { from, to } : year)
  })
  start()
  // Waits for both: the fields are filled, and no read is under way that would keep Apply
  // disabled.
  await waitFor(() => expect([field(/from date/).value, apply().disabled]).toEqual([year.from, false]))
  // 366 days before the end is one too many; the next day, 365 before it, is allowed.
  fireEvent.change(field(/from date/), { target: { value: '2025-05-30' } })
  expect(apply().disabled).toBe(true)
  fireEvent.change(field(/from date/), { target: { value: '2025-05-31' } })
  fireEvent.click(apply())
  fireEvent.click(await screen.findByRole('button', { name: 'Last 12 months' }))
  await waitFor(() => expect(field(/from date/).value).toBe(year.from))
  const item = { domain: 'inventory', name: '012' }
  // Two requests, not three: the return to the first period is served from the cache.
  expect(asked()).toEqual([item, { ...item, from: '2025-05-31', to: year.to }])
})

it('shows no figures of another record', async () => {
  // `12` and `012` are equal as numbers, but not as ids.
  main.bridge.api.mockResolvedValue(performance(year, '12'))
  start()
  await screen.findByText('The performance data belongs to a different record. Refresh and try again.')
  expect(screen.queryByText('Margins')).toBeNull()
})
