import { type Fields, fields } from '../../../../shared/checks.ts'
import type { RecordDetail, RecordSummary } from '../../../../shared/records.ts'
import type { VynLocation } from '../../../identity/index.ts'
import { firstText, nativeRecord, text } from '../readers.ts'
import type { VynSession } from '../transport.ts'

/**
 * How a record of the service becomes a row of a list. The currency is the list's, else the session's. `place`: the one
 * location that the list is about.
 */
export type RowProjection = (
  record: Fields,
  currency: string,
  session: VynSession,
  place?: VynLocation,
) => RecordSummary

/** One record as the service answered it. */
export interface Source {
  id: string
  record: Fields
  /** That of the business: a record may name one of its own beside it. */
  currency: string
}

export type DetailProjection = (source: Source) => RecordDetail

export const sourceOf = (answer: unknown, session: VynSession): Source => {
  const record = nativeRecord(answer)
  const currency = firstText(fields(answer).currency, record.currency, session.currency)
  return { id: text(record.id), record, currency }
}
