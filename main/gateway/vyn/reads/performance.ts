/*
 * Asks the service how one product or contact performed, and has the answer normalized against the
 * type and id that were asked for.
 */
import { normalizeRecordPerformance } from '../../../../shared/record-performance.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { positiveId } from '../readers.ts'
import { companyName, location } from '../scope.ts'

const OPERATION = 'record performance'

export const recordPerformance: EndpointHandler<'record_performance'> = async (vyn, values) => {
  const { domain, name, contact_kind = 'customer', company, warehouse, from, to } = values
  if (domain !== 'inventory' && domain !== 'contacts')
    throw new VynCapabilityError(OPERATION, 'the record domain is not supported')
  // The type shapes the path as well: "item" leads to /products/4/performance, "supplier" to
  // /suppliers/4/performance. Without a contact_kind a contact is taken for a customer.
  const type = domain === 'inventory' ? 'item' : contact_kind
  const id = positiveId(name, OPERATION)
  companyName(vyn.session, company)
  const place = location(vyn.session, warehouse)
  const answer = await vyn.send('GET', `/${type === 'item' ? 'product' : type}s/${id}/performance`, {
    params: { location_id: place?.id, from, to },
  })
  return normalizeRecordPerformance(answer, { type, id: String(id) })
}
