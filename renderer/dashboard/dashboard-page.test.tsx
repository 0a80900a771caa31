/*
 * Tests the dashboard page as a whole against a faked bridge on window.orvanta, where api plays
 * the live service and dashboardCache the local store. The usual course is to set what the two
 * answer, render with start, and wait for text in the NET SALES article, as revenue tells one
 * snapshot from another. Answers for the first load must be set before start, because the page
 * reads as soon as it is mounted. Promises that a test resolves by hand, or that stay open, hold
 * the page in a state between two answers.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { CachedDashboardSnapshot, DashboardFilters, DashboardSnapshot } from '../../shared/dashboard.ts'
import { KnownFailure } from '../../shared/failures.ts'
import { useAppStore } from '../shell/index.ts'
import { erpnextSession, vynSession } from '../shell/sessions.fixture.ts'
import { DashboardPage } from './index.ts'
import { canUseOfflineSnapshot } from './offline-rule.ts'
import { snapshotOf } from './snapshot.fixture.ts'

/**
 * Made once for the whole module. The reset in beforeEach takes away answers and recorded calls,
 * so a test that gives api no answer gets undefined from it.
 */
const bridge = {
  api: vi.fn<(request: unknown) => Promise<unknown>>(),
  dashboardCache: {
    read: vi.fn<(filters: DashboardFilters) => Promise<CachedDashboardSnapshot | null>>(),
    write: vi.fn<(snapshot: DashboardSnapshot) => Promise<void>>(),
  },
}
/**
 * These filters go into the app store and are expected again in the request and in the snapshot
 * that is written.
 */
const period = { preset: 'custom', from: '2025-03-11', to: '2025-03-12' } as const
/**
 * With a single company the page has one currency and needn't ask for a business. The fixture's
 * own companies do lead to that question, which the test on several currencies uses.
 */
const oneCompany = [{ name: 'North Wind', currency: 'AED' }]

beforeEach(() => {
  // The fake clock keeps moving with the real one. If it stood still, timers behind queries and
  // waits would fire just when a test advanced them.
  vi.useFakeTimers({ shouldAdvanceTime: true })
  vi.resetAllMocks()
  // Has to follow the reset, which would wipe this answer too. null stands for a store that holds
  // nothing.
  bridge.dashboardCache.read.mockResolvedValue(null)
  Object.assign(window, { orvanta: bridge })
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
  // The app store is shared by the whole module, so it is replaced and not merged; otherwise a
  // company or period chosen in one test would leak into the next.
  useAppStore.setState(useAppStore.getInitialState(), true)
  useAppStore.getState().setSession(erpnextSession({ companies: oneCompany }))
  useAppStore.getState().setFilters(period)
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

/**
 * Kept outside start so that a test can invalidate queries of the page it rendered. Each start
 * makes a new client, so no cached result passes from one page to the next.
 */
let client: QueryClient
const start = () => {
  // With two retries and no delay, a failing read can be made three times in quick succession. The
  // mode 'always' lets queries run whatever the browser says about being online.
  client = new QueryClient({ defaultOptions: { queries: { retry: 2, retryDelay: 0, networkMode: 'always' } } })
  render(
    <QueryClientProvider client={client}>
      <DashboardPage />
    </QueryClientProvider>,
  )
}
/** A snapshot that is told from others by its revenue. */
const earning = (revenue: number) => snapshotOf({ profit: { ...snapshotOf().profit, revenue } })
/**
 * 3,600,000 ms is one hour, which the page words as 'about 1 hour ago'.
 */
const stored = (revenue: number): CachedDashboardSnapshot => ({
  schemaVersion: 1,
  cachedAt: new Date(Date.now() - 3_600_000).toISOString(),
  snapshot: earning(revenue),
})
/**
 * Passes as soon as the text appears, so alone it can't show that something stays. For that,
 * settle goes first, to give a wrong change the time to happen.
 */
const sales = async (text: string) =>
  vi.waitFor(() => expect(screen.getByRole('article', { name: 'NET SALES' }).textContent).toContain(text))
/** Whatever was to come has come. */
const settle = () => act(() => vi.advanceTimersByTimeAsync(1_000))

// The test holds the resolvers of api and write, so it can stop the load twice: with the stored
// figures alone, and with the live answer there but not yet written.
it('shows the stored figures until the live ones are there and stored', async () => {
  let answer = (_: unknown) => {}
  let written = () => {}
  bridge.dashboardCache.read.mockResolvedValue(stored(111))
  bridge.api.mockReturnValue(new Promise(resolve => (answer = resolve)))
  bridge.dashboardCache.write.mockReturnValue(new Promise(resolve => (written = resolve)))
  start()
  await sales('AED 111')
  expect(screen.getByText('Updating…').parentElement?.textContent).toBe('Updating… · Last updated about 1 hour ago')

  // The server names the period its own way; the store must find the snapshot by the page's filters.
  answer({ ...earning(222), filters: { preset: 'custom', from: '2025-03-11', to: '2025-03-12', company: 'All' } })
  await settle()
  expect(bridge.dashboardCache.write.mock.calls[0]?.[0]).toMatchObject({ filters: period, profit: { revenue: 222 } })
  expect(bridge.dashboardCache.write.mock.calls[0]?.[0].filters).not.toHaveProperty('company')
  // The answer has come and write has been called, yet the old figures stand until the write
  // resolves.
  await sales('AED 111')
  written()
  await sales('AED 222')
  expect(screen.getByText('Live data')).toBeDefined()
})

// The columns are the kind of failure, whether the browser is online, and the expected answer.
// 'unavailable' falls back even online, 'declined' does so offline but not online, and 'refused'
// doesn't even offline.
it.each([
  ['unavailable', true, true],
  ['declined', true, false],
  ['declined', false, true],
  ['refused', false, false],
] as const)('after a failure that is %s, online %s, may fall back to the store: %s', (kind, online, fallsBack) => {
  vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(online)
  expect(canUseOfflineSnapshot(new KnownFailure(kind, 'Could not load: no permission'))).toBe(fallsBack)
})

it('shows the stored figures while the service is away, and asks no more', async () => {
  bridge.dashboardCache.read.mockResolvedValue(stored(111))
  bridge.api.mockRejectedValue(new KnownFailure('unavailable', 'No answer.'))
  start()
  await screen.findByText('Offline snapshot')
  await sales('AED 111')
  // The client would allow two retries, so a single call shows that this kind of failure isn't
  // tried again.
  expect(bridge.api).toHaveBeenCalledOnce()

  // The service is back, but not well: the figures are still the stored ones.
  bridge.api.mockRejectedValue(new Error('Vyn could not complete this request (returned 500)'))
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await screen.findByText('Vyn could not complete this request (returned 500)')
  expect(screen.getByText('Offline snapshot')).toBeDefined()

  bridge.api.mockResolvedValue(earning(222))
  // getByRole throws on two matches, so this also checks that the offline notice gives up its own
  // button while the failure is shown.
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await sales('AED 222')
  expect(screen.queryByText('Offline snapshot')).toBeNull()
})

// The first call replaces the session and then fails with the same kind that brings up the stored
// snapshot in the test above. Later calls answer 222. Although stored figures are at hand, the
// page must end with the live ones.
it('takes no renewed session for a service that is away', async () => {
  bridge.dashboardCache.read.mockResolvedValue(stored(111))
  bridge.api.mockResolvedValue(earning(222)).mockImplementationOnce(async () => {
    useAppStore.getState().setSession(erpnextSession({ companies: oneCompany }))
    throw new KnownFailure('unavailable', 'Your Orvanta session changed. Try the operation again.')
  })
  start()
  await sales('AED 222')
  expect(screen.queryByText('Offline snapshot')).toBeNull()
})

// Each row has a name for the title and a way to start the read. The second drops its promise with
// void, so that act gets a plain synchronous callback.
it.each([
  ['the user', () => fireEvent.click(screen.getByRole('button', { name: 'Try again' }))],
  ['a change', () => void client.invalidateQueries({ queryKey: ['dashboard'] })],
])('brings back no figures that the account may no longer see when %s has them read again', async (_, readAgain) => {
  // Just the first read finds figures. Later ones get the null from beforeEach, as from a store
  // that has been emptied.
  bridge.dashboardCache.read.mockResolvedValueOnce(stored(111))
  bridge.api.mockRejectedValue(new KnownFailure('refused', 'Insufficient Privilege for Customer'))
  start()
  expect((await screen.findByRole('alert')).textContent).toContain('Insufficient Privilege for Customer')
  await sales('Data unavailable')
  // One attempt and two retries: a refusal is tried again, unlike a service that is away.
  expect(bridge.api).toHaveBeenCalledTimes(3)
  // The refusal has emptied the store. The next attempt takes its time.
  bridge.api.mockReturnValue(new Promise(() => {}))
  act(readAgain)
  // Looks right after the new read begins and again a second later, so both a brief flash and a
  // late return of the old figures would be caught.
  for (const _ of [1, 2]) {
    expect(screen.queryByText(/AED 111/)).toBeNull()
    await settle()
  }
  await sales('Loading')
})

it('keeps the figures until those of another period or a failure are there', async () => {
  let refuse = (_: Error) => {}
  bridge.api.mockResolvedValueOnce(earning(222)).mockReturnValueOnce(new Promise((_, reject) => (refuse = reject)))
  start()
  await sales('AED 222')
  expect(screen.queryByText('Updating…')).toBeNull()
  // The period alone changes here, which is why the old figures may stay. The next test changes
  // the company or the location, where they may not.
  act(() => useAppStore.getState().setFilters({ from: '2025-03-10' }))
  await settle()
  await sales('AED 222')
  expect(screen.getByText('Updating…')).toBeDefined()
  // Set before the open request is refused, so that the retries after it fail as well.
  bridge.api.mockRejectedValue(new Error('No answer.'))
  refuse(new Error('No answer.'))
  await screen.findByText('No answer.')
  await sales('Data unavailable')
})

it.each([
  ['business', { company: 'South Wind' }],
  ['location', { warehouse: 'Marina Shop' }],
])('shows no figures of one %s under the name of another', async (_, chosen) => {
  // Requests after the first stay open, so nothing new can cover up old figures that were wrongly
  // kept.
  bridge.api.mockResolvedValueOnce(earning(222)).mockReturnValue(new Promise(() => {}))
  start()
  await sales('AED 222')
  act(() => useAppStore.getState().setFilters(chosen))
  await settle()
  await sales('Loading')
  // Nor those of a period before.
  act(() => useAppStore.getState().setFilters({ from: '2025-03-10' }))
  await settle()
  await sales('Loading')
})

it('asks for a business before it adds up several currencies', async () => {
  useAppStore.getState().setSession(erpnextSession())
  start()
  await screen.findByText('Choose a business to view dashboard totals')
  await settle()
  expect(bridge.api).not.toHaveBeenCalled()
  expect(bridge.dashboardCache.read).not.toHaveBeenCalled()

  bridge.api.mockResolvedValue(earning(222))
  act(() => useAppStore.getState().setFilters({ company: 'North Wind' }))
  await sales('AED 222')
  // Comparing the whole list of calls shows that there was one request and that it carried the
  // chosen company beside the period.
  expect(bridge.api.mock.calls).toEqual([
    [
      {
        method: 'GET',
        path: '/api/method/orvanta.desktop_api.dashboard',
        params: { ...period, company: 'North Wind' },
      },
    ],
  ])
})

// The promise resolves, so the failure has to come from the shape of the answer and not from the
// call.
it('treats an answer that is no dashboard as a failed load', async () => {
  bridge.api.mockResolvedValue({ cashflow: {} })
  start()
  expect((await screen.findByRole('alert')).textContent).toContain('Orvanta could not load this data')
})

/**
 * textContent joins neighbouring elements without a space, which is why labels and amounts touch
 * in the patterns below.
 */
const panel = (name: string) => screen.getByRole('region', { name }).textContent

it('shows each back end what it measures', async () => {
  const { invoices } = snapshotOf()
  bridge.api.mockResolvedValue(snapshotOf({ invoices: { ...invoices, dueToday: 0 }, topCustomers: [] }))
  start()
  await sales('AED 400')
  // 300 of 400 is 75%. The other 100 is split into 60 not yet due, 0 due today and 40 past due,
  // and the $ makes sure that no further row follows.
  expect(panel('Invoice Payments')).toMatch(
    /300\.00\/ AED 400\.00.*75%.*Not yet due.*60\.00Due today.*0\.00Past due.*40\.00$/,
  )
  expect(panel('Expense claims')).toMatch(/AED 30\.00.*33%PaidAED 10\.00UnpaidAED 20\.00$/)
  // Three equal shares still add up to 100.0.
  expect(panel('Expense distribution')).toMatch(/Fuel33\.4%.*Rent33\.3%.*Tea33\.3%/)
  expect(panel('Top customers')).toContain('No top customers')
  // The first page has to go before the second is rendered, or the queries by name would find two
  // of each panel.
  cleanup()

  useAppStore.getState().setSession(vynSession())
  const { cashflow, expenses } = snapshotOf()
  bridge.api.mockResolvedValue(
    snapshotOf({
      cashflow: { ...cashflow, balanceKind: 'movement', currentBalance: -5 },
      expenses: { ...expenses, source: 'vynTransactions', payments: null },
      topCustomers: [],
    }),
  )
  start()
  await vi.waitFor(() =>
    expect(screen.getByRole('article', { name: 'NET CASH MOVEMENT' }).textContent).toContain('AED -5'),
  )
  // Without views by due date the same 100 (60 + 40) is one outstanding sum, with nothing after
  // it.
  expect(panel('Invoice Payments')).toMatch(/Payment statusOutstandingAED 100\.00$/)
  expect(panel('Expenses')).toContain('Expense payment data unavailable')
  expect(panel('Purchase payments')).not.toContain('timeline')
  // There were sales, after all.
  expect(panel('Top customers')).toContain('Top customers unavailable')
})

// The lists are empty either way, so the wording has to follow from availability. The unseen areas
// are spread last to win over those of the fixture.
it('says to whoever may see no sales or purchases that there is no list, not that there were none', async () => {
  const { availability } = snapshotOf()
  const none = { trendingProducts: [], topCustomers: [], topSuppliers: [] }
  const unseen = { revenue: 'unavailable', purchases: 'unavailable' } as const
  bridge.api.mockResolvedValue(snapshotOf({ ...none, availability: { ...availability, ...unseen } }))
  start()
  await sales('Data unavailable')
  for (const name of ['Trending Products', 'Top customers', 'Top suppliers'])
    expect(panel(name)).toContain(`${name} unavailable`)
})
