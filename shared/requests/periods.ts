import { DAY_MS, startOfDay } from '../dashboard-arithmetic.ts'

interface Period {
  from?: string | undefined
  to?: string | undefined
}

/** The last day of a period that begins with this one. Two years after 29 February comes 28 February. */
export const twoCalendarYearsAfter = (date: string): string => {
  const end = new Date(startOfDay(date))
  const month = end.getUTCMonth()
  end.setUTCFullYear(end.getUTCFullYear() + 2)
  if (end.getUTCMonth() !== month) end.setUTCDate(0)
  return end.getUTCFullYear() > 9999 ? '9999-12-31' : end.toISOString().slice(0, 10)
}

export const isWithinTwoYears = (from: string, to: string): boolean => from <= to && to <= twoCalendarYearsAfter(from)

/** Either no dates at all or both, at most 365 days apart. */
export const isPerformancePeriod = ({ from, to }: Period): boolean => {
  if (from === undefined || to === undefined) return from === to
  return from <= to && startOfDay(to) - startOfDay(from) <= 365 * DAY_MS
}
