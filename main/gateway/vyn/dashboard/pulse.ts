import { fields, isIsoDate } from '../../../../shared/checks.ts'
import type { DashboardFilters } from '../../../../shared/dashboard.ts'
import {
  amountsEqual,
  DAY_MS,
  dashboardPulseGranularity,
  type PulseGranularity,
  startOfDay,
  sumOf,
} from '../../../../shared/dashboard-arithmetic.ts'
import { decimal } from './decimals.ts'

const LONGEST_WINDOW = 2_200 * DAY_MS
/** How much of a day's text names the day, month or year. */
const labelLengths = { day: 10, month: 7, year: 4 }

/** A figure for each label that has any. */
export type Series = ReadonlyMap<string, number>

/** The axis of a period, and the service's series laid out on it. The service has no hours, so one day has no axis. */
export class Pulse {
  readonly granularity: PulseGranularity
  readonly axis: readonly string[]

  constructor(private readonly filters: Pick<DashboardFilters, 'from' | 'to'>) {
    const { from, to } = filters
    this.granularity = dashboardPulseGranularity(from, to)
    const labels = new Set<string>()
    const end = startOfDay(to)
    if (this.granularity !== 'hour' && end - startOfDay(from) <= LONGEST_WINDOW)
      for (let day = startOfDay(from); day <= end; day += DAY_MS)
        labels.add(this.labelOf(new Date(day).toISOString().slice(0, 10)))
    this.axis = [...labels]
  }

  /** Nothing as soon as one point is unsound, or when the points don't add up to the total that they explain. */
  series(points: unknown, member: string, total: number | undefined): Series | undefined {
    if (!Array.isArray(points) || total === undefined || this.axis.length === 0) return undefined
    const { from, to } = this.filters
    const amounts = new Map<string, number[]>()
    for (const point of points) {
      const { date, [member]: value } = fields(point)
      const day = typeof date === 'string' ? date.slice(0, 10) : ''
      const amount = decimal(value)
      if (!isIsoDate(day) || day < from || day > to || amount === undefined) return undefined
      const label = this.labelOf(day)
      const others = amounts.get(label)
      if (others) others.push(amount)
      else amounts.set(label, [amount])
    }
    if (!amountsEqual(sumOf([...amounts.values()].flat()), total)) return undefined
    return new Map([...amounts].map(([label, values]) => [label, sumOf(values)]))
  }

  private labelOf(day: string): string {
    return this.granularity === 'hour' ? day : day.slice(0, labelLengths[this.granularity])
  }
}
