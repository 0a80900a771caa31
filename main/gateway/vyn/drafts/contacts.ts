/*
 * Reads, saves and deletes customers and suppliers, whose kind with an s added makes the path, as
 * in /customers/7. Saving without a name creates a contact. Saving with one reads the stored
 * contact first, because contactBody takes from it what the payload leaves out and sends the
 * whole. The answer to either write goes through contactDetail, so callers get the same shape from
 * both. The editor's form is read on its own and grants no changes.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import type { BusinessContactPayload } from '../../../../shared/requests/contacts.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { firstText, nativeRecord, positiveId, text, textOrNull } from '../readers.ts'
import { contactDetail } from '../reads/contacts.ts'
import { sourceOf } from '../reads/source.ts'

/** The editor shows contacts but changes none: the service doesn't tell who may. */
export const contactForm: EndpointHandler<'business_contact_form'> = async (vyn, { kind, name }) => {
  const id = positiveId(name, 'the contact editor')
  const record = nativeRecord(await vyn.send('GET', `/${kind}s/${id}`))
  const address = fields(record.address)
  // Kept apart from the rest of the answer because its keys also become readableFields: a field
  // added here is listed there too.
  const shown = {
    displayName: firstText(record.business_name, record.name),
    partyType: text(record.business_name) ? 'Company' : 'Individual',
    taxId: text(record.tax_number),
    email: text(record.email),
    mobile: text(record.mobile),
    addressLine1: text(address.line_1),
    addressLine2: text(address.line_2),
    city: text(address.city),
    state: text(address.state),
    postalCode: text(address.postal_code),
    country: text(address.country),
  }
  return {
    name: text(record.id),
    kind,
    ...shown,
    actions: {
      canEdit: false,
      canEditContact: false,
      canCreateContact: false,
      canEditAddress: false,
      canCreateAddress: false,
    },
    readableFields: Object.keys(shown),
    writableFields: [],
  }
}

/**
 * A company's business name is its contact name. For others the stored business name stays while
 * no displayName is sent, and a sent displayName clears it: a stored company saved as the
 * Individual 'Ada' sends null.
 */
const businessName = (payload: BusinessContactPayload, name: string, stored: Fields): string | null => {
  if (text(payload.partyType).toLowerCase() === 'company') return name
  return payload.displayName === undefined ? textOrNull(stored.business_name) : null
}

/** The service takes a contact whole: what isn't sent stays as it is stored, what is sent empty is cleared. */
const contactBody = (payload: BusinessContactPayload, stored: Fields = {}) => {
  if (text(payload.group) || text(payload.territory))
    throw new VynCapabilityError(
      'contact groups or territories',
      'the Vyn contact API does not expose these classifications',
    )
  // A new contact has no stored name to fall back on, so a displayName of blanks alone ends in the
  // refusal below, before anything is sent.
  const name = firstText(payload.displayName, stored.name, stored.business_name)
  if (!name) throw new VynCapabilityError('contact saving', 'a contact name is required')
  // Only undefined counts as not sent. Leaving email out sends the stored one again, while ''
  // sends null and clears it.
  const value = (sent: unknown, known: unknown) => textOrNull(sent === undefined ? known : sent)
  const address = fields(stored.address)
  return {
    type: payload.kind,
    name,
    business_name: businessName(payload, name, stored),
    mobile: value(payload.mobile, stored.mobile),
    email: value(payload.email, stored.email),
    tax_number: value(payload.taxId, stored.tax_number),
    address: {
      line_1: value(payload.addressLine1, address.line_1),
      line_2: value(payload.addressLine2, address.line_2),
      city: value(payload.city, address.city),
      state: value(payload.state, address.state),
      country: value(payload.country, address.country),
      postal_code: value(payload.postalCode, address.postal_code),
    },
  }
}

export const saveContact: EndpointHandler<'save_business_contact'> = async (vyn, { name, payload }) => {
  const { kind } = payload
  const path = `/${kind}s` as const
  const saved = (answer: unknown) => contactDetail(sourceOf(answer, vyn.session), kind)
  if (!name) return vyn.create(path, contactBody(payload), saved)
  const address = `${path}/${positiveId(name, 'contact updates')}` as const
  const stored = nativeRecord(await vyn.send('GET', address))
  return saved(await vyn.send('PUT', address, { body: contactBody(payload, stored) }))
}

export const deleteContact: EndpointHandler<'delete_business_contact'> = async (vyn, { kind, name }) => {
  const id = positiveId(name, 'contact deletion')
  return fields(await vyn.send('DELETE', `/${kind}s/${id}`, { body: {} }))
}
