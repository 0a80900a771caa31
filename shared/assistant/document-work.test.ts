/*
 * Checks the rules for prepared documents: the work of one turn, pages of completed work, feedback
 * and the link into the workspace. The tables lay small changes over one good value, so each
 * refusal has a single cause where possible. The cursor cases matter most when the code changes,
 * because cursors are texts that must be compared as whole numbers of any size.
 */
import { describe, expect, it } from 'vitest'
import {
  assertVynAiDocumentFeedback,
  normalizeVynAiDocumentCompletions,
  normalizeVynAiDocumentWork,
  vynAiNativeDocumentUrl,
} from './document-work.ts'

/**
 * The capital A shows that ids are accepted in either case.
 */
const iterationId = 'A0000000-0000-4000-8000-000000000001'
const invoice = {
  provider: 'erpnext',
  doctype: 'Sales Invoice',
  name: 'A-1',
  company: 'Acme',
  modified: '2026-01-02 09:00:00.123456',
}
const work = {
  iteration_id: iterationId,
  state: 'completed',
  summary: 'One invoice',
  documents: [invoice],
  can_give_feedback: true,
}

// A name may occur twice if the doctype differs, but the same pair may not. The 201 documents have
// different names, so only the limit of 200 can refuse them.
it.each<[object, boolean]>([
  [{}, true],
  [{ documents: [] }, false],
  [{ documents: [], state: 'pending_approval', can_give_feedback: false }, true],
  [{ state: 'in_progress' }, false],
  [{ summary: 'One ' }, false],
  [{ documents: [invoice, invoice] }, false],
  [{ documents: [invoice, { ...invoice, doctype: 'Payment Entry' }] }, true],
  [{ documents: [{ ...invoice, modified: '2026-01-02' }] }, false],
  [{ documents: Array.from({ length: 201 }, (_, at) => ({ ...invoice, name: `A-${at}` })) }, false],
])('work with %j passes: %j', (changed, passes) => {
  expect(normalizeVynAiDocumentWork({ ...work, ...changed }) !== null).toBe(passes)
})

describe('completed work', () => {
  const page = (cursors: string[], next_cursor: string | null = null) => ({
    completions: cursors.map(cursor => ({ chat_id: 1, cursor, document_work: work })),
    next_cursor,
  })

  // As texts, 10 would come before 9. The pair that starts with 9007 lies at 2 to the power of 53,
  // where ordinary numbers can no longer tell neighbours apart. The page after 01 is good in
  // itself, so the refusal comes from the leading zero.
  it.each<[after: string, page: object, passes: boolean]>([
    ['5', page(['6', '7'], '7'), true],
    ['5', page(['5']), false],
    ['5', page(['10', '7']), false],
    ['9', page(['10']), true],
    ['9007199254740992', page(['9007199254740993']), true],
    ['0', page([]), true],
    ['0', page([], '7'), false],
    ['0', page(['6'], '7'), false],
    ['01', page([]), false],
    ['0', page(['1'.repeat(20)]), false],
    ['0', { completions: [] }, false],
  ])('after %s: %j', (after, value, passes) => {
    expect(normalizeVynAiDocumentCompletions(value, after) !== null).toBe(passes)
  })
})

// The first long message is 7,999 characters and a line break, exactly 8,000. In the last row both
// parts are bad, and the sentence about the request must win.
it.each<[object, string | null]>([
  [{}, null],
  [{ message: `${'x'.repeat(7_999)}\n` }, null],
  [{ message: 'x'.repeat(8_001) }, 'Enter feedback of up to 8,000 characters.'],
  [{ message: ' \n' }, 'Enter feedback of up to 8,000 characters.'],
  [{ clientToken: 'x' }, 'Enter feedback of up to 8,000 characters.'],
  [{ chatId: 0, message: '' }, 'That document request is not available. Refresh the chat and try again.'],
])('feedback with %j: %j', (changed, sentence) => {
  const check = () =>
    assertVynAiDocumentFeedback({ chatId: 1, iterationId, message: 'Good', clientToken: iterationId, ...changed })
  // Called directly, so an unexpected error fails the test by itself.
  if (sentence === null) check()
  else expect(check).toThrow(sentence)
})

it('opens a document on its own site alone', () => {
  const document = { doctype: 'Journal Entry', name: 'A/1 b' } as const
  // The path /x of the site is gone, and the slash in the name is encoded so that it doesn't start
  // a new path segment.
  expect(vynAiNativeDocumentUrl('https://a.test/x', document)).toBe('https://a.test/app/journal-entry/A%2F1%20b')
  for (const site of ['http://a.test', 'https://ann@a.test', 'a.test'])
    expect(() => vynAiNativeDocumentUrl(site, document)).toThrow('Open this document from your ERP workspace.')
  expect(() => vynAiNativeDocumentUrl('https://a.test', { ...document, name: '..' })).toThrow('Open this document')
})
