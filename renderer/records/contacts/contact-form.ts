// What can be written of a contact. The server decides it field by field, anew with every answer; nothing else is sent.

import type { ContactKind } from '../../../shared/contact-access.ts'
import {
  type BusinessContactForm,
  type BusinessContactOptions,
  type BusinessContactPayload,
  type ContactField,
  contactFields,
} from '../../../shared/requests/contacts.ts'

export type { BusinessContactForm, BusinessContactOptions, BusinessContactPayload, ContactField }

export const communicationFields = ['email', 'mobile'] as const
export const addressFields = ['addressLine1', 'addressLine2', 'city', 'state', 'postalCode', 'country'] as const
/** In the order in which they are shown and sent. */
export const contactEditableFields = Object.keys(contactFields) as ContactField[]

/** What is written. */
export interface ContactDraft extends Partial<Record<ContactField, string>> {
  name: string
  kind: ContactKind
}

export const emptyForm = (kind: ContactKind, country = ''): ContactDraft => ({
  name: '',
  kind,
  displayName: '',
  partyType: 'Company',
  country,
})

export const backRoute = (kind: ContactKind): string => `/contacts/${kind}s`

/** A stored value stays a choice when the server offers it no more. */
export const optionsWithCurrent = (options: readonly string[], current = ''): string[] =>
  [...new Set([current, ...options])].filter(option => option !== '')

export const mayCreateKind = (options: BusinessContactOptions | undefined, kind: ContactKind): boolean =>
  (kind === 'customer' ? options?.canCreateCustomer : options?.canCreateSupplier) === true

interface EditorAnswers {
  kind: ContactKind
  /** Of a stored contact. */
  contactId: string | undefined
  options: BusinessContactOptions | undefined
  stored: BusinessContactForm | undefined
}

export interface ContactRights {
  /** Whether the contact may be written at all. */
  party: boolean
  may: (field: ContactField) => boolean
  /** An address that is entered will be a new one. */
  createsAddress: boolean
}

const isOneOf = (fields: readonly string[], field: string) => fields.includes(field)

export const contactRights = ({ kind, contactId, options, stored }: EditorAnswers): ContactRights => {
  const isNew = contactId === undefined
  const { actions } = stored ?? {}
  const writable = (isNew ? options?.createFields?.[kind] : stored?.writableFields) ?? []
  const party = isNew
    ? mayCreateKind(options, kind) && isOneOf(writable, 'displayName') && isOneOf(writable, 'partyType')
    : stored?.kind === kind && stored.name === contactId && actions?.canEdit === true

  const links = (kind === 'customer' ? options?.canLinkCustomer : options?.canLinkSupplier) === true
  const communication = isNew
    ? links && options?.canCreateContact === true
    : actions?.canEditContact === true || actions?.canCreateContact === true
  const address = isNew
    ? links && options?.canCreateAddress === true
    : actions?.canEditAddress === true || actions?.canCreateAddress === true

  return {
    party,
    may: field => {
      if (!party || !isOneOf(writable, field)) return false
      if (isOneOf(communicationFields, field)) return communication
      // A supplier has a country of its own, besides that of its address.
      return !isOneOf(addressFields, field) || address || (kind === 'supplier' && field === 'country')
    },
    createsAddress: isNew || actions?.canCreateAddress === true,
  }
}

const isBlank = (text: string | undefined) => (text ?? '').trim() === ''

/** A new address that was begun needs a street, a city and a country; the country alone begins none. */
export const isAddressValid = (
  form: ContactDraft,
  changed: ReadonlySet<ContactField>,
  { may, createsAddress }: ContactRights,
): boolean =>
  !createsAddress ||
  !addressFields.some(may) ||
  !addressFields.some(field => changed.has(field)) ||
  addressFields.every(field => field === 'country' || isBlank(form[field])) ||
  !(isBlank(form.addressLine1) || isBlank(form.city) || isBlank(form.country))

/** Of a stored contact only what was changed, of a new one also what was filled in for the user. */
export const savePayload = (
  form: ContactDraft,
  isEditing: boolean,
  may: (field: ContactField) => boolean,
  changed: ReadonlySet<ContactField>,
): BusinessContactPayload => {
  const payload: BusinessContactPayload = { kind: form.kind, ...(isEditing && { name: form.name }) }
  for (const field of contactEditableFields) {
    const value = form[field]
    if (value === undefined || !may(field)) continue
    const always = !isEditing && (field === 'displayName' || field === 'partyType' || value !== '')
    if (always || changed.has(field)) payload[field] = value
  }
  return payload
}
