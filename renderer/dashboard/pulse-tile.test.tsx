/*
 * Renders the trend chip and the sparkline by themselves and checks what a reader gets from them:
 * the text, the accessible name, the colour class and the exact path drawn.
 */
import { cleanup, render, screen } from '@testing-library/react'
import { afterEach, expect, it } from 'vitest'
import { Sparkline } from './sparkline.tsx'
import { TrendChip } from './trend-chip.tsx'

afterEach(cleanup)

// 0.05 is the smallest change that counts, as it is the first that rounds to 0.1; 0.04 would read
// as 0.0%.
it.each([
  [0.04, true, '—', 'No change against the previous period'],
  [null, true, '—', 'Previous-period comparison unavailable'],
  [0.05, true, '0.1%', 'Up'],
  [-12.34, true, '12.3%', 'Down'],
])('a change of %d is %s', (change, higherIsBetter, text, name) => {
  const { container } = render(<TrendChip change={change} higherIsBetter={higherIsBetter} />)
  expect(container.textContent).toBe(text)
  expect(screen.getByRole('img', { name })).toBeDefined()
})

it('welcomes falling costs', () => {
  const { container } = render(
    <>
      <TrendChip change={-3} higherIsBetter={false} />
      <TrendChip change={3} />
      <TrendChip change={3} higherIsBetter={false} />
    </>,
  )
  // Falling costs must look like rising income, and rising costs must not. Classes are compared
  // with each other, so their names don't matter.
  const [falling, rising, dearer] = Array.from(container.children, chip => chip.className)
  expect(falling).toBe(rising)
  expect(falling).not.toBe(dearer)
})

// Heights run from 23 for the lowest value to 3 for the highest; a flat series lies at 13.
it.each([
  [[5, 5, 5], 'Sales', 3, 'M0.0 13.0L48.0 13.0L96.0 13.0'],
  [[1, Number.NaN, 3], 'Sales', 2, 'M0.0 23.0L96.0 3.0'],
  [[7], 'Sales: 1 reported point', 1, 'M48 13h0'],
  [[Number.NaN], 'Sales: No activity', 0, null],
])('draws %j', (series, name, points, line) => {
  const { container } = render(<Sparkline series={series} label="Sales" />)
  expect(screen.getByRole('img', { name }).dataset.points).toBe(String(points))
  if (line) expect(container.querySelector(`path[d="${line}"]`)).not.toBeNull()
})
