import { expect, it } from 'vitest'
import { type DrawnRow, drawnRows, scrolledTo, type View } from './drawn-rows.ts'

const rows = Array.from({ length: 1_000 }, (_, index) => ({ id: `row ${index}` }))
const inView = 10
const at = (row: number, by: View['by'] = 'rest', focused: string | null = null) => ({
  view: { top: row, by },
  inView,
  focused,
})
const indexes = (drawn: readonly DrawnRow[]) => drawn.map(({ index }) => index)
const elements = (drawn: readonly DrawnRow[]) => drawn.map(({ element }) => element)
const sorted = (numbers: readonly number[]) => numbers.toSorted((one, other) => one - other)

it('gives rows that come into view the elements of those that left it, and moves none while it is scrolled', () => {
  const now = drawnRows(rows, at(40), [])
  const next = drawnRows(rows, at(44, 'scrolling'), now)
  expect(elements(next)).toEqual(elements(now))
  expect(sorted(indexes(next))).toEqual(indexes(drawnRows(rows, at(44), next)))
  for (const row of next) {
    const before = now.find(({ id }) => id === row.id)
    expect(before?.element ?? row.element).toBe(row.element)
  }
  expect(indexes(drawnRows(rows, at(500, 'leap'), next)).length).toBeLessThan(next.length)
})

it('keeps the row with the focus, and gives its element to no other once its record is gone', () => {
  const now = drawnRows(rows, at(0, 'rest', 'row 3'), [])
  const far = drawnRows(rows, at(500, 'leap', 'row 3'), now)
  expect(far.find(({ id }) => id === 'row 3')?.element).toBe(3)
  const without = rows.filter(({ id }) => id !== 'row 3')
  expect(elements(drawnRows(without, at(500, 'leap', 'row 3'), far))).not.toContain(3)
})

it.each<[string, number, View, View]>([
  ['a few rows', 46, { top: 40, by: 'rest' }, { top: 44, by: 'scrolling' }],
  ['less than a step', 43, { top: 40, by: 'rest' }, { top: 40, by: 'rest' }],
  ['a leap', 95, { top: 40, by: 'scrolling' }, { top: 95, by: 'leap' }],
  ['a little after a leap', 97, { top: 95, by: 'leap' }, { top: 96, by: 'scrolling' }],
])('is scrolled by %s', (_name, row, before, after) => {
  expect(scrolledTo(row, before, inView)).toEqual(after)
})
