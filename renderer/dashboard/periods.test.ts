/*
 * Checks the period presets, their labels and their granularity together, in a zone with daylight
 * saving, because day arithmetic goes wrong most easily where a day has 23 or 25 hours. Each
 * preset is resolved to a from and to date, and those two feed all three functions under test. The
 * axis labels are tested apart, from plain strings.
 */
import { afterAll, beforeAll, expect, it } from 'vitest'
import { dashboardPulseGranularity } from '../../shared/dashboard-arithmetic.ts'
import { previousPeriodLabel, selectedPeriodLabel } from '../kit/index.ts'
import { presetRange } from '../shell/index.ts'
import { axisLabels } from './periods.ts'

const zone = process.env.TZ
// The clocks go forward on 9 March and back on 2 November 2025.
beforeAll(() => {
  process.env.TZ = 'America/New_York'
})
afterAll(() => {
  // Assigning undefined to an environment variable would store the text "undefined", so an unset
  // zone has to be deleted.
  if (zone === undefined) delete process.env.TZ
  else process.env.TZ = zone
})

// The previous period ends the day before the selected one starts and has as many days: Mar 1–31
// has 31, and so has Jan 29–Feb 28.
it.each([
  ['today', '2025-03-12', 'Mar 12', 'Mar 11', 'hour'],
  ['yesterday', '2025-03-10', 'Mar 9', 'Mar 8', 'hour'],
  ['last_7_days', '2025-03-12', 'Mar 6–12', 'Feb 27–Mar 5', 'day'],
  ['last_30_days', '2025-03-12', 'Feb 11–Mar 12', 'Jan 12–Feb 10', 'day'],
  ['this_week', '2025-03-12', 'Mar 10–12', 'Mar 7–9', 'day'],
  ['last_week', '2025-03-12', 'Mar 3–9', 'Feb 24–Mar 2', 'day'],
  ['last_week', '2025-11-05', 'Oct 27–Nov 2', 'Oct 20–26', 'day'],
  ['this_month', '2025-03-31', 'Mar 1–31', 'Jan 29–Feb 28', 'day'],
  ['last_month', '2025-03-12', 'Feb 1–28', 'Jan 4–31', 'day'],
  ['this_year', '2025-03-12', 'Jan 1–Mar 12', 'Oct 22–Dec 31', 'month'],
  ['last_7_days', '2025-01-03', 'Dec 28, 2024–Jan 3, 2025', 'Dec 21–27', 'day'],
])('%s on %s is %s, after %s', (preset, today, selected, previous, granularity) => {
  // 240 minutes behind UTC is New York in summer time, which proves that the zone took effect
  // before any date is judged.
  expect(new Date('2025-03-09T12:00').getTimezoneOffset()).toBe(240)
  // Late in the evening the day in UTC is already the next one.
  const { from, to } = presetRange(preset, new Date(`${today}T23:30`))
  expect(selectedPeriodLabel(from, to)).toBe(selected)
  expect(previousPeriodLabel(from, to)).toBe(previous)
  expect(dashboardPulseGranularity(from, to)).toBe(granularity)
})

it('has no name for a period with an empty date', () => {
  expect(selectedPeriodLabel('', '2025-03-12')).toBe('Selected period')
  expect(previousPeriodLabel('2025-03-12', '')).toBe('')
})

// Years appear only when the labels span more than one. Labels that are not a year with a month
// come back unchanged.
it.each([
  [
    ['2025-03-01', '2025-03-02'],
    ['Mar 1', 'Mar 2'],
  ],
  [
    ['2025-01', '2025-02'],
    ['Jan', 'Feb'],
  ],
  [
    ['2024-12', '2025-01'],
    ['Dec 2024', 'Jan 2025'],
  ],
  [
    ['09:00', '2025', 'Week 3'],
    ['09:00', '2025', 'Week 3'],
  ],
])('writes the axis %j as %j', (labels, written) => {
  expect(axisLabels(labels)).toEqual(written)
})
