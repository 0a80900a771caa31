/*
 * Saves a product, new or changed. What the service can't hold is refused first; then its options
 * are fetched, to turn the names of unit and category into ids. A new product is sent in full,
 * while a change is built against the stored record, which supplies the version and the prices to
 * compare with. Both ways end in `productDetail`, so the screens get the same shape back.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import type { ChangedProductPayload, NewProductPayload } from '../../../../shared/requests/products.ts'
import { VynCapabilityError } from '../../errors.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { items, mobileDecimal, nativeRecord, numeric, positiveId, text, textOrNull } from '../readers.ts'
import { priceOf, productDetail } from '../reads/products.ts'
import { sourceOf } from '../reads/source.ts'
import { companyName } from '../scope.ts'
import type { VynSession } from '../transport.ts'

/** What a new product or a change may carry. */
type ProductPayload = Partial<NewProductPayload & ChangedProductPayload>

/**
 * Runs before the first request, so a refused payload has changed nothing at the service.
 */
const assertSupported = (session: VynSession, payload: ProductPayload): void => {
  const { productType, brand, weightUom, variantAttributes, units, openingStock } = payload
  if (productType !== undefined && productType !== 'single')
    throw new VynCapabilityError(
      'variable products',
      'the native product write API currently accepts single products only',
    )
  // The members are judged in three ways. A blank brand or weight unit passes, and so does an
  // empty list of units. An image upload, an image removal or a weight has to be absent
  // altogether: even `removeImage: false` or a blank weight is refused.
  const unknown =
    [brand, weightUom].some(text) ||
    [variantAttributes, units, openingStock].some(list => list && list.length > 0) ||
    [payload.imageUpload, payload.removeImage, payload.weightPerUnit].some(value => value !== undefined)
  if (unknown)
    throw new VynCapabilityError(
      'this product change',
      'it includes fields the native Vyn product contract cannot preserve',
    )
  // Only an explicit `false` is refused; a payload that leaves the member out, or says `true`,
  // passes.
  if (payload.isPurchaseItem === false)
    throw new VynCapabilityError('purchase-disabled products', 'Vyn does not expose a separate purchase-item flag')
  if (payload.company !== undefined) companyName(session, payload.company)
}

/**
 * Finds the id behind a name or a symbol, taking the first match: an option with id 4, name
 * 'Kilogram' and symbol 'kg' is found by either text. A blank selection matches nothing, as it
 * would otherwise pick an option that merely lacks a symbol.
 */
const optionId = (options: unknown, selected: unknown, operation: string): number => {
  const wanted = text(selected)
  const option = items(options)
    .map(fields)
    .find(({ name, symbol }) => wanted !== '' && (text(name) === wanted || text(symbol) === wanted))
  if (!option) throw new VynCapabilityError(operation, `Vyn does not recognize ${wanted || 'the selected value'}`)
  return positiveId(option.id, operation)
}

const unitId = ({ units }: Fields, selected: unknown): number => optionId(units, selected, 'the selected stock unit')
const categoryId = ({ categories }: Fields, selected: unknown): number =>
  optionId(categories, selected, 'the selected product category')

const newProduct = ({ vyn }: VynSession, payload: NewProductPayload, options: Fields) => {
  // A new product is put at all of the session's locations, so there has to be at least one.
  if (vyn.locations.length === 0)
    throw new VynCapabilityError('product creation', 'the Vyn session has no writable location')
  const price = (value: unknown) => mobileDecimal(numeric(value), 'product creation')
  // The three flags are compared with the value that switches them off. When the payload leaves
  // them out, the product is for sale, tracked in stock and active.
  return {
    name: text(payload.itemName),
    description: payload.description === undefined ? undefined : text(payload.description),
    sku: textOrNull(payload.itemCode),
    type: 'single',
    unit_id: unitId(options, payload.stockUom),
    category_id: categoryId(options, payload.itemGroup),
    location_ids: vyn.locations.map(({ id }) => id),
    for_selling: payload.isSalesItem !== false,
    tracks_inventory: payload.maintainStock !== false,
    active: payload.disabled !== true,
    purchase_price_including_tax: price(payload.buyingPrice),
    selling_price_including_tax: price(payload.sellingPrice),
  }
}

/**
 * The service takes both prices or none, and for all variations. So the untouched one goes back as it came; one that it
 * doesn't tell is left out.
 */
const changedPrices = ({ buyingPrice, sellingPrice }: ChangedProductPayload, stored: Fields): Fields => {
  const variations = items(stored.variations).map(fields)
  // The first variation stands for the whole product, as it does in `productForm`, so the
  // comparison is with the prices that the editor was shown.
  const { purchase_price, selling_price } = variations[0] ?? {}
  // Typed again as the editor showed it, a price is no change.
  const isChanged = (price: unknown, known: unknown) => price !== undefined && price !== priceOf(known)
  // The empty object adds nothing when it is spread into the body, so the prices stay out of a
  // change that doesn't touch them.
  if (!isChanged(buyingPrice, purchase_price) && !isChanged(sellingPrice, selling_price)) return {}
  // One pair of prices is sent for the whole product. If the first variation costs 5 and sells at
  // 8, another that sells at 9 would lose its own price, so the change is refused.
  const isAsTheFirst = (one: Fields) =>
    priceOf(one.purchase_price) === priceOf(purchase_price) && priceOf(one.selling_price) === priceOf(selling_price)
  if (!variations.every(isAsTheFirst))
    throw new VynCapabilityError(
      'new prices for this product',
      'its variations have different prices, and all of them would get the same',
    )
  const decimal = (value: unknown) => mobileDecimal(numeric(value), 'product updates')
  // With 5 and 8 stored and 9 entered for selling, selling goes out as the decimal of 9 and
  // purchase as the decimal of 5. A stored price that is text is passed on without conversion.
  const price = (entered: unknown, known: unknown) => {
    if (isChanged(entered, known)) return decimal(entered)
    return typeof known === 'number' ? decimal(known) : text(known) || undefined
  }
  return {
    purchase_price_including_tax: price(buyingPrice, purchase_price),
    selling_price_including_tax: price(sellingPrice, selling_price),
  }
}

/** Members without a value are not sent and stay as they are. */
const changedProduct = (payload: ChangedProductPayload, stored: Fields, options: Fields) => {
  const { itemName, description, itemGroup, stockUom, isSalesItem, maintainStock, disabled } = payload
  // `undefined` means that the editor didn't send the member, which differs from clearing it: an
  // empty description is sent as an empty text. `base_version` belongs to the same stored record
  // that the prices are compared with.
  return {
    base_version: text(stored.version),
    name: itemName === undefined ? undefined : text(itemName),
    description: description === undefined ? undefined : text(description),
    category_id: itemGroup === undefined ? undefined : categoryId(options, itemGroup),
    unit_id: stockUom === undefined ? undefined : unitId(options, stockUom),
    for_selling: isSalesItem,
    tracks_inventory: maintainStock,
    active: disabled === undefined ? undefined : !disabled,
    ...changedPrices(payload, stored),
  }
}

export const saveProduct: EndpointHandler<'save_product'> = async (vyn, values) => {
  const { session } = vyn
  assertSupported(session, values.payload)
  // Needed on both ways, since creating and changing each look up units and categories in it.
  const options = fields(await vyn.send('GET', '/inventory/options'))
  const saved = (answer: unknown) => productDetail(sourceOf(answer, session))
  // A missing name is what marks a new product. `vyn.create` is given `saved` to read the answer
  // with; the update below calls it directly.
  if (values.name === undefined) return vyn.create('/products', newProduct(session, values.payload, options), saved)
  const address = `/products/${positiveId(values.name, 'product updates')}` as const
  // Has to come before the PUT, as the body takes the version and the untouched price from it.
  const stored = nativeRecord(await vyn.send('GET', address))
  return saved(await vyn.send('PUT', address, { body: changedProduct(values.payload, stored, options) }))
}
