// The session's own business: the service needn't be asked.

import type { RecordDetail, RecordPage } from '../../../../shared/records.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { VynSession } from '../transport.ts'
import { compactFields, field, NO_ACTIONS } from './fields.ts'
import { type PageRequest, pageOf, pageParams } from './paging.ts'

/**
 * Rows carry the session's business_id, the only id that companyDetail accepts, so a row of this
 * list can be opened.
 */
export const companyRecords = ({ companies, vyn }: VynSession, request: PageRequest): RecordPage => {
  const paging = pageParams(request)
  const search = (paging.search ?? '').toLowerCase()
  // A missing search became an empty text, which every name includes, so the list is then
  // complete.
  const found = companies.filter(({ name }) => name.toLowerCase().includes(search))
  return pageOf(found, paging, ({ name, currency }) => ({
    id: String(vyn.business_id),
    title: name,
    subtitle: '',
    status: 'Active',
    currency,
    metadata: {},
  }))
}

export const companyDetail = ({ companies, vyn }: VynSession, id: number): RecordDetail => {
  if (id !== vyn.business_id)
    throw new VynCapabilityError('this company record', 'the business is not part of the Vyn session')
  // A session without companies still gets a detail: the title becomes, say, Business 7, and the
  // empty name and currency are dropped by compactFields. The number of locations stays even at 0,
  // since field never drops a number.
  const { name = '', currency = '' } = companies[0] ?? {}
  return {
    id: String(id),
    domain: 'settings',
    doctype: 'Company',
    title: name || `Business ${id}`,
    status: 'Active',
    currency,
    fields: compactFields([
      field('company_name', 'Business name', name),
      field('default_currency', 'Currency', currency),
      field('locations', 'Locations', vyn.locations.length, 'Int'),
    ]),
    lineItems: vyn.locations.map(location => ({
      id: String(location.id),
      name: location.name,
      code: location.code ?? '',
    })),
    actions: NO_ACTIONS,
  }
}
