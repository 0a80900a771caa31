/*
 * Turns a product record into a list row and a detail. Stock is added up over all variations,
 * while the prices are those of the first. The row can be narrowed to one location and then leaves
 * out a quantity it can't know; the detail takes no location and sums everywhere.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import type { VynLocation } from '../../../identity/index.ts'
import { amount, archiveActions, bool, firstText, idText, items, numeric, text } from '../readers.ts'
import { compactFields, field, NO_ACTIONS } from './fields.ts'
import type { DetailProjection, RowProjection } from './source.ts'

/**
 * Inactive goes before low stock, so a product that is both shows "Inactive". One without the
 * active flag counts as inactive too.
 */
const statusOf = (record: Fields): string => {
  if (!bool(record.active)) return 'Inactive'
  return bool(record.low_stock) ? 'Low stock' : 'Active'
}

const variationsOf = (record: Fields): Fields[] => items(record.variations).map(fields)

/**
 * Takes variations as well as the stocks of one location, since both carry quantity_available: 3
 * and 0.5 give 3.5.
 */
const availableQuantity = (stocks: Fields[]): number =>
  amount(stocks.reduce((sum, stock) => sum + numeric(stock.quantity_available), 0))

/** Unknown where the service tells only the sum of all locations. */
const quantityAt = (variations: Fields[], { id }: VynLocation): number | undefined => {
  // A single variation without the list makes the quantity unknown, as a sum of the others would
  // leave its stock out. A product with no variations passes this check and sums to 0.
  if (!variations.every(variation => Array.isArray(variation.stock_by_location))) return undefined
  const stocks = variations.flatMap(variation => items(variation.stock_by_location).map(fields))
  // The service sends location ids as numbers or as text, so both sides are compared as text.
  return availableQuantity(stocks.filter(stock => idText(stock.location_id) === String(id)))
}

/**
 * A product has the prices of its first variation. One that is missing or has no value is unknown, not 0: the service
 * withholds what the user may not see.
 */
export const priceOf = (price: unknown): number | '' => (price == null || price === '' ? '' : numeric(price))

export const productListRecord: RowProjection = (record, currency, _session, place) => {
  const category = text(fields(record.category).name)
  const unit = fields(record.unit)
  const variations = variationsOf(record)
  // Without variations the prices are read from an empty record and come out as '', which means
  // unknown.
  const first = variations[0] ?? {}
  // An untracked product gets no quantity in its row, even though one is worked out below.
  const tracked = bool(record.tracks_inventory)
  const quantity = place ? quantityAt(variations, place) : availableQuantity(variations)
  return {
    id: text(record.id),
    title: text(record.name) || `Product ${text(record.id)}`,
    subtitle: text(record.sku) || category,
    status: statusOf(record),
    archived: !bool(record.active),
    actions: archiveActions(record),
    ...(tracked && quantity !== undefined ? { quantity } : {}),
    currency,
    metadata: {
      sku: text(record.sku),
      category,
      stockUom: firstText(unit.symbol, unit.name),
      isStockItem: tracked ? 1 : 0,
      buyingPrice: priceOf(first.purchase_price),
      sellingPrice: priceOf(first.selling_price),
    },
  }
}

/**
 * An unknown price leaves the field out, while "0.00" is a known price and keeps it.
 */
const priceField = (name: string, label: string, price: unknown, currency: string) =>
  priceOf(price) === '' ? undefined : field(name, label, price, 'Currency', currency)

/**
 * Each variation becomes a line with its own stock and prices, where an unknown price stays in the
 * line as ''.
 */
export const productDetail: DetailProjection = ({ id, record, currency }) => {
  const variations = variationsOf(record)
  const first = variations[0] ?? {}
  return {
    id,
    domain: 'inventory',
    doctype: 'Item',
    title: text(record.name) || `Product ${id}`,
    status: statusOf(record),
    currency,
    fields: compactFields([
      field('item_code', 'Product ID', record.id),
      field('sku', 'SKU', record.sku),
      field('description', 'Description', record.description),
      field('item_group', 'Category', fields(record.category).name),
      field('stock_uom', 'Unit', fields(record.unit).name),
      field('maintain_stock', 'Tracks inventory', bool(record.tracks_inventory), 'Check'),
      field('is_sales_item', 'Available for sale', bool(record.for_selling), 'Check'),
      field('actual_qty', 'Available quantity', availableQuantity(variations), 'Float'),
      priceField('selling_price', 'Selling price', first.selling_price, currency),
      priceField('buying_price', 'Purchase price', first.purchase_price, currency),
    ]),
    lineItems: variations.map(variation => ({
      variation_id: text(variation.id),
      sku: text(variation.sku),
      variation: text(variation.name),
      available_quantity: numeric(variation.quantity_available),
      selling_price: priceOf(variation.selling_price),
      purchase_price: priceOf(variation.purchase_price),
    })),
    metadata: {
      version: text(record.version),
      revision: numeric(record.revision),
      archived: !bool(record.active),
    },
    actions: { ...NO_ACTIONS, ...archiveActions(record) },
  }
}
