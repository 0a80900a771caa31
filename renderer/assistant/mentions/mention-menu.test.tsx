/*
 * Tests the mention hook and its menu together through a small composer, with a mocked search and
 * fake timers. Each test writes a draft, lets time pass where a search has to run, and checks what
 * the menu shows, which names were chosen or how many Enter presses the menu left alone. `search`,
 * `chosen` and `sent` are shared by the module and set anew before each test.
 */
import { act, cleanup, createEvent, fireEvent, render, screen } from '@testing-library/react'
import { useState } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { VynAiReference } from '../../../shared/assistant/index.ts'
import type { WorkspaceFileItem } from '../../../shared/workspace-files.ts'
import { VynAiMentionMenu } from './mention-menu.tsx'
import { type SearchMentions, useMentionMenu } from './use-mention-menu.ts'

const file = (name: string): WorkspaceFileItem => ({
  name,
  fileName: `${name}.pdf`,
  isFolder: false,
  folder: 'Home',
  fileSize: 2048,
  modified: null,
})
const files = (count: number) => Array.from({ length: count }, (_, index) => file(`f${index}`))
let search = vi.fn<SearchMentions>()
let chosen: string[] = []
let sent = 0

const mentioned: VynAiReference = {
  kind: 'file',
  source: 'vyn_pos',
  id: '7',
  path: 'Price list.csv',
  name: 'Price list.csv',
}

const Composer = () => {
  const [draft, setDraft] = useState('')
  const menu = useMentionMenu({
    enabled: true,
    draft,
    caret: draft.length,
    references: [mentioned],
    search,
    onChoose: (_, item) => void chosen.push(item.name),
  })
  return (
    <div>
      <VynAiMentionMenu menu={menu} />
      <input
        {...menu.field}
        value={draft}
        onChange={event => setDraft(event.target.value)}
        onKeyDown={event => {
          // Counts an Enter that the menu declined, which stands for sending the message.
          if (!menu.onKeyDown(event) && event.key === 'Enter') sent++
        }}
      />
    </div>
  )
}
const field = () => screen.getByRole('textbox')
const write = (value: string) => fireEvent.change(field(), { target: { value } })
const press = (key: string) => fireEvent.keyDown(field(), { key })
/**
 * Advances the timers inside `act`, so the debounce fires, the promise of the search settles and
 * React renders before the next assertion.
 */
const wait = (ms: number) => act(() => vi.advanceTimersByTimeAsync(ms))
const active = () => screen.queryByRole('option', { selected: true })?.textContent

beforeEach(() => {
  vi.useFakeTimers()
  // jsdom has no `scrollIntoView`, and the arrow keys call it on the active option.
  Element.prototype.scrollIntoView = () => undefined
  search = vi.fn<SearchMentions>(async () => files(9))
  chosen = []
  sent = 0
  render(<Composer />)
})
afterEach(() => {
  cleanup()
  vi.useRealTimers()
})

it('searches once the typing rests, and keeps Enter until it has an answer', async () => {
  write('@a')
  await wait(150)
  write('@ab')
  expect(screen.getByText('Searching…')).toBeDefined()
  press('Enter')
  await wait(200)
  // The first text rested for 150 of the 200 ms before it was replaced, so its timer was cleared
  // and one call remains.
  expect(search.mock.calls).toEqual([['file', 'ab']])
  expect([sent, chosen]).toEqual([0, []])
  expect(screen.getAllByRole('option')).toHaveLength(8)
  // Wraps from the first of 8 options to the last: (0 - 1 + 8) % 8 = 7. The two steps down then
  // lead over 0 to 1.
  press('ArrowUp')
  expect(active()).toBe('f7.pdfHome · 2 KB')
  press('ArrowDown')
  press('ArrowDown')
  expect(field().getAttribute('aria-activedescendant')).toBe('vyn-ai-mention-option-1')
  press('Enter')
  expect([sent, chosen]).toEqual([0, ['f1']])
})

it('ignores an answer that comes after the next search has begun', async () => {
  let answer: (items: WorkspaceFileItem[]) => void = () => undefined
  search.mockImplementationOnce(() => new Promise(resolve => (answer = resolve)))
  write('@a')
  await wait(200)
  write('@b')
  // Resolves the search for `a` while `b` still waits for its timer; the result is dropped.
  await act(async () => answer(files(1)))
  expect(screen.queryAllByRole('option')).toEqual([])
  await wait(200)
  expect(screen.getAllByRole('option')).toHaveLength(8)
})

it('leaves the keys alone while there is nothing to choose, and while text is composed', async () => {
  search.mockResolvedValueOnce([])
  write('@@x')
  const composing = createEvent.keyDown(field(), { key: 'Enter', isComposing: true })
  fireEvent(field(), composing)
  expect(composing.defaultPrevented).toBe(false)
  await wait(200)
  expect(screen.getByText('No folders match.')).toBeDefined()
  // The composing Enter wasn't taken by the menu, so the composer has already counted it.
  sent = 0
  press('Enter')
  expect(sent).toBe(1)
})

it('stays closed after Escape until the mention is written anew', async () => {
  write('@a')
  press('Escape')
  write('@ab')
  expect(screen.queryByRole('listbox')).toBeNull()
  write('')
  write('@')
  expect(screen.getByRole('listbox', { name: 'Files matching your workspace' })).toBeDefined()
})

it('is over for a file that is mentioned already, whatever follows it', () => {
  write('@Price list.csv and send it')
  expect(screen.queryByRole('listbox')).toBeNull()
  write('@Price list.cs')
  expect(screen.getByRole('listbox')).toBeDefined()
})

it('says why a search has failed', async () => {
  search.mockRejectedValueOnce(new Error('Files are switched off.'))
  write('@a')
  await wait(200)
  expect(screen.getByRole('alert').textContent).toBe('Files are switched off.')
})
