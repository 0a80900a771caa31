/*
 * Renders the contact list with a scripted server and follows it from the rows through a contact's
 * options to deletion and archiving. Requests are logged in `asked` and answered from `answers` by
 * method name, so tests can count calls as well as change replies midway. Gates hold an answer
 * back, to look at the page while a read or a deletion is still under way. Most checks concern
 * rights: a deletion has to rest on a fresh record, not on what the cache or an earlier read
 * allowed.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { ContactSummary } from '../../../shared/records.ts'
import { scriptListEnd } from '../../kit/list-end.fixture.ts'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { navigate, pathname, useAppStore } from '../../shell/index.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import { ContactListPage, type ContactListProps } from './contact-list-page.tsx'

type Answer = (input: Record<string, unknown>) => unknown
let answers: Record<string, Answer>
let asked: { name: string; input: Record<string, unknown> }[]
let client: QueryClient

const contact = (changes: Partial<ContactSummary> = {}): ContactSummary => ({
  id: 'C/1',
  kind: 'customer',
  name: 'Ada Ltd',
  balance: 1250.5,
  currency: '',
  disabled: false,
  ...changes,
})
const supplier = (name: string, changes: Partial<ContactSummary>) =>
  contact({ id: name, name, kind: 'supplier', ...changes })
/**
 * Carries no currency of its own; the first test adds one to see it used for contacts whose
 * currency is empty.
 */
const listing = (...records: ContactSummary[]) => ({ records, total: records.length, page: 1, pageSize: 12 })
const live = (doctype: string, actions: object, id = 'C/1') => ({ id, doctype, actions })

beforeEach(() => {
  navigate('/contacts/customers')
  useAppStore.setState(useAppStore.getInitialState(), true)
  scriptListEnd()
  client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
  asked = []
  answers = {
    contact_list: () => listing(contact()),
    business_contact_options: () => ({ canCreateCustomer: true }),
    business_contact_form: () => ({ actions: { canEdit: true } }),
    record_detail: () => live('Customer', { canDelete: true }),
  }
  scriptBridge().bridge.api.mockImplementation(async request => {
    // The method is what follows the last dot of the path. One without an answer yields undefined.
    const name = request.path.split('.').at(-1) ?? ''
    const input = (request.method === 'POST' ? request.body : request.params) as Record<string, unknown>
    // Logged before the answer is made, so calls that are held back or fail are counted too.
    asked.push({ name, input })
    return answers[name]?.(input)
  })
})
afterEach(() => {
  cleanup()
  vi.unstubAllGlobals()
})

/**
 * Kept apart from `show` so that a test can render again with other props over the same client.
 */
const page = (props: ContactListProps) => (
  <QueryClientProvider client={client}>
    <ContactListPage {...props} />
  </QueryClientProvider>
)
const show = (props: ContactListProps, session = erpnextSession()) => {
  act(() => useAppStore.getState().setSession(session))
  return render(page(props))
}
const count = (name: string) => asked.filter(one => one.name === name).length
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
const press = async (name: string) => fireEvent.click(await button(name))
/**
 * The options are a `dialog` and the question before deleting an `alertdialog`, so this doesn't
 * find the question.
 */
const options = () => screen.queryByRole('dialog')
/**
 * The promise runs its function at once, so `open` is already the real resolver when it is
 * returned. Opening inside `act` lets the updates that follow settle.
 */
const gate = () => {
  let open: () => void = () => {}
  const wait = new Promise<void>(resolve => {
    open = resolve
  })
  return { wait, open: () => act(async () => open()) }
}

it('lists customers with what is known of them, and offers a new one when the server would take it', async () => {
  const known = { email: 'a?b@ada.test', phone: '+971 4 555', address: '1 Quay', taxId: 'T1', image: '/files/ada.png' }
  // The second contact has a blank name and no details, so its row falls back to 'Unnamed', a
  // question mark and dashes.
  answers.contact_list = () => ({ ...listing(contact(known), contact({ id: 'C2', name: ' ' })), currency: 'SAR' })
  show({ kind: 'customer', canCreate: true })
  act(() => useAppStore.getState().setFilters({ company: 'North Wind' }))
  await button('New customer')
  // The first row is the header.
  const rows = (await screen.findAllByRole('row')).slice(1)
  // 1250.5 is shown as 1,251, in the listing's currency.
  expect(rows.map(row => row.textContent)).toEqual([
    'Ada Ltda?b@ada.testSAR 1,251+971 4 5551 QuayT1',
    '?Unnamed—SAR 1,251———',
  ])
  // The question mark in the email is escaped, as it would otherwise begin the link's parameters.
  // The phone number loses its spaces in the link but not on screen.
  expect(screen.getAllByRole('link').map(link => link.getAttribute('href'))).toEqual([
    'https://help.vyn.test/orvanta',
    'mailto:a%3Fb@ada.test',
    'tel:+9714555',
  ])
  const picture = rows[0]?.querySelector('img')
  expect(picture?.src).toBe('https://north.enterprise.vyn.test/files/ada.png')
  // A click beside the links and controls.
  fireEvent.click(rows[0] as HTMLElement)
  expect(pathname()).toBe('/contacts/customer/C%2F1')
  // Once the picture fails, the first letter takes its place, which gives 'A' before 'Ada Ltd'.
  fireEvent.error(picture as HTMLElement)
  expect(rows[0]?.textContent).toContain('AAda Ltd')
  // The company is set after the first render, so the last request is the one that has to carry
  // it.
  expect(asked.findLast(({ name }) => name === 'contact_list')?.input).toEqual({
    kind: 'customer',
    search: '',
    company: 'North Wind',
    page: 1,
    page_size: 12,
  })
})

it('offers no deletion on what the cache had kept, and deletes once, what it then never reads again', async () => {
  const reading = gate()
  // The cache already permits deletion, but the read is held: Edit may show, Delete not before the
  // gate opens.
  client.setQueryData(['record-detail', 'contacts', 'customer', 'C/1'], live('Customer', { canDelete: true }))
  answers.record_detail = () => reading.wait.then(() => live('Customer', { canDelete: true }))
  show({ kind: 'customer', canEdit: true, canDelete: true })
  await press('Options for Ada Ltd')
  await button('Edit')
  expect(screen.queryByRole('button', { name: 'Delete' })).toBeNull()
  await reading.open()

  await press('Delete')
  // Escape closes the question alone; the options beneath it stay.
  fireEvent.keyDown(await screen.findByRole('alertdialog'), { key: 'Escape' })
  await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull())
  expect(options()).not.toBeNull()

  const deleting = gate()
  // The server tells of the change before it answers.
  answers.delete_business_contact = () => client.invalidateQueries().then(() => deleting.wait)
  await press('Delete')
  const question = await screen.findByRole('alertdialog', { name: 'Confirm Contacts Deletion' })
  const confirm = within(question).getByRole('button', { name: 'Confirm' })
  // Two clicks before anything is drawn again must still send a single deletion.
  act(() => {
    confirm.click()
    confirm.click()
  })
  await waitFor(() => expect(count('delete_business_contact')).toBe(1))
  // While the deletion is under way, neither Escape nor the close button may shut the options.
  fireEvent.keyDown(options() as HTMLElement, { key: 'Escape' })
  expect((await button('Close contact options')).disabled).toBe(true)
  // Counted while the deletion is held, after its request has gone out. Later the list is read
  // once more, but the deleted contact's record and form are not, and its cached record is gone.
  const [records, forms] = [count('record_detail'), count('business_contact_form')]
  const lists = count('contact_list')
  await deleting.open()
  await waitFor(() => expect(options()).toBeNull())
  await waitFor(() => expect(count('contact_list')).toBe(lists + 1))
  expect([count('record_detail'), count('business_contact_form')]).toEqual([records, forms])
  expect(client.getQueryData(['record-detail', 'contacts', 'customer', 'C/1'])).toBeUndefined()
  expect(asked.find(({ name }) => name === 'delete_business_contact')?.input).toEqual({ kind: 'customer', name: 'C/1' })
})

it('refuses a deletion that the fresh record no longer allows, and says so until the options open again', async () => {
  show({ kind: 'customer', canDelete: true })
  await press('Options for Ada Ltd')
  await press('Delete')
  // Somebody changes a contact: what is asked stays while all is read again.
  const reading = gate()
  answers.record_detail = () => reading.wait.then(() => live('Customer', { canDelete: true }))
  act(() => void client.invalidateQueries())
  // One read came from opening the options, the second from the invalidation. The question has to
  // outlast it.
  await waitFor(() => expect(count('record_detail')).toBe(2))
  expect(screen.queryByRole('alertdialog')).not.toBeNull()
  await reading.open()
  // The page still shows the permission from the last read. Confirming reads the record again,
  // finds the right gone and posts no deletion.
  answers.record_detail = () => live('Customer', { canDelete: false })
  await press('Confirm')
  await screen.findByText('Delete permission is no longer available.')
  expect(screen.queryByRole('button', { name: 'Delete' })).toBeNull()
  expect(count('delete_business_contact')).toBe(0)

  // Opening the options again starts a new check, so the old refusal disappears and the failed
  // check is reported in its place.
  answers.record_detail = () => Promise.reject(new Error('gone'))
  await press('Close contact options')
  await press('Options for Ada Ltd')
  await screen.findByText('Delete availability could not be checked.')
  expect(screen.queryByText('Delete permission is no longer available.')).toBeNull()
  answers.record_detail = () => live('Customer', { canDelete: true })
  await press('Retry delete check')
  await button('Delete')
})

it('shows suppliers in the view of their state, and takes an archive change only when it is confirmed', async () => {
  // `archived` outweighs `disabled`, so Now is active though disabled. Unknown has neither and
  // isn't listed as active, yet the total still counts all four.
  const rows = [
    supplier('Old', { archived: true }),
    supplier('Older', { disabled: true }),
    supplier('Now', { archived: false, disabled: true }),
    supplier('Unknown', { disabled: undefined as unknown as boolean }),
  ]
  answers.contact_list = () => listing(...rows)
  // Echoes the name asked for, so that the record matches whichever supplier's options are open.
  answers.record_detail = ({ name }) => live('Supplier', { canArchive: true, canRestore: false }, String(name))
  const rights = { kind: 'supplier', canArchive: true } as const
  const { rerender } = show(rights)
  const now = await button('Options for Now')
  expect(screen.getAllByRole('button', { name: /^Options/ })).toEqual([now])
  screen.getByText('All 4 suppliers loaded')

  // `fireEvent.click` moves no focus, so it is set by hand; closing the options has to return it
  // here.
  now.focus()
  fireEvent.click(now)
  // The reply says `archived: false` to a request to archive. That contradicts it, so the options
  // stay open with a message.
  answers.set_contact_archived = () => ({ id: 'Now', archived: false })
  await press('Archive supplier')
  await screen.findByText('The archive change could not be confirmed. Refresh the list before trying again.')
  answers.set_contact_archived = input => ({ id: input.name, archived: input.archived })
  await press('Archive supplier')
  await waitFor(() => expect(options()).toBeNull())
  await waitFor(() => expect(document.activeElement).toBe(now))

  // Another view closes the options; one who may only archive can restore nothing.
  fireEvent.click(now)
  await button('Archive supplier')
  rerender(page({ ...rights, archived: true }))
  await waitFor(() => expect(options()).toBeNull())
  await screen.findByText(/^Archived suppliers are hidden/)
  await press('Options for Older')
  // A missing button proves something only after the record has arrived, so this waits until no
  // read is running.
  await waitFor(() => expect(client.isFetching()).toBe(0))
  expect(screen.queryByRole('button', { name: /supplier$/ })).toBeNull()
  await press('View details')
  expect([pathname(), options()]).toEqual(['/contacts/supplier/Older', null])
})
