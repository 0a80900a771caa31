/*
 * Pins down which requests of the renderer are let through, by handing whole requests to
 * assertRendererApiRequest and noting yes or no. The endpoint tables go through check, which takes
 * one set of values that passes and lays small changes over it; a refused row says something
 * because its base passes. The public message is the same for the refusals, so the first table
 * looks at the error's cause to see which rule was broken.
 */
import { describe, expect, it } from 'vitest'
import type { Fields } from '../../../shared/checks.ts'
import { policyByPath, rendererApiRequestPolicy } from '../../../shared/endpoint-policy.ts'
import { Misfit } from '../../../shared/requests/shapes.ts'
import { assertRendererApiRequest } from './request.ts'

const passes = (request: unknown): boolean => {
  try {
    assertRendererApiRequest(request)
    return true
  } catch (failure) {
    // An error of another kind, say a TypeError inside a rule, fails the test here instead of
    // passing for a refusal.
    expect(failure).toHaveProperty('message', 'This API request is not supported')
    return false
  }
}

const api = (endpoint: string) => `/api/method/orvanta.desktop_api.${endpoint}`
const formKey = '3f1c9a52-7d0e-4b68-9a1f-5c2e8d7b6a40'
const dates = { preset: 'custom', from: '2025-01-15', to: '2025-02-14' }
const paging = { page: 1, page_size: 100 }

it.each<[string, unknown, string]>([
  ['list_records', { search: 'private\t', domain: 'sales', ...dates, ...paging }, 'search: one line of at most 140'],
  ['dashboard', { ...dates, private: 1 }, 'no other members'],
  ['dashboard', { ...dates, to: '2029-01-01' }, 'at most two years from start to end'],
])('a refused request names the broken rule and no value: %s', (endpoint, params, rule) => {
  const ask = () => assertRendererApiRequest({ method: 'GET', path: api(endpoint), params })
  // The cause has to be the endpoint and the rule, word for word. The search text and the name of
  // the unknown key must stay out of it.
  expect(ask).toThrow(expect.objectContaining({ cause: new Misfit(`${endpoint}: ${rule}`) }))
})

describe('the form of a request', () => {
  const path = api('dashboard')
  // A GET knows the key params, so it may be there as undefined. It doesn't know body, and the
  // strict shape counts the mere presence of a foreign key, so body: undefined is refused. Paths
  // are looked up as whole strings, which makes one with a query or a trailing slash unknown.
  it.each<[boolean, unknown]>([
    [true, { method: 'GET', path, params: dates }],
    [true, { method: 'GET', path: api('product_options') }],
    [true, { method: 'GET', path: api('product_options'), params: undefined }],
    [true, { method: 'GET', path: '/api/method/orvanta.desktop_mobile.capabilities' }],
    [false, { method: 'GET', path: api('product_options'), params: null }],
    [false, { method: 'GET', path: api('product_options'), params: [] }],
    [false, { method: 'GET', path: api('product_options'), body: undefined }],
    [false, { method: 'GET', path }],
    [false, { method: 'POST', path, body: dates }],
    [false, { method: 'get', path, params: dates }],
    [false, { method: 'GET', path: `${path}?a=b`, params: dates }],
    [false, { method: 'GET', path: `${path}/`, params: dates }],
    [false, { method: 'GET', path: api('capabilities') }],
    [false, { method: 'POST', path: api('delete_product') }],
    [false, { method: 'POST', path: api('delete_product'), body: { name: 'a' }, params: undefined }],
    [true, { method: 'POST', path: api('delete_product'), body: { name: 'a' } }],
    [true, { method: 'POST', path: api('delete_product'), body: { name: 'a' }, formKey }],
    [false, { method: 'POST', path: api('delete_product'), body: { name: 'a' }, formKey: 'the same' }],
    [false, { method: 'GET', path, params: dates, formKey }],
    [false, [{ method: 'GET', path, params: dates }]],
    [false, null],
  ])('%s: %j', (accepted, request) => expect(passes(request)).toBe(accepted))

  it('needs its parameters, but for three endpoints', () => {
    // A GET without params is read as one with an empty object, so what passes here requires
    // nothing. The expected list follows the order of the policy, and an endpoint added with
    // nothing but optional parameters belongs in it.
    const free = rendererApiRequestPolicy.filter(({ method, path }) => method === 'GET' && passes({ method, path }))
    expect(free.map(({ endpoint }) => endpoint)).toEqual([
      'business_contact_options',
      'product_options',
      'capabilities',
    ])
  })
})

type Case = [accepted: boolean, changes: Fields]

/** The cases of one endpoint, each of them a change to parameters or a body that passes. */
const check = (endpoint: string, valid: Fields, cases: Case[]) =>
  describe(endpoint, () => {
    const path = api(endpoint)
    // The method comes from the policy, so the tables needn't state it. A misspelt endpoint is
    // taken for a POST, finds no entry and fails the first test below.
    const isRead = policyByPath.get(path)?.method === 'GET'
    const request = (values: Fields) =>
      isRead ? { method: 'GET', path, params: values } : { method: 'POST', path, body: values }
    it('takes what it needs and no unknown key', () => {
      expect(passes(request(valid))).toBe(true)
      expect(passes(request({ ...valid, unknown: undefined }))).toBe(false)
    })
    // The changes go one level deep: a row with a payload replaces the whole payload, and a key
    // set to undefined stays present without a value.
    it.each(cases)('%s: %j', (accepted, changes) => expect(passes(request({ ...valid, ...changes }))).toBe(accepted))
  })

/**
 * Shared by endpoints that take the name of a record. Length is counted in UTF-16 units, of which
 * this emoji takes two: 70 of them make 140 and pass, and one more letter makes 141. A no-break
 * space alone is as good as blank.
 */
const names: Case[] = [
  [true, { name: 'a'.repeat(140) }],
  [true, { name: '😀'.repeat(70) }],
  [false, { name: `${'😀'.repeat(70)}a` }],
  [false, { name: 'a'.repeat(141) }],
  [false, { name: '\u00a0' }],
  [false, { name: 'a\u007f' }],
  [false, { name: 7 }],
  [false, { name: undefined }],
]

describe('parameters', () => {
  // A period may last two calendar years, up to the same date: 2025-01-15 to 2027-01-15 passes,
  // one day more doesn't. The leap day has no counterpart in 2026, so from 2024-02-29 the last day
  // is 2026-02-28. Shift numbers are whole, above 0 and at most the largest unsigned 32-bit value.
  check('dashboard', dates, [
    [true, { company: 'Acme', customer: undefined, shift_id: 4_294_967_295 }],
    [false, { company: ' ' }],
    [false, { company: '' }],
    [false, { company: null }],
    [false, { preset: 'someday' }],
    [false, { from: '2025-02-15' }],
    [true, { to: '2027-01-15' }],
    [false, { to: '2027-01-16' }],
    [true, { from: '2024-02-29', to: '2026-02-28' }],
    [false, { from: '2024-02-29', to: '2026-03-01' }],
    [true, { from: '0001-01-01', to: '0001-01-02' }],
    [false, { from: '0000-01-01', to: '0000-01-02' }],
    [true, { from: '9999-01-01', to: '9999-12-31' }],
    [false, { from: '2025-1-05' }],
    [false, { to: '2025-02-30' }],
    [false, { shift_id: 0 }],
    [false, { shift_id: 1.5 }],
    [false, { shift_id: '7' }],
    [false, { shift_id: 4_294_967_296 }],
  ])
  check('dashboard_activity', { ...dates, ...paging }, [
    [true, { page: 10_000 }],
    [false, { page: 10_001 }],
    [false, { page_size: 101 }],
  ])
  // Which filters may come along depends on the domain: sales take warehouse, customer and
  // invoice_view, expenses refuse all three. Pages go up to 100,000 here, against 10,000 for
  // dashboard_activity.
  check('list_records', { domain: 'sales', ...dates, ...paging }, [
    [true, { search: '', invoice_view: 'due', warehouse: 'Main', customer: 'Ada', page: 100_000 }],
    [false, { page: 100_001 }],
    [false, { invoice_view: 'late' }],
    [false, { archived: true }],
    [false, { preset: undefined }],
    [false, { to: '2025-01-14' }],
    [false, { domain: 'contacts' }],
    [true, { domain: 'wallet', company: 'Acme', shift_id: 7 }],
    [true, { domain: 'expenses' }],
    [false, { domain: 'expenses', to: '2025-01-14' }],
    [false, { domain: 'expenses', warehouse: 'Main' }],
    [false, { domain: 'expenses', customer: 'Ada' }],
    [false, { domain: 'expenses', invoice_view: 'due' }],
  ])
  // The base has no dates, because inventory refuses even a preset. Projects may add a company but
  // no warehouse, settings an invoice_view but no company.
  check('list_records', { domain: 'inventory', ...paging }, [
    [true, { archived: false, warehouse: 'Main', company: 'Acme' }],
    // Keys that came without a value say nothing.
    [true, { preset: undefined, from: undefined, to: undefined, customer: undefined }],
    [false, { preset: 'today' }],
    [false, { archived: 1 }],
    [false, { shift_id: 7 }],
    [true, { domain: 'projects', company: 'Acme' }],
    [true, { domain: 'projects' }],
    [false, { domain: 'projects', warehouse: 'Main' }],
    [true, { domain: 'settings', invoice_view: 'all' }],
    [false, { domain: 'settings', company: 'Acme' }],
  ])
  check('contact_list', { kind: 'supplier', ...paging }, [
    [true, { archived: true }],
    [false, { archived: 'true' }],
    [true, { kind: 'customer', archived: undefined }],
    [false, { kind: 'customer', archived: false }],
    [false, { kind: 'employee' }],
  ])
  // The third row carries two ways to name a period, the dates of the base and a shift with its
  // day and company, and they don't go together. The next table starts from the second way.
  check('products_sold', { ...dates, ...paging }, [
    [false, { business_date: '2025-01-15' }],
    [false, { warehouse: 'Main' }],
    [false, { shift: 'Early', business_date: '2025-01-15', company: 'Acme' }],
    [false, { page: 10_001 }],
  ])
  check('sales_person_performance', { shift: 'Early', business_date: '2025-01-15', company: 'Acme' }, [
    [true, { from: undefined }],
    [false, { from: '2025-01-15' }],
    [false, { company: undefined }],
    [false, { business_date: undefined }],
  ])
  // Both ends count: 2024 is a leap year, so January 1 to December 31 makes 366 days and passes,
  // and one day more is refused. A start without an end is refused, while leaving out both is
  // fine, as the base shows.
  check('record_performance', { domain: 'contacts', contact_kind: 'customer', name: 'Ada' }, [
    [true, { from: '2024-01-01', to: '2024-12-31' }],
    [true, { from: '2024-01-01', to: '2024-01-01' }],
    [false, { from: '2024-01-02', to: '2024-01-01' }],
    [false, { from: '2024-01-01', to: '2025-01-01' }],
    [false, { from: '2024-01-01' }],
    [false, { contact_kind: undefined }],
    [true, { domain: 'inventory', contact_kind: undefined }],
    [false, { domain: 'inventory' }],
    [false, { domain: 'sales', contact_kind: undefined }],
  ])
  // Plain objects inherit a member called toString, so this row could slip through if the domain
  // were looked up without regard to that.
  check('record_detail', { domain: 'contacts', name: 'Ada' }, [
    ...names,
    [true, { contact_kind: 'supplier' }],
    [false, { domain: 'sales', contact_kind: 'supplier' }],
    [false, { domain: 'toString' }],
  ])
  // The length is taken without outer spaces: ' a ' has three characters, but one that counts. The
  // invoice name in the next table may not have outer spaces at all.
  check('global_search', { query: 'ab' }, [
    [false, { query: ' a ' }],
    [true, { query: ' ab ' }],
  ])
  check('sales_invoice_draft', { name: 'INV-1' }, [
    [false, { name: 'INV-1 ' }],
    [false, { name: ' INV-1' }],
  ])
  check('sales_invoice_options', { company: 'Acme' }, [
    [true, { customer_query: 'a'.repeat(100) }],
    [false, { item_query: 'a'.repeat(101) }],
    [false, { customer_query: '' }],
  ])
  check('project_workspace', { project: 'P', page: 1, page_size: 50 }, [[false, { page_size: 51 }]])
  check('product_stock_history', { name: 'Lamp', ...paging }, [
    [true, { company: 'Acme', warehouse: 'Main' }],
    [false, { page: 0 }],
  ])
})

describe('contacts', () => {
  const payload = { kind: 'customer', displayName: 'Ada' }
  // The name may stand beside the payload or in both places, but then the two have to agree, or it
  // would be unclear which contact is meant.
  check('save_business_contact', { payload }, [
    [true, { payload: { ...payload, taxId: '', addressLine1: 'a'.repeat(500) } }],
    [false, { payload: { ...payload, email: 'a'.repeat(321) } }],
    [false, { payload: { ...payload, mobile: 7 } }],
    [false, { payload: { ...payload, balance: '7' } }],
    [false, { payload: { displayName: 'Ada' } }],
    [false, { payload: [] }],
    [true, { name: 'Ada', payload: { ...payload, name: 'Ada' } }],
    [true, { name: 'Ada' }],
    [false, { name: 'Bob', payload: { ...payload, name: 'Ada' } }],
  ])
  check('delete_business_contact', { kind: 'supplier', name: 'Bob' }, names)
  check('set_contact_archived', { kind: 'supplier', name: 'Bob', archived: true }, [
    [false, { kind: 'customer' }],
    [false, { archived: 1 }],
  ])
  check('set_product_archived', { name: 'Lamp', archived: false }, [[false, { kind: 'supplier' }]])
})

describe('expense claims', () => {
  const expense = { expenseDate: '2025-01-15', expenseType: 'Travel', amount: 7.5 }
  const payload = { company: 'Acme', employee: 'Ada', postingDate: '2025-01-15', expenses: [expense] }
  const withExpenses = (...expenses: unknown[]) => ({ payload: { ...payload, expenses } })
  // Amounts are limited as a sum too: 999,999,999,999,999 passes alone, and a second expense of 1
  // tips it over. submit has to be the number 0, so false won't do. JSON writes a line feed as two
  // characters, so the descriptions of the last row alone take 200,000 bytes.
  check('create_expense_claim', { payload, submit: 0 }, [
    [false, { submit: 1 }],
    [false, { submit: false }],
    [true, { payload: { ...payload, remark: 'a\n\tb' } }],
    [false, { payload: { ...payload, remark: 'a\fb' } }],
    [false, { payload: { ...payload, project: '' } }],
    [false, withExpenses()],
    [false, withExpenses(...Array(101).fill(expense))],
    [false, withExpenses({ ...expense, amount: 0 })],
    [false, withExpenses({ ...expense, amount: '7' })],
    [true, withExpenses({ ...expense, amount: 999_999_999_999_999 })],
    [false, withExpenses({ ...expense, amount: 999_999_999_999_999 }, { ...expense, amount: 1 })],
    // Each description is short enough, all of them together are not.
    [false, withExpenses(...Array(100).fill({ ...expense, description: '\n'.repeat(1000) }))],
  ])
  check('update_expense_claim', { name: 'EXP-1', payload, submit: 0 }, names)
})

describe('sales invoices', () => {
  const item = { itemCode: 'Lamp', quantity: 2, uom: 'Piece', rate: 10, discountPercentage: 0 }
  const payload = {
    company: 'Acme',
    customer: 'Ada',
    postingDate: '2024-02-29',
    dueDate: '2024-02-29',
    discountPercentage: 0,
    updateStock: 0,
    items: [item],
  }
  const changed = (changes: Fields) => ({ payload: { ...payload, ...changes } })
  // The plain item stays in front, so the total starts at 2 × 10 = 20. With a rate of
  // 999,999,999,999,999 in the second item it comes to 1,000,000,000,000,019.
  const withItem = (changes: Fields, invoice: Fields = {}) =>
    changed({ ...invoice, items: [item, { ...item, ...changes }] })

  // An item's warehouse may stand alone or repeat that of the invoice, but not differ from it, and
  // updating stock without any warehouse is refused. The due date may equal the posting date, not
  // precede it, and lies at most two years later. An item's key is refused here but accepted by
  // the update below.
  check('create_sales_invoice', { payload, submit: 0 }, [
    [false, { submit: 1 }],
    [true, changed({ dueDate: '2026-02-28', updateStock: false, warehouse: undefined, reference: '' })],
    [false, changed({ dueDate: '2026-03-01' })],
    [false, changed({ dueDate: '2024-02-28' })],
    [false, changed({ updateStock: true })],
    [false, changed({ items: [] })],
    [false, changed({ discountPercentage: 100.5 })],
    [true, withItem({ quantity: 0.000001, rate: 0 })],
    [false, withItem({ quantity: 0.0000009 })],
    [false, withItem({ quantity: Number.NaN })],
    [false, withItem({ quantity: 1_000_000, rate: 1_000_000_000 })],
    [false, withItem({ quantity: 1, rate: 999_999_999_999_999 })],
    [true, withItem({ warehouse: 'Main' })],
    [true, withItem({ warehouse: 'Main' }, { warehouse: 'Main' })],
    [false, withItem({ warehouse: 'Other' }, { warehouse: 'Main' })],
    [false, withItem({ key: 'row-1' })],
  ])
  check('update_sales_invoice', { name: 'INV-1', modified: '2025-01-15 10:00', payload, submit: 0 }, [
    [true, withItem({ key: 'row-1' })],
    [false, withItem({ key: 'row-1 ' })],
    [false, { modified: ' 2025-01-15' }],
  ])
  check('delete_sales_invoice', { name: 'INV-1', modified: '2025-01-15 10:00' }, [[false, { modified: undefined }]])

  it('travel in at most 256 KiB', () => {
    // Builds a body of exactly this many bytes. An é takes two bytes in UTF-8, so the 100
    // descriptions bring 240,000 before anything else is counted.
    const sized = (bytes: number) => {
      const items = Array.from({ length: 100 }, () => ({ ...item, description: 'é'.repeat(1200) }))
      const body = { submit: 0, payload: { ...payload, items, remarks: '' } }
      let missing = bytes - Buffer.byteLength(JSON.stringify(body))
      // Closes the gap with one-byte letters, at most 800 for an item, so that no description
      // grows beyond 2000 characters. The body holds these same objects, so it grows with them.
      for (const line of items) {
        const more = Math.min(missing, 800)
        line.description += 'a'.repeat(more)
        missing -= more
      }
      expect(Buffer.byteLength(JSON.stringify(body))).toBe(bytes)
      return passes({ method: 'POST', path: api('create_sales_invoice'), body })
    }
    // 262,144 is 256 × 1024. In characters both bodies come to about 142,000, so the second is
    // refused because bytes are counted.
    expect([sized(262_144), sized(262_145)]).toEqual([true, false])
  })
})

check('set_project_task_status', { project: 'P', name: 'T', status: 'Pending Review', modified: '2025-01-15' }, [
  [false, { status: 'open' }],
  [false, { status: 'Cancelled' }],
  [false, { modified: '2025-01-15 ' }],
])

describe('products', () => {
  const created = { itemCode: 'LAMP', itemName: 'Lamp', itemGroup: 'Light', stockUom: 'Piece' }
  const withPayload = (payload: Fields) => ({ payload: { ...created, ...payload } })
  const values = (count: number) => Array.from({ length: count }, (_, index) => `v${index}`)
  const variable = (...counts: number[]) => ({
    productType: 'variable',
    variantAttributes: counts.map((count, index) => ({ attribute: `a${index}`, values: values(count) })),
  })
  const opening = { warehouse: 'Main', quantity: 1, valuationRate: 1 }
  const image = { name: 'lamp.png', mimeType: 'image/png', dataBase64: 'AAAA' }
  const withImage = (changes: Fields) => withPayload({ imageUpload: { ...image, ...changes } })

  // A variable product needs attributes and may not carry a selling price, not even an empty one.
  // Attributes of 10 and 10 values make 100 combinations and pass, 10 and 11 make 110 and don't.
  // Further units may repeat neither the stock unit nor one another. Opening stock needs a
  // company, unless the list is empty.
  check('save_product', { payload: created }, [
    [false, { payload: {} }],
    [false, withPayload({ stockUom: undefined })],
    [false, withPayload({ removeImage: true })],
    [true, withPayload({ sellingPrice: '', buyingPrice: 3, weightPerUnit: '', brand: '' })],
    [false, withPayload({ sellingPrice: '3' })],

    [true, withPayload(variable(10, 10))],
    [false, withPayload(variable(10, 11))],
    [false, withPayload({ productType: 'variable' })],
    [false, withPayload({ ...variable(2), productType: 'single' })],
    [false, withPayload({ ...variable(2), productType: undefined })],
    [false, withPayload({ ...variable(2), sellingPrice: '' })],
    [true, withPayload({ ...variable(2), sellingPrice: undefined })],
    [false, withPayload({ productType: 'variable', variantAttributes: [{ attribute: 'a', values: ['b', 'b'] }] })],

    [true, withPayload({ units: [{ uom: 'Box', conversionFactor: 12 }] })],
    [false, withPayload({ units: [{ uom: 'Piece', conversionFactor: 12 }] })],
    [false, withPayload({ units: [{ uom: 'Box', conversionFactor: 0 }] })],
    [false, withPayload({ units: Array(2).fill({ uom: 'Box', conversionFactor: 12 }) })],

    [true, withPayload({ openingStock: [] })],
    [true, withPayload({ openingStock: [opening], company: 'Acme' })],
    [false, withPayload({ openingStock: [opening], company: '' })],
    [false, withPayload({ openingStock: [opening], company: 'Acme', maintainStock: false })],
    [false, withPayload({ openingStock: [opening, opening], company: 'Acme' })],
    [false, withPayload({ openingStock: [{ ...opening, quantity: 0 }], company: 'Acme' })],

    [true, withImage({})],
    [true, withImage({ name: 'LAMP.JPG', mimeType: 'image/jpeg' })],
    [false, withImage({ mimeType: 'image/jpeg' })],
    [false, withImage({ name: 'lamp' })],
    [false, withImage({ name: 'a/lamp.png' })],
    [false, withImage({ name: 'a\\lamp.png' })],
    [false, withImage({ name: 'lamp.svg', mimeType: 'image/svg+xml' })],
    [true, withImage({ dataBase64: 'AA' })],
    [true, withImage({ dataBase64: 'AA==' })],
    [false, withImage({ dataBase64: 'AA=' })],
    [false, withImage({ dataBase64: 'AAAA=' })],
    [false, withImage({ dataBase64: 'AAAAA' })],
    [false, withImage({ dataBase64: '==' })],
    [false, withImage({ dataBase64: 'AA-_' })],
  ])
  // With a name beside the payload it is a change of a product that exists. One field is then
  // enough, but none is refused, and so are itemCode, productType and company, which a creation
  // takes. removeImage is either true or absent, and it can't come together with a new image.
  check('save_product', { name: 'LAMP', payload: { itemName: 'Lamp' } }, [
    [false, { name: '' }],
    [false, { payload: {} }],
    [false, { payload: { itemCode: 'LAMP' } }],
    [false, { payload: { productType: 'single' } }],
    [false, { payload: { company: 'Acme' } }],
    [false, { payload: { stockUom: 'Box', units: [{ uom: 'Box', conversionFactor: 12 }] } }],
    [true, { payload: { removeImage: true } }],
    [false, { payload: { removeImage: false } }],
    [false, { payload: { removeImage: true, imageUpload: image } }],
    [true, { payload: { variantAttributes: variable(2).variantAttributes } }],
  ])
  check('create_product_brand', { name: 'Lumen' }, names)

  it('carry an image of at most 5 MiB', () => {
    const save = (dataBase64: string) =>
      passes({ method: 'POST', path: api('save_product'), body: withImage({ dataBase64 }) })
    // These characters carry 41,943,042 bits, which is 5,242,880 whole bytes, exactly 5 MiB. A
    // letter in place of the padding adds one byte too many, and a letter in front makes the text
    // longer than the longest allowed.
    const largest = `${'A'.repeat(6_990_507)}=`
    expect([save(largest), save(largest.replace('=', 'A')), save(`A${largest}`)]).toEqual([true, false, false])
  })
})
