/*
 * Answers the product editor's two reads: the choices for a new product, and a stored product with
 * its prices and stock. Both ask for `/inventory/options`, whose permissions decide whether the
 * editor gets fields that it may write. The lists of field names below are that agreement with the
 * editor, and what it sends back is taken apart in `saveProduct`.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { amount, bool, firstText, idText, items, nativeRecord, numeric, positiveId, text } from '../readers.ts'
import { priceOf } from '../reads/products.ts'
import { locationName } from '../scope.ts'
import type { VynSession } from '../transport.ts'

/**
 * `itemCode` and `productType` can be given at creation alone; `newProduct` sends the item code as
 * the SKU.
 */
const CREATE_FIELDS = [
  'itemCode',
  'itemName',
  'itemGroup',
  'stockUom',
  'productType',
  'description',
  'maintainStock',
  'isSalesItem',
  'disabled',
  'sellingPrice',
  'buyingPrice',
  'company',
]

/**
 * `isPurchaseItem` and `stock` are here to be shown and are missing from the writable fields.
 */
const READABLE_FIELDS = [
  'itemCode',
  'itemName',
  'itemGroup',
  'stockUom',
  'description',
  'maintainStock',
  'isSalesItem',
  'isPurchaseItem',
  'disabled',
  'sellingPrice',
  'buyingPrice',
  'company',
  'stock',
]

/**
 * These nine are the members that `changedProduct` and `changedPrices` read from a payload. A name
 * added here without a counterpart there could be edited but would not be sent.
 */
const WRITABLE_FIELDS = [
  'itemName',
  'itemGroup',
  'stockUom',
  'description',
  'maintainStock',
  'isSalesItem',
  'disabled',
  'sellingPrice',
  'buyingPrice',
]

const isPermitted = (options: unknown, permission: string): boolean =>
  items(fields(options).permissions).some(one => text(one) === permission)

export const productOptions: EndpointHandler<'product_options'> = async vyn => {
  const options = fields(await vyn.send('GET', '/inventory/options'))
  const { companies, warehouses } = vyn.session
  const canCreate = isPermitted(options, 'product.create')
  // Categories and units go out by name, without their ids. On saving, `optionId` finds the id
  // again by that text, so the names must reach the editor unaltered.
  return {
    itemGroups: items(options.categories)
      .map(one => text(fields(one).name))
      .filter(Boolean),
    brands: [],
    uoms: items(options.units)
      .map(fields)
      .map(unit => firstText(unit.name, unit.symbol))
      .filter(Boolean),
    companies,
    warehouses,
    sellingPriceList: '',
    buyingPriceList: '',
    canCreate,
    canCreateBrand: false,
    canCreateItemGroup: false,
    canCreateVariants: false,
    canSetOpeningStock: false,
    attributes: [],
    createFields: canCreate ? CREATE_FIELDS : [],
  }
}

/** What there is of all variations together, as the list counts it. */
const stockOf = (variations: Fields[], session: VynSession) => {
  // The key is the location's id, or its name where there is no id, so two places that share a
  // name stay apart. If one variation has 3 at a location and another has 4, the result is a
  // single entry of 7. A `Map` keeps the order in which the places first turned up.
  const places = new Map<string, { warehouse: string; quantity: number }>()
  for (const stock of variations.flatMap(one => items(one.stock_by_location).map(fields))) {
    const id = idText(stock.location_id)
    const warehouse = firstText(stock.location_name, locationName(session, id))
    const key = id || warehouse
    const quantity = (places.get(key)?.quantity ?? 0) + numeric(stock.quantity_available)
    places.set(key, { warehouse, quantity: amount(quantity) })
  }
  return [...places.values()]
}

export const productForm: EndpointHandler<'product_form'> = async (vyn, { name }) => {
  const id = positiveId(name, 'the product editor')
  // Neither request needs the other's answer, so they run together; if one fails, the form fails
  // as a whole.
  const [answer, options] = await Promise.all([
    vyn.send('GET', `/products/${id}`),
    vyn.send('GET', '/inventory/options'),
  ])
  const record = nativeRecord(answer)
  const unit = fields(record.unit)
  const variations = items(record.variations).map(fields)
  // Prices and the valuation rate are those of the first variation. The empty object lets a
  // product without variations through, with its prices undefined at this point.
  const variation = variations[0] ?? {}
  const canEdit = isPermitted(options, 'product.update')
  // `disabled` is the reverse of the service's `active`, and `changedProduct` turns it round
  // again. The empty lists of units, variants and opening stock are the form in which
  // `assertSupported` lets those members pass.
  return {
    itemCode: text(record.id),
    sku: text(record.sku),
    itemName: text(record.name),
    description: text(record.description),
    itemGroup: text(fields(record.category).name),
    stockUom: firstText(unit.name, unit.symbol),
    productType: 'single',
    variantAttributes: [],
    units: [],
    openingStock: [],
    maintainStock: bool(record.tracks_inventory),
    isSalesItem: bool(record.for_selling),
    isPurchaseItem: true,
    disabled: !bool(record.active),
    weightPerUnit: '',
    sellingPrice: priceOf(variation.selling_price),
    buyingPrice: priceOf(variation.purchase_price),
    company: vyn.session.companies[0]?.name ?? '',
    stock: stockOf(variations, vyn.session).map(({ warehouse, quantity }) => ({
      warehouse,
      quantity,
      projectedQuantity: quantity,
      reservedQuantity: 0,
      valuationRate: numeric(variation.purchase_price),
    })),
    actions: { canEdit, canDelete: false, canEditImage: false, canUploadImage: false, canRemoveImage: false },
    readableFields: READABLE_FIELDS,
    writableFields: canEdit ? WRITABLE_FIELDS : [],
  }
}
