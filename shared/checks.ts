// The vocabulary in which records from outside are checked: messages of the screens, answers of servers, stored
// files. Plain tests (plain-checks.ts) and the schemas built from them.

import { z } from 'zod'
import {
  boundedPositiveInteger,
  exactText,
  hasControlCharacters,
  hasControlCharactersInLines,
  isIsoDate,
  isNonBlankText,
} from './plain-checks.ts'

export * from './plain-checks.ts'

// The screens' policy forbids code made at run time, which the checks would otherwise compile themselves into.
z.config({ jitless: true })

/** One line of text: not blank, no control characters. */
export const line = (maximum: number) =>
  z.string().refine(value => isNonBlankText(value, maximum) && !hasControlCharacters(value))

/** One line of text that has no white space at either end. */
export const exactLine = (maximum: number) => z.string().refine(value => exactText(value, maximum) !== '')

/** One line of text that may be empty. */
export const textOrEmpty = (maximum: number) =>
  z.string().refine(value => value.length <= maximum && !hasControlCharacters(value))

/** Text of several lines that may be empty. */
export const linesOrEmpty = (maximum: number) =>
  z.string().refine(value => value.length <= maximum && !hasControlCharactersInLines(value))

/** Stands for a key that may be there but must not carry a value. */
export const absent = z.undefined().optional()

/** A whole number from 1 to `maximum`. */
export const wholeNumber = (maximum: number) => z.number().refine(value => boundedPositiveInteger(value, maximum) !== 0)

export const positiveId = z.number().refine(value => boundedPositiveInteger(value) !== 0)
export const isoDate = z.string().refine(isIsoDate)

/** The value as the schema reads it; otherwise fails with one fixed sentence for the whole record. */
export const read = <S extends z.ZodType>(schema: S, value: unknown, sentence: string): z.output<S> => {
  const result = schema.safeParse(value)
  if (!result.success) throw new Error(sentence)
  return result.data
}

export { z }
