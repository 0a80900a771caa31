/*
 * Mounts the bar over the real store and a scripted bridge, works it through labels and button
 * names, and reads the outcome from the filters in the store. The clock is faked at one fixed day,
 * so preset windows, date limits and typing delays come out the same on every run. A test calls
 * start first, which signs in, renders and lets the shifts arrive. Most of what follows is about
 * dates: when one reaches the filter, when it waits in its field, and what it then allows the
 * other to be.
 */
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RendererSession } from '../../../shared/session.ts'
import { useAppStore } from '../app-store.ts'
import { scriptBridge } from '../bridge.fixture.ts'
import { erpnextSession, vynSession } from '../sessions.fixture.ts'
import { FilterBar, type FilterBarProps } from './filter-bar.tsx'

/**
 * The Shift field needs at least one shift as well as a POS session, so the bridge has to answer
 * with one.
 */
const shift = { id: 4, name: 'Late', start_time: '14:00', end_time: '22:00', crosses_midnight: false }

beforeEach(() => {
  // Months count from zero, so today is 12 March 2026, and "Last 7 days" starts six days earlier,
  // on 6 March.
  vi.useFakeTimers({ now: new Date(2026, 2, 12) })
  // The second argument replaces the state instead of merging into it, so a customer or company
  // set by one test is gone in the next.
  useAppStore.setState(useAppStore.getInitialState(), true)
  scriptBridge().bridge.vyn.shifts.mockResolvedValue([shift])
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

const start = async (props: FilterBarProps = {}, session: RendererSession = erpnextSession()) => {
  act(() => useAppStore.getState().setSession(session))
  render(<FilterBar {...props} />)
  // Lets the promise of the shifts settle and its state update render; without it the Shift field
  // could still be missing.
  await act(async () => undefined)
}
const filters = () => useAppStore.getState().filters
const press = (name: string) => fireEvent.click(screen.getByRole('button', { name }))
/**
 * Moves the faked clock inside act, so that what a timer sets is rendered, with its effects,
 * before the next expectation.
 */
const rest = (ms: number) => act(async () => vi.advanceTimersByTime(ms))
/**
 * Opens the panel where there is a button for it; the projects page has none. The first label
 * belongs to the company field, which is there on every page, so it is cut off.
 */
const panelFields = () => {
  const opener = screen.queryByRole('button', { name: 'Filters' })
  if (opener) fireEvent.click(opener)
  return [...document.querySelectorAll('label')].slice(1).map(({ textContent }) => textContent)
}

const dates = ['From date', 'To date']
// With the panel open, 13 buttons are the ten presets, "Filter by date", "Filters" and "Apply
// filters". Inventory has no dates and keeps the last two; projects have neither presets nor a
// panel.
it.each<[string, FilterBarProps, RendererSession, string[], number]>([
  ['everything', {}, erpnextSession(), [...dates, 'Business location', 'Customer'], 13],
  ['a POS account', {}, vynSession(), [...dates, 'Shift', 'Business location', 'Customer'], 13],
  ['a POS dashboard', { dashboardOnly: true }, vynSession(), [...dates, 'Shift', 'Business location'], 13],
  ['inventory', { inventoryOnly: true }, vynSession(), ['Business location'], 2],
  ['expenses', { expensesOnly: true }, vynSession(), dates, 13],
  ['the wallet', { walletOnly: true }, vynSession(), [...dates, 'Shift'], 13],
  ['projects', { projectsOnly: true }, erpnextSession(), [], 0],
  ['no customers', {}, erpnextSession({ permissions: [] }), [...dates, 'Business location'], 13],
])('has the fields for %s', async (_, props, session, labels, buttons) => {
  await start(props, session)
  // Must come before the count: this call opens the panel, which adds "Apply filters".
  expect(panelFields()).toEqual(labels)
  expect(screen.queryAllByRole('button')).toHaveLength(buttons)
})

it('takes a preset or a date at once, but no half-typed one', async () => {
  await start()
  press('Last 7 days')
  expect(filters()).toMatchObject({ preset: 'last_7_days', from: '2026-03-06', to: '2026-03-12' })
  press('Filter by date')
  const from = screen.getByLabelText<HTMLInputElement>('From date')
  // A year typed digit by digit passes through 0002, 0020 and 0202, each of them a complete date
  // to the browser. None may reach the filter, and leaving the field puts back the date in force.
  for (const year of ['0002', '0020', '0202']) fireEvent.change(from, { target: { value: `${year}-03-06` } })
  expect(filters().preset).toBe('last_7_days')
  fireEvent.blur(from)
  expect(from.value).toBe('2026-03-06')
  fireEvent.change(from, { target: { value: '2025-03-06' } })
  expect(filters()).toMatchObject({ preset: 'custom', from: '2025-03-06', to: '2026-03-12' })
  // A date in force sets no limit on the other, so the latest From date is today.
  expect(from.max).toBe('2026-03-12')
  // Nothing can be asked without one of the dates.
  fireEvent.change(screen.getByLabelText('To date'), { target: { value: '' } })
  expect([filters().to, screen.queryByText('Choose a date.') !== null]).toEqual(['2026-03-12', true])
})

it('leaves the limits of a date as they are while the mouse is being pressed on it', async () => {
  await start()
  press('Last 7 days')
  press('Filter by date')
  const to = screen.getByLabelText<HTMLInputElement>('To date')
  // From 2 March 2023 to 12 March 2026 is over two years, so the From date waits and would limit
  // this field to 2023-03-02 up to 2025-03-02. While the pointer is down the old limits stay; they
  // change once the field has the focus.
  fireEvent.pointerDown(to)
  fireEvent.change(screen.getByLabelText('From date'), { target: { value: '2023-03-02' } })
  expect([to.min, to.max]).toEqual(['', '2026-03-12'])
  act(() => to.focus())
  expect([to.min, to.max]).toEqual(['2023-03-02', '2025-03-02'])
  // The calendar can be opened again where the day was picked.
  fireEvent.change(to, { target: { value: '2023-03-31' } })
  expect([to.min, to.max]).toEqual(['', '2026-03-12'])
})

it('keeps a From date after the To date to itself until the other has followed', async () => {
  await start()
  press('Last 7 days')
  press('Filter by date')
  const from = screen.getByLabelText<HTMLInputElement>('From date')
  const before = filters()
  fireEvent.change(from, { target: { value: '2026-04-05' } })
  // Compares identity, not content: a date that has to wait may not even replace the filters
  // object.
  expect(filters()).toBe(before)
  expect([from.value, from.getAttribute('aria-invalid')]).toEqual(['2026-04-05', 'true'])
  // Both dates lie after today and are still accepted: max limits what the calendar offers, while
  // the filter checks only order and length.
  fireEvent.change(screen.getByLabelText('To date'), { target: { value: '2026-04-10' } })
  expect(filters()).toMatchObject({ preset: 'custom', from: '2026-04-05', to: '2026-04-10' })
  expect(from.getAttribute('aria-invalid')).toBeNull()
})

/**
 * Going from one period to the other, the first date changed never makes a period with the old
 * one. From 2022-01-10 against To 2026-03-12 is too long, for example, so it waits and To offers
 * 2022-01-10 up to 2024-01-10, which includes 2023-01-05.
 */
const early = { 'From date': '2022-01-10', 'To date': '2023-01-05' }
const late = { 'From date': '2026-02-02', 'To date': '2026-03-12' }
it.each([
  ['start first', ['From date', 'To date'] as const],
  ['end first', ['To date', 'From date'] as const],
])('offers the days of any period up to two years long, %s', async (_, order) => {
  await start()
  press('Last 7 days')
  press('Filter by date')
  for (const period of [early, late]) {
    for (const name of order) {
      const field = screen.getByLabelText<HTMLInputElement>(name)
      const day = period[name]
      // Days compare as text, and an empty min sorts before all of them, so it counts as no lower
      // limit. The name and day are in the object to show up in a failure.
      expect({ name, day, isOffered: field.min <= day && day <= field.max }).toMatchObject({ isOffered: true })
      fireEvent.change(field, { target: { value: day } })
    }
    expect(filters()).toMatchObject({ preset: 'custom', from: period['From date'], to: period['To date'] })
  }
})

it('offers only days that make a period with the date that waits for them', async () => {
  await start()
  press('Last 7 days')
  press('Filter by date')
  const [from, to] = ['From date', 'To date'].map(name => screen.getByLabelText<HTMLInputElement>(name))
  if (!from || !to) throw new Error('There are no dates')
  const limits = () => [from.min, from.max, to.min, to.max]
  expect(limits()).toEqual(['', '2026-03-12', '', '2026-03-12'])
  fireEvent.change(from, { target: { value: '2022-01-10' } })
  expect(limits()).toEqual(['', '2026-03-12', '2022-01-10', '2024-01-10'])
  // Now the To date is the one changed last, so it waits instead: it caps the From date at
  // 2021-06-30, and the limits it had from 2022-01-10 are lifted.
  fireEvent.change(to, { target: { value: '2021-06-30' } })
  expect(limits()).toEqual(['', '2021-06-30', '', '2026-03-12'])
})

it('asks for no period of more than two years', async () => {
  await start()
  press('Last 7 days')
  press('Filter by date')
  const before = filters()
  // One day over two years before 2026-03-12 is refused; exactly two years, 2024-03-12, is
  // accepted.
  fireEvent.change(screen.getByLabelText('From date'), { target: { value: '2024-03-11' } })
  expect([filters(), screen.queryByText('A period covers at most two years.') !== null]).toEqual([before, true])
  fireEvent.change(screen.getByLabelText('From date'), { target: { value: '2024-03-12' } })
  expect(filters()).toMatchObject({ from: '2024-03-12', to: '2026-03-12' })
})

it('filters by a typed date once typing has rested or the field is left', async () => {
  await start()
  press('Last 7 days')
  press('Filter by date')
  const from = screen.getByLabelText<HTMLInputElement>('From date')
  const before = filters()
  // The key press marks the change as typed, which makes the field wait. A change without one, as
  // from the calendar, is passed on at once.
  const type = (key: string, value: string) => {
    fireEvent.keyDown(from, { key })
    fireEvent.change(from, { target: { value } })
  }
  // December begins as January.
  type('1', '2026-01-06')
  // Too short to count as rest: the next key starts the wait again, so January is never filtered
  // by.
  await rest(400)
  type('2', '2026-12-06')
  await rest(700)
  // December has rested and been passed on, but it lies after the To date, so it is marked and the
  // filter stays.
  expect(filters()).toBe(before)
  expect(from.getAttribute('aria-invalid')).toBe('true')
  type('2', '2026-02-06')
  expect(filters()).toBe(before)
  await rest(700)
  expect(filters()).toMatchObject({ preset: 'custom', from: '2026-02-06' })
  type('3', '2026-03-06')
  fireEvent.blur(from)
  expect(filters().from).toBe('2026-03-06')
})

it('filters by a date that was typed right before the menu closed', async () => {
  await start()
  press('Last 7 days')
  press('Filter by date')
  const to = screen.getByLabelText('To date')
  fireEvent.keyDown(to, { key: '1' })
  fireEvent.change(to, { target: { value: '2026-03-11' } })
  expect(filters().to).toBe('2026-03-12')
  // Unmounts the bar while the date still waits for typing to rest. The field has to hand it over
  // on its way out, and the store outlives it.
  cleanup()
  expect(filters()).toMatchObject({ preset: 'custom', from: '2026-03-06', to: '2026-03-11' })
})

it('lets the customer rest before it filters, and keeps what is being typed', async () => {
  await start()
  panelFields()
  const field = screen.getByLabelText<HTMLInputElement>('Customer')
  const type = (value: string) => fireEvent.change(field, { target: { value } })
  type('north ')
  // The wait is 350 ms: nothing after 300, the filter after 50 more. The filter gets the trimmed
  // text, while the field keeps its trailing space so that a second word can follow.
  await rest(300)
  expect(filters().customer).toBeUndefined()
  await rest(50)
  expect([filters().customer, field.value]).toEqual(['north', 'north '])
  type('north w')
  await act(async () => {
    vi.advanceTimersByTime(350)
    // The text has rested, but the filter hasn't taken it up yet.
    type('north wi')
  })
  expect([filters().customer, field.value]).toEqual(['north w', 'north wi'])
  // Spaces alone trim to nothing, and the customer then has to be absent from the filters, not an
  // empty text.
  type('  ')
  await rest(350)
  expect(filters()).not.toHaveProperty('customer')
  act(() => useAppStore.getState().setFilters({ customer: 'Ada' }))
  expect(field.value).toBe('Ada')
})

it('drops the customer on the dashboard of a POS account', async () => {
  act(() => useAppStore.getState().setSession(vynSession()))
  // Set before the bar is mounted, so that mounting alone has to remove it.
  act(() => useAppStore.getState().setFilters({ customer: 'Ada' }))
  await start({ dashboardOnly: true }, vynSession())
  expect(filters()).not.toHaveProperty('customer')
})

it('leaves the keyboard at the button that opens the further filters', async () => {
  await start()
  press('Filters')
  press('Apply filters')
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Filters' }))
})
