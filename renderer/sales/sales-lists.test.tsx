/*
 * Renders the invoice and payment pages against a scripted bridge and checks what they show, what
 * they ask for and where they lead. The mocked API notes each request in `asked` and answers by
 * the last part of its path, out of variables that a test may change before it renders or clicks.
 * The hooks put the store, the path and most of those variables back between tests. `show` sets
 * the session first and then renders with a new query client, so that no cached answer passes from
 * one test to the next.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import type { ReactElement } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RendererApiRequest } from '../../shared/api-request.ts'
import { scriptListEnd } from '../kit/list-end.fixture.ts'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { navigate, pathname, presetRange, useAppStore } from '../shell/index.ts'
import { erpnextSession, vynSession } from '../shell/sessions.fixture.ts'
import { PurchaseInvoicesPage, SalesInvoicesPage, WalletListPage } from './index.ts'

/**
 * Requests in the order they were made. A test empties it halfway when only the later ones matter.
 */
let asked: { name: string; params: Record<string, unknown> }[]
/**
 * The answer to `record_detail`, which a download asks for first. The hooks don't reset it, so
 * each test that downloads has to set it.
 */
let recordDetail: () => unknown
const savePdf = vi.fn<(input: unknown) => Promise<boolean>>()
let records: object[]

/**
 * Amounts are shown without a fraction, so the 3.5 here is expected as AED 4.
 */
const summary = { currency: 'AED', paid: 5, due: 3.5, overdue: 1, total: 9.5 }
/**
 * What is overdue and what is due today are kept apart, so that the figure Due has to add 1 and 4.
 * One test changes `availability`, which is why beforeEach sets it again.
 */
const dashboard = {
  currency: 'AED',
  availability: { invoices: 'measured' },
  invoices: { paid: 7, notYetDue: 2, overdue: 1, dueToday: 4, outstanding: 3, total: { value: 1234.5 } },
}

beforeEach(() => {
  navigate('/sales/invoices')
  // `true` replaces the whole state instead of merging into it, so that nothing a former test
  // added stays behind.
  useAppStore.setState(useAppStore.getInitialState(), true)
  scriptListEnd()
  const { bridge } = scriptBridge()
  asked = []
  dashboard.availability.invoices = 'measured'
  records = [{ id: 'A/1', title: 'ada', subtitle: '', status: 'Paid', date: '2026-03-09', amount: 1250.5 }]
  bridge.api.mockImplementation(async (request: RendererApiRequest) => {
    // A path that ends in `.list_records` becomes 'list_records'.
    const name = request.path.split('.').at(-1) ?? ''
    asked.push({ name, params: ('params' in request && request.params) as Record<string, unknown> })
    if (name === 'record_detail') return recordDetail()
    if (name === 'dashboard') return dashboard
    // Whatever isn't named above is taken for a list. Its total equals the number of records, so
    // the one page is all there is.
    return name === 'purchase_invoice_summary' ? summary : { records, total: records.length, page: 1, pageSize: 20 }
  })
  Object.assign(bridge, { documents: { savePdf } })
  // mockReset drops the former calls and answers, so that the counts of calls below start from
  // nothing.
  savePdf.mockReset().mockResolvedValue(false)
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
  // One test sets the date; without this the later ones would run on that day too.
  vi.useRealTimers()
})

const show = (page: ReactElement, session = vynSession()) => {
  // Comes before the render, so that the very first queries already know their back end.
  act(() => useAppStore.getState().setSession(session))
  // By default a failed query is tried again with growing pauses, and a test of a failure would
  // wait for that.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  return render(<QueryClientProvider client={client}>{page}</QueryClientProvider>)
}
/**
 * Label, value and note of a cell run together without a space, as in 'DueAED 5'.
 */
const figures = () => [...document.querySelectorAll('dl > div')].map(cell => cell.textContent)
/**
 * Looks from the end, because each change of the view asks for the list again.
 */
const lastView = () => asked.findLast(({ name }) => name === 'list_records')?.params.invoice_view
const tabs = () => screen.getAllByRole('tab').map(tab => tab.textContent)

it('asks for one business before it adds up several currencies, and names what both back ends tell apart', async () => {
  show(<SalesInvoicesPage />, erpnextSession())
  await screen.findByText('Choose a business in the header to view invoice totals in its currency.')
  await screen.findByRole('button', { name: 'Open sales invoice A/1 for ada' })
  // No `dashboard` among the requests: the query for the totals stays disabled until a business is
  // chosen.
  expect(asked.map(({ name }) => name)).toEqual(['list_records'])
  fireEvent.click(screen.getByRole('tab', { name: 'Not yet due' }))
  expect(lastView()).toBe('not_yet_due')
  // Naming a company enables the totals. The total of 1234.5 then appears rounded as 1,235.
  act(() => useAppStore.getState().setFilters({ company: 'North Wind' }))
  await screen.findByText('1,235')
  expect(figures()).toEqual(['Payment receivedAED 7', 'Not yet dueAED 2', 'DueAED 5', 'TotalAED 1,235'])

  // The view that was chosen doesn't exist there.
  act(() => useAppStore.getState().setSession(vynSession()))
  await waitFor(() => expect(tabs()).toEqual(['Paid', 'Outstanding', 'All']))
  expect(lastView()).toBe('all')
  // Outstanding is read from its own field, 3, and isn't the sum of the figures it replaces.
  await waitFor(() => expect(figures()).toEqual(['Payment receivedAED 7', 'OutstandingAED 3', 'TotalAED 1,235']))
})

it('takes totals that nobody could measure for no zeros', async () => {
  // The answer still carries the amounts 7, 3 and 1234.5, so the dashes can only come from this
  // word.
  dashboard.availability.invoices = 'unavailable'
  show(<SalesInvoicesPage />)
  await screen.findByText('Total')
  await waitFor(() => expect(figures()).toEqual(['Payment received—', 'Outstanding—', 'Total—']))
})

it('marks invoices that nobody owes', async () => {
  // The ids become D, C and P, the first letters of the statuses. 'draft' comes in lower case and
  // is still expected to be marked as Draft.
  records = ['draft', 'Cancelled', 'Paid'].map(status => ({ ...records[0], id: status[0]?.toUpperCase(), status }))
  show(<SalesInvoicesPage />)
  await screen.findByText('#P')
  const numbers = ['#D', '#C', '#P'].map(number => screen.getByText(number).parentElement?.textContent)
  // The mark stands beside the number; a paid invoice has none there.
  expect(numbers).toEqual(['#DDraft', '#CCancelled', '#P'])
})

it('adds up no purchases in several currencies', async () => {
  show(<PurchaseInvoicesPage allowOutput />, erpnextSession())
  await screen.findByText('Choose a business in the header to view invoice totals in its currency.')
  await screen.findByRole('button', { name: 'Open purchase invoice A/1 for ada' })
  // `purchase_invoice_summary` must be missing here, as `dashboard` is for sales.
  expect(asked.map(({ name }) => name)).toEqual(['list_records'])
})

it('lists purchases without a download where there is none', async () => {
  show(<PurchaseInvoicesPage allowOutput={false} />)
  const row = await screen.findByText('#A/1')
  // In order: the initial, the supplier, the day, the number and 1250.5 rounded to AED 1,251.
  expect(row.closest('[role=row]')?.textContent).toBe('AadaMar 9, 2026#A/1AED 1,251')
  expect(screen.queryByRole('button', { name: 'Download A/1' })).toBeNull()
  // The second figure, of a back end without due-date views. Its note ends in a space because an
  // icon without text follows.
  expect(figures()[1]).toBe('OutstandingAED 4Unpaid purchase invoice value ')
  fireEvent.click(row)
  // The slash within the id is encoded, so that the id remains a single part of the path.
  expect(pathname()).toBe('/purchases/A%2F1')
})

it('filters no purchases by a customer, and takes a filtered list for no new business', async () => {
  records = []
  // Without fake timers this changes the date alone, so that waiting for elements still works.
  // Months count from 0: this is March 20, and the period ends there.
  vi.setSystemTime(new Date(2026, 2, 20))
  useAppStore.getState().setFilters(presetRange('this_month'))
  const { unmount } = show(<SalesInvoicesPage />)
  await screen.findByText(/your very first transaction/)
  // The list is as empty as before, but now filters may be the reason, so the text has to change.
  act(() => useAppStore.getState().setFilters({ customer: 'ada', shift: 7 }))
  await screen.findByText(/^No sales invoice matches the chosen period and filters/)
  // The totals of the POS know no customer.
  screen.getByText(/^Mar 1–20 · .*All customers$/)
  unmount()
  asked = []
  // The store still holds the customer and the shift. The text for a new business shows that the
  // purchase page doesn't count them as filters.
  show(<PurchaseInvoicesPage allowOutput />)
  await screen.findByText(/^Your first supplier invoice/)
  // Sorted, since the order of the two requests doesn't matter.
  expect(asked.map(({ name }) => name).sort()).toEqual(['list_records', 'purchase_invoice_summary'])
  for (const { params } of asked) expect(Object.keys(params)).not.toEqual(expect.arrayContaining(['customer']))
})

it('calls an invoice by its own number, and asks for it by its id', async () => {
  records = [{ id: '24418', number: 'SINV-1538', title: 'ada', subtitle: '', status: 'Paid' }]
  const printed = { id: '24418', number: 'SINV-1538', domain: 'sales', doctype: 'Sales Invoice' }
  // With docstatus 0 the download ends in a message. The next click asks for the record anew, and
  // by then it may be printed.
  recordDetail = () => ({ ...printed, docstatus: 0, actions: {} })
  show(<SalesInvoicesPage />)
  fireEvent.click(await screen.findByRole('button', { name: 'Download SINV-1538' }))
  await screen.findByText(/^SINV-1538 is a draft/)
  recordDetail = () => ({ ...printed, actions: { canPrint: true } })
  fireEvent.click(screen.getByRole('button', { name: 'Download SINV-1538' }))
  // `name` carries the id, not the number that the user sees.
  await waitFor(() => expect(savePdf).toHaveBeenCalledWith({ doctype: 'Sales Invoice', name: '24418', refresh: true }))
  fireEvent.click(screen.getByText('#SINV-1538'))
  expect(pathname()).toBe('/sales/24418')
  expect(document.body.textContent).not.toContain('24418')
})

/**
 * The answer that lets a download of A/1 through; the cases below each spoil one thing in it.
 */
const printable = { id: 'A/1', domain: 'sales', doctype: 'Sales Invoice', actions: { canPrint: true } }

// The third case answers with A/2 when A/1 was asked for: permission to print counts only for the
// same record.
it.each<[string, () => unknown, string]>([
  ['a refusal', () => ({ ...printable, actions: { canPrint: false } }), 'Print permission is no longer available'],
  ['the news that it is a draft', () => ({ ...printable, docstatus: 0, actions: {} }), 'A/1 is a draft.'],
  ['another record', () => ({ ...printable, id: 'A/2' }), 'Print permission is no longer available'],
  ['a failure', () => Promise.reject(new Error('The line is cut.')), 'The line is cut.'],
])('saves no PDF after %s', async (_, answer, message) => {
  recordDetail = answer
  show(<SalesInvoicesPage />)
  fireEvent.click(await screen.findByRole('button', { name: 'Download A/1' }))
  // The expected words may be just a part of the sentence shown.
  await screen.findByText(message, { exact: false })
  expect(savePdf).not.toHaveBeenCalled()
})

it('makes one PDF at a time, and none for a page that was left', async () => {
  let answer: (record: unknown) => void = () => {}
  recordDetail = () =>
    new Promise(resolve => {
      // Keeps the request open until the test calls `answer`, which gives it time to click while a
      // PDF is being made.
      answer = resolve
    })
  const { unmount } = show(<SalesInvoicesPage />)
  const download = await screen.findByRole('button', { name: 'Download A/1' })
  download.focus()
  fireEvent.click(download)
  fireEvent.click(download)
  // As the browser does with whatever is disabled.
  download.blur()
  // While the download runs, a click on the row mustn't leave the page, so the path stays as it
  // was.
  fireEvent.click(screen.getByText('#A/1'))
  expect(pathname()).toBe('/sales/invoices')
  await act(async () => answer(printable))
  // The button lost the focus when it was disabled and has to get it back once it works again.
  await waitFor(() => expect(document.activeElement).toBe(download))
  expect(savePdf.mock.calls).toEqual([[{ doctype: 'Sales Invoice', name: 'A/1', refresh: true }]])

  fireEvent.click(download)
  // The page goes while its second request is open. The answer comes afterwards and must not lead
  // to a second PDF.
  unmount()
  await act(async () => answer(printable))
  expect(savePdf).toHaveBeenCalledOnce()
  // One for the first download and one for the last; the second click of the pair made none.
  expect(asked.filter(({ name }) => name === 'record_detail')).toHaveLength(2)
})

it('lists payments of the chosen shift, also those of which little is known', async () => {
  records = [
    { id: 'P1', title: '', subtitle: '', status: '' },
    {
      id: 'P2',
      title: 'ada',
      subtitle: 'in',
      status: 'Cancelled',
      date: '2026-03-09',
      amount: 12.5,
      currency: 'USD',
      metadata: { partyType: 'Customer', company: 'North Wind', reference: 'BACS 1', modeOfPayment: 'Card' },
    },
  ]
  show(<WalletListPage />)
  // Rows that open a payment are named 'View payment entry …', which leaves out the row of
  // headings.
  const rows = async () => (await screen.findAllByRole('row', { name: /^View/ })).map(row => row.textContent)
  // P1 shows every fallback: the id for title, second line and reference, a dash for the date,
  // then Payment Entry, Draft and 0.
  expect(await rows()).toEqual([
    'PP1P1—P1Payment EntryDraft0',
    'AadaCustomer · North Wind2026-03-09BACS 1inCancelled · CardUSD 12.5',
  ])
  expect(asked[0]?.params).not.toHaveProperty('shift_id')
  act(() => useAppStore.getState().setFilters({ shift: 7 }))
  await rows()
  // The list is the page's only request, so the second one is the list filtered by the shift.
  expect(asked[1]?.params.shift_id).toBe(7)
})
