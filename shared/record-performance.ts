// The performance of one product, customer or supplier. Both processes read the answer with the rules below, whatever
// back end it comes from: half a report would be read as a whole one.

import { boundedPositiveInteger, fields, isIsoDate, isRecord, read, z } from './checks.ts'

export interface PerformanceEntity {
  type: 'item' | 'customer' | 'supplier'
  id: string
}

const text = z.string().max(160)
/**
 * A positive whole number becomes text before the check, so 7 and '7' compare as equal later.
 * Other values pass through unchanged: 1.5 is still a number and is then refused as no text.
 */
const id = z.preprocess(value => (boundedPositiveInteger(value) > 0 ? String(value) : value), text)
const day = z.string().refine(isIsoDate)
/**
 * Amounts stay text, so no digits are lost to floating point. '-0.5' fits; '01.5' fails for its
 * leading zero, and a thirteenth decimal is one too many.
 */
const decimal = z
  .string()
  .max(40)
  .regex(/^-?(0|[1-9]\d*)(\.\d{1,12})?$/)

export const isDecimalText = (value: string): boolean => decimal.safeParse(value).success

const unit = z.enum(['money', 'count', 'quantity'])

const performance = z
  .object({
    currency: z.object({
      code: z.string().regex(/^([A-Z]{3})?$/),
      scale: z.int().min(0).max(9),
    }),
    scope: z.object({
      location_ids: z.array(id).max(500),
      limited_by_permissions: z.boolean(),
      company: text.optional(),
    }),
    period: z.object({ from: day, to: day, timezone: z.string().max(100) }),
    metrics: z
      .array(
        z.object({
          key: z.string().max(80),
          label: text,
          value: decimal,
          unit,
          basis: z.enum(['period', 'current']).optional(),
          as_of: z
            .string()
            .max(64)
            .refine(value => !Number.isNaN(Date.parse(value)))
            .optional(),
        }),
      )
      .max(40),
    series: z
      .array(
        z.object({
          key: z.string().max(80),
          label: text,
          unit,
          points: z.array(z.object({ date: z.string().regex(/^\d{4}-(0[1-9]|1[0-2])$/), value: decimal })).max(24),
        }),
      )
      .max(20),
    recent_documents: z
      .array(
        z.object({
          id,
          resource: z.enum(['invoices', 'purchases']),
          reference: text,
          date: day,
          total: decimal,
          status: z.string().max(80),
        }),
      )
      .max(100),
    unavailable: z.array(z.string().max(500)).max(40),
    notes: z.array(z.string().max(1_000)).max(40).default([]),
  })
  // An amount without a currency says nothing.
  .refine(
    ({ currency, metrics, series, recent_documents }) =>
      currency.code !== '' ||
      (recent_documents.length === 0 && [...metrics, ...series].every(one => one.unit !== 'money')),
  )

export type RecordPerformance = { entity: PerformanceEntity } & z.output<typeof performance>

export const INCOMPLETE_PERFORMANCE = 'The server returned incomplete performance data. Refresh and try again.'

/** Fails unless the answer is whole and tells of the expected record. */
export const normalizeRecordPerformance = (value: unknown, expected: PerformanceEntity): RecordPerformance => {
  // For anything but a record this gives an undefined entity, so the next line fails with the
  // proper sentence and not with a TypeError.
  const { entity } = fields(value)
  if (!isRecord(entity)) throw new Error(INCOMPLETE_PERFORMANCE)
  // The type is compared first, so an entity of another type counts as a different record even if
  // its id is malformed. The id is read as text before comparing; expected.id must be text in the
  // same form.
  if (entity.type !== expected.type || read(id, entity.id, INCOMPLETE_PERFORMANCE) !== expected.id)
    throw new Error('The performance data belongs to a different record. Refresh and try again.')
  // The schema doesn't name entity and so drops it from its result; the spread can't overwrite the
  // expected one.
  return { entity: expected, ...read(performance, value, INCOMPLETE_PERFORMANCE) }
}
