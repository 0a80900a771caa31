/*
 * Drives the composer in a rendered page against a scripted server, from reading options and
 * contact to the request that a save posts. The scripted bridge asks `server` anew on each call,
 * so a test changes what the server knows by replacing one of its answers midway. Saves are judged
 * by the posted bodies and by the route that follows. The store, query client, answers and bridge
 * are set up before each test, and mocked functions are restored after it.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { navigate, pathname, useAppStore } from '../../shell/index.ts'
import { emptyQueryCache } from '../../shell/query-client.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import { ContactComposer } from './contact-composer.tsx'
import { contactEditableFields } from './contact-form.ts'

type Answer = () => unknown
let server: { options: Answer; form: Answer; save: Answer }
let main: ReturnType<typeof scriptBridge>
let client: QueryClient

const fields = [...contactEditableFields]
const options = {
  canCreateCustomer: true,
  canCreateSupplier: false,
  canLinkCustomer: true,
  canCreateContact: true,
  canCreateAddress: true,
  createFields: { customer: fields },
  defaultCountry: 'Oman',
  customerGroups: ['Retail'],
  customerTypes: ['Company', 'Individual'],
  territories: ['Oman'],
  countries: ['Oman', 'Qatar'],
}
/**
 * The slash in the id is deliberate: it must come out as `C%2F1` in the route after a save.
 * `changes` is spread last, so a test can override anything, the rights included.
 */
const stored = (changes: object = {}) => ({
  name: 'C/1',
  kind: 'customer',
  displayName: 'Delmar Hotels',
  partyType: 'Company',
  email: 'old@delmar.test',
  actions: { canEdit: true, canEditContact: true, canEditAddress: true },
  writableFields: fields,
  ...changes,
})

beforeEach(() => {
  // `true` replaces the whole state instead of merging, so nothing that an earlier test put there
  // survives.
  useAppStore.setState(useAppStore.getInitialState(), true)
  useAppStore.getState().setSession(erpnextSession())
  // Without retries a rejected answer shows at once. The stale time keeps an answer fresh for a
  // test's length unless it is invalidated, which the tests on cached answers rely on.
  client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
  server = { options: () => options, form: () => stored(), save: () => ({ id: 'C/1' }) }
  main = scriptBridge()
  // POST is a save; a path ending in `options` gets the options, and any other read gets the
  // contact.
  main.bridge.api.mockImplementation(async request => {
    if (request.method === 'POST') return server.save()
    return request.path.endsWith('options') ? server.options() : server.form()
  })
})
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

/**
 * The rights follow from the id: without one the composer may only create, with one only edit. A
 * refusal seen in a test therefore comes from the server's answer, not from these props.
 */
const start = (contactId?: string, kind: 'customer' | 'supplier' = 'customer') => {
  navigate(`/contacts/${kind}/new`)
  return render(
    <QueryClientProvider client={client}>
      <ContactComposer initialKind={kind} contactId={contactId} canCreate={!contactId} canEdit={Boolean(contactId)} />
    </QueryClientProvider>,
  )
}
/**
 * Bodies in the order they were posted, including those whose answer was a failure.
 */
const saved = () => main.bridge.api.mock.calls.flatMap(([request]) => (request.method === 'POST' ? [request.body] : []))
const control = (label: string) => screen.findByLabelText<HTMLInputElement>(label)
const type = async (label: string, value: string) => fireEvent.change(await control(label), { target: { value } })
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
const incomplete = () => screen.queryByText(/^Street address, city, and country are required/)

it('creates a customer, once, and only with a whole address or none', async () => {
  // They don't know the customer yet.
  const invoiceOptions = ['sales-invoice-options', 'North Wind']
  client.setQueryData(invoiceOptions, {})
  start()
  expect((await button('Save contact')).disabled).toBe(true)
  await type('Customer or company name *', 'Delmar Hotels')
  expect(screen.getByRole('region', { name: 'Customer preview' }).textContent).toContain('DHCustomer previewDelmar')
  // The country is already Oman from the options, so the postal code is what begins an address.
  // Street and city are then missing, and saving stays blocked until both are there.
  await type('Postal code', '111')
  expect([incomplete() !== null, (await button('Save contact')).disabled]).toEqual([true, true])
  await type('Street address', '1 Quay')
  await type('City', 'Sur')
  expect(incomplete()).toBeNull()

  server.save = () => Promise.reject(new Error('The name is taken.'))
  fireEvent.click(await button('Save contact'))
  await screen.findByText('The name is taken.')
  server.save = () => ({ id: 'C/1' })
  const save = await button('Save contact')
  // Both clicks fall into one `act`, before the button can be drawn disabled. The save itself has
  // to ignore the second.
  act(() => {
    save.click()
    save.click()
  })
  await waitFor(() => expect(pathname()).toBe('/contacts/customer/C%2F1'))
  const payload = {
    kind: 'customer',
    displayName: 'Delmar Hotels',
    partyType: 'Company',
    addressLine1: '1 Quay',
    city: 'Sur',
    postalCode: '111',
    country: 'Oman',
  }
  // Two bodies: the refused attempt and one from the double click. Country and party type are sent
  // though nobody typed them, while fields that were never filled are absent.
  expect(saved()).toEqual([{ payload }, { payload }])
  expect(client.getQueryState(invoiceOptions)?.isInvalidated).toBe(true)
})

it('saves a name that was pasted with a tab, as it is shown', async () => {
  start()
  await type('Customer or company name *', 'Delmar\tHotels')
  // 141 characters go in and 140 are expected out. `savePayload` passes text on unchanged, so
  // neither this cut nor the tab's turning into a space happens there.
  await type('Tax number', 'T'.repeat(141))
  fireEvent.click(await button('Save contact'))
  await waitFor(() => expect(pathname()).toBe('/contacts/customer/C%2F1'))
  expect(saved()).toMatchObject([{ payload: { displayName: 'Delmar Hotels', taxId: 'T'.repeat(140) } }])
})

it('keeps what was typed through new answers and a renewed session, and sends what may still be changed', async () => {
  start('C/1')
  await type('Email address', 'new@delmar.test')
  await type('Tax number', 'T1')
  // The typed text lives in the component's state, so emptying the cache must not reset it.
  act(() => emptyQueryCache(client))
  expect((await control('Email address')).value).toBe('new@delmar.test')
  // Now only the email may be written. The tax number typed earlier must drop out of the payload,
  // and the new name must not replace the one on screen.
  server.form = () => stored({ displayName: 'Renamed', email: 'else@delmar.test', writableFields: ['email'] })
  await act(() => client.invalidateQueries())
  await waitFor(async () => expect((await control('Tax number')).disabled).toBe(true))
  expect((await control('Email address')).value).toBe('new@delmar.test')
  expect((await control('Customer or company name')).value).toBe('Delmar Hotels')
  const clock = vi.spyOn(performance, 'now').mockReturnValue(5_000)
  // Somebody else's address isn't replaced unasked.
  fireEvent.click(await button('Update contact'))
  await screen.findByText(/^Somebody else has changed this contact/)
  // The second press of a double click, one that came too soon, and a key that is held.
  for (const now of [5_100, 5_900, 6_400, 6_450]) {
    clock.mockReturnValue(now)
    fireEvent.click(await button('Update contact'))
  }
  await screen.findByText(/^Somebody else has changed this contact/)
  expect(saved()).toEqual([])
  clock.mockReturnValue(7_200)
  fireEvent.click(await button('Update contact'))
  await waitFor(() => expect(pathname()).toBe('/contacts/customer/C%2F1'))
  expect(saved()).toEqual([{ name: 'C/1', payload: { kind: 'customer', name: 'C/1', email: 'new@delmar.test' } }])
})

it('opens the version that somebody else has saved, when asked', async () => {
  start('C/1')
  await type('Tax number', 'T1')
  server.form = () => stored({ displayName: 'Delmar', taxId: 'T2' })
  // The save reads the contact again first, and so finds the other version before posting.
  fireEvent.click(await button('Update contact'))
  fireEvent.click(await button('Open the newer version'))
  expect((await control('Tax number')).value).toBe('T2')
  expect((await control('Customer or company name')).value).toBe('Delmar')
  expect((await button('Update contact')).disabled).toBe(true)
})

it('begins with the contact as it is, not as the cache kept it', async () => {
  client.setQueryData(['business-contact-form', 'customer', 'C/1'], stored({ displayName: 'Before' }))
  // Nothing is mounted yet, so this only marks the entry stale. Were the form filled from it,
  // 'Before' would stay, because filling happens once.
  await client.invalidateQueries()
  start('C/1')
  await screen.findByDisplayValue('Delmar Hotels')
  expect((await button('Update contact')).disabled).toBe(true)
})

it('opens though another contact has changed while this one was read', async () => {
  start('C/1')
  const change = client.getQueryCache().subscribe(({ query }) => {
    if (query.queryKey[0] !== 'business-contact-form' || query.state.status !== 'success') return
    // Unsubscribes first, since the invalidation below notifies this same listener. `none` marks
    // the answer stale without another read, so the composer must accept it for having been read
    // since it opened.
    change()
    void client.invalidateQueries({ refetchType: 'none' })
  })
  await screen.findByDisplayValue('Delmar Hotels')
})

// The first row fails because the answer's name is not the id asked for. In the second the options
// refuse suppliers; its `null` is never asked for, as a new contact reads no form.
it.each<[string, string | undefined, 'customer' | 'supplier', Answer, string]>([
  ['another contact', 'C/1', 'customer', () => stored({ name: 'C/2' }), 'Editing this customer is unavailable'],
  ['no right to create', undefined, 'supplier', () => null, 'Creating suppliers is unavailable'],
])('is closed for %s', async (_, id, kind, form, title) => {
  server.form = form
  start(id, kind)
  await screen.findByRole('heading', { name: title })
  fireEvent.click(await button(`Back to ${kind}s`))
  expect(pathname()).toBe(`/contacts/${kind}s`)
})

it('says why a contact could not be read, and reads it again', async () => {
  server.form = () => Promise.reject(new Error('The line is cut.'))
  start('C/1')
  await screen.findByText('The line is cut.')
  server.form = () => stored()
  fireEvent.click(await button('Try again'))
  await screen.findByDisplayValue('Delmar Hotels')
})
