// Draft invoices, from the owner's words and changed by them.

import type { Book } from '../business/book.ts'
import { addDays } from '../business/days.ts'
import { priceText } from '../business/money.ts'
import type { CompanyBook, Contact, Sale, Variant } from '../business/records.ts'
import { type SaleInput, saveSale } from '../business/writes/index.ts'
import type { Location } from '../contract.ts'
import { customersOf, matching, similar } from './names.ts'
import { dayName } from './period.ts'
import type { PreparedDocument } from './records.ts'
import type { Reply, Task } from './skill.ts'
import { amount, plain, table } from './writing.ts'

/**
 * The most products offered when a name fits several or none.
 */
const OPTIONS = 8
/**
 * The most products offered when no product has been named yet.
 */
const USUAL = 6

export interface Item {
  variant: Variant
  quantity: number
}

const nameOf =
  (book: Book) =>
  (variant: Variant): string =>
    book.itemName(variant.id)

/**
 * Variants without a price are left out, so the `?? 0` wherever a price is read further down only
 * satisfies the type.
 */
export const onSale = (book: Book, companyId: number): Variant[] =>
  book.products
    .filter(one => one.companyId === companyId && one.forSale && !one.archived)
    .flatMap(one => one.variants.filter(variant => !variant.disabled && variant.price !== null))

/** Asks for the products, and offers those that these customers have bought most often. */
export const askItems = (
  { ask, book }: Task,
  prompt: string,
  { id, currency }: CompanyBook,
  customers: readonly Contact[],
): string => {
  const ids = new Set(customers.map(one => one.id))
  const bought = new Map<number, number>()
  // Counts invoice lines, not pieces: one line of 20 pans counts once, two lines of one pan each
  // count twice.
  for (const sale of book.sales)
    if (ids.has(sale.customerId))
      for (const line of sale.lines) bought.set(line.variantId, (bought.get(line.variantId) ?? 0) + 1)
  const times = (one: Variant) => bought.get(one.id) ?? 0
  // Sorting keeps the order of equals, so products that these customers never bought follow in the
  // book's order and fill up the list. `onSale` builds a new array, so sorting it in place leaves
  // the book alone.
  return ask({
    prompt: prompt.slice(0, 600),
    options: onSale(book, id)
      .sort((left, right) => times(right) - times(left))
      .slice(0, USUAL)
      .map(one => ({
        label: book.itemName(one.id),
        description: `${currency} ${priceText(one.price ?? 0, currency)} each`,
      })),
    multi: true,
    custom: 'For example: 3 milk pans',
  })
}

interface Terms {
  discountPercentage?: number
  days?: number
}

/** "at 5% discount", "payable in 30 days", and the text without them. */
export const termsIn = (text: string): { terms: Terms; rest: string } => {
  // "3 milk pans at 5% discount, payable in 30 days" gives a discount of 5, 30 days and the rest
  // "3 milk pans , ". The terms have to be cut out, or their numbers would be read as quantities
  // afterwards. Only the first discount and the first number of days are taken.
  const terms: Terms = {}
  const rest = text
    .replace(
      /\b(?:(?:at|with|and|less|give|minus)\s+)*(?:a\s+)?(\d+(?:\.\d+)?)\s*(?:%|percent)(?:\s+(?:discount|off))?/i,
      (_, percent) => {
        // More than 100% would make the total negative, so "120% off" counts as 100.
        terms.discountPercentage = Math.min(100, Number(percent))
        return ''
      },
    )
    .replace(/\b(?:(?:and|due|payable|to pay|with|in|within)\s+)*(\d{1,3})\s*days?\b(?:\s+to pay)?/i, (_, days) => {
      terms.days = Number(days)
      return ''
    })
  return { terms, rest }
}

/** "Our invoices are payable in 30 days": what is remembered of this customer counts more than what is so for all. */
const rememberedTerms = (task: Task, { displayName }: Contact): Terms => {
  const isFor = (text: string, name: string) => text.toLowerCase().includes(name.toLowerCase())
  // A remembered text that names another customer and not this one is passed over; one that names
  // nobody holds for all.
  const others = customersOf(task).filter(one => one.displayName !== displayName)
  const own = (text: string) => isFor(text, displayName)
  const remembered = task.memory.recall(
    text =>
      Object.keys(termsIn(text).terms).length > 0 && (own(text) || !others.some(one => isFor(text, one.displayName))),
  )
  // Texts that name this customer go last because later ones win in `Object.assign`, field by
  // field. With "5% discount, 30 days" for all and "10 days" for this customer, the result is 5%
  // and 10 days.
  const sorted = [...remembered.filter(text => !own(text)), ...remembered.filter(own)]
  return Object.assign({}, ...sorted.map(text => termsIn(text).terms))
}

/** "3 milk pans and a chef knife" */
export const readItems = (task: Task, text: string, companyId: number): Item[] => {
  const { book, account } = task
  // Drops a leading "with", "for" or the like and cuts at commas, semicolons, plus signs, line
  // breaks and "and". "3 milk pans and a chef knife" becomes two parts, read as 3 of "milk pans"
  // and "a" of "chef knife".
  const parts = text.replace(/^[\s:,–-]*(?:(?:with|for|of|over|containing)\b)?/i, '').split(/[,;+\n]|\band\b/i)
  const all = onSale(book, companyId)
  return parts.flatMap(part => {
    const [, number, phrase = ''] = /^\s*(\d+(?:\.\d+)?|an?\b)?\s*(?:[x×]\s)?\s*(.*?)[\s.!?]*$/i.exec(part) ?? []
    if (phrase === '' || /^please$/i.test(phrase)) return []
    let wanted = phrase
    let found = matching(all, wanted, nameOf(book))
    // Goes on asking until the name fits exactly one product. Each answer becomes the new `wanted`
    // and is matched like the owner's own words, so an answer may itself lead to another question.
    while (found.length !== 1) {
      // Several matches are offered as they are; without a match, the names that come close are
      // offered instead.
      const options = (found.length > 0 ? found : similar(all, wanted, nameOf(book))).slice(0, OPTIONS)
      // Adds up the stock of the locations that the account may use, not of the whole company.
      const inStock = (one: Variant) => account.locationIds.reduce((sum, id) => sum + book.quantityAt(one.id, id), 0)
      wanted = task.ask({
        prompt: (found.length > 0 ? `Which “${wanted}” do you mean?` : `We sell no “${wanted}”. What is it?`).slice(
          0,
          600,
        ),
        options: options.map(one => ({
          label: nameOf(book)(one),
          description: `${one.key} · ${inStock(one)} in stock`,
        })),
        custom: 'Another product’s name',
      })
      found = matching(all, wanted, nameOf(book))
    }
    const [variant] = found
    // "a" and "an" are no numbers, so they count as 1, just as a missing quantity does.
    return variant ? [{ variant, quantity: Number(number) || 1 }] : []
  })
}

/**
 * The discount of a line stays 0 because the terms give theirs to the invoice as a whole.
 */
const lineOf = ({ variant, quantity }: Item): SaleInput['lines'][number] => ({
  variantId: variant.id,
  quantity,
  rate: variant.price ?? 0,
  discountPercentage: 0,
  description: '',
})

export const documentOf = (company: CompanyBook, sale: Sale): PreparedDocument => ({
  doctype: 'Sales Invoice',
  name: sale.key,
  company: company.name,
  modified: sale.modified,
})

/**
 * Holds only as long as nothing remembered names another number of days.
 */
const DAYS_TO_PAY = 14

/** An invoice of today on the usual terms. */
export const newInvoice = (
  task: Task,
  company: CompanyBook,
  location: Location,
  customer: Contact,
  items: readonly Item[],
): SaleInput => {
  const { book } = task
  const input: SaleInput = {
    companyId: company.id,
    locationId: location.id,
    customerId: customer.id,
    date: book.today,
    dueDate: addDays(book.today, DAYS_TO_PAY),
    reference: '',
    taxTemplate: company.taxTemplates.find(one => one.included)?.name ?? '',
    discountPercentage: 0,
    remarks: 'Drafted by Vyn AI',
    lines: items.map(lineOf),
  }
  // Remembered terms go over the usual ones, so a customer with "30 days" gets those instead of
  // the 14 above, while terms that aren't remembered stay as set.
  return withTerms(input, rememberedTerms(task, customer))
}

/**
 * Days count from the invoice's own date, not from the day of the change: 30 days on an invoice of
 * 2026-03-12 make it due on 2026-04-11. Terms that are undefined leave the input as it was,
 * whereas a discount of 0 replaces the old one.
 */
export const withTerms = (input: SaleInput, { discountPercentage, days }: Terms): SaleInput => ({
  ...input,
  discountPercentage: discountPercentage ?? input.discountPercentage,
  dueDate: days === undefined ? input.dueDate : addDays(input.date, days),
})

/** "10% off", "payable in 30 days", "only 2", "5 milk pans", "without the chef knife"; null when nothing is understood. */
export const corrected = (task: Task, input: SaleInput, words: string): SaleInput | null => {
  const { book } = task
  const { terms, rest } = termsIn(words)
  // The lines are copied one by one because quantities are set in place below. The caller's input
  // stays as it was, even when the result is null.
  const result = withTerms({ ...input, lines: input.lines.map(line => ({ ...line })) }, terms)
  let understood = Object.keys(terms).length > 0
  const all = onSale(book, input.companyId)
  // Everything after the word counts as one name, up to the end of the text, so "without the chef
  // knife" looks for "chef knife".
  const without = /\b(?:without|remove|leave out|drop|no)\s+(?:the\s+)?(.+?)[\s.!]*$/i.exec(rest)?.[1]
  if (without) {
    const gone = matching(all, without, nameOf(book)).map(({ id }) => id)
    const kept = result.lines.filter(line => !gone.includes(line.variantId))
    // Null when no line fits or when none would be left, since an invoice isn't emptied by a
    // correction. New terms in the same words are kept in `result`.
    return kept.length > 0 && kept.length < result.lines.length ? { ...result, lines: kept } : null
  }
  for (const part of rest.split(/[,;\n]|\band\b/i)) {
    const [, number, phrase = ''] = /\b(\d+(?:\.\d+)?)\b\s*(?:[x×]\s)?(.*)/.exec(part) ?? []
    // A part without a number is skipped rather than refused; whether the words made sense is
    // decided by the other parts and the terms.
    if (number === undefined) continue
    const name = phrase.replace(/\b(instead|please|of (them|it|these|those)|to it)\b|[.!]/gi, '').trim()
    const meant = matching(all, name, nameOf(book))
    // "only 2" has no name left and can mean only the one line there is. Otherwise the first line
    // whose product fits the name is meant, even if the name fits further products that aren't on
    // the invoice.
    const line =
      name === '' && result.lines.length === 1
        ? result.lines[0]
        : result.lines.find(one => meant.some(({ id }) => id === one.variantId))
    const [variant] = meant
    // The number replaces the quantity, it isn't added: "5 milk pans" on a line of 3 makes 5. A
    // product that isn't on the invoice yet is added only when the name fits exactly one, and
    // anything else gives up the whole correction.
    if (line) line.quantity = Number(number)
    else if (variant && meant.length === 1) result.lines.push(lineOf({ variant, quantity: Number(number) }))
    else return null
    understood = true
  }
  return understood ? result : null
}

/**
 * Turns a stored invoice back into the input that would save it, with new line objects and the
 * lines' keys, so it can serve as the state before a change.
 */
export const inputOf = (sale: Sale): SaleInput => ({
  companyId: sale.companyId,
  locationId: sale.locationId,
  customerId: sale.customerId,
  date: sale.date,
  dueDate: sale.dueDate,
  reference: sale.reference,
  taxTemplate: sale.taxTemplate,
  discountPercentage: sale.discountPercentage,
  remarks: sale.remarks,
  lines: sale.lines.map(({ key, variantId, quantity, uom, rate, discountPercentage, description }) => ({
    key,
    variantId,
    quantity,
    uom,
    rate,
    discountPercentage,
    description,
  })),
})

/**
 * `before` decides two things: whether the reply says "changed" or "drafted", and whether undoing
 * restores the earlier input or removes the draft. It has to be taken before the sale is saved
 * again.
 */
export const draftReply = ({ book, account }: Task, company: CompanyBook, sale: Sale, before?: SaleInput): Reply => {
  const money = (minor: number) => amount(minor, company.currency)
  const rows = sale.lines.map(line => [plain(book.itemName(line.variantId)), String(line.quantity), money(line.total)])
  const verb = before ? 'changed' : 'drafted'
  const discount = sale.discountPercentage > 0 ? `, ${sale.discountPercentage}% discount included` : ''
  return {
    body: [
      `I ${verb} **${sale.key}** for ${plain(book.contactName(sale.customerId))}: **${money(sale.total)}**${discount}, due on ${dayName(sale.dueDate)}.`,
      table(['Product', 'Quantity', 'Amount'], rows),
      'It is only a draft. Check it under Sales invoices before you submit it.',
    ].join('\n\n'),
    documents: [documentOf(company, sale)],
    undo() {
      // What somebody has since submitted or deleted is no longer the assistant's.
      if (!sale.draft || !book.sales.includes(sale)) return
      // Saves the earlier input over the same sale, so the invoice stays and only its content goes
      // back.
      if (before) saveSale(book, account, before, sale)
      else book.remove(sale)
    },
  }
}
