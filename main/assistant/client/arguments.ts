// What a method is given must make sense before anything is sent.

import { withoutControlCharacters } from '../../../shared/assistant/index.ts'
import { positiveId } from '../../../shared/checks.ts'
import { refuse } from './transport.ts'

/**
 * A plain boolean test, so each check below can refuse with the words that fit what was asked for.
 */
const isId = (value: unknown): value is number => positiveId.safeParse(value).success

export const projectId = (value: unknown): number => (isId(value) ? value : refuse('That project is not available.'))
export const chatIdentifier = (value: unknown): number => (isId(value) ? value : refuse('That chat is not available.'))
export const messageIdentifier = (value: unknown): number =>
  isId(value) ? value : refuse('That message is not available.')

/** A name without control characters and blanks around it. */
export const requiredName = (value: unknown, what: 'chat' | 'project', maximum: number): string => {
  const name = typeof value === 'string' ? withoutControlCharacters(value).trim() : ''
  if (name === '') return refuse(`Give the ${what} a name.`)
  return name.length <= maximum ? name : refuse(`A ${what} name may be at most ${maximum} characters.`)
}

/**
 * Unlike a name, this text may be empty and keeps its blanks. A value that isn't a string becomes
 * '' instead of being refused, and a text of exactly the maximum length passes.
 */
export const boundedText = (value: unknown, what: 'description' | 'instructions', maximum: number): string => {
  const text = typeof value === 'string' ? value : ''
  return text.length <= maximum
    ? text
    : refuse(`The ${what} may be at most ${maximum.toLocaleString('en-US')} characters.`)
}
