/*
 * Pins down how amounts, quantities and counts are written, and which texts are refused.
 */
import { expect, it } from 'vitest'
import { formatPerformanceValue, type PerformanceUnit } from './performance-value.ts'

// At scale 2, 1.005 keeps the digits 100; the 5 after them adds one, which gives 101 and so -1.01.
it.each<[string, PerformanceUnit, number, string]>([
  ['1234567.891', 'money', 2, 'EUR 1,234,567.89'],
  ['2.5', 'money', 0, 'EUR 3'],
  ['-1.005', 'money', 2, 'EUR -1.01'],
  ['-0.001', 'money', 2, 'EUR 0.00'],
  ['0.999', 'money', 2, 'EUR 1.00'],
  ['123456789012345678901234567890.5', 'money', 3, 'EUR 123,456,789,012,345,678,901,234,567,890.500'],
  ['1500.2500', 'quantity', 2, '1,500.25'],
  ['1500.000', 'count', 2, '1,500'],
])('writes %s as %s of scale %i', (value, unit, scale, text) => {
  expect(formatPerformanceValue(value, unit, { code: 'EUR', scale })).toBe(text)
})

// `Number` would read the first two as 100000 and 7.
it.each(['1e5', '007', '', 'NaN'])('refuses %j', value => {
  expect(() => formatPerformanceValue(value, 'count', { code: '', scale: 0 })).toThrow('incomplete performance data')
})
