// The smallest checks of approval records. Lengths count code points, so that an emoji is one character.

import {
  dateTimeMs,
  UUID_PATTERN,
  hasControlCharactersInLines as unsupportedApprovalText,
  z,
} from '../../../shared/checks.ts'

export { unsupportedApprovalText }

export const NOT_VERIFIED =
  'The native approval response could not be verified. Refresh the request in its native application.'

/** Whether the text has at most so many code points. Each is one or two units long. */
export const isWithin = (text: string, maximum: number): boolean =>
  text.length <= maximum || (text.length <= maximum * 2 && [...text].length <= maximum)

/** Text that isn't blank and is kept exactly as it came. */
export const text = (maximum = 200) =>
  z.string().refine(value => isWithin(value, maximum) && value.trim() !== '' && !unsupportedApprovalText(value))

export const textOrEmpty = (maximum: number) =>
  z.string().refine(value => isWithin(value, maximum) && !unsupportedApprovalText(value))

/** Lower-case letters only: the same digest has one form. */
export const digest = z.string().regex(/^[0-9a-f]{64}$/)
export const uuid = z.string().refine(value => UUID_PATTERN.test(value) && value === value.toLowerCase())

export const utcTime = z
  .string()
  .max(64)
  .refine(value => /^[\dT:-]{19}(?:\.\d{1,6})?(?:Z|\+00:00)$/.test(value) && !Number.isNaN(dateTimeMs(value)))

/** Fails with the sentence of every approval record. */
export const readApproval = <S extends z.ZodType>(schema: S, value: unknown): z.output<S> => {
  const result = schema.safeParse(value)
  if (!result.success) throw new Error(NOT_VERIFIED)
  return result.data
}

export const approvalDigest = (value: unknown): string => readApproval(digest, value)
export const approvalUuid = (value: unknown): string => readApproval(uuid, value)
