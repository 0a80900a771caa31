// The PDF of a final invoice lies at an address of its own that is good without signing in, for a short while.

import { createHmac, randomBytes, timingSafeEqual } from 'node:crypto'
import type { Hono } from 'hono'
import type { Book } from '../../business/book.ts'
import { invoicePdf } from '../../business/invoice-pdf.ts'
import { type PosEnv, posForbidden, posNotFound } from '../../contract.ts'
import { answer, have, idOf } from './common.ts'
import { readableSales } from './transactions.ts'

/**
 * Five minutes are 300,000 milliseconds, the unit of getTime(), to which this is added.
 */
const LIFETIME_MS = 5 * 60_000

/**
 * Both route sets share one secret through this closure. They have to come from the same call, or
 * the open route would refuse the addresses that the other one hands out.
 */
export const invoicePdfRoutes = (book: Book): { signedIn(app: Hono<PosEnv>): void; open(app: Hono): void } => {
  // Kept in memory alone, so a restart ends all addresses given out before.
  const secret = randomBytes(32)
  // The space keeps the two numbers apart: without it, 1 and 23 would sign the same text as 12 and
  // 3.
  const sign = (id: number, expires: number): Buffer => createHmac('sha256', secret).update(`${id} ${expires}`).digest()
  return {
    signedIn(app) {
      app.get(
        '/invoices/:id{[0-9]+}/pdf',
        answer(context => {
          const invoices = readableSales(book, context.get('account'))
          const { id } = have(
            invoices.find(one => one.id === idOf(context) && !one.draft),
            'invoice',
          )
          const expires = book.clock().getTime() + LIFETIME_MS
          const signature = sign(id, expires).toString('hex')
          return { download_url: `/mobile/invoices/${id}/pdf?expires=${expires}&signature=${signature}` }
        }),
      )
    },
    open(app) {
      app.get('/mobile/invoices/:id{[0-9]+}/pdf', context => {
        const id = Number(context.req.param('id'))
        const expires = Number(context.req.query('expires'))
        const given = Buffer.from(context.req.query('signature') ?? '', 'hex')
        const valid = sign(id, expires)
        // Decoding hex stops at the first bad character, so a damaged signature comes out shorter.
        // The lengths are compared first because timingSafeEqual throws when they differ.
        if (given.length !== valid.length || !timingSafeEqual(given, valid) || expires < book.clock().getTime())
          throw posForbidden('This address is no longer valid.')
        // There is no account here, so the search covers all sales. The invoice is looked up again
        // because it may have changed since the address was made.
        const invoice = book.sales.find(one => one.id === id && !one.draft)
        if (!invoice) throw posNotFound('invoice')
        return context.body(invoicePdf(book, invoice), 200, { 'Content-Type': 'application/pdf' })
      })
    },
  }
}
