// Drafts of sales.

import type { Account } from '../../contract.ts'
import type { Book } from '../book.ts'
import { isDay } from '../days.ts'
import { priceSale } from '../pricing.ts'
import { type Line, lineQuantityOf, type Sale } from '../records.ts'
import { invalid, newRecord, timeOfDay } from './common.ts'

interface LineInput {
  variantId: number
  quantity: number
  /** Absent: the product's own unit. */
  uom?: string
  rate: number
  discountPercentage: number
  description: string
  /** Of a line that was there before. */
  key?: string
}

/**
 * The whole sale as it should be afterwards. Its lines replace the stored ones, so a stored line
 * whose key is not sent is dropped.
 */
export interface SaleInput {
  companyId: number
  locationId: number
  customerId: number
  date: string
  dueDate: string
  reference: string
  taxTemplate: string
  discountPercentage: number
  remarks: string
  lines: LineInput[]
  clientId?: string
}

/**
 * Checks one line and builds it anew. `stored` holds the lines of the draft being saved, and is
 * empty for a new sale.
 */
const saleLine = (book: Book, input: LineInput, companyId: number, stored: Line[]): Line => {
  const product = book.productOf(input.variantId)
  const variant = book.variant(input.variantId)
  if (!product || !variant || product.companyId !== companyId) throw invalid('lines', 'A product was not found.')
  // A key must name a line of this very draft, so a new sale cannot bring any.
  const kept = stored.find(line => line.key === input.key)
  if (input.key !== undefined && !kept) throw invalid('lines', 'A line of this draft was not found.')
  const onSale = product.forSale && !product.archived && !variant.disabled
  // A product withdrawn from sale may stay on a line that already had it, so an old draft can
  // still be saved. It cannot be put on a new line, nor take the place of another variant.
  if (!onSale && kept?.variantId !== input.variantId) throw invalid('lines', `${product.name} is not for sale.`)
  const uom = input.uom ?? product.unit
  // The product's own unit counts as 1. A unit listed with factor 12 gives 12, and one that is not
  // listed gives undefined and is refused next.
  const factor = uom === product.unit ? 1 : product.units.find(unit => unit.uom === uom)?.factor
  if (factor === undefined) throw invalid('lines', `${product.name} is not sold by the ${uom}.`)
  // Written as a negation so that NaN is refused along with 0 and negative numbers.
  if (!(input.quantity > 0)) throw invalid('lines', 'The quantity must be above 0.')
  // A rate of 0 is allowed, a negative one or NaN is not. Beyond the largest safe integer, amounts
  // would lose exactness.
  if (!(input.rate >= 0) || input.quantity * input.rate > Number.MAX_SAFE_INTEGER)
    throw invalid('lines', 'The amount of a line is too large.')
  // A kept line retains its id and key. A new one with id 7 gets the key row7.
  const id = kept?.id ?? book.next('line')
  return {
    id,
    key: kept?.key ?? `row${id}`,
    variantId: input.variantId,
    quantity: input.quantity,
    uom,
    factor,
    rate: input.rate,
    discountPercentage: input.discountPercentage,
    description: input.description,
    total: 0,
    cost: 0,
  }
}

/**
 * Makes a new draft, or saves over `stored`. The sale is built as a separate object, so a refusal
 * as late as the check of the total leaves the stored one as it was.
 */
export const saveSale = (book: Book, account: Account, input: SaleInput, stored?: Sale): Sale => {
  const company = book.company(input.companyId)
  if (stored && !stored.draft) throw invalid('status', 'A final invoice cannot be changed.')
  const customer = book.contact(input.customerId)
  // A customer without a company is open to every company. An unknown customer fails the same
  // test, its kind being undefined.
  if (customer?.kind !== 'customer' || (customer.companyId ?? company.id) !== company.id)
    throw invalid('customer', 'This customer was not found.')
  if (!company.locations.some(location => location.id === input.locationId))
    throw invalid('location', 'This location does not belong to the company.')
  if (!isDay(input.date) || !isDay(input.dueDate)) throw invalid('date', 'The date is not valid.')
  // The dates are compared as texts, so isDay has to pass both first. The same day is allowed.
  if (input.dueDate < input.date) throw invalid('dueDate', 'The due date cannot be before the invoice date.')
  const template = company.taxTemplates.find(one => one.name === input.taxTemplate)
  if (input.taxTemplate !== '' && !template) throw invalid('taxTemplate', 'This tax template was not found.')
  // Counted before saleLine runs, since that takes line ids from the book.
  if (input.lines.length < 1 || input.lines.length > 100) throw invalid('lines', 'An invoice needs 1 to 100 lines.')
  const lines = input.lines.map(line => saleLine(book, line, company.id, stored?.lines ?? []))

  // A stored draft keeps its id and key, and no new invoice number is drawn for it. Time, creator,
  // sales person and clientId also stay as first saved, even if another account saves it now.
  const sale: Sale = {
    ...(stored ?? newRecord(book, 'document', book.nextKey('SINV', input.date))),
    companyId: company.id,
    locationId: input.locationId,
    customerId: customer.id,
    date: input.date,
    time: stored?.time ?? timeOfDay(book),
    dueDate: input.dueDate,
    reference: input.reference,
    taxTemplate: input.taxTemplate,
    taxPercent: template?.percent ?? 0,
    taxIncluded: template?.included ?? true,
    discountPercentage: input.discountPercentage,
    remarks: input.remarks,
    lines,
    draft: true,
    total: 0,
    tax: 0,
    cost: 0,
    paid: 0,
    createdBy: stored?.createdBy ?? account.id,
    salesPersonId: stored?.salesPersonId ?? null,
    clientId: stored?.clientId ?? input.clientId,
  }
  priceSale(book, sale)
  // Has to follow priceSale, since the total is 0 until then. A total that is not a whole number
  // is refused too.
  if (!Number.isSafeInteger(sale.total)) throw invalid('lines', 'The total is too large.')
  return book.keep(book.sales, sale, stored)
}

/** From now on it counts, and the goods have left the store. */
export const submitSale = (book: Book, sale: Sale): void => {
  // A second submission would take the goods out of stock twice.
  if (!sale.draft) throw invalid('status', 'This invoice is final already.')
  sale.draft = false
  const { companyId, locationId, key, date, time, lines } = sale
  // The quantity is negative because goods go out. The cost is the variant's at this moment, not
  // when the draft was saved, and counts as 0 where none is known.
  book.move(
    { companyId, locationId, type: 'sale', reference: key, date, time },
    lines.map(line => ({
      variantId: line.variantId,
      quantity: -lineQuantityOf(line),
      cost: book.variant(line.variantId)?.cost ?? 0,
    })),
  )
  book.touch(sale)
}

/**
 * Only a draft can go: submitting has moved stock, and nothing here would bring it back.
 */
export const deleteSale = (book: Book, sale: Sale): void => {
  if (!sale.draft) throw invalid('status', 'A final invoice cannot be deleted.')
  book.remove(sale)
}
