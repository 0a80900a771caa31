import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, expect, it, vi } from 'vitest'
import { DetailFrame } from './index.ts'

afterEach(cleanup)

const onClose = vi.fn<() => void>()
const frame = (locked = false) => (
  <DetailFrame kind="Item" label="Item" title="Lamp" id="L" fullPage={false} locked={locked} onClose={onClose}>
    <button type="button">First</button>
    <div role="alertdialog">
      <button type="button">Nested</button>
    </div>
    <button type="button">Last</button>
  </DetailFrame>
)
const focused = () => document.activeElement?.textContent || document.activeElement?.getAttribute('aria-label')

it('keeps the focus in the drawer, and closes only on what is meant for it', async () => {
  const user = userEvent.setup()
  onClose.mockReset()
  const { rerender } = render(frame())
  expect(focused()).toBe('Close details')
  await user.keyboard('{Shift>}{Tab}{/Shift}')
  expect(focused()).toBe('Last')
  await user.keyboard('{Tab}')
  expect(focused()).toBe('Close details')
  document.body.focus()

  fireEvent.keyDown(screen.getByText('Nested'), { key: 'Escape' })
  fireEvent.mouseDown(screen.getByText('First'))
  rerender(frame(true))
  fireEvent.keyDown(document.body, { key: 'Escape' })
  fireEvent.mouseDown(screen.getByRole('dialog').parentElement as HTMLElement)
  expect(onClose).not.toHaveBeenCalled()
  rerender(frame())
  fireEvent.keyDown(document.body, { key: 'Escape' })
  fireEvent.mouseDown(screen.getByRole('dialog').parentElement as HTMLElement)
  expect(onClose).toHaveBeenCalledTimes(2)
})

it('leaves the focus to a dialog that was opened while the record was on its way', () => {
  const page = (record: boolean) => (
    <>
      <div data-layer="">
        <input aria-label="Search" />
      </div>
      {record && frame()}
    </>
  )
  const { rerender } = render(page(false))
  screen.getByLabelText('Search').focus()
  rerender(page(true))
  expect(focused()).toBe('Search')
})
