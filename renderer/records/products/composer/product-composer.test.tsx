import { QueryClient, QueryClientProvider } from '@tanstack/react-query'
import { act, cleanup, fireEvent, render, screen, waitFor, within } from '@testing-library/react'
import userEvent from '@testing-library/user-event'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { KnownFailure } from '../../../../shared/failures.ts'
import { scriptBridge } from '../../../shell/bridge.fixture.ts'
import { navigate, pathname, useAppStore } from '../../../shell/index.ts'
import { emptyQueryCache } from '../../../shell/query-client.ts'
import { erpnextSession, vynSession } from '../../../shell/sessions.fixture.ts'
import { ProductComposer } from './product-composer.tsx'

type Sent = Record<string, unknown>
/** What the server answers, by the endpoint's name. */
let answers: Record<string, (sent: Sent) => unknown>
let asked: [name: string, sent: Sent][]
let client: QueryClient
const selectProductMedia = vi.fn<() => Promise<unknown>>()

const createFields =
  'itemCode itemName itemGroup brand stockUom productType variantAttributes imageUpload maintainStock units company openingStock'.split(
    ' ',
  )
const options = (changes: Sent = {}) => ({
  itemGroups: ['Cups', 'Pans'],
  brands: [],
  uoms: ['Nos', 'Box'],
  companies: [{ name: 'North Wind', currency: 'AED' }],
  warehouses: [
    { name: 'Main store', company: 'North Wind' },
    { name: 'Depot', company: 'South Wind' },
  ],
  attributes: [
    { name: 'Size', numeric: false, values: ['S', 'M'] },
    { name: 'Colour', numeric: false, values: ['Red'] },
    { name: 'Height', numeric: true, values: [] },
  ],
  canCreate: true,
  canCreateBrand: true,
  canCreateItemGroup: true,
  canCreateVariants: true,
  createFields,
  ...changes,
})
const form = (changes: Sent = {}) => ({
  itemCode: 'MUG/1',
  itemName: 'Travel mug',
  itemGroup: 'Cups',
  stockUom: 'Nos',
  productType: 'single',
  imageUrl: '/files/mug.png',
  description: 'Keeps warm',
  actions: { canEdit: true, canUploadImage: true, canRemoveImage: true },
  readableFields: [...createFields, 'imageUrl', 'description', 'variants', 'stock'],
  writableFields: ['itemName', 'itemGroup', 'description', 'imageUpload', 'removeImage', 'variantAttributes'],
  ...changes,
})

beforeEach(() => {
  useAppStore.setState(useAppStore.getInitialState(), true)
  const { bridge } = scriptBridge()
  asked = []
  answers = {
    product_options: () => options(),
    record_detail: () => ({ id: 'MUG/1' }),
    product_form: () => form(),
    save_product: () => ({ id: 'MUG/1' }),
    create_product_brand: ({ name }) => ({ name }),
  }
  bridge.api.mockImplementation(async request => {
    const name = request.path.split('.').at(-1) ?? ''
    const sent = ('params' in request ? request.params : 'body' in request ? request.body : {}) as Sent
    asked.push([name, sent])
    return answers[name]?.(sent)
  })
  selectProductMedia.mockReset()
  Object.assign(bridge.app, { selectProductMedia })
  client = new QueryClient({ defaultOptions: { queries: { retry: false, staleTime: 30_000 } } })
})
afterEach(cleanup)

const start = (productId?: string, session = erpnextSession()) => {
  act(() => useAppStore.getState().setSession(session))
  navigate('/inventory/new')
  return render(
    <QueryClientProvider client={client}>
      <ProductComposer productId={productId} />
    </QueryClientProvider>,
  )
}
const button = (name: string) => screen.findByRole<HTMLButtonElement>('button', { name })
const press = async (name: string) => fireEvent.click(await button(name))
const type = async (label: string, value: string) =>
  fireEvent.change(await screen.findByLabelText(label, { selector: 'input, textarea' }), { target: { value } })
const turnTo = async (tab: string) => fireEvent.click(await screen.findByRole('tab', { name: tab }))
const maySave = (label: string) => waitFor(async () => expect((await button(label)).disabled).toBe(false))
const sentTo = (name: string) => asked.flatMap(([endpoint, sent]) => (endpoint === name ? [sent] : []))

it('makes a product with opening stock once, after asking', async () => {
  start()
  await type('SKU *', 'MUG/1')
  await screen.findByText('Enter a product name to continue.')
  await type('Product name *', 'Travel mug')
  await turnTo('Opening Stock')
  expect(screen.queryByText('Depot')).toBeNull()
  await type('Main store opening quantity', '3')
  await screen.findByText('Every opening-stock location needs both a quantity and a unit cost above zero.')
  await type('Main store unit cost', '2.5')
  expect(screen.getByRole('row', { name: /^Total opening value/ }).textContent).toBe('Total opening valueAED 7.50')

  await press('Create product')
  const title = 'Create this product and submit opening stock for 1 business location?'
  fireEvent.click(within(await screen.findByRole('alertdialog', { name: title })).getByText('Cancel'))
  await waitFor(() => expect(screen.queryByRole('alertdialog')).toBeNull())
  expect(sentTo('save_product')).toEqual([])

  await press('Create product')
  const yes = within(await screen.findByRole('alertdialog')).getByRole('button', { name: 'Create product' })
  act(() => {
    yes.click()
    yes.click()
  })
  await waitFor(() => expect(pathname()).toBe('/inventory/MUG%2F1'))
  expect(sentTo('product_options')).toHaveLength(2)
  expect(sentTo('save_product')).toEqual([
    {
      payload: {
        itemCode: 'MUG/1',
        itemName: 'Travel mug',
        itemGroup: 'Cups',
        stockUom: 'Nos',
        company: 'North Wind',
        openingStock: [{ warehouse: 'Main store', quantity: 3, valuationRate: 2.5 }],
      },
    },
  ])
})

it('saves what was changed, after three more looks at what may be', async () => {
  // With the old price.
  const invoiceOptions = ['sales-invoice-options', 'North Wind']
  client.setQueryData(invoiceOptions, {})
  start('MUG/1')
  await screen.findByText('Change something before saving.')
  await type('Product name *', 'Mug')
  await turnTo('Description')
  await type('Description', 'Keeps cold too')
  answers.product_form = () => form({ writableFields: ['itemName'] })
  asked.length = 0
  await press('Update product')
  await waitFor(() => expect(pathname()).toBe('/inventory/MUG%2F1'))
  expect(asked.slice(0, 4).map(([name]) => name)).toEqual([
    'product_options',
    'record_detail',
    'product_form',
    'save_product',
  ])
  expect(sentTo('save_product')).toEqual([{ name: 'MUG/1', payload: { itemName: 'Mug' } }])
  expect(client.getQueryState(invoiceOptions)?.isInvalidated).toBe(true)
})

it('asks before a unit that somebody else has added is lost', async () => {
  const writableFields = ['itemName', 'units']
  const units = (...factors: number[]) =>
    factors.map(conversionFactor => ({ clientKey: crypto.randomUUID(), uom: 'Box', conversionFactor }))
  answers.product_form = () => form({ writableFields, units: units(6) })
  start('MUG/1')
  await type('Product name *', 'Mug')
  answers.product_form = () => form({ writableFields, itemGroup: 'Pans', units: units(6) })
  await press('Update product')
  await waitFor(() => expect(sentTo('save_product')).toEqual([{ name: 'MUG/1', payload: { itemName: 'Mug' } }]))
  cleanup()

  start('MUG/1')
  await turnTo('Product Prices')
  await type('Box conversion', '8')
  answers.product_form = () => form({ writableFields, units: units(12) })
  await press('Update product')
  await screen.findByText(/^Somebody else has changed this product/)
  expect(sentTo('save_product')).toHaveLength(1)
  await press('Open the newer version')
  await screen.findByDisplayValue('12')
  await type('Box conversion', '8')
  await press('Update product')
  await waitFor(() => expect(sentTo('save_product')).toHaveLength(2))
})

it('asks before a picture of somebody else goes, also after a save that was turned down', async () => {
  const rights = { writableFields: ['removeImage'], readableFields: ['imageUrl'] }
  answers.product_form = () => form({ ...rights, imageUrl: '/files/mug.png' })
  start('MUG/1')
  await turnTo('Images')
  await press('Remove')
  answers.save_product = () => Promise.reject(new KnownFailure('declined', 'The product is locked.'))
  await press('Update product')
  await screen.findByText('The product is locked.')
  answers.product_form = () => form({ ...rights, imageUrl: '/files/better.png' })
  await press('Update product')
  await screen.findByText(/^Somebody else has changed this product/)
  expect(sentTo('save_product')).toHaveLength(1)
})

it("takes neither a save without an answer for somebody else's, nor the same in other words", async () => {
  const box = { uom: 'Box', conversionFactor: 6 }
  const pair = { uom: 'Pair', conversionFactor: 2 }
  const writableFields = ['weightPerUnit', 'units']
  const rights = { writableFields, readableFields: writableFields }
  answers.product_form = () => form({ ...rights, units: [box, pair] })
  start('MUG/1')
  await type('Weight per unit', '3')
  await turnTo('Product Prices')
  await type('Box conversion', '8')
  answers.product_form = () => form({ ...rights, weightPerUnit: '', units: [pair, box] })
  answers.save_product = () => Promise.reject(new KnownFailure('unavailable', 'No answer'))
  await press('Update product')
  await screen.findByText(/^Orvanta could not confirm this change/)

  const units = [{ ...box, conversionFactor: 8 }, pair]
  answers.product_form = () => form({ ...rights, weightPerUnit: 3, units })
  answers.save_product = () => ({ id: 'MUG/1' })
  await type('Box conversion', '9')
  await press('Update product')
  await waitFor(() => expect(pathname()).toBe('/inventory/MUG%2F1'))
})

it('saves for someone who goes on at once, also when the session is renewed meanwhile', async () => {
  const { unmount } = start('MUG/1')
  await type('Product name *', 'Mug')
  answers.record_detail = () => {
    act(() => emptyQueryCache(client))
    answers.record_detail = () => ({ id: 'MUG/1' })
    return { id: 'MUG/1' }
  }
  answers.save_product = () => Promise.reject(new Error('The name is taken.'))
  await press('Update product')
  unmount()
  navigate('/contacts')
  const told = () => useAppStore.getState().failedSaves.map(({ message }) => message)
  await waitFor(() => expect(told()).toEqual(['Mug was not saved. The name is taken.']))
  expect([sentTo('save_product').length, pathname()]).toEqual([1, '/contacts'])
})

it('gives up a save when its session has ended, instead of reading for it without end', async () => {
  const { unmount } = start('MUG/1')
  await type('Product name *', 'Mug')
  let reads = 0
  answers.product_options = () => {
    if (++reads === 1) act(() => emptyQueryCache(client))
    // Endless repetitions would leave the test no moment in which to fail.
    return reads > 9 ? new Promise(() => {}) : Promise.reject(new Error('Nobody is signed in.'))
  }
  await press('Update product')
  unmount()
  const told = () => useAppStore.getState().failedSaves.map(({ message }) => message)
  await waitFor(() => expect(told()).toEqual(['Mug was not saved. Nobody is signed in.']))
  expect(reads).toBe(2)
})

it.each<[string, string | undefined, () => void, string]>([
  [
    'the right to create is gone',
    undefined,
    () => {
      answers.product_options = () => options({ canCreate: false })
    },
    'Creating products is unavailable',
  ],
  [
    'the right to edit is gone',
    'MUG/1',
    () => {
      answers.product_form = () => form({ actions: {} })
    },
    'Editing this product is unavailable',
  ],
  [
    'the product is another one',
    'MUG/1',
    () => {
      answers.record_detail = () => ({ id: 'MUG/2' })
    },
    'Editing this product is unavailable',
  ],
  [
    'nothing changed may be written',
    'MUG/1',
    () => {
      answers.product_form = () => form({ writableFields: ['brand'] })
    },
    'No permitted product changes are available to save.',
  ],
  [
    'the options cannot be read',
    'MUG/1',
    () => {
      answers.product_options = () => Promise.reject(new Error('The line is cut.'))
    },
    'Product options could not be refreshed. Your unsaved changes are preserved.',
  ],
])('sends nothing when %s by the time of saving, and keeps what was typed', async (_name, id, change, says) => {
  start(id)
  const label = id ? 'Update product' : 'Create product'
  if (!id) await type('SKU *', 'MUG/1')
  await type('Product name *', 'Mug')
  await maySave(label)
  const before = { ...answers }
  change()
  await press(label)
  await screen.findByText(says)
  expect(sentTo('save_product')).toEqual([])

  answers = before
  await act(() => client.refetchQueries())
  expect(await screen.findByDisplayValue('Mug')).toBeDefined()
  await maySave(label)
})

it('keeps what was typed while a renewed session reads everything anew', async () => {
  start('MUG/1')
  await type('Product name *', 'Mug')
  const late = new Promise<never>(() => {})
  answers.product_options = () => late
  act(() => {
    emptyQueryCache(client)
    useAppStore.getState().setSession(erpnextSession())
  })
  expect(screen.getByDisplayValue('Mug')).toBeDefined()
  expect((await button('Update product')).disabled).toBe(false)
})

it.each(['product_options', 'record_detail', 'product_form'])(
  'saves although the session is renewed while %s is read for it',
  async endpoint => {
    start('MUG/1')
    await type('Product name *', 'Mug')
    await maySave('Update product')
    const answer = answers[endpoint]
    answers[endpoint] = async sent => {
      if (answer) answers[endpoint] = answer
      act(() => {
        emptyQueryCache(client)
        useAppStore.getState().setSession(erpnextSession())
      })
      return answer?.(sent)
    }
    await press('Update product')
    await waitFor(() => expect(pathname()).toBe('/inventory/MUG%2F1'))
    expect(sentTo('save_product')).toEqual([{ name: 'MUG/1', payload: { itemName: 'Mug' } }])
  },
)

it.each([
  ['product_options', undefined],
  ['record_detail', 'MUG/1'],
  ['product_form', 'MUG/1'],
])('says why %s could not be read, and reads it again', async (endpoint, id) => {
  const answer = answers[endpoint]
  answers[endpoint] = () => Promise.reject(new Error('The line is cut.'))
  // What the cache has kept gives no right.
  client.setQueryData(['product-options'], options())
  start(id)
  await screen.findByText('The line is cut.')
  if (answer) answers[endpoint] = answer
  await press('Try again')
  await screen.findByText(id ? 'Change something before saving.' : 'Enter a SKU to continue.')
})

it.each(['record_detail', 'product_form'])('leaves the form there when %s can’t be read again', async endpoint => {
  start('MUG/1')
  await type('Product name *', 'Mug')
  answers[endpoint] = () => Promise.reject(new Error('The line is cut.'))
  await press('Update product')
  await screen.findByText('The line is cut.')
  expect(screen.getByDisplayValue('Mug')).toBeDefined()
  expect(sentTo('save_product')).toEqual([])
})

it('makes a brand on the way, and says why one could not be made', async () => {
  start()
  await press('Create brand')
  await type('New brand name', ' Halvik ')
  answers.create_product_brand = () => Promise.reject(new Error('Brand Halvik already exists.'))
  await press('Add brand')
  expect((await screen.findByRole('alert')).textContent).toBe('Brand Halvik already exists.')
  answers.create_product_brand = ({ name }) => ({ name })
  await press('Add brand')
  await waitFor(() => expect(screen.getByRole('combobox', { name: 'Brand' }).textContent).toBe('Halvik'))
  expect(screen.queryByLabelText('New brand name')).toBeNull()
  await waitFor(() => expect(document.activeElement?.getAttribute('aria-label')).toBe('Create brand'))
  expect(sentTo('create_product_brand').at(-1)).toEqual({ name: 'Halvik' })
  // Twice for the right, and once more for the new list.
  await waitFor(() => expect(sentTo('product_options')).toHaveLength(4))
})

it('shows at the POS only what it has', async () => {
  const fields = ['itemCode', 'itemName', 'itemGroup', 'stockUom', 'productType', 'maintainStock', 'company']
  answers.product_options = () => options({ createFields: fields })
  start(undefined, vynSession())
  await button('Create product')
  expect(screen.getAllByRole('tab').map(tab => tab.textContent)).toEqual(['General', 'Availability'])
  expect(screen.queryByRole('button', { name: 'Create category' })).toBeNull()
  await userEvent.click(screen.getByRole('combobox', { name: 'Product Type *' }))
  expect((await screen.findAllByRole('option')).map(one => one.textContent)).toEqual(['Single'])
  await userEvent.keyboard('{Escape}')
  await turnTo('Availability')
  await screen.findByText('Opening stock is not available for this role.')
})

it('keeps a number that can’t be read, with what is wrong, while other parts of the form are open', async () => {
  answers.product_options = () => options({ createFields: [...createFields, 'sellingPrice', 'weightPerUnit'] })
  start()
  await type('SKU *', 'MUG/1')
  await type('Product name *', 'Travel mug')
  await type('Weight per unit', '2')
  await turnTo('Product Prices')
  await type('Selling price', '12,5,0')
  await screen.findByText('Not a number.')
  await turnTo('General')
  await screen.findByText('Correct the marked number to continue.')
  await turnTo('Product Prices')
  expect((await screen.findByLabelText<HTMLInputElement>('Selling price')).value).toBe('12,5,0')
  await screen.findByText('Not a number.')
})

it('is for the business in the header until it is begun, and asks for its prices again in another currency', async () => {
  const { companies } = erpnextSession()
  answers.product_options = () => options({ createFields: [...createFields, 'sellingPrice'], companies })
  start()
  await button('Create product')
  act(() => useAppStore.getState().setFilters({ company: 'South Wind' }))
  await type('SKU *', 'MUG/1')
  act(() => useAppStore.getState().setFilters({ company: undefined }))
  await type('Product name *', 'Travel mug')
  await turnTo('Product Prices')
  await screen.findByText('SAR')
  await type('Selling price', '100')
  await turnTo('Opening Stock')
  const user = userEvent.setup()
  await user.click(await screen.findByRole('combobox', { name: 'Company' }))
  await user.click(await screen.findByRole('option', { name: 'North Wind' }))
  await screen.findByText(/^North Wind uses another currency, so the prices were taken out\./)
  await turnTo('Product Prices')
  expect((await screen.findByLabelText<HTMLInputElement>('Selling price')).value).toBe('')
  await type('Selling price', '900')
  expect(screen.queryByText(/uses another currency/)).toBeNull()
  await press('Create product')
  await waitFor(() => expect(sentTo('save_product')).toMatchObject([{ payload: { company: 'North Wind' } }]))
})

it('takes back the picture that was chosen for a new product', async () => {
  start()
  await turnTo('Images')
  expect(screen.queryByRole('button', { name: 'Remove' })).toBeNull()
  selectProductMedia.mockResolvedValueOnce({ name: 'a.png', mimeType: 'image/png', dataBase64: 'AA==' })
  await press('Select Product Image')
  await press('Remove')
  await screen.findByText('No image selected')
  expect(screen.queryByRole('button', { name: 'Remove' })).toBeNull()
})

it('chooses a picture, takes it away and chooses again', async () => {
  start('MUG/1')
  await turnTo('Images')
  const shown = () => screen.queryByAltText<HTMLImageElement>('Product preview')?.src
  await button('Remove')
  expect(shown()).toBe('https://north.enterprise.vyn.test/files/mug.png')
  selectProductMedia.mockResolvedValueOnce(null)
  await press('Select Product Image')
  await button('Remove')
  expect(screen.queryByRole('alert')).toBeNull()
  await press('Remove')
  await screen.findByText('No image selected')
  selectProductMedia.mockRejectedValueOnce(new Error('The selected file content does not match its file type'))
  await press('Select Product Image')
  await screen.findByText('The selected file content does not match its file type')
  const image = { name: 'a.png', mimeType: 'image/png', dataBase64: 'AA==' }
  selectProductMedia.mockResolvedValueOnce(image)
  await press('Select Product Image')
  await waitFor(() => expect(shown()).toBe('data:image/png;base64,AA=='))
  expect(screen.queryByRole('alert')).toBeNull()
  await press('Update product')
  await waitFor(() => expect(sentTo('save_product')).toEqual([{ name: 'MUG/1', payload: { imageUpload: image } }]))
})

it('keeps the attributes that variants were made from, and lets others be added with their values', async () => {
  answers.product_form = () =>
    form({
      productType: 'variable',
      variantAttributes: [{ attribute: 'Size', values: ['S'] }],
      variants: [{ itemCode: 'MUG/1-S', itemName: 'Mug S', attributes: [{ attribute: 'Size', value: 'S' }] }],
    })
  start('MUG/1')
  await turnTo('Variations')
  const isOff = (name: string) => screen.getByRole('checkbox', { name }).hasAttribute('data-disabled')
  const names = ['Use Size variations', 'Size M', 'Use Height variations', 'Use Colour variations']
  expect(names.map(isOff)).toEqual([true, true, true, false])
  fireEvent.click(screen.getByRole('checkbox', { name: 'Use Colour variations' }))
  await screen.findByText(/^Select at least one value for every variation attribute/)
  fireEvent.click(screen.getByRole('checkbox', { name: 'Colour Red' }))
  await maySave('Update product')
  screen.getByRole('cell', { name: 'Size: S' })
})
