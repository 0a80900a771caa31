// Both back ends of this machine answer one dashboard, and each of its figures is what the books add up to.

import { describe, expect, it, vi } from 'vitest'
import { dashboardFigures } from '../../local-services/business/index.ts'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { type DashboardSnapshot, isDashboardSnapshot } from '../../shared/dashboard.ts'
import { sumOf } from '../../shared/dashboard-arithmetic.ts'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { createHttp, systemClock } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import { ApiClient } from './api-client.ts'
import { localSiteSession } from './local-site.ts'
import { localPos } from './vyn/local-pos.ts'

const vynApi = 'https://pos.vyn.test/mobile-app/v1'

// The clocks go forward on 29 March, within most of the periods below.
vi.stubEnv('TZ', 'Europe/Berlin')

/**
 * This day is what the presets below are counted from; moving it means moving their dates too.
 */
const services = await startRoutedServices({ today: '2026-04-10' })
/**
 * Filled with a session for each person and place, under names such as `mara at the POS`, which
 * the tests use as their titles as well.
 */
const sessions: Record<string, DesktopSession> = {}
for (const name of ['mara', 'yusuf', 'tomas']) {
  const { password, workspaces } = services
  sessions[`${name} at the POS`] = (await localPos(vynApi, name, password)).session
  sessions[`${name} at the workspace`] = await localSiteSession(workspaces[0] ?? '', `${name}@acme.test`, password)
}

/**
 * Goes the whole way through `ApiClient`, with a new client for each call, so that no client
 * carries anything over from an earlier one. An answer of the wrong form ends up in the error, cut
 * to 2,000 characters, which shows what came instead.
 */
const load = async (who: string, params: Record<string, unknown>): Promise<DashboardSnapshot> => {
  const client = new ApiClient({ http: createHttp(), clock: systemClock, log: () => {}, vynApiUrl: () => vynApi })
  client.configure(sessions[who] ?? null)
  const answer = await client.request({ method: 'GET', path: desktopApiPath('dashboard'), params })
  if (!isDashboardSnapshot(answer)) throw new Error(`No dashboard: ${JSON.stringify(answer).slice(0, 2_000)}`)
  return answer
}

/**
 * Both ends belong to the period: 12 March to 10 April is 20 + 10 = 30 days. The tests at the end
 * take the fifth row, March, by its index, so new rows belong after it.
 */
const periods = [
  { preset: 'today', from: '2026-04-10', to: '2026-04-10' },
  { preset: 'yesterday', from: '2026-04-09', to: '2026-04-09' },
  { preset: 'last_week', from: '2026-03-30', to: '2026-04-05' },
  { preset: 'last_30_days', from: '2026-03-12', to: '2026-04-10' },
  { preset: 'last_month', from: '2026-03-01', to: '2026-03-31' },
  { preset: 'this_year', from: '2026-01-01', to: '2026-04-10' },
  { preset: 'custom', from: '2026-03-29', to: '2026-03-30' },
  { preset: 'custom', from: '2024-12-20', to: '2026-04-01' },
]

/**
 * Starts from noon in UTC, where every day has 24 hours, so the change of the clocks can't shift
 * the result by a day.
 */
const dayBefore = (day: string, count = 1) =>
  new Date(Date.parse(`${day}T12:00:00Z`) - count * 86_400_000).toISOString().slice(0, 10)
/**
 * The period of equal length that ends on the day before. For 29 to 30 March it is 27 to 28 March;
 * for the whole of March, with its 31 days, it is 29 January to 28 February and not the calendar
 * month.
 */
const periodBefore = ({ from, to }: { from: string; to: string }) => {
  // Dates without a time are read as UTC, so the difference is in whole days; the 1 counts the
  // first day too.
  const days = Math.round((Date.parse(to) - Date.parse(from)) / 86_400_000) + 1
  return { from: dayBefore(from, days), to: dayBefore(from) }
}

/**
 * Divides by the size of the earlier figure without its sign, so that a rise stays positive after
 * a loss: from -50 to 50 is +200. With nothing before there is no percentage, and `toEqual` takes
 * an undefined member for a missing one.
 */
const percent = (now: number, before: number) => (before === 0 ? undefined : ((now - before) / Math.abs(before)) * 100)
/**
 * Keeps six decimals at every depth, since sums made in a different order differ in their last
 * digits: 0.1 + 0.2 and 0.3 become equal.
 */
const rounded = (value: unknown): unknown =>
  typeof value === 'number'
    ? Math.round(value * 1e6) / 1e6
    : Array.isArray(value)
      ? value.map(rounded)
      : typeof value === 'object' && value !== null
        ? Object.fromEntries(Object.entries(value).map(([key, member]) => [key, rounded(member)]))
        : value

describe.each(periods)('$preset from $from to $to', ({ preset, from, to }) => {
  it.each([
    ['mara at the POS', undefined],
    ['mara at the POS', 'Marina Shop'],
    ['mara at the workspace', undefined],
    ['mara at the workspace', 'Marina Shop'],
    ['yusuf at the POS', undefined],
    ['yusuf at the workspace', undefined],
  ])('is right for %s in %s', async (who, warehouse) => {
    const company = sessions[who]?.companies[0]?.name ?? ''
    const shown = await load(who, { preset, from, to, company, warehouse })
    // The expected figures come straight from the book that the services were started with,
    // without any back end in between.
    const now = dashboardFigures(services.book, { from, to, company, warehouse })
    const before = dashboardFigures(services.book, { ...periodBefore({ from, to }), company, warehouse })
    const compared = (value: number, previous: number) => ({ value, previous, changePercent: percent(value, previous) })
    // The book says `outstanding` where the dashboard says `unpaid`.
    const paid = ({ total, paid, outstanding }: typeof now.invoices) => ({ total, paid, unpaid: outstanding })
    const { invoices, purchases, expenses, cashflow, profit, expenseDistribution } = shown

    expect(shown).toMatchObject({ currency: now.currency, filters: { preset, from, to, company } })
    expect(
      rounded({
        invoices: [invoices.total, invoices.paid, invoices.unpaid],
        purchases: [purchases?.total, purchases?.paid, purchases?.unpaid],
        expenses: [expenses.total, expenses.payments],
        distribution: expenseDistribution?.total,
        cash: [cashflow.moneyIn.value, cashflow.moneyOut.value],
        revenue: [profit.revenue, profit.revenuePrevious, profit.revenueChangePercent],
        cogs: profit.cogs,
        gross: [profit.grossProfit, profit.grossProfitPrevious, profit.grossProfitChangePercent],
        net: [profit.netProfit, profit.netProfitPrevious, profit.netProfitChangePercent],
      }),
    ).toEqual(
      rounded({
        invoices: [compared(now.invoices.total, before.invoices.total), now.invoices.paid, now.invoices.outstanding],
        purchases: [
          compared(now.purchases.total, before.purchases.total),
          now.purchases.paid,
          now.purchases.outstanding,
        ],
        expenses: [compared(now.expenses.total, before.expenses.total), paid(now.expenses)],
        distribution: now.expenses.total,
        cash: [now.moneyIn, now.moneyOut],
        revenue: [now.invoices.total, before.invoices.total, percent(now.invoices.total, before.invoices.total)],
        cogs: now.invoices.total - now.grossProfit,
        gross: [now.grossProfit, before.grossProfit, percent(now.grossProfit, before.grossProfit)],
        net: [now.netProfit, before.netProfit, percent(now.netProfit, before.netProfit)],
      }),
    )
    // Stock is left out of the comparison; every other state has to be `measured`. Without
    // `availability` the set is empty, and that fails as well.
    const { stock: _stock, ...states } = shown.availability ?? {}
    expect(new Set(Object.values(states))).toEqual(new Set(['measured']))

    // The POS service has no figures for single hours.
    if (from === to && who.endsWith('POS')) return
    const axis = cashflow.points.map(({ label }) => label)
    expect(axis.length).toBeGreaterThan(1)
    // One comparison for two rules: the labels come in rising order and none comes twice. The set
    // also makes a copy, as `sort` changes its array in place.
    expect(axis).toEqual([...new Set(axis)].sort())
    // Adds up each named member over all points. A point without the member counts as 0, and so
    // does a missing list, which then fails against any other total.
    const sums = (points: readonly object[] = [], ...members: string[]) =>
      members.map(member => rounded(sumOf(points.map(point => (point as Record<string, number>)[member] ?? 0))))
    expect(sums(cashflow.points, 'moneyIn', 'moneyOut')).toEqual([now.moneyIn, now.moneyOut].map(rounded))
    // The balance of the last point has to be the one that the dashboard shows as current.
    expect(cashflow.points.at(-1)?.cashBalance).toBeCloseTo(cashflow.currentBalance, 6)
    expect(sums(profit.points, 'revenue', 'grossProfit', 'netProfit')).toEqual(
      [now.invoices.total, now.grossProfit, now.netProfit].map(rounded),
    )
    // The points of a chart must add up to the same total as the figure that is shown beside it.
    expect(sums(purchases?.points, 'value')).toEqual([rounded(now.purchases.total)])
  })
})

it.each(['tomas at the POS', 'tomas at the workspace'])('%s sees only the figures that are permitted', async who => {
  const { availability, invoices, expenses, purchases, cashflow } = await load(who, periods[4] ?? {})
  expect(availability).toMatchObject({
    invoices: 'measured',
    revenue: 'measured',
    cashflow: 'unavailable',
    expenses: 'unavailable',
    netProfit: 'unavailable',
    purchases: 'unavailable',
  })
  expect(invoices.total.value).toBeGreaterThan(0)
  // A refused figure arrives as 0 and refused payments as null, so only `availability` tells them
  // from a real zero.
  expect([expenses.total.value, expenses.payments, purchases?.total.value]).toEqual([0, null, 0])
  expect([cashflow.moneyIn.value, cashflow.points]).toEqual([0, []])
})

it('a shift has its own part of the figures at the POS', async () => {
  const [shift] = services.book.companies[0]?.shifts ?? []
  const whole = await load('mara at the POS', { ...periods[4] })
  const part = await load('mara at the POS', { ...periods[4], shift_id: shift?.id })
  expect(part.filters.shift).toBe(shift?.id)
  expect(part.invoices.total.value).toBeGreaterThan(0)
  // Strictly less than the whole: a back end that ignored `shift_id` would give the same total
  // twice and fail here.
  expect(part.invoices.total.value).toBeLessThan(whole.invoices.total.value)
})
