/*
 * Tests the whole frame as a user meets it: a scripted bridge stands in for the desktop side, and
 * a small page with two queries shows what is read again. Tests tell the bridge statuses and
 * events, press shortcuts or click, and then look at the screen, the path and the number of
 * readings. The store, the query client and the path are shared by the tests, so they are reset
 * before each one. A first reading by start counts as one in the numbers below.
 */
import { QueryClientProvider, useQuery } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from 'vitest'
import type { OrvantaEvent } from '../../../shared/realtime.ts'
import type { RendererSession } from '../../../shared/session.ts'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { navigate, pathname, queryClient, refreshAfter, useAppStore, writeBusiness } from '../../shell/index.ts'
import { dispatchShortcut } from '../../shell/keyboard/shortcuts.ts'
import { erpnextSession, vynSession } from '../../shell/sessions.fixture.ts'
import { Shell } from './shell.tsx'

/**
 * Made anew before each test. A test that needs another kind of bridge must replace it before
 * start, as the frame takes the bridge while it renders.
 */
let main: ReturnType<typeof scriptBridge>
/**
 * The page's two query functions. How often they were called tells how often a domain was read.
 */
const sales = vi.fn<() => Promise<string>>()
const wallet = vi.fn<() => Promise<string>>()
// The check walks up the whole page at every press.
const user = userEvent.setup({ delay: null, pointerEventsCheck: 0 })

// The store's second argument replaces the state as a whole; a merge would leave behind what an
// earlier test had added. The cache is emptied as well, or the page would find old answers and the
// counts would be off.
beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  queryClient.clear()
  navigate('/', { replace: true })
  sales.mockReset().mockResolvedValue('')
  wallet.mockReset().mockResolvedValue('')
  main = scriptBridge()
})
afterEach(cleanup)

/**
 * Its keys begin with the module and its domain, so that a refresh by prefix such as "module",
 * "sales" finds one query and leaves the other alone.
 */
const Page = () => {
  useQuery({ queryKey: ['module', 'sales', 1], queryFn: sales })
  useQuery({ queryKey: ['module', 'wallet', 1], queryFn: wallet })
  return null
}

/**
 * Sets the session before rendering, since the frame reads it from the store as well as from its
 * property. The empty act at the end lets the first answers and the connection settle, so that a
 * test starts with one reading of each query done.
 */
const start = async (session: RendererSession = erpnextSession()) => {
  act(() => useAppStore.getState().setSession(session))
  const view = render(
    <QueryClientProvider client={queryClient}>
      <Shell session={session} onLogout={async () => undefined}>
        <Page />
      </Shell>
    </QueryClientProvider>,
  )
  await act(async () => undefined)
  return view
}

/**
 * Moves on by a second at each shortcut, so that no two presses bear the same time.
 */
let clock = Date.now()
const command = (name: 'find' | 'new' | 'vyn-ai') => {
  clock += 1000
  return act(async () => void dispatchShortcut(name, clock))
}

/**
 * A sale by default, with a document named after the id: "1" gives "INV-1". The time is no date on
 * purpose, and the list shows it as it stands.
 */
const event = (id: string, changes: Partial<OrvantaEvent> = {}): OrvantaEvent => ({
  schema_version: 1,
  id,
  type: 'change',
  doctype: 'Sales Invoice',
  document: `INV-${id}`,
  domain: 'sales',
  action: 'submitted',
  invalidate: [],
  occurred_at: 'just now',
  ...changes,
})

// The first status finds nothing missed. After it, two "live" statuses read the screen twice,
// which makes three readings with the first one. Coming online connects again while the state is
// "reconnecting", but not once it is "live". Leaving must disconnect and take away all listeners.
it('stays connected while it is there, and reads the screen again at every "live"', async () => {
  const { unmount } = await start()
  expect(main.bridge.realtime.connect).toHaveBeenCalledOnce()
  await main.tell('status', 'reconnecting')
  fireEvent(window, new Event('online'))
  expect(main.bridge.realtime.connect).toHaveBeenCalledTimes(2)
  await main.tell('status', 'live')
  fireEvent(window, new Event('online'))
  expect(main.bridge.realtime.connect).toHaveBeenCalledTimes(2)
  await main.tell('status', 'live')
  expect([sales.mock.calls.length, wallet.mock.calls.length]).toEqual([3, 3])
  unmount()
  expect(main.bridge.realtime.disconnect).toHaveBeenCalledOnce()
  expect(main.listening()).toBe(0)
})

// The notice has to wait: a "connecting" that turns "live" at once is never mentioned. After
// "reconnecting" it is still silent at 1,000 ms and speaks by 2,000 ms.
it('says that it has lost its connection, but not for the moment that a renewed session takes', async () => {
  useAppStore.getState().setConnection('live')
  await start()
  // Switched on after start, and for timeouts alone, so that the first rendering runs on real
  // timers.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const said = (text: string) => screen.queryByText(text) !== null
  const pass = (time: number) => act(async () => void vi.advanceTimersByTime(time))
  await main.tell('status', 'connecting')
  expect(said('Connecting…')).toBe(false)
  await main.tell('status', 'live')
  await pass(2_000)
  await main.tell('status', 'reconnecting')
  await pass(1_000)
  expect(said('Reconnecting…')).toBe(false)
  await pass(1_000)
  expect(said('Reconnecting…')).toBe(true)
})

// A refusal brings no status with it, so the feed itself has to set "offline" when connect
// rejects. Without that the badge would stay at "Connecting…".
it('says that it is offline when the live connection is refused', async () => {
  main.bridge.realtime.connect.mockRejectedValue(new Error('No authorized Orvanta workspace is available'))
  useAppStore.getState().setConnection('connecting')
  await start()
  await screen.findByText('Offline')
})

// While the state is "live" a minute passes without a reading, so the count stays at one. A minute
// of "reconnecting" and a minute of "offline" add one each.
it('reads each minute what is on screen while no live connection gets through', async () => {
  // The date is replaced too, so that the clock and the intervals advance together.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date'] })
  onTestFinished(() => void vi.useRealTimers())
  await start()
  const minute = () => act(() => vi.advanceTimersByTimeAsync(60_000))
  await main.tell('status', 'live')
  await minute()
  expect(sales).toHaveBeenCalledTimes(1)
  await main.tell('status', 'reconnecting')
  await minute()
  expect(sales).toHaveBeenCalledTimes(2)
  await main.tell('status', 'offline')
  await minute()
  expect(sales).toHaveBeenCalledTimes(3)
})

// Three events arrive while the first one's reading hangs. They make one reading, not three: the
// count is two with the one from start. The later events mark it as outdated, which leads to a
// third after the pause.
it('lets a reading end when more changes meanwhile, and reads once more after it', async () => {
  await start()
  let answer = (_: string) => {}
  sales.mockReturnValueOnce(
    new Promise(resolve => {
      // The executor runs at once, so answer is the real resolver before any event is told.
      answer = resolve
    }),
  )
  for (const id of ['1', '2', '3']) await main.tell('event', event(id))
  expect(sales).toHaveBeenCalledTimes(2)
  await act(async () => answer(''))
  // It may have missed a change, and nobody takes it for fresh meanwhile.
  expect([sales.mock.calls.length, queryClient.getQueryState(['module', 'sales', 1])?.isInvalidated]).toEqual([2, true])
  // The pause between two readings lasts up to a second here, hence the waiting.
  await waitFor(() => expect(sales).toHaveBeenCalledTimes(3))
})

// An event that comes during a save is held back until the answer tells whose change it was. The
// answer names INV-1, so the event is the user's own: sales was read by refreshAfter and isn't
// read again, but the wallet, which the event names besides, is. A second event for the same
// record counts as somebody else's change.
it('reads nothing twice for a change of the user’s own, but all for one that follows it', async () => {
  await start()
  let answer = (_: unknown) => {}
  main.bridge.api.mockReturnValueOnce(
    new Promise(resolve => {
      answer = resolve
    }),
  )
  // Started but not awaited, so that the event arrives while the save is still under way.
  const saved = writeBusiness('delete_expense_claim', { name: 'EXP-1' }).then(() => refreshAfter(queryClient, 'sales'))
  // The event is often faster than the answer, which names a new record.
  await main.tell('event', event('1', { invalidate: ['wallet'] }))
  expect(sales).toHaveBeenCalledTimes(1)
  await act(async () => {
    answer({ id: 'INV-1' })
    await saved
  })
  await waitFor(() => expect(wallet).toHaveBeenCalledTimes(2))
  expect(sales).toHaveBeenCalledTimes(2)
  await main.tell('event', event('2', { document: 'INV-1' }))
  expect(sales).toHaveBeenCalledTimes(3)
})

// An event can't wait for a save without end. At first it is held back and the count stays at one;
// after 30 seconds it is read, although the save still has 150 of its 180 seconds to go.
it('reads what others have changed while a workspace takes minutes to save', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  await start()
  main.bridge.api.mockReturnValueOnce(new Promise(resolve => setTimeout(resolve, 180_000)))
  const saved = writeBusiness('create_product_brand', { name: 'Halvik' })
  await main.tell('event', event('1'))
  expect(sales).toHaveBeenCalledTimes(1)
  await act(() => vi.advanceTimersByTimeAsync(30_000))
  expect(sales).toHaveBeenCalledTimes(2)
  // Lets the save finish, so that nothing of it hangs over into the next test.
  await vi.advanceTimersByTimeAsync(150_000)
  await saved
})

// Two events in a hidden window cost no reading. When it is seen again, sales is read once for
// both and the untouched wallet not at all. The event after that is read at once, because a
// refresh in a hidden window begins no pause.
it('reads nothing for a window that nobody can see, and what changed as soon as somebody can', async () => {
  await start()
  // The property is mocked before the event goes out, since listeners look at it when they hear
  // the event.
  const look = (hidden: boolean) => {
    vi.spyOn(document, 'hidden', 'get').mockReturnValue(hidden)
    return act(async () => void document.dispatchEvent(new Event('visibilitychange')))
  }
  await look(true)
  await main.tell('event', event('1'))
  await main.tell('event', event('2'))
  expect(sales).toHaveBeenCalledTimes(1)
  await look(false)
  expect([sales.mock.calls.length, wallet.mock.calls.length]).toEqual([2, 1])
  await main.tell('event', event('3'))
  expect(sales).toHaveBeenCalledTimes(3)
  vi.restoreAllMocks()
})

// The reading under way may have been answered before the change, so its end must not pass for
// fresh. The count is one from start, one that hangs, and one more when the window is back.
it('reads once more what was being read when the window went out of sight, and changed since', async () => {
  await start()
  let answer = (_: string) => {}
  const reading = new Promise<string>(resolve => {
    answer = resolve
  })
  sales.mockReturnValueOnce(reading)
  // Begun while the window is still visible, and not awaited because its answer is held back.
  void queryClient.refetchQueries({ queryKey: ['module', 'sales'] })
  const isHidden = vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  onTestFinished(() => isHidden.mockRestore())
  await main.tell('event', event('1'))
  await act(async () => answer(''))
  isHidden.mockReturnValue(false)
  fireEvent(document, new Event('visibilitychange'))
  await waitFor(() => expect(sales).toHaveBeenCalledTimes(3))
})

// A save that failed without an answer may still have been carried out. Reading after the failure
// may come too early, so the event that follows must be read too, and not be taken for the user's
// own and skipped.
it('reads what a change without an answer has come to, as soon as it is told', async () => {
  await start()
  main.bridge.api.mockRejectedValueOnce(new Error('No answer'))
  await writeBusiness('delete_expense_claim', { name: 'INV-1' }).catch(() => refreshAfter(queryClient, 'sales'))
  expect(sales).toHaveBeenCalledTimes(2)
  await main.tell('event', event('1'))
  await waitFor(() => expect(sales).toHaveBeenCalledTimes(3))
})

// The failure is told while nobody is signed in, and has to wait in the store for its author. The
// second half signs in another user, who must not see what wasn't saved for the first.
it('tells their author of saves that failed after the page was left, until it is noted', async () => {
  const author = erpnextSession()
  const bo = erpnextSession({ user: { id: 'bo', email: '', fullName: 'Bo' } })
  const store = useAppStore.getState()
  await start()
  act(() => store.setSession(null))
  act(() => store.tellFailedSave({ author, message: 'Invoice 7 was not saved.' }))
  act(() => store.setSession(author))
  expect(screen.getByRole('alert').textContent).toBe('Invoice 7 was not saved.')
  await user.click(screen.getByRole('button', { name: 'Dismiss' }))
  expect(screen.queryByRole('alert')).toBeNull()
  act(() => store.tellFailedSave({ author, message: 'Invoice 8 was not saved.' }))
  act(() => store.setSession(bo))
  expect(screen.queryByRole('alert')).toBeNull()
})

// Of the first four events, the repeated id and the unknown schema version are dropped. The
// payment makes the wallet stale and is read, though this account has no right to the wallet. That
// leaves two readings for each domain.
it('lists what the account may see of the events, and reads again what each made stale', async () => {
  await start(erpnextSession({ permissions: ['dashboard', 'sales'] }))
  await main.tell('event', event('1'))
  await main.tell('event', event('1'))
  await main.tell('event', event('2', { schema_version: 2 }))
  await main.tell('event', event('3', { doctype: 'Payment Entry', domain: 'wallet' }))
  expect([sales.mock.calls.length, wallet.mock.calls.length]).toEqual([2, 2])
  // Ids 10 to 29. Together with the first event that is more than the 20 that are kept, so the
  // oldest falls out and INV-29 stands on top.
  await main.tell('event', ...Array.from({ length: 20 }, (_, id) => event(String(id + 10))))

  await user.click(screen.getByRole('button', { name: 'Notifications' }))
  const menu = await screen.findByRole('dialog', { name: 'Live activity' })
  const rows = within(menu).getAllByText(/INV-/)
  expect([rows.length, rows[0]?.parentElement?.textContent]).toEqual([20, 'INV-29 · just now'])
  await user.click(rows[0] as HTMLElement)
  expect(pathname()).toBe('/sales/INV-29')

  await user.click(screen.getByRole('button', { name: 'Notifications' }))
  await user.click(await screen.findByRole('button', { name: 'Clear' }))
  expect(screen.getByText('No new activity in this session.')).toBeDefined()
})

// The POS sends ids in its events, so the number is asked for. The bridge knows document 7 alone;
// for 8 the request fails and the row falls back to the id. The route is built from the id in
// either case.
it('calls an invoice of the POS by its number, and one that is gone by its id', async () => {
  main.bridge.api.mockImplementation(async request => {
    if (!('params' in request) || request.params?.name !== '7') throw new Error('Not found')
    return { id: '7', number: 'SINV-7' }
  })
  await start(vynSession())
  await main.tell('event', event('1', { document: '7' }), event('2', { document: '8' }))
  await user.click(screen.getByRole('button', { name: 'Notifications' }))
  await screen.findByText('SINV-7')
  await user.click(await screen.findByText('8'))
  expect(pathname()).toBe('/sales/8')
})

// Follows one search from the field to the record. The hash and the outer spaces don't count: " #o
// " is one character and sends nothing, while " #oak" asks for "oak". Of three results the item
// filed under sales isn't listed.
it('searches, and opens by keyboard what the account may see', async () => {
  const found = (id: string, doctype: string, domain: string) => ({ id, doctype, domain, title: id, subtitle: '' })
  main.bridge.api.mockImplementation(async request =>
    request.path.endsWith('global_search')
      ? [found('A', 'Item', 'inventory'), found('B', 'Item', 'sales'), found('C', 'Customer', 'contacts')]
      : {},
  )
  // Filtered by path, because the frame sends other requests over the same bridge.
  const searches = () => main.bridge.api.mock.calls.filter(([{ path }]) => path.endsWith('global_search'))
  await start()
  await command('find')
  const field = await screen.findByRole('combobox', { name: 'Search business records' })
  await waitFor(() => expect(document.activeElement).toBe(field))
  // As the lists write an invoice's number.
  await user.keyboard(' #o ')
  expect(screen.getByText('Type at least two characters to search your business.')).toBeDefined()
  expect(searches()).toHaveLength(0)

  // Enter has nothing to open yet and must do no harm. Backspace takes the trailing space away
  // before the rest is typed.
  await user.keyboard('{Enter}{Backspace}ak')
  await screen.findByRole('option', { name: /^A/ })
  expect(searches().at(-1)?.[0]).toMatchObject({ params: { query: 'oak' } })
  expect(screen.getAllByRole('option').map(({ textContent }) => textContent)).toEqual(['AAItem · ', 'CCCustomer · '])

  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  await command('find')
  const again = await screen.findByRole<HTMLInputElement>('combobox', { name: 'Search business records' })
  // Escape keeps the search, and opening it again selects all five characters, so that typing
  // replaces them.
  expect([again.value, again.selectionStart, again.selectionEnd]).toEqual([' #oak', 0, 5])
  await waitFor(() => expect(document.activeElement).toBe(again))
  // Up from the first result wraps round to the last one, the customer.
  await user.keyboard('{ArrowUp}{Enter}')
  expect(pathname()).toBe('/contacts/customer/C')
  await command('find')
  // Once a record was opened the search has served its purpose, and the field begins empty.
  expect((await screen.findByRole<HTMLInputElement>('combobox', { name: 'Search business records' })).value).toBe('')
})

// A tab is sent as a space, and 150 characters are cut to 140. In both cases a note tells the user
// that the search differs from what was pasted.
it.each([
  ['oak\tdesk', 'oak desk', /^Tabs/],
  ['o'.repeat(150), 'o'.repeat(140), /^No more than 140/],
])('searches for a pasted text as far as it may be sent: %j', async (pasted, query, note) => {
  await start()
  await command('find')
  const field = await screen.findByRole('combobox', { name: 'Search business records' })
  await waitFor(() => expect(document.activeElement).toBe(field))
  await user.paste(pasted)
  await screen.findByText(note)
  const search = expect.objectContaining({ params: { query } })
  await waitFor(() => expect(main.bridge.api).toHaveBeenCalledWith(search))
})

// Retries are switched off, or the message would come after them and the test would wait too long.
it('says why a search failed', async () => {
  main.bridge.api.mockRejectedValue(new Error('This API request is not supported'))
  queryClient.setDefaultOptions({ queries: { ...queryClient.getDefaultOptions().queries, retry: false } })
  await start()
  await command('find')
  await user.type(await screen.findByRole('combobox', { name: 'Search business records' }), 'oak')
  await screen.findByText('This API request is not supported')
})

// Asking for the creation palette while the search is open replaces one dialog with the other. The
// checks then go through moving, filtering and choosing by keyboard.
it('offers by name what can be created', async () => {
  await start()
  await command('find')
  await command('new')
  const field = await screen.findByRole('combobox', { name: 'What do you want to create?' })
  await waitFor(() => expect(screen.queryByRole('dialog', { name: 'Search your business' })).toBeNull())
  await waitFor(() => expect(document.activeElement).toBe(field))
  const active = () => screen.getByRole('option', { selected: true }).textContent
  // End goes to the last action, and one step further down wraps round to the first.
  await user.keyboard('{End}')
  expect(active()).toBe('New Vyn AI chatVyn AI')
  await user.keyboard('{ArrowDown}')
  expect(active()).toBe('New sales invoiceSales')
  // The filter ignores case and outer spaces and looks at the detail as well: the two actions
  // found have "Contacts" there, not in their names.
  await user.type(field, ' CONTACTS ')
  expect(screen.getAllByRole('option')).toHaveLength(2)
  await user.type(field, 'x')
  expect(screen.getByText('Nothing matches “CONTACTS x”.')).toBeDefined()
  // The arrow and Enter do nothing while the list is empty. Without the "x" both contacts are
  // back, and one step down from the customer chooses the supplier.
  await user.type(field, '{ArrowDown}{Enter}{Backspace}{ArrowDown}{Enter}')
  expect(pathname()).toBe('/contacts/supplier/new')
  // The same shortcut opens the palette and closes it when pressed again.
  await command('new')
  await screen.findByRole('dialog', { name: 'New…' })
  await command('new')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
})

// Without the assistant the shortcut leaves the path alone and there is no button for it.
it('goes to the assistant where there is one', async () => {
  const { unmount } = await start(erpnextSession({ vynAiAvailable: undefined }))
  await command('vyn-ai')
  expect([pathname(), screen.queryByRole('button', { name: 'Open Vyn AI' })]).toEqual(['/', null])
  unmount()
  await start()
  // The sidebar starts folded, so this unfolds it. Going to the assistant must fold it again,
  // which the last check shows.
  act(() => useAppStore.getState().toggleSidebar())
  await command('vyn-ai')
  expect([pathname(), useAppStore.getState().sidebarCollapsed]).toEqual(['/vyn-ai', true])
})

// Opening the filters closes the profile menu. Within the filters, the first Escape closes the
// list of companies and leaves the very same dialog standing; the second closes that and gives the
// focus back to its button.
it('opens one menu of the top bar at a time, and Escape closes the innermost layer', async () => {
  await start()
  await user.click(screen.getByRole('button', { name: /Profile of/ }))
  await screen.findByRole('menuitem', { name: 'Log out' })
  await user.click(screen.getByRole('button', { name: 'Filters' }))
  const filters = await screen.findByRole('dialog', { name: 'Filters' })
  await waitFor(() => expect(screen.queryByRole('menuitem')).toBeNull())
  await user.click(within(filters).getByRole('combobox', { name: 'Business or company' }))
  await screen.findByRole('option', { name: 'South Wind' })
  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByRole('option', { name: 'South Wind' })).toBeNull())
  expect(screen.getByRole('dialog', { name: 'Filters' })).toBe(filters)
  await user.keyboard('{Escape}')
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Filters' }))
})

// The store still holds a location and a customer from other pages. The reports take neither, so
// the dialog must not name them as active and must not offer their fields.
it('offers the reports no filter that they don’t take, and names none as theirs', async () => {
  navigate('/sales/reports/products')
  await start()
  act(() => useAppStore.getState().setFilters({ warehouse: 'Main store', customer: 'ada' }))
  await user.click(screen.getByRole('button', { name: 'Filters' }))
  const filters = within(await screen.findByRole('dialog', { name: 'Filters' }))
  expect(filters.queryByText(/Main store|ada/)).toBeNull()
  // A second button of that name, within the dialog, unfolds the fields. Waiting for the date
  // makes sure they are there before others are found missing.
  await user.click(filters.getByRole('button', { name: 'Filters' }))
  await filters.findByLabelText('From date')
  expect([filters.queryByLabelText('Business location'), filters.queryByLabelText('Customer')]).toEqual([null, null])
})

// The dialog's open state must not outlive the visit to the assistant, or it would spring open on
// the way back.
it('leaves no menu of the top bar to open by itself when its page is shown again', async () => {
  await start()
  await user.click(screen.getByRole('button', { name: 'Filters' }))
  await screen.findByRole('dialog', { name: 'Filters' })
  await command('vyn-ai')
  act(() => navigate('/'))
  expect(screen.queryByRole('dialog')).toBeNull()
})

// The sidebar starts folded, so the first click unfolds it and the second folds it. The button is
// looked up afresh after each click, as the check must hold even if it was drawn anew.
it('keeps the focus on the button that unfolds and folds the navigation', async () => {
  await start()
  const toggle = () => screen.getByRole('button', { name: 'Toggle navigation' })
  for (const collapsed of [false, true]) {
    await user.click(toggle())
    expect(useAppStore.getState().sidebarCollapsed).toBe(collapsed)
    expect(document.activeElement).toBe(toggle())
  }
})

// A null means that no selector is shown: for a single company there is nothing to choose,
// contacts of the POS have no location, and files have no scope at all.
it.each([
  ['/', erpnextSession(), 'Business scope'],
  ['/', erpnextSession({ companies: [{ name: 'North Wind', currency: 'AED' }] }), null],
  ['/', vynSession(), 'Location scope'],
  ['/contacts/customers', vynSession(), null],
  ['/files', erpnextSession(), null],
])('scopes %s', async (path, session, name) => {
  navigate(path)
  await start(session)
  expect(screen.queryByRole('combobox')?.getAttribute('aria-label') ?? null).toBe(name)
})

// The first half waits for another item before it finds the deletion missing. Otherwise it would
// pass just because the menu hadn't opened yet.
it('offers the deletion of the account to whom it belongs to Vyn POS', async () => {
  const { unmount } = await start()
  const open = () => user.click(screen.getByRole('button', { name: /Profile of/ }))
  await open()
  await screen.findByRole('menuitem', { name: 'Log out' })
  expect(screen.queryByRole('menuitem', { name: 'Delete account' })).toBeNull()
  unmount()
  await start(vynSession())
  await open()
  await user.click(await screen.findByRole('menuitem', { name: 'Delete account' }))
  await screen.findByRole('dialog', { name: 'Delete your Vyn account' })
})

// Asking twice must leave the menu open, not toggle it shut.
it('shows the shortcuts when the application menu asks, without updates in a store build', async () => {
  main = scriptBridge({ storeBuild: true })
  await start()
  await main.tell('help')
  await main.tell('help')
  expect(await screen.findAllByRole('menuitem')).toHaveLength(5)
  expect(screen.queryByText('Check for updates')).toBeNull()
})

// A record opens over its list, so the area stays at 500. The full page is another page and starts
// at 0, yet the list is found at 500 afterwards. Going by the wallet gives that place up, and the
// list starts at 0 again.
it('finds a list as far scrolled as it was left for a record, and every other page at its top', async () => {
  await start()
  const area = screen.getByRole('main')
  // Sets the place and sends the scroll event by hand, so that the frame hears of it before the
  // next path comes.
  const scrolled = (top: number) => {
    area.scrollTop = top
    fireEvent.scroll(area)
  }
  const tops: number[] = []
  const list = '/inventory/products'
  for (const path of [list, '/inventory/I-1', '/inventory/I-1/full', list, '/wallet', list]) {
    act(() => navigate(path))
    tops.push(area.scrollTop)
    if (path === list) scrolled(500)
    if (path.endsWith('full')) scrolled(70)
  }
  expect(tops).toEqual([0, 500, 0, 500, 0, 0])
})
