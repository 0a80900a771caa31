/*
 * Drives the record panel through a scripted bridge and checks what it offers, what it requests
 * and in which order. Each test fills `answers` by endpoint name, renders the panel and reads the
 * requests back from `asked`. `gate` holds an answer back, so that the time between a request and
 * its answer can be looked at. Store, bridge, client and mocks are reset or made anew before each
 * test, but `answers` is not: a test has to set it before it renders.
 */
import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { RendererApiRequest } from '../../shared/api-request.ts'
import { KnownFailure } from '../../shared/failures.ts'
import type { RecordDetail } from '../../shared/records.ts'
import { refreshAfterSave } from '../record-frame/index.ts'
import { scriptBridge } from '../shell/bridge.fixture.ts'
import { pathname, useAppStore } from '../shell/index.ts'
import { erpnextSession, vynSession } from '../shell/sessions.fixture.ts'
import type { RecordDetailProps } from './record-actions.ts'
import { ReadOnlyRecordDetail } from './record-detail.tsx'

type Answer = (request: Record<string, unknown>) => unknown

/** What the main process answers, by the endpoint's name. */
let answers: Record<string, Answer>
/**
 * Endpoint names in the order of their requests, including those without a scripted answer.
 */
let asked: string[]
/**
 * These calls go past `bridge.api`, so they don't show up in `asked`.
 */
const documents = {
  print: vi.fn<(input: unknown) => Promise<void>>(),
  savePdf: vi.fn<(input: unknown) => Promise<boolean>>(),
}
let client: QueryClient
const onClose = vi.fn<() => void>()

beforeEach(() => {
  // `true` replaces the whole state instead of merging, so no session or filter of an earlier test
  // is left.
  useAppStore.setState(useAppStore.getInitialState(), true)
  act(() => useAppStore.getState().setSession(erpnextSession()))
  const { bridge } = scriptBridge()
  asked = []
  bridge.api.mockImplementation(async (request: RendererApiRequest) => {
    // The last part of the dotted path: one that ends in `.record_detail` is answered by
    // `answers.record_detail`.
    const name = request.path.split('.').at(-1) ?? ''
    asked.push(name)
    // A request with neither params nor a body hands its answer an empty object.
    const sent = 'params' in request ? request.params : 'body' in request ? request.body : {}
    // An endpoint without an entry resolves to undefined. An answer that throws becomes a rejected
    // promise, since this function is async; the tests of failures rely on that.
    return answers[name]?.(sent as Record<string, unknown>)
  })
  documents.print.mockReset()
  documents.savePdf.mockReset()
  Object.assign(bridge, { documents })
  onClose.mockReset()
  // Without `retry: false` a failing read would be repeated before its error shows. The stale time
  // keeps a mere mount from reading cached data again, unless a query sets its own, as `useRecord`
  // does with 0.
  client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
})
// Takes the panel off the page, so that `screen` finds only what the running test has rendered.
afterEach(cleanup)

/**
 * A submitted sales invoice that can be printed. `changes` replace whole top-level values, so
 * `actions` has to be passed complete, which `may` sees to.
 */
const detail = (changes: Partial<RecordDetail>): RecordDetail => ({
  id: 'A/1',
  domain: 'sales',
  doctype: 'Sales Invoice',
  title: 'Ada Ltd',
  status: 'On Hold',
  docstatus: 1,
  currency: 'AED',
  fields: [{ field: 'total', label: 'Total', value: 12.5, type: 'Currency' }],
  lineItems: [],
  actions: { canEdit: false, canDelete: false, canSubmit: false, canPrint: true },
  ...changes,
})
/**
 * Starts from no permission at all, printing included, and grants just what is passed.
 */
const may = (changes: Partial<RecordDetail['actions']>) => ({ ...detail({}).actions, canPrint: false, ...changes })

/**
 * The client lives outside the tree, so a test can seed its cache, invalidate it and look into it.
 */
const panel = (props: Partial<RecordDetailProps>) => (
  <QueryClientProvider client={client}>
    <ReadOnlyRecordDetail domain="sales" id="A/1" fullPage={false} onClose={onClose} {...props} />
  </QueryClientProvider>
)
/**
 * Waits for the button and fails if it doesn't come, so an offer that is withheld has to be
 * checked with `queryByRole`.
 */
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
/** A request that waits until the test lets it go on. */
const gate = () => {
  // The promise runs its function at once, so `open` is the real resolver by the time `gate`
  // returns.
  let open: () => void = () => {}
  const wait = new Promise<void>(resolve => {
    open = resolve
  })
  // The async `act` lets React work off what follows from the answer before the test goes on.
  return { wait, open: () => act(async () => open()) }
}

it('shows a cached invoice at once, but offers and makes its PDF only on what it has read since', async () => {
  const reading = gate()
  client.setQueryData(['record-detail', 'sales', 'A/1'], detail({}))
  answers = { record_detail: () => reading.wait.then(() => detail({})) }
  render(panel({}))
  expect(screen.getByRole('dialog', { name: 'Sales Invoice details' }).textContent).toContain('Live record · Read only')
  // The cached record allows printing, but `offers.output` also needs `record.settled`, which
  // waits for the read.
  expect(screen.queryByRole('button', { name: 'Save PDF' })).toBeNull()
  await reading.open()
  const save = await button('Save PDF')
  screen.getByText('Live sales invoice · Print and PDF available')

  // Two clicks make one document, and nothing closes the panel meanwhile.
  const saving = gate()
  // Left open, so that the second click and the Escape key both fall into a running action.
  documents.savePdf.mockImplementation(() => saving.wait.then(() => false))
  fireEvent.click(save)
  fireEvent.click(save)
  await waitFor(() => expect(documents.savePdf).toHaveBeenCalledOnce())
  // It may have been paid since its last paper.
  expect(documents.savePdf).toHaveBeenCalledWith({ doctype: 'Sales Invoice', name: 'A/1', refresh: true })
  // `isLocked` keeps `onClose` from being called while the PDF is being made.
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' })
  expect(onClose).not.toHaveBeenCalled()
  await saving.open()
  // One read at opening and one that `print` makes before it calls the bridge; the second click
  // added none.
  expect(asked).toEqual(['record_detail', 'record_detail'])

  // A change has it read again: until then nothing is offered, and nothing moves.
  const again = gate()
  answers = { record_detail: () => again.wait.then(() => detail({})) }
  // `void` hides the promise from `act`: it settles only with the read, which is held until
  // `again.open()`.
  act(() => void client.invalidateQueries())
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Save PDF' })).toBeNull())
  // `places` goes by `since` and not by `settled`, so the label stays where it was while the
  // button is withheld.
  screen.getByText('Save PDF')
  await again.open()
  await button('Save PDF')

  // The panel still goes by its last read, so the button is there to be clicked. The read inside
  // `print` finds the permission withdrawn and throws before the bridge is called.
  answers = { record_detail: () => detail({ actions: may({}) }) }
  fireEvent.click(await button('Print invoice'))
  await screen.findByText('Print permission is no longer available for this Sales Invoice.')
  expect(screen.queryByRole('button', { name: 'Print invoice' })).toBeNull()
  expect(documents.print).not.toHaveBeenCalled()
  // The failed action has ended and its lock with it, so the same key closes the panel now.
  fireEvent.keyDown(screen.getByRole('dialog'), { key: 'Escape' })
  expect(onClose).toHaveBeenCalledOnce()
})

it('reads a record anew that is saved while its panel opens, and shows nothing of the old one', async () => {
  client.setQueryData(['record-detail', 'sales', 'A/1'], detail({ title: 'Before' }))
  // This first read never answers, so `After` can come only from a second one.
  answers = { record_detail: () => new Promise(() => {}) }
  render(panel({}))
  await screen.findByText('Before')
  const reading = gate()
  answers = { record_detail: () => reading.wait.then(() => detail({ title: 'After' })) }
  // Has to start a new read instead of waiting for the one that hangs, or the old title would stay
  // for good.
  await act(async () => refreshAfterSave(client, { domain: 'sales', id: 'A/1' }))
  await waitFor(() => expect(screen.queryByText('Before')).toBeNull())
  await reading.open()
  await screen.findByText('After')
})

it('asks nothing about a submitted invoice, and deletes a draft in the version just read', async () => {
  answers = { record_detail: () => detail({}) }
  const { unmount } = render(panel({}))
  await button('Save PDF')
  // `readsDraft` needs a `docstatus` of 0, so no `sales_invoice_draft` is sent here.
  expect(asked).toEqual(['record_detail'])
  unmount()

  let version = 'first'
  const deleted = vi.fn<Answer>()
  answers = {
    record_detail: () => detail({ number: 'SINV-7', docstatus: 0, actions: may({}) }),
    sales_invoice_draft: () => ({ name: 'A/1', modified: version, actions: { canEdit: true, canDelete: true } }),
    delete_sales_invoice: deleted,
  }
  render(panel({}))
  fireEvent.click(await button('Delete invoice'))
  const question = await screen.findByRole('alertdialog', { name: 'Delete Sales Invoice draft SINV-7?' })
  fireEvent.click(within(question).getByRole('button', { name: 'Cancel' }))
  await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull())
  expect(deleted).not.toHaveBeenCalled()

  // Changed after the panel read the draft for its buttons: only the read inside the deletion can
  // bring `second` into the request.
  version = 'second'
  fireEvent.click(await button('Delete invoice'))
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete invoice' }))
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  expect(deleted).toHaveBeenCalledWith({ name: 'A/1', modified: 'second' })
})

// The last column lists the requests in order and ends with the deletion. A product has its record
// and its form read again before it, a supplier just its record, and an expense is deleted on the
// strength of the first read.
it.each<[string, Partial<RecordDetailProps>, Partial<RecordDetail>, string, string[]]>([
  [
    'a product',
    { domain: 'inventory' },
    { domain: 'inventory', doctype: 'Item' },
    'Delete product',
    ['record_detail', 'product_form', 'record_detail', 'product_form', 'delete_product'],
  ],
  [
    'a supplier',
    { domain: 'contacts', contactKind: 'supplier' },
    { domain: 'contacts', doctype: 'Supplier' },
    'Delete supplier',
    ['record_detail', 'record_detail', 'delete_business_contact'],
  ],
  [
    'an expense',
    { domain: 'expenses' },
    { domain: 'expenses', doctype: 'Expense Claim' },
    'Delete draft',
    ['record_detail', 'delete_expense_claim'],
  ],
])('deletes %s after the reads that decide, and reads it never again', async (_, props, changes, name, requests) => {
  // The key of a contact holds its kind as well, between domain and id.
  const key = ['record-detail', props.domain, ...(props.contactKind ? [props.contactKind] : []), 'A/1']
  answers = {
    record_detail: () => detail({ ...changes, actions: may({ canDelete: true }) }),
    product_form: () => ({ itemCode: 'A/1', actions: { canDelete: true } }),
    // The server tells of the change before it answers.
    [requests.at(-1) ?? '']: () => client.invalidateQueries(),
  }
  // Without the stock history.
  useAppStore.getState().setSession(erpnextSession({ permissions: ['inventory'] }))
  // The panel stays on screen: it must not read the record even then.
  render(panel(props))
  fireEvent.click(await button(name))
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name }))
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce())
  // `deleted` is set by now, so `alive` keeps the record's queries disabled and even a call to all
  // of them reads nothing.
  await act(() => client.invalidateQueries())
  expect(asked).toEqual(requests)
  // Not merely stale but gone: a panel opened on this id again couldn't show the deleted record
  // from the cache.
  expect(client.getQueryData(key)).toBeUndefined()
})

// The server grants all these actions, so what is missing is withheld by the capabilities of the
// backend. Editing a product is the one offer among these rows that asks for no capability.
it.each<[Partial<RecordDetailProps>, string, boolean]>([
  [{ domain: 'inventory' }, 'Edit product', true],
  [{ domain: 'inventory' }, 'Delete product', false],
  [{ domain: 'contacts', contactKind: 'customer' }, 'Delete customer', false],
  [{ domain: 'expenses' }, 'Delete draft', false],
  [{ domain: 'purchases' }, 'Save PDF', false],
  [{ domain: 'projects' }, 'View task board', false],
])('offers for Vyn POS only what that has: %j, %s', async (props, name, offered) => {
  useAppStore.getState().setSession(vynSession({ permissions: ['inventory'] }))
  // With `Item` for a purchase, `isPrintable` would refuse the PDF by itself, and the row would
  // pass whatever the capability says.
  const doctype = props.domain === 'purchases' ? 'Purchase Invoice' : 'Item'
  answers = {
    record_detail: () =>
      detail({ domain: props.domain, doctype, actions: may({ canEdit: true, canDelete: true, canPrint: true }) }),
    product_form: () => ({ itemCode: 'A/1', actions: { canEdit: true, canDelete: true } }),
  }
  render(panel(props))
  await screen.findByText('Total')
  // A missing button proves something only once the reads are done; before that it may just be
  // withheld for the moment.
  await waitFor(() => expect(client.isFetching()).toBe(0))
  expect(screen.queryByRole('button', { name }) !== null).toBe(offered)
})

it('says why a deletion failed, and lets it be tried again', async () => {
  answers = {
    record_detail: () => detail({ domain: 'contacts', doctype: 'Customer', actions: may({ canDelete: true }) }),
    // A plain error is shown in its own words, unlike the `unavailable` failure in the next test,
    // which is reported as a change that couldn't be confirmed.
    delete_business_contact: () => {
      throw new Error('Ada Ltd is used by an invoice.')
    },
  }
  render(panel({ domain: 'contacts', contactKind: 'customer' }))
  fireEvent.click(await button('Delete customer'))
  fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete customer' }))
  await screen.findByText('Ada Ltd is used by an invoice.')
  // `deleted` is set only after a deletion went through, so the record is alive again once the
  // failed action ends.
  expect((await button('Delete customer')).disabled).toBe(false)
  expect(onClose).not.toHaveBeenCalled()
})

it('counts a deletion without an answer as done once the record is gone, and only then', async () => {
  let isGone = false
  const draft = () => {
    if (isGone) throw new KnownFailure('gone', 'A/1 not found')
    // One object serves both endpoints: `docstatus` 0 makes the panel read the draft, and the
    // deletion needs `name` and a `modified` that isn't empty.
    return { ...detail({ docstatus: 0 }), name: 'A/1', modified: 'now', actions: { canDelete: true } }
  }
  answers = {
    record_detail: draft,
    sales_invoice_draft: draft,
    delete_sales_invoice: () => {
      throw new KnownFailure('unavailable', 'Orvanta could not load this data')
    },
  }
  render(panel({}))
  const remove = async () => {
    fireEvent.click(await button('Delete invoice'))
    fireEvent.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Delete invoice' }))
  }
  await remove()
  // The record can still be read, so the panel stays open and the deletion is offered again.
  await screen.findByText(/^Orvanta could not confirm this change/)
  expect(onClose).not.toHaveBeenCalled()
  await button('Delete invoice')
  // Both reads now fail with `gone`, and the deletion reads the draft before it sends its request.
  // The panel closes although no deletion was ever confirmed.
  isGone = true
  await remove()
  await waitFor(() => expect(onClose).toHaveBeenCalledOnce())
})

it('stays the same when it becomes a page, with its history merged from pages that overlap', async () => {
  // The voucher type repeats the id, so that the text of a row tells which movement it is.
  const movement = (id: string, quantity = 1) => ({
    id,
    quantity,
    balance: 5,
    voucherType: id,
    voucherNo: '',
    date: '',
    warehouse: '',
  })
  // Only three different movements exist while the total promises 9, so it takes the empty third
  // page to end the history.
  const pages = [[movement('a'), movement('b')], [movement('b', -3), movement('c')], []]
  answers = {
    record_detail: () => detail({ domain: 'inventory', doctype: 'Item' }),
    product_form: () => ({ itemCode: 'A/1' }),
    product_stock_history: ({ page }) => ({ records: pages[Number(page) - 1], total: 9, page, pageSize: 20 }),
  }
  const props = { domain: 'inventory' } as const
  const { rerender } = render(panel(props))
  await screen.findByText('showing 2 of 9 movements')
  fireEvent.click(await button('Load more'))
  await screen.findByText('showing 3 of 9 movements')
  // `b` came as 1 and then as -3: the later value wins, but the row stays second, since a Map
  // keeps the place of a key that is set again.
  expect(screen.getAllByRole('listitem').map(one => one.textContent?.slice(0, 3))).toEqual(['+1a', '-3b', '+1c'])
  fireEvent.click(await button('Load more'))
  await waitFor(() => expect(screen.queryByRole('button', { name: 'Load more' })).toBeNull())
  const whole = answers
  answers = { ...whole, product_stock_history: () => Promise.reject(new Error('The line is cut.')) }
  await act(() => client.invalidateQueries({ queryKey: ['product-stock-history'] }))
  // A failed refetch leaves the pages that were read before in the query, so the three rows stay
  // and no error takes their place.
  expect([screen.getAllByRole('listitem').length, screen.queryByText('The line is cut.')]).toEqual([3, null])
  answers = whole

  fireEvent.click(await button('Open full page'))
  // The slash in the id is escaped, or it would split the id into two parts of the path.
  expect(pathname()).toBe('/inventory/A%2F1/full')
  answers.record_performance = () => new Promise(() => {})
  // Kept as a DOM node: had React mounted the panel anew for the full page, the region wouldn't
  // contain this very element.
  const body = screen.getByText('Total')
  rerender(panel({ ...props, fullPage: true }))
  expect(screen.getByRole('region', { name: 'Item details' }).contains(body)).toBe(true)
  // Turning the drawer into a page doesn't count as another opening, so the record isn't read a
  // second time.
  expect(asked.filter(name => name === 'record_detail')).toHaveLength(1)
})
