// How finely a period is drawn, and what its points are called.

import type { DashboardSnapshot } from '../../shared/dashboard.ts'
import { dashboardPulseGranularity, type PulseGranularity } from '../../shared/dashboard-arithmetic.ts'
import { months } from '../../shared/plain-checks.ts'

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
