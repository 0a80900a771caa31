/*
 * Checks the parsers of memory pages and memory switches, which throw instead of returning null.
 * Each case names the sentence it must fail with, because the sentence shows which step refused
 * the answer: the page, a row, a single memory or the comparison of ids.
 */
import { expect, it } from 'vitest'
import { parseMemoryPage, parseMemoryPreferences } from './memories.ts'

/**
 * The text is filled up with blanks to exactly 600 bytes, the most allowed, and must come back
 * untrimmed.
 */
const memory = {
  id: '0000000A-0000-0000-0000-000000000001',
  scope: 'user',
  text: ' Likes short answers '.padEnd(600),
  category: '',
  importance: 10,
  created_at: '2026-03-12T10:00:00Z',
  last_used_at: null,
  source_conversation_id: null,
  deletable: true,
}
const page = (...memories: unknown[]) => ({ memories, next_cursor: null })

it('keeps memories as they were sent, without further fields', () => {
  expect(parseMemoryPage(page({ ...memory, more: 1 }))).toStrictEqual(page(memory))
})

// The limit on text counts UTF-8 bytes: 201 euro signs of three bytes each make 603. The cursor
// must be sent even when it is null.
it.each([
  [[], 'Vyn AI returned invalid memory details.'],
  [page(...Array(51).fill(memory)), 'Vyn AI returned an invalid memory page.'],
  [{ memories: [] }, 'Vyn AI returned an invalid memory page.'],
  [page('a'), 'Vyn AI returned invalid memory details.'],
  [page({ ...memory, text: '€'.repeat(201) }), 'Vyn AI returned an invalid memory.'],
  [page({ ...memory, last_used_at: undefined }), 'Vyn AI returned an invalid memory.'],
  [page({ ...memory, importance: 0 }), 'Vyn AI returned an invalid memory.'],
  [page(memory, memory), 'Vyn AI returned duplicate memories.'],
])('refuses a page %#: %s', (answer, sentence) => {
  expect(() => parseMemoryPage(answer)).toThrow(sentence)
})

it('reads the switches with their revision', () => {
  const preferences = { automatic_creation: true, memory_use: false }
  expect(parseMemoryPreferences({ preferences, revision: 0 })).toEqual({ preferences, revision: 0 })
  expect(() => parseMemoryPreferences({ preferences: { memory_use: true }, revision: 0 })).toThrow('memory preferences')
  expect(() => parseMemoryPreferences({ preferences, revision: -1 })).toThrow('invalid memory revision')
})
