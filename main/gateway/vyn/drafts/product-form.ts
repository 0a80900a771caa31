import { fields } from '../../../../shared/checks.ts'
import type { EndpointHandler } from '../endpoints.ts'
import { bool, firstText, items, nativeRecord, numeric, positiveId, text } from '../readers.ts'
import { locationName } from '../scope.ts'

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

/** A product has the prices of its first variation. One that is missing is unknown, not 0. */
const priceOf = (price: unknown): number | '' => (price === undefined ? '' : numeric(price))

export const productForm: EndpointHandler<'product_form'> = async (vyn, { name }) => {
  const id = positiveId(name, 'the product editor')
  const [answer, options] = await Promise.all([
    vyn.send('GET', `/products/${id}`),
    vyn.send('GET', '/inventory/options'),
  ])
  const record = nativeRecord(answer)
  const unit = fields(record.unit)
  const variation = fields(items(record.variations)[0])
  const canEdit = isPermitted(options, 'product.update')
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
    stock: items(variation.stock_by_location)
      .map(fields)
      .map(({ location_name, location_id, quantity_available }) => ({
        warehouse: firstText(location_name, locationName(vyn.session, location_id)),
        quantity: numeric(quantity_available),
        projectedQuantity: numeric(quantity_available),
        reservedQuantity: 0,
        valuationRate: numeric(variation.purchase_price),
      })),
    actions: { canEdit, canDelete: false, canEditImage: false, canUploadImage: false, canRemoveImage: false },
    readableFields: READABLE_FIELDS,
    writableFields: canEdit ? WRITABLE_FIELDS : [],
  }
}
