/*
 * Checks how the row list behaves under scrolling: which elements are taken again, where the focus
 * stays, and that document order comes back at rest. Both tests draw the same thousand rows as
 * plain buttons that spread the given place, so a row's position can be read back from
 * `data-index`. Scrolling is played by faking the measured top edge and then firing the event.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { afterEach, expect, it, vi } from 'vitest'
import { RecordRows } from './index.ts'

afterEach(() => {
  cleanup()
  vi.restoreAllMocks()
})

const rows = Array.from({ length: 1_000 }, (_, index) => ({ id: `row ${index}` }))
const list = (shown: { id: string }[]) => (
  <RecordRows rows={shown}>
    {({ id }, place) => (
      <button type="button" {...place}>
        {id}
      </button>
    )}
  </RecordRows>
)
/**
 * The list divides how far its group lies above the window by a row height of 64: for row 500 the
 * faked top is -32000, which gives 500 again.
 */
const scrollTo = (row: number) => {
  vi.spyOn(Element.prototype, 'getBoundingClientRect').mockReturnValue({ top: -64 * row } as DOMRect)
  fireEvent.scroll(document)
}

it('takes elements again as it scrolls, but never the one with the focus', () => {
  const { rerender } = render(list(rows))
  const [first, second] = ['row 0', 'row 1'].map(name => screen.getByText(name))
  first?.focus()
  scrollTo(500)
  expect(screen.getByText('row 505')).toBeDefined()
  expect(screen.getAllByRole('button').length).toBeLessThan(40)
  expect([document.activeElement, first?.textContent]).toEqual([first, 'row 0'])
  expect(second?.isConnected).toBe(true)
  expect(second?.textContent).not.toBe('row 1')

  // The record is gone: an Enter must not open another in its place.
  rerender(list(rows.slice(1)))
  expect(document.activeElement).toBe(document.body)
})

it('has its rows in order for the keyboard once it stands still', async () => {
  render(list(rows))
  // Each scroll restarts the 150 ms rest timer, so order can only be expected some time after the
  // last jump.
  for (const row of [8, 24, 500, 492]) scrollTo(row)
  const shown = () => screen.getAllByRole('button').map(button => Number(button.dataset.index))
  expect(shown()).toContain(492)
  await vi.waitFor(() => expect(shown()).toEqual(shown().toSorted((one, other) => one - other)))
  expect(shown()).toContain(491)
})
