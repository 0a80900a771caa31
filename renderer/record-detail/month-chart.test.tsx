/*
 * Draws the chart with two sets of heights and reads the labels of its value axis: whole heights
 * must give whole ticks, broken ones may give decimals.
 */
import { cleanup, render } from '@testing-library/react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { MonthChart } from './month-chart.tsx'

beforeEach(() => {
  // A test page has no layout, so the chart is told a size to draw itself in.
  vi.spyOn(Element.prototype, 'clientWidth', 'get').mockReturnValue(600)
  vi.spyOn(Element.prototype, 'clientHeight', 'get').mockReturnValue(200)
  vi.stubGlobal(
    'ResizeObserver',
    class {
      observe() {}
      disconnect() {}
    },
  )
})
afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

it.each([
  [
    [3, 2],
    ['0', '1', '2', '3', '4'],
  ],
  [
    [1.5, 1],
    ['0', '0.4', '0.8', '1.2', '1.6'],
  ],
])('labels the lines behind %j by what they stand for: %j', (heights, ticks) => {
  const { container } = render(
    <MonthChart
      label="Quantity sold"
      values={heights.map((height, place) => ({ month: `2026-0${place + 1}`, text: String(height), height }))}
    />,
  )
  const labels = [...container.querySelectorAll('.recharts-yAxis-tick-labels text')]
  expect(labels.map(({ textContent }) => textContent)).toEqual(ticks)
})
