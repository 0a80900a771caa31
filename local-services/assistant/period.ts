// The span of days that a request speaks of.

import { addDays, DAY, weekday } from '../business/days.ts'

export interface Period {
  /** "this month", as part of a sentence. */
  name: string
  from: string
  to: string
}

const MONTHS = 'january february march april may june july august september october november december'.split(' ')
const DAYS_OF = { day: 1, week: 7, month: 30, year: 365 } as const

const monthStart = (day: string, back = 0): string => {
  const [year = 0, month = 1] = day.split('-').map(Number)
  return new Date(Date.UTC(year, month - 1 - back, 1)).toISOString().slice(0, 10)
}
const before = (day: string): string => addDays(day, -1)

/** The last such month that has begun by today, or that of the named year. */
const namedMonth = (today: string, month: number, year?: string): Period => {
  const thisYear = Number(today.slice(0, 4))
  const chosen = year ? Number(year) : month >= Number(today.slice(5, 7)) ? thisYear - 1 : thisYear
  const running = !year && month + 1 === Number(today.slice(5, 7))
  const from = `${running ? thisYear : chosen}-${String(month + 1).padStart(2, '0')}-01`
  const name = MONTHS[month] ?? ''
  return {
    name: `in ${name[0]?.toUpperCase()}${name.slice(1)} ${from.slice(0, 4)}`,
    from,
    to: before(monthStart(from, -1)),
  }
}

/** What the words say of time, or null when they say nothing. */
export const periodIn = (text: string, today: string): Period | null => {
  const words = text.toLowerCase()
  const year = `${today.slice(0, 4)}-01-01`
  const monday = addDays(today, -((weekday(today) + 6) % 7))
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
  const found = spans.find(([pattern]) => pattern.test(words))
  if (found) return found[1]

  const last = /\b(?:last|past) (\d{1,3}) (day|week|month|year)s?\b/.exec(words)
  if (last) {
    const count = Math.max(1, Number(last[1]))
    const days = count * DAYS_OF[last[2] as keyof typeof DAYS_OF]
    return {
      name: `in the last ${count} ${last[2]}${count === 1 ? '' : 's'}`,
      from: addDays(today, 1 - days),
      to: today,
    }
  }
  const month = new RegExp(`\\b(?:in|for|of|during|since) (${MONTHS.join('|')})\\b(?: (20\\d\\d))?`).exec(words)
  if (month) return namedMonth(today, MONTHS.indexOf(month[1] ?? ''), month[2])
  const named = /\b(?:in|for|of|during) (20\d\d)\b/.exec(words)?.[1]
  return named ? { name: `in ${named}`, from: `${named}-01-01`, to: `${named}-12-31` } : null
}

export const thisMonth = (today: string): Period => ({ name: 'this month', from: monthStart(today), to: today })

export const dayName = (day: string): string =>
  new Date(Date.parse(day) + DAY / 2).toLocaleDateString('en-GB', {
    day: 'numeric',
    month: 'long',
    year: 'numeric',
    timeZone: 'UTC',
  })
