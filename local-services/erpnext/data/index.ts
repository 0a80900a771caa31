/*
 * Gathers the method maps of the neighbouring modules into one record that the site can look up by
 * full name. Each module gets the same book, so a change made through one is seen by the others;
 * approvals go to their own module alone.
 */
import type { Approvals } from '../../business/approvals.ts'
import type { Book } from '../../business/book.ts'
import type { ErpnextMethod } from '../../contract.ts'
import { approvalMethods } from './approvals.ts'
import { method } from './common.ts'
import { contactMethods } from './contacts.ts'
import { dashboardMethods } from './dashboard.ts'
import { expenseMethods } from './expenses.ts'
import { fileMethods } from './files.ts'
import { invoicePdfMethods } from './invoice-pdf.ts'
import { productMethods } from './products.ts'
import { projectMethods } from './projects.ts'
import { recordMethods } from './records.ts'
import { salesMethods } from './sales.ts'

/** All business data of a workspace, by the methods' full names. */
export const erpnextDataMethods = (book: Book, approvals: Approvals): Record<string, ErpnextMethod> => {
  // Names share one space here: if two modules used the same one, the later spread would win
  // without an error.
  const desktop = {
    ...dashboardMethods(book),
    ...recordMethods(book),
    ...salesMethods(book),
    ...contactMethods(book),
    ...expenseMethods(book),
    ...productMethods(book),
    ...projectMethods(book),
    ...invoicePdfMethods(book),
    ...approvalMethods(book, approvals),
  }
  // The prefix is added in one place, so modules use short names such as expense_claim_form. File
  // methods get a different prefix, which keeps their plain names, like list or search, apart.
  return {
    ...Object.fromEntries(Object.entries(desktop).map(([name, one]) => [`orvanta.desktop_api.${name}`, one])),
    ...Object.fromEntries(
      Object.entries(fileMethods(book)).map(([name, one]) => [`orvanta.desktop_files.${name}`, one]),
    ),
    'orvanta.desktop_mobile.capabilities': method(book, 'GET', () => ({ files: { enabled: true } })),
  }
}
