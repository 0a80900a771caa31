/*
 * Runs the product list page against a scripted server: `answers` holds a reply for each endpoint
 * and `asked` logs the calls in order. `beforeEach` rebuilds the store, the bridge, the replies
 * and the query client, so a test changes only the replies it cares about, often in mid-test to
 * act out a right withdrawn or a list changed by somebody else. Assertions look at the screen, at
 * the calls sent and at the file handed to `saveFile`. Many of them wait for a request or a
 * loading text first, because an absent button proves nothing before the answer has arrived.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RecordSummary } from '../../../shared/records.ts'
import { scriptBridge } from '../../shell/bridge.fixture.ts'
import { pathname, useAppStore } from '../../shell/index.ts'
import { erpnextSession } from '../../shell/sessions.fixture.ts'
import { ProductListPage, type ProductListProps } from './product-list-page.tsx'
import { stockOf } from './product-record.ts'

type Sent = Record<string, unknown>
/** What the server answers, by the endpoint's name. */
let answers: Record<string, (sent: Sent) => unknown>
/**
 * Filled before the reply is worked out, so calls that fail or are still waiting are counted too.
 */
let asked: [name: string, sent: Sent][]
let client: QueryClient
const saveFile = vi.fn<(file: { filename: string; content: string }) => Promise<boolean>>()

/**
 * `changes` replaces whole fields and does not merge `metadata`: passing `{ isStockItem: 0 }` also
 * drops the SKU, unit and prices.
 */
const product = (changes: Partial<RecordSummary> = {}): RecordSummary => ({
  id: 'MUG/1',
  title: 'Travel mug',
  subtitle: 'Tableware',
  status: 'Active',
  quantity: 4,
  currency: 'OMR',
  metadata: { sku: 'MUG', stockUom: 'Piece', isStockItem: 1, buyingPrice: 0, sellingPrice: 12.1245 },
  ...changes,
})
/**
 * Gives the same records for whichever page is asked and echoes the page number and size back. A
 * `total` larger than the list acts out further pages without having to build them.
 */
const page =
  (records: RecordSummary[], total = records.length) =>
  ({ page: at, page_size }: Sent) => ({
    records,
    total,
    page: at,
    pageSize: page_size,
  })
const detail = (actions: object) => ({ id: 'MUG/1', doctype: 'Item', title: '', fields: [], lineItems: [], actions })

beforeEach(() => {
  // The store outlives a single test; `true` replaces its state outright, so keys set by an
  // earlier test do not linger.
  useAppStore.setState(useAppStore.getInitialState(), true)
  act(() => useAppStore.getState().setSession(erpnextSession()))
  const { bridge } = scriptBridge()
  asked = []
  answers = {
    list_records: page([product()]),
    // These four fields are enough for "New product" to be offered; a test below takes one away.
    product_options: () => ({ canCreate: true, createFields: ['itemCode', 'itemName', 'itemGroup', 'stockUom'] }),
    record_detail: () => detail({ canArchive: true }),
    // The item code equals the id of the default row, which the sheet needs before it offers to
    // edit or delete.
    product_form: () => ({ itemCode: 'MUG/1', actions: { canEdit: true, canDelete: true } }),
    set_product_archived: ({ name, archived }) => ({ id: name, archived }),
    delete_product: () => ({}),
  }
  bridge.api.mockImplementation(async request => {
    // Replies are looked up by the last dotted part of the path. The lookup happens at each call,
    // so a reply swapped during a test counts from the next request on; an endpoint without one
    // resolves to undefined.
    const name = request.path.split('.').at(-1) ?? ''
    const sent = ('params' in request ? request.params : 'body' in request ? request.body : {}) as Sent
    asked.push([name, sent])
    return answers[name]?.(sent)
  })
  // The mock is shared by all tests, so its recorded calls have to be cleared before the export
  // test counts them.
  saveFile.mockReset().mockResolvedValue(true)
  Object.assign(bridge.app, { saveFile })
  // Without retries a rejected request shows its error at once. With 30 seconds of freshness a
  // cached answer is not read again merely because a component mounts, so repeated reads in these
  // tests come from an explicit request or an invalidation.
  client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
})
afterEach(cleanup)

const list = (props: Partial<ProductListProps>) => (
  <QueryClientProvider client={client}>
    <ProductListPage canDelete {...props} />
  </QueryClientProvider>
)
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
const press = async (name: string) => fireEvent.click(await button(name))
/**
 * Keeps the order of sending, so a test can compare both how often an endpoint was called and with
 * what.
 */
const sentTo = (name: string) => asked.flatMap(([endpoint, sent]) => (endpoint === name ? [sent] : []))

it('shows the products of the view, with prices and stock', async () => {
  answers.list_records = page(
    [
      product(),
      product({ id: 'B', title: 'Bag', quantity: undefined, metadata: { isStockItem: 0 } }),
      product({ id: 'C', title: 'Old cup', status: 'Disabled' }),
    ],
    41,
  )
  render(list({}))
  await screen.findByText('41 products in Orvanta')
  const rows = await screen.findAllByRole('row')
  // The disabled product is missing although the server sent it. In the first row the price
  // 12.1245 is rounded to 12.125 and the quantity 4 follows directly, which reads as 12.1254. A
  // price of 0 is shown as such while an absent one is a dash, and without a SKU the id stands in.
  expect(rows.map(row => row.textContent)).toEqual([
    'ProductBPSPRemaining stockActions',
    'Travel mugSKU MUGBP OMR 0SP OMR 12.1254Piece remaining',
    'BagSKU BBP —SP ——Not tracked',
  ])
  expect(screen.getByText('Page 1 of 3')).toBeDefined()
  await press('View Travel mug')
  // The slash in the id must be encoded, or it would split the path into a further segment.
  expect(pathname()).toBe('/inventory/MUG%2F1')
  await press('New product')
  expect(pathname()).toBe('/inventory/new')
})

it('counts nothing before there is an answer', async () => {
  answers.list_records = () => Promise.reject(new Error('The shop is closed.'))
  render(list({}))
  await screen.findByText('The shop is closed.')
  // A failed read must not pass for an empty view, so no count is shown, not even 0.
  expect(screen.queryByText(/products in Orvanta/)).toBeNull()
})

// The order of the cases matters to `stockOf`: a quantity of 0 is out even when the status says
// low, and the status is compared without regard to case. A missing quantity is unknown, unless
// the product is not a stock item, where the text '0' counts like the number.
it.each<[string, Partial<RecordSummary>]>([
  ['out', { quantity: 0, status: 'Low stock' }],
  ['low', { status: 'LOW STOCK' }],
  ['available', {}],
  ['unknown', { quantity: undefined }],
  ['untracked', { quantity: undefined, metadata: { isStockItem: '0' } }],
])('tells stock that is %s', (state, changes) => {
  expect(stockOf(product(changes)).state).toBe(state)
})

it.each([
  ['a right', { canCreate: false }],
  ['a needed field', { createFields: ['itemCode', 'itemName', 'itemGroup'] }],
])('offers no new product without %s, whatever the cache says', async (_name, changes) => {
  const whole = answers.product_options?.({}) as object
  // The cache starts with the full right and counts as fresh, so the button can stay away only if
  // the page asks the server again and heeds the new answer.
  client.setQueryData(['product-options'], whole)
  answers.product_options = () => ({ ...whole, ...changes })
  render(list({}))
  // Waits until the narrower answer has replaced the seeded one; before that, a missing button
  // could just mean that the page is still loading.
  await waitFor(() => expect(client.getQueryData(['product-options'])).toMatchObject(changes))
  expect(screen.queryByRole('button', { name: 'New product' })).toBeNull()
})

it('withholds "New product" while its right is read again, and keeps its place', async () => {
  render(list({}))
  await button('New product')
  // Never settles, which keeps the second read under way for the rest of the test.
  answers.product_options = () => new Promise(() => {})
  void client.invalidateQueries({ queryKey: ['product-options'] })
  await waitFor(() => expect(screen.queryByRole('button', { name: 'New product' })).toBeNull())
  // The text is still in the document although no button of that name can be found by role, so the
  // layout does not jump.
  expect(screen.getByText('New product')).toBeDefined()
})

it('archives a product once, after one more look, and lets nothing close the sheet meanwhile', async () => {
  render(list({}))
  await press('Options for Travel mug')
  const sheet = await screen.findByRole('dialog', { name: /^Travel mug options/ })
  await within(sheet).findByText('Loading available actions…')
  const archive = await button('Archive product')
  // The sheet opens before the rights are known; the list of buttons is complete only once the
  // loading status has gone.
  await waitFor(() => expect(within(sheet).queryByRole('status')).toBeNull())
  expect(
    within(sheet)
      .getAllByRole('button')
      .map(one => one.textContent),
  ).toEqual(['', 'View product', 'Edit product', 'Archive product', 'Delete product'])

  // The right goes away after the sheet has loaded. The click has to ask again and find this out,
  // instead of relying on what the sheet was drawn with.
  answers.record_detail = () => detail({ canArchive: false })
  fireEvent.click(archive)
  await screen.findByText('Archive permission is no longer available.')
  expect(screen.queryByRole('button', { name: 'Archive product' })).toBeNull()

  answers.record_detail = () => detail({ canArchive: true })
  await press('Close product options')
  await press('Options for Travel mug')
  const again = await button('Archive product')
  let confirm = () => {}
  // Holds the archive reply back until `confirm` is called, so the test can act while the request
  // is under way.
  const wait = new Promise<void>(resolve => {
    confirm = resolve
  })
  answers.set_product_archived = async ({ name, archived }) => {
    await wait
    return { id: name, archived }
  }
  // Both clicks fall into one `act`, so the second comes before React has drawn a disabled button.
  // Only a guard that takes effect immediately keeps this to one request.
  act(() => {
    again.click()
    again.click()
  })
  await waitFor(() => expect(sentTo('set_product_archived')).toHaveLength(1))
  // Escape would normally close the sheet; while the archive request is pending it has to stay
  // open.
  fireEvent.keyDown(again, { key: 'Escape' })
  expect(screen.getByRole('dialog')).toBeDefined()
  // Counted before the reply is released, so the last assertion measures only the reading that
  // follows the archiving: exactly one.
  const listed = sentTo('list_records').length
  await act(async () => confirm())
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull())
  expect(sentTo('set_product_archived')).toEqual([{ name: 'MUG/1', archived: true }])
  await waitFor(() => expect(sentTo('list_records').length).toBe(listed + 1))
})

it('deletes a product only with a right that still stands', async () => {
  render(list({}))
  await press('Options for Travel mug')
  await press('Delete product')
  const question = await screen.findByRole('alertdialog', { name: 'Delete product Travel mug?' })

  // Somebody changes a product: all is read again.
  let answer = () => {}
  // The second reading of the form is held open, so the question can be observed while its right
  // is being checked again.
  answers.product_form = () =>
    new Promise(resolve => {
      answer = () => resolve({ itemCode: 'MUG/1', actions: { canEdit: true, canDelete: true } })
    })
  act(() => void client.invalidateQueries())
  await waitFor(() => expect(sentTo('product_form')).toHaveLength(2))
  // `toBe` compares the element itself: the dialog must stay mounted through the new reading, not
  // close and open again.
  expect(screen.queryByRole('alertdialog')).toBe(question)
  await act(async () => answer())
  await waitFor(() => expect(client.isFetching()).toBe(0))
  expect(screen.queryByRole('alertdialog')).toBe(question)

  // The question is still open when the right is withdrawn. Confirming reads the form once more,
  // and the refusal must come before `delete_product` is sent.
  answers.product_form = () => ({ itemCode: 'MUG/1', actions: { canEdit: true, canDelete: false } })
  fireEvent.click(within(question).getByRole('button', { name: 'Delete product' }))
  await screen.findByText('Delete permission is no longer available.')
  expect(sentTo('delete_product')).toEqual([])
})

it('offers to change nothing of another product than that of the row', async () => {
  // The form answers for MUG/2 while the row is MUG/1, so its rights to edit and delete must not
  // be applied to the row, though both are granted.
  answers.product_form = () => ({ itemCode: 'MUG/2', actions: { canEdit: true, canDelete: true } })
  render(list({}))
  await press('Options for Travel mug')
  await waitFor(() => expect(sentTo('product_form')).toHaveLength(1))
  await waitFor(() => expect(screen.queryByText('Loading available actions…')).toBeNull())
  expect(screen.queryByRole('button', { name: /^(Edit|Delete) product$/ })).toBeNull()
})

it('exports the whole view, and none of it when a page does not fit', async () => {
  // The titles begin with `=` to test how the CSV treats formulas, and the second product has an
  // empty SKU so that its id has to take over. Halved quantities bring in a decimal.
  const many = Array.from({ length: 101 }, (_, at) =>
    product({ id: `P${at}`, title: `=1+${at}`, quantity: at / 2, ...(at === 1 && { metadata: { sku: '' } }) }),
  )
  // Cuts out the page that was asked for: page 2 at size 20 covers the indexes 20 to 39. The total
  // stays 101 throughout, as a complete export requires.
  const pages = ({ page: at, page_size: size }: Sent) =>
    page(
      many.slice((Number(at) - 1) * Number(size), Number(at) * Number(size)),
      many.length,
    )({ page: at, page_size: size })
  answers.list_records = pages
  const { rerender } = render(list({}))
  await screen.findByText('101 products in Orvanta')
  await press('Export')
  await screen.findByText('101 products exported')
  const [file] = saveFile.mock.calls[0] ?? []
  expect(file?.filename).toBe('orvanta-inventory.csv')
  // The byte order mark opens the file and lines end in CRLF. An apostrophe before `=` makes a
  // spreadsheet take the title as text, while quantities stay unquoted numbers.
  expect(file?.content.split('\r\n').slice(0, 3)).toEqual([
    '\uFEFF"SKU","Product","Details","Status","Quantity"',
    `"MUG","'=1+0","Tableware","Active",0`,
    `"P1","'=1+1","Tableware","Active",0.5`,
  ])

  // A product was archived between two pages.
  answers.list_records = sent => ({ ...pages(sent), ...(sent.page === 2 && { total: 100 }) })
  await press('Export')
  await screen.findByText(/^The inventory export was incomplete/)
  // One archived record in the view of active products; the total fits, so only the comparison of
  // archive states can catch it.
  answers.list_records = page([product({ archived: true })])
  await press('Export')
  await screen.findByText(/^The server returned products from a different archive view/)
  // Just the first export reached the disk; both failed ones saved nothing.
  expect(saveFile).toHaveBeenCalledTimes(1)

  // Changes the prop on the mounted page, so the old error has to be dropped by the page itself,
  // not by a new mount.
  rerender(list({ archived: true }))
  await screen.findByText(/^Archived products are hidden from new transactions/)
  expect(screen.queryByText(/^The server returned products/)).toBeNull()

  await press('Export')
  await screen.findByText('1 products exported')
  // A success message describes the view it was made from, so changing a filter has to remove it
  // as well.
  act(() => useAppStore.getState().setFilters({ warehouse: 'Depot' }))
  expect(screen.queryByText('1 products exported')).toBeNull()
})

it('refuses to export more than 5,000 products without asking for one', async () => {
  // The server sends one record but reports 5001, so the refusal can rest only on the reported
  // total.
  answers.list_records = page([product()], 5001)
  render(list({}))
  await screen.findByText('5001 products in Orvanta')
  const before = asked.length
  await press('Export')
  await screen.findByText(/^Inventory export is limited to 5,000 products/)
  // An unchanged log shows that the refusal came before any page was read.
  expect(asked).toHaveLength(before)
})
