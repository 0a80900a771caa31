/*
 * Checks the rules of the product form without rendering anything: what a new or stored product
 * begins with, what blocks a save, what a change brings along and what is sent. Most cases start
 * from `draft`, a new product that could be saved as it is, and alter only the fields in question.
 * The form's functions return new drafts and leave the given one alone, so the cases can share
 * their data and run in any order.
 */
import { expect, it } from 'vitest'
import type { ProductComposerOptions } from '../product-record.ts'
import {
  blockedReason,
  changeField,
  chooseImage,
  combinationCount,
  dropImage,
  newProduct,
  type ProductDraft,
  type ProductField,
  type ProductFormState,
  savePayload,
  storedProduct,
} from './product-form.ts'

/**
 * North and South share a currency while East and West each have their own, so a change of company
 * can be tried with and without a change of currency.
 */
const companies = [
  { name: 'North', currency: 'AED' },
  { name: 'South', currency: 'AED' },
  { name: 'East', currency: 'OMR' },
  { name: 'West', currency: 'EUR' },
]
/**
 * "Nos" stands second on purpose: taking it shows a preference and not just the first unit. The
 * cast is needed because only the options used here are given.
 */
const options = {
  itemGroups: ['Cups', 'Pans'],
  uoms: ['Box', 'Nos'],
  companies,
  createFields: ['company'],
} as ProductComposerOptions
/**
 * The two fields that `newProduct` leaves empty and `blockedReason` asks for.
 */
const complete = { itemCode: 'MUG', itemName: 'Mug' }
/**
 * `fields` and `changed` are given apart, since a value that was filled in for the user is not a
 * change and `savePayload` treats the two differently.
 */
const draft = (fields: Partial<ProductFormState> = {}, changed: ProductField[] = []): ProductDraft => ({
  form: { ...newProduct(options), ...complete, ...fields },
  changed: new Set(changed),
})
/**
 * Serves as `permitted`, so that a field these tests change is never missing from the payload for
 * want of permission.
 */
const everything = [
  'itemCode itemName itemGroup brand stockUom description productType variantAttributes imageUpload removeImage',
  'maintainStock units sellingPrice buyingPrice company openingStock',
].flatMap(names => names.split(' '))
/**
 * The values are "0", "1" and so on; a count of 0 makes an attribute without values.
 */
const attribute = (name: string, count: number) => ({
  attribute: name,
  values: Array.from({ length: count }, (_, at) => `${at}`),
})
const unit = (uom: string, conversionFactor: number | '') => ({ clientKey: uom, uom, conversionFactor })

it('fills in what is most likely', () => {
  expect(newProduct(options)).toMatchObject({ itemGroup: 'Cups', stockUom: 'Nos', company: 'North' })
  const inView = (name: string, createFields = ['company']) => newProduct({ ...options, createFields }, name).company
  // Where the company can't be sent, the site takes the first one.
  expect([inView('East'), inView('Gone'), inView('East', [])]).toEqual(['East', 'North', 'North'])
  // Empty lists must give empty strings, which `blockedReason` tests for, and not undefined.
  expect(newProduct({ ...options, itemGroups: [], uoms: ['Box'], companies: [] })).toMatchObject({
    itemGroup: '',
    stockUom: 'Box',
    company: '',
  })
  const stored = { itemCode: 'A', units: [{ uom: 'Box', conversionFactor: 6 }] }
  const form = storedProduct({ ...stored, readableFields: [] }, options)
  expect(form).toMatchObject({ itemCode: 'A', company: 'North', units: [{ uom: 'Box', conversionFactor: 6 }] })
  // The key is random when the stored unit has none, so only its presence can be checked.
  expect(form.units[0]?.clientKey).toBeTruthy()
})

const variations = 'Choose at least one value for every variation, and keep the combinations under 100.'
const opening = 'Every opening-stock location needs both a quantity and a unit cost above zero.'
const units = 'Every additional unit needs its own unit and a conversion above zero.'
// The last column is the reason expected, empty when nothing blocks. The first failing check wins:
// "no SKU" lacks a name too but hears of the SKU alone. NaN is caught by the check for unread
// numbers before prices are judged, while an infinite weight passes that one and fails as not
// being zero or more.
it.each<[string, Partial<ProductFormState>, string]>([
  ['no SKU', { itemCode: ' ', itemName: '' }, 'Enter a SKU to continue.'],
  ['no category', { itemGroup: '', stockUom: '' }, 'Choose a category to continue.'],
  ['no attribute', { productType: 'variable' }, variations],
  ['no value', { productType: 'variable', variantAttributes: [attribute('a', 3), attribute('b', 0)] }, variations],
  ['100 variants', { productType: 'variable', variantAttributes: [attribute('a', 10), attribute('b', 10)] }, ''],
  ['101 variants', { productType: 'variable', variantAttributes: [attribute('a', 101)] }, variations],
  ['attributes of a single product', { variantAttributes: [attribute('a', 0)] }, ''],
  ['stock without a cost', { openingStock: [{ warehouse: 'W', quantity: 3, valuationRate: '' }] }, opening],
  ['stock that is nothing', { openingStock: [{ warehouse: 'W', quantity: 0, valuationRate: 2 }] }, opening],
  ['emptied stock', { openingStock: [{ warehouse: 'W', quantity: '', valuationRate: '' }] }, ''],
  ['the base unit twice', { units: [unit('Nos', 2)] }, units],
  ['a unit twice', { units: [unit('Box', 2), unit('Box', 3)] }, units],
  ['a unit without a name', { units: [unit('', 2)] }, units],
  ['a unit without a conversion', { units: [unit('Box', '')] }, units],
  ['a free product', { sellingPrice: 0 }, ''],
  ['a price below 0', { buyingPrice: -1 }, 'Prices cannot be negative.'],
  [
    'the hidden price of a variable product',
    { productType: 'variable', buyingPrice: -1, variantAttributes: [attribute('a', 1)] },
    '',
  ],
  ['a price that is no number', { buyingPrice: Number.NaN }, 'Correct the marked number to continue.'],
  [
    'such a price of a variable product, which asks for none',
    { productType: 'variable', buyingPrice: Number.NaN, variantAttributes: [attribute('a', 1)] },
    '',
  ],
  ['an endless weight', { weightPerUnit: Number.POSITIVE_INFINITY }, 'Weight cannot be negative.'],
])('judges a new product with %s', (_name, fields, reason) => {
  // Nothing counts as changed here, which would block a stored product but not a new one.
  expect(blockedReason(draft(fields), true)).toBe(reason)
})

it('asks to shorten a long description from elsewhere only once it is changed', () => {
  // Both calls have one changed field, so the reason "Change something before saving." can't get
  // in the way.
  const reason = (...changed: ProductField[]) => blockedReason(draft({ description: 'x'.repeat(2001) }, changed), false)
  expect([reason('buyingPrice'), reason('description')]).toEqual(['', 'Shorten the description to continue.'])
})

it('counts an attribute without values as one', () => {
  const count = (...variantAttributes: ProductFormState['variantAttributes']) =>
    combinationCount(draft({ variantAttributes }).form)
  // No attributes make 0 combinations; one without values counts as max(1, 0) = 1; 3 and 4 values
  // make 1 × 3 × 4 = 12.
  expect([count(), count(attribute('a', 0)), count(attribute('a', 3), attribute('b', 4))]).toEqual([0, 1, 12])
})

it('empties the opening stock when it no longer fits, and only then', () => {
  const openingStock = [{ warehouse: 'W', quantity: 3, valuationRate: 2 }]
  // Gives the number of rows left after one change: 1 if the stock was kept, 0 if it was emptied.
  const left = <Field extends ProductField>(field: Field, value: ProductFormState[Field]) =>
    changeField(draft({ openingStock }), field, value, companies).form.openingStock.length
  // Choosing North again is no change, so the row stays. South empties it despite the shared
  // currency, because the test is on the company.
  expect([
    left('company', 'North'),
    left('company', 'South'),
    left('maintainStock', true),
    left('maintainStock', false),
    left('productType', 'single'),
    left('productType', 'variable'),
  ]).toEqual([1, 0, 1, 0, 1, 0])
})

it('puts the prices aside in another currency, and has them again in their own', () => {
  // Starts in North with both prices and visits the companies in turn.
  const after = (...visited: string[]) => {
    const begun = draft({ sellingPrice: 100, buyingPrice: 60 })
    const { form, pricesDropped } = visited.reduce(
      (now, company) => changeField(now, 'company', company, companies),
      begun,
    )
    // `pricesDropped` may be undefined as well as false, and the comparison makes these one.
    return [form.sellingPrice, form.buyingPrice, pricesDropped === true]
  }
  expect(after('South')).toEqual([100, 60, false])
  expect(after('East')).toEqual(['', '', true])
  // The second move leaves from a form without prices, yet the notice stays, since 100 and 60 are
  // still put aside.
  expect(after('East', 'West')).toEqual(['', '', true])
  // The prices were entered for North, but South has the same currency, so they come back there
  // and the notice goes.
  expect(after('East', 'West', 'South')).toEqual([100, 60, false])
})

it('asks for the prices that were taken out until they are entered', () => {
  const elsewhere = changeField(draft({ sellingPrice: 100, buyingPrice: 60 }), 'company', 'East', companies)
  const sold = changeField(elsewhere, 'sellingPrice', 10, companies)
  const complete = changeField(sold, 'buyingPrice', 6, companies)
  // After the selling price alone, the 60 put aside for buying still has no successor, so the
  // notice stays until both are entered.
  expect([elsewhere, sold, complete].map(one => one.pricesDropped)).toEqual([true, true, false])
})

it('sends of a new product what it needs and what was entered', () => {
  // `own` stands for the account's companies, which decide whether a company that was merely
  // filled in is sent.
  const sent = (one: ProductDraft, own = companies) =>
    savePayload(one, { isNew: true, permitted: everything, companies: own })
  const base = { ...complete, itemGroup: 'Cups', stockUom: 'Nos', company: 'North' }
  // Both fields count as changed in the next check and are still left out: a single product sends
  // no attributes, and a new product sends no empty list.
  const variantAttributes = [attribute('a', 1)]
  // Switched to "Variable" and back.
  expect(sent(draft({ units: [], variantAttributes }, ['units', 'variantAttributes']))).toEqual(base)
  // The emptied row for "V" doesn't block saving, but it has no quantity above zero and so is not
  // sent.
  const openingStock = [
    { warehouse: 'W', quantity: 3, valuationRate: 2.5 },
    { warehouse: 'V', quantity: '' as const, valuationRate: '' as const },
  ]
  expect(sent(draft({ openingStock }, ['openingStock']))).toEqual({
    ...base,
    openingStock: openingStock.slice(0, 1),
  })
  // The selling price counts as changed, yet a variable product sends none.
  const variable = draft({ productType: 'variable', variantAttributes, sellingPrice: 5 }, [
    'productType',
    'variantAttributes',
    'sellingPrice',
  ])
  expect(sent(variable)).toEqual({ ...base, productType: 'variable', variantAttributes })
  // A company that isn't the account's own would be refused: only who chose it hears of that.
  const sentCompany = (changed: ProductField[]) => sent(draft({}, changed), []).company
  expect([sentCompany([]), sentCompany(['company'])]).toEqual([undefined, 'North'])
})

it('sends of a stored product what was changed and may still be', () => {
  // `description` was changed but isn't permitted, and `itemName` is permitted but wasn't changed;
  // neither may appear.
  const changed = draft({ units: [], brand: '', description: 'New' }, ['units', 'brand', 'description'])
  // For a stored product an empty text or list is sent, as it is the only sign that something was
  // cleared.
  expect(savePayload(changed, { isNew: false, permitted: ['units', 'brand', 'itemName'] })).toEqual({
    brand: '',
    units: [],
  })
})

it('sends the picture that was chosen last, or that there is to be none', () => {
  const image = { name: 'a.png', mimeType: 'image/png', dataBase64: 'AA==' } as const
  const sent = (one: ProductDraft) => savePayload(one, { isNew: false, permitted: everything })
  // Dropping takes the upload out of the changed fields and puts the removal in; choosing again
  // does the reverse, so the two are never sent together.
  const removed = dropImage(chooseImage(draft(), image), true)
  expect(sent(removed)).toEqual({ removeImage: true })
  expect(sent(chooseImage(removed, image))).toEqual({ imageUpload: image })
  // Taking back a choice without removing a stored picture leaves nothing changed, so there is
  // nothing to save.
  expect(dropImage(chooseImage(draft(), image), false).changed.size).toBe(0)
})
