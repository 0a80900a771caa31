/*
 * Creates, changes, archives and deletes customers and suppliers, working directly on the records
 * the book holds. Saving checks the merged name and e-mail first, then either adds a new contact
 * or alters the stored one in place. Deletion depends on a search for documents and projects that
 * name the contact, while archiving needs no such check and also serves products.
 */
import type { Book } from '../book.ts'
import type { Address, Contact, ContactKind, Product } from '../records.ts'
import { invalid, newRecord, Refusal } from './common.ts'

export type ContactInput = Partial<
  Pick<Contact, 'displayName' | 'partyType' | 'group' | 'territory' | 'taxId' | 'email' | 'mobile'>
> & { address?: Partial<Address> }

export const saveContact = (
  book: Book,
  kind: ContactKind,
  input: ContactInput,
  companyId: number | null,
  stored?: Contact,
  clientId?: string,
): Contact => {
  // Only an absent name falls back to the stored one; an empty name is refused.
  const displayName = input.displayName ?? stored?.displayName ?? ''
  if (displayName.trim() === '') throw invalid('displayName', 'A name is required.')
  const email = input.email ?? stored?.email ?? ''
  if (email !== '' && !/^[^\s@]+@[^\s@]+$/.test(email)) throw invalid('email', 'The e-mail address is not valid.')
  const blank = { line1: '', line2: '', city: '', state: '', postalCode: '', country: '' }
  if (!stored) {
    const contact: Contact = {
      ...newRecord(book, 'contact', book.nextKey(kind === 'customer' ? 'CUST' : 'SUPP')),
      kind,
      companyId,
      partyType: 'Company',
      group: kind === 'customer' ? 'Commercial' : 'Local',
      territory: '',
      taxId: '',
      mobile: '',
      openingBalance: 0,
      archived: false,
      ...input,
      displayName,
      email,
      address: { ...blank, ...input.address },
      clientId,
    }
    book.addContact(contact)
    return contact
  }
  // Merges the address by field, so that giving one part of it keeps the others.
  Object.assign(stored, input, { address: { ...stored.address, ...input.address } })
  book.touch(stored)
  return stored
}

/**
 * Drafts count too, and one use is enough.
 */
export const isLinkedContact = (book: Book, { id }: Contact): boolean =>
  book.sales.some(one => one.customerId === id) ||
  book.purchases.some(one => one.supplierId === id) ||
  book.projects.some(one => one.customerId === id)

export const deleteContact = (book: Book, contact: Contact): void => {
  if (isLinkedContact(book, contact))
    throw new Refusal('linked', `${contact.displayName} has documents and cannot be deleted.`)
  book.removeContact(contact)
}

export const setArchived = (book: Book, record: Contact | Product, archived: boolean): void => {
  record.archived = archived
  book.touch(record)
}
