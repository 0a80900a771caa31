import { allDifferent } from '../plain-checks.ts'
import {
  amount,
  anything,
  each,
  figure,
  granted,
  having,
  id,
  known,
  listOf,
  marked,
  maybe,
  usually,
  words,
  yes,
} from './answers.ts'
import { archived, name, pageOf, paging, saved, scope } from './common.ts'
import { productImage } from './product-image.ts'
import {
  absent,
  either,
  flag,
  jsonLength,
  linesOrEmpty,
  list,
  number,
  type Of,
  oneOf,
  optional,
  positive,
  record,
  rule,
  textOrEmpty,
  where,
} from './shapes.ts'

const largestQuantity = 999_999_999_999
const largestAmount = 999_999_999_999_999
export const mostVariants = 100

/** An empty text clears the number. */
const numberOrEmpty = (maximum: number) =>
  optional(
    rule<number | ''>(
      `empty or a number from 0 to ${maximum}`,
      value => value === '' || (typeof value === 'number' && value >= 0 && value <= maximum),
    ),
  )

export const unitFields = { uom: name, conversionFactor: number(0.000001, largestQuantity) }

const units = where(list(record(unitFields), 0, 50), 'each unit once', rows => allDifferent(rows.map(({ uom }) => uom)))

const variantAttributes = where(
  where(
    list(record({ attribute: name, values: where(list(name, 1, 100), 'each value once', allDifferent) }), 0, 20),
    'each attribute once',
    rows => allDifferent(rows.map(({ attribute }) => attribute)),
  ),
  `at most ${mostVariants} variants`,
  rows => rows.reduce((variants, { values }) => variants * values.length, 1) <= mostVariants,
)

export const openingStockFields = {
  warehouse: name,
  quantity: positive(largestAmount),
  valuationRate: positive(largestAmount),
}

const openingStock = where(list(record(openingStockFields), 0, 100), 'each warehouse once', rows =>
  allDifferent(rows.map(({ warehouse }) => warehouse)),
)

/** What products have, stored or new. */
export const productFields = {
  itemName: name,
  itemGroup: name,
  stockUom: name,
  brand: optional(textOrEmpty(140)),
  description: optional(linesOrEmpty(2000)),
  variantAttributes: optional(variantAttributes),
  imageUpload: optional(productImage),
  maintainStock: optional(flag),
  isSalesItem: optional(flag),
  isPurchaseItem: optional(flag),
  disabled: optional(flag),
  weightPerUnit: numberOrEmpty(largestQuantity),
  weightUom: optional(textOrEmpty(40)),
  units: optional(units),
  sellingPrice: numberOrEmpty(largestAmount),
  buyingPrice: numberOrEmpty(largestAmount),
}

export const newProductFields = {
  ...productFields,
  itemCode: name,
  productType: optional(oneOf('single', 'variable')),
  company: optional(textOrEmpty(140)),
  openingStock: optional(openingStock),
}

const changedProductFields = {
  ...productFields,
  itemName: optional(name),
  itemGroup: optional(name),
  stockUom: optional(name),
  removeImage: optional(oneOf(true)),
}

const ownStockUnit = 'the stock unit is no further unit'
const stockUnitIsNoFurtherUnit = ({ stockUom, units }: { stockUom?: string; units?: { uom: string }[] }) =>
  stockUom === undefined || !units?.some(({ uom }) => uom === stockUom)

const consistent = where(record(newProductFields), ownStockUnit, stockUnitIsNoFurtherUnit)
const typed = where(
  consistent,
  'attributes for variable products alone',
  ({ productType, variantAttributes = [] }) => (productType === 'variable') === variantAttributes.length > 0,
)
// The variants have prices and stock of their own.
const priced = where(
  typed,
  'no prices for variable products',
  ({ productType, sellingPrice, buyingPrice }) =>
    productType !== 'variable' || (sellingPrice === undefined && buyingPrice === undefined),
)
const newProduct = where(
  priced,
  'opening stock for single products that are kept in stock',
  ({ openingStock = [], productType, maintainStock, company }) =>
    openingStock.length === 0 || (productType !== 'variable' && maintainStock !== false && !!company),
)

const changedProduct = where(
  where(
    where(record(changedProductFields), ownStockUnit, stockUnitIsNoFurtherUnit),
    'the picture goes or is another one',
    ({ removeImage, imageUpload }) => removeImage === undefined || imageUpload === undefined,
  ),
  'a change',
  change => Object.keys(change).length > 0,
)

export type NewProductPayload = Of<typeof newProduct>
export type ChangedProductPayload = Of<typeof changedProduct>

const savedProduct = where(
  either('name', record({ name: absent, payload: newProduct }), record({ name, payload: changedProduct })),
  'at most 7.1 million characters',
  body => jsonLength(body) <= 7_100_000,
)

// --- Answers ---

/** What products are made of, and who may make them. */
const options = having({
  itemGroups: each(words),
  brands: each(words),
  uoms: each(words),
  companies: each(having({ name: id, currency: words })),
  warehouses: each(having({ name: id, company: words })),
  /** The lists that prices are saved to; empty where there are none. */
  sellingPriceList: words,
  buyingPriceList: words,
  canCreate: granted,
  canCreateBrand: granted,
  canCreateItemGroup: granted,
  canCreateVariants: granted,
  attributes: each(having({ name: id, numeric: marked, values: each(words) })),
  /** What a new product may carry. */
  createFields: each(words),
})
export type ProductComposerOptions = Of<typeof options>

const price = usually<number | ''>(amount, () => '')

/** One product with what this account may read and write of it. Any value may be missing. */
const form = having({
  itemCode: id,
  /** Where it is another one than the code. */
  sku: maybe(words),
  itemName: maybe(words),
  itemGroup: maybe(words),
  brand: maybe(words),
  stockUom: maybe(words),
  description: maybe(words),
  /** A variable product has variants; each of them is a product of its own. */
  productType: known('single', 'variable', 'variant'),
  /** Of a variant: the product that it belongs to. */
  variantOf: maybe(words),
  variantAttributes: maybe(listOf(having({ attribute: words, values: usually(listOf(words), () => []) }))),
  variants: maybe(
    each(
      having({
        itemCode: id,
        itemName: words,
        attributes: each(having({ attribute: words, value: words })),
        disabled: marked,
      }),
    ),
  ),
  imageUrl: maybe(words),
  maintainStock: maybe(yes),
  isSalesItem: maybe(yes),
  isPurchaseItem: maybe(yes),
  disabled: maybe(yes),
  weightPerUnit: maybe(price),
  weightUom: maybe(words),
  units: maybe(listOf(having({ clientKey: maybe(words), uom: words, conversionFactor: price }))),
  sellingPrice: maybe(price),
  buyingPrice: maybe(price),
  company: maybe(words),
  stock: maybe(
    each(
      having({
        warehouse: words,
        quantity: figure,
        reservedQuantity: maybe(amount),
        projectedQuantity: maybe(amount),
      }),
    ),
  ),
  actions: maybe(
    having({
      canEdit: granted,
      canDelete: granted,
      canUploadImage: granted,
      canRemoveImage: granted,
    }),
  ),
  readableFields: maybe(each(words)),
  writableFields: maybe(each(words)),
})
export type ProductFormRecord = Of<typeof form>

const movement = having({
  id,
  date: words,
  time: words,
  voucherType: words,
  voucherNo: words,
  /** The signed change. */
  quantity: figure,
  balance: figure,
  valuationRate: figure,
  warehouse: words,
})
export type StockMovementRow = Of<typeof movement>

const named = { asks: record({ name }), gives: having({ name: id }) }

export const productRequests = {
  create_product_brand: named,
  create_product_category: named,
  delete_product: { asks: record({ name }), gives: anything },
  product_form: { asks: record({ name }), gives: form },
  product_options: { asks: record({}), gives: options },
  product_stock_history: { asks: record({ ...paging, ...scope, name }), gives: pageOf(movement) },
  save_product: { asks: savedProduct, gives: saved },
  set_product_archived: { asks: record({ name, archived: flag }), gives: archived },
}
