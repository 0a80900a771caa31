// Invoices as PDF. The site keeps a receipt of each one, by which the same bytes can be had again.

import { createHash, randomUUID } from 'node:crypto'
import type { Book } from '../../business/book.ts'
import { invoicePdf } from '../../business/invoice-pdf.ts'
import type { Purchase, Sale } from '../../business/records.ts'
import { siteForbidden, siteInvalid, siteNotFound } from '../../contract.ts'
import { type Call, method, need } from './common.ts'
import { purchaseNamed, saleNamed } from './visible-records.ts'

/**
 * The key is what a caller sends as format_key. statement_available decides in render whether a
 * statement or a date for it is accepted.
 */
const FORMATS = [
  { key: 'vyn_pdf', label: 'Orvanta invoice', renderer: 'vyn_tex', statement_available: true },
  { key: 'Compact', label: 'Compact', renderer: 'native', statement_available: false },
]
const MAXIMUM = 52_428_800

/**
 * Takes text or bytes and gives lower-case hex, so the digests of records and of the PDF look
 * alike.
 */
const digest = (content: string | Uint8Array): string => createHash('sha256').update(content).digest('hex')

/**
 * Each kind of invoice has its own right, checked before the lookup. All three methods pass
 * through here, so none can reach an invoice without it.
 */
const invoiceOf = (call: Call): Sale | Purchase => {
  const { args, account } = call
  const doctype = args.needed('doctype')
  const name = args.needed('name')
  if (doctype === 'Sales Invoice') {
    need(account, 'dashboard', 'sales')
    return saleNamed(call, name)
  }
  if (doctype !== 'Purchase Invoice') throw siteInvalid(`${doctype} cannot be printed`)
  need(account, 'dashboard', 'purchases')
  return purchaseNamed(call, name)
}

const render = (call: Call) => {
  const { book, args, account, siteUrl } = call
  const invoice = invoiceOf(call)
  // document_pdf_options reports the same rule through its available field.
  if (invoice.draft) throw siteInvalid('A draft cannot be printed')
  const format = FORMATS.find(one => one.key === args.needed('format_key'))
  if (!format) throw siteNotFound(`Print Format ${args.text('format_key')} not found`)
  const statement = args.flag('statement')
  // A date without a statement is refused too for formats that have none.
  if ((statement || args.has('as_of')) && !format.statement_available) throw siteInvalid('This format has no statement')
  // Stays null when no date is sent. A statement is then drawn up to the book's today, while
  // render_options still reports null.
  const asOf = args.has('as_of') ? args.day('as_of') : null
  const content = invoicePdf(book, invoice, {
    compact: format.key === 'Compact',
    ...(statement ? { statementAsOf: asOf ?? book.today } : {}),
  })
  // The receipt describes the invoice as it was at this moment: its digest covers the whole record
  // as JSON, and sha256 covers the PDF bytes.
  return {
    receipt_id: randomUUID(),
    document_type: args.text('doctype'),
    document_name: invoice.key,
    document_version: invoice.modified,
    document_digest: digest(JSON.stringify(invoice)),
    format_key: format.key,
    template_version: '1',
    template_digest: digest(JSON.stringify(format)),
    render_options: { statement, as_of: asOf },
    mime_type: 'application/pdf',
    filename: `${invoice.key}.pdf`,
    byte_length: content.byteLength,
    sha256: digest(content),
    content_base64: Buffer.from(content).toString('base64'),
    site: new URL(siteUrl).host,
    actor: account.email,
  }
}

export const invoicePdfMethods = (book: Book) => {
  // Receipts live in memory for as long as this set of methods, and a new set starts empty.
  const receipts = new Map<string, ReturnType<typeof render>>()
  return {
    document_pdf_options: method(book, 'GET', call => {
      const invoice = invoiceOf(call)
      return {
        doctype: call.args.text('doctype'),
        name: invoice.key,
        available: !invoice.draft,
        default_format: 'vyn_pdf',
        primary_pdf_format: 'vyn_pdf',
        receipts_available: true,
        max_pdf_bytes: MAXIMUM,
        formats: FORMATS,
      }
    }),
    render_document_pdf: method(book, 'POST', call => {
      const receipt = render(call)
      receipts.set(receipt.receipt_id, receipt)
      return receipt
    }),
    resolve_document_pdf: method(book, 'GET', call => {
      const receipt = receipts.get(call.args.needed('receipt_id'))
      // The invoice is looked up again, so someone who has lost the right to it cannot fetch the
      // PDF by its receipt.
      const invoice = invoiceOf(call)
      // An unknown receipt gives undefined here, which differs from the key as well, so both cases
      // end as not found.
      if (receipt?.document_name !== invoice.key) throw siteNotFound('This PDF is no longer kept')
      // A receipt belongs to the account that made it, even if others may see the invoice.
      if (receipt.actor !== call.account.email) throw siteForbidden()
      // This is the stored receipt and not a new rendering, so the bytes stay the same after the
      // invoice changes.
      return receipt
    }),
  }
}
