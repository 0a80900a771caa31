/*
 * Feeds the two dashboard guards one sound value with small changes to it, and checks the verdict
 * for each row. Base objects hold figures that agree with one another, so a refused row fails
 * through what it changed and not through its surroundings. Rows spread a base into a new object,
 * which leaves the shared ones as they were for the next row.
 */
import { expect, it } from 'vitest'
import { isDashboardFilters, isDashboardSnapshot } from './dashboard.ts'

const metric = { value: 10 }
/**
 * Meets both demands of isSettled: 4 paid and 6 unpaid make the total of 10, and unpaid equals
 * outstanding. With paid 5 the sum is 11 and fails; with outstanding 5 the sum holds but the
 * second comparison fails.
 */
const settlement = { total: metric, paid: 4, unpaid: 6, overdue: 0, notYetDue: 6, outstanding: 6 }
/**
 * The period covers two days, so its pulse must be 'day'. The expenses name no source and pass
 * through "payments: null", which version 2 alone allows. The product's "colour" is no member of
 * the schema and must not matter.
 */
const snapshot = {
  schemaVersion: 2,
  generatedAt: '2026-03-31T10:00:00.123456',
  currency: '',
  filters: { preset: 'custom', from: '2026-03-01', to: '2026-03-02' },
  pulse: { granularity: 'day', from: '2026-03-01', to: '2026-03-02' },
  availability: {
    cashflow: 'measured',
    invoices: 'measured',
    expenses: 'measured',
    revenue: 'measured',
    grossProfit: 'measured',
    netProfit: 'measured',
    purchases: 'notApplicable',
  },
  cashflow: {
    currentBalance: 1,
    moneyIn: metric,
    moneyOut: metric,
    points: [{ label: '2026-03-01', moneyIn: 1, moneyOut: 0, cashBalance: 1 }],
  },
  invoices: settlement,
  expenses: { total: metric, payments: null },
  expenseDistribution: { source: 'categories', availability: 'measured', total: 0, items: [] },
  profit: { revenue: 1, cogs: 0, grossProfit: 1, netProfit: 1, points: [] },
  purchases: settlement,
  stock: { totalItems: 0, lowStock: 0, outOfStock: 0, alerts: [] },
  trendingProducts: [{ id: '', name: 'Lamp', value: 1, colour: 'red' }],
  topCustomers: [],
  topSuppliers: [],
  recentTransactions: [],
}
/**
 * Takes out four blocks that the record may lack. Without a pulse, the axes of the series are not
 * compared either.
 */
const {
  pulse: _pulse,
  availability: _availability,
  purchases: _purchases,
  expenseDistribution: _shares,
  ...bare
} = snapshot
/**
 * One point, like the cashflow series, so the lengths agree and the label alone tells the axes
 * apart.
 */
const otherAxis = { ...snapshot.profit, points: [{ label: '2026-03-02', grossProfit: 1, netProfit: 1 }] }
/**
 * The availability block may be missing as a whole, but once present it must name purchases.
 */
const { purchases: _state, ...partial } = snapshot.availability

it.each<[string, boolean, object]>([
  ['every block', true, snapshot],
  ['the needed blocks alone', true, bare],
  ['no stock', false, { ...bare, stock: undefined }],
  ['a version to come', false, { ...snapshot, schemaVersion: 3 }],
  ['a time with its zone', true, { ...snapshot, generatedAt: '2026-03-31T10:00:00+04:00' }],
  ['a time that is none', false, { ...snapshot, generatedAt: 'March' }],
  ['an amount as text', false, { ...snapshot, profit: { ...snapshot.profit, cogs: '0' } }],
  ['an endless amount', false, { ...snapshot, profit: { ...snapshot.profit, cogs: Number.POSITIVE_INFINITY } }],
  ['an availability that lacks one', false, { ...snapshot, availability: partial }],
  ['paid and unpaid beside the total', false, { ...snapshot, invoices: { ...settlement, paid: 5 } }],
  ['two open amounts', false, { ...snapshot, purchases: { ...settlement, outstanding: 5 } }],
  ['a pulse of other steps', false, { ...snapshot, pulse: { ...snapshot.pulse, granularity: 'hour' } }],
  ['a pulse of another period', false, { ...snapshot, pulse: { ...snapshot.pulse, to: '2026-03-03' } }],
  ['series on different axes', false, { ...snapshot, profit: otherAxis }],
  ['series on different axes without a pulse', true, { ...bare, profit: otherAxis }],
  [
    'payments beside their total',
    false,
    { ...snapshot, expenses: { total: metric, payments: { total: 10, paid: 4, unpaid: 5 }, source: 'expenseClaims' } },
  ],
  ['unexplained expenses', false, { ...snapshot, expenses: { total: metric } }],
  ['expenses of unknown payment in version 1', false, { ...snapshot, schemaVersion: 1 }],
  [
    'expenses with their source',
    true,
    { ...snapshot, schemaVersion: 1, expenses: { total: metric, source: 'expenseClaims' } },
  ],
  [
    'expenses with their payments',
    true,
    { ...snapshot, schemaVersion: 1, expenses: { total: metric, paid: 4, unpaid: 6 } },
  ],
  [
    'shares that miss their total',
    false,
    { ...snapshot, expenseDistribution: { ...snapshot.expenseDistribution, total: 1 } },
  ],
  ['1,001 products', false, { ...snapshot, trendingProducts: Array(1_001).fill(snapshot.trendingProducts[0]) }],
])('a dashboard with %s is sound: %s', (_name, sound, value) => {
  expect(isDashboardSnapshot(value)).toBe(sound)
})

// Changes are laid over the custom period of the snapshot. An undefined customer counts as absent,
// and 241 characters are one more than a company may have.
it.each<[object, boolean]>([
  [{ company: '', shift: 3 }, true],
  [{ preset: 'this_year', customer: undefined }, true],
  [{ preset: 'next_year' }, false],
  [{ from: '2026-3-1' }, false],
  [{ shift: 0 }, false],
  [{ shift: '3' }, false],
  [{ company: 'x'.repeat(241) }, false],
])('filters with %j are sound: %s', (change, sound) => {
  expect(isDashboardFilters({ ...snapshot.filters, ...change })).toBe(sound)
})
