/*
 * Creates, changes and deletes products, and adds names to plain lists. createProduct and
 * updateProduct both run checkProduct before they write, then let setAttributes turn the
 * attributes into variants. Prices and costs live on the variants, so both functions set them
 * after setAttributes, when the list of variants is complete. deleteProduct asks isLinkedProduct
 * first. Records are changed in place, and the book is told afterwards.
 */
import type { Book } from '../book.ts'
import type { Line, Product, ProductImage, Variant } from '../records.ts'
import { invalid, newRecord, Refusal, timeOfDay } from './common.ts'

/**
 * For an update, an absent field stays as it is. At creation it takes the default, and null for
 * price or cost means there is none.
 */
export interface ProductInput {
  name?: string
  category?: string
  brand?: string
  unit?: string
  description?: string
  attributes?: Product['attributes']
  units?: Product['units']
  tracksStock?: boolean
  forSale?: boolean
  forPurchase?: boolean
  archived?: boolean
  weight?: number | null
  weightUom?: string
  image?: ProductImage | null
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
  opening: { locationId: number; quantity: number; cost: number }[]
  clientId?: string
}

/**
 * Values are compared by position and the attributes' names are ignored, so an attribute that is
 * merely renamed keeps its variants. The same values in another order are a different combination.
 */
const sameOptions = (left: Variant['options'], right: Variant['options']): boolean =>
  left.length === right.length && left.every((one, at) => one.value === right[at]?.value)

/** One variant for each combination; those that exist already stay what they are, those not wanted are switched off. */
const setAttributes = (book: Book, product: Product, attributes: Product['attributes']): void => {
  // Starting from one empty combination, a product without attributes still gets one variant,
  // whose key is the product's own. Sizes S and M with colours Red and Blue give four: S/Red,
  // S/Blue, M/Red and M/Blue.
  let forms: Variant['options'][] = [[]]
  for (const { attribute, values } of attributes)
    forms = forms.flatMap(form => values.map(value => [...form, { attribute, value }]))
  const first = product.variants[0]
  // For product key P1 and the values "Dark Red" and "XL" the new key is P1-DarkRed-XL.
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
  // An unwanted variant stays in the list, because lines refer to its id and isLinkedProduct looks
  // for it there. If its combination is wanted again, this switches it back on.
  for (const variant of product.variants) variant.disabled = !forms.some(one => sameOptions(one, variant.options))
  product.attributes = attributes
  product.type = attributes.length > 0 ? 'variable' : 'single'
  product.variants = [...product.variants, ...added]
  book.indexProduct(product)
}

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
  // Attributes, price and cost need work of their own and are kept out of the plain copy.
  // Object.assign also copies a member that is present but undefined, so a field to be left alone
  // has to be absent.
  const { attributes, price, cost, ...fields } = input
  Object.assign(product, fields)
  if (attributes) setAttributes(book, product, attributes)
  // This reaches the variants just added and those switched off too. null clears a price,
  // undefined leaves it.
  for (const variant of product.variants) {
    if (price !== undefined) variant.price = price
    if (cost !== undefined) variant.cost = cost
  }
  book.touch(product)
  return product
}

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
  // Products and variants share one set of keys, so a SKU must differ from both.
  const taken = book.products.some(one => one.key === sku || one.variants.some(variant => variant.key === sku))
  if (taken) throw invalid('sku', 'Another product has this SKU.')
  const base = newRecord(book, 'product', sku)
  // The id exists only once newRecord has run, and the key must be set before setAttributes builds
  // the variants' keys from it.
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
  // New variants of a new product start with null, having no first variant to copy from.
  for (const variant of product.variants) Object.assign(variant, { price, cost })
  book.addProduct(product)
  // All opening stock goes to the first variant. Each row becomes a movement with a reference of
  // its own.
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
 * Sales and purchases are matched by variant, movements by product. A sale that is still a draft
 * counts as well.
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
 * Changes the caller's list itself and returns the trimmed name. Case is ignored: " box " is
 * refused where "Box" exists.
 */
export const addName = (list: string[], name: string, what: string): string => {
  const wanted = name.trim()
  if (wanted === '') throw invalid('name', 'A name is required.')
  if (list.some(one => one.toLowerCase() === wanted.toLowerCase()))
    throw invalid('name', `${what} ${wanted} already exists.`)
  list.push(wanted)
  return wanted
}
