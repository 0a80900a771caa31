// The words in which the assistant's records are described. Lengths count UTF-16 units, of the text as it was sent
// unless a word says otherwise. Records are forgiving by field and strict by record: a field wrapped in `optional` or
// `.catch()` falls back alone, any other bad field refuses its record.

import { compact, dateTimeMs, UUID_PATTERN, z } from '../checks.ts'

/** Describes a record when the first one comes: describing them all would hold up the start of the application. */
export const later = <T>(describe: () => T): (() => T) => {
  let described: T | undefined
  return () => (described ??= describe())
}

/** What is read of such a record. */
export type Described<T extends () => z.ZodType> = z.output<ReturnType<T>>

/** Kept as it was sent, blanks and all. */
export const text = (maximum: number) => z.string().min(1).max(maximum)
export const textOrNothing = (maximum: number) => z.string().max(maximum)

/** Measured first, then trimmed; never blank. */
export const trimmedText = (maximum: number) => z.string().max(maximum).trim().min(1)

/** Zero or more. */
export const count = z.int().min(0)

/** Passed on as the service wrote it. */
export const date = z
  .string()
  .max(80)
  .refine(value => !Number.isNaN(dateTimeMs(value)))
export const dateOrNull = date.nullable().catch(null)
/** Absent when it isn't sent; null when it can't be read. */
export const dateIfSent = date.nullish().catch(null)

/** In lower case, however it was sent. */
export const uuid = z.string().regex(UUID_PATTERN).toLowerCase()

/** A lower-case name as the service gives its codes and providers. */
export const code = (maximum: number) =>
  z
    .string()
    .max(maximum)
    .regex(/^[a-z][a-z0-9_]*$/)

/** A field that is checked later, if at all. It may be missing. */
export const anything = z.unknown().optional()

/** A field that is left out when it is missing or bad. */
export const optional = <S extends z.ZodType>(schema: S) => schema.optional().catch(undefined)

/** A field that may be missing or null, and then is null. A bad one refuses its record. */
export const orNull = <S extends z.ZodType>(schema: S) => schema.nullish().transform(value => value ?? null)

/** A record whose missing fields have no key. */
export const record = <S extends z.ZodRawShape>(shape: S) => z.object(shape).transform(compact)

/** The value as the schema reads it, or null. */
export const accept = <S extends z.ZodType>(schema: S, value: unknown): z.output<S> | null => {
  const result = schema.safeParse(value)
  return result.success ? result.data : null
}

/** The entries that pass, in their order. What is no list has none. */
export const acceptEach = <T>(values: unknown, normalize: (value: unknown) => T | null): T[] =>
  Array.isArray(values) ? values.map(normalize).filter(value => value !== null) : []

export const withoutControlCharacters = (value: string): string => value.replace(/[\u0000-\u001f\u007f]/g, '')

// Characters that no reader sees but that may reorder what they see. Tabs and line ends stay.
const HIDDEN = /[\u0000-\u0008\u000b\u000c\u000e-\u001f\u007f\u202a-\u202e\u2066-\u2069]/g
export const withoutHiddenCharacters = (value: string): string => value.replace(HIDDEN, '')
export const hasHiddenCharacters = (value: string): boolean => value.search(HIDDEN) >= 0
