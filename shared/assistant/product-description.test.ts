/*
 * Checks both directions of a product description: the details that are sent and the suggestion
 * that comes back, with the exact sentence for each refusal.
 */
import { expect, it } from 'vitest'
import { productDescriptionFacts, productDescriptionSuggestion } from './product-description.ts'

it('trims what the form shows, and keeps a missing detail from an empty one', () => {
  // A blank `sku` stays as '', while `category` and `unit`, which weren't sent, get no key.
  const shown = { name: ' Milk pan ', sku: ' ', description: 'Steel\nRound' }
  expect(productDescriptionFacts(shown)).toStrictEqual({ name: 'Milk pan', sku: '', description: 'Steel\nRound' })
})

// Length counts before trimming: one letter padded with spaces to 141 is too long for a name. A
// line break is allowed in a description, a form feed isn't.
it.each([
  ['Milk pan', 'Product details are invalid.'],
  [{ name: 'Pan', price: 7 }, 'Only the displayed product details can be used for a suggestion.'],
  [{}, 'Product details exceed the supported text limits.'],
  [{ name: 'x'.padEnd(141) }, 'Product details exceed the supported text limits.'],
  [{ name: 'Pan', description: 'a\fb' }, 'Product details exceed the supported text limits.'],
  [{ name: ' ' }, 'Enter a product name before requesting a description.'],
])('refuses %j', (shown, sentence) => {
  expect(() => productDescriptionFacts(shown)).toThrow(sentence)
})

// A space and 1999 letters make exactly the 2000 allowed. Unlike in the details, an extra key is
// ignored.
it.each([
  [{ description: ` ${'x'.repeat(1999)}`, more: 1 }, null],
  [{ description: 'x'.repeat(2001) }, 'Vyn AI returned an invalid description. Try again.'],
  [{ description: ' ' }, 'Vyn AI returned an invalid description. Try again.'],
  [[], 'Vyn AI did not return a description.'],
])('takes a suggestion only when it fits: %#', (answer, sentence) => {
  if (sentence) expect(() => productDescriptionSuggestion(answer)).toThrow(sentence)
  else expect(productDescriptionSuggestion(answer)).toEqual({ description: 'x'.repeat(1999) })
})
