/*
 * Describes what can be asked about customers and suppliers and what a site may answer, as shapes
 * that check and convert values at run time. The exported types are derived from these shapes, so
 * a change to a shape changes its type as well. The table of writable fields feeds both the body
 * of a save and the texts of the form that is read back. At the end, contactRequests pairs each
 * request's shape with that of its answer.
 */
import { contactKinds } from '../contact-access.ts'
import { anything, asAsked, each, figure, granted, having, id, maybe, words, yes } from './answers.ts'
import { archived, archiving, kind, name, paged, pageOf, paging, saved, search } from './common.ts'
import { flag, jsonLength, type Of, oneOf, optional, record, type Shape, textOrEmpty, where } from './shapes.ts'

/** What can be written of a contact, with what its form lets people type. In the order in which it is shown and sent. */
export const contactFields = {
  displayName: optional(textOrEmpty(500, 140)),
  partyType: optional(textOrEmpty(500)),
  group: optional(textOrEmpty(500)),
  territory: optional(textOrEmpty(500)),
  taxId: optional(textOrEmpty(500, 140)),
  email: optional(textOrEmpty(320, 140)),
  mobile: optional(textOrEmpty(500, 40)),
  addressLine1: optional(textOrEmpty(500, 240)),
  addressLine2: optional(textOrEmpty(500, 240)),
  city: optional(textOrEmpty(500, 140)),
  state: optional(textOrEmpty(500, 140)),
  postalCode: optional(textOrEmpty(500, 20)),
  country: optional(textOrEmpty(500)),
}
export type ContactField = keyof typeof contactFields

const payload = record({ kind, name: optional(name), ...contactFields })
export type BusinessContactPayload = Of<typeof payload>

/**
 * The name may stand beside the payload, inside it, in both places or in neither; only two
 * different names are refused. The size is measured over the whole body as JSON.
 */
const savedContact = where(
  where(
    record({ name: optional(name), payload }),
    'one name',
    ({ name, payload }) => name === undefined || payload.name === undefined || name === payload.name,
  ),
  'at most 32 KiB',
  body => jsonLength(body) <= 32_768,
)

// --- Answers ---

const askedKind = asAsked('kind', oneOf(...contactKinds))

const contactSummary = having({
  id,
  kind: askedKind,
  name: words,
  email: maybe(words),
  phone: maybe(words),
  address: maybe(words),
  taxId: maybe(words),
  balance: figure,
  currency: words,
  /** The address of a picture. */
  image: maybe(words),
  disabled: maybe(yes),
  /** Suppliers only. */
  archived: maybe(yes),
  actions: maybe(archiving),
})
export type ContactSummary = Of<typeof contactSummary>

/**
 * Taking only the members of pageOf leaves its reader behind, so the page is wrapped in paged
 * again. Without that, a page with as many rows as were asked for would not be marked full.
 */
const contactPage = paged('records', having({ ...pageOf(contactSummary).members, currency: words }))
export type ContactPage = Of<typeof contactPage>

/** What a new contact may consist of, and the choices for both kinds. */
const options = having({
  canCreateCustomer: granted,
  canCreateSupplier: granted,
  canLinkCustomer: granted,
  canLinkSupplier: granted,
  canCreateContact: granted,
  canCreateAddress: granted,
  createFields: maybe(having({ customer: maybe(each(words)), supplier: maybe(each(words)) })),
  defaultCountry: maybe(words),
  customerGroups: each(words),
  supplierGroups: each(words),
  customerTypes: each(words),
  supplierTypes: each(words),
  territories: each(words),
  countries: each(words),
})
export type BusinessContactOptions = Of<typeof options>

/**
 * Built from the keys of contactFields, so a field added there is read back in the form too.
 * Object.fromEntries forgets the key names, hence the cast.
 */
const texts = Object.fromEntries(Object.keys(contactFields).map(field => [field, maybe(words)])) as Record<
  ContactField,
  Shape<string | undefined>
>

/** A contact as the site has it, with what the account may write of it. */
const form = having({
  ...texts,
  name: id,
  kind: askedKind,
  actions: maybe(
    having({
      canEdit: granted,
      canEditContact: granted,
      canCreateContact: granted,
      canEditAddress: granted,
      canCreateAddress: granted,
    }),
  ),
  writableFields: maybe(each(words)),
})
export type BusinessContactForm = Of<typeof form>

export const contactRequests = {
  business_contact_form: { asks: record({ kind, name }), gives: form },
  business_contact_options: { asks: record({}), gives: options },
  contact_list: {
    asks: where(
      record({ ...paging, kind, search: optional(search), company: optional(name), archived: optional(flag) }),
      'an archive of suppliers alone',
      ({ kind, archived }) => kind === 'supplier' || archived === undefined,
    ),
    gives: contactPage,
  },
  delete_business_contact: { asks: record({ kind, name }), gives: anything },
  save_business_contact: { asks: savedContact, gives: saved },
  // Customers are never archived.
  set_contact_archived: { asks: record({ kind: oneOf('supplier'), name, archived: flag }), gives: archived },
}
