/*
 * Builds a predicate from a screen's selection and applies the criteria in turn: period, place,
 * customer. The place is resolved against the session when the predicate is built, so an unknown
 * warehouse throws before any record is tested. A criterion left empty lets everything through.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import { nativeDateMatches, text } from '../readers.ts'
import type { Period } from '../record-lists.ts'
import { location } from '../scope.ts'
import type { VynSession } from '../transport.ts'

interface Selection extends Partial<Period> {
  warehouse?: string
  customer?: string
}

export const periodOf = ({ from, to }: Partial<Period>): Period | undefined => (from && to ? { from, to } : undefined)

/** The filters that the service's lists don't know themselves, or not all of them. */
export const matchesFilters = (session: VynSession, values: Selection): ((record: Fields) => boolean) => {
  const period = periodOf(values)
  const place = location(session, values.warehouse)
  const placeId = place && String(place.id)
  const customer = text(values.customer).toLowerCase()
  return record => {
    if (period && !nativeDateMatches(record, period.from, period.to)) return false
    if (placeId !== undefined && text(record.location_id) !== placeId) return false
    if (customer === '') return true
    const { id, name, business_name } = fields(record.contact)
    // The id must match whole, names in part: 4 finds contact 4 but not 42.
    return text(id) === customer || [name, business_name].some(value => text(value).toLowerCase().includes(customer))
  }
}
