// The service's decimals, which come as numbers or as texts. What is neither is absent, never 0.

import { compact, fields } from '../../../../shared/checks.ts'
import type { DashboardMetric } from '../../../../shared/dashboard.ts'
import { type PaymentSummary, validPaymentSummary } from '../../../../shared/dashboard-arithmetic.ts'
import { amount } from '../readers.ts'

export const decimal = (value: unknown): number | undefined => {
  const number = typeof value === 'string' && /^-?\d+(\.\d+)?$/.test(value) ? Number(value) : value
  return typeof number === 'number' && Number.isFinite(number) ? number : undefined
}

/** The reported figure is the exact one, rounded to as many places as it shows; a number shows two. */
export const matchesRoundedTotal = (exact: number, reported: unknown): boolean => {
  const value = decimal(reported)
  if (value === undefined) return false
  const places = typeof reported === 'string' ? (reported.split('.')[1]?.length ?? 0) : 2
  const noise = 8 * Number.EPSILON * Math.max(Math.abs(exact), Math.abs(value))
  return Math.abs(exact - value) <= 0.5 * 10 ** -places + noise
}

export const difference = (left: number | undefined, right: number | undefined): number | undefined =>
  left === undefined || right === undefined ? undefined : amount(left - right)

/** In percent; absent when there is nothing to compare with. */
export const change = (current: number | undefined, previous: number | undefined): number | undefined =>
  current === undefined || !previous ? undefined : ((current - previous) / Math.abs(previous)) * 100

export const payment = (source: unknown): PaymentSummary | undefined => {
  const { total, paid, outstanding } = fields(source)
  const split = { total: decimal(total), paid: decimal(paid), unpaid: decimal(outstanding) }
  return validPaymentSummary(split) ? split : undefined
}

export const metric = (card: unknown, value = decimal(fields(card).value) ?? 0): DashboardMetric => {
  const previous = decimal(fields(card).previous_value)
  return compact({ value, previous, changePercent: change(value, previous) })
}
