// Days and times as the screens write them. The month is always a word: "02/12" is another day elsewhere.

import { dateTimeMs, isIsoDate } from '../../shared/plain-checks.ts'

/** A day, or a day and time, as text; or a time in milliseconds. */
type Moment = string | number | null | undefined

/** NaN for a moment that is absent or can't be read. A day begins where the user is. */
const timeOf = (moment: Moment): number => {
  if (typeof moment === 'number') return moment
  return isIsoDate(moment) ? Date.parse(`${moment}T00:00`) : dateTimeMs(moment ?? '')
}

const day = { month: 'short', day: 'numeric' } as const
const date = { year: 'numeric', ...day } as const
const clock = { hour: 'numeric', minute: '2-digit' } as const

/** The user's own day and time, as if they were those of UTC: a format keeps the time zone that it was made in. */
const ownClock = (moment: Moment): number => {
  if (isIsoDate(moment)) return dateTimeMs(moment)
  const time = timeOf(moment)
  return time - new Date(time).getTimezoneOffset() * 60_000
}

/** Without a language it is the user's own. `missing` stands for a moment that is absent or can't be read. */
const written = (options: Intl.DateTimeFormatOptions, language?: string) => {
  let form: Intl.DateTimeFormat | undefined
  return (moment: Moment, missing = ''): string => {
    const time = ownClock(moment)
    if (Number.isNaN(time)) return missing
    form ??= new Intl.DateTimeFormat(language, { ...options, timeZone: 'UTC' })
    return form.format(time)
  }
}

/** "9:05 AM" */
export const clockLabel = written(clock)
/** "09:05:31 AM", for steps that take seconds. */
export const secondsLabel = written({ hour: '2-digit', minute: '2-digit', second: '2-digit' })
/** "Feb 12, 2026" */
export const dateLabel = written(date)
/** "Feb 12, 2026, 9:05 AM" */
export const dateAndTimeLabel = written({ ...date, ...clock })

/** "February 12, 2026 at 9:05 AM GMT+1", for what can't be taken back. A text that is no date stays as it came. */
export const readableDate = (value: string | null): string => {
  const time = timeOf(value)
  if (Number.isNaN(time)) return value || 'Not available'
  return new Date(time).toLocaleString(undefined, { ...date, month: 'long', ...clock, timeZoneName: 'short' })
}

const earlierDay = written(day)
const earlierTime = written({ ...day, ...clock })

/** "9:05 AM" for anything since `midnight`, "Feb 12" for what came earlier. */
export const chatTimeLabel = (moment: Moment, midnight: number): string =>
  (timeOf(moment) >= midnight ? clockLabel : earlierDay)(moment)

/** "9:05 AM" for anything since `midnight`, "Feb 12, 9:05 AM" for what came earlier. */
export const dividerLabel = (moment: Moment, midnight: number): string =>
  (timeOf(moment) >= midnight ? clockLabel : earlierTime)(moment)

/** "Feb 12, 2026" in every language: a day of the books. */
export const bookDayLabel = written(date, 'en-US')

/** "12 Feb 2026" in every language: a day of a plan. */
export const planDayLabel = (moment: Moment, missing: string): string =>
  bookDayLabel(moment, missing).replace(/^(\S+) (\d+),/, '$2 $1')
