import { expect, it } from 'vitest'
import { bookDayLabel, chatTimeLabel, dateAndTimeLabel, dateLabel, dividerLabel, planDayLabel } from './date-labels.ts'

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
  const before = new Date(midnight - 60_000).toISOString()
  expect(chatTimeLabel(before, midnight)).toBe('Feb 11')
  expect(dividerLabel(before, midnight)).toMatch(/^Feb 11.*11:59/)
  expect(dividerLabel(midnight, midnight)).toMatch(/^12:00/)
  expect([chatTimeLabel('chat 5', midnight), dateAndTimeLabel(null, 'soon')]).toEqual(['', 'soon'])
})
