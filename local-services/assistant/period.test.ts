/*
 * Checks periodIn against a fixed today, so the expected dates hold on whatever day the tests run.
 * Each row pairs a phrase with the first and last day it must give; the period's name is not
 * compared.
 */
import { expect, it } from 'vitest'
import { periodIn } from './period.ts'

// A Thursday.
const today = '2026-03-12'

// April gives 2025 because on 12 March 2026 that year's April has not begun, while March has and
// gives its whole month.
it.each([
  ['sales yesterday', '2026-03-11', '2026-03-11'],
  ['this week', '2026-03-09', '2026-03-12'],
  ['Last week?', '2026-03-02', '2026-03-08'],
  ['last month', '2026-02-01', '2026-02-28'],
  ['last quarter', '2025-10-01', '2025-12-31'],
  ['this quarter', '2026-01-01', '2026-03-12'],
  ['last year', '2025-01-01', '2025-12-31'],
  ['in the last 30 days', '2026-02-11', '2026-03-12'],
  ['in March', '2026-03-01', '2026-03-31'],
  ['in April', '2025-04-01', '2025-04-30'],
  ['for February 2024', '2024-02-01', '2024-02-29'],
  ['this month against last month', '2026-03-01', '2026-03-12'],
  ['since December', '2025-12-01', '2026-03-12'],
  ['in 2025', '2025-01-01', '2025-12-31'],
])('%s', (text, from, to) => expect(periodIn(text, today)).toMatchObject({ from, to }))

// Here "may" is a verb, not the month.
it('says nothing where no time is named', () => expect(periodIn('How may we sell more?', today)).toBeNull())
