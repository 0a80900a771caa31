/*
 * Draws the record list with its endless and its numbered hook against a scripted server, and
 * checks what is shown, what is counted and which pages are asked for. All tests share one mock at
 * `window.orvanta.api`; each sets its answers anew before it draws, and that reset also empties
 * the calls that `asked` reads. `seeEnd` is made anew before each test and plays the end of the
 * list coming into view.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RecordPage, RecordSummary } from '../../shared/records.ts'
import { scriptListEnd } from '../kit/list-end.fixture.ts'
import { pathname } from '../shell/index.ts'
import { RecordListFrame, type RecordTable, useEndlessRecords, useNumberedRecords } from './index.ts'

const api = vi.fn<(request: { params: { page: number; search: string } }) => Promise<RecordPage>>()
let seeEnd: () => unknown

beforeEach(() => {
  Object.assign(window, { orvanta: { api } })
  seeEnd = scriptListEnd()
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

const record = (id: string): RecordSummary => ({ id, title: `Lamp ${id}`, subtitle: '', status: '' })
/**
 * Resets the mock, so one-time answers have to be queued after this call. With 45 records in pages
 * of 20, page 3 holds 41 to 45 and page 4 is empty.
 */
const answers = (total: number, pageSize: number) => {
  api.mockReset().mockImplementation(async ({ params: { page } }) => {
    const count = Math.max(0, Math.min(pageSize, total - (page - 1) * pageSize))
    const records = Array.from({ length: count }, (_, place) => record(`${(page - 1) * pageSize + place + 1}`))
    return { records, total, page, pageSize }
  })
}

/**
 * The label becomes the row's accessible name, by which the tests find it: "Open 21" is record 21.
 */
const table: RecordTable<RecordSummary> = {
  columns: [
    { title: 'Name', width: '1fr', cell: ({ title }) => title },
    { title: 'Number', width: '1fr', cell: ({ id }) => id },
  ],
  open: { path: ({ id }) => `/lamps/${id}`, label: ({ id }) => `Open ${id}` },
}
const texts = { loading: 'Loading lamps…', emptyTitle: 'No lamps', emptyText: '', allLoaded: 'All loaded' }

const Endless = ({ controls = false }) => {
  const records = useEndlessRecords({ params: { domain: 'projects' } })
  return <RecordListFrame title="Lamps" table={{ ...table, controls }} records={records} texts={texts} />
}
const Numbered = ({ search }: { search: string }) => {
  const records = useNumberedRecords({ domain: 'projects', search })
  return <RecordListFrame title="Lamps" table={table} records={records} texts={texts} />
}

/**
 * Redraws with the same client, so what was cached outlives the change. Without retries a failed
 * read shows at once.
 */
const show = (page: React.ReactNode) => {
  const client = new QueryClient({ defaultOptions: { queries: { retry: false } } })
  const draw = (content: React.ReactNode) => <QueryClientProvider client={client}>{content}</QueryClientProvider>
  const { rerender } = render(draw(page))
  return Object.assign((content: React.ReactNode) => rerender(draw(content)), { client })
}
/**
 * The table counts its heading as a row, which is taken off. Loaded rows count here even while
 * they aren't drawn.
 */
const rowCount = () => Number(screen.getByRole('table').getAttribute('aria-rowcount')) - 1
/**
 * Search and page in one: `b3` is page 3 of search "b", and a plain `3` had no search.
 */
const asked = () => api.mock.calls.map(([{ params }]) => `${params.search ?? ''}${params.page}`)

it('goes on at its end, keeps what it has when a page fails, and stops at an empty page', async () => {
  answers(45, 20)
  show(<Endless />)
  await screen.findByRole('table')
  api.mockRejectedValueOnce(new Error('The line is cut.'))
  act(() => void seeEnd())
  await screen.findByText('The line is cut.')
  // After a failure the end alone reads nothing; only the button tries again. Hence page 2 is
  // asked for twice below, not three times.
  act(() => void seeEnd())
  expect(rowCount()).toBe(20)

  fireEvent.click(screen.getByRole('button', { name: 'Try again' }))
  await waitFor(() => expect(rowCount()).toBe(40))
  // The rest was deleted meanwhile, and one came up from the page before.
  api.mockResolvedValueOnce({ records: [record('40')], total: 99, page: 3, pageSize: 20 })
  act(() => void seeEnd())
  await waitFor(() => expect(asked()).toEqual(['1', '2', '2', '3']))
  // By the total there would be more, as 4 × 20 is less than 99, but an empty page that isn't
  // `full` ends the list.
  api.mockResolvedValueOnce({ records: [], total: 99, page: 4, pageSize: 20 })
  act(() => void seeEnd())
  await screen.findByText('All loaded')
  // Record 40 came a second time with page 3 and adds no row.
  expect(rowCount()).toBe(40)
})

/** Nobody counts the records; of each page one can't be shown. */
const uncounted = (total: number) =>
  api.mockReset().mockImplementation(async ({ params: { page } }) => {
    // For 45 records the pages count 20, 20 and 5, and give 19, 19 and 4. Only the first two say
    // `full`, though they hold fewer than 20.
    const count = Math.max(0, Math.min(20, total - (page - 1) * 20))
    const records = Array.from({ length: Math.max(0, count - 1) }, (_, place) => record(`${page}-${place}`))
    return count === 20 ? { records, full: true } : { records }
  })

it('reads on past full pages when nobody has counted the records', async () => {
  uncounted(45)
  const draw = show(<Endless />)
  await screen.findByRole('table')
  expect(screen.getByText('19+ results')).toBeTruthy()
  // 19 + 19 rows, then 4 more. The last page isn't full, so the plus sign goes and the count is
  // final.
  for (const rows of [38, 42]) {
    act(() => void seeEnd())
    await waitFor(() => expect(rowCount()).toBe(rows))
  }
  await screen.findByText('All loaded')
  expect([asked(), screen.queryByText('42 results') !== null]).toEqual([['1', '2', '3'], true])

  draw(<Numbered search="" />)
  const next = screen.getByRole('button', { name: 'Next page' })
  for (const page of [1, 2, 3]) {
    await screen.findByRole('row', { name: `Open ${page}-3` })
    next.focus()
    fireEvent.click(next)
  }
  // Two pages at their full 20 and the 4 rows of the third, where the endless list counted the 42
  // rows it holds.
  await screen.findByText('44 results')
  expect(next).toHaveProperty('disabled', true)
  // Not the way back, which a key that is still held down would take.
  expect(document.activeElement).toBe(screen.getByText('Page 3 of 3'))
})

it('reads on past a page that holds nothing to be shown', async () => {
  answers(21, 20)
  // Empty but `full`: the list must go on, since one page of 20 doesn't reach the total of 21.
  api.mockResolvedValueOnce({ records: [], full: true, total: 21 })
  show(<Endless />)
  await screen.findByRole('table')
  act(() => void seeEnd())
  await screen.findByRole('row', { name: 'Open 21' })
  expect(screen.queryByText('No lamps')).toBeNull()
})

it('ends a list whose server gives the same page again and again', async () => {
  api.mockReset().mockResolvedValue({ records: [record('1')], full: true })
  show(<Endless />)
  await screen.findByRole('table')
  act(() => void seeEnd())
  await screen.findByText('All loaded')
  // Page 2 begins with the same record as page 1 and there is no total, so `pageAfter` gives no
  // page 3.
  expect(asked()).toEqual(['1', '2'])
})

it('opens a row by a click beside its controls, but not when that has marked its text', async () => {
  answers(2, 20)
  show(<Endless controls />)
  const text = await screen.findByText('Lamp 2')
  const before = pathname()
  // "Lamp", which stands in each row.
  for (const each of [screen.getByText('Lamp 1'), text]) {
    fireEvent.mouseDown(each)
    const words = each.lastChild as Text
    // Marked between the press and the click, as by dragging. In the second round the marked words
    // read the same as before, so comparing the text alone would not notice the new selection.
    document.getSelection()?.setBaseAndExtent(words, 0, words, 4)
    fireEvent.click(each)
    expect(pathname()).toBe(before)
  }
  // Nothing here clears the selection from the loop. It was there before this press, so the click
  // still has to open the row.
  fireEvent.mouseDown(text)
  fireEvent.click(text)
  expect(pathname()).toBe('/lamps/2')
})

/**
 * Nothing is laid out in the test's page, so the table body's position is scripted at 64 pixels a
 * row: row 205 puts its top at -13,120.
 */
const scrollTo = (row: number) => {
  const [, body = document.body] = screen.getByRole('table').children
  vi.spyOn(body, 'getBoundingClientRect').mockReturnValue(new DOMRect(0, -64 * row))
  fireEvent.scroll(document)
}
/**
 * The first page comes by itself. Each further one is awaited before the end is seen again, so 15
 * pages make 300 rows.
 */
const loadPages = async (count: number) => {
  await screen.findByRole('table')
  for (let page = 2; page <= count; page++) {
    act(() => void seeEnd())
    await waitFor(() => expect(rowCount()).toBe(page * 20))
  }
}

it('reads anew what is in view after a change, and the rest as it comes into view', async () => {
  answers(2_000, 20)
  const { client } = show(<Endless />)
  await loadPages(15)
  answers(1_990, 20)
  await act(() => client.invalidateQueries())
  // Only page 1 is in view and read at once; the other 14 pages keep their rows until they are
  // scrolled to.
  expect([asked(), rowCount()]).toEqual([['1'], 300])
  scrollTo(205)
  // Page 11 begins after 200 rows and page 12 after 220; the view from row 205 reaches into both.
  await waitFor(() => expect(asked()).toEqual(['1', '11', '12']))
  scrollTo(206)
  scrollTo(0)
  await screen.findByRole('row', { name: 'Open 1' })
  expect(asked()).toHaveLength(3)
})

it.each([12, 18, 28])(
  'shows what the server has, wherever it is scrolled while records come and go: seed %i',
  async seed => {
    let state = seed
    // Draws the same numbers for the same seed, so a failing run can be repeated. Seed 12 first
    // gives 579,252, which 3 divides, so that run begins with a scroll. A seed of 0 would stay 0.
    const random = (below: number) => {
      state = (state * 48_271) % 2_147_483_647
      return state % below
    }
    const stored = Array.from({ length: 400 }, (_, place) => `${place}`)
    api.mockReset().mockImplementation(async ({ params: { page } }) => ({
      records: stored.slice((page - 1) * 20, page * 20).map(record),
      ...{ total: stored.length, page, pageSize: 20 },
    }))
    const { client } = show(<Endless />)
    await loadPages(15)
    for (let step = 0; step < 25; step++) {
      if (random(3) === 0) scrollTo(random(240))
      for (let count = random(30); count > 0; count--) {
        // Three times in four a record is put in front, which moves all others down. Up to 29
        // changes a step can shift rows by more than a page.
        if (random(4) > 0) stored.unshift(`${step}-${count}`)
        else stored.splice(random(stored.length), 1)
      }
      await act(() => client.invalidateQueries())
      await waitFor(() => {
        const shown = screen.getAllByRole('row', { name: /^Open / }).map(row => row.ariaLabel?.slice(5) ?? '')
        // The rows drawn must be one unbroken stretch of the server's list, with no gap, repeat or
        // stale row. If the first is gone, the place is -1 and the slice comes out empty, so the
        // check fails until the reads are done.
        const from = stored.indexOf(shown[0] ?? '')
        expect(shown).toEqual(stored.slice(from, from + shown.length))
      })
    }
  },
)

it('draws only the rows in view, and moves through all of them with the keys', async () => {
  answers(10_000, 10_000)
  show(<Endless />)
  const first = await screen.findByRole('row', { name: 'Open 1' })
  expect(screen.getAllByRole('row').length).toBeLessThan(50)
  first.focus()
  const user = userEvent.setup()
  await user.keyboard('{ArrowUp}{ArrowDown}{ArrowDown}')
  // Up stays on the first record, then two steps down lead to the third, which is 4 with the
  // heading counted.
  expect(document.activeElement?.getAttribute('aria-rowindex')).toBe('4')
  await user.keyboard('{End}{ArrowDown}{ArrowUp}{Enter}')
  expect(pathname()).toBe('/lamps/9999')
})

it('turns numbered pages, begins anew with another search, and follows a list that became shorter', async () => {
  answers(45, 20)
  const redraw = show(<Numbered search="a" />)
  const next = await screen.findByRole<HTMLButtonElement>('button', { name: 'Next page' })
  await screen.findByRole('table')
  fireEvent.click(next)
  expect(screen.getByRole('status').textContent).toBe('Loading lamps…')
  await screen.findByRole('row', { name: 'Open 21' })
  redraw(<Numbered search="b" />)
  await screen.findByRole('row', { name: 'Open 1' })
  redraw(<Numbered search="a" />)
  await screen.findByText('Page 1 of 3')
  redraw(<Numbered search="b" />)
  fireEvent.click(next)
  await screen.findByText('Page 2 of 3')
  // The list shrinks while page 2 is shown. Page 3 then comes back empty with a total of 10, which
  // leaves one page, so the view returns to page 1 and reads it anew.
  answers(10, 20)
  fireEvent.click(next)
  await screen.findByText('Page 1 of 1')
  await screen.findByRole('row', { name: 'Open 1' })
  expect(asked()).toEqual(['b3', 'b1'])
})

it('counts no records while those of another selection are on their way', async () => {
  const Counted = ({ search }: { search: string }) => {
    const records = useNumberedRecords({ domain: 'projects', search })
    return (
      <RecordListFrame title="Lamps" count={`${records.count} lamps`} table={table} records={records} texts={texts} />
    )
  }
  answers(45, 20)
  const redraw = show(<Counted search="a" />)
  await screen.findByRole('table')
  fireEvent.click(screen.getByRole('button', { name: 'Next page' }))
  screen.getByText('Loading lamps…')
  screen.getByText('45 lamps')
  await screen.findByRole('table')
  // Never answers, so the list stays loading. Turning a page kept the 45, but another search must
  // not show the count of the one before.
  api.mockReturnValue(new Promise(() => {}))
  redraw(<Counted search="b" />)
  screen.getByText('Loading lamps…')
  expect(screen.queryByText('45 lamps')).toBeNull()
})
