/*
 * Checks that a keystroke and a menu accelerator end up as the same text, because that text is the
 * key under which a menu's action is found. Made-up keystrokes go through `combination`, and a
 * small menu goes through `menuKeys`.
 */
import { expect, it, vi } from 'vitest'
import { combination, type Keystroke, menuKeys } from './keys.ts'

const stroke = (key: string, held = '', code = ''): Keystroke => ({
  key,
  code,
  ctrlKey: held.includes('c'),
  altKey: held.includes('a'),
  shiftKey: held.includes('s'),
  metaKey: held.includes('m'),
})

// The Cyrillic letter isn't in `letters`, so the key's place decides: the fourth character of
// 'KeyS' gives S.
it.each([
  [stroke('s', 'c'), 'Control+S'],
  [stroke('I', 'cs'), 'Control+Shift+I'],
  [stroke('ы', 'c', 'KeyS'), 'Control+S'],
  [stroke('+', 'cs'), 'Control+Plus'],
  [stroke('=', 'c'), 'Control+Plus'],
  [stroke('-', 'c'), 'Control+Minus'],
  [stroke('F5'), 'F5'],
  [stroke('Escape', 's'), 'Shift+Escape'],
  [stroke('ArrowLeft', 'a'), 'Alt+ArrowLeft'],
])('writes %j as %s', (event, text) => {
  expect(combination(event)).toBe(text)
})

it('finds the keys of the whole menu, whatever the order of an accelerator', () => {
  const [first, second] = [vi.fn(), vi.fn()]
  // The quit role claims Control+Q first, so `second` gets no entry.
  const keys = menuKeys([
    { label: 'File', submenu: [{ label: 'New', accelerator: 'Shift+Control+N', click: first }, { role: 'quit' }] },
    { label: 'Again', accelerator: 'Control+Q', click: second },
    { type: 'separator' },
  ])
  expect([...keys]).toEqual([
    ['Control+Shift+N', first],
    ['Control+Q', 'quit'],
  ])
})
