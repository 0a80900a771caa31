/*
 * Compares the formatters and the CSV writer with exact strings. The table's formatters run while
 * the tests are collected, so one that throws stops the collection instead of failing its own row.
 */
import { describe, expect, it } from 'vitest'
import { createCsv } from './csv.ts'
import {
  formatDashboardMoney,
  formatDocumentMoney,
  formatLineCell,
  formatMoney,
  formatNumber,
  formatQuantity,
} from './number-format.ts'

describe('numbers', () => {
  // 55.5 plus 5 % is stored just under 58.275; the document formatter's added 0.000001 lifts it to
  // 58.28, while 58.2749 stays at 58.27. `formatNumber` adds nothing, so 1.005 becomes "1.00" and
  // then "1". "total_qty" counts as money because that pattern is tested first.
  it.each([
    [formatMoney(1234.5, ' usd '), 'usd 1,235'],
    [formatMoney('12', 'USD'), 'USD 0'],
    [formatMoney(-0.4, 'USD'), 'USD -0'],
    [formatMoney(-2.5), '-3'],
    [formatMoney(5, ''), '5'],
    [formatMoney(1234567.8, 'USD', 2, 0), 'USD 1,234,567.8'],
    [formatDocumentMoney(55.5 + (55.5 * 5) / 100, 'AED'), 'AED 58.28'],
    [formatDocumentMoney(3 * 0.335 - 1.01, 'AED'), 'AED -0.01'],
    [formatDocumentMoney(58.2749, 'AED'), 'AED 58.27'],
    [formatDocumentMoney(1.0005, 'OMR'), 'OMR 1.001'],
    [formatDocumentMoney(2.5, 'JPY'), 'JPY 3'],
    [formatDocumentMoney(0, 'AED'), 'AED 0.00'],
    [formatDocumentMoney(999_999_999_999_999, 'OMR'), 'OMR 999,999,999,999,999.000'],
    [formatDashboardMoney(0.00004, 'USD'), 'USD 0.00'],
    [formatDashboardMoney(2, 'KWD'), 'KWD 2.000'],
    [formatDashboardMoney(1234.56789, 'USD'), 'USD 1,234.5679'],
    [formatDashboardMoney(1234.5, 'JPY'), 'JPY 1,234.5'],
    [formatNumber(1234.565), '1,234.57'],
    [formatNumber(1.005), '1'],
    [formatNumber(1e21, 0), '1,000,000,000,000,000,000,000'],
    [formatQuantity(0.0004), '0'],
    [formatQuantity('3'), '—'],
    [formatLineCell('total_qty', 3, 'USD'), 'USD 3.00'],
    [formatLineCell('amount', 0.35 * 24.5, 'USD'), 'USD 8.58'],
    [formatLineCell('qty', 2.5, 'USD'), '2.5'],
    [formatLineCell('qty_sold', 1.23456, 'USD'), '1.23'],
    [formatLineCell('note', '  ', 'USD'), '—'],
    [formatLineCell('stocked', false), 'No'],
  ])('writes %s', (written, expected) => {
    expect(written).toBe(expected)
  })
})

describe('CSV', () => {
  it('keeps texts from acting as formulas and numbers as they are', () => {
    // These are eight cells of one row. Null and NaN leave their places bare, while the empty text
    // is written as a quoted pair; the number -5 gets no apostrophe, unlike the text.
    const cells = ['=1+1', ' -5', -5, 'a "b"\nc', null, '', 1e21, Number.NaN]
    expect(createCsv(['A'], [cells])).toBe('\uFEFF"A"\r\n"\'=1+1","\' -5",-5,"a ""b""\r\nc",,"",1e+21,')
  })
})
