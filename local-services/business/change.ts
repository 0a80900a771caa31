/*
 * Finds one record of the book by its kind and its id or key, checks the patch against it, then
 * removes the record or writes the fields onto it in place. The checks come before the first
 * change, so a refused patch leaves the book as it was.
 */
import type { Book } from './book.ts'
import { priceSale } from './pricing.ts'
import type { Sale, Stamped } from './records.ts'

/**
 * Changes a record behind everyone's back. The patch names the record's own fields (see records.ts); `deleted: true`
 * takes the record away.
 */
export const changeRecord = (book: Book, kind: string, id: string, patch: Record<string, unknown>): void => {
  const lists: Record<string, readonly Stamped[]> = {
    invoices: book.sales,
    sales: book.sales,
    purchases: book.purchases,
    expenses: book.expenses,
    payments: book.payments,
    customers: book.contacts.filter(one => one.kind === 'customer'),
    suppliers: book.contacts.filter(one => one.kind === 'supplier'),
    products: book.products,
    projects: book.projects,
    tasks: book.tasks,
  }
  const record = lists[kind]?.find(one => String(one.id) === id || one.key === id)
  if (!record) throw new Error(`There is no ${id} among the ${kind}`)
  const { deleted, ...fields } = patch
  const unknown = Object.keys(fields).filter(name => !Object.hasOwn(record, name))
  if (unknown.length > 0) throw new Error(`A record of ${kind} has no ${unknown.join(', ')}`)
  if (deleted === true) {
    book.remove(record)
    return
  }
  Object.assign(record, fields)
  // What a sale amounts to depends on its other fields, so it is priced again before the record is
  // touched.
  if (kind === 'invoices' || kind === 'sales') priceSale(book, record as Sale)
  book.touch(record)
}
