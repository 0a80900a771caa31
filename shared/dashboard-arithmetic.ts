// What the dashboard's figures must satisfy, computed alike where they are made, stored and drawn.

import { allDifferent } from './plain-checks.ts'

export const DAY_MS = 86_400_000

/** Covers the noise of binary fractions in sums of decimal amounts, and nothing that could be a cent. */
export const amountsEqual = (left: number, right: number): boolean =>
  Number.isFinite(left) &&
  Number.isFinite(right) &&
  Math.abs(left - right) <= Math.max(1e-8, 8 * Number.EPSILON * Math.max(Math.abs(left), Math.abs(right)))

/** Carries along what each addition rounds away. Thousands of amounts would otherwise miss their own total. */
export const sumOf = (values: Iterable<number>): number => {
  let sum = 0
  let lost = 0
  for (const value of values) {
    const next = sum + value
    lost += Math.abs(sum) >= Math.abs(value) ? sum - next + value : value - next + sum
    sum = next
  }
  return sum + lost
}

export interface PaymentSummary {
  total: number
  paid: number
  unpaid: number
}

const isNumber = (value: unknown): value is number => Number.isFinite(value)

export const validPaymentSummary = (value: unknown): value is PaymentSummary => {
  const { total, paid, unpaid } = (value ?? {}) as Partial<Record<keyof PaymentSummary, unknown>>
  return isNumber(total) && isNumber(paid) && isNumber(unpaid) && amountsEqual(total, paid + unpaid)
}

// --- Expenses by category ---

export interface ExpenseDistributionItem {
  id: string
  name: string
  amount: number
}

/** The share in percent; null when the whole is 0. */
export type ExpenseSlice = ExpenseDistributionItem & { percent: number | null }

const isItem = (value: unknown): value is ExpenseDistributionItem => {
  const { id, name, amount } = (value ?? {}) as Partial<Record<keyof ExpenseDistributionItem, unknown>>
  return typeof id === 'string' && typeof name === 'string' && isNumber(amount)
}

const { compare } = new Intl.Collator()

/** Shares in tenths of a percent that add up to 100.0: the largest remainders get the tenths that rounding left over. */
const apportioned = (items: ExpenseDistributionItem[], sum: number): ExpenseSlice[] => {
  const shares = items.map(({ amount }, place) => {
    const scaled = (amount / sum) * 1_000
    return { place, ticks: Math.floor(scaled), remainder: scaled - Math.floor(scaled) }
  })
  const left = 1_000 - shares.reduce((ticks, share) => ticks + share.ticks, 0)
  const lucky = new Set(
    shares
      .toSorted((one, other) => other.remainder - one.remainder || one.place - other.place)
      .slice(0, Math.max(0, left))
      .map(({ place }) => place),
  )
  return items.map((item, place) => ({
    ...item,
    percent: ((shares[place]?.ticks ?? 0) + (lucky.has(place) ? 1 : 0)) / 10,
  }))
}

/** The categories to show, the largest first; null when they contradict each other or their total. */
export const expenseDistributionSlices = ({
  total,
  items,
}: {
  total: unknown
  items: unknown
}): ExpenseSlice[] | null => {
  if (!isNumber(total) || !Array.isArray(items) || !items.every(isItem)) return null
  if (!allDifferent(items.map(({ id }) => id))) return null
  const sum = sumOf(items.map(({ amount }) => amount))
  if (!amountsEqual(sum, total) || Math.abs(sum - total) > Math.max(1e-9, 1e-8 * Math.abs(total))) return null
  const visible = items
    .filter(({ amount }) => amount !== 0)
    .sort((one, other) => other.amount - one.amount || compare(one.id, other.id))
  if (total > 0 && visible.every(({ amount }) => amount > 0)) return apportioned(visible, sum)
  return visible.map(item => ({ ...item, percent: total === 0 ? null : (item.amount / total) * 100 }))
}

// --- The pulse: the time series of the window ---

export type PulseGranularity = 'hour' | 'day' | 'month' | 'year'

/** A day is read as midnight UTC, so that no change of the clocks makes one longer than another. */
export const startOfDay = (day: string): number => Date.parse(`${day}T00:00:00Z`)

export const dashboardPulseGranularity = (from: string, to: string): PulseGranularity => {
  const days = Math.round((startOfDay(to) - startOfDay(from)) / DAY_MS) + 1
  if (Number.isNaN(days)) return 'day'
  return days <= 1 ? 'hour' : days <= 31 ? 'day' : days <= 366 ? 'month' : 'year'
}

type Labelled = readonly { label: string }[]

/** Series without points say nothing about the axis; all others must share it. */
export const dashboardPulseAxesMatch = (...lists: (Labelled | null | undefined)[]): boolean => {
  const [first, ...others] = lists.filter(list => list && list.length > 0) as Labelled[]
  return others.every(
    list => list.length === first?.length && list.every(({ label }, place) => label === first[place]?.label),
  )
}

/** Whether what a kind of document tells of its payments adds up. */
export const isSettled = ({
  total,
  paid,
  unpaid,
  outstanding,
}: {
  total: { value: number }
  paid: number
  unpaid: number
  outstanding: number
}): boolean => validPaymentSummary({ total: total.value, paid, unpaid }) && amountsEqual(unpaid, outstanding)
