/*
 * Lets the site list, show, create, change, archive and delete products, and add brands and
 * categories. A product always has variants behind it, and the code treats a variant as an item of
 * its own only when the product is variable; otherwise the product stands for it. Saving first
 * turns the payload into a partial input holding just the fields that were sent, then goes one of
 * three ways: change a variant, change a product or create one. Each method asks for the inventory
 * right first.
 */
import type { Book } from '../../business/book.ts'
import { priceNumber, priceOf } from '../../business/money.ts'
import type { Variant } from '../../business/records.ts'
import {
  addName,
  createProduct,
  deleteProduct,
  isLinkedProduct,
  type ProductInput,
  setArchived,
  updateProduct,
} from '../../business/writes/index.ts'
import { siteInvalid } from '../../contract.ts'
import { type Args, type Call, companyNamed, itemNamed, method, need, warehouseNamed } from './common.ts'
import { productSheet } from './record-sheets.ts'
import { imageOf } from './visible-records.ts'

/**
 * The fields a form may send for an existing product. form narrows this list by the kind of item,
 * and CREATABLE is built from it.
 */
const CHANGEABLE = [
  'itemName',
  'itemGroup',
  'brand',
  'stockUom',
  'description',
  'variantAttributes',
  'imageUpload',
  'removeImage',
  'maintainStock',
  'isSalesItem',
  'isPurchaseItem',
  'disabled',
  'weightPerUnit',
  'weightUom',
  'units',
  'sellingPrice',
  'buyingPrice',
]
/**
 * A new product has no image to remove, so that field is left out.
 */
const CREATABLE = [
  'itemCode',
  'productType',
  'company',
  'openingStock',
  ...CHANGEABLE.filter(field => field !== 'removeImage'),
]
/** One form of a product has little of its own. */
const VARIANT_FIELDS = ['disabled', 'sellingPrice', 'buyingPrice']

/**
 * Starts from two common attributes and adds those in use, so a workspace without products still
 * has something to offer.
 */
const attributesOf = (book: Book) => {
  const all = new Map([
    ['Colour', new Set(['White', 'Black', 'Red', 'Blue'])],
    ['Size', new Set(['S', 'M', 'L'])],
  ])
  for (const product of book.products)
    for (const { attribute, values } of product.attributes) {
      // Values go into a set, so one used by several products appears once. A product with Colour
      // Green adds Green after Blue.
      const known = all.get(attribute) ?? new Set()
      for (const value of values) known.add(value)
      all.set(attribute, known)
    }
  return [...all].map(([name, values]) => ({ name, numeric: false, values: [...values] }))
}

const options = ({ book, account }: Call) => {
  need(account, 'inventory')
  // Offers just the locations that the account may use, each with its company's name.
  const places = account.companies.flatMap(company =>
    company.locations
      .filter(one => account.locationIds.includes(one.id))
      .map(one => ({ name: one.name, company: company.name })),
  )
  return {
    itemGroups: book.categories,
    brands: book.brands,
    uoms: book.units.map(one => one.name),
    companies: account.companies.map(({ name, currency }) => ({ name, currency })),
    warehouses: places,
    sellingPriceList: 'Standard Selling',
    buyingPriceList: 'Standard Buying',
    canCreate: true,
    canCreateBrand: true,
    canCreateItemGroup: true,
    canCreateVariants: true,
    canSetOpeningStock: true,
    attributes: attributesOf(book),
    createFields: CREATABLE,
  }
}

const form = (call: Call) => {
  const { book, account } = call
  need(account, 'inventory')
  const { product, variant } = itemNamed(call, call.args.needed('name'))
  // True when the item shown is one variant of a variable product. Most fields below depend on it:
  // the variant's own key and name replace those of the product, and the lists of attributes and
  // variants stay empty.
  const isForm = variant !== null && product.type === 'variable'
  // The source of both prices. Without a variant the first one stands in, which for a single
  // product is where its price is kept.
  const one = variant ?? product.variants[0]
  // Stock is that of the one variant, or the sum over all of them.
  const counted: Variant[] = isForm ? [variant] : product.variants
  // Leaves out locations that the account may not see, so their stock does not show up here.
  const permitted = product.locationIds.filter(id => account.locationIds.includes(id))
  return {
    itemCode: isForm ? variant.key : product.key,
    itemName: isForm ? book.itemName(variant.id) : product.name,
    itemGroup: product.category,
    brand: product.brand,
    stockUom: product.unit,
    description: product.description,
    productType: isForm ? 'variant' : product.type,
    ...(isForm ? { variantOf: product.key } : {}),
    variantAttributes: isForm ? [] : product.attributes,
    variants: isForm
      ? []
      : product.variants
          .filter(() => product.type === 'variable')
          .map(each => ({
            itemCode: each.key,
            itemName: book.itemName(each.id),
            attributes: each.options,
            disabled: each.disabled,
          })),
    imageUrl: imageOf(product),
    maintainStock: product.tracksStock,
    isSalesItem: product.forSale,
    isPurchaseItem: product.forPurchase,
    disabled: product.archived || (isForm && variant.disabled),
    weightPerUnit: product.weight ?? '',
    weightUom: product.weightUom,
    units: product.units.map(({ uom, factor }) => ({ uom, conversionFactor: factor })),
    sellingPrice: one?.price == null ? '' : priceNumber(one.price),
    buyingPrice: one?.cost == null ? '' : priceNumber(one.cost),
    company: book.company(product.companyId).name,
    openingStock: [],
    stock: permitted.map(id => {
      // Two variants with 3 and 4 pieces at a location give 7. Nothing is reserved here, so the
      // projected quantity is the same.
      const quantity = counted.reduce((sum, each) => sum + book.quantityAt(each.id, id), 0)
      return { warehouse: book.locationName(id), quantity, reservedQuantity: 0, projectedQuantity: quantity }
    }),
    actions: {
      canEdit: true,
      canDelete: !isForm && !isLinkedProduct(book, product),
      canEditImage: !isForm,
      canUploadImage: !isForm,
      canRemoveImage: !isForm,
    },
    readableFields: [...CREATABLE.filter(field => field !== 'openingStock'), 'variants', 'imageUrl', 'stock'],
    writableFields: isForm
      ? VARIANT_FIELDS
      : CHANGEABLE.filter(field =>
          // Prices of a product in several forms are those of its forms.
          product.type === 'single' ? field !== 'variantAttributes' : !['sellingPrice', 'buyingPrice'].includes(field),
        ),
  }
}

/**
 * An empty field clears the price to null. A zero is not empty and stays a price.
 */
const priceIn = (payload: Args, name: string): number | null =>
  payload.has(name) && !isEmpty(payload, name) ? priceOf(payload.number(name)) : null

/**
 * If the value cannot be read as text, it is not empty, and payload.number gets to judge it.
 */
const isEmpty = (payload: Args, name: string): boolean => {
  try {
    return payload.text(name) === ''
  } catch {
    return false
  }
}

/**
 * Sets a property only for fields that were sent. A missing property therefore means "leave as it
 * is", while null clears a weight, price, cost or image. save relies on this when it looks at the
 * keys of the result.
 */
const readProduct = (payload: Args): ProductInput => {
  const input: ProductInput = {}
  if (payload.has('itemName')) input.name = payload.needed('itemName')
  if (payload.has('itemGroup')) input.category = payload.needed('itemGroup')
  if (payload.has('brand')) input.brand = payload.text('brand')
  if (payload.has('stockUom')) input.unit = payload.needed('stockUom')
  if (payload.has('description')) input.description = payload.text('description', 2000)
  if (payload.has('maintainStock')) input.tracksStock = payload.flag('maintainStock')
  if (payload.has('isSalesItem')) input.forSale = payload.flag('isSalesItem')
  if (payload.has('isPurchaseItem')) input.forPurchase = payload.flag('isPurchaseItem')
  if (payload.has('disabled')) input.archived = payload.flag('disabled')
  if (payload.has('weightPerUnit'))
    input.weight = isEmpty(payload, 'weightPerUnit') ? null : payload.number('weightPerUnit')
  if (payload.has('weightUom')) input.weightUom = payload.text('weightUom', 40)
  if (payload.has('sellingPrice')) input.price = priceIn(payload, 'sellingPrice')
  if (payload.has('buyingPrice')) input.cost = priceIn(payload, 'buyingPrice')
  if (payload.has('units'))
    input.units = payload.list('units', row => ({
      uom: row.needed('uom'),
      factor: row.number('conversionFactor', 0.000001),
    }))
  if (payload.has('variantAttributes'))
    input.attributes = payload.list('variantAttributes', row => ({
      attribute: row.needed('attribute'),
      values: row.texts('values'),
    }))
  // Comes before the upload, so a new image wins when both are sent.
  if (payload.flag('removeImage')) input.image = null
  if (payload.has('imageUpload')) {
    const image = payload.inner('imageUpload')
    input.image = {
      name: image.needed('name', 255),
      type: image.needed('mimeType', 80),
      base64: image.needed('dataBase64', 6_990_508),
    }
  }
  return input
}

/**
 * A name in the arguments means a change and an empty one a new product. The branches read
 * different fields, so each calls args.end() for itself.
 */
const save = (call: Call) => {
  const { book, args, account } = call
  need(account, 'inventory')
  const payload = args.inner('payload')
  const input = readProduct(payload)
  const name = args.text('name')
  if (name !== '') {
    args.end()
    const { product, variant } = itemNamed(call, name)
    if (variant && product.type === 'variable') {
      // The keys are the fields that were sent, so a single other one, such as a brand, refuses
      // the whole change before anything is written.
      if (Object.keys(input).some(field => !['price', 'cost', 'archived'].includes(field)))
        throw siteInvalid('Change this in the product that the variant belongs to')
      // Compared with undefined and not tested for truth, because null clears the price and false
      // makes a variant active again.
      if (input.price !== undefined) variant.price = input.price
      if (input.cost !== undefined) variant.cost = input.cost
      if (input.archived !== undefined) variant.disabled = input.archived
      // The variant is changed in place without updateProduct, so the product has to be touched
      // here.
      book.touch(product)
      return productSheet(call, product, variant)
    }
    return productSheet(call, updateProduct(book, product, input), null)
  }

  // Without a company the first one of the account is taken, and an account with none cannot
  // create products.
  const asked = payload.text('company')
  const company = asked === '' ? account.companies[0] : companyNamed(call, asked)
  if (!company) throw siteInvalid('There is no company to keep the product in')
  // The two sides must agree: "variable" without attributes is refused, and so is another type
  // that brings some.
  if ((payload.text('productType') === 'variable') !== (input.attributes ?? []).length > 0)
    throw siteInvalid('A variable product needs attributes, and only that')
  // The spread comes first and the required fields after it. readProduct lets them be absent,
  // which suits a change, but a new product cannot do without them. It is placed at all locations
  // of its company, not just those that get opening stock.
  const wanted = {
    ...input,
    companyId: company.id,
    sku: payload.needed('itemCode'),
    name: payload.needed('itemName'),
    category: payload.needed('itemGroup'),
    unit: payload.needed('stockUom'),
    locationIds: company.locations.map(one => one.id),
    opening: payload.list('openingStock', row => ({
      locationId: warehouseNamed(call, row.needed('warehouse')),
      quantity: row.number('quantity'),
      cost: priceOf(row.number('valuationRate')),
    })),
  }
  args.end()
  return productSheet(call, createProduct(book, wanted), null)
}

export const productMethods = (book: Book) => ({
  product_options: method(book, 'GET', options),
  product_form: method(book, 'GET', form),
  save_product: method(book, 'POST', save),
  delete_product: method(book, 'POST', call => {
    need(call.account, 'inventory')
    const { product, variant } = itemNamed(call, call.args.needed('name'))
    // Deleting works on whole products; the key of a single variant must not take its siblings
    // along.
    if (variant && product.type === 'variable') throw siteInvalid('A variant goes with its product')
    deleteProduct(book, product)
    return { name: product.key, deleted: true }
  }),
  set_product_archived: method(book, 'POST', call => {
    need(call.account, 'inventory')
    const { product } = itemNamed(call, call.args.needed('name'))
    // Acts on the whole product, also when the key given is that of a variant. To switch off one
    // variant, save it with the disabled field.
    setArchived(book, product, call.args.flag('archived'))
    return { id: product.key, archived: product.archived }
  }),
  create_product_brand: method(book, 'POST', call => {
    need(call.account, 'inventory')
    // Gets the book's own list, the same one that options offers to the forms.
    return { name: addName(book.brands, call.args.needed('name'), 'Brand') }
  }),
  create_product_category: method(book, 'POST', call => {
    need(call.account, 'inventory')
    return { name: addName(book.categories, call.args.needed('name'), 'Item Group') }
  }),
})
