import { describe, expect, it, onTestFinished, vi } from 'vitest'
import {
  amountsEqual,
  dashboardPulseAxesMatch,
  dashboardPulseGranularity,
  expenseDistributionSlices,
  sumOf,
  validPaymentSummary,
} from './dashboard-arithmetic.ts'

it.each([
  [0.1 + 0.2, 0.3, true],
  [1e12 + 0.001, 1e12, true],
  [100.01, 100, false],
  [1e-7, 0, false],
  [Number.NaN, Number.NaN, false],
  [Number.POSITIVE_INFINITY, Number.POSITIVE_INFINITY, false],
])('%d and %d are the same amount: %s', (left, right, same) => {
  expect(amountsEqual(left, right)).toBe(same)
})

it('adds up thousands of amounts to their exact total', () => {
  const seed = Date.now() % 100_000
  let state = seed
  for (let round = 0; round < 30; round++) {
    const cents = Array.from({ length: 5_000 }, () => {
      state = (state * 48_271 + 11) % 2_147_483_647
      return state % 10_000_000
    })
    const total = cents.reduce((sum, one) => sum + one, 0) / 100
    expect(amountsEqual(sumOf(cents.map(one => one / 100)), total), `seed ${seed}`).toBe(true)
    if (round > 0) continue
    const items = cents.map((one, id) => ({ id: String(id), name: 'Rent', amount: one / 100 }))
    const slices = expenseDistributionSlices({ total, items }) ?? []
    const tenths = slices.reduce((sum, { percent }) => sum + Math.round((percent ?? 0) * 10), 0)
    expect(tenths, `seed ${seed}`).toBe(1_000)
  }
})

it.each([
  [{ total: 0.3, paid: 0.1, unpaid: 0.2 }, true],
  [{ total: 10, paid: 12, unpaid: -2 }, true],
  [{ total: 10, paid: 5, unpaid: 5.01 }, false],
  [{ total: 10, paid: 10 }, false],
  [{ total: '10', paid: 10, unpaid: 0 }, false],
  [null, false],
])('%j is a sound split: %s', (split, sound) => {
  expect(validPaymentSummary(split)).toBe(sound)
})

describe('shares of expenses', () => {
  const item = (id: string, amount: number) => ({ id, name: id, amount })

  it.each([
    ['add up to 100.0', 3, [item('c', 1), item('a', 1), item('b', 1)], { a: 33.4, b: 33.3, c: 33.3 }],
    ['round where it errs least', 7, [item('a', 4), item('b', 2), item('c', 1)], { a: 57.1, b: 28.6, c: 14.3 }],
    ['leave out what is 0', 5, [item('a', 0), item('b', 5)], { b: 100 }],
    ['are plain when there are credits', 3, [item('a', 4), item('b', -1)], { a: (4 / 3) * 100, b: (-1 / 3) * 100 }],
    ['have no percent of nothing', 0, [item('a', 2), item('b', -2)], { a: null, b: null }],
    ['of nothing at all are none', 0, [], {}],
  ])('%s', (_name, total, items, expected) => {
    const slices = expenseDistributionSlices({ total, items })
    expect(slices?.map(({ id, percent }) => [id, percent])).toEqual(Object.entries(expected))
  })

  it.each([
    ['another total', { total: 3.01, items: [item('a', 3)] }],
    ['one id twice', { total: 2, items: [item('a', 1), item('a', 1)] }],
    ['an item without a name', { total: 1, items: [{ id: 'a', amount: 1 }] }],
    ['a missing item', { total: 0, items: [null] }],
    ['no list', { total: 0, items: undefined }],
    ['no total', { total: Number.NaN, items: [] }],
  ])('are refused for %s', (_name, distribution) => {
    expect(expenseDistributionSlices(distribution)).toBeNull()
  })
})

describe('the pulse', () => {
  it.each([
    ['2026-03-01', '2026-03-01', 'hour'],
    ['2026-03-01', '2026-02-28', 'hour'],
    ['2026-03-28', '2026-03-29', 'day'],
    ['2026-03-01', '2026-03-31', 'day'],
    ['2026-03-01', '2026-04-01', 'month'],
    ['2024-01-01', '2024-12-31', 'month'],
    ['2024-01-01', '2025-01-01', 'year'],
    ['yesterday', '2026-03-01', 'day'],
  ])('from %s to %s goes by the %s, also where the clocks change', (from, to, granularity) => {
    onTestFinished(() => void vi.unstubAllEnvs())
    for (const zone of ['UTC', 'Europe/Berlin', 'America/New_York', 'Pacific/Auckland']) {
      vi.stubEnv('TZ', zone)
      expect(dashboardPulseGranularity(from, to)).toBe(granularity)
    }
    expect(new Date(2026, 0, 1).getTimezoneOffset()).toBe(-780)
  })

  it('has one axis for all series that have points', () => {
    const series = (...labels: string[]) => labels.map(label => ({ label }))
    expect(dashboardPulseAxesMatch(series('1', '2'), undefined, [], series('1', '2'))).toBe(true)
    expect(dashboardPulseAxesMatch(series('1', '2'), series('2', '1'))).toBe(false)
    expect(dashboardPulseAxesMatch(series('1', '2'), series('1'))).toBe(false)
    expect(dashboardPulseAxesMatch()).toBe(true)
  })
})
