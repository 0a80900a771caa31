/*
 * Opens one record of any supported domain. recordDetail turns the name into a numeric id, reads
 * the record at the domain's address, and hands it through sourceOf to that domain's own
 * projection. Settings are the exception, answered from the session without a request.
 */
import type { VynRecords } from '../../../core/index.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { positiveId } from '../readers.ts'
import { companyDetail } from './companies.ts'
import { contactDetail } from './contacts.ts'
import { salesDetail } from './invoices.ts'
import { paymentDetail } from './payments.ts'
import { procurementDetail } from './procurement.ts'
import { productDetail } from './products.ts'
import { projectDetail } from './projects.ts'
import { sourceOf } from './source.ts'

export const recordDetail: EndpointHandler<'record_detail'> = async (vyn, values) => {
  const { session } = vyn
  const { domain, name, contact_kind: kind = 'customer' } = values
  const operation = `${domain} record details`
  // Runs ahead of the switch, so a name like 007 is refused before a request goes out.
  const id = positiveId(name, operation)
  const read = async (path: VynRecords) => sourceOf(await vyn.send('GET', `${path}/${id}`), session)
  switch (domain) {
    case 'sales': {
      // Final invoices are looked for first. If there is none with this id, it is read from /sales
      // and shown as not final.
      const final = await vyn.optionalGet(`/invoices/${id}`)
      return final ? salesDetail(sourceOf(final, session), true) : salesDetail(await read('/sales'), false)
    }
    case 'purchases':
    case 'expenses':
      return procurementDetail(await read(`/${domain}`), domain)
    case 'inventory':
      return productDetail(await read('/products'))
    case 'projects':
      return projectDetail(await read('/projects'))
    case 'wallet':
      return paymentDetail(await read('/payments'))
    case 'contacts':
      return contactDetail(await read(`/${kind}s`), kind)
    case 'settings':
      return companyDetail(session, id)
    default:
      throw new VynCapabilityError(operation, 'there is no native Vyn detail mapping')
  }
}
