/*
 * Asks for lists, sums, details, search results and performance against a scripted service, and
 * checks what comes back and often which requests it took. The script can be a function of the
 * request, so a test can change, delay or fail the answers between two calls. Where lists are
 * kept, the number of requests sent is the evidence: it tells a list read anew from one that was
 * still at hand. Time passes only when a test moves the manual clock.
 */
import { describe, expect, it } from 'vitest'
import { desktopApiPath } from '../../../../shared/endpoint-policy.ts'
import { NoAnswerError } from '../../../core/index.ts'
import { ManualClock } from '../../../core/manual-clock.ts'
import { answerWith } from '../../../core/scripted-http.ts'
import { posSession } from '../../../identity/scripted-sessions.ts'
import { ApiClient } from '../../api-client.ts'
import { byPath, type PosAnswer, pagesOf, scriptedPos } from '../scripted-pos.ts'

/**
 * With 25 rows a page, pages 1, 2 and 3 of an unchanged numbered list start with the ids 0, 25 and
 * 50.
 */
const paging = { page: 1, page_size: 25 }
/**
 * Keeps the order of the rows, so comparing ids checks the order as well as the choice.
 */
const ids = (page: { records: { id: string }[] }) => page.records.map(one => one.id)

describe('lists', () => {
  const contact = { id: '5', name: 'Bo', business_name: 'Bo Ltd' }
  // Sale 2 lies on the last day of March and counts in. Sale 3 has no date and is kept all the
  // same. Sale 4 has a transaction date in March, but its business_date of April 1 decides and
  // keeps it out.
  const sales = [
    { id: '1', transaction_date: '2026-03-01T23:00:00+04:00', payment_status: 'due', location_id: '1', contact },
    { id: '2', transaction_date: '2026-03-31', payment_status: 'paid', location_id: '2', contact: { id: '6' } },
    { id: '3', payment_status: 'partial', location_id: '1', contact: { id: '6' } },
    { id: '4', business_date: '2026-04-01', transaction_date: '2026-03-05', payment_status: 'due' },
  ]
  const march = { ...paging, from: '2026-03-01', to: '2026-03-31' }

  // Each case adds its filter to the period of March. A customer is found by id or by a part of
  // the name in any case, and "due" takes in the partly paid sale 3.
  it.each<[string, object, string[]]>([
    ['the period', {}, ['1', '2', '3']],
    ['the location', { warehouse: '1' }, ['1', '3']],
    ['the customer’s name', { customer: 'Bo Ltd' }, ['1']],
    ['a part of the customer’s name', { customer: 'bo l' }, ['1']],
    ['the customer’s id', { customer: '6' }, ['2', '3']],
    ['what is due', { invoice_view: 'due' }, ['1', '3']],
    ['what is paid', { invoice_view: 'paid' }, ['2']],
    ['nothing more', { invoice_view: 'all' }, ['1', '2', '3']],
  ])('of sales are filtered by %s', async (_name, filters, expected) => {
    const { ask, sent } = scriptedPos(pagesOf(sales))
    const page = await ask('list_records', { domain: 'sales', ...march, ...filters })
    expect(ids(page)).toEqual(expected)
    // The total counts what the filters leave, not the four sales the service sent.
    expect(page.total).toBe(expected.length)
    // The query is the same in all cases: the service is told the period only, and the other
    // filters are applied to its answer.
    expect(sent[0]?.query).toEqual({ from: march.from, to: march.to, cursor: '0', limit: '100' })
  })

  it('ask a service that refuses a period for everything, and don’t try it again', async () => {
    // Refuses any query that has a period, and gives all the sales to one without.
    const { ask, sent } = scriptedPos(request =>
      'from' in request.query ? { status: 422, body: { ok: false, error: {} } } : pagesOf(sales)(request),
    )
    for (const invoice_view of ['all', 'due'])
      await expect(ask('list_records', { domain: 'sales', ...march, invoice_view })).resolves.toBeTruthy()
    // The first list tries the period, is refused and reads again without it. The second leaves it
    // out from the start, so the refusal was remembered.
    expect(sent.map(({ query }) => 'from' in query)).toEqual([true, false, false])
  })

  it('are read once for all their pages, and anew for one that may have changed', async () => {
    // At 100 records a request, 250 take 3 requests, so the count of requests sent tells how many
    // readings there were.
    let records = Array.from({ length: 250 }, (_, index) => ({ id: `${index}` }))
    const { ask, sent } = scriptedPos(request => pagesOf(records)(request))
    // The last argument asks for a fresh reading in place of the kept list.
    const read = async (page: number, more = {}, anew = false) =>
      ids(await ask('list_records', { domain: 'sales', ...march, ...more, page }, anew))[0]
    expect([await read(1), await read(2), await read(3)]).toEqual(['0', '25', '50'])
    expect(sent).toHaveLength(3)
    // With the first record gone, each position holds an id that is one higher, but only in a list
    // read after this.
    records = records.slice(1)
    // Page 2 still comes from the kept list and starts with 25. Page 3 is asked for anew, which
    // takes 3 more requests and gives 51. Page 2 then starts with 26, so the fresh list has
    // replaced the kept one.
    expect([await read(2), await read(3, {}, true), await read(2)]).toEqual(['25', '51', '26'])
    expect(sent).toHaveLength(6)
    // Another filter is another list and costs 3 requests of its own. None of these records is
    // due, so there is no first id.
    expect(await read(2, { invoice_view: 'due' })).toBeUndefined()
    records = records.slice(1)
    // The first page is read anew without being asked to. That makes 12 requests, and after two
    // removals the list starts with 2.
    expect(await read(1)).toBe('2')
    expect(sent).toHaveLength(12)
    // The screen has page 2 from before that: what is changed there goes from it all the same.
    records = records.slice(1)
    // Three records are gone by now, so position 25 holds 28. The kept list would have given 27.
    expect(await read(2, {}, true)).toBe('28')
  })

  it('are kept for their later pages for half a minute', async () => {
    const { ask, clock, sent } = scriptedPos(pagesOf([]))
    // Each row has the page, the milliseconds that pass before it and the requests sent by then.
    // After 29 seconds page 2 is still served from the kept list. Two more make it 31, so page 3
    // takes a new reading, and that one again lasts for page 4 after another 29.
    for (const [page, after, requests] of [
      [1, 0, 1],
      [2, 29_000, 1],
      [3, 2_000, 2],
      [4, 29_000, 2],
    ] as const) {
      await clock.pass(after)
      await ask('list_records', { domain: 'sales', ...march, page })
      expect(sent).toHaveLength(requests)
    }
  })

  it('are kept the longer, the longer their reading took', async () => {
    // These take 90 requests, and at 100 ms each the reading takes 9 seconds on the clock.
    const records = Array.from({ length: 9_000 }, (_, index) => ({ id: `${index}` }))
    const { ask, clock, sent } = scriptedPos(async request => {
      await clock.pass(100)
      return pagesOf(records)(request)
    })
    // The clock moves on 40 seconds after each page, so page 2 is already past the half minute
    // that a quick reading is kept. The second look at page 3 comes 160 seconds after the first
    // page and still needs no request. Page 1 is then read again, which brings the count to 180.
    for (const [page, requests] of [
      [1, 90],
      [2, 90],
      [3, 90],
      [4, 90],
      [3, 90],
      [1, 180],
    ] as const) {
      await ask('list_records', { domain: 'wallet', ...march, page })
      expect(sent).toHaveLength(requests)
      await clock.pass(40_000)
    }
  })

  it('are read once for who turns the page meanwhile', async () => {
    const { ask, sent } = scriptedPos(pagesOf(Array.from({ length: 250 }, (_, index) => ({ id: `${index}` }))))
    const read = (page: number) => ask('list_records', { domain: 'wallet', ...march, page })
    // Pages 2 and 3 are asked for while the reading for page 1 still runs, and they join it: 3
    // requests instead of 9.
    const pages = await Promise.all([read(1), read(2), read(3)])
    expect(pages.map(page => ids(page)[0])).toEqual(['0', '25', '50'])
    expect(sent).toHaveLength(3)
  })

  it('are read anew after a reading that failed', async () => {
    let fails = true
    const { ask } = scriptedPos(request => (fails ? { status: 500 } : pagesOf([{ id: '1' }])(request)))
    const read = (page: number) => ask('list_records', { domain: 'wallet', ...march, page })
    // Both pages are asked for at once, so the failure comes while a page is waiting on the
    // reading.
    await expect(Promise.all([read(1), read(2)])).rejects.toThrow()
    fails = false
    // Page 3 of a single record has no rows, so the total is checked instead. It is 1 only if the
    // failed reading wasn't kept.
    expect((await read(3)).total).toBe(1)
  })

  it('are kept as the newer of two readings found them, whichever ends first', async () => {
    // Holds one function for each request, in the order they came, so that the test decides which
    // reading ends first.
    const answers: ((name: string) => void)[] = []
    // The 50 records fit into one request and still fill a second page. All have the same id,
    // which names the reading they came from.
    const { ask } = scriptedPos(
      request =>
        new Promise(resolve =>
          answers.push(name => resolve(pagesOf(Array.from({ length: 50 }, () => ({ id: name })))(request))),
        ),
    )
    const read = (page: number) => ask('list_records', { domain: 'sales', ...march, page })
    // Two first pages start two readings and don't share one, unlike a first page and a later one.
    const [older, newer] = [read(1), read(1)]
    answers[1]?.('newer')
    await newer
    answers[0]?.('older')
    // The older caller still gets what its own reading found. Only the kept list, which page 2
    // comes from, must stay the newer one though the older ended last.
    expect(ids(await older)[0]).toBe('older')
    expect(ids(await read(2))[0]).toBe('newer')
  })

  // Each row ends with the second session and the requests it may cost. After a mere change of
  // token the client still knows that the list is too long and finds out with one request. With
  // other permissions it may be another list, so it is read up to the limit again: 100 requests of
  // 100 records.
  it.each([
    ['one request', 'a renewal', { ...posSession, token: 'newer' }, 1],
    ['all of them', 'another right', { ...posSession, permissions: [] }, 100],
  ])('that are too long cost %s after %s', async (_count, _what, session, expected) => {
    // One more than the 10,000 records a list may have.
    const script = pagesOf(Array.from({ length: 10_001 }, (_, index) => ({ id: `${index}` })))
    let requests = 0
    // The session has to change on one and the same client, as what it remembers between the two
    // is what is tested.
    const client = new ApiClient({
      async http({ url }) {
        requests++
        const query = Object.fromEntries(new URL(url).searchParams)
        return answerWith({ body: { ok: true, data: script({ query }).data } })
      },
      clock: new ManualClock(),
      log: () => {},
      vynApiUrl: () => 'https://pos.test/api',
    })
    const path = desktopApiPath('list_records')
    for (const each of [posSession, session]) {
      client.configure(each)
      // Set back for each session, so the count after the loop is that of the second alone.
      requests = 0
      const params = { domain: 'wallet', ...paging }
      await expect(client.request({ method: 'GET', path, params })).rejects.toThrow('More than 10,000')
    }
    expect(requests).toBe(expected)
  })

  it('ask the service for a shift', async () => {
    // For sales and wallet the shift goes to the service together with the period. For expenses
    // neither is sent.
    for (const domain of ['sales', 'wallet', 'expenses']) {
      const { ask, sent } = scriptedPos(pagesOf([]))
      await ask('list_records', { domain, ...march, shift_id: 3 })
      expect(sent[0]?.query.shift_id).toBe(domain === 'expenses' ? undefined : '3')
      expect(sent[0]?.query.from).toBe(domain === 'expenses' ? undefined : '2026-03-01')
    }
  })

  describe('of purchases, expenses and payments', () => {
    // At 100 each the sum tells the count: 2,000 stands for 20 purchases and 400 for 4.
    const papers = (count: number) => Array.from({ length: count }, (_, index) => ({ id: `${index}`, total: '100' }))

    it('are whole also where the service takes a period for the days of entry', async () => {
      // A query with a period finds only 4 of the 20 here, so a list that relied on it would come
      // out short. The records have no date and therefore pass the filter for March.
      const { ask } = scriptedPos(request => pagesOf(papers('from' in request.query ? 4 : 20))(request))
      for (const domain of ['purchases', 'expenses', 'wallet'])
        expect((await ask('list_records', { domain, ...march })).total).toBe(20)
      expect((await ask('purchase_invoice_summary', march)).total).toBe(2_000)
    })

    it('ask for a period once all is too much', async () => {
      // All the records are one too many for a list, while the period finds 4. Only then is the
      // answer to the period used.
      const { ask, sent } = scriptedPos(request => pagesOf(papers('from' in request.query ? 4 : 10_001))(request))
      expect((await ask('list_records', { domain: 'purchases', ...march })).total).toBe(4)
      // Emptied so that the check below counts the requests of the summary alone.
      sent.length = 0
      expect((await ask('purchase_invoice_summary', march)).total).toBe(400)
      // Two requests are enough this time, where reading up to the limit would take 100.
      expect(sent.filter(({ path }) => path === '/purchases')).toHaveLength(2)
    })
  })

  // The second value is the operation the error carries. Page 0 and 101 rows lie just outside the
  // limits.
  it.each<[object, string]>([
    [{ domain: 'sales', invoice_view: 'not_yet_due' }, 'the not-yet-due invoice view'],
    [{ domain: 'tasks' }, 'tasks records'],
    [{ domain: 'sales', company: 'Other' }, 'this business scope'],
    [{ domain: 'sales', page_size: 101 }, 'pagination'],
    [{ domain: 'sales', page: 0 }, 'pagination'],
  ])('refuse %j', async (values, operation) => {
    const { ask, sent } = scriptedPos(pagesOf([]))
    await expect(ask('list_records', { ...march, ...values })).rejects.toMatchObject({ operation })
    // Each of these is refused before a request goes out.
    expect(sent).toEqual([])
  })

  it('show each kind of record', async () => {
    // Lists a single record of the domain. The answer is in KWD and the session in EUR, so a row
    // shows which of the two it took.
    const row = async (domain: string, record: object) => {
      const values = { domain, ...paging }
      return (await scriptedPos(pagesOf([record], 'KWD')).ask('list_records', values)).records[0]
    }
    // Compared as a whole, so that a property too many fails as well. The reference is both the
    // number and the subtitle, and the text "12.500" becomes 12.5.
    expect(await row('sales', { id: '1', contact: { id: '5' }, reference: 'S-1', total: '12.500' })).toEqual({
      id: '1',
      number: 'S-1',
      title: 'Customer 5',
      subtitle: 'S-1',
      date: '',
      status: '',
      amount: 12.5,
      currency: 'KWD',
      metadata: { reference: 'S-1', customer: '5', location: '' },
    })
    expect(await row('purchases', { id: '1', lifecycle: 'received' })).toMatchObject({
      title: 'Supplier purchase 1',
      status: 'received',
    })
    expect(await row('expenses', { id: '1', contact_name: 'Rent' })).toMatchObject({ title: 'Rent' })
    // The company isn't in the record: it is the first one of the session.
    expect(await row('wallet', { id: '1', method: 'cash', paid_at: '2026-03-05 10:00' })).toMatchObject({
      title: 'Payment 1',
      subtitle: 'cash',
      date: '2026-03-05',
      metadata: { modeOfPayment: 'cash', company: 'Acme' },
    })
    // The one row here that takes the currency of the session.
    expect(await row('projects', { id: '1', progress_percent: '40' })).toMatchObject({
      title: 'Project 1',
      currency: 'EUR',
      metadata: { percentComplete: 40 },
    })
    // Low stock and inactive at once show as "Inactive". The withheld purchase price stays '', and
    // an untracked product has no quantity.
    expect(
      await row('inventory', { id: '1', low_stock: true, active: false, variations: [{ purchase_price: null }] }),
    ).toEqual({
      id: '1',
      title: 'Product 1',
      subtitle: '',
      status: 'Inactive',
      archived: true,
      actions: { canArchive: false, canRestore: false },
      currency: 'KWD',
      metadata: { sku: '', category: '', stockUom: '', isStockItem: 0, buyingPrice: '', sellingPrice: '' },
    })
  })

  it('of products count what a location stocks', async () => {
    // The 20 at location 1 are part of the sum, so a count that mixed up the locations would be
    // too high.
    const variation = (here: number) => ({
      quantity_available: String(here + 20),
      stock_by_location: [
        { location_id: '1', quantity_available: '20' },
        { location_id: 2, quantity_available: String(here) },
      ],
    })
    const { ask, sent } = scriptedPos(
      pagesOf([
        { id: '1', location_ids: ['1', 2], tracks_inventory: true, variations: [variation(3), variation(0.5)] },
        { id: '2', location_ids: ['1'], tracks_inventory: true },
        // An older service tells only the sum.
        { id: '3', location_ids: ['2'], tracks_inventory: true, variations: [{ quantity_available: '9' }] },
      ]),
    )
    const values = { domain: 'inventory', ...paging, warehouse: '2', archived: true }
    const answer = await ask('list_records', values)
    // Product 2 is only at location 1 and drops out, which leaves two. Product 1 has 3 and 0.5 at
    // location 2, together 3.5.
    expect(answer).toMatchObject({ total: 2, records: [{ id: '1', quantity: 3.5 }, { id: '3' }] })
    // Checked apart, because toMatchObject lets properties pass that it wasn't told about.
    expect(answer.records[1]).not.toHaveProperty('quantity')
    expect(sent[0]?.query.archived).toBe('1')
  })

  it('of contacts', async () => {
    // The status counts as active despite its spaces and capital, the empty city leaves no gap in
    // the address, and canRestore has to be true itself: 1 gives false.
    const supplier = {
      id: '12',
      status: ' Active ',
      mobile: '1',
      address: { line_1: ' Quay 1 ', city: '', country: 'Malta' },
      actions: { canArchive: true, canRestore: 1 },
    }
    const { ask, sent } = scriptedPos(pagesOf([supplier]))
    expect(await ask('contact_list', { kind: 'supplier', archived: true, ...paging })).toEqual({
      records: [
        {
          id: '12',
          kind: 'supplier',
          name: 'supplier 12',
          phone: '1',
          address: 'Quay 1, Malta',
          balance: 0,
          currency: 'EUR',
          disabled: false,
          archived: false,
          actions: { canArchive: true, canRestore: false },
        },
      ],
      total: 1,
      page: 1,
      pageSize: 25,
      currency: 'EUR',
      kind: 'supplier',
    })
    await ask('contact_list', { kind: 'supplier', ...paging })
    // The flag is sent as "1" when archived contacts are asked for and left out otherwise.
    expect(sent.map(({ path, query }) => [path, query.archived])).toEqual([
      ['/suppliers', '1'],
      ['/suppliers', undefined],
    ])
  })

  it('of companies and their details need no request', async () => {
    const { ask, sent } = scriptedPos(pagesOf([]))
    // "CM" finds "Acme", so the search ignores case and looks inside the name.
    expect(await ask('list_records', { domain: 'settings', ...paging, search: 'CM' })).toMatchObject({
      total: 1,
      records: [{ id: '7', title: 'Acme' }],
    })
    expect((await ask('list_records', { domain: 'settings', ...paging, search: 'other' })).total).toBe(0)
    expect((await ask('record_detail', { domain: 'settings', name: '7' })).lineItems).toHaveLength(2)
    await expect(ask('record_detail', { domain: 'settings', name: '8' })).rejects.toThrow('this company record')
    expect(sent).toEqual([])
  })
})

describe('the sums of purchases', () => {
  // The two of March add up to 15. The third, from February, counts only in a summary without a
  // period.
  const purchases = [
    { total: '10', payment_status: 'paid', transaction_date: '2026-03-01' },
    { total: '5', payment_status: 'partial', transaction_date: '2026-03-01' },
    { total: '99', payment_status: 'paid', transaction_date: '2026-02-01' },
  ]
  const settled = (total: string, paid: string, outstanding: string): PosAnswer => ({
    data: { desktop_summary: { schema_version: 1, payments: { purchases: { total, paid, outstanding } } } },
  })
  // Only the first dashboard has the list's total of 15, so only its split is used. In the other
  // cases the list decides, with the partial purchase wholly due. Even a 401 doesn't fail the
  // summary while the list itself can be read.
  it.each([
    ['tell how much of each was paid', settled('15.00', '14.00', '1.00'), { paid: 14, due: 1 }],
    ['follow the list where the dashboard counts others', settled('20.00', '20.00', '0.00'), { paid: 10, due: 5 }],
    ['need no right to the dashboard', { status: 403, body: {} }, { paid: 10, due: 5 }],
    ['do without a dashboard that fails', { status: 500, body: {} }, { paid: 10, due: 5 }],
    ['do without a dashboard that lets nobody in', { status: 401, body: {} }, { paid: 10, due: 5 }],
  ])('%s', async (_, dashboard, sums) => {
    const { ask, sent } = scriptedPos(request =>
      request.path === '/dashboard' ? dashboard : pagesOf(purchases)(request),
    )
    // None of the purchases names a customer. The total is 15 all the same, so this filter isn't
    // applied to them.
    const values = { preset: 'custom', from: '2026-03-01', to: '2026-03-31', warehouse: '1', customer: 'ignored' }
    const everywhere = { ...values, warehouse: undefined }
    expect(await ask('purchase_invoice_summary', everywhere)).toEqual({
      currency: 'EUR',
      ...sums,
      overdue: 0,
      total: 15,
    })
    await ask('purchase_invoice_summary', values)
    const asked = sent.filter(({ path }) => path === '/dashboard').map(({ query }) => query)
    // The first query is that of the run without a location, the second that of the run with one.
    expect(asked).toMatchObject([{ from: values.from, to: values.to }, { location_id: '1' }])
  })

  it('don’t wait for a slow dashboard', async () => {
    const { ask } = scriptedPos((request, timeout) => {
      if (request.path !== '/dashboard') return pagesOf(purchases)(request)
      // Answers only those who wait 10 seconds or longer, which the summary doesn't.
      return timeout < 10_000 ? new NoAnswerError('timeout') : settled('114.00', '113.00', '1.00')
    })
    // The dashboard's total would have matched the 114 of the list, so a split of 113 and 1 would
    // show that it was waited for. The list alone gives 10 and 99 as paid and 5 as due.
    expect(await ask('purchase_invoice_summary', {})).toMatchObject({ paid: 109, due: 5 })
  })

  it('end with the session', async () => {
    // Here the list gets the 401 too, and its failure isn't swallowed like the dashboard's.
    const { ask } = scriptedPos(() => ({ status: 401, body: {} }))
    await expect(ask('purchase_invoice_summary', {})).rejects.toMatchObject({ name: 'SessionExpiredError' })
  })
})

it('lists the stock movements of one product', async () => {
  const line = (product_id: string, variation_id: string) => ({ product_id, variation_id, quantity_delta: '-2' })
  const movements = [
    {
      id: '8',
      occurred_at: '2026-03-01T09:30:15+04:00',
      location_id: '1',
      // Sold twice on one receipt.
      lines: [line('4', '41'), line('4', '42'), line('4', '41')],
    },
    { id: '9', location_id: '2', type: 'sale', lines: [line('4', ''), line('5', '51')] },
  ]
  const values = { name: '4', ...paging }
  const all = await scriptedPos(pagesOf(movements)).ask('product_stock_history', values)
  // Each line of the product is a row, named by movement and variation. A repeated pair gets a
  // counter, as in 8:41:2, to keep the ids apart. Without a variation the product's id steps in,
  // as in 9:4, and the line of product 5 is left out.
  expect(ids(all)).toEqual(['8:41', '8:42', '8:41:2', '9:4'])
  // Date and time are those written in the text, not moved from +04:00 to another zone.
  expect(all.records[0]).toMatchObject({ date: '2026-03-01', time: '09:30:15', quantity: -2, warehouse: 'Quay' })
  const one = await scriptedPos(pagesOf(movements)).ask('product_stock_history', { ...values, warehouse: '2' })
  expect(one).toMatchObject({ total: 1, records: [{ voucherNo: '9', warehouse: '12' }] })
})

it('finds only what the desktop can open', async () => {
  const item = (type: string, id: unknown) => ({ type, id, title: `${type}!`, reference: 'R' })
  // Neither the customers nor the shift come through. A sale and an invoice both open as a sales
  // invoice, and the expense without a title is named by its doctype and id.
  const groups = [
    { items: [item('sale', '3'), item('customer', '012'), item('customer', '0'), item('customer', 5)] },
    { items: [item('invoice', '4'), item('shift', '1'), { type: 'expense', id: '6' }] },
  ]
  const { ask, sent } = scriptedPos(byPath({ '/search': { groups } }))
  expect(await ask('global_search', { query: ' la ' })).toEqual([
    { id: '3', domain: 'sales', doctype: 'Sales Invoice', title: 'sale!', subtitle: 'R' },
    { id: '4', domain: 'sales', doctype: 'Sales Invoice', title: 'invoice!', subtitle: 'R' },
    { id: '6', domain: 'expenses', doctype: 'Expense Claim', title: 'Expense Claim 6', subtitle: '' },
  ])
  expect(sent[0]?.query).toEqual({ q: 'la', limit: '20' })
})

describe('the detail of', () => {
  const detail = (path: string, answer: unknown, domain: string, more = {}) =>
    scriptedPos(byPath({ [path]: answer })).ask('record_detail', { domain, name: '1', ...more })
  // Gives undefined for a field that isn't there, so a left-out field can be checked like a value.
  const field = (record: { fields: { field: string; value: unknown }[] }, name: string) =>
    record.fields.find(one => one.field === name)?.value

  it('a final invoice', async () => {
    // A price with tax of "0.00" gives way to the unit price of 3, which makes the amount 6.
    const line = { variation_id: '9', quantity: '2', unit_price_including_tax: '0.00', unit_price: '3' }
    // More is paid than the total, and the outstanding amount has to stop at 0 instead of going to
    // -2. The status "draft" doesn't make an invoice editable.
    const invoice = { id: '1', total: '10', net_paid: '12', status: 'draft', revision: 2, notes: ' x ', lines: [line] }
    const found = await detail('/invoices/1', { record: invoice, currency: 'KWD' }, 'sales')
    expect(found).toMatchObject({
      title: 'Sales invoice 1',
      docstatus: 1,
      currency: 'KWD',
      lineItems: [{ item_code: '9', item_name: '9', qty: 2, uom: '', rate: 3, amount: 6 }],
      actions: { canEdit: false, canPrint: true },
    })
    expect(field(found, 'outstanding_amount')).toBe(0)
    // Notes keep their spaces, while a reference is trimmed before it becomes the number.
    expect(field(found, 'remarks')).toBe(' x ')
    expect([found.number, field(found, 'reference')]).toEqual([undefined, undefined])
    // The record comes bare this time, without the wrapper that holds the currency, and both forms
    // are understood.
    const numbered = await detail('/invoices/1', { ...invoice, reference: ' SINV-1 ' }, 'sales')
    expect(numbered).toMatchObject({ id: '1', number: 'SINV-1' })
  })

  it.each([
    ['sales', '/invoices/1'],
    ['purchases', '/purchases/1'],
  ])('%s with the variation on each line', async (domain, path) => {
    // The name of the variation follows that of the product after a dot. An empty one adds
    // nothing, not even the dot.
    const lines = [
      { product_name: 'Shirt', variation_name: 'White / M' },
      { product_name: 'Lamp', variation_name: '' },
    ]
    expect(await detail(path, { id: '1', lines }, domain)).toMatchObject({
      lineItems: [{ item_name: 'Shirt · White / M' }, { item_name: 'Lamp' }],
    })
  })

  // A sale can be edited only as a draft with a revision: the other rows each lack one of the two.
  // A missing status shows as "Draft" but doesn't allow editing.
  it.each([
    ['draft', 1, true],
    ['draft', 0, false],
    ['held', 1, false],
    [undefined, 1, false],
  ])('a sale with the status %s and revision %i', async (status, revision, canEdit) => {
    // A record from /sales has docstatus 0 and can't be printed, whereas one from /invoices has 1
    // and can.
    const found = await detail('/sales/1', { id: '1', status, revision }, 'sales')
    expect(found).toMatchObject({ docstatus: 0, status: status ?? 'Draft', actions: { canEdit, canPrint: false } })
  })

  it('a product whose purchase price the user may not see', async () => {
    // The first purchase price is withheld, the selling price is a real 0, and the second
    // variation tells neither.
    const variations = [{ purchase_price: null, selling_price: '0.00' }, {}]
    const { fields, lineItems } = await detail('/products/1', { id: '1', variations }, 'inventory')
    // The unknown price has no field at all, while in the lines below it is there as ''.
    expect(fields.flatMap(({ label }: { label: string }) => (label.endsWith('price') ? [label] : []))).toEqual([
      'Selling price',
    ])
    expect(lineItems).toMatchObject([
      { purchase_price: '', selling_price: 0 },
      { purchase_price: '', selling_price: '' },
    ])
  })

  it('every other kind', async () => {
    // With nothing but an id, each title has to come from its fallback.
    const bare = { id: '1' }
    const cases: [string, string, object, object?][] = [
      ['/purchases/1', 'purchases', { title: 'Purchase 1', doctype: 'Purchase Invoice' }],
      ['/expenses/1', 'expenses', { title: 'Expense 1', lineItems: [] }],
      ['/products/1', 'inventory', { title: 'Product 1', status: 'Inactive' }],
      ['/projects/1', 'projects', { title: 'Project 1' }],
      ['/payments/1', 'wallet', { title: 'Payment 1', doctype: 'Payment Entry' }],
      ['/customers/1', 'contacts', { title: 'customer 1', status: 'Active' }],
      ['/suppliers/1', 'contacts', { title: 'supplier 1', metadata: { archived: true } }, { contact_kind: 'supplier' }],
    ]
    // No kind but sales offers any of these actions.
    const actions = { canEdit: false, canDelete: false, canSubmit: false, canPrint: false }
    for (const [path, domain, expected, more] of cases)
      expect(await detail(path, bare, domain, more)).toMatchObject({ ...expected, domain, currency: 'EUR', actions })
  })

  // The invoice goes by the currency in its own record, the purchase and the contact by the one
  // beside the record.
  it.each([
    ['/invoices/1', 'sales', 'USD'],
    ['/purchases/1', 'purchases', 'KWD'],
    ['/customers/1', 'contacts', 'KWD'],
  ])('%s tells its amounts in the right one of two currencies', async (path, domain, currency) => {
    const answer = { record: { id: '1', currency: 'USD' }, currency: 'KWD' }
    expect(await detail(path, answer, domain)).toMatchObject({ currency })
  })
})

it('asks for the performance of exactly one record', async () => {
  // The ids are numbers here, and the result has to have them as text.
  const answer = {
    entity: { type: 'supplier', id: 4 },
    currency: { code: 'EUR', scale: 2 },
    scope: { location_ids: [2], limited_by_permissions: false },
    period: { from: '2026-01-01', to: '2026-01-31', timezone: 'UTC' },
    metrics: [],
    series: [],
    recent_documents: [],
    unavailable: [],
  }
  const { ask, sent } = scriptedPos(byPath({ '/suppliers/4/performance': answer }))
  const values = { domain: 'contacts', contact_kind: 'supplier', name: '4', warehouse: '2' }
  expect(await ask('record_performance', { ...values, from: '2026-01-01', to: '2026-01-31' })).toMatchObject({
    entity: { type: 'supplier', id: '4' },
    scope: { location_ids: ['2'] },
  })
  // The kind and the id are in the path already, so the query has only the location and the
  // period.
  expect(sent[0]?.query).toEqual({ location_id: '2', from: '2026-01-01', to: '2026-01-31' })
})
