/*
 * Checks how invoice lines are added, changed, judged, summed up and prepared for sending. The
 * functions take an array of lines and give back a new one or a result, so calls can be nested
 * without any setup. One product and a builder with acceptable defaults serve all cases, and each
 * case names only what differs.
 */
import { expect, it } from 'vitest'
import {
  addItem,
  blockedLines,
  changeUnit,
  draftTotals,
  type InvoiceDraftLine,
  moveLines,
  type ProductOption,
  sentLine,
  updateLine,
} from './draft-lines.ts'

const tray: ProductOption = {
  itemCode: 'TRAY',
  itemName: 'Cable tray',
  itemGroup: '',
  stockUom: 'Nos',
  units: [
    { uom: 'Nos', conversionFactor: 1, rate: 18.2 },
    { uom: 'Box', conversionFactor: 10, rate: 182 },
  ],
}
/**
 * Lines share the key “a” unless told otherwise, so a second line gets its own key where lines
 * should be distinct.
 */
const line = (changes: Partial<InvoiceDraftLine> = {}): InvoiceDraftLine => ({
  ...tray,
  key: 'a',
  quantity: 1,
  uom: 'Nos',
  rate: 1,
  discountPercentage: 0,
  ...changes,
})
const facts = (lines: InvoiceDraftLine[]) => lines.map(({ quantity, uom, rate }) => [quantity, uom, rate])

it('counts a product up on its line in the usual unit only', () => {
  let lines = addItem(addItem([], tray, '7'), tray, '7')
  expect(facts(lines)).toEqual([[2, 'Nos', 18.2]])
  // The change of unit keeps the quantity of 2 and takes the Box price of 182. No line in Nos is
  // left to count up, so the product gets a new one.
  lines = addItem(changeUnit(lines, lines[0]?.key ?? '', 'Box', false), tray, '')
  expect(facts(lines)).toEqual([
    [2, 'Box', 182],
    [1, 'Nos', 18.2],
  ])
  // An empty location is kept as no warehouse, not as an empty string.
  expect(lines.map(({ warehouse }) => warehouse)).toEqual(['7', undefined])
  expect(new Set(lines.map(({ key }) => key)).size).toBe(2)
  // A product without units falls back to its stock unit at a rate of 0, whereas a unit without a
  // price gives NaN, which blocks saving until a rate is entered.
  expect(facts(addItem([], { ...tray, units: [] }, ''))).toEqual([[1, 'Nos', 0]])
  const unpriced = addItem([], { ...tray, units: [{ uom: 'Nos', conversionFactor: 1 }] }, '')
  expect(facts(unpriced)).toEqual([[1, 'Nos', Number.NaN]])
  expect(blockedLines(unpriced)).toBe('Correct the marked number to continue.')
  // The product has no price for this unit, so the line keeps its rate of 5.
  expect(facts(changeUnit([line({ rate: 5 })], 'a', 'Pallet', false))).toEqual([[1, 'Pallet', 5]])
})

// The two discounted lines come to 6e14 net, yet are refused because their gross amounts add up to
// 1.2e15. NaN fails every comparison, so it has to be caught as “not at least 0”. The 100 lines
// may share a key, as only their number and values are judged.
it.each([
  ['none', [], false],
  ['free of charge', [line({ rate: 0 })], true],
  ['no quantity', [line({ quantity: 0 })], false],
  ['the largest quantity', [line({ quantity: 999_999_999_999 })], true],
  ['one more than that', [line({ quantity: 1_000_000_000_000 })], false],
  ['no number', [line({ rate: Number.NaN })], false],
  ['no number for a discount', [line({ discountPercentage: Number.NaN })], false],
  ['a line too large', [line({ quantity: 2, rate: 600_000_000_000_000 })], false],
  [
    'a sum too large before its discounts',
    [line({ rate: 6e14, discountPercentage: 50 }), line({ key: 'b', rate: 6e14, discountPercentage: 50 })],
    false,
  ],
  ['100 lines', Array.from({ length: 100 }, () => line()), true],
  ['101 lines', Array.from({ length: 101 }, () => line()), false],
])('judges lines: %s', (_name, lines, valid) => {
  expect(blockedLines(lines) === '').toBe(valid)
})

it('estimates the totals', () => {
  // The lines come to 600 and 400, together 1000. A discount of 10% takes off 100, and 18% of the
  // remaining 900 is 162, which makes 1062.
  const lines = [line({ quantity: 2, rate: 300 }), line({ key: 'b', rate: 500, discountPercentage: 20 })]
  expect(draftTotals(lines, 10, 18)).toEqual({ subtotal: 1000, discount: 100, tax: 162, total: 1062, taxRate: 18 })
  expect(draftTotals([], 250, 18).total).toBe(0)
})

it('sends what the server knows by its key, and nothing that it does not ask for', () => {
  const stored = line({ sourceKey: 'row1', warehouse: 'Depot', description: 'Grey' })
  const [changed = stored] = updateLine([stored], 'a', { quantity: 3 })
  const sent = { itemCode: 'TRAY', quantity: 3, uom: 'Nos', rate: 1, discountPercentage: 0 }
  // The line's own warehouse goes before the general one, and its source key is sent in an update
  // only.
  expect(sentLine(changed, 'Main', true)).toEqual({ ...sent, key: 'row1', warehouse: 'Depot', description: 'Grey' })
  expect(sentLine(changed, 'Main', false)).toEqual({ ...sent, warehouse: 'Depot', description: 'Grey' })
  // Products may bring along more than an invoice takes.
  expect(sentLine(line({ description: 'd'.repeat(2001) }), 'Main', false)).not.toHaveProperty('description')
  // Moving to an empty location clears the warehouse, so “Main” steps in. Without a source key,
  // even an update sends the line as a new one.
  const [moved = stored] = moveLines([line({ warehouse: 'Depot' })], '')
  expect(sentLine(moved, 'Main', true)).toEqual({ ...sent, quantity: 1, warehouse: 'Main' })
})
