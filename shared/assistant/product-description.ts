// Descriptions that the assistant suggests for a product. Both sides check the details before they go, and the
// suggestion before it is shown; what is wrong fails with a sentence.

import { compact, hasControlCharactersInLines, hasOnlyKeys, isRecord } from '../plain-checks.ts'

/** UTF-16 units of a description, before it is trimmed. */
export const MAX_PRODUCT_DESCRIPTION_LENGTH = 2_000
const MAX_DETAIL_LENGTH = 140

/** What the form of a product shows, and nothing else. */
export interface ProductDescriptionFacts {
  name: string
  sku?: string
  category?: string
  unit?: string
  /** As it is now. */
  description?: string
}

export interface ProductDescriptionSuggestion {
  description: string
}

export interface ProductDescriptionOptions {
  available: boolean
  max_length: typeof MAX_PRODUCT_DESCRIPTION_LENGTH
  /** Why not, in the service's words. */
  reason?: string
}

const isText = (value: unknown, maximum: number): value is string =>
  typeof value === 'string' && value.length <= maximum && !hasControlCharactersInLines(value)

export const productDescriptionFacts = (value: unknown): ProductDescriptionFacts => {
  if (!isRecord(value)) throw new Error('Product details are invalid.')
  if (!hasOnlyKeys(value, ['name', 'sku', 'category', 'unit', 'description']))
    throw new Error('Only the displayed product details can be used for a suggestion.')
  const trimmed = (text: unknown, maximum = MAX_DETAIL_LENGTH): string => {
    if (!isText(text, maximum)) throw new Error('Product details exceed the supported text limits.')
    return text.trim()
  }
  const ifSent = (key: string, maximum?: number) =>
    value[key] === undefined ? undefined : trimmed(value[key], maximum)
  const facts = compact({
    name: trimmed(value.name),
    sku: ifSent('sku'),
    category: ifSent('category'),
    unit: ifSent('unit'),
    description: ifSent('description', MAX_PRODUCT_DESCRIPTION_LENGTH),
  })
  if (facts.name === '') throw new Error('Enter a product name before requesting a description.')
  return facts
}

export const productDescriptionSuggestion = (value: unknown): ProductDescriptionSuggestion => {
  if (!isRecord(value)) throw new Error('Vyn AI did not return a description.')
  const { description } = value
  if (!isText(description, MAX_PRODUCT_DESCRIPTION_LENGTH) || description.trim() === '')
    throw new Error('Vyn AI returned an invalid description. Try again.')
  return { description: description.trim() }
}
