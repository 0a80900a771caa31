// Every change of the records, whichever service it comes through. A change that cannot be made is refused before
// anything is touched.

import type { Account } from '../contract.ts'
import type { Book } from './book.ts'
import { isDay } from './days.ts'
import { priceSale } from './pricing.ts'
import {
  type Address,
  type Contact,
  type ContactKind,
  type Expense,
  type ExpenseLine,
  type Line,
  lineQuantityOf,
  type Product,
  type ProductImage,
  type Sale,
  type Stamped,
  type Task,
  type Variant,
} from './records.ts'

/** Each service says this in its own words; `field` is the record's own name of what is wrong. */
export class Refusal extends Error {
  constructor(
    readonly reason: 'invalid' | 'stale' | 'linked',
    message: string,
    readonly field = 'record',
  ) {
    super(message)
  }
}

/**
 * Returns the refusal instead of throwing it, so that `throw` stands at the call and the compiler
 * narrows the types after it.
 */
const invalid = (field: string, message: string): Refusal => new Refusal('invalid', message, field)

/**
 * Sales and expense claims both number themselves from the 'document' series; contacts and
 * products have a series each.
 */
const newRecord = (book: Book, series: string, key: string): Stamped => ({
  id: book.next(series),
  key,
  revision: 1,
  modified: book.stamp(),
})

/**
 * toTimeString starts with the local clock time, so "10:15:00 GMT+0100" is cut to "10:15:00".
 */
const timeOfDay = (book: Book): string => book.clock().toTimeString().slice(0, 8)

/** A creation that comes twice with one client id makes one record. */
export const byClientId = <T extends { clientId?: string }>(list: readonly T[], clientId?: string): T | undefined =>
  clientId === undefined ? undefined : list.find(one => one.clientId === clientId)

// ---- Sales drafts --------------------------------------------------------------------------------------------------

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
 * Turns one line of input into a full line of the sale. `stored` holds the lines the draft had
 * before. The total and cost stay 0 here, because they also depend on the sale's discount and tax;
 * priceSale fills them in once all lines exist.
 */
const saleLine = (book: Book, input: LineInput, companyId: number, stored: Line[]): Line => {
  const product = book.productOf(input.variantId)
  const variant = book.variant(input.variantId)
  // A product of another company is refused in the same words as one that does not exist.
  if (!product || !variant || product.companyId !== companyId) throw invalid('lines', 'A product was not found.')
  // A new line has no key and so finds nothing here. A key that is given must belong to this very
  // draft.
  const kept = stored.find(line => line.key === input.key)
  if (input.key !== undefined && !kept) throw invalid('lines', 'A line of this draft was not found.')
  const onSale = product.forSale && !product.archived && !variant.disabled
  // A product withdrawn from sale may stay on a line that had it already, so an old draft can
  // still be saved. A new line, or a kept one that switches to another variant, has to name
  // something on sale.
  if (!onSale && kept?.variantId !== input.variantId) throw invalid('lines', `${product.name} is not for sale.`)
  const uom = input.uom ?? product.unit
  // The product's own unit counts as 1, another takes its factor from the product. With a box of
  // 12, a quantity of 2 later leaves the store as 24 stock units.
  const factor = uom === product.unit ? 1 : product.units.find(unit => unit.uom === uom)?.factor
  if (factor === undefined) throw invalid('lines', `${product.name} is not sold by the ${uom}.`)
  // Written as a negation so that NaN is refused too, which `quantity <= 0` would let through.
  if (!(input.quantity > 0)) throw invalid('lines', 'The quantity must be above 0.')
  // A rate of 0 is allowed, a negative one or NaN is not. The limit applies to the bare product,
  // before discounts and tax, since whole numbers above it are no longer exact.
  if (!(input.rate >= 0) || input.quantity * input.rate > Number.MAX_SAFE_INTEGER)
    throw invalid('lines', 'The amount of a line is too large.')
  // A kept line holds on to its id and key, so the next save can name it again; only a new line
  // draws a number.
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
 * Creates a draft, or rewrites `stored` if that is given. The sale's own fields are checked first,
 * then the lines are built, and the finished sale is priced before the book keeps it.
 */
export const saveSale = (book: Book, account: Account, input: SaleInput, stored?: Sale): Sale => {
  const company = book.company(input.companyId)
  if (stored && !stored.draft) throw invalid('status', 'A final invoice cannot be changed.')
  const customer = book.contact(input.customerId)
  // A contact with no company is shared: null falls back to the company's own id and so passes the
  // comparison.
  if (customer?.kind !== 'customer' || (customer.companyId ?? company.id) !== company.id)
    throw invalid('customer', 'This customer was not found.')
  if (!company.locations.some(location => location.id === input.locationId))
    throw invalid('location', 'This location does not belong to the company.')
  if (!isDay(input.date) || !isDay(input.dueDate)) throw invalid('date', 'The date is not valid.')
  // Compared as text, which follows the calendar for dates written year first: "2026-03-09" comes
  // before "2026-03-12". Due on the same day is fine.
  if (input.dueDate < input.date) throw invalid('dueDate', 'The due date cannot be before the invoice date.')
  const template = company.taxTemplates.find(one => one.name === input.taxTemplate)
  // An empty name means no template. The sale then has 0 percent, counted as included, and its tax
  // comes out as 0.
  if (input.taxTemplate !== '' && !template) throw invalid('taxTemplate', 'This tax template was not found.')
  if (input.lines.length < 1 || input.lines.length > 100) throw invalid('lines', 'An invoice needs 1 to 100 lines.')
  // The new list replaces the old one, so a stored line that the input leaves out is gone from the
  // draft.
  const lines = input.lines.map(line => saleLine(book, line, company.id, stored?.lines ?? []))

  // The spread comes first so that the fields below win over the stored ones. The time, the
  // creator, the sales person and the client id are taken from the stored draft where it has them;
  // an edit by someone else does not change who made it.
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
  // Has to come before the check of the total, which is 0 until now. With 10 % off the line, 5 %
  // off the sale and 20 % tax added, a line pays 0.9 × 0.95 × 1.2 = 1.026 of its gross price. Of a
  // total of 12000 at 20 %, the tax is 12000 − 10000 = 2000.
  priceSale(book, sale)
  // Lines that each passed their own limit can still add up to more than a safe integer.
  if (!Number.isSafeInteger(sale.total)) throw invalid('lines', 'The total is too large.')
  return book.keep(book.sales, sale, stored)
}

/** From now on it counts, and the goods have left the store. */
export const submitSale = (book: Book, sale: Sale): void => {
  // A second call stops here, so the goods leave the store once.
  if (!sale.draft) throw invalid('status', 'This invoice is final already.')
  sale.draft = false
  const { companyId, locationId, key, date, time, lines } = sale
  // Quantities are negative because stock goes out, and are converted to stock units first. The
  // cost is read from the variant at this moment, not from the line, and an unknown cost counts as
  // 0.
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

export const deleteSale = (book: Book, sale: Sale): void => {
  // A draft has moved no stock, as only submitSale does that, so there is no movement to undo.
  if (!sale.draft) throw invalid('status', 'A final invoice cannot be deleted.')
  book.remove(sale)
}

// ---- Contacts ------------------------------------------------------------------------------------------------------

export type ContactInput = Partial<
  Pick<Contact, 'displayName' | 'partyType' | 'group' | 'territory' | 'taxId' | 'email' | 'mobile'>
> & { address?: Partial<Address> }

/**
 * Creates a contact, or changes `stored` in place. The kind, company and client id matter only on
 * creation; an update leaves them as they are.
 */
export const saveContact = (
  book: Book,
  kind: ContactKind,
  input: ContactInput,
  companyId: number | null,
  stored?: Contact,
  clientId?: string,
): Contact => {
  // An absent name falls back to the stored one, but an empty one does not: `??` skips only null
  // and undefined, so clearing the name is refused.
  const displayName = input.displayName ?? stored?.displayName ?? ''
  if (displayName.trim() === '') throw invalid('displayName', 'A name is required.')
  const email = input.email ?? stored?.email ?? ''
  // Asks for one @ with text on both sides and no white space. An empty address is allowed, and a
  // dot in the domain is not required.
  if (email !== '' && !/^[^\s@]+@[^\s@]+$/.test(email)) throw invalid('email', 'The e-mail address is not valid.')
  const blank = { line1: '', line2: '', city: '', state: '', postalCode: '', country: '' }
  if (!stored) {
    // Defaults stand before `...input` so that given fields replace them; the checked name and
    // e-mail stand after it.
    const contact: Contact = {
      ...newRecord(book, 'contact', book.nextKey(kind === 'customer' ? 'CUST' : 'SUPP')),
      kind,
      companyId,
      partyType: 'Company',
      group: kind === 'customer' ? 'Commercial' : 'Local',
      territory: '',
      taxId: '',
      mobile: '',
      openingBalance: 0,
      archived: false,
      ...input,
      displayName,
      email,
      address: { ...blank, ...input.address },
      clientId,
    }
    book.addContact(contact)
    return contact
  }
  // The address is merged field by field. Without the last argument, an input with only a city
  // would replace the whole address and lose the street.
  Object.assign(stored, input, { address: { ...stored.address, ...input.address } })
  book.touch(stored)
  return stored
}

/**
 * Drafts count as well. One id can be compared with customers and suppliers alike, because both
 * kinds draw from the same 'contact' series.
 */
export const isLinkedContact = (book: Book, { id }: Contact): boolean =>
  book.sales.some(one => one.customerId === id) ||
  book.purchases.some(one => one.supplierId === id) ||
  book.projects.some(one => one.customerId === id)

export const deleteContact = (book: Book, contact: Contact): void => {
  if (isLinkedContact(book, contact))
    throw new Refusal('linked', `${contact.displayName} has documents and cannot be deleted.`)
  book.removeContact(contact)
}

/**
 * Works for records that are linked and cannot be deleted. saleLine takes no new line for an
 * archived product.
 */
export const setArchived = (book: Book, record: Contact | Product, archived: boolean): void => {
  record.archived = archived
  book.touch(record)
}

// ---- Products ------------------------------------------------------------------------------------------------------

export interface ProductInput {
  /**
   * On an update an absent field stays as it is; on creation it gets the default set in
   * createProduct.
   */
  name?: string
  category?: string
  brand?: string
  unit?: string
  description?: string
  /**
   * When given, this is the complete new set: combinations outside it are switched off.
   */
  attributes?: Product['attributes']
  units?: Product['units']
  tracksStock?: boolean
  forSale?: boolean
  forPurchase?: boolean
  archived?: boolean
  weight?: number | null
  weightUom?: string
  image?: ProductImage | null
  /**
   * null removes the price, absent leaves it. It is stored on the variants, not on the product,
   * and applies to all of them; the same goes for the cost.
   */
  price?: number | null
  cost?: number | null
}

interface NewProduct extends ProductInput {
  companyId: number
  /** Empty: the service gives one. */
  sku: string
  name: string
  category: string
  unit: string
  locationIds: number[]
  /**
   * Stock at the start, booked on the first variant with one movement for each entry.
   */
  opening: { locationId: number; quantity: number; cost: number }[]
  clientId?: string
}

/**
 * Compares the values by position and ignores the attribute names. Renaming an attribute therefore
 * keeps the variants, while changing the order of the attributes gives new ones.
 */
const sameOptions = (left: Variant['options'], right: Variant['options']): boolean =>
  left.length === right.length && left.every((one, at) => one.value === right[at]?.value)

/** One variant for each combination; those that exist already stay what they are, those not wanted are switched off. */
const setAttributes = (book: Book, product: Product, attributes: Product['attributes']): void => {
  // Starts from one empty form, so a product without attributes gets exactly one variant. Sizes S
  // and M with colours Red and Blue grow it to 2 and then 4 forms: S/Red, S/Blue, M/Red, M/Blue.
  // An attribute without values leaves none.
  let forms: Variant['options'][] = [[]]
  for (const { attribute, values } of attributes)
    forms = forms.flatMap(form => values.map(value => [...form, { attribute, value }]))
  const first = product.variants[0]
  // For product TS, the values "Light Blue" and "M" give the key "TS-LightBlue-M" and the name
  // "Light Blue / M". Without options the key is the product's own and the name is empty. Price
  // and cost are copied from the first variant, if there is one.
  const added = forms
    .filter(options => !product.variants.some(variant => sameOptions(variant.options, options)))
    .map(options => ({
      id: book.next('variant'),
      key: [product.key, ...options.map(one => one.value.replaceAll(' ', ''))].join('-'),
      productId: product.id,
      name: options.map(one => one.value).join(' / '),
      options,
      price: first?.price ?? null,
      cost: first?.cost ?? null,
      disabled: false,
    }))
  // Unwanted variants are disabled, not removed, since sales, purchases and movements refer to
  // them by id. One whose combination comes back is switched on again.
  for (const variant of product.variants) variant.disabled = !forms.some(one => sameOptions(one, variant.options))
  product.attributes = attributes
  product.type = attributes.length > 0 ? 'variable' : 'single'
  product.variants = [...product.variants, ...added]
  book.indexProduct(product)
}

/**
 * Looks only at the fields that are given, so it serves creation and partial updates alike. An
 * empty brand means none and passes; an empty category has to be in the list like any other.
 */
const checkProduct = (book: Book, input: ProductInput): void => {
  if (input.name?.trim() === '') throw invalid('name', 'A name is required.')
  if (input.category !== undefined && !book.categories.includes(input.category))
    throw invalid('category', 'This category was not found.')
  if (input.brand !== undefined && input.brand !== '' && !book.brands.includes(input.brand))
    throw invalid('brand', 'This brand was not found.')
  for (const unit of [input.unit, ...(input.units ?? []).map(one => one.uom)])
    if (unit !== undefined && !book.units.some(one => one.name === unit))
      throw invalid('unit', 'This unit was not found.')
}

export const updateProduct = (book: Book, product: Product, input: ProductInput): Product => {
  checkProduct(book, input)
  // These three cannot simply be copied: attributes decide which variants exist, and price and
  // cost belong to the variants.
  const { attributes, price, cost, ...fields } = input
  Object.assign(product, fields)
  // Comes before the prices are set, so that variants added here receive the new price and cost
  // too.
  if (attributes) setAttributes(book, product, attributes)
  for (const variant of product.variants) {
    if (price !== undefined) variant.price = price
    if (cost !== undefined) variant.cost = cost
  }
  book.touch(product)
  return product
}

/**
 * Checks the input, builds the product without variants, lets setAttributes make them, and adds it
 * to the book before its opening stock is moved.
 */
export const createProduct = (book: Book, input: NewProduct): Product => {
  checkProduct(book, input)
  const {
    companyId,
    locationIds,
    opening,
    clientId,
    sku,
    attributes = [],
    price = null,
    cost = null,
    ...fields
  } = input
  // Variant keys count too, because a product and its variants are both known by such keys. Upper
  // and lower case are distinct.
  const taken = book.products.some(one => one.key === sku || one.variants.some(variant => variant.key === sku))
  if (taken) throw invalid('sku', 'Another product has this SKU.')
  const base = newRecord(book, 'product', sku)
  // The key must be final before setAttributes runs, as the variant keys are built from it. An id
  // of 57 gives NEW-57.
  if (sku === '') base.key = `NEW-${base.id}`
  const product: Product = {
    ...base,
    companyId,
    brand: '',
    description: '',
    type: 'single',
    attributes: [],
    variants: [],
    units: [],
    tracksStock: true,
    forSale: true,
    forPurchase: true,
    archived: false,
    reorderLevel: 0,
    weight: null,
    weightUom: '',
    locationIds,
    supplierId: null,
    image: null,
    ...fields,
    clientId,
  }
  setAttributes(book, product, attributes)
  // With no earlier variant to copy from, setAttributes left price and cost at null.
  for (const variant of product.variants) Object.assign(variant, { price, cost })
  book.addProduct(product)
  // Undefined if an attribute had no values; no opening stock is moved then.
  const [variant] = product.variants
  const time = timeOfDay(book)
  for (const row of opening) {
    const reference = book.nextKey('OPEN', book.today)
    if (variant)
      book.move({ companyId, locationId: row.locationId, type: 'opening', reference, date: book.today, time }, [
        { variantId: variant.id, quantity: row.quantity, cost: row.cost },
      ])
  }
  if (opening.length > 0) book.sortNewestFirst()
  return product
}

/**
 * Sales and purchases are matched through the product's variants, disabled ones included, and
 * movements by the product id. Opening stock is a movement, so a product created with some counts
 * as linked from the start.
 */
export const isLinkedProduct = (book: Book, product: Product): boolean => {
  const uses = (lines: readonly Line[]) =>
    lines.some(line => product.variants.some(variant => variant.id === line.variantId))
  return (
    book.sales.some(one => uses(one.lines)) ||
    book.purchases.some(one => uses(one.lines)) ||
    book.movements.some(one => one.lines.some(line => line.productId === product.id))
  )
}

export const deleteProduct = (book: Book, product: Product): void => {
  if (isLinkedProduct(book, product))
    throw new Refusal('linked', `${product.name} has been bought or sold and cannot be deleted.`)
  book.removeProduct(product)
}

/**
 * Changes the given list in place and returns the trimmed name as stored. Case is kept but ignored
 * in the comparison: " Shoes " is refused if "shoes" is there.
 */
export const addName = (list: string[], name: string, what: string): string => {
  const wanted = name.trim()
  if (wanted === '') throw invalid('name', 'A name is required.')
  if (list.some(one => one.toLowerCase() === wanted.toLowerCase()))
    throw invalid('name', `${what} ${wanted} already exists.`)
  list.push(wanted)
  return wanted
}

// ---- Expense claims and tasks --------------------------------------------------------------------------------------

export interface ExpenseInput {
  companyId: number
  staffId: number
  date: string
  projectId: number | null
  costCenter: string
  remarks: string
  lines: Omit<ExpenseLine, 'key'>[]
}

/**
 * Creates a claim, or rewrites a stored draft. Each line counts in full towards the total, without
 * discount or tax.
 */
export const saveExpense = (book: Book, account: Account, input: ExpenseInput, stored?: Expense): Expense => {
  if (stored && !stored.draft) throw invalid('status', 'An approved claim cannot be changed.')
  const company = book.company(input.companyId)
  if (!isDay(input.date) || input.lines.some(line => !isDay(line.date))) throw invalid('date', 'The date is not valid.')
  if (input.lines.length < 1 || input.lines.length > 100) throw invalid('lines', 'A claim needs 1 to 100 expenses.')
  // The negation also catches NaN, which would otherwise spoil the sum below.
  if (input.lines.some(line => !(line.amount > 0))) throw invalid('lines', 'The amount must be above 0.')
  const total = input.lines.reduce((sum, line) => sum + line.amount, 0)
  if (!Number.isSafeInteger(total)) throw invalid('lines', 'The total is too large.')
  // The first of the company's locations that the account may use. A stored claim keeps its own
  // location, and 0 stands for none.
  const permitted = company.locations.find(location => account.locationIds.includes(location.id))
  // Unlike the lines of a sale, these get new keys on each save, so a key from before an edit no
  // longer finds its line.
  const expense: Expense = {
    ...(stored ?? newRecord(book, 'document', book.nextKey('EXP', input.date))),
    companyId: company.id,
    locationId: stored?.locationId ?? permitted?.id ?? 0,
    staffId: input.staffId,
    projectId: input.projectId,
    costCenter: input.costCenter,
    remarks: input.remarks,
    date: input.date,
    time: stored?.time ?? timeOfDay(book),
    lines: input.lines.map(line => ({ ...line, key: `row${book.next('line')}` })),
    draft: true,
    total,
    paid: 0,
    createdBy: stored?.createdBy ?? account.id,
  }
  return book.keep(book.expenses, expense, stored)
}

export const deleteExpense = (book: Book, expense: Expense): void => {
  if (!expense.draft) throw invalid('status', 'An approved claim cannot be deleted.')
  book.remove(expense)
}

export const setTaskStatus = (book: Book, task: Task, status: string, modified: string): Task => {
  // The caller passes the stamp it last read. Each change gives a new stamp, so of two people who
  // read the same version, the second to save is refused.
  if (task.modified !== modified) throw new Refusal('stale', 'The task was changed by someone else.')
  if (!['Open', 'Working', 'Pending Review', 'Completed'].includes(status))
    throw invalid('status', 'This status is not known.')
  task.status = status
  book.touch(task)
  return task
}
