// How the members of the POS service's records are read. A reader never fails on a bad member: it reads as empty.
// What is refused here is what the desktop itself asks for.

import { type Fields, fields, trimmed } from '../../../shared/checks.ts'
import { VynCapabilityError } from '../errors.ts'

export const items = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

/** Trimmed. Numbers are no texts. */
export const text = trimmed

/** What a line is about: a product, and which variation of it. */
export const variationName = ({ product_name, variation_name }: Fields): string =>
  [product_name, variation_name].map(text).filter(Boolean).join(' · ')

/** As the service stores what is empty. */
export const textOrNull = (value: unknown): string | null => text(value) || null

export const firstText = (...values: unknown[]): string => {
  for (const value of values) {
    const found = text(value)
    if (found) return found
  }
  return ''
}

export const bool = (value: unknown): boolean => value === true

/** Takes numbers and decimal texts; whatever is neither is 0. */
export const numeric = (value: unknown): number => {
  const number = typeof value === 'object' ? 0 : Number(value)
  return Number.isFinite(number) ? number : 0
}

/** A computed amount without the noise of binary fractions: 0.1 + 0.2 is 0.3. */
export const amount = (value: number): number => Number(value.toFixed(8))

export const primitive = (value: unknown): string | number | boolean | undefined =>
  typeof value === 'string' || typeof value === 'number' || typeof value === 'boolean' ? value : undefined

/** An id that the service may send either way, as text. */
export const idText = (value: unknown): string => (typeof value === 'number' ? String(value) : text(value))

export const positiveId = (value: unknown, operation: string): number => {
  const digits = idText(value)
  if (!/^[1-9]\d*$/.test(digits)) throw new VynCapabilityError(operation, 'Vyn records require a numeric identifier')
  const id = Number(digits)
  if (!Number.isSafeInteger(id))
    throw new VynCapabilityError(operation, "the record identifier is outside Vyn's supported range")
  return id
}

/** The day of a date or of a date and time. */
export const datePart = (value: unknown): string => text(value).slice(0, 10)

export const clockText = (value: unknown): string => /^\d\d:\d\d/.exec(text(value))?.[0] ?? ''

export const vynShiftId = (value: unknown): number | undefined => {
  const id = typeof value === 'number' ? value : Number(text(value))
  return Number.isSafeInteger(id) && id > 0 ? id : undefined
}

/** A decimal as the service takes it: a text of at most four places. */
export const mobileDecimal = (value: unknown, operation: string): string => {
  if (typeof value !== 'number' || !Number.isFinite(value) || value < 0)
    throw new VynCapabilityError(operation, 'Vyn requires non-negative decimal values')
  const fixed = value.toFixed(4)
  if (Math.abs(Number(fixed) - value) > 1e-9)
    throw new VynCapabilityError(operation, 'Vyn sales drafts support at most four decimal places')
  return fixed.replace(/\.?0+$/, '')
}

/** A record without any date lies in every period. */
export const nativeDateMatches = (record: Fields, from: string, to: string): boolean => {
  const { business_date, transaction_date, paid_at, created_at, start_date } = record
  const date = datePart(firstText(business_date, transaction_date, paid_at, created_at, start_date))
  return date === '' || (from <= date && date <= to)
}

export const archiveActions = (record: Fields): { canArchive: boolean; canRestore: boolean } => {
  const { canArchive, canRestore } = fields(record.actions)
  return { canArchive: canArchive === true, canRestore: canRestore === true }
}

/** The record of a detail answer, which the service wraps at some addresses only. */
export const nativeRecord = (answer: unknown): Fields => {
  const record = fields(fields(answer).record)
  return Object.keys(record).length > 0 ? record : fields(answer)
}
