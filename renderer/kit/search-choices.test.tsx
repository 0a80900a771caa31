// @vitest-environment jsdom
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { SearchChoices } from './search-choices.tsx'

afterEach(cleanup)

beforeEach(() => {
  picked = []
  // jsdom has no scrollIntoView, and SearchChoices calls it when an arrow key moves the mark;
  // without this stub those presses would throw.
  Element.prototype.scrollIntoView = () => undefined
})
let answer: (items: string[]) => void
let picked: string[]

/** Empties itself when something is picked, as the search for products does. */
const Products = () => {
  const [text, setText] = useState('')
  const [open, setOpen] = useState(false)
  const [found, setFound] = useState<{ text: string; items: string[] }>({ text: '', items: ['Lamp', 'Mug'] })
  // Set anew on each render, so an answer counts for the text then in the field. After 'Mug' is
  // typed, the found text is still '', which keeps `waiting` true until the answer.
  answer = items => setFound({ text, items })
  return (
    <SearchChoices
      label="Add a product"
      placeholder=""
      text={text}
      open={open}
      items={found.items}
      keyOf={item => item}
      row={item => ({ title: item })}
      emptyText="None"
      waiting={found.text !== text}
      onText={next => {
        setText(next)
        setOpen(true)
      }}
      onOpen={() => setOpen(true)}
      onClose={() => setOpen(false)}
      onPick={item => {
        picked.push(item)
        setOpen(false)
        setText('')
      }}
    />
  )
}

// The steps run after 'Mug' is typed; then come the items answered and what is picked. 'Enter' and
// 'leave' are events, any other step is typed as the field's new text.
it.each<[string, string[], string[], string[]]>([
  ['the only match', ['Enter'], ['Mug'], ['Mug']],
  ['it once, however often Enter was pressed', ['Enter', 'Enter'], ['Mug'], ['Mug']],
  ['none of several', ['Enter'], ['Mug', 'Mug tree'], []],
  ['nothing without Enter', [], ['Mug'], []],
  ['nothing for another text', ['Enter', 'Mug t'], ['Mug tree'], []],
  ['nothing once the field was left', ['Enter', 'leave'], ['Mug'], []],
])('takes %s when the search has answered', (_name, steps, items, taken) => {
  render(<Products />)
  const field = screen.getByRole('combobox')
  for (const step of ['Mug', ...steps]) {
    if (step === 'Enter') fireEvent.keyDown(field, { key: step })
    else if (step === 'leave') fireEvent.blur(field)
    else fireEvent.change(field, { target: { value: step } })
  }
  expect(picked).toEqual([])
  act(() => answer(items))
  expect(picked).toEqual(taken)
  if (taken.length === 0) return
  // A late press finds the field empty.
  fireEvent.keyDown(field, { key: 'Enter' })
  // Picking closed the list, so that press started no wait; had it done so, this lone item would
  // be picked too.
  act(() => answer(['Lamp']))
  expect(picked).toEqual(taken)
})

it('takes once what is clicked while Enter waits, also where there is nothing else', () => {
  render(<Products />)
  act(() => answer(['Lamp']))
  const field = screen.getByRole('combobox')
  fireEvent.change(field, { target: { value: 'La' } })
  fireEvent.keyDown(field, { key: 'Enter' })
  // The click empties and closes the field. Its text '' then equals the found one again, so only
  // the closed list keeps the pending Enter from picking the lone Lamp a second time.
  fireEvent.click(screen.getByRole('option'))
  expect(picked).toEqual(['Lamp'])
})

// Lamp counts as the first while the answer is out, so ArrowDown marks Mug. An answer of Kettle
// and Pot lacks Mug: Enter then finds no active item, picks nothing and clears the mark, which
// falls to Kettle for a second Enter.
it.each<[string, string[], string[], string[]]>([
  ['nothing while the items still are those of another text', ['ArrowDown', 'Enter'], ['Kettle', 'Mug'], []],
  ['nothing in the place of what was marked among those', ['ArrowDown', 'answer', 'Enter'], ['Kettle', 'Pot'], []],
  ['the first one with a second press', ['ArrowDown', 'answer', 'Enter', 'Enter'], ['Kettle', 'Pot'], ['Kettle']],
  ['the only match in its place', ['ArrowDown', 'answer', 'Enter'], ['Kettle'], ['Kettle']],
  [
    'what was marked, as soon as it was found for the text',
    ['ArrowDown', 'answer', 'Enter'],
    ['Kettle', 'Mug'],
    ['Mug'],
  ],
  ['what is marked after that', ['ArrowDown', 'answer', 'ArrowDown', 'Enter'], ['Kettle', 'Pot'], ['Kettle']],
])('takes %s by Enter', (_name, steps, items, taken) => {
  render(<Products />)
  const field = screen.getByRole('combobox')
  fireEvent.change(field, { target: { value: 'e' } })
  for (const step of steps) {
    if (step === 'answer') act(() => answer(items))
    else fireEvent.keyDown(field, { key: step })
  }
  expect(picked).toEqual(taken)
})

it.each([
  ['the first', 'Lamp'],
  ['the one that was marked', 'Mug'],
])('takes %s by Enter, although another has come in before it', (_name, marked) => {
  render(<Products />)
  const field = screen.getByRole('combobox')
  fireEvent.focus(field)
  fireEvent.mouseMove(screen.getByRole('option', { name: marked }))
  // The mark is kept by key, not by position, so it stays with its item when Kettle comes in at
  // index 0.
  act(() => answer(['Kettle', 'Lamp', 'Mug']))
  fireEvent.keyDown(field, { key: 'Enter' })
  expect(picked).toEqual([marked])
})
