// Reads what the screens ask. What doesn't make sense fails with a sentence, before anything is sent.

import { boundedPositiveInteger } from '../../../shared/checks.ts'

export const isAbsent = (value: unknown): value is null | undefined => value === undefined || value === null

export const fail = (sentence: string): never => {
  throw new Error(sentence)
}

/** A text of digits as its number, anything else as it is. */
export const decimal = (value: unknown): unknown =>
  typeof value === 'string' && /^(0|[1-9]\d*)$/.test(value) ? Number(value) : value

/** The id of a chat, and of its messages. */
export const chatId = (value: unknown): number =>
  boundedPositiveInteger(decimal(value)) || fail('That chat is not available.')

export const positiveProjectId = (value: unknown): number =>
  boundedPositiveInteger(value) || fail('That project is not available.')
