/*
 * Pins down the rules of the contact form as plain functions, without rendering. Generous default
 * answers are narrowed one right at a time, and `written` turns the resulting rights into a short
 * string to compare. The address check then takes its rights from the same `contactRights`, while
 * the payload cases pass in their own `may`.
 */
import { expect, it } from 'vitest'
import {
  type BusinessContactForm,
  type BusinessContactOptions,
  type ContactDraft,
  type ContactField,
  contactEditableFields,
  contactRights,
  emptyForm,
  isAddressValid,
  optionsWithCurrent,
  savePayload,
} from './contact-form.ts'

const everything = [...contactEditableFields]
/**
 * Everything is permitted by default, so a row names just the right that it takes away.
 */
const options = (changes: Partial<BusinessContactOptions> = {}): BusinessContactOptions => ({
  canCreateCustomer: true,
  canCreateSupplier: true,
  canLinkCustomer: true,
  canLinkSupplier: true,
  canCreateContact: true,
  canCreateAddress: true,
  createFields: { customer: everything, supplier: everything },
  defaultCountry: 'Oman',
  customerGroups: [],
  supplierGroups: [],
  customerTypes: [],
  supplierTypes: [],
  territories: [],
  countries: [],
  ...changes,
})
type Actions = NonNullable<BusinessContactForm['actions']>
/**
 * Details and address can be edited but not created, as for a contact that already has both.
 * `canCreateAddress: false` also means that an entered address is not a new one.
 */
const may = (changes: Partial<Actions> = {}): Actions => ({
  canEdit: true,
  canEditContact: true,
  canCreateContact: false,
  canEditAddress: true,
  canCreateAddress: false,
  ...changes,
})
const stored = (changes: Partial<BusinessContactForm> = {}): BusinessContactForm => ({
  name: 'C-1',
  kind: 'customer',
  displayName: 'Delmar Hotels',
  email: 'a@delmar.test',
  actions: may(),
  writableFields: everything,
  ...changes,
})

/** Which of some telling fields may be written. */
const written = (rights: ReturnType<typeof contactRights>) =>
  (['displayName', 'email', 'city', 'country'] as const).filter(rights.may).join(' ')

// Losing the kind, `displayName` or `partyType` closes the whole form, hence the empty strings.
// The `1` shows that only a real `true` counts. Without the link right, email and address go
// together, but a supplier keeps its country.
it.each<[string, 'customer' | 'supplier', Partial<BusinessContactOptions>, string]>([
  ['all', 'customer', {}, 'displayName email city country'],
  ['no such kind', 'customer', { canCreateCustomer: false }, ''],
  ['a right that is no boolean', 'supplier', { canCreateSupplier: 1 as unknown as boolean }, ''],
  ['no party type', 'customer', { createFields: { customer: ['displayName', 'email'] } }, ''],
  ['no fields at all', 'supplier', { createFields: { customer: everything } }, ''],
  ['nothing linked to a customer', 'customer', { canLinkCustomer: false }, 'displayName'],
  [
    'nothing linked to a supplier, whose country is its own',
    'supplier',
    { canLinkSupplier: false },
    'displayName country',
  ],
  ['no address', 'customer', { canCreateAddress: false }, 'displayName email'],
])('lets a new contact have what the server says: %s', (_, kind, changes, fields) => {
  expect(written(contactRights({ kind, contactId: undefined, options: options(changes), stored: undefined }))).toBe(
    fields,
  )
})

// A wrong name or kind in the answer closes the form just as a missing right does. For the
// details, either the right to edit or the right to create is enough.
it.each<[string, Partial<BusinessContactForm>, string]>([
  ['all', {}, 'displayName email city country'],
  ['another contact', { name: 'C-2' }, ''],
  ['another kind', { kind: 'supplier' }, ''],
  ['no right', { actions: may({ canEdit: false }) }, ''],
  ['one field', { writableFields: ['email'] }, 'email'],
  [
    'new details only',
    { actions: may({ canEditContact: false, canCreateContact: true }) },
    'displayName email city country',
  ],
  ['no details, no address', { actions: may({ canEditContact: false, canEditAddress: false }) }, 'displayName'],
])('lets a stored contact be changed as its answer says: %s', (_, changes, fields) => {
  const rights = contactRights({ kind: 'customer', contactId: 'C-1', options: options(), stored: stored(changes) })
  expect(written(rights)).toBe(fields)
})

/**
 * Without a contact the id is undefined too, which makes these the rights of a new one.
 */
const rightsOf = (contact?: BusinessContactForm) =>
  contactRights({ kind: 'customer', contactId: contact?.name, options: options(), stored: contact })
const set = (...fields: ContactField[]) => new Set(fields)

// The country never begins an address, and blanks count as empty. An emptied city passes where the
// address exists already, but a city alone fails once `canCreateAddress` makes it a first address.
// Untouched address fields aren't checked, whatever they hold.
it.each<[string, BusinessContactForm | undefined, Partial<ContactDraft>, ContactField[], boolean]>([
  ['the country alone', undefined, { country: 'Oman' }, ['country'], true],
  ['a postal code', undefined, { country: 'Oman', postalCode: '111' }, ['postalCode'], false],
  ['blanks', undefined, { postalCode: '  ' }, ['postalCode'], true],
  ['a whole one', undefined, { country: 'Oman', city: 'Sur', addressLine1: '1 Quay' }, ['city', 'addressLine1'], true],
  ['a blank city', undefined, { country: 'Oman', city: ' ', addressLine1: '1 Quay' }, ['addressLine1'], false],
  ['one that is there already', stored(), { city: '', addressLine1: '1 Quay' }, ['city'], true],
  ['a first one', stored({ actions: may({ canCreateAddress: true }) }), { city: 'Sur' }, ['city'], false],
  ['nothing of it changed', stored({ actions: may({ canCreateAddress: true }) }), { city: 'Sur' }, ['email'], true],
])('asks for a whole address only when a new one was begun: %s', (_, contact, texts, changed, valid) => {
  expect(isAddressValid({ ...emptyForm('customer'), ...texts }, set(...changed), rightsOf(contact))).toBe(valid)
})

it('sends of a new contact what is filled in, of a stored one what was changed and may still be', () => {
  const created = { ...emptyForm('supplier', 'Oman'), displayName: ' Acme ', taxId: '', email: '' }
  // The name goes out untrimmed. The empty tax number is sent because it was touched, the empty
  // email is not, and mobile is both refused and undefined.
  expect(savePayload(created, false, field => field !== 'mobile', set('taxId', 'mobile'))).toEqual({
    kind: 'supplier',
    displayName: ' Acme ',
    partyType: 'Company',
    taxId: '',
    country: 'Oman',
  })
  const edited = stored({ email: '', city: 'Sur' })
  // An emptied email is sent as `''`, which is how a value gets cleared. City was touched but is
  // refused, group was touched but has no value, and the name was never touched.
  expect(savePayload(edited, true, field => field !== 'city', set('city', 'email', 'group'))).toEqual({
    kind: 'customer',
    name: 'C-1',
    email: '',
  })
})

it('keeps a stored value among the choices, each once', () => {
  // The current value goes first into a set, so its second appearance in the list is dropped and
  // the rest keep their order.
  expect(optionsWithCurrent(['Local', 'Import'], 'Import')).toEqual(['Import', 'Local'])
  expect(optionsWithCurrent(['Local'], '')).toEqual(['Local'])
})
