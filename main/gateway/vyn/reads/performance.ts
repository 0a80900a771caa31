import { normalizeRecordPerformance } from '../../../../shared/record-performance.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { positiveId, text } from '../readers.ts'
import { companyName, location } from '../scope.ts'
import { contactKind } from './contacts.ts'

const OPERATION = 'record performance'

export const recordPerformance: EndpointHandler<'record_performance'> = async (vyn, values) => {
  const { domain, name, company, warehouse, from, to } = values
  if (domain !== 'inventory' && domain !== 'contacts')
    throw new VynCapabilityError(OPERATION, 'the record domain is not supported')
  const type = domain === 'inventory' ? 'item' : contactKind(values.contact_kind)
  const id = positiveId(name, OPERATION)
  companyName(vyn.session, company)
  const place = location(vyn.session, warehouse)
  const period = text(from) ? { from: text(from), to: text(to) } : {}
  const answer = await vyn.send('GET', `/${type === 'item' ? 'product' : type}s/${id}/performance`, {
    params: { location_id: place?.id, ...period },
  })
  return normalizeRecordPerformance(answer, { type, id: String(id) })
}
