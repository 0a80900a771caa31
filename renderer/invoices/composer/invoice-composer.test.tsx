/*
 * Drives the sales invoice composer through its rendered page and checks both what it shows and
 * which requests it sends. A scripted bridge routes each request to one of the four functions in
 * the shared `server` object, and tests replace those functions midway to change what the next
 * read or save meets. `start` prepares session, filters and path before it renders, the small
 * helpers then act on fields by their labels, and `asked` reads the sent requests back from the
 * bridge. Store, bridge, query cache and answers are made anew before each test, so call counts
 * and cached data belong to one test alone.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { KnownFailure } from '../../../shared/failures.ts'
import type { RendererSession } from '../../../shared/session.ts'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { navigate, pathname, useAppStore, type WorkspaceFilters } from '../../shell/index.ts'
import { emptyQueryCache } from '../../shell/query-client.ts'
import { erpnextSession, vynSession } from '../../shell/sessions.fixture.ts'
import { SalesInvoiceComposer } from './invoice-composer.tsx'

/**
 * Loose on purpose of the checks below: answers may leave out fields or carry extra ones, such as
 * a draft without remarks or a record that holds nothing but a currency.
 */
type Answer = Record<string, unknown>
type Params = Record<string, string>

let main: ReturnType<typeof scriptBridge>
let client: QueryClient
/** What the server answers; a failure when it is one. */
let server: {
  /**
   * Receives the request's parameters, so that an answer can depend on company, warehouse or
   * search text. It is typed as synchronous; tests that hold an answer back cast a promise to
   * `Answer`, which works because the async mock below awaits whatever it returns.
   */
  options: (params: Params) => Answer
  draft: () => Answer
  detail: () => Answer | Promise<Answer>
  save: () => Answer | Promise<Answer>
}

/**
 * The second customer has an empty name, so the page has to show its code instead: tests pick it
 * as CUST-2 and find that code in the field.
 */
const customers = [
  { name: 'CUST-1', customer_name: 'Delmar Hotels' },
  { name: 'CUST-2', customer_name: '' },
]
/**
 * One unit at 489.5, with a fraction so that rounding shows in the estimates. A stored draft line
 * uses 400 instead, which tells a kept price from one taken out of this list.
 */
const desk = {
  itemCode: 'DESK',
  itemName: 'Oak desk',
  itemGroup: 'Furniture',
  stockUom: 'Nos',
  availableQty: 3,
  units: [{ uom: 'Nos', conversionFactor: 1, rate: 489.5 }],
}
/**
 * The same product at 500. When 500 appears in a line, the price came from a fresh read and not
 * from the list that was cached at 489.5.
 */
const dearer = { ...desk, units: [{ uom: 'Nos', conversionFactor: 1, rate: 500 }] }
/**
 * Changes replace whole top-level keys and aren't merged: `options({ items: [] })` would leave no
 * product, while the tax templates would remain. Every call builds a new object.
 */
const options = (changes: Answer = {}) => ({
  company: 'North Wind',
  currency: 'AED',
  canCreate: true,
  warehouses: [{ name: 'Main store', company: 'North Wind' }],
  taxTemplates: [
    { name: 'T0', title: 'Export', isDefault: false, estimatedRate: 0 },
    { name: 'T5', title: 'VAT 5%', isDefault: true, estimatedRate: 5 },
  ],
  customers,
  items: [desk],
  ...changes,
})
/**
 * Has no remarks, no currency and no tax template. The tests rely on this: the notes start out
 * empty, and two desks at 400 give an estimated total of exactly 800.
 */
const draft = (changes: Answer = {}) => ({
  name: 'SINV/7',
  modified: 'version 1',
  company: 'North Wind',
  customer: customers[0],
  postingDate: '2026-03-01',
  dueDate: '2026-03-31',
  items: [{ ...desk, key: 'row9', quantity: 2, uom: 'Nos', rate: 400, discountPercentage: 0 }],
  actions: { canEdit: true, canDelete: true },
  ...changes,
})

beforeEach(() => {
  // Test DOMs such as jsdom have no scrolling of their own, so a call to this method from an
  // opened list would throw without the no-op.
  Element.prototype.scrollIntoView = () => undefined
  // The second argument replaces the whole state and doesn't merge, so keys that an earlier test
  // set, such as failed saves, don't linger.
  useAppStore.setState(useAppStore.getInitialState(), true)
  main = scriptBridge()
  // Without retries a failing answer reaches the page at once. Data counts as fresh for 30 seconds
  // by default, which is why tests have to invalidate queries or move the clock to get outdated
  // choices.
  client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
  server = { options: () => options(), draft: () => draft(), detail: () => ({}), save: () => ({ id: 'SINV/7' }) }
  // The function is async, so a `server` function that throws outright becomes a rejected request
  // like one that returns a rejected promise. It looks `server` up at each call, which lets a test
  // swap an answer while the page is open. Creating and updating both end in `save`; whatever is
  // neither a POST, a record detail nor options is taken for a read of the draft.
  main.bridge.api.mockImplementation(async request => {
    if (request.method === 'POST') return server.save()
    if (request.path.endsWith('record_detail')) return server.detail()
    return request.path.endsWith('options') ? server.options(request.params as Params) : server.draft()
  })
})
afterEach(() => {
  cleanup()
  // Undoes both the faked timeouts and a system time that a test has set; otherwise the next test
  // would run on the wrong day.
  vi.useRealTimers()
})

const start = (
  props: { invoiceId?: string; initialCustomerId?: string } = {},
  session = erpnextSession(),
  filters: Partial<WorkspaceFilters> = {},
) => {
  // Session and filters are in the store before the first render, so the form begins with them and
  // doesn't have to move to them afterwards.
  act(() => useAppStore.getState().setSession(session))
  act(() => useAppStore.getState().setFilters(filters))
  // A known starting path: a test that expects the page to have moved on, or to have stayed, can
  // compare against it. The query client isn't renewed here, so a second `start` in the same test
  // finds the cache of the first.
  navigate('/sales/new')
  return render(
    <QueryClientProvider client={client}>
      <SalesInvoiceComposer {...props} />
    </QueryClientProvider>,
  )
}
/**
 * Gives the body of a write and the parameters of a read, in the order they were sent. Paths are
 * matched by their ending, so 'options' finds the same requests as 'sales_invoice_options'. The
 * array is new each time; one kept in a variable doesn't grow with later requests.
 */
const asked = (name: string) =>
  main.bridge.api.mock.calls.flatMap(([request]) =>
    request.path.endsWith(name) ? [request.method === 'POST' ? request.body : request.params] : [],
  )
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
const press = async (name: string) => fireEvent.click(await button(name))
/**
 * The selector leaves out other elements with the same label, such as buttons that open a list. It
 * looks at once and throws if the field isn't there, so tests first await something that shows the
 * form has loaded.
 */
const control = (label: string) => screen.getByLabelText<HTMLInputElement>(label, { selector: 'input, textarea' })
/**
 * Sets the whole text in a single change event, without key events. Tests about Enter, arrows or
 * scanning use `userEvent` or `keyDown` instead.
 */
const type = (label: string, value: string) => fireEvent.change(control(label), { target: { value } })
const notes = () => control('Invoice notes').value
/**
 * Focus alone opens these searchable lists, and a bare click takes the option.
 */
const pick = async (field: string, choice: RegExp) => {
  fireEvent.focus(await screen.findByRole('combobox', { name: field }))
  fireEvent.click(await screen.findByRole('option', { name: choice }))
}
/**
 * For the plain selects such as company and location. Unlike `pick` it sends the full pointer
 * sequence of a real click.
 */
const choose = async (field: string, choice: string) => {
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: field }))
  await user.click(await screen.findByRole('option', { name: choice }))
}
/**
 * Text content joins label and amount without a space, hence expectations such as 'Estimated
 * totalAED 800.00'.
 */
const estimate = () => screen.getByRole('region', { name: 'Draft estimate' }).textContent
/**
 * The button is looked up again at each try, so the check also holds when the page has replaced
 * the element in the meantime.
 */
const mayNotSave = (label: string) => waitFor(async () => expect((await button(label)).disabled).toBe(true))
const maySave = (label: string) => waitFor(async () => expect((await button(label)).disabled).toBe(false))

it('writes a draft for the customer that the route names, once', async () => {
  // 122 characters long, over the 100 that a search may carry, and with a slash in it. The search
  // is cut to 100 characters, while the saved payload must hold the whole name.
  const id = `${'C'.repeat(120)}/1`
  // The long-named customer comes back only when a search is sent, so the form can't find it in
  // the first general list.
  server.options = ({ customer_query }) =>
    options({ customers: customer_query ? [...customers, { name: id, customer_name: 'Long Ltd' }] : customers })
  start({ initialCustomerId: id })
  await screen.findByDisplayValue('Long Ltd')
  await pick('Add a product', /Oak desk/)
  // Picking the same product again raises the quantity of its line; the payload below has one line
  // with quantity 2.
  await pick('Add a product', /Oak desk/)
  type('Oak desk discount', '10')
  type('Invoice notes', 'Thanks')
  // 2 × 489.5, less a tenth, and 5 % tax on top
  expect(estimate()).toContain('Estimated tax (5%)AED 44.06Estimated totalAED 925.16')

  const asks = asked('sales_invoice_options')
  expect(asks[0]).toEqual({ company: 'North Wind', customer_query: id.slice(0, 100) })
  const save = await button('Save to drafts')
  // Both clicks fall into one `act`, so no render disables the button between them. The form
  // itself has to notice that a save is already under way.
  act(() => {
    save.click()
    save.click()
  })
  await waitFor(() => expect(pathname()).toBe('/sales/SINV%2F7'))
  // Saving reads the options exactly once more before it writes, so that the permission and the
  // choices it relies on are current. The double click must not add a second read.
  expect(asked('sales_invoice_options')).toHaveLength(asks.length + 1)
  // The Swedish locale writes dates as YYYY-MM-DD in local time. `toISOString` would give the UTC
  // day, which can be another one near midnight.
  const today = new Date().toLocaleDateString('sv')
  // `toEqual` on the whole body also catches a field too many. The rate is sent before the
  // discount, 489.5 with 10 per cent beside it, and the tax template is the default one, which
  // nobody chose.
  expect(asked('create_sales_invoice')).toEqual([
    {
      submit: 0,
      payload: {
        company: 'North Wind',
        customer: id,
        postingDate: today,
        dueDate: today,
        reference: '',
        taxesAndCharges: 'T5',
        discountPercentage: 0,
        remarks: 'Thanks',
        updateStock: false,
        items: [{ itemCode: 'DESK', quantity: 2, uom: 'Nos', rate: 489.5, discountPercentage: 10 }],
      },
    },
  ])
})

it('says that another company has the customer of the route, and finds the customer there', async () => {
  const southern = { name: 'CUST-9', customer_name: 'Southern Ltd' }
  // South Wind names this customer only in answer to a search; its general list has the usual two.
  // The form therefore can't tell from a cached general list that the customer is missing.
  server.options = ({ company, customer_query }) =>
    options({ company, customers: company === 'South Wind' && customer_query ? [southern] : customers })
  const user = userEvent.setup()
  const chooseSouth = async () => {
    await user.click(await screen.findByRole('combobox', { name: 'Company' }))
    await user.click(await screen.findByRole('option', { name: 'South Wind' }))
  }
  // Its first customers are known from an earlier invoice.
  const earlier = start()
  await chooseSouth()
  await waitFor(() => expect(asked('sales_invoice_options')).toContainEqual({ company: 'South Wind' }))
  // Unmounting before the read has ended could leave South Wind's general list out of the cache,
  // and the second form would then not meet the case in question.
  await waitFor(() => expect(client.isFetching()).toBe(0))
  earlier.unmount()

  start({ initialCustomerId: 'CUST-9' })
  await screen.findByText(/^North Wind doesn’t have this customer/)
  await chooseSouth()
  await screen.findByDisplayValue('Southern Ltd')
  expect(screen.queryByText(/doesn’t have this customer/)).toBeNull()
})

it.each([
  {
    at: 'a workspace',
    session: erpnextSession(),
    scopes: [{ company: 'North Wind' }, { company: 'South Wind' }],
    shown: [
      ['North Wind', 'No location selected'],
      ['South Wind', 'No location selected'],
    ],
    own: ['South Wind', 'Depot'],
  },
  {
    at: 'the POS',
    session: vynSession(),
    scopes: [{ warehouse: '7' }, { warehouse: '8' }],
    shown: [
      ['Corner Shop', 'High Street'],
      ['Corner Shop', 'Harbour · #8'],
    ],
    own: ['Corner Shop', 'Harbour · #9'],
  },
])('follows the header at $at until it is begun', async ({ session, scopes: [first, second], shown, own }) => {
  // The locations offered are those of the session, so that every place named in `shown` and `own`
  // can be found in the select.
  server.options = ({ company }) => options({ company, warehouses: session.warehouses })
  start({ initialCustomerId: 'GONE' }, session, first)
  const fields = ['Company', 'Business location']
  // Moves the header's filters, waits until no read is running, and gives the texts of company and
  // location. Waiting matters where the form is expected to stay put: a late change would
  // otherwise go unnoticed.
  const look = async (filters: Partial<WorkspaceFilters> = {}) => {
    act(() => useAppStore.getState().setFilters(filters))
    await waitFor(() => expect(client.isFetching()).toBe(0))
    return fields.map(name => screen.getByRole('combobox', { name }).textContent)
  }
  await screen.findByText(/doesn’t have this customer/)
  expect(await look(second)).toEqual(shown[1])
  // The customer of the route is looked for there as well.
  await screen.findByText(/doesn’t have this customer/)
  expect(await look(first)).toEqual(shown[0])
  // A chosen customer counts as having begun the invoice. From here the header moves to the second
  // scope while the form keeps the first. The customer named by the route didn't count, as the two
  // moves before this show.
  await pick('Select customer', /Delmar/)
  expect(await look(second)).toEqual(shown[0])
  // Clearing the form unties it from the earlier choice, and it follows the header again.
  await press('Clear invoice')
  expect(await look(first)).toEqual(shown[0])
  // What was chosen in the form stays.
  const user = userEvent.setup()
  // Company comes first and location second, since the locations on offer may depend on the
  // company. Neither `own` pair is a scope the header takes, so a form that still followed it
  // would show something else.
  for (const [at, name] of fields.entries()) {
    await user.click(screen.getByRole('combobox', { name }))
    await user.click(await screen.findByRole('option', { name: own[at] }))
  }
  await look(second)
  expect(await look(first)).toEqual(own)
})

it('has the tax template, the location and the customer back after a wrong click on the company', async () => {
  // North Wind searches by exact code here: CUST-1 finds Delmar Hotels, whereas the word 'hotel'
  // would find nobody. South Wind has neither customers nor locations, and a default template of
  // its own, so each of the three choices has to give way.
  server.options = ({ company, customer_query }) =>
    company === 'North Wind'
      ? options({ customers: customers.filter(({ name }) => !customer_query || name === customer_query) })
      : options({
          company,
          warehouses: [],
          taxTemplates: [{ name: 'S5', title: 'South 5%', isDefault: true }],
          customers: [],
        })
  start({}, erpnextSession(), { warehouse: 'Main store' })
  const chosen = () =>
    ['Tax template', 'Business location'].map(name => screen.getByRole('combobox', { name }).textContent)
  await pick('Select customer', /Delmar/)
  await choose('Tax template', 'Export')
  await choose('Company', 'South Wind')
  await screen.findByText(/^South Wind doesn’t have this customer/)
  expect([...chosen(), control('Select customer').value]).toEqual(['South 5%', 'No location selected', ''])
  // Leaves mere search text in the field. On the way back it must yield to the customer who was
  // chosen before, and not be searched for in that customer's place.
  type('Select customer', 'hotel')
  await choose('Company', 'North Wind')
  await screen.findByDisplayValue('Delmar Hotels')
  expect(chosen()).toEqual(['Export', 'Main store'])
  // Another location has its options read, and for that time there are no templates.
  await choose('Business location', 'No location selected')
  await waitFor(() => expect(client.isFetching()).toBe(0))
  expect(chosen()).toEqual(['Export', 'No location selected'])
})

it('takes out lines that were priced in another currency, says so, and has them back with it', async () => {
  // Only the currency differs between the companies; both offer the same desk at the same figure.
  // Any amount that stayed would therefore look plausible while meaning other money.
  server.options = ({ company }) => options({ company, currency: company === 'North Wind' ? 'AED' : 'SAR' })
  start()
  await pick('Add a product', /^Oak desk/)
  expect(estimate()).toContain('AED 489.50')
  const user = userEvent.setup()
  // Hides the outer `choose` and shares one `user` across all the switches of this test.
  const choose = async (company: string) => {
    await user.click(screen.getByRole('combobox', { name: 'Company' }))
    await user.click(await screen.findByRole('option', { name: company }))
  }
  await choose('South Wind')
  await screen.findByText(/^South Wind uses another currency, so the products were taken out/)
  await choose('North Wind')
  await waitFor(() => expect(estimate()).toContain('AED 489.50'))
  expect(screen.queryByText(/uses another currency/)).toBeNull()
  // The second switch shows that taking lines out works again after they came back. Dismissing the
  // notice clears only the message; the total is already down to SAR 0.00.
  await choose('South Wind')
  await waitFor(() => expect(estimate()).toContain('Estimated totalSAR 0.00'))
  await press('Dismiss')
  expect(screen.queryByText(/uses another currency/)).toBeNull()
})

it.each<[string, () => Answer | Promise<Answer>, string]>([
  ['of another currency in that one', () => ({ currency: 'USD' }), 'USD '],
  ['without a currency whose record can’t be read', () => Promise.reject(new Error('No record')), ''],
])('writes a draft %s, and takes over no price of the company’s', async (_, detail, currency) => {
  // Does nothing until the page has asked for the record: only then does `tell` become the
  // function that releases the answer. The test therefore waits for 'Searching…' before it calls
  // it. Resolving with a rejected promise passes the rejection on, which serves the second case.
  let tell = () => {}
  server.detail = () => new Promise(resolve => (tell = () => resolve(detail())))
  server.options = () => options({ items: [desk, { ...desk, itemCode: 'LAMP', itemName: 'Oak lamp' }] })
  // A box holds ten and costs 4895, ten times 489.5. That is a price in the company's currency, so
  // it must not reach a draft that is written in another one.
  const units = [...desk.units, { uom: 'Box', conversionFactor: 10, rate: 4895 }]
  server.draft = () => draft({ items: [{ ...draft().items[0], units }] })
  start({ invoiceId: 'SINV/7' })
  fireEvent.focus(await screen.findByRole('combobox', { name: 'Add a product' }))
  await screen.findByText('Searching…')
  // As nearly all drafts, until the record tells otherwise.
  expect(estimate()).toContain('Estimated totalAED 800.00')
  // Changing the unit would bring in a list price, so it has to wait until the draft's currency is
  // known.
  expect(screen.getByRole<HTMLButtonElement>('combobox', { name: 'Oak desk unit' }).disabled).toBe(true)
  tell()
  // The name has to end in a dash: the lamp is offered, but without the company's price. Added
  // like that, it leaves the total open and blocks saving until a price is typed.
  await pick('Add a product', /^Oak lamp.*—$/)
  expect(estimate()).toContain('Estimated total—')
  await mayNotSave('Save changes')
  type('Oak lamp price', '133')
  await maySave('Save changes')
  // 2 × 400 from the stored line plus 133 for the lamp. Where the currency couldn't be learnt, the
  // amount stands without one.
  expect(estimate()).toContain(`Estimated total${currency}933.00`)

  const user = userEvent.setup()
  await user.click(screen.getByRole('combobox', { name: 'Oak desk unit' }))
  await user.click(await screen.findByRole('option', { name: 'Box' }))
  // The new unit empties the price; neither the old 400 nor the listed 4895 fits it. With 1300
  // typed, 2 × 1300 + 133 gives the 2,733 below.
  expect(control('Oak desk price').value).toBe('')
  await mayNotSave('Save changes')
  type('Oak desk price', '1300')
  await maySave('Save changes')
  expect(estimate()).toContain(`Estimated total${currency}2,733.00`)
})

it('keeps what was typed when the session is renewed, the network is lost and a save is refused', async () => {
  start()
  await pick('Select customer', /CUST-2/)
  await pick('Add a product', /Oak desk/)
  type('Invoice notes', 'Leave at the gate')

  server.save = () => Promise.reject(new Error('The customer is on hold.'))
  await press('Save to drafts')
  expect((await screen.findByRole('alert')).textContent).toBe('The customer is on hold.')
  await press('Dismiss error')

  server.options = () => {
    throw new Error('fetch failed')
  }
  // Emptying the cache and setting the session in one `act` lets the page see both at once, as on
  // a renewal. The options must then be read anew, and that read fails.
  act(() => {
    emptyQueryCache(client)
    useAppStore.getState().setSession(erpnextSession())
  })
  await screen.findByText('Invoice options could not be refreshed. Your draft has been kept.')
  await mayNotSave('Save to drafts')
  expect([notes(), control('Oak desk price').value]).toEqual(['Leave at the gate', '489.5'])

  server.options = () => options()
  await press('Try again')
  await maySave('Save to drafts')
  // The button was enabled by the options read before. The withdrawn permission is found only by
  // the read that saving makes, and no second create request may follow: the single one counted
  // below is the refused save from the start of this test.
  server.options = () => options({ canCreate: false })
  await press('Save to drafts')
  await screen.findByText('Create permission is no longer available for this company.')
  expect(asked('create_sales_invoice')).toHaveLength(1)
  expect(notes()).toBe('Leave at the gate')
})

it('saves although the session is renewed while the options are read for it', async () => {
  start()
  await pick('Select customer', /Delmar/)
  await pick('Add a product', /Oak desk/)
  await maySave('Save to drafts')
  server.options = () => {
    // Replaces itself before it does anything else, so the session is renewed just once. Otherwise
    // each further read would renew it again and the save could never finish.
    server.options = () => options()
    act(() => {
      emptyQueryCache(client)
      useAppStore.getState().setSession(erpnextSession())
    })
    return options()
  }
  await press('Save to drafts')
  await waitFor(() => expect(pathname()).toBe('/sales/SINV%2F7'))
  expect(asked('create_sales_invoice')).toHaveLength(1)
})

it('changes a draft as it was first loaded, whatever is pushed meanwhile', async () => {
  const earlier = { updatedAt: Date.now() - 1_000 }
  // One second old and thus fresh by the client's default, yet the form must not begin from it.
  // The empty notes below show that it waited for the server's own answer.
  client.setQueryData(['sales-invoice-draft', 'SINV/7'], draft({ remarks: 'from the cache' }), earlier)
  start({ invoiceId: 'SINV/7' })
  await screen.findByLabelText('Oak desk quantity')
  expect([notes(), control('Select customer').disabled]).toEqual(['', true])
  type('Oak desk quantity', '3')
  // The typed 3 and one more from the list make the quantity of 4 that is saved, still on the
  // stored line row9.
  await pick('Add a product', /Oak desk/)

  // Matches by the beginning of the key, so it outdates the draft and has it read again as a
  // pushed change would.
  const refresh = () => act(() => client.invalidateQueries({ queryKey: ['sales-invoice-draft'] }))
  server.draft = () => draft({ modified: 'version 2', remarks: 'by someone else', actions: { canEdit: false } })
  await refresh()
  await screen.findByText('This Sales Invoice draft is no longer editable.')
  server.draft = () => draft({ modified: 'version 3', remarks: 'by someone else' })
  await press('Try again')
  await maySave('Save changes')
  server.draft = () => {
    throw new Error('fetch failed')
  }
  await refresh()
  await screen.findByText('The latest draft could not be refreshed. Your unsaved changes have been kept.')
  await mayNotSave('Save changes')
  // A renewed session counts its reads anew.
  server.draft = () => draft({ modified: 'version 4' })
  act(() => emptyQueryCache(client))
  await maySave('Save changes')
  await press('Save changes')
  await waitFor(() => expect(asked('update_sales_invoice')).toHaveLength(1))
  // Versions 2 to 4 have been read by now, but the form's content rests on version 1, and that is
  // what it must send. Sending a later version would claim that the changes in it had been seen;
  // the empty remarks show that they weren't taken over.
  expect(asked('update_sales_invoice')).toMatchObject([
    { name: 'SINV/7', modified: 'version 1', payload: { remarks: '', items: [{ key: 'row9', quantity: 4 }] } },
  ])
})

it.each([
  ['goes on from it', erpnextSession(), ['version 1', 'version 1', 'version 2'], '/sales/SINV%2F7'],
  [
    'writes nothing more once somebody else is signed in',
    erpnextSession({ user: { id: 'bo', email: '', fullName: '' } }),
    ['version 1', 'version 1'],
    '/sales/new',
  ],
])('knows a save again whose answer got lost, and %s', async (_, session, sent, path) => {
  const lost = () => Promise.reject(new KnownFailure('unavailable', 'Orvanta could not load this data'))
  start({ invoiceId: 'SINV/7' })
  await screen.findByLabelText('Oak desk quantity')
  // The space at the end matters: the server gives back 'Ring', and the form must still recognise
  // its own text.
  type('Invoice notes', 'Ring ')
  server.save = lost
  await press('Save changes')
  await screen.findByText(/^Orvanta could not confirm this change/)

  // It was stored all the same, but only after the page had looked.
  type('Oak desk quantity', '3')
  // The session is set during the very read by which the page looks whether its save arrived. In
  // the second case somebody else is signed in from that moment, and the third write must not
  // happen.
  server.draft = () => {
    act(() => useAppStore.getState().setSession(session))
    return draft({ modified: 'version 2', remarks: 'Ring' })
  }
  // The bridge counts a request before it answers, so the third save already sees a length of 3.
  // Save 1 is lost and the draft still looks unchanged. Save 2 is lost too, but version 2 holds
  // the notes of save 1, so the form goes on from it. Save 3 carries version 2, and version 3 then
  // shows both changes, which ends in the move to the invoice.
  server.save = () => {
    if (asked('update_sales_invoice').length > 2)
      server.draft = () =>
        draft({ modified: 'version 3', remarks: 'Ring', items: [{ ...draft().items[0], quantity: 3 }] })
    return lost()
  }
  await press('Save changes')
  await maySave('Save changes')
  const versions = asked('update_sales_invoice').map(sent => (sent as Answer).modified)
  expect([versions, pathname()]).toEqual([sent, path])
})

it('keeps what was typed when somebody else has changed the draft, and offers the newer version', async () => {
  start({ invoiceId: 'SINV/7' })
  await screen.findByLabelText('Oak desk quantity')
  type('Oak desk quantity', '3')
  server.save = () => Promise.reject(new Error('Document has been modified'))
  // The notes that were cleared here stand there.
  server.draft = () => draft({ modified: 'version 2', remarks: 'by Bo', items: [{ ...draft().items[0], quantity: 3 }] })
  await press('Save changes')
  await screen.findByText(/^Somebody else has changed this draft/)
  expect([control('Oak desk quantity').value, notes()]).toEqual(['3', ''])
  await press('Open the newer version')
  expect(notes()).toBe('by Bo')
  server.save = () => ({ id: 'SINV/7' })
  await maySave('Save changes')
  await press('Save changes')
  await waitFor(() => expect(pathname()).toBe('/sales/SINV%2F7'))
  // Once the newer version has been opened, the save rests on that version.
  expect(asked('update_sales_invoice').at(-1)).toMatchObject({ modified: 'version 2' })
})

// The two prices differ from 400 by 0.01 and by 0.005. Neither may count as equal when the form
// compares the stored draft with what it tried to save, or somebody else's price would pass for
// its own.
it.each(['400.01', '399.995'])('does not take a price of 400 that somebody else has saved for %s', async price => {
  start({ invoiceId: 'SINV/7' })
  await screen.findByLabelText('Oak desk quantity')
  type('Oak desk price', price)
  server.save = () => Promise.reject(new Error('Document has been modified'))
  server.draft = () => draft({ modified: 'version 2' })
  await press('Save changes')
  await screen.findByText(/^Somebody else has changed this draft/)
})

/**
 * Never returns, so its type fits any of the `server` functions, and the async mock turns the
 * throw into a failed request.
 */
const missing = () => {
  throw new KnownFailure('gone', 'Sales Invoice SINV/7 not found')
}
it.each<[string, Partial<typeof server>, RegExp, string, string]>([
  [
    'submitted',
    { draft: () => draft({ actions: {} }), detail: () => ({ docstatus: 1 }) },
    /^Invoice SINV\/7 has been submitted/,
    'Open it',
    '/sales/SINV%2F7',
  ],
  ['deleted', { draft: missing, detail: missing }, /^Invoice SINV\/7 has been deleted/, 'Back to the list', '/sales'],
])('says that the draft was %s by the time of saving', async (_, answers, says, action, path) => {
  start({ invoiceId: 'SINV/7' })
  await screen.findByLabelText('Oak desk quantity')
  type('Invoice notes', 'Ring twice')
  // The draft changes its state only now, after it was opened. The save is refused with a message
  // that says nothing of the reason, so the page must find it out by reading the draft and the
  // record.
  Object.assign(server, answers, { save: () => Promise.reject(new Error('This cannot be saved')) })
  await press('Save changes')
  await screen.findByText(says)
  // What was typed stays readable, and no retry is offered, since another attempt can't succeed on
  // a submitted or deleted invoice.
  expect([notes(), screen.queryByText('Try again')]).toEqual(['Ring twice', null])
  await press(action)
  expect(pathname()).toBe(path)
  // Unmounts in the middle of the test, so that the second `start` is a fresh visit with the same
  // answers. There the same sentence is the page's heading and no longer a notice beside a form.
  cleanup()
  // Whoever comes later has written nothing.
  start({ invoiceId: 'SINV/7' })
  await screen.findByRole('heading', { name: says })
})

it('marks the numbers of a draft from elsewhere that it cannot save', async () => {
  const [item] = draft().items
  server.draft = () =>
    draft({
      discountPercentage: -3,
      items: [item, { ...item, key: 'row10', itemName: 'Voucher', rate: -50, discountPercentage: -1 }],
    })
  start({ invoiceId: 'SINV/7' })
  await screen.findByText('Correct the marked number to continue.')
  // Number fields have the role of spin buttons, and they come in the order of the page. The valid
  // line's price and discount must be missing from this list; only the three negative numbers are
  // marked.
  const marked = screen.getAllByRole('spinbutton').filter(one => one.getAttribute('aria-invalid') === 'true')
  expect(marked).toEqual([control('Voucher price'), control('Voucher discount'), control('Invoice discount')])
  type('Invoice discount', '0')
  type('Voucher discount', '0')
  // Two of the three are corrected and the message must still stand. A price of 0 is then
  // accepted, so the lower bound includes zero.
  await screen.findByText('Correct the marked number to continue.')
  type('Voucher price', '0')
  await maySave('Save changes')
})

it('moves the due date along with a later invoice date, but not for good while one is typed', async () => {
  start({ invoiceId: 'SINV/7' })
  await screen.findByLabelText('Oak desk quantity')
  // To 30 December 2025: the year is typed last.
  type('Invoice date', '2026-12-30')
  expect(control('Due date').value).toBe('2026-12-30')
  type('Invoice date', '2025-12-30')
  expect(control('Due date').value).toBe('2026-03-31')
})

it('is for the new day when it was left open overnight, unless somebody had begun to write it', async () => {
  const dates = () => [control('Invoice date').value, control('Due date').value]
  // Months count from zero, so these are mornings in January 2027. The focus event is what makes
  // the page compare its date with the clock.
  const comeBack = (day: number) => {
    vi.setSystemTime(new Date(2027, 0, day, 8))
    fireEvent.focus(window)
  }
  // Without faked timers this changes only the date, and the timeouts that `findBy` and `waitFor`
  // need keep running. The form is opened late on 31 December 2026.
  vi.setSystemTime(new Date(2026, 11, 31, 22))
  start()
  await button('Save to drafts')
  comeBack(1)
  expect(dates()).toEqual(['2027-01-01', '2027-01-01'])
  await pick('Add a product', /Oak desk/)
  await screen.findByLabelText('Oak desk quantity')
  // A product was added, so the dates stay at 1 January although it is now the 2nd. Clearing the
  // form below brings the current day in.
  comeBack(2)
  expect(dates()).toEqual(['2027-01-01', '2027-01-01'])
  await press('Clear invoice')
  expect(dates()).toEqual(['2027-01-02', '2027-01-02'])
  type('Invoice notes', 'Thanks')
  comeBack(3)
  expect(dates()).toEqual(['2027-01-02', '2027-01-02'])
  type('Invoice notes', '')
  // The notes are empty again, but a typed date also counts as begun, so it must survive the next
  // return to the window.
  type('Invoice date', '2026-12-24')
  comeBack(3)
  expect(dates()[0]).toBe('2026-12-24')
})

it('saves no invoice that is due in more than two years, and says why', async () => {
  start({ invoiceId: 'SINV/7' })
  await maySave('Save changes')
  const { value: posted } = control('Invoice date')
  // Moves the year and keeps month and day: an invoice date of 2026-03-01 gives 2029-03-01 for
  // three years, which is refused, and 2028-03-01 for two, which is the field's maximum and still
  // allowed.
  const inYears = (years: number) => `${Number(posted.slice(0, 4)) + years}${posted.slice(4)}`
  type('Due date', inYears(3))
  await mayNotSave('Save changes')
  expect(screen.queryByText('An invoice is due within two years.')).not.toBeNull()
  expect(control('Due date').max).toBe(inYears(2))
  type('Due date', inYears(2))
  await maySave('Save changes')
})

it.each([
  [{ remarks: 'n'.repeat(2001) }, 'Shorten the invoice notes to continue.'],
  [{ reference: 'r'.repeat(101) }, 'Shorten the reference to continue.'],
  [
    { items: [{ ...draft().items[0], description: 'd'.repeat(2001) }] },
    'The description of Oak desk is too long to be saved. Remove the product and add it again to continue.',
  ],
])('names a stored text that would be refused', async (changes, says) => {
  // These texts come from the stored draft and weren't typed. The form has to check them on
  // loading and name the one that is too long, as nobody has touched it.
  server.draft = () => draft(changes)
  start({ invoiceId: 'SINV/7' })
  await screen.findByText(says)
  await mayNotSave('Save changes')
})

it.each([
  ['another invoice', { name: 'SINV/8' }],
  ['no version', { modified: '' }],
  ['no right to change it', { actions: {} }],
])('does not open a draft with %s', async (_name, changes) => {
  // Each change takes away something a save depends on: the identity of the invoice, the version
  // to send along, or the right to edit. An absent `canEdit` counts as no permission.
  server.draft = () => draft(changes)
  start({ invoiceId: 'SINV/7' })
  await screen.findByText('This Sales Invoice draft is no longer editable.')
})

it('says why a page cannot be shown, and reads it again', async () => {
  server.options = () => {
    throw new Error('No options')
  }
  server.draft = () => {
    throw new Error('The site does not answer')
  }
  // Draft and options both fail, but the page names the draft's failure first. The options'
  // failure shows once the draft has been read, and each can be overcome with 'Try again'.
  start({ invoiceId: 'SINV/7' })
  await screen.findByText('The site does not answer')
  server.draft = () => draft()
  await press('Try again')
  await screen.findByText('No options')
  server.options = () => options()
  await press('Try again')
  await button('Save changes')
})

it('waits for a permitted location at the POS, and never chooses another by itself', async () => {
  const { warehouses } = vynSession()
  // A refused scope fails the options read itself, so the form has neither choices nor locations
  // from it and must still offer those of the session.
  server.options = ({ warehouse }) => {
    if (warehouse === '99') throw new Error('This Orvanta data scope is not available')
    return options({ company: 'Corner Shop', warehouses, taxTemplates: [] })
  }
  start({}, vynSession(), { warehouse: '99' })
  const lost = 'This location is no longer available. Choose a permitted location before saving.'
  expect((await screen.findByRole('alert')).textContent).toBe(lost)
  const location = screen.getByRole('combobox', { name: 'Business location' })
  // The unknown location is shown as unavailable and stays selected until somebody chooses.
  // Jumping to the first permitted one could book the sale at the wrong place.
  expect(location.textContent).toBe('Unavailable location')
  const user = userEvent.setup()
  await user.click(location)
  await user.click(await screen.findByRole('option', { name: 'Harbour · #8' }))
  await pick('Select customer', /Delmar/)
  // The POS offers customers by name alone.
  expect(screen.queryByText(/^No (email|phone)/)).toBeNull()
  await pick('Add a product', /Oak desk/)
  await maySave('Save to drafts')
  expect(screen.queryByText(lost)).toBeNull()
  await press('Save to drafts')
  await waitFor(() => expect(asked('create_sales_invoice')).toHaveLength(1))
  // The chosen location is sent for the invoice and again on its line. The array must have exactly
  // one element; inside it only the named fields are compared.
  expect(asked('create_sales_invoice')).toMatchObject([{ payload: { warehouse: '8', items: [{ warehouse: '8' }] } }])
})

it('offers nothing at the POS that it would refuse, and no number in the place of a SKU', async () => {
  // The code is a bare number and differs from the SKU, so the text 'OAK-1 · Furniture' proves
  // which of the two is shown.
  const stored = { ...desk, itemCode: '71', sku: 'OAK-1', key: 'row9', quantity: 2, uom: 'Nos', rate: 400 }
  const { warehouses } = vynSession()
  server.options = () => options({ company: 'Corner Shop', warehouses, taxTemplates: [] })
  server.draft = () =>
    draft({ company: 'Corner Shop', dueDate: '2026-03-01', items: [{ ...stored, discountPercentage: 0 }] })
  start({ invoiceId: 'SINV/7' }, vynSession())
  await screen.findByText('OAK-1 · Furniture')
  // Each label is compared together with its result, so that a failure tells which field was
  // found.
  for (const label of [/^Due date/, /^Reference/, /^Tax template/, /discount/i])
    expect([label, screen.queryByLabelText(label)]).toEqual([label, null])
  // Anchored at the beginning: no subtotal, discount or tax comes before the total.
  expect(estimate()).toMatch(/^Estimated total/)
  type('Oak desk quantity', '3')
  type('Invoice date', '2026-02-20')
  await press('Save changes')
  await waitFor(() => expect(asked('update_sales_invoice')).toHaveLength(1))
  // There is no field for the due date here, so it has to follow the invoice date, even to an
  // earlier day than the stored one.
  expect(asked('update_sales_invoice')).toMatchObject([
    { payload: { postingDate: '2026-02-20', dueDate: '2026-02-20', reference: '', discountPercentage: 0 } },
  ])
})

it.each<[string, () => Answer | Promise<Answer>, RendererSession, number, string[]]>([
  ['is saved', () => ({ id: 'SINV/7' }), erpnextSession(), 1, []],
  [
    'tells of its refusal',
    () => Promise.reject(new Error('The customer is on hold.')),
    erpnextSession(),
    1,
    ['The new invoice for Delmar Hotels was not saved. The customer is on hold.'],
  ],
  [
    'is named as the list shows it when its answer was lost',
    () => Promise.reject(new KnownFailure('unavailable', 'No network.')),
    erpnextSession(),
    1,
    [
      'The new invoice for Delmar Hotels (North Wind, Dec 3, 2026) may not have been saved. Before you enter it again, see in the list whether the draft is there.',
    ],
  ],
  [
    'isn’t written in another’s name',
    () => ({}),
    erpnextSession({ user: { id: 'bo', email: '', fullName: '' } }),
    0,
    [],
  ],
])('the draft of someone who goes on at once %s', async (_, save, session, sent, told) => {
  const { unmount } = start()
  await pick('Select customer', /Delmar/)
  await pick('Add a product', /Oak desk/)
  type('Invoice date', '2026-12-03')
  let answer = (_: Answer) => {}
  // The function given to a promise runs at once, so `answer` already is the resolver on the next
  // line. It holds back the options that saving reads first, which leaves time to go away before
  // anything is written.
  const late = new Promise<Answer>(resolve => {
    answer = resolve
  })
  server.options = () => late as unknown as Answer
  server.save = save
  await press('Save to drafts')
  unmount()
  navigate('/contacts')
  // The user changes between the click and the write. The form is gone by then, yet the save still
  // has to compare who is signed in before it sends anything; for another user no request may
  // follow.
  act(() => useAppStore.getState().setSession(session))
  await act(async () => answer(options()))
  expect([asked('create_sales_invoice').length, pathname()]).toEqual([sent, '/contacts'])
  // With the page unmounted a failure has nowhere to show, so it goes to the shared store. A
  // refusal needs only its reason, while a lost answer is told with company and date so that the
  // draft can be found in the list.
  expect(useAppStore.getState().failedSaves.map(({ message }) => message)).toEqual(told)
})

it('adds by Enter only what was found for the text in the field', async () => {
  let answer = (_: Answer) => {}
  const late = new Promise<Answer>(resolve => {
    answer = resolve
  })
  const lamp = { ...desk, itemCode: 'LAMP', itemName: 'Lamp' }
  server.options = ({ item_query }) => (item_query ? (late as unknown as Answer) : options())
  start()
  const field = await screen.findByRole('combobox', { name: 'Add a product' })
  fireEvent.change(field, { target: { value: 'lamp' } })
  await screen.findByRole('option', { name: /Oak desk/ })
  // The list still shows the desk from before the search. Enter must not take it, but it isn't
  // forgotten either: the lamp is added when the answer arrives.
  fireEvent.keyDown(field, { key: 'Enter' })
  expect(screen.getByText('No products added yet')).toBeDefined()
  await act(async () => answer(options({ items: [lamp] })))
  expect(await screen.findByLabelText('Lamp quantity')).toBeDefined()
})

it('adds nothing else for whoever goes on by the keys while a word is looked up', async () => {
  const lamps = ['Lamp', 'Lamp shade'].map(itemName => ({ ...desk, itemCode: itemName.toUpperCase(), itemName }))
  let answer = () => {}
  const late = new Promise<void>(resolve => (answer = resolve)).then(() => options({ items: lamps }))
  server.options = ({ item_query }) => (item_query === 'lamp' ? (late as unknown as Answer) : options())
  start()
  const user = userEvent.setup()
  const field = await screen.findByRole('combobox', { name: 'Add a product' })
  await user.click(field)
  await screen.findByRole('option')
  // Arrow and Enter are pressed twice while 'lamp' is being looked up. None of them may choose the
  // old option or, later, one of the lamps.
  await user.keyboard('lamp{ArrowDown}{Enter}{ArrowDown}{Enter}')
  await user.click(field)
  expect([screen.getByText('No products added yet'), screen.queryByRole('listbox')]).toEqual([expect.anything(), null])
  await user.keyboard('oak')
  await screen.findByRole('option', { name: /Oak desk/ })
  await act(async () => answer())
  await screen.findByText('Several found: lamp')
  // The late answer finds another word in the field. It is told as a notice only and must not put
  // 'lamp' back or swap the list under the user's hands.
  expect([control('Add a product').value, screen.getAllByRole('option').length]).toEqual(['oak', 1])
})

it('names a code whose search hangs, and lets go of it', async () => {
  server.options = ({ item_query }) => (item_query ? (new Promise(() => {}) as unknown as Answer) : options())
  start()
  await pick('Select customer', /Delmar/)
  const field = await screen.findByRole('combobox', { name: 'Add a product' })
  act(() => field.focus())
  await screen.findByRole('option')
  // Only timeouts are faked, after the first list has loaded in real time. Promises go on as
  // usual, but `findBy` and `waitFor` depend on timers, so the rest of the test looks at the page
  // directly.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  type('Add a product', '11')
  fireEvent.keyDown(field, { key: 'Enter' })
  expect(screen.getByText('Searching for a product…')).toBeDefined()
  // 4,900 ms leave the search running without a notice; the next 100 complete five seconds, and
  // the code is named as not looked up.
  act(() => void vi.advanceTimersByTime(4_900))
  expect(screen.queryByText(/^Not looked up/)).toBeNull()
  act(() => void vi.advanceTimersByTime(100))
  expect(screen.getByText('Not looked up yet: 11')).toBeDefined()

  // What is there is added all the same.
  fireEvent.click(screen.getByRole('button', { name: 'Show products' }))
  fireEvent.click(screen.getByRole('option'))
  expect(control('Oak desk quantity').value).toBe('1')

  const save = screen.getByRole<HTMLButtonElement>('button', { name: 'Save to drafts' })
  // A customer and a product are there, so the unresolved code alone keeps the invoice from being
  // saved. It could otherwise go out with a scanned product missing.
  expect(save.disabled).toBe(true)
  // It is asked for anew, also where the list has begun to wait for it.
  type('Add a product', '11')
  server.options = () => options()
  fireEvent.click(screen.getByRole('button', { name: 'Dismiss' }))
  // Dismissing gives up the code, frees the save and returns the focus to the field without
  // opening the list, so scanning can go on.
  expect([save.disabled, document.activeElement, screen.queryByRole('listbox')]).toEqual([false, field, null])
  // The asynchronous form also lets promises settle between the timers, so the new answer is in
  // place before Enter is pressed.
  await act(() => vi.advanceTimersByTimeAsync(100))
  fireEvent.click(field)
  fireEvent.keyDown(field, { key: 'Enter' })
  expect(control('Oak desk quantity').value).toBe('2')
})

/**
 * Marks the options as outdated without reading them again, so the next use has to decide whether
 * the old ones will do.
 */
const outdate = () => act(() => client.invalidateQueries({ queryKey: ['sales-invoice-options'], refetchType: 'none' }))
it.each<[string, () => unknown]>([
  ['after a minute without a live connection', () => vi.setSystemTime(Date.now() + 61_000)],
  ['after a live event, before the list is read again', outdate],
  ['while a search is on its way', () => outdate().then(() => type('Add a product', 'oak'))],
])('adds what is clicked in the list at its new price %s', async (_, pass) => {
  start()
  fireEvent.focus(await screen.findByRole('combobox', { name: 'Add a product' }))
  await screen.findByRole('option')
  let answer = () => {}
  const late = new Promise<void>(resolve => (answer = resolve)).then(() => options({ items: [dearer] }))
  server.options = () => late as unknown as Answer
  await pass()
  // A change elsewhere renders the form again while the old list is still open. The click that
  // follows lands on an option whose price is no longer certain.
  type('Invoice notes', 'Thanks')
  fireEvent.click(screen.getByRole('option'))
  // The product isn't added at 489.5 and corrected later; it waits for the answer and comes in at
  // 500.
  expect(screen.getByText('No products added yet')).toBeDefined()
  await act(async () => answer())
  await waitFor(() => expect(control('Oak desk price').value).toBe('500'))
})

it('adds what is picked at a price that may have changed, and no other in its place', async () => {
  // One has the other's SKU, and its name within its own.
  const [oak, large] = ['Oak desk', 'Large Oak desk'].map(itemName => ({
    ...dearer,
    itemCode: itemName,
    itemName,
    sku: '1',
  }))
  // A lookup for the desk finds both products: they share the SKU, and one name contains the
  // other. Only the full code tells them apart.
  server.options = () => options({ items: [oak, large] })
  start()
  await button('Save to drafts')
  await outdate()
  await pick('Add a product', /^Oak desk/)
  await screen.findByLabelText('Oak desk quantity')

  server.options = () => options({ items: [large] })
  await outdate()
  await pick('Add a product', /^Oak desk/)
  await screen.findByText('Not found: Oak desk')
  // The picked product is gone and a similar one is left. It has to be named as not found, with
  // the earlier line unchanged at 1 and no line for the other.
  expect([control('Oak desk quantity').value, screen.queryByLabelText('Large Oak desk quantity')]).toEqual(['1', null])
})

it.each([
  ['at its new price', false, '500'],
  ['unless it was given up', true, undefined],
])('adds what is picked while prices can’t be read once they can be, %s', async (_, isGivenUp, price) => {
  start()
  await button('Save to drafts')
  server.options = missing
  // Not awaited, as the read is meant to fail. The choices from before stay on the page and can
  // still be picked.
  void client.invalidateQueries({ queryKey: ['sales-invoice-options'] })
  const failed = 'Invoice options could not be refreshed. Your draft has been kept.'
  await screen.findByText(failed)
  await pick('Add a product', /Oak desk/)
  await screen.findByText('Not looked up yet: Oak desk')
  if (isGivenUp) await press('Dismiss')
  server.options = () => options({ items: [dearer] })
  await press('Try again')
  await waitFor(() => expect(screen.queryByText(failed)).toBeNull())
  // Given up, the product has no line, so there is no price field and the value is undefined.
  // Otherwise the pending pick is added by the successful read, at 500.
  expect(screen.queryByLabelText<HTMLInputElement>('Oak desk price')?.value).toBe(price)
})

it('offers the products again while the first that was clicked is looked up', async () => {
  start()
  await button('Save to drafts')
  await outdate()
  server.options = () => slowly(options, 300)
  for (const quantity of ['1', '2']) {
    await pick('Add a product', /Oak desk/)
    // Shows that the pick is still being looked up when the loop goes on: no 1 after the first, no
    // 2 after the second. The list must open again all the same, and both picks count in the end.
    expect(screen.queryByLabelText<HTMLInputElement>('Oak desk quantity')?.value).not.toBe(quantity)
  }
  await waitFor(() => expect(control('Oak desk quantity').value).toBe('2'))
})

it('adds what is clicked before the next key, also while a customer is still searched for', async () => {
  start()
  await button('Save to drafts')
  type('Select customer', 'del')
  type('Add a product', 'oak')
  // Waits until the last search is the one for 'oak' and nothing is running. The list is then
  // current, so the click adds the product at once and the next line can check it without waiting.
  await waitFor(() => expect([asked('options').at(-1)?.item_query, client.isFetching()]).toEqual(['oak', 0]))
  fireEvent.click(screen.getByRole('option', { name: /Oak desk/ }))
  expect(control('Oak desk quantity').value).toBe('1')
})

/** As from a slow network: a scanner is faster. */
const slowly = (answer: () => Answer, ms = 100) =>
  new Promise(resolve => setTimeout(resolve, ms)).then(answer) as unknown as Answer

it('adds the codes of a search that failed as soon as the next one is scanned', async () => {
  const lamp = { ...desk, itemCode: 'LAMP', itemName: 'Lamp' }
  server.options = ({ item_query }) => (item_query ? missing() : options())
  start()
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Add a product' }))
  await user.keyboard('11{Enter}')
  await screen.findByText('Not looked up yet: 11')
  // Each answer takes 100 ms and the two codes give different products, so both lines can appear
  // only if 11 was asked for again after its failure.
  server.options = ({ item_query }) => slowly(() => options({ items: [item_query === '11' ? desk : lamp] }))
  await user.keyboard('22{Enter}')
  await screen.findByLabelText('Lamp quantity')
  expect([control('Oak desk quantity').value, screen.queryByText(/^Not looked up/)]).toEqual(['1', null])
})

it('adds them also while more is scanned than the network answers', async () => {
  start()
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Add a product' }))
  await user.keyboard('11{Enter}')
  await screen.findByLabelText('Oak desk quantity')
  await outdate()
  server.options = missing
  await user.keyboard('11{Enter}')
  // The code was resolved once before, so the notice can name the product and not just the scanned
  // digits.
  await screen.findByText('Not looked up yet: Oak desk')
  server.options = () => slowly(options, 300)
  // Eight scans about 100 ms apart against answers that take 300: a new scan always comes before
  // the last answer. A form that waited for a pause would add nothing in that time. How many have
  // arrived at the end depends on timing, hence only 'more than 1'.
  for (let scans = 0; scans < 8; scans++) {
    await user.keyboard('11{Enter}')
    await act(() => new Promise(resolve => setTimeout(resolve, 100)))
  }
  expect(Number(control('Oak desk quantity').value)).toBeGreaterThan(1)
})

/** What was read of it misses a change, and isn't read again by itself. */
const changeOnceRead = (sought: string) => {
  const change = client.getQueryCache().subscribe(({ query }) => {
    // Ignores events until a query whose key contains the text has succeeded. The key is compared
    // as JSON, so a search text can be given with its quotes to match it whole.
    if (query.state.status !== 'success' || !JSON.stringify(query.queryKey).includes(sought)) return
    // Unsubscribes first, because invalidating raises cache events too and would call this
    // listener again.
    change()
    void client.invalidateQueries({ refetchType: 'none' })
  })
}

it('adds a scanned product though something else changed while it was looked up', async () => {
  server.options = ({ item_query }) => (item_query ? slowly(options) : options())
  start()
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Add a product' }))
  await user.keyboard('11{Enter}')
  changeOnceRead('"11"')
  await screen.findByLabelText('Oak desk quantity')
})

it('tells that the company lacks a customer though something else changed while they were looked for', async () => {
  start({ initialCustomerId: 'GONE' })
  changeOnceRead('"GONE"')
  await screen.findByText(/^North Wind doesn’t have this customer/)
})

it('adds each scanned code for itself, and names those that are unknown, also for who goes on to save', async () => {
  const lamp = { ...desk, itemCode: 'LAMP', itemName: 'Lamp' }
  const codes: Record<string, unknown> = { 11: desk, 22: lamp, 2299: lamp }
  // A known code gives a list with its product; an unknown one, or none, gives an empty list
  // through `flat`.
  const found = ({ item_query = '' }: Params) => options({ items: [codes[item_query] ?? []].flat() })
  let answer = () => {}
  const late = new Promise<void>(resolve => (answer = resolve))
  server.options = found
  start()
  await pick('Select customer', /Delmar/)
  const user = userEvent.setup()
  const field = await screen.findByRole('combobox', { name: 'Add a product' })
  await user.click(field)
  for (const code of ['11', '22']) await user.keyboard(`${code}{Enter}`)
  await screen.findByLabelText('Lamp quantity')
  await maySave('Save to drafts')

  server.options = params => late.then(() => found(params)) as unknown as Answer
  await outdate()
  // One is put right.
  await user.keyboard('22{Enter}99{Enter}11{Enter}{Enter}1x{Backspace}1{Enter}98{Enter}')
  // Saving waits for the codes still being looked up, so that none of them is left off the
  // invoice.
  await mayNotSave('Save to drafts')
  expect(screen.getByText('Searching for a product…')).toBeDefined()
  await user.tab()
  await act(async () => answer())
  await screen.findByText('Not found: 99, 98')
  expect([control('Oak desk quantity').value, control('Lamp quantity').value]).toEqual(['3', '2'])
  await maySave('Save to drafts')

  await user.click(field)
  // The first code is also the beginning of the second. Both belong to the lamp and count
  // separately, from 2 to 4, and the notice about the unknown codes outlasts them.
  await user.keyboard('22{Enter}2299{Enter}')
  await waitFor(() => expect(control('Lamp quantity').value).toBe('4'))
  expect(screen.getByText('Not found: 99, 98')).toBeDefined()
  await press('Dismiss')
  expect(screen.queryByText(/^Not found/)).toBeNull()
})

it('adds the product that has the scanned code, not the first one that begins with it', async () => {
  const [longer, lamp] = ['11-2', '11'].map(itemCode => ({ ...desk, itemCode, itemName: `Lamp ${itemCode}` }))
  // The longer code comes first in the answer, so taking the first result, or one that merely
  // begins with the scanned text, would add the wrong lamp.
  server.options = ({ item_query }) => options({ items: item_query ? [longer, lamp] : [desk] })
  start()
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Add a product' }))
  for (const quantity of ['1', '2']) {
    await user.keyboard('11{Enter}')
    await waitFor(() => expect(control('Lamp 11 quantity').value).toBe(quantity))
  }
})

it('offers the products of a word that was entered before they were there', async () => {
  const lamps = ['Lamp', 'Lamp shade'].map(itemName => ({ ...desk, itemCode: itemName.toUpperCase(), itemName }))
  let answer = () => {}
  const late = new Promise<void>(resolve => (answer = resolve)).then(() => options({ items: lamps }))
  server.options = ({ item_query }) => (item_query ? (late as unknown as Answer) : options())
  start()
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Add a product' }))
  await user.keyboard('lamp{Enter}')
  // Enter empties the field at once, ready for the next scan. As nothing else has been typed when
  // the answer comes, the word is put back and its products are offered.
  expect(control('Add a product').value).toBe('')
  await act(async () => answer())
  await screen.findByRole('option', { name: /^Lamp shade/ })
  expect(control('Add a product').value).toBe('lamp')
  // One step down reaches the second lamp, so the first is already marked when the list opens.
  await user.keyboard('{ArrowDown}{Enter}')
  await screen.findByLabelText('Lamp shade quantity')
  expect([control('Add a product').value, screen.queryByText(/found:/)]).toEqual(['', null])
})

it('tells once that a word has found several, however often it is entered', async () => {
  const lamps = ['Lamp', 'Lamp shade'].map(itemName => ({ ...desk, itemCode: itemName.toUpperCase(), itemName }))
  // What the list asks for beside a customer's name takes longer.
  server.options = ({ customer_query, item_query }) =>
    customer_query && item_query ? slowly(options, 1000) : options({ items: lamps })
  start()
  await button('Save to drafts')
  type('Select customer', 'del')
  const user = userEvent.setup()
  await user.click(control('Add a product'))
  await user.keyboard('lamp{Enter}')
  await screen.findByText('Several found: lamp')
  await user.keyboard('{Enter}')
  expect(screen.getByText(/^Several found/).textContent).toBe('Several found: lamp')
})

it('takes a customer at once while the choices are read again', async () => {
  start()
  fireEvent.focus(await screen.findByRole('combobox', { name: 'Select customer' }))
  const choice = await screen.findByRole('option', { name: /Delmar/ })
  server.options = () => new Promise(() => {}) as unknown as Answer
  act(() => void client.invalidateQueries({ queryKey: ['sales-invoice-options'] }))
  await waitFor(() => expect(client.isFetching()).toBe(1))
  // Unlike a product, a customer carries no price that could be outdated, so the click counts
  // although the new read never ends.
  fireEvent.click(choice)
  expect(control('Select customer').value).toBe('Delmar Hotels')
})

it('takes by the keys who was found for the name, also while they are read again, and nobody else', async () => {
  let answer = () => {}
  const late = new Promise<void>(resolve => (answer = resolve)).then(() => options())
  server.options = ({ customer_query }) => (customer_query ? (late as unknown as Answer) : options())
  start()
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Select customer' }))
  await screen.findByRole('option', { name: /Delmar/ })
  // The list still holds those from before the 'c' was typed, so the keys may take none of them.
  await user.keyboard('c{ArrowDown}{Enter}')
  expect(control('Select customer').value).toBe('c')
  await act(async () => answer())
  // The list is marked busy until it belongs to the typed text; only then may Enter choose from
  // it.
  await waitFor(() => expect(screen.getByRole('listbox').ariaBusy).toBeNull())
  server.options = () => new Promise(() => {}) as unknown as Answer
  act(() => void client.invalidateQueries({ queryKey: ['sales-invoice-options'] }))
  await waitFor(() => expect(client.isFetching()).toBe(1))
  // This read never ends, but it repeats the same search, so those already found may still be
  // taken.
  await user.keyboard('{Enter}')
  expect(control('Select customer').value).toBe('CUST-2')
})

it('searches for who is typed while another company is still asked for the customer of before', async () => {
  server.options = ({ company }) => (company === 'North Wind' ? slowly(options) : options({ company, customers: [] }))
  start({ initialCustomerId: 'CUST-1' }, erpnextSession(), { company: 'South Wind' })
  await screen.findByText(/^South Wind doesn’t have this customer/)
  await choose('Company', 'North Wind')
  // Typed while the slower company is still being asked for CUST-1. That answer must neither
  // overwrite 'sea' with the former customer nor stop the search for it.
  type('Select customer', 'sea')
  await screen.findByRole('option', { name: /Delmar/ })
  expect(control('Select customer').value).toBe('sea')
  expect(asked('sales_invoice_options').at(-1)).toMatchObject({ customer_query: 'sea' })
})

it('searches customers for no more than may be sent, also over a chosen one', async () => {
  start()
  await pick('Select customer', /Delmar/)
  type('Select customer', 'x'.repeat(101))
  await screen.findByText('No more than 100 characters fit here.')
  // 101 characters were typed and 100 are sent, the same cut as for a customer named by the route.
  // The customer chosen before doesn't keep the new text from being searched for.
  await waitFor(() => expect(asked('sales_invoice_options').at(-1)).toMatchObject({ customer_query: 'x'.repeat(100) }))
})

it('leads the keys into the products that "Show products" opens', async () => {
  server.options = () => options()
  start()
  const user = userEvent.setup()
  const show = await screen.findByRole('button', { name: 'Show products' })
  show.focus()
  // The first Enter presses the button and opens the list, the second already adds the marked
  // product, so the focus must have moved on in between. By mouse the same button opens the list
  // and closes it again.
  await user.keyboard('{Enter}{Enter}')
  expect(await screen.findByLabelText('Oak desk quantity')).toBeDefined()
  await user.click(show)
  expect(screen.getByRole('listbox')).toBeDefined()
  await user.click(show)
  expect(screen.queryByRole('listbox')).toBeNull()
})
