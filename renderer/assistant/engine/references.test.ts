/*
 * Checks how a file's mention is taken out of a draft or added to it, with doubled "@" signs and
 * longer names in the way.
 */
import { expect, it } from 'vitest'
import { appendMentionText, removeMentionText } from './references.ts'

const reference = { kind: 'file', source: 'enterprise', id: 'F-1', path: 'Prices', name: 'Prices' } as const
const references = [reference, { ...reference, id: 'F-2', name: 'Prices 2' }]

it.each([
  ['See @Prices and @Prices', 'See and @Prices'],
  ['In @@Prices is @Prices.', 'In @@Prices is .'],
  ['In @@Prices', 'In @@Prices'],
  ['@Prices 2 and @Prices 3', '@Prices 2 and 3'],
  ['@Prices 2', '@Prices 2'],
])('takes the mention of a file out of %j', (draft, rest) => {
  expect(removeMentionText(draft, reference, references)).toBe(rest)
})

it.each([
  ['See @Prices', 'See @Prices'],
  ['In @@Prices ', 'In @@Prices @Prices '],
  [' ', '@Prices '],
  ['@Prices 2 ', '@Prices 2 @Prices '],
])('mentions a file once after %j', (draft, written) => {
  expect(appendMentionText(draft, reference, references)).toBe(written)
})
