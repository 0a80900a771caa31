/*
 * Renders the expense list against a scripted bridge and checks what it asks the server and when
 * it offers a new claim. The bridge reads `records` and `options` at each call, so a test can
 * change them midway and the next request gets the new answer. GET requests are noted in `asked`,
 * in the order they come.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { pathname, useAppStore } from '../../shell/index.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import { ExpenseListPage } from './expense-list-page.tsx'

let asked: { name: string; params: Record<string, unknown> }[]
let records: object[]
let options: object

beforeEach(() => {
  // `true` replaces the whole state instead of merging, so nothing from an earlier test stays. It
  // has to come before the session is set.
  useAppStore.setState(useAppStore.getInitialState(), true)
  useAppStore.getState().setSession(erpnextSession())
  asked = []
  records = [{ id: 'E/1', title: 'ada', subtitle: '', status: '', amount: 1250.5, currency: 'AED' }]
  options = { company: 'North Wind', canCreate: true }
  scriptBridge().bridge.api.mockImplementation(async request => {
    // The last part of the dotted path tells the requests apart: one that ends in `.list_records`
    // gets the list, the others get `options`.
    const name = request.path.split('.').at(-1) ?? ''
    if (request.method === 'GET') asked.push({ name, params: request.params ?? {} })
    return name === 'list_records' ? { records, total: records.length, page: 1, pageSize: 20 } : options
  })
})
afterEach(cleanup)

const show = (allowDraftActions?: boolean) => {
  // A client of its own for each call, so no cached answer passes between tests.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  render(
    <QueryClientProvider client={client}>
      <ExpenseListPage allowDraftActions={allowDraftActions} />
    </QueryClientProvider>,
  )
}

it('lists the claims of the chosen business, and those that a search finds', async () => {
  show()
  const row = await screen.findByRole('row', { name: 'View expense E/1' })
  // Mark "A", title "ada", the id for the empty subtitle, a dash for the missing date, the number,
  // "Draft" for the empty status, and 1250.5 rounded to 1,251.
  expect(row.textContent).toBe('AadaE/1—E/1DraftAED 1,251')
  records = []
  act(() => useAppStore.getState().setFilters({ company: 'South Wind' }))
  await screen.findByText('Your readable expense claims will appear here.')
  fireEvent.change(screen.getByLabelText('Search expense claims'), { target: { value: 'ferry' } })
  await screen.findByText('Try a different search term or filter.')
  const { preset, from, to } = useAppStore.getState().filters
  // The search reaches the server debounced, later than the text on screen changes, hence the
  // wait.
  await waitFor(() =>
    expect(asked.at(-1)?.params).toEqual({
      ...{ domain: 'expenses', preset, from, to, company: 'South Wind' },
      ...{ search: 'ferry', page: 1, page_size: 20 },
    }),
  )
})

// `undefined` leaves the prop at its default of true. `canCreate: 1` is truthy, but the page wants
// exactly `true`.
it.each<[string, object, boolean | undefined, boolean]>([
  ['where the server allows it', {}, undefined, true],
  ['not without the right', { canCreate: 1 }, undefined, false],
  ['not by the right at another company', { company: 'South Wind' }, undefined, false],
  ['not at a back end without drafts', {}, false, false],
])('offers a new claim: %s', async (_, changes, allowDraftActions, offered) => {
  Object.assign(options, changes)
  show(allowDraftActions)
  await screen.findByRole('row', { name: 'View expense E/1' })
  // A missing button wouldn't show whether the options were asked for, so the requests are checked
  // as well.
  expect(asked.some(({ name }) => name === 'expense_claim_options')).toBe(allowDraftActions !== false)
  const button = screen.queryByRole('button', { name: 'New expense' })
  expect(button !== null).toBe(offered)
  if (!button) return
  fireEvent.click(button)
  expect(pathname()).toBe('/expenses/new')
})
