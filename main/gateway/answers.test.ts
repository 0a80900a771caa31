import { expect, it, vi } from 'vitest'
import { isDashboardSnapshot } from '../../shared/dashboard.ts'
import { desktopApiPath, type GetEndpoint } from '../../shared/endpoint-policy.ts'
import { readAnswer } from './answers.ts'

const customer = { id: 'C-1', kind: 'customer', name: 'Ada', balance: 7.5, currency: 'EUR', disabled: false }
const page = (...records: unknown[]) => ({ records, total: 1, page: 1, pageSize: 20 })
const line = { key: 'a', itemCode: 'LAMP', uom: 'Nos', quantity: 1, rate: 5, discountPercentage: 0, units: [] }
const draft = (...items: unknown[]) => ({ name: 'S-1', customer: { name: 'C-1' }, items })
/** All that a site needs to say of a day without business. */
const dashboard = {
  schemaVersion: 2,
  generatedAt: '2026-03-31T10:00:00',
  filters: { preset: 'custom', from: '2026-03-31', to: '2026-03-31' },
  cashflow: {},
  invoices: {},
  expenses: { payments: null },
  profit: {},
  stock: {},
}
const sentence = 'Orvanta could not load this data'

it.each<[string, GetEndpoint, unknown, unknown]>([
  ['as described', 'contact_list', page(customer), page(customer)],
  [
    'in other words',
    'contact_list',
    page(
      { ...customer, id: 7, balance: '7.50', disabled: 0, email: null, kind: undefined },
      { ...customer, kind: 'Customer', disabled: '0' },
      { ...customer, kind: '' },
    ),
    page({ ...customer, id: '7' }, customer, customer),
  ],
  ['with more than is known', 'contact_list', page({ ...customer, age: [7] }), page({ ...customer, age: [7] })],
  [
    'with rows that are none',
    'contact_list',
    page(null, { ...customer, name: ['private'] }, customer, { ...customer, balance: 'private' }, { name: 'private' }),
    page(customer),
  ],
  ['with nothing that can be read', 'contact_list', page(null, { private: 1 }), sentence],
  ['whose rows are no list', 'contact_list', { ...page(), records: { private: 1 } }, sentence],
  ['that is a page of the site', 'contact_list', '<html>private</html>', sentence],
  ['that counts nothing', 'list_records', { records: [{ id: 1 }], total: null }, { records: [{ id: '1', title: '' }] }],
  ['that counts in words', 'list_records', { records: [{ id: 1 }], total: 'private' }, { records: [{ id: '1' }] }],
  ['with a full page', 'list_records', { records: [{ id: 1 }, null] }, { records: [{ id: '1' }], full: true }],
  ['of a new type', 'dashboard_activity', page({ id: 1, type: 'journal' }, { id: 2, type: 'journal' }), page()],
  [
    'of a dashboard that compares with nothing',
    'dashboard',
    { ...dashboard, profit: { revenue: '7', revenueChangePercent: 'private' }, availability: { stock: 'private' } },
    { profit: { revenue: 7 }, availability: { stock: 'unavailable' } },
  ],
  [
    'of a unit without a price',
    'sales_invoice_options',
    {
      items: [
        {
          itemCode: 'LAMP',
          units: [
            { uom: 'Nos', rate: '' },
            { uom: 'Box', rate: 0 },
          ],
        },
      ],
      taxTemplates: null,
    },
    {
      items: [
        {
          units: [
            { uom: 'Nos', conversionFactor: 1 },
            { uom: 'Box', rate: 0 },
          ],
        },
      ],
      taxTemplates: [],
    },
  ],
  [
    'of a record that says little of itself',
    'record_detail',
    { id: 'S-1', lineItems: [{ free: true, gift: false, count: 1, more: [7] }] },
    {
      domain: 'sales',
      fields: [],
      actions: { canEdit: false, canPrint: false },
      lineItems: [{ free: true, gift: false, count: 1 }],
    },
  ],
  [
    'of a report without totals',
    'products_sold',
    { rows: [{ itemName: 'Transport' }], window: { mode: 'month', from: '2026-03-01', to: '2026-03-31' } },
    {
      rows: [{ itemCode: '', qtySold: 0, revenue: 0 }],
      totals: { distinctItems: 0, qtySold: 0, revenue: 0 },
      window: { mode: 'range' },
      untimedInvoices: 0,
    },
  ],
  // The next save would delete or change what was left out here.
  ['of a draft', 'sales_invoice_draft', draft(line), draft(line)],
  ['of a draft with a line that is none', 'sales_invoice_draft', draft(line, null), sentence],
  ['of a draft without a price', 'sales_invoice_draft', draft({ ...line, rate: null }), sentence],
  ['of a claim without an amount', 'expense_claim_form', { expenses: [{ expenseType: 'Travel' }] }, sentence],
  [
    'of a variant that has no list of values',
    'product_form',
    { itemCode: 'LAMP', variantAttributes: [{ attribute: 'Colour' }] },
    { variantAttributes: [{ attribute: 'Colour', values: [] }] },
  ],
  ['of a product with a unit that is none', 'product_form', { itemCode: 'LAMP', units: [null] }, sentence],
])('reads an answer %s', (_, endpoint, answer, read) => {
  const log = vi.fn()
  const params = { domain: 'sales', kind: 'customer', page_size: 2 }
  const ask = () => readAnswer({ method: 'GET', path: desktopApiPath(endpoint), params }, answer, log)
  if (read === sentence) expect(ask).toThrow(sentence)
  else expect(ask()).toMatchObject(read as object)
  const logged = JSON.stringify(log.mock.calls)
  expect(logged).not.toContain('private')
  if (read === sentence || JSON.stringify(answer).includes('private')) expect(logged).toContain('rule')
  // Every workspace has entries that only it shows.
  if (JSON.stringify(answer).includes('journal')) expect(log).not.toHaveBeenCalled()
})

it.each([
  ['a last page', 2, 'an empty one'],
  ['a list', 1, sentence],
])('reads %s whose only row is spoiled (page %i): %s', (_, number, read) => {
  const request = { method: 'GET', path: desktopApiPath('contact_list'), params: { page: number } } as const
  const ask = () => readAnswer(request, page(null), () => {})
  if (read === sentence) expect(ask).toThrow(sentence)
  else expect(ask()).toEqual({ ...page(), currency: '' })
})

it('reads a dashboard that can be stored, whatever has no value in it', () => {
  const { expenses } = dashboard
  const answer = {
    ...dashboard,
    pulse: null,
    availability: null,
    cashflow: { balanceKind: null, bankBalance: null },
    expenses: { ...expenses, source: null, expenseClaims: null },
    expenseDistribution: null,
    profit: { revenuePrevious: null, netProfitChangePercent: null, points: null },
    purchases: null,
  }
  const log = vi.fn()
  const read = readAnswer({ method: 'GET', path: desktopApiPath('dashboard') }, answer, log)
  expect(read).toSatisfy(isDashboardSnapshot)
  expect(log).not.toHaveBeenCalled()
})

it('leaves the answers of other methods to those who ask them', () => {
  const path = '/api/method/orvanta.desktop_api.approval_inbox'
  expect(readAnswer({ method: 'GET', path }, 7, () => {})).toBe(7)
})
