// What a period and the one before it are called. Days are midnights in UTC, so that changes of the clocks don't count.

import { DAY_MS, startOfDay } from '../../shared/dashboard-arithmetic.ts'
import { months } from '../../shared/plain-checks.ts'

const partsOf = (time: number) => {
  const date = new Date(time)
  return { year: date.getUTCFullYear(), month: months[date.getUTCMonth()] ?? '', day: date.getUTCDate() }
}

const labelOf = (start: number, end: number): string => {
  const from = partsOf(start)
  const to = partsOf(end)
  const first = `${from.month} ${from.day}`
  const last = `${to.month} ${to.day}`
  if (from.year !== to.year) return `${first}, ${from.year}–${last}, ${to.year}`
  if (from.month !== to.month) return `${first}–${last}`
  return from.day === to.day ? first : `${first}–${to.day}`
}

export const selectedPeriodLabel = (from: string, to: string): string => {
  const start = startOfDay(from)
  const end = startOfDay(to)
  return Number.isNaN(start + end) ? 'Selected period' : labelOf(start, end)
}

/** The window of the same length that ends the day before; empty when there is none to name. */
export const previousPeriodLabel = (from: string, to: string): string => {
  const start = startOfDay(from)
  const end = startOfDay(to)
  if (Number.isNaN(start + end)) return ''
  const days = Math.round((end - start) / DAY_MS) + 1
  return labelOf(start - days * DAY_MS, start - DAY_MS)
}
