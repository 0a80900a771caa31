/*
 * Serves the contact screens: the choices of the form, one contact's values, and saving, deleting
 * and archiving. `contactOf` guards access to a stored contact by checking the permission for its
 * kind, then its existence, then whether the account sees its company. `OWN` and `ADDRESS` drive
 * both directions, so `form` shows the same fields that `readPayload` accepts. Writes go through
 * the business functions, whose refusals `method` translates.
 */
import { seesCompany } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import type { Contact, ContactKind } from '../../business/records.ts'
import { type ContactInput, deleteContact, saveContact, setArchived } from '../../business/writes/index.ts'
import { may, siteInvalid, siteNotFound } from '../../contract.ts'
import { type Args, type Call, contactNamed, kindOf, method, needContact } from './common.ts'
import { contactSheet } from './record-sheets.ts'

/**
 * Field names of the form on the left, keys of the contact's `address` on the right. `form` reads
 * through this table and `readPayload` writes through it.
 */
const ADDRESS = {
  addressLine1: 'line1',
  addressLine2: 'line2',
  city: 'city',
  state: 'state',
  postalCode: 'postalCode',
  country: 'country',
} as const
const OWN = ['displayName', 'partyType', 'group', 'territory', 'taxId', 'email', 'mobile'] as const

const editableFields = (kind: ContactKind): string[] =>
  [...OWN, ...Object.keys(ADDRESS)].filter(field => kind === 'customer' || field !== 'territory')

/**
 * `readPayload` compares the party type with the two values of `types` by itself, so a new type
 * has to be added there too.
 */
const CHOICES = {
  customerGroups: ['Commercial', 'Individual', 'Government'],
  supplierGroups: ['Local', 'Import', 'Services'],
  types: ['Company', 'Individual'],
  countries: ['Bahrain', 'India', 'Kuwait', 'Oman', 'Qatar', 'Saudi Arabia', 'United Arab Emirates'],
}

const options = ({ book, account }: Call) => {
  // The account's first company decides which country the form starts with.
  const country = book.company(account.companies[0]?.id ?? 0).country
  return {
    canCreateCustomer: may(account, 'customers'),
    canCreateSupplier: may(account, 'suppliers'),
    canLinkCustomer: may(account, 'customers'),
    canLinkSupplier: may(account, 'suppliers'),
    canCreateContact: true,
    canCreateAddress: true,
    createFields: { customer: editableFields('customer'), supplier: editableFields('supplier') },
    defaultCountry: country,
    customerGroups: CHOICES.customerGroups,
    supplierGroups: CHOICES.supplierGroups,
    customerTypes: CHOICES.types,
    supplierTypes: CHOICES.types,
    territories: CHOICES.countries,
    countries: CHOICES.countries,
  }
}

const contactOf = (call: Call, kind: ContactKind, name: string): Contact => {
  needContact(call.account, kind)
  const contact = contactNamed(call.book, kind, name)
  // A contact of a company that the account does not see is reported as not found, not as
  // forbidden.
  if (!seesCompany(call.account, contact)) throw siteNotFound(`${name} not found`)
  return contact
}

const form = (call: Call) => {
  const kind = kindOf(call.args)
  const contact = contactOf(call, kind, call.args.needed('name'))
  // Edit and create exclude each other. A contact with a mobile number but no address gets
  // `canEditContact` and `canCreateAddress` as true, and the other two of these pairs as false.
  const hasDetails = contact.email !== '' || contact.mobile !== ''
  const hasAddress = Object.values(contact.address).some(part => part !== '')
  return {
    name: contact.key,
    ...Object.fromEntries(OWN.map(field => [field, contact[field]])),
    ...Object.fromEntries(Object.entries(ADDRESS).map(([field, own]) => [field, contact.address[own]])),
    actions: {
      canEdit: true,
      canEditContact: hasDetails,
      canCreateContact: !hasDetails,
      canEditAddress: hasAddress,
      canCreateAddress: !hasAddress,
    },
    readableFields: editableFields(kind),
    writableFields: editableFields(kind),
  }
}

const readPayload = (payload: Args): ContactInput => {
  const input: ContactInput = { address: {} }
  for (const field of OWN) {
    // A field that was not sent stays out of the input, whereas an empty text is passed on as a
    // value.
    if (!payload.has(field)) continue
    const value = payload.text(field, 500)
    if (field !== 'partyType') input[field] = value
    else if (value === 'Company' || value === 'Individual') input.partyType = value
    else throw siteInvalid(`${value} is not a party type`)
  }
  for (const [field, own] of Object.entries(ADDRESS))
    if (payload.has(field)) input.address = { ...input.address, [own]: payload.text(field, 500) }
  return input
}

export const contactMethods = (book: Book) => ({
  business_contact_options: method(book, 'GET', options),
  business_contact_form: method(book, 'GET', form),
  save_business_contact: method(book, 'POST', call => {
    const payload = call.args.inner('payload')
    const kind = kindOf(payload)
    // `contactOf` makes this check only when there is a name, so a new contact needs it here.
    needContact(call.account, kind)
    // Read on its own line, even when the outer name wins. Behind `||` it could stay unread, and
    // `end()` would refuse the call.
    const own = payload.text('name')
    const name = call.args.text('name') || own
    // No name in either place means a new contact.
    const stored = name === '' ? undefined : contactOf(call, kind, name)
    const input = readPayload(payload)
    // Has to stand before the save, so that an unknown member stops the call while nothing is
    // written yet. It covers the payload too.
    call.args.end()
    // A new contact is known to all companies of the workspace.
    return contactSheet(call, saveContact(book, kind, input, stored?.companyId ?? null, stored))
  }),
  delete_business_contact: method(book, 'POST', call => {
    const contact = contactOf(call, kindOf(call.args), call.args.needed('name'))
    deleteContact(book, contact)
    return { name: contact.key, deleted: true }
  }),
  set_contact_archived: method(book, 'POST', call => {
    const kind = kindOf(call.args)
    if (kind !== 'supplier') throw siteInvalid('Only suppliers are archived')
    const contact = contactOf(call, kind, call.args.needed('name'))
    // A call without `archived` reads as false and so asks for the contact to be taken out of the
    // archive.
    setArchived(book, contact, call.args.flag('archived'))
    return { id: contact.key, archived: contact.archived }
  }),
})
