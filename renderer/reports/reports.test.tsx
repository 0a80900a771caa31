/*
 * Drives both report pages through what they render, what they ask for and what they save, with a
 * scripted bridge giving the answers. Before each test the store, the bridge, the number of
 * products and the fault are set afresh. A test changes `total` or `spoil` before it renders, and
 * the answers are computed from them at the time of each request. `start` fills the store first
 * and renders afterwards, so the first request already carries the wanted filters. Only `stepDate`
 * is called directly.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { useAppStore, type WorkspaceFilters } from '../shell/index.ts'
import { erpnextSession } from '../shell/sessions.fixture.ts'
import { ProductsSoldReportPage, SalesPersonPerformancePage } from './index.ts'
import type { ProductsSoldReport } from './report-queries.ts'
import { stepDate } from './shift-window.tsx'

type Params = Record<string, string | number>

/**
 * Fixed days, so that the expected labels and file names don't depend on the day the tests run.
 */
const month = { preset: 'custom', from: '2025-03-01', to: '2025-03-31' } as const
/**
 * The name begins with "=" to show that the export puts an apostrophe before text a spreadsheet
 * would take for a formula.
 */
const sold = (place: number) => ({ itemCode: `I${place}`, itemName: '=Desk', uom: 'Nos', qtySold: 2, revenue: 10.5 })
/**
 * A night shift that ends on the next day, so its label needs "+1". Its business date is the first
 * of a month, so one step back has to cross into February.
 */
const shifts = {
  available: true,
  defaultShift: 'Night Shift',
  shifts: [
    {
      ...{ id: 'Night Shift', name: 'Night', startTime: '22:00:00', endTime: '06:00:00' },
      ...{ spansMidnight: true, currentBusinessDate: '2025-03-01' },
    },
  ],
}

let main: ReturnType<typeof scriptBridge>
const saveFile = vi.fn()
/** How many products were sold, and what is wrong with a page of them. */
let total: number
/**
 * The fields it returns replace those of a good report; an empty object leaves the report as it
 * is.
 */
let spoil: (report: ProductsSoldReport) => object

/**
 * Cuts one page out of `total` products. With 230 products and pages of 100, page 3 gets min(100,
 * 230 - 200) = 30 rows, and a page past the end gets none. The codes run on from page to page,
 * from I0 to I229, so a repeated row can be told.
 */
const productsSold = ({ page, page_size, shift }: Params) => {
  const [number, size] = [Number(page), Number(page_size)]
  const report: ProductsSoldReport = {
    rows: Array.from({ length: Math.max(0, Math.min(size, total - (number - 1) * size)) }, (_, place) =>
      sold((number - 1) * size + place),
    ),
    ...{ total, page: number, pageSize: size, currency: 'AED', untimedInvoices: 3 },
    totals: { distinctItems: total, qtySold: 2 * total, revenue: 10.5 * total },
    window: shift
      ? { mode: 'shift', shift: 'Night', start: '2025-02-28 22:00', end: '2025-03-01 06:00' }
      : { mode: 'range', from: month.from, to: month.to },
  }
  // The fault also reaches the read for the screen, not just those of the export. Faults tied to
  // page 2 or 3 leave the screen's first page intact.
  return { ...report, ...spoil(report) }
}

beforeEach(() => {
  // The second argument replaces the whole state instead of merging, so no filter or session of an
  // earlier test is left.
  useAppStore.setState(useAppStore.getInitialState(), true)
  main = scriptBridge()
  Object.assign(main.bridge.app, { saveFile })
  // The mock is shared by all tests: the reset drops its earlier calls, and also the `false` that
  // the test of the cancelled dialog leaves behind.
  saveFile.mockReset().mockResolvedValue(true)
  total = 230
  spoil = () => ({})
  // Whatever isn't the shift options is answered as products sold, so the salespeople test sets an
  // answer of its own.
  main.bridge.api.mockImplementation(async request => {
    const params = ('params' in request && request.params) as Params
    return request.path.endsWith('shift_options') ? shifts : productsSold(params)
  })
})
afterEach(cleanup)

/**
 * Two businesses with one currency: their amounts can be added up, so the report needs no chosen
 * business.
 */
const sameCurrency = erpnextSession({
  companies: ['North Wind', 'South Wind'].map(name => ({ name, currency: 'AED' })),
})

const start = (Page: () => React.ReactNode, filters: Partial<WorkspaceFilters> = {}, session = sameCurrency) => {
  act(() => {
    useAppStore.getState().setSession(session)
    useAppStore.getState().setFilters({ ...month, ...filters })
  })
  // Without this a failed read would be tried again, with a delay, before its error appeared.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  return render(
    <QueryClientProvider client={client}>
      <Page />
    </QueryClientProvider>,
  )
}
/**
 * The parameters of each request that has any, in the order they were sent. Those for the shift
 * options are among them.
 */
const asked = () =>
  main.bridge.api.mock.calls.flatMap(([request]) => ('params' in request ? [request.params as Params] : []))
const press = async (name: string) => fireEvent.click(await screen.findByRole('button', { name }))
/**
 * The header counts products only once there is an answer, so waiting for that text keeps the
 * click from coming too early.
 */
const exported = async () => {
  await screen.findByText(/^\d+ products · /)
  await press('Export')
}

it('exports the whole report as it was at the click', async () => {
  start(ProductsSoldReportPage)
  await screen.findByText('230 products · 2025-03-01 → 2025-03-31')
  // 230 products at 50 a page make 4.6, so 5 pages.
  expect(screen.getByText('Page 1 of 5')).toBeDefined()
  expect(screen.getByText('3 invoices without a posting time counted at 00:00.')).toBeDefined()
  await press('Export')
  // Changes the filter while the export is under way. The reads and the file name checked below
  // must still have the end of the month that was set at the click.
  act(() => useAppStore.getState().setFilters({ to: '2025-03-15' }))
  await screen.findByText('230 rows exported')
  // The export reads 100 rows at a time and the screen 50, which tells their requests apart. 230
  // rows take three reads.
  const reads = asked().filter(params => params.page_size === 100)
  expect(reads.map(({ page, to }) => [page, to])).toEqual([1, 2, 3].map(page => [page, month.to]))
  const file = saveFile.mock.calls[0]?.[0]
  expect(file.filename).toBe('orvanta-products-sold-all-business-locations-2025-03-01-to-2025-03-31.csv')
  const lines = file.content.split('\r\n')
  // 232 lines are the headings, 230 products and the total, with no line break at the end. The
  // total is 230 × 2 = 460 pieces and 230 × 10.5 = 2415.
  expect([lines.length, lines[1], lines.at(-1)]).toEqual([232, '"I0","\'=Desk","Nos",2,10.5', '"TOTAL","","",460,2415'])
})

it.each<[string, (report: ProductsSoldReport) => object]>([
  ['another total', ({ page = 0 }) => ({ total: 230 + page })],
  ['no total', () => ({ total: undefined })],
  ['a row twice', ({ rows, page }) => (page === 2 ? { rows: [sold(0), ...rows.slice(1)] } : {})],
  ['a short page', ({ rows, page }) => (page === 3 ? { rows: rows.slice(1) } : {})],
  ['another page', () => ({ page: 1 })],
  ['a row without a code', ({ rows }) => ({ rows: rows.map(row => ({ ...row, itemCode: '' })) })],
])('saves nothing of a report whose pages do not add up: %s', async (_name, fault) => {
  spoil = fault
  start(ProductsSoldReportPage)
  await exported()
  expect((await screen.findByRole('alert')).textContent).toMatch(/^The report export was incomplete/)
  // One bad page is enough to keep the whole file from being saved, the good pages included.
  expect(saveFile).not.toHaveBeenCalled()
})

it('refuses a report that is too long without reading it, and tells of a cancelled dialog', async () => {
  // One row more than the export allows.
  total = 5_001
  const { unmount } = start(ProductsSoldReportPage)
  await exported()
  expect((await screen.findByRole('alert')).textContent).toMatch(/^Report export is limited to 5,000 rows\./)
  // The total that came with the screen's page is enough to refuse, so no page of 100 is asked
  // for.
  expect(asked().filter(params => params.page_size === 100)).toEqual([])
  // The first page has to go before the second is rendered, or texts and buttons would be found
  // twice. The new client of `start` also makes sure that the changed total is read.
  unmount()
  total = 1
  saveFile.mockResolvedValue(false)
  start(ProductsSoldReportPage)
  await exported()
  await screen.findByText('Export canceled')
})

it.each([
  ['products', ProductsSoldReportPage],
  ['salespeople', SalesPersonPerformancePage],
])('asks for one business before it adds up the %s of several currencies', async (_, Page) => {
  // The fixture's own session has businesses with different currencies, unlike `sameCurrency`.
  start(Page, {}, erpnextSession())
  await screen.findByText('Choose a business to view this report')
  expect(screen.getByRole<HTMLButtonElement>('button', { name: 'Export' }).disabled).toBe(true)
  // Nothing at all is requested, not even the shift options, as no business is chosen.
  expect(asked()).toEqual([])
})

it('covers one shift of the chosen business, until another business is chosen', async () => {
  start(ProductsSoldReportPage)
  await screen.findByText('Choose a business location to filter by shift.')
  act(() => useAppStore.getState().setFilters({ company: 'North Wind' }))
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Shift' }))
  await user.click(await screen.findByRole('option', { name: 'Night (22:00–06:00 +1) (default)' }))
  await press('Previous business date')
  await screen.findByText('230 products · Night — 2025-02-28 22:00 → 2025-03-01 06:00 (excl.)')
  await screen.findByText('Windows reflect current shift configuration.')
  const scope = { company: 'North Wind', shift: 'Night Shift', business_date: '2025-02-28' }
  // The shift and its business date take the place of `from` and `to`. The date is one step back
  // from 2025-03-01.
  expect(asked().at(-1)).toEqual({ ...scope, page: 1, page_size: 50 })
  await press('Export')
  await waitFor(() => expect(saveFile).toHaveBeenCalled())
  expect(saveFile.mock.calls[0]?.[0].filename).toBe('orvanta-products-sold-north-wind-night-shift-2025-02-28.csv')
  // The other business offers the very same shift, and still the choice must not carry over.
  act(() => useAppStore.getState().setFilters({ company: 'South Wind' }))
  expect((await screen.findByRole('combobox', { name: 'Shift' })).textContent).toBe('No shift (date range)')
})

// A leap day, a change of year, and a text that is no date and comes back unchanged.
it.each([
  ['2024-02-28', 1, '2024-02-29'],
  ['2025-01-01', -1, '2024-12-31'],
  ['soon', 1, 'soon'],
] as const)('steps from %s by %i to %s', (day, days, next) => {
  expect(stepDate(day, days)).toBe(next)
})

it('ranks who sold, and exports what is on screen', async () => {
  // Both rows carry the same person id and figures; they differ in rank, name and source. The
  // average is 99.6 / 3 = 33.2, and the totals are twice one row.
  const person = { personId: 'a', totalSales: 3, totalAmount: 99.6, avgSale: 33.2, sharePercent: 66.66 }
  const report = {
    rows: [
      { ...person, rank: 1, personName: 'Ada', source: 'sales_team' },
      { ...person, rank: 2, personName: 'Bo', source: 'owner' },
    ],
    ...{ totals: { people: 2, totalSales: 6, totalAmount: 199.2 }, currency: 'AED', untimedInvoices: 1 },
    window: { mode: 'range', from: month.from, to: month.to },
  }
  main.bridge.api.mockResolvedValue(report)
  start(SalesPersonPerformancePage)
  await screen.findByText('1 invoice without a posting time counted at 00:00.')
  const rows = screen.getAllByRole('row').map(({ textContent }) => textContent)
  // The text of a row is its cells run together: rank 1, Ada, 3 sales, AED 100, AED 33 and 66.7%.
  // The screen rounds 99.6 to 100. The first row, left out here, holds the headings.
  expect(rows.slice(1)).toEqual([
    '1Ada3AED 100AED 3366.7%',
    '2Borecorded by3AED 100AED 3366.7%',
    'Total2 salespeople6AED 199',
  ])
  await press('Export')
  await screen.findByText('2 rows exported')
  const lines = saveFile.mock.calls[0]?.[0].content.split('\r\n')
  // The file keeps the figures unrounded, 99.6 and 66.66, where the screen shows 100 and 66.7%.
  // The slice skips the headings and Ada's row.
  expect(lines.slice(2)).toEqual(['2,"Bo","recorded by",3,99.6,33.2,66.66', '"TOTAL","2 salespeople","",6,199.2,"",""'])
})
