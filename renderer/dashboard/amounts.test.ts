/*
 * Pins down, as tables of input and expected result, how the dashboard rounds, shortens and scales
 * its numbers, above all at the limits.
 */
import { expect, it } from 'vitest'
import {
  chartNumber,
  formatCompactMoney,
  marginOf,
  paymentProgress,
  progressLabel,
  signedCashflowScale,
  signedPercentLabel,
} from './amounts.ts'

// 99,999.6 is still below the limit for shortening and is only then rounded, hence the full
// "100,000".
it.each([
  [99_999.6, 'AED 100,000'],
  [123_456, 'AED 123.5K'],
  [1_234_567, 'AED 1.2M'],
  [-250_000, 'AED -250K'],
  [Number.NaN, 'AED 0'],
])('shortens %d to %s', (value, text) => {
  expect(formatCompactMoney(value, ' AED ')).toBe(text)
})

it.each([
  [9_999, '9,999'],
  [10_000, '10K'],
  [-2_500, '-2,500'],
  [0.25, '0.3'],
])('labels the tick %d %s', (value, text) => {
  expect(chartNumber(value)).toBe(text)
})

// The sign is taken before rounding, so -0.04 keeps its minus.
it.each([
  [35.25, '35.3%'],
  [-12, '-12.0%'],
  [-0.04, '-0.0%'],
  [0, '0.0%'],
  [null, '—'],
])('writes the margin %d as %s', (value, text) => {
  expect(signedPercentLabel(value)).toBe(text)
})

it.each([
  [-12, 100, -12],
  [-436, -184, null],
  [50, -100, null],
  [0, 0, null],
])('a profit of %d from a revenue of %d is a margin of %d', (profit, revenue, percent) => {
  expect(marginOf(profit, revenue)).toBe(percent)
})

it.each([
  [50, 0, '—', 0],
  [150, 100, '150%', 100],
  [-5, 100, '-5%', 0],
  [1, 200, '1%', 0.5],
])('%d paid of %d is %s', (paid, total, label, width) => {
  const progress = paymentProgress(paid, total)
  expect([progressLabel(progress.percent), progress.width]).toEqual([label, width])
})

// In the first case the peak is 1,200, a quarter of it 300, and the next round step 500. The axis
// then runs from -1 to 3 steps: -500 to 1,500.
it.each([
  [
    [1_200, 300, -450],
    [-500, 0, 500, 1_000, 1_500],
  ],
  [[1_000], [0, 500, 1_000]],
  [[-80], [-80, -60, -40, -20, 0]],
  [
    [0, Number.NaN],
    [-1, 0, 1],
  ],
  [[], [-1, 0, 1]],
])('%j fit on the axis %j', (values, ticks) => {
  expect(signedCashflowScale(values)).toEqual({ minimum: ticks[0], maximum: ticks.at(-1), ticks })
})
