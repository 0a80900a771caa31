interface Period {
  from?: string | undefined
  to?: string | undefined
}

const startOf = (date: string) => Date.parse(`${date}T00:00:00Z`)

/** Two years after 29 February comes 28 February. */
const twoCalendarYearsAfter = (date: string): number => {
  const end = new Date(startOf(date))
  const month = end.getUTCMonth()
  end.setUTCFullYear(end.getUTCFullYear() + 2)
  if (end.getUTCMonth() !== month) end.setUTCDate(0)
  return end.getTime()
}

export const isWithinTwoYears = (from: string, to: string): boolean =>
  from <= to && startOf(to) <= twoCalendarYearsAfter(from)

/** Either no dates at all or both, at most 365 days apart. */
export const isPerformancePeriod = ({ from, to }: Period): boolean => {
  if (from === undefined || to === undefined) return from === to
  return from <= to && startOf(to) - startOf(from) <= 365 * 86_400_000
}
