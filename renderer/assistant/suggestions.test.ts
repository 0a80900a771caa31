/*
 * Checks which welcome cards are offered for given skills, comparing only their keys and order.
 */
import { expect, it } from 'vitest'
import { suggestionCards } from './suggestions.ts'

const skill = (slug: string, blurb = '') => ({ slug, name: slug, blurb, prompt: `Do ${slug}` })
const keys = (...skills: ReturnType<typeof skill>[]) => suggestionCards(skills).map(({ key }) => key)
const advice = ['cash-runway', 'expense-audit', 'receivables', 'stock-health', 'month-end', 'tax-compliance']

it('offers the skills first, then what they do not cover', () => {
  expect(keys()).toEqual(advice)
  expect(keys(skill('cash-flow'))).toEqual(['skill:cash-flow', ...advice.slice(1)])
  // Topics are sought as substrings: "lower" in the blurb holds the topic "owe", so the
  // receivables card goes.
  expect(keys(skill('x', 'Lower prices'))).not.toContain('receivables')
  const seven = ['a', 'b', 'c', 'd', 'e', 'f', 'g']
  expect(keys(...seven.map(slug => skill(slug)))).toEqual(seven.slice(0, 6).map(slug => `skill:${slug}`))
})
