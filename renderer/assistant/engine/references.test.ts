import { expect, it } from 'vitest'
import { appendMentionText, removeMentionText } from './references.ts'

const reference = { kind: 'file', source: 'enterprise', id: 'F-1', path: 'Prices', name: 'Prices' } as const

it.each([
  ['See @Prices and @Prices', 'See and @Prices'],
  ['In @@Prices is @Prices.', 'In @@Prices is .'],
  ['In @@Prices', 'In @@Prices'],
])('takes the mention of a file out of %j', (draft, rest) => {
  expect(removeMentionText(draft, reference)).toBe(rest)
})

it.each([
  ['See @Prices', 'See @Prices'],
  ['In @@Prices ', 'In @@Prices @Prices '],
  [' ', '@Prices '],
])('mentions a file once after %j', (draft, written) => {
  expect(appendMentionText(draft, reference)).toBe(written)
})
