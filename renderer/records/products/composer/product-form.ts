// What is written of a product: how it begins, what each change brings along, what it still lacks, and what of it is
// sent. The server decides field by field what may be seen and written, anew with every answer.

import type { ProductMediaSelection } from '../../../../shared/chosen-files.ts'
import { compact } from '../../../../shared/plain-checks.ts'
import {
  type ChangedProductPayload,
  mostVariants,
  type NewProductPayload,
  newProductFields,
  openingStockFields,
  productFields,
  unitFields,
} from '../../../../shared/requests/products.ts'
import { fits } from '../../../../shared/requests/shapes.ts'
import { type EnteredAside, exchangeEntered, haveSameCurrency } from '../../../shell/index.ts'
import {
  type Amount,
  mayCreateProducts,
  type ProductComposerOptions,
  type ProductFormRecord,
  type ProductValues,
  REQUIRED_PRODUCT_CREATE_FIELDS as requiredCreateFields,
} from '../product-record.ts'

export interface UnitRow {
  /** Names the row on screen. */
  clientKey: string
  uom: string
  conversionFactor: Amount
}

export interface ProductFormState extends Omit<ProductValues, 'units'> {
  imageUpload?: ProductMediaSelection
  /** The stored picture is to go. */
  removeImage?: boolean
  units: UnitRow[]
}

/** What a save may carry. */
export type ProductSavePayload = Partial<NewProductPayload> & Pick<ChangedProductPayload, 'removeImage'>
export type ProductField = keyof ProductSavePayload
const productEditableFields = [...Object.keys(newProductFields), 'removeImage'] as ProductField[]

type Companies = ProductComposerOptions['companies']
type Prices = Pick<ProductFormState, 'sellingPrice' | 'buyingPrice'>

/** The form with the fields that the user has changed; what was filled in for them is not among these. */
export interface ProductDraft {
  form: ProductFormState
  changed: ReadonlySet<ProductField>
  /** Those that were entered in other currencies. */
  pricesAside?: EnteredAside<Prices>
  /** Prices were put aside and none has come in their place, and nobody has taken note of it. */
  pricesDropped?: boolean
}

// ---- What may be seen and written ----------------------------------------------------------------------------------

export interface EditorRights {
  isNew: boolean
  /** Whether the product may be written at all. */
  write: boolean
  sees: (field: keyof ProductFormState) => boolean
  may: (field: ProductField) => boolean
  canUploadImage: boolean
  canRemoveImage: boolean
}

/** `stored`: the product as it was last read, when it is not a new one. */
export const editorRights = (
  productId: string | undefined,
  options: ProductComposerOptions,
  stored: ProductFormRecord | undefined,
): EditorRights => {
  const isNew = productId === undefined
  const { actions } = stored ?? {}
  const readable = (isNew ? options.createFields : stored?.readableFields) ?? []
  const writable = (isNew ? options.createFields : stored?.writableFields) ?? []
  const write = isNew
    ? mayCreateProducts(options)
    : stored?.itemCode === productId && actions?.canEdit === true && writable.length > 0
  return {
    isNew,
    write,
    sees: field => readable.includes(field),
    may: field => write && writable.includes(field),
    canUploadImage: isNew || actions?.canUploadImage === true,
    canRemoveImage: isNew || actions?.canRemoveImage === true,
  }
}

// ---- How it begins -------------------------------------------------------------------------------------------------

const emptyForm: ProductFormState = {
  itemCode: '',
  itemName: '',
  itemGroup: '',
  stockUom: '',
  productType: 'single',
  variantAttributes: [],
  maintainStock: true,
  isSalesItem: true,
  isPurchaseItem: true,
  disabled: false,
  weightPerUnit: '',
  units: [],
  sellingPrice: '',
  buyingPrice: '',
  company: '',
  openingStock: [],
}

/** Of the company that is looked at, else of the first one, as the site has it for whoever may not choose. */
export const newProduct = (
  { itemGroups, uoms, companies, createFields }: ProductComposerOptions,
  inView?: string,
): ProductFormState => ({
  ...emptyForm,
  itemGroup: itemGroups[0] ?? '',
  stockUom: uoms.includes('Nos') ? 'Nos' : (uoms[0] ?? ''),
  company:
    (companies.find(({ name }) => name === inView && createFields.includes('company')) ?? companies[0])?.name ?? '',
})

export const storedProduct = (
  { actions: _, readableFields: _readable, writableFields: _writable, ...stored }: ProductFormRecord,
  { companies }: ProductComposerOptions,
): ProductFormState => {
  const form = { ...emptyForm, ...stored }
  return {
    ...form,
    units: form.units.map(unit => ({ ...unit, clientKey: unit.clientKey ?? crypto.randomUUID() })),
    company: form.company || (companies[0]?.name ?? ''),
  }
}

// ---- Changes -------------------------------------------------------------------------------------------------------

const emptiesOpeningStock = (before: ProductFormState, after: ProductFormState, field: ProductField): boolean =>
  (field === 'company' && before.company !== after.company) ||
  (field === 'maintainStock' && !after.maintainStock) ||
  (field === 'productType' && after.productType !== 'single')

const hasPrice = ({ sellingPrice, buyingPrice }: Prices): boolean => sellingPrice !== '' || buyingPrice !== ''

/** One that was put aside hasn't been entered again. */
const lacksPrice = ({ sellingPrice, buyingPrice }: Prices, aside: EnteredAside<Prices> = []): boolean =>
  aside.some(
    ({ entered }) =>
      (sellingPrice === '' && entered.sellingPrice !== '') || (buyingPrice === '' && entered.buyingPrice !== ''),
  )

/** Prices are no good in another currency: they go, and those that were entered in this one before come back. */
const exchangePrices = (draft: ProductDraft, before: string, companies: Companies): ProductDraft => {
  const { form } = draft
  const { company, sellingPrice, buyingPrice } = form
  if (haveSameCurrency(companies, before, company)) return draft
  const held = { company: before, entered: { sellingPrice, buyingPrice } }
  const { back, aside } = exchangeEntered<Prices>(companies, draft.pricesAside ?? [], held, company)
  const prices = back ?? { sellingPrice: '', buyingPrice: '' }
  return {
    ...draft,
    form: { ...form, ...prices },
    pricesAside: aside,
    pricesDropped: !hasPrice(prices) && aside.some(({ entered }) => hasPrice(entered)),
  }
}

export const changeField = <Field extends ProductField>(
  draft: ProductDraft,
  field: Field,
  value: ProductFormState[Field],
  companies: Companies,
): ProductDraft => {
  const { form, changed } = draft
  const next = { ...form, [field]: value }
  return exchangePrices(
    {
      ...draft,
      form: emptiesOpeningStock(form, next, field) ? { ...next, openingStock: [] } : next,
      changed: new Set(changed).add(field),
      pricesDropped: draft.pricesDropped && lacksPrice(next, draft.pricesAside),
    },
    form.company,
    companies,
  )
}

export const chooseImage = (draft: ProductDraft, imageUpload: ProductMediaSelection): ProductDraft => {
  const { form, changed } = draft
  const fields = new Set(changed).add('imageUpload')
  fields.delete('removeImage')
  return { ...draft, form: { ...form, imageUpload, removeImage: false }, changed: fields }
}

/** With it goes the stored picture, where there is one that may go; else only the choice is taken back. */
export const dropImage = (draft: ProductDraft, removesStored: boolean): ProductDraft => {
  const { form, changed } = draft
  const fields = new Set(changed)
  fields.delete('imageUpload')
  if (removesStored) fields.add('removeImage')
  return { ...draft, form: { ...form, imageUpload: undefined, removeImage: removesStored }, changed: fields }
}

// ---- What it lacks -------------------------------------------------------------------------------------------------

const isAboveZero = (value: Amount): boolean => value !== '' && Number.isFinite(value) && value > 0
const isNotNegative = (value: Amount): boolean => value === '' || (Number.isFinite(value) && value >= 0)

/** How many variants the chosen attributes make. */
export const combinationCount = ({ variantAttributes }: ProductFormState): number =>
  variantAttributes.length === 0
    ? 0
    : variantAttributes.reduce((product, { values }) => product * Math.max(1, values.length), 1)

export const areVariationsValid = (form: ProductFormState): boolean =>
  form.productType !== 'variable' ||
  (form.variantAttributes.length > 0 &&
    form.variantAttributes.every(({ values }) => values.length > 0) &&
    combinationCount(form) <= mostVariants)

const isOpeningStockValid = ({ openingStock }: ProductFormState): boolean =>
  openingStock.every(
    ({ quantity, valuationRate }) =>
      (quantity === '' && valuationRate === '') || (isAboveZero(quantity) && isAboveZero(valuationRate)),
  )

const areUnitsValid = ({ units, stockUom }: ProductFormState): boolean => {
  const taken = new Set(['', stockUom])
  return units.every(({ uom, conversionFactor }) => {
    const isNamed = !taken.has(uom)
    taken.add(uom)
    return isNamed && isAboveZero(conversionFactor)
  })
}

const arePricesValid = ({ productType, sellingPrice, buyingPrice }: ProductFormState): boolean =>
  productType === 'variable' || (isNotNegative(sellingPrice) && isNotNegative(buyingPrice))

/** No field that is shown holds a text that is no number. */
const areNumbersRead = (form: ProductFormState): boolean =>
  ![
    form.weightPerUnit,
    ...(form.productType === 'variable' ? [] : [form.sellingPrice, form.buyingPrice]),
    ...form.units.map(({ conversionFactor }) => conversionFactor),
    ...form.openingStock.flatMap(({ quantity, valuationRate }) => [quantity, valuationRate]),
  ].some(Number.isNaN)

/** Every number is one that the server can hold. */
const areNumbersHeld = (form: ProductFormState): boolean =>
  fits(productFields.weightPerUnit, form.weightPerUnit) &&
  (form.productType === 'variable' ||
    [form.sellingPrice, form.buyingPrice].every(price => fits(productFields.sellingPrice, price))) &&
  form.units.every(({ conversionFactor }) => fits(unitFields.conversionFactor, conversionFactor)) &&
  openingRows(form).every(
    ({ quantity, valuationRate }) =>
      fits(openingStockFields.quantity, quantity) && fits(openingStockFields.valuationRate, valuationRate),
  )

/** The first thing that keeps the product from being saved, in words; empty when nothing does. */
export const blockedReason = ({ form, changed }: ProductDraft, isNew: boolean): string => {
  if (isNew && form.itemCode.trim() === '') return 'Enter a SKU to continue.'
  if (form.itemName.trim() === '') return 'Enter a product name to continue.'
  if (form.itemGroup === '') return 'Choose a category to continue.'
  if (form.stockUom === '') return 'Choose a unit to continue.'
  if (!areVariationsValid(form)) {
    return 'Choose at least one value for every variation, and keep the combinations under 100.'
  }
  if (!areNumbersRead(form)) return 'Correct the marked number to continue.'
  if (!isOpeningStockValid(form)) {
    return 'Every opening-stock location needs both a quantity and a unit cost above zero.'
  }
  if (!areUnitsValid(form)) return 'Every additional unit needs its own unit and a conversion above zero.'
  if (!arePricesValid(form)) return 'Prices cannot be negative.'
  if (!isNotNegative(form.weightPerUnit)) return 'Weight cannot be negative.'
  if (!areNumbersHeld(form)) return 'A number is too large or too small to be saved.'
  // One that was written elsewhere may be longer, as long as it isn't sent.
  if (changed.has('description') && !fits(productFields.description, form.description)) {
    return 'Shorten the description to continue.'
  }
  return isNew || changed.size > 0 ? '' : 'Change something before saving.'
}

// ---- What is sent --------------------------------------------------------------------------------------------------

/** The locations that the product begins with stock in. */
export const openingRows = ({ openingStock }: ProductFormState) =>
  openingStock.filter(({ quantity }) => isAboveZero(quantity))

/**
 * Of a stored product only what was changed; of all only what is `permitted` now. The account may name its own `companies`
 * alone, so another one that was filled in is left to the site.
 */
export const savePayload = (
  { form, changed }: ProductDraft,
  {
    isNew,
    permitted,
    companies = [],
  }: { isNew: boolean; permitted: readonly string[]; companies?: readonly { name: string }[] },
): ProductSavePayload => {
  const isVariable = form.productType === 'variable'
  const opening = openingRows(form)
  const sendsCompany = opening.length > 0 || companies.some(({ name }) => name === form.company)
  const isIncluded = (field: ProductField) =>
    changed.has(field) ||
    (isNew && (requiredCreateFields.some(one => one === field) || (field === 'company' && sendsCompany)))
  const values: ProductSavePayload = {
    ...form,
    productType: form.productType === 'variant' ? undefined : form.productType,
    variantAttributes: isVariable ? form.variantAttributes : undefined,
    sellingPrice: isVariable ? undefined : form.sellingPrice,
    buyingPrice: isVariable ? undefined : form.buyingPrice,
    removeImage: form.removeImage || undefined,
    units: form.units
      .filter(({ uom, conversionFactor }) => uom !== '' && isAboveZero(conversionFactor))
      .map(({ uom, conversionFactor }) => ({ uom, conversionFactor: Number(conversionFactor) })),
    openingStock: opening.map(row => ({
      ...row,
      quantity: Number(row.quantity),
      valuationRate: Number(row.valuationRate),
    })),
  }
  const isEmptyList = (value: unknown) => Array.isArray(value) && value.length === 0
  return compact(
    Object.fromEntries(
      productEditableFields
        .filter(field => permitted.includes(field) && isIncluded(field))
        .filter(field => !isNew || !isEmptyList(values[field]))
        .map(field => [field, values[field]]),
    ),
  )
}
