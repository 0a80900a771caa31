// The arithmetic of a sales or purchase document: what each line adds to the total.

import type { Book } from './book.ts'
import { extend } from './money.ts'
import { type Line, lineQuantityOf, type Purchase, type Sale } from './records.ts'

/** The share of a line's gross price that is finally paid: after both discounts, with the tax where it is added. */
const paidShare = (sale: Sale, line: Line): number =>
  (1 - line.discountPercentage / 100) *
  (1 - sale.discountPercentage / 100) *
  (sale.taxIncluded ? 1 : 1 + sale.taxPercent / 100)

/** What one unit of the line costs the customer, tax and discounts included. */
export const paidPrice = (sale: Sale, line: Line): number => Math.round(line.rate * paidShare(sale, line) + 1e-7)

export const priceSale = (book: Book, sale: Sale): void => {
  const { currency } = book.company(sale.companyId)
  sale.total = 0
  sale.cost = 0
  for (const line of sale.lines) {
    line.total = extend(line.quantity, line.rate, currency, paidShare(sale, line))
    line.cost = extend(lineQuantityOf(line), book.variant(line.variantId)?.cost ?? 0, currency)
    sale.total += line.total
    sale.cost += line.cost
  }
  sale.tax = sale.total - Math.round(sale.total / (1 + sale.taxPercent / 100))
}

export const pricePurchase = (book: Book, purchase: Purchase): void => {
  const { currency } = book.company(purchase.companyId)
  purchase.total = 0
  for (const line of purchase.lines) {
    line.total = extend(line.quantity, line.rate, currency)
    line.cost = line.total
    purchase.total += line.total
  }
}
