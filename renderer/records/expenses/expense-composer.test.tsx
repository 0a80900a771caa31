/*
 * Tests the expense composer through its rendered form, and some of its draft functions directly.
 * Before each test the store, the query cache and a table of server answers are made anew. Tests
 * swap single answers while the form is open, then invalidate the cache or save to have them read.
 * What the form posts is collected in `sent`, in order, whether the server accepts it or not. Most
 * helpers wait for their element, because the form appears after its queries have answered.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RendererApiRequest } from '../../../shared/api-request.ts'
import { KnownFailure } from '../../../shared/failures.ts'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { navigate, pathname, useAppStore } from '../../shell/index.ts'
import { emptyQueryCache } from '../../shell/query-client.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import { ExpenseComposer } from './expense-composer.tsx'
import {
  blockedReason,
  claimOfForm,
  type ExpenseClaimForm,
  type ExpenseClaimOptions,
  makeLine,
  newClaim,
  sentClaim,
  withNextLine,
  withoutLine,
} from './expense-form.ts'

/**
 * Id and label differ on purpose: the form shows 'Ms Bea' while the payload must carry 'Bea'.
 */
const person = (name: string, company: string) => ({ name, employee_name: `Ms ${name}`, company })
/**
 * The companies differ where a switch matters: Meals is offered by both, Travel and Fuel by one,
 * the currencies are unlike, and South Wind has no default employee and refuses new claims.
 */
const offered: Record<string, ExpenseClaimOptions> = {
  'North Wind': {
    company: 'North Wind',
    canCreate: true,
    currency: 'AED',
    defaultEmployee: 'Bea',
    employees: [person('Ada', 'North Wind'), person('Bea', 'North Wind')],
    expenseTypes: ['Travel', 'Meals'],
    projects: [{ name: 'P1', project_name: 'Refit' }],
    costCenters: ['Shops'],
  },
  'South Wind': {
    company: 'South Wind',
    canCreate: false,
    currency: 'SAR',
    employees: [person('Cleo', 'South Wind')],
    expenseTypes: ['Meals', 'Fuel'],
    projects: [],
    costCenters: [],
  },
}
/**
 * Its cost center isn't among those North Wind offers, so a save has to cope with a value that
 * can't be chosen anew.
 */
const stored: ExpenseClaimForm = {
  company: 'North Wind',
  employee: 'Ada',
  postingDate: '2026-03-02',
  project: 'P1',
  costCenter: 'Closed',
  expenses: [
    { key: 'a', expenseDate: '2026-03-01', expenseType: 'Travel', description: 'Ferry', amount: 10.25 },
    { key: 'b', expenseDate: '2026-03-01', expenseType: 'Meals', description: '', amount: 0.35 },
  ],
  actions: { canEdit: true, canDelete: true },
}

let client: QueryClient
/**
 * One answer per endpoint. It is looked up at the time of the request, so a test can replace an
 * entry while the form is open.
 */
let server: Record<string, (request: RendererApiRequest & { params?: { company?: string } }) => unknown>
let sent: unknown[]

beforeEach(() => {
  // The second argument replaces the whole state instead of merging, so nothing of the test before
  // is left.
  useAppStore.setState(useAppStore.getInitialState(), true)
  useAppStore.getState().setSession(erpnextSession())
  // Without retries a refusal shows at once. Within the thirty seconds cached answers count as
  // fresh, so tests invalidate or remove them to have them read again.
  client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
  sent = []
  server = {
    expense_claim_options: ({ params }) => offered[params?.company ?? ''],
    expense_claim_form: () => stored,
    record_detail: () => ({}),
    create_expense_claim: () => ({ id: 'EXP/1' }),
    update_expense_claim: () => ({ id: 'EXP/1' }),
  }
  // The last part of the dotted path names the endpoint; one without an entry answers undefined.
  // The body is noted before the answer, so refused saves are counted too.
  scriptBridge().bridge.api.mockImplementation(async request => {
    if (request.method === 'POST') sent.push(request.body)
    return server[request.path.split('.').at(-1) ?? '']?.(request)
  })
  navigate('/expenses/new')
})
// The form is unmounted before clock and mocks are restored.
afterEach(() => {
  cleanup()
  vi.useRealTimers()
  vi.restoreAllMocks()
})

const show = (expenseId?: string) =>
  render(
    <QueryClientProvider client={client}>
      <ExpenseComposer expenseId={expenseId} />
    </QueryClientProvider>,
  )
/**
 * The selector leaves out other elements that carry the same label but take no input.
 */
const control = (name: string) =>
  screen.findByLabelText<HTMLInputElement>(name, { selector: 'input, textarea, [role=combobox]' })
/**
 * Sets the whole value in one event, unlike typing it key by key.
 */
const fill = async (name: string, value: string) => fireEvent.change(await control(name), { target: { value } })
/**
 * A select field shows its choice as text, so the text is compared and not a value.
 */
const chosen = async (name: string) => (await control(name)).textContent
const choose = async (name: string, option: string) => {
  const user = userEvent.setup()
  await user.click(await control(name))
  await user.click(await screen.findByRole('option', { name: option }))
}
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
const total = () => screen.getByRole('region', { name: 'Total claimed' }).textContent

// Follows a new claim from the preset employee and category to the stored draft.
it('files a claim for the usual employee, once it is complete, and again after a refusal', async () => {
  show()
  expect([await chosen('Employee'), await chosen('Expense 1 category')]).toEqual(['Ms Bea', 'Travel'])
  const save = await button('Save to drafts')
  // Nothing can be saved without an amount, and the single line can't be removed.
  expect([save.disabled, (await button('Remove expense 1')).disabled]).toEqual([true, true])

  const user = userEvent.setup()
  // Typed key by key, since '0', '0.' and '0.0' on the way must not be rewritten.
  await user.type(await control('Expense 1 amount'), '0.05')
  expect((await control('Expense 1 amount')).value).toBe('0.05')
  await fill('Expense 1 date', '2026-03-01')
  // Set before the second line is added: that line takes this date, while the first keeps its own.
  await fill('Posting date', '2026-03-09')
  fireEvent.click(await button('Add another expense'))
  await fill('Expense 2 amount', '-4')
  expect(save.disabled).toBe(true)
  await fill('Expense 2 amount', '999999999999999')
  expect(save.disabled).toBe(false)
  // The sum now reaches 1,000,000,000,000,000 and is refused. With 0.05 in the first line, the
  // same second amount was still accepted.
  await fill('Expense 1 amount', '1')
  expect(save.disabled).toBe(true)
  await fill('Expense 1 amount', '0.05')
  await fill('Expense 2 amount', '10.6')
  // 0.05 and 10.6 must make 10.65, without a trace of binary rounding.
  expect(total()).toContain('AED 10.65')
  await choose('Expense 2 category', 'Select category')
  expect(save.disabled).toBe(true)
  // Another choice for the whole claim has its lines looked through again.
  await choose('Project', 'Refit')
  expect(await chosen('Expense 2 category')).toBe('Travel')

  server.create_expense_claim = () => Promise.reject(new Error('The books are closed.'))
  fireEvent.click(save)
  await screen.findByText('The books are closed.')
  server.create_expense_claim = () => ({ id: 'EXP/1' })
  // Both clicks fall into one `act`, before the form has rendered again, so the disabled button
  // alone can't stop the second.
  act(() => {
    save.click()
    save.click()
  })
  await waitFor(() => expect(pathname()).toBe('/expenses/EXP%2F1'))
  // No cost center was chosen, so the payload has no such key, while the empty remark is sent.
  const payload = {
    company: 'North Wind',
    employee: 'Bea',
    postingDate: '2026-03-09',
    project: 'P1',
    remark: '',
    expenses: [
      { expenseDate: '2026-03-01', expenseType: 'Travel', description: '', amount: 0.05 },
      { expenseDate: '2026-03-09', expenseType: 'Travel', description: '', amount: 10.6 },
    ],
  }
  // Two requests: the refused one and the accepted one. The double click has added no third.
  expect(sent).toEqual([
    { payload, submit: 0 },
    { payload, submit: 0 },
  ])
})

// Goes over New Year's Eve, so that day, month and year all change at once.
it('is for the new day when it was left open overnight, unless somebody had begun to write it', async () => {
  const dates = async () => [(await control('Posting date')).value, (await control('Expense 1 date')).value]
  // Takes a day of January 2027. The focus event stands for the user's return to the window.
  const comeBack = (day: number) => {
    vi.setSystemTime(new Date(2027, 0, day, 8))
    fireEvent.focus(window)
  }
  // Without fake timers this changes the date alone; timeouts run on, so the waiting helpers still
  // work.
  vi.setSystemTime(new Date(2026, 11, 31, 22))
  show()
  await button('Save to drafts')
  comeBack(1)
  expect(await dates()).toEqual(['2027-01-01', '2027-01-01'])
  await fill('Expense 1 amount', '5')
  comeBack(2)
  expect(await dates()).toEqual(['2027-01-01', '2027-01-01'])
  // Clearing ends the claim that was begun, so it takes the present day, the second, and follows
  // the clock again.
  fireEvent.click(await button('Clear expense'))
  expect(await dates()).toEqual(['2027-01-02', '2027-01-02'])
  // Notes count as a beginning just as an amount does.
  await fill('Expense notes', 'Taxi')
  comeBack(3)
  expect(await dates()).toEqual(['2027-01-02', '2027-01-02'])
})

it('fits a new claim to another company, and says when nothing may be filed there', async () => {
  show()
  await fill('Expense 1 amount', '5')
  await choose('Employee', 'Ms Ada')
  // Choosing the company that is already set must not bring the default employee Bea back.
  await choose('Company', 'North Wind')
  expect(await chosen('Employee')).toBe('Ms Ada')
  await choose('Project', 'Refit')
  await choose('Cost center', 'Shops')
  // Ada, Travel, Refit and Shops don't exist there, so each has to give way.
  await choose('Company', 'South Wind')
  await screen.findByText('You do not have permission to create Expense Claim drafts for this company.')
  expect([await chosen('Employee'), await chosen('Expense 1 category')]).toEqual(['Ms Cleo', 'Meals'])
  // Five dirhams are not five riyals.
  await screen.findByText(/^South Wind uses another currency/)
  expect([(await control('Expense 1 amount')).value, total()?.includes('SAR 0')]).toEqual(['', true])
  expect([await chosen('Project'), await chosen('Cost center')]).toEqual(['No project', 'Company default'])
  // An amount entered anew is meant in the new currency, so the notice has done its work.
  await fill('Expense 1 amount', '8')
  expect(screen.queryByText(/uses another currency/)).toBeNull()
  // What was chosen and entered for a company comes back with it.
  await choose('Company', 'North Wind')
  expect([await chosen('Employee'), await chosen('Expense 1 category')]).toEqual(['Ms Ada', 'Travel'])
  expect([await chosen('Project'), await chosen('Cost center')]).toEqual(['Refit', 'Shops'])
  // The 5 returns and not the 8, which was entered for South Wind.
  expect([(await control('Expense 1 amount')).value, screen.queryByText(/uses another currency/)]).toEqual(['5', null])
  // Clearing keeps the company but forgets the choices made for it: Ada gives way to the default
  // Bea, Refit to no project.
  fireEvent.click(await button('Clear expense'))
  expect([await chosen('Company'), await chosen('Expense 1 category')]).toEqual(['North Wind', 'Travel'])
  expect([await chosen('Employee'), await chosen('Project')]).toEqual(['Ms Bea', 'No project'])
  expect(total()).toContain('AED 0')
})

it('is for the business in the header until it is begun', async () => {
  // Changes the company filter of the header; without an argument it is unset.
  const look = (company?: string) => act(() => useAppStore.getState().setFilters({ company }))
  const owner = async () => [await chosen('Company'), await chosen('Employee'), await chosen('Expense 1 category')]
  const northern = ['North Wind', 'Ms Bea', 'Travel']
  const southern = ['South Wind', 'Ms Cleo', 'Meals']
  show()
  expect(await owner()).toEqual(northern)
  // Stands in for a control of the header, to show that a change from there doesn't pull the focus
  // into the form.
  const header = document.body.appendChild(document.createElement('button'))
  header.focus()
  look('South Wind')
  expect(await owner()).toEqual(southern)
  expect(document.activeElement).toBe(header)
  header.remove()
  look()
  expect(await owner()).toEqual(northern)
  await fill('Expense notes', 'Taxi')
  look('South Wind')
  expect(await owner()).toEqual(northern)
  // The header still says South Wind, yet clearing leaves the form with the company it had.
  fireEvent.click(await button('Clear expense'))
  expect(await owner()).toEqual(northern)
  // What was chosen in the form stays, whatever the header says before and after.
  client.removeQueries()
  await choose('Company', 'South Wind')
  expect(document.activeElement).toBe(await control('Expense 1 category'))
  look('North Wind')
  expect(await owner()).toEqual(southern)
})

// Moves one claim between three companies to tell apart what the user chose and what was filled
// in.
it('keeps what was chosen last where the company offers it, and else what was chosen before', async () => {
  const eastern = {
    ...offered['North Wind'],
    company: 'East Wind',
    defaultEmployee: 'Ada',
    expenseTypes: ['Meals', 'Hotel', 'Travel'],
  }
  // A company without an entry of its own gets the eastern choices.
  server.expense_claim_options = ({ params }) => offered[params?.company ?? ''] ?? eastern
  const companies = ['North Wind', 'South Wind', 'East Wind'].map(name => ({ name, currency: 'AED' }))
  act(() => useAppStore.getState().setSession(erpnextSession({ companies })))
  const chosenThere = async (company: string) => {
    await choose('Company', company)
    return [await chosen('Expense 1 category'), await chosen('Employee'), await chosen('Project')]
  }
  show()
  await fill('Expense 1 amount', '5')
  // Nobody has chosen who claims.
  expect(await chosenThere('East Wind')).toEqual(['Travel', 'Ms Ada', 'No project'])
  // Both employees are defaults here, so the default of each company applies.
  expect(await chosenThere('North Wind')).toEqual(['Travel', 'Ms Bea', 'No project'])
  await chosenThere('East Wind')
  await choose('Expense 1 category', 'Hotel')
  // Ada already stands there as the default. Going by way of Bea makes her a choice, which later
  // companies have to respect.
  await choose('Employee', 'Ms Bea')
  await choose('Employee', 'Ms Ada')
  await choose('Project', 'Refit')
  // Nobody has chosen what stands there instead.
  expect(await chosenThere('South Wind')).toEqual(['Meals', 'Ms Cleo', 'No project'])
  expect(await chosenThere('East Wind')).toEqual(['Hotel', 'Ms Ada', 'Refit'])
  // North Wind offers no Hotel, so the category falls back to Travel, while Ada and Refit are
  // offered and stay.
  expect(await chosenThere('North Wind')).toEqual(['Travel', 'Ms Ada', 'Refit'])
  await choose('Expense 1 category', 'Travel')
  expect(await chosenThere('South Wind')).toEqual(['Meals', 'Ms Cleo', 'No project'])
  // Meals was filled in by the form. Choosing Fuel first and then Meals makes it the user's own
  // choice.
  await choose('Expense 1 category', 'Fuel')
  await choose('Expense 1 category', 'Meals')
  // Meals now wins over the earlier Travel, although North Wind offers both.
  expect(await chosenThere('North Wind')).toEqual(['Meals', 'Ms Ada', 'Refit'])
  // Choosing nothing is a choice too, and replaces Refit for the other companies.
  await choose('Project', 'No project')
  expect(await chosenThere('East Wind')).toEqual(['Meals', 'Ms Ada', 'No project'])
})

it('keeps what stands there when the choices of the same company are read again', async () => {
  const companies = ['North Wind', 'South Wind'].map(name => ({ name, currency: 'AED' }))
  act(() => useAppStore.getState().setSession(erpnextSession({ companies })))
  const standing = async () => [await chosen('Expense 1 category'), await chosen('Employee')]
  show()
  await choose('Employee', 'Ms Ada')
  await choose('Company', 'South Wind')
  expect(await standing()).toEqual(['Meals', 'Ms Cleo'])
  // Ada and Travel, which stood there before the switch, are now offered here as well. A mere
  // rereading must not bring them back.
  server.expense_claim_options = () => ({
    ...offered['South Wind'],
    employees: [person('Ada', 'South Wind'), person('Cleo', 'South Wind')],
    expenseTypes: ['Fuel', 'Meals', 'Travel'],
  })
  await act(() => client.invalidateQueries())
  expect(await standing()).toEqual(['Meals', 'Ms Cleo'])
})

it.each([
  ['a stored claim', 'EXP/1', 'P2 (no longer offered)'],
  ['a new claim', undefined, 'No project'],
])('brings no earlier project back when that of %s is closed', async (_, id, left) => {
  const open = offered['North Wind'] as ExpenseClaimOptions
  server.expense_claim_options = () => ({ ...open, projects: [...open.projects, { name: 'P2', project_name: 'Roof' }] })
  show(id)
  // Refit comes first, so there is an earlier choice that could wrongly return once Roof is
  // closed.
  await choose('Project', 'Refit')
  await choose('Project', 'Roof')
  server.expense_claim_options = () => open
  await act(() => client.invalidateQueries())
  expect(await chosen('Project')).toBe(left)
})

it('changes a draft without giving it to somebody else', async () => {
  // The cache still has the claim as it was before its last change.
  client.setQueryData(['expense-claim-form', 'EXP/1'], { ...stored, remark: 'Before' })
  // Employee, project, cost center and category are all no longer offered. The first and last must
  // be chosen anew, the other two are kept.
  const claim = {
    ...stored,
    employee: 'Gone',
    project: 'P0',
    costCenter: 'Old - NW',
    expenses: [{ ...stored.expenses[0], idx: 1, expenseType: 'Gone' }],
  }
  server.expense_claim_form = () => claim
  show('EXP/1')
  expect([await chosen('Employee'), await chosen('Expense 1 category')]).toEqual(['Select employee', 'Select category'])
  const places = async () => [await chosen('Project'), await chosen('Cost center')]
  expect(await places()).toEqual(['P0 (no longer offered)', 'Old - NW (no longer offered)'])
  // The closed project and cost center belong to North Wind: they don't follow to another company,
  // but return with it.
  await choose('Company', 'South Wind')
  expect([await chosen('Employee'), ...(await places())]).toEqual(['Select employee', 'No project', 'Company default'])
  await choose('Company', 'North Wind')
  expect(await places()).toEqual(['P0 (no longer offered)', 'Old - NW (no longer offered)'])
  // The claim read from the server has no remark, so the cached 'Before' must not show.
  expect((await control('Expense notes')).value).toBe('')
  const save = await button('Save changes')
  await choose('Employee', 'Ms Ada')
  expect([save.disabled, await chosen('Expense 1 category')]).toEqual([true, 'Select category'])
  await choose('Expense 1 category', 'Meals')
  await fill('Expense notes', 'By ferry')

  // A renewed session reads all of it again; what was written stays, and goes where the claim may still be changed.
  await act(async () => emptyQueryCache(client))
  expect((await control('Expense notes')).value).toBe('By ferry')
  // The right to change is withdrawn while the form is open. The button follows each reading, off
  // and on again.
  server.expense_claim_form = () => ({ ...stored, remark: 'Else', actions: { canEdit: false } })
  await act(() => client.invalidateQueries())
  await waitFor(() => expect(save.disabled).toBe(true))
  server.expense_claim_form = () => claim
  await act(() => client.invalidateQueries())
  await waitFor(() => expect(save.disabled).toBe(false))
  // Its panel opens next, and is to show no old total.
  const record = ['record-detail', 'expenses', 'EXP/1']
  client.setQueryData(record, {})
  fireEvent.click(save)
  await waitFor(() => expect(pathname()).toBe('/expenses/EXP%2F1'))
  // P0 and the old cost center go out unchanged, so a save doesn't drop what can no longer be
  // chosen.
  const payload = {
    company: 'North Wind',
    employee: 'Ada',
    postingDate: '2026-03-02',
    project: 'P0',
    costCenter: 'Old - NW',
    remark: 'By ferry',
    expenses: [{ expenseDate: '2026-03-01', expenseType: 'Meals', description: 'Ferry', amount: 10.25 }],
  }
  expect(sent).toEqual([{ name: 'EXP/1', payload, submit: 0 }])
  // Saving has removed the cached detail planted above, so the panel must read it anew.
  expect(client.getQueryData(record)).toBeUndefined()
})

it('warns before it undoes what somebody else has changed, and knows its own save again', async () => {
  show('EXP/1')
  await fill('Expense notes', 'By ferry')
  // The page hears of it, and keeps what was typed.
  const [first, ...others] = stored.expenses
  // Another user's version: 10.26 instead of 10.25, and no cost center.
  const corrected = { ...stored, costCenter: undefined, expenses: [{ ...first, amount: 10.26 }, ...others] }
  server.expense_claim_form = () => corrected
  await act(() => client.invalidateQueries())
  const save = await button('Save changes')
  fireEvent.click(save)
  await screen.findByText(/^Somebody else has changed this claim/)
  // The first attempt only warns. Nothing was sent, and the notes are still there.
  expect([sent, (await control('Expense notes')).value]).toEqual([[], 'By ferry'])
  fireEvent.click(await button('Open the newer version'))
  // Opening the newer version replaces the form, including the notes typed before.
  expect([(await control('Expense 1 amount')).value, (await control('Expense notes')).value]).toEqual(['10.26', ''])

  await fill('Expense notes', 'By bus')
  // Holds the clock still, so that the test decides how much time lies between two clicks.
  const clock = vi.spyOn(performance, 'now').mockReturnValue(5_000)
  // The form now began with the corrected claim, so the former version is itself a foreign change
  // and gets its own warning.
  server.expense_claim_form = () => stored
  fireEvent.click(save)
  await screen.findByText(/^Somebody else has changed this claim/)
  // The answer gets lost, though the claim is stored; the site has filled in what it was sent without, and put the lines
  // in an order of its own.
  server.update_expense_claim = () => {
    server.expense_claim_form = () => ({
      ...corrected,
      remark: 'By bus',
      costCenter: 'Main',
      expenses: corrected.expenses.toReversed(),
    })
    return Promise.reject(new KnownFailure('unavailable', 'Orvanta could not load this data'))
  }
  await waitFor(() => expect(save.disabled).toBe(false))
  // At the same instant as the warning this click does nothing. The one a second later is taken as
  // an answer to it.
  fireEvent.click(save)
  expect(save.disabled).toBe(false)
  clock.mockReturnValue(6_000)
  fireEvent.click(save)
  await screen.findByText(/^Orvanta could not confirm this change/)
  server.update_expense_claim = () => ({ id: 'EXP/1' })
  // The server now holds what the lost request stored, with the cost center filled in and the
  // lines reversed. That must be recognised as the form's own save, so no third warning comes.
  fireEvent.click(save)
  await waitFor(() => expect(pathname()).toBe('/expenses/EXP%2F1'))
  expect(sent).toMatchObject([{ payload: { remark: 'By bus' } }, { payload: { remark: 'By bus' } }])
})

it('tells whoever has left a new claim where the list would show it', async () => {
  const { unmount } = show()
  await fill('Expense 1 amount', '12.5')
  await fill('Posting date', '2026-12-03')
  server.create_expense_claim = () => Promise.reject(new KnownFailure('unavailable', 'No network.'))
  // The form is gone before the refusal arrives, so the failure must reach the store to be seen at
  // all.
  fireEvent.click(await button('Save to drafts'))
  unmount()
  await waitFor(() => expect(useAppStore.getState().failedSaves).toHaveLength(1))
  // A new claim has no id, so the message names it by company and posting date.
  expect(useAppStore.getState().failedSaves[0]?.message).toMatch(
    /^The new expense claim \(North Wind, Dec 3, 2026\) may not have been saved\. /,
  )
})

/**
 * Used for form and record alike: a deleted claim is missing from both, while a submitted one
 * still has its record.
 */
const missing = () => Promise.reject(new KnownFailure('gone', 'Expense Claim EXP/1 not found'))
it.each<[string, typeof server, RegExp]>([
  [
    'submitted',
    { expense_claim_form: () => ({ ...stored, actions: {} }), record_detail: () => ({ docstatus: 1 }) },
    /^Expense claim EXP\/1 has been submitted/,
  ],
  ['deleted', { expense_claim_form: missing, record_detail: missing }, /^Expense claim EXP\/1 has been deleted/],
])('says that the claim was %s by the time of saving', async (_, answers, says) => {
  show('EXP/1')
  await fill('Expense notes', 'By ferry')
  // The answers change after the form was filled in, so it is the reading before the save that
  // meets them.
  Object.assign(server, answers)
  fireEvent.click(await button('Save changes'))
  await screen.findByText(says)
  // Nothing was sent, the notes stay, and no retry is offered for a claim that can't be changed
  // any more.
  expect([sent, (await control('Expense notes')).value, screen.queryByText('Try again')]).toEqual([
    [],
    'By ferry',
    null,
  ])
  // Opened afresh, the same claim gives its reason as a heading.
  cleanup()
  show('EXP/1')
  await screen.findByRole('heading', { name: says })
})

it('writes what the server has no value for as empty', () => {
  const claim = sentClaim(claimOfForm({ ...stored, project: undefined, costCenter: undefined, remark: undefined }))
  // Project and cost center are left out altogether; the remark stays as an empty text.
  expect(Object.keys(claim)).toEqual(['company', 'employee', 'postingDate', 'remark', 'expenses'])
  expect(claim.remark).toBe('')
})

// A text of 1001 characters in a description, or 2001 in the notes, is already too long, and the
// reason says where.
it('names a stored text that would be refused', () => {
  const [first, second] = stored.expenses
  const reason = (changes: Partial<ExpenseClaimForm>) => blockedReason(claimOfForm({ ...stored, ...changes }))
  expect(reason({ expenses: [first, { ...second, description: 'd'.repeat(1001) }] as typeof stored.expenses })).toBe(
    'Shorten the description of expense 2 to continue.',
  )
  expect(reason({ remark: 'n'.repeat(2001) })).toBe('Shorten the expense notes to continue.')
})

it('holds one to a hundred lines', () => {
  const full = { ...newClaim('North Wind'), lines: Array.from({ length: 100 }, () => makeLine('2026-03-01')) }
  // Compared by identity: at either limit the very same draft comes back, not an equal copy.
  expect(withNextLine(full)).toBe(full)
  const single = newClaim('North Wind')
  expect(withoutLine(single, single.lines[0]?.key ?? '')).toBe(single)
})

it.each([
  ['the claim', 'expense_claim_form'],
  ['the choices', 'expense_claim_options'],
])('says why %s could not be read, and reads again', async (_, name) => {
  // Kept aside, so that the retry gets the usual answer.
  const answer = server[name]
  server[name] = () => Promise.reject(new Error('The line is cut.'))
  show('EXP/1')
  await screen.findByText('The line is cut.')
  if (answer) server[name] = answer
  fireEvent.click(await button('Try again'))
  expect(await chosen('Employee')).toBe('Ms Ada')
})

it('leaves the keyboard among the lines when one of them is removed', async () => {
  show()
  fireEvent.click(await button('Add another expense'))
  fireEvent.click(await button('Add another expense'))
  const user = userEvent.setup()
  // Of three lines the second goes. The third moves up, and its button, now 'Remove expense 2',
  // gets the focus.
  await user.click(await button('Remove expense 2'))
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Remove expense 2')
  await user.click(await button('Remove expense 2'))
  // A single line is left and can't be removed, so the focus goes to a select field and not to its
  // disabled button.
  expect(document.activeElement?.getAttribute('role')).toBe('combobox')
})
