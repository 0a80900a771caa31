/*
 * Checks when the list of chats opens, gives way and closes, by driving useRail through a small
 * page with a menu and a select on it. The state is read from aria-expanded on the button. The
 * window's width carries over from test to test, so each sets its own before it renders: the hook
 * reads it for its first state, and later needs a resize event to notice a change.
 */
import { cleanup, fireEvent, render, screen, waitFor } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, expect, it } from 'vitest'
import { Menu, MenuItem, SelectField } from '../../kit/index.ts'
import { useRail } from './rail-place.ts'

const Page = () => {
  const { open, toggle, flip } = useRail()
  const [menu, setMenu] = useState(false)
  return (
    <>
      <button ref={toggle} type="button" aria-expanded={open} onClick={flip}>
        Chats
      </button>
      <Menu open={menu} onOpenChange={setMenu} trigger={<button type="button">Persona</button>}>
        <MenuItem onSelect={() => undefined}>Plain words</MenuItem>
      </Menu>
      <SelectField label="Voice" value="a" choices={[{ value: 'a', label: 'Clara' }]} onChange={() => undefined} />
    </>
  )
}
const toggle = () => screen.getByRole('button', { name: 'Chats' })
const isOpen = () => toggle().getAttribute('aria-expanded')

afterEach(cleanup)

// The breakpoint itself still counts as narrow, so 1000 starts closed and 1001 open.
it.each([
  [1000, 'false'],
  [1001, 'true'],
])('in a window of %i px the chats are shown at first: %s', (width, open) => {
  window.innerWidth = width
  render(<Page />)
  expect(isOpen()).toBe(open)
})

it('makes room for the conversation in a window that becomes narrow, and comes back with the room', () => {
  const resize = (width: number) => {
    window.innerWidth = width
    fireEvent(window, new Event('resize'))
    return isOpen()
  }
  window.innerWidth = 1440
  render(<Page />)
  expect([resize(900), resize(1440)]).toEqual(['false', 'true'])
  // Narrow and wide each remember their own state. The click opens the narrow one, and the wide
  // one was open all along.
  resize(900)
  fireEvent.click(toggle())
  expect([isOpen(), resize(1440)]).toEqual(['true', 'true'])
})

it('closes by Escape, but after the menu that is open above it', async () => {
  window.innerWidth = 1440
  render(<Page />)
  fireEvent.click(screen.getByRole('button', { name: 'Persona' }))
  // The menu is still in the page when the capture listener looks, so this key is left to it and
  // the chats stay open.
  fireEvent.keyDown(await screen.findByRole('menu'), { key: 'Escape' })
  expect([screen.queryByRole('menu'), isOpen()]).toEqual([null, 'true'])
  fireEvent.keyDown(document.body, { key: 'Escape' })
  expect(isOpen()).toBe('false')
  expect(document.activeElement).toBe(toggle())
})

it('closes by Escape also after a choice on the page was used, whose list stays there unseen', async () => {
  window.innerWidth = 1440
  render(<Page />)
  // Focus is enough to put the select's list into the page. As it stays hidden, it must not keep
  // Escape from the chats.
  fireEvent.focus(screen.getByRole('combobox', { name: 'Voice' }))
  await waitFor(() => expect(document.querySelector('[role=listbox]')).not.toBeNull())
  fireEvent.keyDown(document.body, { key: 'Escape' })
  expect(isOpen()).toBe('false')
})
