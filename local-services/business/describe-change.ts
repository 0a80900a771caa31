/*
 * Looks up a changed record in the lists of the book and builds the notice of that change, with
 * its kind, domain and company. Records are compared by identity, since ids are counted for each
 * kind apart and the same number can stand in several lists.
 */
import type { Change } from '../contract.ts'
import type { Book } from './book.ts'
import type { Stamped } from './records.ts'

/** Which kind of record has changed, and whose it is; null for one that stands in no list. */
export const describeChange = (book: Book, record: Stamped, action: Change['action']): Change | null => {
  const { id, key } = record
  const kinds = [
    ['Sales Invoice', 'sales', book.sales],
    ['Purchase Invoice', 'purchases', book.purchases],
    ['Expense Claim', 'expenses', book.expenses],
    ['Payment Entry', 'wallet', book.payments],
    ['Item', 'inventory', book.products],
    ['Project', 'projects', book.projects],
  ] as const
  for (const [doctype, domain, list] of kinds) {
    const found = list.find(one => one === record)
    if (found) return { doctype, domain, action, companyId: found.companyId, id, key }
  }
  const contact = book.contacts.find(one => one === record)
  if (contact) {
    const doctype = contact.kind === 'customer' ? 'Customer' : 'Supplier'
    return { doctype, domain: 'customers', action, companyId: contact.companyId, id, key }
  }
  const task = book.tasks.find(one => one === record)
  // A task is tied to a company only through its project; a record found nowhere leaves the task
  // undefined and ends in null.
  const project = book.projects.find(one => one.id === task?.projectId)
  return project ? { doctype: 'Task', domain: 'projects', action, companyId: project.companyId, id, key } : null
}
