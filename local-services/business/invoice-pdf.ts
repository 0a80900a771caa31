/*
 * Lays out one sale or purchase as a PDF and returns its bytes. The page is drawn from top to
 * bottom, with a running y that each row moves down and that starts again near the top on a new
 * page. Header, lines and totals come first. When a statement day is given, a further page lists
 * what the same party has open with the same company.
 */
import type { Book } from './book.ts'
import { moneyText, priceText } from './money.ts'
import { Pdf } from './pdf.ts'
import { paidPrice } from './pricing.ts'
import type { Contact, Line, Purchase, Sale } from './records.ts'

interface InvoiceOptions {
  /** Adds what the party still owed on this day. */
  statementAsOf?: string
  compact?: boolean
}

const LEFT = 50
const RIGHT = 545

/**
 * Tests that the key exists, not its value, so a sale whose customerId is empty still counts as a
 * sale.
 */
const isSale = (invoice: Sale | Purchase): invoice is Sale => 'customerId' in invoice

const partyOf = (book: Book, invoice: Sale | Purchase): Contact | undefined =>
  book.contact(isSale(invoice) ? invoice.customerId : invoice.supplierId)

const statement = (book: Book, pdf: Pdf, invoice: Sale | Purchase, day: string): void => {
  const { currency } = book.company(invoice.companyId)
  const party = partyOf(book, invoice)
  const documents: readonly (Sale | Purchase)[] = isSale(invoice)
    ? book.sales.filter(one => one.customerId === party?.id)
    : book.purchases.filter(one => one.supplierId === party?.id)
  // Days are compared as text, which works as long as they are written year first, with padded
  // months and days.
  const open = documents.filter(
    one => !one.draft && one.companyId === invoice.companyId && one.date <= day && one.paid < one.total,
  )
  pdf.newPage()
  pdf.text(LEFT, 60, `Statement for ${party?.displayName ?? ''}`, 16, true)
  pdf.text(LEFT, 80, `Open invoices as of ${day}`)
  let y = 110
  // Forty rows of 16 starting at 110 end at 734, which leaves room for the total on an 842-high
  // page. The sum below still counts the open documents that are not listed.
  for (const one of open.slice(0, 40)) {
    pdf.text(LEFT, y, one.key)
    pdf.text(220, y, one.date)
    pdf.textTo(RIGHT, y, moneyText(one.total - one.paid, currency))
    y += 16
  }
  pdf.line(LEFT, RIGHT, y - 8)
  const owed = open.reduce((sum, one) => sum + one.total - one.paid, 0)
  pdf.textTo(RIGHT, y + 8, `Total due: ${currency} ${moneyText(owed, currency)}`, 11, true)
}

export const invoicePdf = (book: Book, invoice: Sale | Purchase, options: InvoiceOptions = {}) => {
  const company = book.company(invoice.companyId)
  const { currency } = company
  const party = partyOf(book, invoice)
  const title = isSale(invoice) ? 'Tax invoice' : 'Purchase invoice'
  const pdf = new Pdf(`${title} ${invoice.key}`)
  pdf.text(LEFT, 60, company.name, 18, true)
  pdf.text(LEFT, 78, company.address, 9)
  pdf.text(LEFT, 90, `Tax number ${company.taxId}`, 9)
  pdf.textTo(RIGHT, 60, title, 14, true)
  pdf.textTo(RIGHT, 78, invoice.key)
  pdf.textTo(RIGHT, 92, `Date ${invoice.date}`)
  pdf.textTo(RIGHT, 106, `Due ${invoice.dueDate}`)
  pdf.text(LEFT, 130, isSale(invoice) ? 'Billed to' : 'Supplier', 9)
  pdf.text(LEFT, 145, party?.displayName ?? '', 11, true)
  // Missing parts are dropped before joining, so a party without a city leaves no stray comma.
  pdf.text(LEFT, 159, [party?.address.line1, party?.address.city].filter(Boolean).join(', '), 9)

  const step = options.compact ? 14 : 20
  let y = 195
  // Draws at the shared y and moves it on, so on a new page y must be reset before the call.
  const head = () => {
    pdf.text(LEFT, y, 'Product', 9, true)
    pdf.textTo(360, y, 'Quantity', 9, true)
    pdf.textTo(450, y, 'Price', 9, true)
    pdf.textTo(RIGHT, y, 'Amount', 9, true)
    pdf.line(LEFT, RIGHT, y + 5)
    y += step
  }
  head()
  const price = (line: Line) => (isSale(invoice) ? paidPrice(invoice, line) : line.rate)
  for (const line of invoice.lines) {
    // Checked before the row is drawn, so a row starts at 760 at the lowest. In a sale with steps
    // of 20, y is then 780 and the paid line lands at 818, still on the page.
    if (y > 760) {
      pdf.newPage()
      y = 60
      head()
    }
    pdf.text(LEFT, y, book.itemName(line.variantId).replace('·', '-'))
    pdf.textTo(360, y, `${line.quantity} ${line.uom}`)
    pdf.textTo(450, y, priceText(price(line), currency))
    pdf.textTo(RIGHT, y, moneyText(line.total, currency))
    y += step
  }
  // y has already moved past the last row. Taking the step back puts the rule 8 below that row's
  // baseline, whichever spacing is used.
  pdf.line(LEFT, RIGHT, y - step + 8)
  if (isSale(invoice)) {
    pdf.textTo(RIGHT, y + 4, `VAT contained: ${currency} ${moneyText(invoice.tax, currency)}`, 9)
    y += 16
  }
  pdf.textTo(RIGHT, y + 6, `Total: ${currency} ${moneyText(invoice.total, currency)}`, 12, true)
  pdf.textTo(RIGHT, y + 22, `Paid: ${currency} ${moneyText(invoice.paid, currency)}`, 9)
  if (options.statementAsOf !== undefined) statement(book, pdf, invoice, options.statementAsOf)
  return pdf.bytes()
}
