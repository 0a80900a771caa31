/*
 * Checks where a mention is found before the caret, when there is none, and how a chosen name
 * replaces it.
 */
import { expect, it } from 'vitest'
import { applyMention, detectMention } from './mention-text.ts'

it.each([
  ['@', { kind: 'file', text: '', start: 0, end: 1 }],
  ['see\n@@price li', { kind: 'folder', text: 'price li', start: 4, end: 14 }],
  ['a @b', { kind: 'file', text: 'b', start: 2, end: 4 }],
  [`@${'x'.repeat(60)}`, { kind: 'file', text: 'x'.repeat(60), start: 0, end: 61 }],
  [`@${'x'.repeat(61)}`, null],
  ['ada@north.test', null],
  ['@@@a', null],
  ['@a ', null],
  ['@a  b', null],
  ['@a\nb', null],
  ['', null],
])('finds the mention in %j', (draft, mention) => {
  // `|rest` stands behind the caret and must not change the result.
  expect(detectMention(`${draft}|rest`, draft.length)).toEqual(mention)
})

it('writes the name in the place of the search', () => {
  const query = { kind: 'file', text: 'pr', start: 4, end: 7 } as const
  const { draft, caret } = applyMention('See @pr, please', query, { fileName: 'Prices.xlsx' })
  expect([draft, caret]).toEqual(['See @Prices.xlsx , please', 17])
})
