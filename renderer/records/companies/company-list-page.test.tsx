/*
 * Runs the company list against a scripted bridge, from the answer to a request through to what is
 * drawn and where a click leads. Each test begins with a fresh store and bridge, scripts the
 * bridge's answers first, and only then calls `start`, because drawing the page already sends the
 * first request.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { pathname, useAppStore } from '../../shell/index.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import { CompanyListPage } from './company-list-page.tsx'

let main: ReturnType<typeof scriptBridge>
beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  main = scriptBridge()
})
afterEach(cleanup)

const start = (vynAiAvailable?: true) => {
  act(() => useAppStore.getState().setSession(erpnextSession({ vynAiAvailable })))
  // By default the query library repeats a failed read after growing pauses. Without that, a
  // rejected call shows its alert within the time `findByRole` waits.
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  render(
    <QueryClientProvider client={client}>
      <CompanyListPage />
    </QueryClientProvider>,
  )
}
const asked = () => main.bridge.api.mock.calls.map(([request]) => 'params' in request && request.params)

it('pages through the companies and searches them', async () => {
  main.bridge.api.mockImplementation(async request => {
    // A total of 45 at 20 to a page makes the three pages expected below; a search finds nothing,
    // which leaves one page.
    const { search, page } = ('params' in request && request.params) as { search: string; page: number }
    const record = { id: 'A/B', title: '', subtitle: '', status: '', metadata: {} }
    return { records: search ? [] : [record], total: search ? 0 : 45, page, pageSize: 20 }
  })
  start()
  const row = await screen.findByRole('row', { name: 'View company A/B' })
  // The mark "A/", the title and the id run together here: with an empty title the id "A/B" serves
  // for both.
  expect(row.textContent).toBe('A/A/BA/B—Company—No tax ID—Active · Read only')
  expect(screen.queryByRole('navigation')).toBeNull()
  fireEvent.click(row)
  // The slash in the id has to be encoded, or it would split the path into one more segment.
  expect(pathname()).toBe('/settings/A%2FB')

  const next = screen.getByRole<HTMLButtonElement>('button', { name: 'Next page' })
  fireEvent.click(next)
  // While page 2 loads, the earlier answer still supplies the page count, so the button stays in
  // place and enabled.
  expect([screen.getByRole('status').textContent, next.disabled]).toEqual(['Loading Companies…', false])
  expect(screen.getByText('Page 2 of 3')).toBeDefined()
  await screen.findByRole('table')
  fireEvent.change(screen.getByLabelText('Search companies'), { target: { value: 'x' } })
  await screen.findByText('Try a different company search.')
  expect(screen.getByText('Page 1 of 1')).toBeDefined()
  const fixed = { domain: 'settings', page_size: 20 }
  // Exactly three requests: the search starts at page 1 and never asks for page 2 of "x".
  expect(asked()).toEqual([
    { ...fixed, search: '', page: 1 },
    { ...fixed, search: '', page: 2 },
    { ...fixed, search: 'x', page: 1 },
  ])
})

it('tells why the companies could not be read, and reads them again', async () => {
  main.bridge.api.mockRejectedValueOnce(new Error('Orvanta could not load this data'))
  start(true)
  expect((await screen.findByRole('alert')).textContent).toContain('Orvanta could not load this data')
  main.bridge.api.mockResolvedValue({ records: [], total: 0, page: 1, pageSize: 20 })
  fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await screen.findByText('Companies your account can read will appear here.')
  fireEvent.click(screen.getByRole('button', { name: /^Connections/ }))
  expect(pathname()).toBe('/settings/connections')
})
