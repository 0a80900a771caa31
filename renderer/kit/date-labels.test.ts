/*
 * Checks the day and time labels against fixed texts in American English, which the labels without
 * a language of their own take from the machine. Moments are built from local midnight or read
 * under a stubbed time zone, so the results don't hang on where the tests run.
 */
import { expect, it, vi } from 'vitest'
import {
  bookDayLabel,
  chatTimeLabel,
  clockLabel,
  dateAndTimeLabel,
  dateLabel,
  dividerLabel,
  planDayLabel,
  readableDate,
} from './date-labels.ts'

it.each([
  ['2026-02-12', 'Feb 12, 2026', '12 Feb 2026'],
  ['2026-02-12 23:59:59.123456', 'Feb 12, 2026', '12 Feb 2026'],
  ['2026-02-30', '—', '—'],
  ['', '—', '—'],
  [undefined, '—', '—'],
])('writes the day %j as %j and %j, wherever the reader is', (day, ofBooks, ofPlans) => {
  expect([bookDayLabel(day, '—'), dateLabel(day, '—'), planDayLabel(day, '—')]).toEqual([ofBooks, ofBooks, ofPlans])
})

it('names the day of what came before today', () => {
  const midnight = new Date(2026, 1, 12).getTime()
  // One minute before local midnight, so 11:59 PM on Feb 11.
  const before = new Date(midnight - 60_000).toISOString()
  expect(chatTimeLabel(before, midnight)).toBe('Feb 11')
  expect(dividerLabel(before, midnight)).toMatch(/^Feb 11.*11:59/)
  // Midnight itself already counts as today.
  expect(dividerLabel(midnight, midnight)).toMatch(/^12:00/)
  // An unreadable moment is NaN, which fails `>= midnight` and ends in the empty default of
  // `missing`.
  expect([chatTimeLabel('chat 5', midnight), dateAndTimeLabel(null, 'soon')]).toEqual(['', 'soon'])
})

it('follows a traveller from one time zone into the next', () => {
  const moment = '2026-07-01T22:30:00Z'
  try {
    for (const [zone, day, time, named] of [
      ['America/New_York', 'Jul 1, 2026', '6:30 PM', 'July 1, 2026 at 6:30 PM EDT'],
      ['Asia/Tokyo', 'Jul 2, 2026', '7:30 AM', 'July 2, 2026 at 7:30 AM GMT+9'],
      ['Asia/Kolkata', 'Jul 2, 2026', '4:00 AM', 'July 2, 2026 at 4:00 AM GMT+5:30'],
    ] as const) {
      // The formats are kept from the first zone on; only the shift by the current offset can move
      // 22:30 UTC to 6:30 PM, then to 7:30 AM.
      vi.stubEnv('TZ', zone)
      const told = [dateLabel(moment), clockLabel(moment), readableDate(moment)]
      // `Intl` may put a narrow no-break space before AM or PM.
      expect(told.map(text => text.replace(/\s/g, ' '))).toEqual([day, time, named])
      // A day is the same everywhere, also from the time before there were time zones.
      expect([dateLabel('2026-07-01'), bookDayLabel('1890-07-01')]).toEqual(['Jul 1, 2026', 'Jul 1, 1890'])
    }
  } finally {
    // Also after a failed expectation, or later tests would run in the stubbed zone.
    vi.unstubAllEnvs()
  }
})
