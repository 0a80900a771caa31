/*
 * Checks how a report of the service becomes the desktop's dashboard. One consistent answer serves
 * as the model: a test projects it as it is, or changes a copy in one place and looks at which
 * figures survive. The rule throughout is that figures which contradict each other are withheld,
 * while those that don't depend on them stay. The rounding rule is then tested by itself, and the
 * last group goes through the adapter to see which query is sent and which filters come back.
 */
import { describe, expect, it } from 'vitest'
import { type DashboardFilters, type DashboardSnapshot, isDashboardSnapshot } from '../../../../shared/dashboard.ts'
import { scriptedPos } from '../scripted-pos.ts'
import { matchesRoundedTotal } from './decimals.ts'
import { vynDashboardSnapshot } from './snapshot.ts'

/**
 * Eight weeks that touch three months, which gives points by month. February has 29 days in this
 * year.
 */
const filters: DashboardFilters = { preset: 'custom', from: '2024-01-15', to: '2024-03-10' }
const card = (key: string, value: string, previous: string, ...days: [date: string, value: unknown][]) => ({
  key,
  value,
  previous_value: previous,
  series: days.map(([date, value]) => ({ date, value })),
})
/**
 * The figures agree with each other, and the changes below rely on it: sales 100 + 0.3 = 100.30,
 * cash 100 - 90 = 10, categories 4.004 + 6 = 10.004, which rounds to the card's 10.00. Numbers and
 * texts are mixed on purpose of coverage, and of the two cards for `net_sales` the later one
 * counts.
 */
const answer = {
  generated_at: '2024-03-10T12:00:00Z',
  currency: 'KWD',
  cards: [
    null,
    card('net_sales', '1.00', '0'),
    card('net_sales', '100.30', '50', ['2024-01-15', '0.1'], ['2024-01-31T23:00:00+04:00', 0.2], ['2024-03-10', '100']),
    card('gross_profit', '40.3', '-20', ['2024-03-01', '40.3']),
    card('expenses', '10.00', '0', ['2024-01-20', '10']),
    card('net_purchases', '70', '35', ['2024-02-29', '70']),
  ],
  desktop_summary: {
    schema_version: 1,
    payments: {
      sales: { total: '100.30', paid: '100', outstanding: '0.3' },
      purchases: { total: 70, paid: 80, outstanding: -10 },
      expenses: { total: '10.00', paid: '10', outstanding: '0' },
    },
    cashflow: {
      money_in: '100',
      money_out: '90',
      net: '10',
      series: [
        { date: '2024-01-20', money_in: '0', money_out: '90' },
        { date: '2024-02-01', money_in: '100', money_out: '0' },
      ],
    },
    expense_distribution: {
      source: 'categories',
      total: '10.004',
      items: [
        { id: null, name: 'Other', amount: '4.004' },
        { id: 7, name: 'Rent', amount: 6 },
      ],
    },
  },
}

type Answer = typeof answer
/** The projection of the answer after a change to a copy of it. */
const project = (change: (copy: Answer) => unknown = () => {}, more: Partial<DashboardFilters> = {}) => {
  // A deep copy, since the changes reach into nested objects and would otherwise leak into the
  // next test.
  const copy = structuredClone(answer)
  change(copy)
  // EUR is just the fallback; the answer's own KWD has to win.
  const snapshot = vynDashboardSnapshot(copy, { ...filters, ...more }, 'EUR')
  // Whatever the change, the result must still be a valid snapshot: withheld figures become zeros,
  // null or empty lists, not holes.
  expect(isDashboardSnapshot(snapshot)).toBe(true)
  return snapshot
}

it('makes a dashboard of what the service reports', () => {
  const months = ['2024-01', '2024-02', '2024-03']
  const shown = project()
  // Net profit is gross profit less expenses: 40.3 - 10 = 30.3, and January has -10 from its
  // expenses alone. A change is measured against the size of the previous value, so from -20 to
  // 40.3 it is 60.3 / 20 = 301.5 percent. Expenses have none, as their previous value is 0. The
  // cash balance runs on from month to month: -90, then 10, and 10 again in a month without
  // movement. `closeTo` allows for sums such as 0.1 + 0.2.
  expect(shown).toEqual({
    schemaVersion: 2,
    generatedAt: answer.generated_at,
    currency: 'KWD',
    filters,
    pulse: { granularity: 'month', from: filters.from, to: filters.to },
    availability: {
      cashflow: 'measured',
      invoices: 'measured',
      expenses: 'measured',
      revenue: 'measured',
      grossProfit: 'measured',
      netProfit: 'measured',
      purchases: 'measured',
      stock: 'unavailable',
    },
    cashflow: {
      balanceKind: 'movement',
      currentBalance: 10,
      moneyIn: { value: 100 },
      moneyOut: { value: 90 },
      points: [
        { label: '2024-01', moneyIn: 0, moneyOut: 90, cashBalance: -90 },
        { label: '2024-02', moneyIn: 100, moneyOut: 0, cashBalance: 10 },
        { label: '2024-03', moneyIn: 0, moneyOut: 0, cashBalance: 10 },
      ],
    },
    invoices: {
      total: { value: 100.3, previous: 50, changePercent: expect.closeTo(100.6) },
      paid: 100,
      unpaid: 0.3,
      overdue: 0,
      notYetDue: 0.3,
      outstanding: 0.3,
    },
    expenses: {
      source: 'vynTransactions',
      total: { value: 10, previous: 0 },
      payments: { total: 10, paid: 10, unpaid: 0 },
    },
    expenseDistribution: {
      source: 'categories',
      availability: 'measured',
      total: 10.004,
      items: [
        { id: 'uncategorized', name: 'Other', amount: 4.004 },
        { id: '7', name: 'Rent', amount: 6 },
      ],
    },
    profit: {
      revenue: 100.3,
      revenuePrevious: 50,
      revenueChangePercent: expect.closeTo(100.6),
      cogs: 60,
      grossProfit: 40.3,
      grossProfitPrevious: -20,
      grossProfitChangePercent: expect.closeTo(301.5),
      netProfit: 30.3,
      netProfitPrevious: -20,
      netProfitChangePercent: expect.closeTo(251.5),
      points: months.map((label, at) => ({
        label,
        revenue: [expect.closeTo(0.3), 0, 100][at],
        grossProfit: [0, 0, 40.3][at],
        netProfit: [-10, 0, 40.3][at],
      })),
    },
    purchases: {
      total: { value: 70, previous: 35, changePercent: 100 },
      paid: 80,
      unpaid: -10,
      overdue: 0,
      notYetDue: -10,
      outstanding: -10,
      points: months.map((label, at) => ({ label, value: [0, 70, 0][at] })),
    },
    stock: { totalItems: 0, lowStock: 0, outOfStock: 0, alerts: [] },
    trendingProducts: [],
    mostPurchased: [],
    topCustomers: [],
    topSuppliers: [],
    recentTransactions: [],
  })
})

it('makes an empty dashboard of an empty answer', () => {
  const shown = vynDashboardSnapshot(null, filters, 'EUR')
  expect(isDashboardSnapshot(shown)).toBe(true)
  expect(shown.currency).toBe('EUR')
  // A snapshot without any availability would give an empty set and fail here too.
  expect(new Set(Object.values(shown.availability ?? {}))).toEqual(new Set(['unavailable']))
  expect(shown.invoices.total).toEqual({ value: 0 })
})

it('has no series for a single day, but its totals', () => {
  // Moving the start to the last day makes the period a single day.
  const { cashflow, profit, pulse } = project(undefined, { from: '2024-03-10' })
  expect(pulse?.granularity).toBe('hour')
  // The totals come from the reported figures and not from adding up points, so they remain when
  // there are none.
  expect([cashflow.points, profit.points, cashflow.moneyIn.value, profit.revenue]).toEqual([[], [], 100, 100.3])
})

type Change = (copy: Answer) => unknown
const at = <T>(list: T[], place: number): T => list[place] as T

describe('a figure that contradicts itself', () => {
  // Each change breaks one day of the cash series. 30 February lies within the period as text, so
  // comparing texts wouldn't catch it; "1e3" is a number to JavaScript but not an amount here;
  // 90.01 no longer adds up to the 90 paid out.
  it.each<[string, Change]>([
    [
      'has a day outside the period',
      ({ desktop_summary: { cashflow } }) => (at(cashflow.series, 0).date = '2024-01-14'),
    ],
    [
      'has a day that doesn’t exist',
      ({ desktop_summary: { cashflow } }) => (at(cashflow.series, 0).date = '2024-02-30'),
    ],
    ['has an amount that is none', ({ desktop_summary: { cashflow } }) => (at(cashflow.series, 0).money_in = '1e3')],
    ['misses its total', ({ desktop_summary: { cashflow } }) => (at(cashflow.series, 0).money_out = '90.01')],
  ])('leaves the totals without a series when it %s', (_name, change) => {
    const { cashflow, availability, profit } = project(change)
    expect([availability?.cashflow, cashflow.moneyIn.value, cashflow.points]).toEqual(['measured', 100, []])
    // The profit has its own series and keeps its three months.
    expect(profit.points).toHaveLength(3)
  })

  // Shows how far each contradiction reaches. Cash with a net of 11 instead of 100 - 90 is lost as
  // a whole. Sales of 99 paid and 0.3 open miss 100.30, so the invoices go, but the revenue stands
  // on its card. Where a card differs from the payments, 71 against 70, the payments' total stays
  // and the card's previous value is dropped. With an unknown summary version, what the cards
  // alone support is left: expenses of 10 and a net profit of 30.3.
  it.each<[string, Change, (shown: DashboardSnapshot) => unknown, unknown]>([
    [
      'cash that moved otherwise',
      ({ desktop_summary }) => (desktop_summary.cashflow.net = '11'),
      ({ cashflow, availability }) => [availability?.cashflow, cashflow.currentBalance, cashflow.moneyIn.value],
      ['unavailable', 0, 0],
    ],
    [
      'a split beside its total',
      ({ desktop_summary: { payments } }) => (payments.sales.paid = '99'),
      ({ invoices, availability }) => [availability?.invoices, availability?.revenue, invoices.total, invoices.paid],
      ['unavailable', 'measured', { value: 0 }, 0],
    ],
    [
      'a card that means another total',
      ({ cards }) => Object.assign(at(cards, 5) as object, { value: '71' }),
      ({ purchases }) => purchases?.total,
      { value: 70 },
    ],
    [
      'a series beside its card',
      ({ cards }) => Object.assign(at(cards, 2) as object, { value: '100.31' }),
      ({ profit }) => [profit.revenue, profit.points],
      [100.31, []],
    ],
    [
      'another version of the summary',
      ({ desktop_summary }) => (desktop_summary.schema_version = 2),
      ({ availability, expenses, profit }) => [
        availability?.cashflow,
        availability?.purchases,
        expenses.payments,
        expenses.total.value,
        profit.netProfit,
      ],
      ['unavailable', 'unavailable', null, 10, 30.3],
    ],
  ])('is told apart: %s', (_name, change, look, expected) => {
    expect(look(project(change))).toEqual(expected)
  })

  // The categories need unique ids, names, a sum that is exactly their total, and a total that
  // fits both the payments and the card. A card of "10.000" contradicts 10.004 though "10.00"
  // doesn't, because three decimals leave nothing to round away.
  it.each<[string, Change]>([
    [
      'one id as number and text',
      ({
        desktop_summary: {
          expense_distribution: { items },
        },
      }) => {
        // Ids are compared as text, so this one collides with the number 7 of the other category.
        Object.assign(at(items, 0), { id: '7' })
      },
    ],
    [
      'a category without a name',
      ({
        desktop_summary: {
          expense_distribution: { items },
        },
      }) => (at(items, 0).name = ''),
    ],
    [
      'another sum',
      ({
        desktop_summary: {
          expense_distribution: { items },
        },
      }) => (at(items, 0).amount = '4'),
    ],
    [
      'a total that the payments contradict',
      ({ desktop_summary: { payments } }) => {
        // These agree among themselves, 11 paid of 11, so it is the categories' 10.004 that they
        // contradict.
        payments.expenses = { total: '11', paid: '11', outstanding: '0' }
      },
    ],
    ['another source', ({ desktop_summary: { expense_distribution } }) => (expense_distribution.source = 'accounts')],
    ['a total that the card contradicts', ({ cards }) => Object.assign(at(cards, 4) as object, { value: '10.000' })],
  ])('leaves the expenses without their categories: %s', (_name, change) => {
    // The source stays "categories" even where the answer named another one.
    expect(project(change).expenseDistribution).toEqual({
      source: 'categories',
      availability: 'unavailable',
      total: 0,
      items: [],
    })
  })
})

// The reported figure sets the precision: 10.004 is 10.00 at two decimals and 10 at none, but
// 10.0040 at four. It is rounding, not cutting off: 10.6 becomes 11. A text with a space in front
// is no figure.
it.each([
  [10.004, '10.00', true],
  [10.004, 10, true],
  [10.004, '10.0000', false],
  [10.6, '10', false],
  [10, ' 10', false],
])('%d rounds to %j: %s', (exact, reported, matches) => {
  expect(matchesRoundedTotal(exact, reported)).toBe(matches)
})

describe('the request', () => {
  const values = { preset: 'custom', from: '2024-01-15', to: '2024-03-10' }

  it('names the place and the shift', async () => {
    const { ask, sent } = scriptedPos(() => ({ data: answer }))
    const shown = await ask('dashboard', { ...values, warehouse: 'Quay', shift_id: 3 })
    // The place is chosen by its name and sent by its id. The version asks for the summary that
    // the projection understands.
    expect(sent.map(({ path, query }) => [path, query])).toEqual([
      [
        '/dashboard',
        { from: values.from, to: values.to, desktop_summary_version: '1', location_id: '1', shift_id: '3' },
      ],
    ])
    // The company wasn't in the request and comes from the session.
    expect(shown.filters).toStrictEqual({ ...filters, company: 'Acme', warehouse: 'Quay', shift: 3 })
  })

  it('names neither when none is chosen', async () => {
    const { ask, sent } = scriptedPos(() => ({ data: [] }))
    // The strict comparison also fails on a key that is there but undefined, so an unchosen place
    // or shift must be left out entirely.
    expect((await ask('dashboard', values)).filters).toStrictEqual({ ...filters, company: 'Acme' })
    expect(Object.keys(sent[0]?.query ?? {})).toEqual(['from', 'to', 'desktop_summary_version'])
  })

  // A filter that can't be applied is refused, since figures for everything would otherwise be
  // shown as if they were filtered.
  it.each([
    [{ customer: 'Bo' }, 'filtered dashboard customers'],
    [{ company: 'Other' }, 'this business scope'],
    [{ warehouse: '3' }, 'this location scope'],
  ])('is refused with %j', async (more, operation) => {
    const { ask, sent } = scriptedPos(() => ({ data: answer }))
    await expect(ask('dashboard', { ...values, ...more })).rejects.toMatchObject({ operation })
    expect(sent).toEqual([])
  })
})
