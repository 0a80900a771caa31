import type { Hono } from 'hono'
import type { Book } from '../../business/book.ts'
import type { PosEnv } from '../../contract.ts'
import { contactRoutes } from './contacts.ts'
import { documentRoutes } from './documents.ts'
import { invoicePdfRoutes } from './invoice-pdf.ts'
import { overviewRoutes } from './overview.ts'
import { productRoutes } from './products.ts'
import { transactionRoutes } from './transactions.ts'

/** All business data of the POS service: routes for those who are signed in, and the signed addresses. */
export const posDataRoutes = (book: Book): { signedIn(app: Hono<PosEnv>): void; open(app: Hono): void } => {
  const invoicePdfs = invoicePdfRoutes(book)
  return {
    signedIn(app) {
      for (const add of [transactionRoutes, contactRoutes, productRoutes, overviewRoutes, documentRoutes])
        add(app, book)
      invoicePdfs.signedIn(app)
    },
    open: invoicePdfs.open,
  }
}
