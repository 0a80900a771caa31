// A product as the lists and its editor get it from the server.

import { trimmed } from '../../../shared/plain-checks.ts'
import type { RecordSummary } from '../../../shared/records.ts'
import type { ProductComposerOptions, ProductFormRecord } from '../../../shared/requests/products.ts'

/** A number, or nothing where the field is empty. */
export type Amount = number | ''

/** Without these no product can be made. */
export const REQUIRED_PRODUCT_CREATE_FIELDS = ['itemCode', 'itemName', 'itemGroup', 'stockUom'] as const

export type { ProductComposerOptions, ProductFormRecord }

export type ProductVariant = NonNullable<ProductFormRecord['variants']>[number]
export type ProductStock = NonNullable<ProductFormRecord['stock']>[number]

type Stored = Omit<ProductFormRecord, 'actions' | 'readableFields' | 'writableFields'>
type Dispensable = 'sku' | 'brand' | 'description' | 'variantOf' | 'variants' | 'imageUrl' | 'weightUom' | 'stock'

/** What is written on: of all that a product needs there is a value, if an empty one. */
export type ProductValues = Required<Omit<Stored, Dispensable>> &
  Pick<Stored, Dispensable> & { openingStock: { warehouse: string; quantity: Amount; valuationRate: Amount }[] }

export const mayCreateProducts = (options: ProductComposerOptions | null | undefined): boolean =>
  options?.canCreate === true && REQUIRED_PRODUCT_CREATE_FIELDS.every(field => options.createFields?.includes(field))

const hasArchivedStatus = ({ status }: RecordSummary) =>
  ['inactive', 'disabled', 'archived'].includes((status ?? '').toLowerCase())

/** An older server tells it by the status alone. */
export const isArchived = (product: RecordSummary): boolean => product.archived ?? hasArchivedStatus(product)

/** What a change would turn round; here the status counts in any case. */
export const countsAsArchived = (product: RecordSummary): boolean =>
  product.archived === true || hasArchivedStatus(product)

const textOf = ({ metadata }: RecordSummary, name: string): string => trimmed(metadata?.[name])

const numberOf = ({ metadata }: RecordSummary, name: string): number | null => {
  const value = metadata?.[name] ?? ''
  const number = value === '' ? Number.NaN : Number(value)
  return Number.isFinite(number) ? number : null
}

/** Empty for none. The POS numbers its products, and the number is no SKU. */
export const skuOf = (product: RecordSummary): string =>
  product.metadata?.sku === undefined ? product.id : textOf(product, 'sku')

export const priceOf = (product: RecordSummary, which: 'buyingPrice' | 'sellingPrice') => numberOf(product, which)

export type StockState = 'untracked' | 'unknown' | 'out' | 'low' | 'available'

/** How much of it is left, in a word and in the list's own words. */
export const stockOf = (product: RecordSummary): { state: StockState; label: string } => {
  const { quantity, status } = product
  if (quantity == null) {
    return numberOf(product, 'isStockItem') === 0
      ? { state: 'untracked', label: 'Not tracked' }
      : { state: 'unknown', label: 'Unavailable' }
  }
  const unit = textOf(product, 'stockUom')
  const isLow = (status ?? '').toLowerCase() === 'low stock'
  return {
    state: quantity <= 0 ? 'out' : isLow ? 'low' : 'available',
    label: unit ? `${unit} remaining` : 'Remaining stock',
  }
}
