// The span of days that a request speaks of.

import { addDays, DAY, weekday } from '../business/days.ts'

export interface Period {
  /** "this month", as part of a sentence. */
  name: string
  /**
   * Both ends belong to the span and are written YYYY-MM-DD, so a single day has the same text in
   * both.
   */
  from: string
  to: string
}

/**
 * The position is the zero-based month number that namedMonth takes, so the order must stay.
 */
const MONTHS = 'january february march april may june july august september october november december'.split(' ')
/**
 * Months and years count as fixed lengths here: "last 2 months" is 60 days up to today, not two
 * calendar months.
 */
const DAYS_OF = { day: 1, week: 7, month: 30, year: 365 } as const

/**
 * The first day of the month that lies `back` months earlier, or later when it is negative.
 * Date.UTC carries over the year: January 2026 with back 3 gives 2025-10-01.
 */
const monthStart = (day: string, back = 0): string => {
  const [year = 0, month = 1] = day.split('-').map(Number)
  return new Date(Date.UTC(year, month - 1 - back, 1)).toISOString().slice(0, 10)
}
const before = (day: string): string => addDays(day, -1)

/** The last such month that has begun by today, or that of the named year. */
const namedMonth = (today: string, month: number, year?: string): Period => {
  const thisYear = Number(today.slice(0, 4))
  // `month` counts from 0 and the slice from 1, so `<` takes in the current month. In March, March
  // itself is 2 < 3 and falls in this year; April is 3 < 3, which fails, and falls in last year.
  const latest = month < Number(today.slice(5, 7)) ? thisYear : thisYear - 1
  const from = `${year ?? latest}-${String(month + 1).padStart(2, '0')}-01`
  const name = MONTHS[month] ?? ''
  const shown = `${name[0]?.toUpperCase()}${name.slice(1)} ${from.slice(0, 4)}`
  // The day before the next month's first gives the right end for months of any length, such as
  // 2024-02-29.
  return { name: `in ${shown}`, from, to: before(monthStart(from, -1)) }
}

/** What the words say of time, or null when they say nothing. */
export const periodIn = (text: string, today: string): Period | null => {
  const words = text.toLowerCase()
  const year = `${today.slice(0, 4)}-01-01`
  // Steps back to Monday: a Thursday is (4 + 6) % 7 = 3 days after it, and a Sunday 6, so weeks
  // end on Sunday.
  const monday = addDays(today, -((weekday(today) + 6) % 7))
  // How far the month is into its quarter: March gives (3 - 1) % 3 = 2 months back, to January.
  const quarter = monthStart(today, (Number(today.slice(5, 7)) - 1) % 3)
  const spans: [RegExp, Period][] = [
    [/\byesterday\b/, { name: 'yesterday', from: before(today), to: before(today) }],
    [/\btoday\b/, { name: 'today', from: today, to: today }],
    [/\blast week\b/, { name: 'last week', from: addDays(monday, -7), to: before(monday) }],
    [/\bthis week\b/, { name: 'this week', from: monday, to: today }],
    [/\b(last|previous) month\b/, { name: 'last month', from: monthStart(today, 1), to: before(monthStart(today)) }],
    [/\bthis month\b/, { name: 'this month', from: monthStart(today), to: today }],
    [/\blast quarter\b/, { name: 'last quarter', from: monthStart(quarter, 3), to: before(quarter) }],
    [/\bthis quarter\b/, { name: 'this quarter', from: quarter, to: today }],
    [/\blast year\b/, { name: 'last year', from: monthStart(year, 12), to: before(year) }],
    [/\b(this year|year to date)\b/, { name: 'this year', from: year, to: today }],
  ]
  // Of two, the one that is named first is asked for; the other is compared with.
  const [found] = spans
    .map(([pattern, period]) => ({ at: words.search(pattern), period }))
    .filter(({ at }) => at >= 0)
    .sort((left, right) => left.at - right.at)
  // These fixed phrases win over the counted spans and named months below, wherever those stand in
  // the text.
  if (found) return found.period

  const last = /\b(?:last|past) (\d{1,3}) (day|week|month|year)s?\b/.exec(words)
  if (last) {
    // Zero is raised to one, so that the span does not end before it starts.
    const count = Math.max(1, Number(last[1]))
    const days = count * DAYS_OF[last[2] as keyof typeof DAYS_OF]
    // Today is one of the days, hence 1 - days: 30 days up to 12 March begin 29 days earlier, on
    // 11 February.
    return {
      name: `in the last ${count} ${last[2]}${count === 1 ? '' : 's'}`,
      from: addDays(today, 1 - days),
      to: today,
    }
  }
  // The preposition is required, since "may" and "march" are also ordinary words.
  const month = new RegExp(`\\b(in|for|of|during|since) (${MONTHS.join('|')})\\b(?: (20\\d\\d))?`).exec(words)
  if (month) {
    const found = namedMonth(today, MONTHS.indexOf(month[2] ?? ''), month[3])
    // "since" keeps the start of the named month but runs to today instead of to the month's end.
    return month[1] === 'since' ? { ...found, name: found.name.replace('in', 'since'), to: today } : found
  }
  // Reached only when no month was named, so "in March 2025" does not widen to the whole year.
  const named = /\b(?:in|for|of|during) (20\d\d)\b/.exec(words)?.[1]
  return named ? { name: `in ${named}`, from: `${named}-01-01`, to: `${named}-12-31` } : null
}

export const thisMonth = (today: string): Period => ({ name: 'this month', from: monthStart(today), to: today })

export const thisYear = (today: string): Period => ({
  name: 'this year',
  from: `${today.slice(0, 4)}-01-01`,
  to: today,
})

/**
 * Parsing reads the day as midnight UTC and the formatting is in UTC too, so the machine's time
 * zone can't shift the date.
 */
export const dayName = (day: string): string =>
  new Date(Date.parse(day) + DAY / 2).toLocaleDateString('en-GB', {
    day: 'numeric',
    month: 'long',
    year: 'numeric',
    timeZone: 'UTC',
  })
