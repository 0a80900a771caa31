/*
 * Runs the activity page against a scripted `api` and the real store and query client. `start`
 * signs in and renders, choosing a company sets off the first reading, and `seeEnd` plays the
 * list's end coming into view, which asks for the next page. The tests follow how many rows are
 * listed and what remains of them after a failure.
 */
import { QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { KnownFailure } from '../../shared/failures.ts'
import { scriptListEnd } from '../kit/list-end.fixture.ts'
import { pathname, queryClient, useAppStore } from '../shell/index.ts'
import { erpnextSession } from '../shell/sessions.fixture.ts'
import { ActivityPage } from './index.ts'

const api = vi.fn<(request: { params: { page: number; page_size: number } }) => Promise<unknown>>()
let seeEnd: () => unknown

beforeEach(() => {
  Object.assign(window, { orvanta: { api } })
  seeEnd = scriptListEnd()
  // The store outlives a single test, so its whole state is replaced, including the company chosen
  // before.
  useAppStore.setState(useAppStore.getInitialState(), true)
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

/**
 * With pages of 20 the answers hold the ids 0–19, 19–38 and 38–42. Without the two repeated ones
 * the list grows from 20 to 39 to 43 rows, although the server counts 45.
 */
const total = 45

/** One was posted meanwhile, so that each page repeats the last transaction of the one before. */
const answer: Parameters<typeof api.mockImplementation>[0] = async ({ params: { page, page_size } }) => ({
  records: Array.from({ length: Math.min(page_size, total - (page - 1) * page_size) }, (_, place) => ({
    id: `A/${(page - 1) * (page_size - 1) + place}`,
    type: 'payment',
    party: 'Ada',
    date: '2025-03-12',
    status: 'On Hold',
    amount: 1234.56,
    currency: 'AED',
  })),
  total,
  page,
  pageSize: page_size,
})

const start = () => {
  // The reset also drops rejections that were queued but never used.
  api.mockReset().mockImplementation(answer)
  useAppStore.getState().setSession(erpnextSession())
  queryClient.clear()
  // Without this a failed reading would be repeated before its message appears.
  queryClient.setDefaultOptions({ queries: { retry: false } })
  render(
    <QueryClientProvider client={queryClient}>
      <ActivityPage />
    </QueryClientProvider>,
  )
  return queryClient
}
/** As many rows as transactions, besides the headings; only those in view are drawn. */
const listed = (count: number) =>
  vi.waitFor(() => {
    // Before a table exists the count falls back to 1, the heading row, which makes 0
    // transactions.
    const rows = document.querySelector('[role=table]')?.getAttribute('aria-rowcount')
    expect(Number(rows ?? 1) - 1).toBe(count)
  })

it('loads page after page until all are there, and opens what is clicked', async () => {
  start()
  await screen.findByText('Choose a business to view activity')
  expect(api).not.toHaveBeenCalled()

  act(() => useAppStore.getState().setFilters({ company: 'North Wind' }))
  const row = (await screen.findByText('A/3')).closest('button')
  expect(row?.textContent).toBe('AdaPayment entry2025-03-12A/3On HoldAED 1,235')
  for (const count of [39, 43]) {
    act(() => void seeEnd())
    await listed(count)
  }
  await screen.findByText('All 45 transactions loaded')
  // Everything has been read, so seeing the end again must not ask for a fourth page.
  act(() => void seeEnd())
  expect(api.mock.calls.map(([{ params }]) => params.page)).toEqual([1, 2, 3])

  fireEvent.click(screen.getByText('A/3'))
  // The slash in the id is encoded, or it would split the path.
  expect(pathname()).toBe('/wallet/A%2F3')
})

it('keeps what was read when the next page or a later reading fails', async () => {
  const client = start()
  act(() => useAppStore.getState().setFilters({ company: 'North Wind' }))
  await listed(20)
  const again = () => fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  api.mockRejectedValueOnce(new Error('The line is cut.'))
  act(() => void seeEnd())
  await screen.findByText('The line is cut.')
  await listed(20)
  // The end is still in view: only the user asks again.
  act(() => void seeEnd())
  // Page 1 and the failed page 2; the second sight of the end added no call.
  expect(api).toHaveBeenCalledTimes(2)
  again()
  await listed(39)
  expect(screen.queryByText('The line is cut.')).toBeNull()

  const readAnew = () => act(() => client.refetchQueries())
  api.mockRejectedValueOnce(new Error('No answer.'))
  await readAnew()
  await screen.findByText('No answer.')
  await listed(39)
  again()
  await vi.waitFor(() => expect(screen.queryByText('No answer.')).toBeNull())
  await listed(39)

  // A refusal, unlike a lost connection, takes the rows away. The ordinary failure after it must
  // not bring them back.
  api.mockRejectedValueOnce(new KnownFailure('refused', 'Insufficient Privilege for Customer'))
  await readAnew()
  await screen.findByText('Insufficient Privilege for Customer')
  await listed(0)
  api.mockRejectedValueOnce(new Error('No answer.'))
  await readAnew()
  await screen.findByText('No answer.')
  await listed(0)
})
