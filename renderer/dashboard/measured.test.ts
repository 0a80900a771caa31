/*
 * Pins down which parts of a snapshot count as known, and which series may be drawn as history.
 * Each table row changes a few fields of the snapshot from snapshotOf and names the outcome. The
 * first two tables go through measuredAreas, for its statuses and for the split of paid expenses,
 * and the last through pulseHistory.
 */
import { expect, it } from 'vitest'
import type { DashboardSnapshot } from '../../shared/dashboard.ts'
import { measuredAreas } from './measured-areas.ts'
import { pulseHistory } from './pulse-history.ts'
import { snapshotOf } from './snapshot.fixture.ts'

const { invoices, purchases, expenses, availability, cashflow, profit } = snapshotOf()
/**
 * The fixture fills both of these optional blocks; the casts only tell the type checker so.
 */
const states = availability as NonNullable<DashboardSnapshot['availability']>
const bought = purchases as NonNullable<DashboardSnapshot['purchases']>

// The two purchase rows with paid at 1 belong together. Amounts that miss their total normally
// make the area unavailable, but a stated notApplicable outranks that check.
it.each<[string, Partial<DashboardSnapshot>, Partial<ReturnType<typeof measuredAreas>>]>([
  ['nothing said', { availability: undefined }, { cashflow: 'measured', stock: 'measured', purchases: 'measured' }],
  ['invoices that miss their total', { invoices: { ...invoices, paid: 299 } }, { invoices: 'unavailable' }],
  ['two open amounts', { invoices: { ...invoices, outstanding: 99 } }, { invoices: 'unavailable' }],
  ['purchases that miss their total', { purchases: { ...bought, paid: 1 } }, { purchases: 'unavailable' }],
  [
    'purchases that do not apply',
    { purchases: { ...bought, paid: 1 }, availability: { ...states, purchases: 'notApplicable' } },
    { purchases: 'notApplicable' },
  ],
  ['no purchases', { purchases: undefined }, { purchases: 'measured' }],
  ['a claims split', {}, { claims: true, expensePayments: { total: 30, paid: 10, unpaid: 20 } }],
  ['no claims split', { expenses: { ...expenses, expenseClaims: undefined } }, { claims: true, expensePayments: null }],
])('judges %s', (_name, changes, expected) => {
  // Compares just the areas that a row names, so the others may change without failing it.
  expect(measuredAreas(snapshotOf(changes), 'erpnext')).toMatchObject(expected)
})

// The amounts inside the block count only when payments and source are both undefined. A null in
// payments is already an answer, namely that the split isn't known, so paid: 5 beside it is
// ignored.
it.each([
  [
    'a split',
    { source: 'vynTransactions', payments: { total: 5, paid: 5, unpaid: 0 } },
    { total: 5, paid: 5, unpaid: 0 },
  ],
  ['null', { source: 'vynTransactions', payments: null, paid: 5, unpaid: 0 }, null],
  ['a source alone', { source: 'vynTransactions', paid: 5, unpaid: 0 }, null],
  ['the first version', { paid: 5, unpaid: 0 }, { total: 5, paid: 5, unpaid: 0 }],
  ['null without a source', { payments: null, paid: 5, unpaid: 0 }, null],
] as const)('reads the paid expenses of Vyn POS from %s', (_name, block, expected) => {
  const areas = measuredAreas(snapshotOf({ expenses: { total: { value: 5 }, ...block } }), 'vyn')
  expect(areas).toMatchObject({ claims: false, expensePayments: expected })
})

/**
 * Zero totals make missing points believable: this passes as sound history, whereas the fixture's
 * cashflow with its points removed does not.
 */
const nothing = { ...cashflow, moneyIn: { value: 0 }, moneyOut: { value: 0 }, points: [] }
const noProfit = { revenue: 0, cogs: 0, grossProfit: 0, netProfit: 0, points: [] }
const all = { cashflow: true, profit: true, revenue: true, purchases: true }
const none = { cashflow: false, profit: false, revenue: false, purchases: false }

// A single series with a foreign axis costs all four their history, while missing revenue in the
// points costs only revenue.
it.each<[string, Partial<DashboardSnapshot>, Partial<ReturnType<typeof pulseHistory>>]>([
  ['sound series', {}, all],
  ['series of another window', { pulse: { granularity: 'day', from: '2025-03-10', to: '2025-03-12' } }, none],
  ['one series with another axis', { purchases: { ...bought, points: [{ label: 'x', value: 80 }] } }, none],
  ['totals without points', { cashflow: { ...cashflow, points: [] } }, { ...all, cashflow: false }],
  ['an empty business', { cashflow: nothing, profit: noProfit, purchases: undefined }, all],
  [
    'an empty business of an unknown window',
    { pulse: undefined, cashflow: nothing, profit: noProfit },
    { ...none, purchases: true },
  ],
  [
    'points without revenue',
    { profit: { ...profit, points: profit.points?.map(({ revenue: _, ...point }) => point) } },
    { ...all, revenue: false },
  ],
])('shows the history of %s', (_name, changes, expected) => {
  // The window asked for is 11 to 12 March, so the row whose pulse starts on the 10th must fail.
  // Unlike the first table, this compares the whole result.
  expect(pulseHistory(snapshotOf(changes), { from: '2025-03-11', to: '2025-03-12' })).toEqual(expected)
})
