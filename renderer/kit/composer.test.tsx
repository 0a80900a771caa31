/*
 * Checks where the keyboard focus lands when rows of a composer table are removed by a held Enter
 * key.
 */
import { render, screen } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { useState } from 'react'
import { expect, it } from 'vitest'
import { ComposerRow, ComposerTable } from './composer.tsx'

const Things = () => {
  const [things, setThings] = useState(['Lamp', 'Desk', 'Chair'])
  return (
    <ComposerTable title="Things" text="" heads={[]} line="" foot={<button type="button">Add</button>}>
      {things.map(thing => (
        <ComposerRow key={thing}>
          <span role="cell">
            <button type="button" onClick={() => setThings(things.filter(one => one !== thing))}>
              {thing}
            </button>
          </span>
        </ComposerRow>
      ))}
    </ComposerTable>
  )
}

it('keeps the keys in the table when its rows are removed one by one', async () => {
  render(<Things />)
  screen.getByRole('button', { name: 'Desk' }).focus()
  // Desk's place 1 goes to Chair. With Chair gone no row has place 1, so the last one, Lamp, is
  // next. With Lamp gone the foot itself takes the focus; its text is Add.
  for (const next of ['Chair', 'Lamp', 'Add']) {
    // Held down, the key removes no other row, nor adds one after the last.
    await userEvent.keyboard('{Enter>5/}')
    expect(document.activeElement?.textContent).toBe(next)
  }
  // From the foot, one Tab reaches its button.
  await userEvent.tab()
  expect(document.activeElement).toBe(screen.getByRole('button', { name: 'Add' }))
})
