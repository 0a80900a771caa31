// What a period and the one before it are called. Days are midnights in UTC, so that changes of the clocks don't count.

import type { DashboardSnapshot } from '../../shared/dashboard.ts'
import {
  DAY_MS,
  dashboardPulseGranularity,
  type PulseGranularity,
  startOfDay,
} from '../../shared/dashboard-arithmetic.ts'

const months = ['Jan', 'Feb', 'Mar', 'Apr', 'May', 'Jun', 'Jul', 'Aug', 'Sep', 'Oct', 'Nov', 'Dec']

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

const cadences: Record<PulseGranularity, string> = { hour: 'Hourly', day: 'Daily', month: 'Monthly', year: 'Yearly' }

export const pulseGranularityLabel = (granularity: PulseGranularity): string => cadences[granularity]

/** Whether a snapshot's series were made for this very window. */
export const isCanonicalDashboardPulse = (
  pulse: NonNullable<DashboardSnapshot['pulse']>,
  from: string,
  to: string,
): boolean => pulse.from === from && pulse.to === to && pulse.granularity === dashboardPulseGranularity(from, to)

/** The labels of an axis as people write them: days and months by name, with the year where it changes. */
export const axisLabels = (labels: readonly string[]): string[] => {
  const years = new Set(labels.map(label => label.slice(0, 4)))
  return labels.map(label => {
    const [, year, month, day] = /^(\d{4})-(\d{2})(?:-(\d{2}))?$/.exec(label) ?? []
    const name = months[Number(month) - 1]
    if (!name) return label
    if (day) return `${name} ${Number(day)}`
    return years.size > 1 ? `${name} ${year}` : name
  })
}
