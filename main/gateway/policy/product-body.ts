/*
 * Describes the body that saves a product, in one form for a new product and another for a change.
 * Both start from the same fields; the new one adds the code, the type and the opening stock, and
 * the change makes the required fields optional. Whether a name stands beside the payload decides
 * which form applies, and one size limit covers both, an uploaded image included.
 */
import { absent, allDifferent, line, linesOrEmpty, textOrEmpty, z } from '../../../shared/checks.ts'
import { jsonLength } from './json-size.ts'
import { productImage } from './product-image.ts'

const LARGEST_QUANTITY = 999_999_999_999
const LARGEST_AMOUNT = 999_999_999_999_999
const MOST_VARIANTS = 100

const record = z.strictObject
const name = line(140)
const flag = z.boolean().optional()
/** An empty text clears the number. */
const numberOrEmpty = (maximum: number) => z.union([z.literal(''), z.number().min(0).max(maximum)]).optional()
const opening = z.number().positive().max(LARGEST_AMOUNT)

const units = z
  .array(record({ uom: name, conversionFactor: z.number().min(0.000001).max(LARGEST_QUANTITY) }))
  .max(50)
  .refine(list => allDifferent(list.map(unit => unit.uom)))

/**
 * Each combination of values is a variant, so the counts are multiplied, starting from 1.
 * Attributes with 5, 4 and 5 values make 100 and pass; 5, 5 and 5 make 125 and fail.
 */
const variantAttributes = z
  .array(record({ attribute: name, values: z.array(name).min(1).max(100).refine(allDifferent) }))
  .max(20)
  .refine(list => allDifferent(list.map(({ attribute }) => attribute)))
  .refine(list => list.reduce((variants, { values }) => variants * values.length, 1) <= MOST_VARIANTS)

const openingStock = z
  .array(record({ warehouse: name, quantity: opening, valuationRate: opening }))
  .max(100)
  .refine(list => allDifferent(list.map(({ warehouse }) => warehouse)))

const product = {
  itemName: name,
  itemGroup: name,
  stockUom: name,
  brand: textOrEmpty(140).optional(),
  description: linesOrEmpty(2000).optional(),
  variantAttributes: variantAttributes.optional(),
  imageUpload: productImage.optional(),
  maintainStock: flag,
  isSalesItem: flag,
  isPurchaseItem: flag,
  disabled: flag,
  weightPerUnit: numberOrEmpty(LARGEST_QUANTITY),
  weightUom: textOrEmpty(40).optional(),
  units: units.optional(),
  sellingPrice: numberOrEmpty(LARGEST_AMOUNT),
  buyingPrice: numberOrEmpty(LARGEST_AMOUNT),
}

/**
 * A change may leave out the stock unit, and then there is nothing to compare the further units
 * with.
 */
const stockUnitIsNoFurtherUnit = ({ stockUom, units }: { stockUom?: string; units?: { uom: string }[] }) =>
  stockUom === undefined || !units?.some(({ uom }) => uom === stockUom)

/**
 * Attributes and the type 'variable' need each other, and a missing type counts as not variable.
 * Opening stock needs a company that isn't empty and fails if maintainStock is false; leaving that
 * flag out is fine.
 */
const newProduct = record({
  ...product,
  itemCode: name,
  productType: z.enum(['single', 'variable']).optional(),
  company: textOrEmpty(140).optional(),
  openingStock: openingStock.optional(),
})
  .refine(stockUnitIsNoFurtherUnit)
  .refine(({ productType, variantAttributes = [] }) => (productType === 'variable') === variantAttributes.length > 0)
  // The variants have prices and stock of their own.
  .refine(
    ({ productType, sellingPrice, buyingPrice }) =>
      productType !== 'variable' || (sellingPrice === undefined && buyingPrice === undefined),
  )
  .refine(
    ({ openingStock = [], productType, maintainStock, company }) =>
      openingStock.length === 0 || (productType !== 'variable' && maintainStock !== false && !!company),
  )

/**
 * An empty change is refused, and so is one that removes the image and uploads another at once.
 */
const changedProduct = record({
  ...product,
  itemName: name.optional(),
  itemGroup: name.optional(),
  stockUom: name.optional(),
  removeImage: z.literal(true).optional(),
})
  .refine(stockUnitIsNoFurtherUnit)
  .refine(({ removeImage, imageUpload }) => removeImage === undefined || imageUpload === undefined)
  .refine(change => Object.keys(change).length > 0)

export const savedProduct = z
  .union([record({ name: absent, payload: newProduct }), record({ name, payload: changedProduct })])
  .refine(body => jsonLength(body) <= 7_100_000)
