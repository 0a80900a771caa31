// The business that both local services show: one book of records, from one seed.

import { fileAt } from '../erpnext/data/files.ts'
import { erpnextDataMethods } from '../erpnext/data/index.ts'
import { posDataRoutes } from '../pos/data/index.ts'
import { Approvals } from './approvals.ts'
import type { Business, BusinessOptions } from './business.ts'
import { changeRecord } from './change.ts'
import { describeChange } from './describe-change.ts'
import { generateBook } from './generate.ts'

export { dashboardFigures } from './expected.ts'

/**
 * Both services get the same book object, so a record changed through one is seen by the other.
 */
export const createBusiness = (options: BusinessOptions & { now?: () => Date }): Business => {
  const book = generateBook(options.seed, options.today, options.now ?? (() => new Date()))
  const pos = posDataRoutes(book)
  // The ERPNext methods hold this same object, so a listener set later through onApprovals sits on
  // the instance they use.
  const approvals = new Approvals(book)
  return {
    book,
    companies: book.companies,
    posRoutes: pos.signedIn,
    posOpenRoutes: pos.open,
    erpnextMethods: erpnextDataMethods(book, approvals),
    erpnextFile: address => fileAt(book, address),
    change: (kind, id, patch) => changeRecord(book, kind, id, patch),
    onChange(listener) {
      // A plain assignment, so a second call replaces the earlier listener.
      book.tell = (record, action) => {
        const change = describeChange(book, record, action)
        if (change) listener(change)
        // This runs after the listener, so a listener that throws keeps approvals from being told.
        // A claim without a company is not passed on.
        if (change?.doctype === 'Expense Claim' && change.companyId !== null) approvals.tell(change.companyId)
      }
    },
    onApprovals(listener) {
      approvals.tell = listener
    },
  }
}
