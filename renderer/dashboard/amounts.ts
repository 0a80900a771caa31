// How the dashboard writes amounts, shares and scales.

import { formatMoney, formatNumber, formatQuantity } from '../kit/index.ts'

const compact = new Intl.NumberFormat('en-US', { notation: 'compact', maximumFractionDigits: 1 })

/** Whole amounts, shortened from 100,000 on. */
export const formatCompactMoney = (value: unknown, currency?: string): string => {
  const amount = typeof value === 'number' && Number.isFinite(value) ? value : 0
  if (Math.abs(amount) < 100_000) return formatMoney(amount, currency)
  const code = currency?.trim()
  return code ? `${code} ${compact.format(amount)}` : compact.format(amount)
}

/** A tick of a money axis. */
export const chartNumber = (value: number): string =>
  Math.abs(value) > 9_999 ? compact.format(value) : formatNumber(value, 1)

export const standardNumber = (value: unknown): string => formatQuantity(value)

const percent = (part: number, whole: number): number | null =>
  Number.isFinite(part) && Number.isFinite(whole) && whole !== 0 ? (part / whole) * 100 : null

/** Returns can outweigh the sales. Over a revenue below 0 a loss would read as a high margin. */
export const marginOf = (profit: number, revenue: number): number | null =>
  revenue > 0 ? percent(profit, revenue) : null

export const signedPercentLabel = (value: number | null): string =>
  value === null ? '—' : `${value < 0 ? '-' : ''}${Math.abs(value).toFixed(1)}%`

export interface Progress {
  percent: number | null
  /** What the bar shows, 0 to 100. */
  width: number
}

export const paymentProgress = (paid: number, total: number): Progress => {
  const share = percent(paid, total)
  return { percent: share, width: Math.min(100, Math.max(0, share ?? 0)) }
}

export const progressLabel = (share: number | null): string => (share === null ? '—' : `${Math.round(share)}%`)

export interface Scale {
  minimum: number
  maximum: number
  ticks: number[]
}

/** Round steps that reach from the lowest to the highest value and through 0. */
export const signedCashflowScale = (values: readonly number[]): Scale => {
  let lowest = 0
  let highest = 0
  for (const value of values) {
    if (!Number.isFinite(value)) continue
    lowest = Math.min(lowest, value)
    highest = Math.max(highest, value)
  }
  const peak = Math.max(-lowest, highest)
  if (peak === 0) return { minimum: -1, maximum: 1, ticks: [-1, 0, 1] }
  const magnitude = 10 ** Math.floor(Math.log10(peak / 4))
  const step = magnitude * ([1, 2, 5].find(size => size >= peak / 4 / magnitude) ?? 10)
  const first = -Math.ceil(-lowest / step)
  const last = Math.ceil(highest / step)
  // Counted in steps, so that no tick carries the error of those before it. The sum with 0 turns -0 into 0.
  const ticks = Array.from({ length: last - first + 1 }, (_, place) => (first + place) * step + 0)
  return { minimum: first * step + 0, maximum: last * step, ticks }
}
