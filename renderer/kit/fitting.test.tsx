/*
 * Checks how a field and a text area keep typed or pasted text within ten characters, and which
 * note they show. A small stateful component holds the text; a helper puts in a text with a marked
 * caret, fires the event and reads back text, caret and note. The last three tests turn to
 * pasting, stored line breaks and a note whose text has been replaced.
 */
import { cleanup, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, expect, it } from 'vitest'
import { linesOrEmpty, textOrEmpty } from '../../shared/requests/shapes.ts'
import { TextArea, TextField } from './field.tsx'

afterEach(cleanup)

const Lamp = ({ stored = '', lines = false }) => {
  const [value, setValue] = useState(stored)
  const common = { label: 'Lamp', value }
  return lines ? (
    <TextArea {...common} limits={linesOrEmpty(10)} onChange={event => setValue(event.target.value)} />
  ) : (
    <TextField {...common} limits={textOrEmpty(10)} onChange={event => setValue(event.target.value)} />
  )
}

/** What the field holds after the text has become this one, with the caret at the "|". */
const typed = (text: string) => {
  const field = screen.getByLabelText<HTMLInputElement>('Lamp')
  const caret = text.indexOf('|')
  const value = text.replace('|', '')
  // As the browser does it: the text first, then the event.
  Object.getOwnPropertyDescriptor(Object.getPrototypeOf(field), 'value')?.set?.call(field, value)
  // Setting the value moves the caret, and the fitting reads it during the event, so it is placed
  // between the two.
  field.setSelectionRange(caret, caret)
  fireEvent.input(field)
  const { value: held, selectionStart: at } = field
  // Without a paragraph the second entry is undefined, which stands for no note.
  return [`${held.slice(0, at ?? 0)}|${held.slice(at ?? 0)}`, document.querySelector('p')?.textContent]
}

const full = 'No more than 10 characters fit here.'
const cleaned = 'Tabs and line breaks became blanks.'

// In the third case 11 characters meet room for 10: the 7 after the caret stay, 3 are left for
// "012x", so the x goes. The emoji takes two units and is dropped whole, leaving 9. A stored text
// of 13 raises the room to 13, so 12 pass.
it.each<[string, object, string, string, string | undefined]>([
  ['a text that fits', {}, 'Desk lamp|', 'Desk lamp|', undefined],
  ['a long paste', {}, 'A very long lamp|', 'A very lon|', full],
  ['a letter in the middle of a full field', { stored: '0123456789' }, '012x|3456789', '012|3456789', full],
  ['half a character', {}, '012345678😀|', '012345678|', full],
  ['a pasted tab', {}, 'A\tlamp|', 'A lamp|', cleaned],
  ['a tab where lines are allowed', { lines: true }, 'A\tl\n\f|', 'A\tl\n |', cleaned],
  [
    'a stored text that was longer and becomes shorter',
    { stored: '0123456789abc' },
    '0123456789ab|',
    '0123456789ab|',
    undefined,
  ],
])('%s', (_, props, text, held, note) => {
  render(<Lamp {...props} />)
  expect(typed(text)).toEqual([held, note])
})

it('has nothing against a copied cell, which ends with a line break', () => {
  render(<Lamp />)
  // The closing break is dropped before measuring, so exactly 10 remain and the browser may paste
  // by itself: true means the default wasn't prevented.
  const clipboardData = { getData: () => '0123456789\r\n' }
  expect(fireEvent.paste(screen.getByLabelText('Lamp'), { clipboardData })).toBe(true)
})

it('keeps the words of stored lines apart in a field of one line', () => {
  // An input of one line drops line breaks from its value, which would leave "Desklamp".
  render(<Lamp stored={'Desk\nlamp'} />)
  expect(screen.getByLabelText<HTMLInputElement>('Lamp').value).toBe('Desk lamp')
})

it('says nothing of a text that is there no more', () => {
  const field = (value: string) => <TextField label="Lamp" value={value} limits={textOrEmpty(10)} onChange={() => {}} />
  const { rerender } = render(field('0123456789'))
  // The cut text equals the value still held, so the note shows until another value comes in.
  typed('0123456789x|')
  expect(screen.queryByText(full)).not.toBeNull()
  rerender(field(''))
  expect(screen.queryByText(full)).toBeNull()
})
