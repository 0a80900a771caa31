/*
 * Checks the handlers for products, archiving, contacts and invoice drafts by what they answer and
 * by what they send. A scripted service stands in for the real one: it answers from a table of
 * paths and keeps the requests it gets in sent. Most tests that save use saving, which answers
 * reads by path and writes with one fixed record, and then look at the write's body. Tests of
 * refusals check the reason and also that nothing was written, or that nothing was asked at all.
 */
import { describe, expect, it } from 'vitest'
import { UUID_V4_PATTERN } from '../../../../shared/checks.ts'
import { posSession } from '../../../identity/scripted-sessions.ts'
import { byPath, type PosScript, scriptedPos } from '../scripted-pos.ts'
import type { VynSession } from '../transport.ts'

/**
 * Whatever isn't a GET counts as a write. A test that expects no writes therefore still allows
 * reads, while one that expects sent to be empty allows neither.
 */
const writesOf = ({ sent }: ReturnType<typeof scriptedPos>) => sent.filter(one => one.method !== 'GET')

/** Answers reads by their path and every write with a record. */
const saving =
  (answers: Record<string, unknown>, saved: unknown = { record: { id: '7', name: 'Saved' } }): PosScript =>
  request =>
    request.method === 'GET' ? byPath(answers)(request) : { data: saved }

/**
 * A copy, so that the shared session keeps its locations for the other tests.
 */
const withoutLocations: VynSession = { ...posSession, vyn: { ...posSession.vyn, locations: [] } }
/**
 * The ids are made anew for each write, so only their form can be compared. The matcher works
 * inside toEqual and toMatchObject alike.
 */
const clientId = expect.stringMatching(UUID_V4_PATTERN)

describe('products', () => {
  // The blanks around the permission must not keep it from counting. The second unit has an empty
  // name, so it can only be known by its symbol, pc.
  const options = {
    permissions: [' product.update '],
    categories: [{ id: '3', name: 'Lamps' }],
    units: [
      { id: '1', name: 'Box', symbol: 'bx' },
      { id: '2', name: '', symbol: 'pc' },
    ],
  }
  // 64 hexadecimal digits in mixed case. The bodies below expect the very same text, so a change
  // of case on the way would fail them.
  const version = 'aB'.repeat(32)
  // Each variation tells only one of the two prices, and the location's id is once a text and once
  // a number. The stock of both must still be added up as one location.
  const stored = {
    id: '7',
    version,
    name: 'Lamp',
    active: true,
    category: { name: 'Lamps' },
    unit: { symbol: 'pc' },
    variations: [
      { purchase_price: '2.50', stock_by_location: [{ location_id: '1', quantity_available: '4' }] },
      { selling_price: 9, stock_by_location: [{ location_id: 1, quantity_available: '1.5' }] },
    ],
  }
  const answers = { '/inventory/options': options, '/products/7': { record: stored } }
  // The least that a new product needs. The refusal cases spread their change over it, so that the
  // reason can only come from that change.
  const product = { itemCode: 'L-1', itemName: 'Lamp', itemGroup: 'Lamps', stockUom: 'pc' }

  it('open in the editor as far as the user may change them', async () => {
    const form = await scriptedPos(byPath(answers)).ask('product_form', { name: '7' })
    // The quantity is 4 + 1.5 = 5.5 over both variations. The prices are those of the first one:
    // 2.5 for buying, and an empty selling price because it tells none, although the second one
    // has 9.
    expect(form).toMatchObject({
      itemCode: '7',
      stockUom: 'pc',
      disabled: false,
      sellingPrice: '',
      buyingPrice: 2.5,
      company: 'Acme',
      stock: [{ warehouse: 'Quay', quantity: 5.5, projectedQuantity: 5.5, reservedQuantity: 0, valuationRate: 2.5 }],
      actions: { canEdit: true, canDelete: false },
    })
    expect(form.writableFields).toContain('sellingPrice')
    // A price of '0.00' is known and shown as 0, while null is not known and shown as an empty
    // text. Mixing them up would make an untold price look like a free product.
    const withheld = { ...stored, variations: [{ purchase_price: null, selling_price: '0.00' }] }
    const untold = scriptedPos(byPath({ ...answers, '/products/7': { record: withheld } }))
    expect(await untold.ask('product_form', { name: '7' })).toMatchObject({ sellingPrice: 0, buyingPrice: '' })
    // Options without permissions leave the product readable but offer no field for writing.
    const readOnly = scriptedPos(byPath({ ...answers, '/inventory/options': {} }))
    expect(await readOnly.ask('product_form', { name: '7' })).toMatchObject({
      actions: { canEdit: false },
      writableFields: [],
    })
  })

  it('offer what a new one may be made of', async () => {
    const choices = await scriptedPos(byPath(answers)).ask('product_options')
    // The right to update doesn't include the right to create. The unit without a name is offered
    // by its symbol.
    expect(choices).toMatchObject({ itemGroups: ['Lamps'], uoms: ['Box', 'pc'], canCreate: false, createFields: [] })
    // Takes the place of the update permission, so creating is shown to depend on this one alone.
    const allowed = { ...options, permissions: ['product.create'] }
    const more = await scriptedPos(byPath({ '/inventory/options': allowed })).ask('product_options')
    expect(more.canCreate).toBe(true)
    expect(more.createFields).toContain('itemCode')
  })

  it('are created at all locations', async () => {
    const pos = scriptedPos(saving(answers))
    // An empty buying price becomes '0' for a new product, and 12.5 is sent as the text '12.5'.
    // The names of category and unit are looked up in the options: Lamps gives 3 and pc gives 2,
    // as numbers although the options hold texts.
    const saved = await pos.ask('save_product', { payload: { ...product, sellingPrice: 12.5, buyingPrice: '' } })
    expect(saved).toMatchObject({ id: '7', doctype: 'Item', title: 'Saved' })
    expect(writesOf(pos)).toMatchObject([
      {
        method: 'POST',
        path: '/products',
        body: {
          client_id: clientId,
          name: 'Lamp',
          sku: 'L-1',
          type: 'single',
          unit_id: 2,
          category_id: 3,
          location_ids: [1, 2],
          for_selling: true,
          tracks_inventory: true,
          active: true,
          purchase_price_including_tax: '0',
          selling_price_including_tax: '12.5',
        },
      },
    ])
  })

  it('are created as they are described', async () => {
    const pos = scriptedPos(saving(answers))
    // The first two flags are sent with the value they have, but disabled is turned round: true
    // becomes active: false.
    const flags = { isSalesItem: false, maintainStock: false, disabled: true }
    await pos.ask('save_product', { payload: { ...product, ...flags, description: 'Warm' } })
    expect(writesOf(pos)[0]?.body).toMatchObject({
      description: 'Warm',
      for_selling: false,
      tracks_inventory: false,
      active: false,
    })
  })

  // The columns are the case's name, the payload, the stored purchase price and the prices
  // expected in the body. A change of one price sends the other along if it is known. An untold
  // purchase price is left out, even when the form sends it back empty, but a typed 0 is a real
  // price and is sent as '0'.
  it.each<[string, object, unknown, object]>([
    ['a text', { sellingPrice: 3 }, '2.50', { purchase: '2.50', selling: '3' }],
    ['a number', { sellingPrice: '' }, 2.5, { purchase: '2.5', selling: '0' }],
    ['not told', { sellingPrice: 3 }, undefined, { selling: '3' }],
    ['told as nothing', { sellingPrice: 3 }, null, { selling: '3' }],
    ['not told, and emptied', { sellingPrice: 3, buyingPrice: '' }, undefined, { selling: '3' }],
    ['told as nothing, and emptied', { sellingPrice: 3, buyingPrice: '' }, null, { selling: '3' }],
    ['told as nothing, and nothing now', { sellingPrice: 3, buyingPrice: 0 }, null, { purchase: '0', selling: '3' }],
  ])('keep the untouched price when it is %s', async (_name, payload, purchase_price, expected) => {
    // A single variation replaces the two of the shared record, so that differing prices play no
    // part here.
    const record = { ...stored, variations: [{ purchase_price, selling_price: '9' }] }
    const pos = scriptedPos(saving({ ...answers, '/products/7': { record } }))
    await pos.ask('save_product', { name: '7', payload })
    const { purchase, selling } = expected as Record<string, string>
    const [write] = writesOf(pos)
    expect(write).toMatchObject({ method: 'PUT', path: '/products/7' })
    // toEqual takes a key that is undefined as absent. The rows that expect no purchase price
    // therefore match only a body that doesn't send one.
    expect(write?.body).toEqual({
      base_version: version,
      purchase_price_including_tax: purchase,
      selling_price_including_tax: selling,
    })
  })

  // A text in the last column is the reason of a refusal, an object is what the body holds beside
  // the version. Typing 9 again equals the first variation's '9.00', so it is no change of price
  // and only the name is sent.
  it.each<[string, object, object | string]>([
    ['a new purchase price', { buyingPrice: 3 }, 'its variations have different prices'],
    ['a new selling price', { itemName: 'Lantern', sellingPrice: 12 }, 'its variations have different prices'],
    ['another name', { itemName: 'Lantern' }, { name: 'Lantern' }],
    ['a price that was typed again', { itemName: 'Lantern', sellingPrice: 9 }, { name: 'Lantern' }],
  ])('keep the different prices of their variations: %s', async (_name, payload, expected) => {
    // Only the selling prices differ. A new purchase price is refused all the same, though both
    // variations have '2.50' there, so one differing price is enough to block the change of
    // either.
    const variations = ['9.00', '14.00'].map(selling_price => ({ purchase_price: '2.50', selling_price }))
    const pos = scriptedPos(saving({ ...answers, '/products/7': { record: { ...stored, variations } } }))
    const saved = pos.ask('save_product', { name: '7', payload })
    // The save has to be settled before the writes are read, or the list could still be empty for
    // want of time.
    if (typeof expected === 'string') await expect(saved).rejects.toThrow(expected)
    else await saved
    // The refused rows include one with a new name, which must not be written on its own while its
    // price is turned down.
    expect(writesOf(pos).map(({ body }) => body)).toEqual(
      typeof expected === 'string' ? [] : [{ base_version: version, ...expected }],
    )
  })

  it('have one new price for variations that cost the same', async () => {
    // '9.00' and 9 are the same price written in two ways, so they must be compared as numbers.
    // Neither variation tells a purchase price, so the body has none.
    const variations = ['9.00', 9].map(selling_price => ({ selling_price }))
    const pos = scriptedPos(saving({ ...answers, '/products/7': { record: { ...stored, variations } } }))
    await pos.ask('save_product', { name: '7', payload: { sellingPrice: 12 } })
    expect(writesOf(pos)[0]?.body).toEqual({ base_version: version, selling_price_including_tax: '12' })
  })

  it('send only what was changed', async () => {
    const pos = scriptedPos(saving(answers))
    // An empty description is a change and is sent as '', not left out. The unit goes as its id, 1
    // for Box, and the prices stay out because neither was touched.
    await pos.ask('save_product', { name: '7', payload: { description: '', disabled: true, stockUom: 'Box' } })
    expect(writesOf(pos)[0]?.body).toEqual({ base_version: version, description: '', unit_id: 1, active: false })
  })

  // Being present is enough for a refusal: the weight is empty and is still turned down. These
  // cases are decided from the payload and the session alone.
  it.each([
    [{ productType: 'variable' }, 'single products only'],
    [{ weightPerUnit: '' }, 'cannot preserve'],
    [{ brand: 'Lux' }, 'cannot preserve'],
    [{ units: [{ uom: 'Box', conversionFactor: 2 }] }, 'cannot preserve'],
    [{ isPurchaseItem: false }, 'separate purchase-item flag'],
    [{ company: 'Other' }, 'not part of the Vyn session'],
  ])('with %j are refused before anything is asked', async (payload, reason) => {
    const pos = scriptedPos(saving(answers))
    await expect(pos.ask('save_product', { payload: { ...product, ...payload } })).rejects.toThrow(reason)
    // Not even the options may have been read.
    expect(pos.sent).toEqual([])
  })

  // A category or unit can only be found unknown once the options are read, so this test allows
  // reads and forbids writes. 0.12345 has five decimal places, one more than allowed.
  it.each<[object, string, VynSession]>([
    [
      { itemGroup: 'Chairs' },
      'the selected product category in Orvanta Desktop: Vyn does not recognize Chairs',
      posSession,
    ],
    [{ stockUom: 'Crate' }, 'Vyn does not recognize Crate', posSession],
    [{ sellingPrice: 0.12345 }, 'at most four decimal places', posSession],
    [{}, 'no writable location', withoutLocations],
  ])('with %j are refused before they are written', async (payload, reason, session) => {
    const pos = scriptedPos(saving(answers), session)
    await expect(pos.ask('save_product', { payload: { ...product, ...payload } })).rejects.toThrow(reason)
    expect(writesOf(pos)).toEqual([])
  })
})

describe('archiving', () => {
  // With only one of the two rights given, a request to restore must fail on the same record that
  // can be archived.
  const may = { canArchive: true, canRestore: false }
  const version = 'f0'.repeat(32)
  // Revision 0 is a valid fence. A check for a truthy revision would refuse this supplier.
  const supplier = { id: '7', revision: 0, actions: may }
  const product = { id: '7', version, actions: may }

  // The last two columns are the service's answer to the write and the fence that the write must
  // carry. The supplier's status comes with a capital letter and must still count as archived.
  it.each([
    ['set_contact_archived', '/suppliers/7', supplier, { id: '7', status: 'Inactive' }, { base_revision: 0 }],
    ['set_product_archived', '/products/7', product, { id: '7', active: false }, { base_version: version }],
  ])('by %s is fenced and confirmed', async (endpoint, path, stored, changed, fence) => {
    const pos = scriptedPos(saving({ [path]: { record: stored } }, { record: changed }))
    // The same values serve both endpoints: the supplier's handler requires the kind, the
    // product's doesn't read it.
    const values = { kind: 'supplier', name: '7', archived: true }
    expect(await pos.ask(endpoint, values)).toEqual({ id: '7', archived: true })
    expect(writesOf(pos)).toMatchObject([
      { method: 'PUT', path: `${path}/archive`, body: { archived: true, ...fence } },
    ])
  })

  // In order: a revision that is a text, an answer with another id, a kind that can't be archived,
  // a version of 63 digits instead of 64, a restore without the right to it, and a state that is 1
  // instead of true.
  it.each([
    ['set_contact_archived', { ...supplier, revision: '3' }, { kind: 'supplier' }, 'current revision'],
    ['set_contact_archived', { ...supplier, id: '8' }, { kind: 'supplier' }, 'current permissions'],
    ['set_contact_archived', supplier, { kind: 'customer' }, 'a valid record'],
    ['set_product_archived', { ...product, version: version.slice(1) }, {}, 'current version'],
    ['set_product_archived', product, { archived: false }, 'current permissions'],
    ['set_product_archived', product, { archived: 1 }, 'a valid record'],
  ])('by %s of %j is refused', async (endpoint, stored, values, reason) => {
    // The records are given bare here and wrapped in record above, and both forms are read. Both
    // paths hold the same one because the endpoint varies by row.
    const pos = scriptedPos(saving({ '/suppliers/7': stored, '/products/7': stored }))
    await expect(pos.ask(endpoint, { name: '7', archived: true, ...values })).rejects.toThrow(reason)
    expect(writesOf(pos)).toEqual([])
  })

  it('isn’t believed without its confirmation', async () => {
    // Only inactive confirms the request. Active tells the opposite, and the other two tell no
    // state at all; taking undefined for success would report a change that nobody confirmed.
    for (const status of ['suspended', 'active', undefined]) {
      const pos = scriptedPos(saving({ '/suppliers/7': supplier }, { id: '7', status }))
      const values = { kind: 'supplier', name: '7', archived: true }
      await expect(pos.ask('set_contact_archived', values)).rejects.toThrow('did not confirm')
    }
  })
})

describe('contacts', () => {
  // There is no tax number and only part of an address, so the tests also show what becomes of
  // fields that the service doesn't tell. The business name makes it a company in the editor.
  const stored = {
    id: '7',
    name: 'Ada Byron',
    business_name: 'Byron Ltd',
    email: 'ada@byron.test',
    mobile: '123',
    address: { line_1: 'Quay 1', city: 'Hull' },
  }
  // Saves a contact and gives back its write as one text for method and path, and the body.
  // Without a name it is created, with '7' it is updated from the stored record. The answer is
  // checked on the way, so each caller tests that too.
  const bodyOf = async (payload: object, name?: string) => {
    const pos = scriptedPos(saving({ '/customers/7': { record: stored } }))
    expect(await pos.ask('save_business_contact', { name, payload })).toMatchObject({ id: '7', doctype: 'Customer' })
    const [write] = writesOf(pos)
    return { target: `${write?.method} ${write?.path}`, body: write?.body }
  }

  it('are shown, not changed, in the editor', async () => {
    const pos = scriptedPos(byPath({ '/suppliers/7': { record: stored } }))
    expect(await pos.ask('business_contact_form', { kind: 'supplier', name: '7' })).toMatchObject({
      name: '7',
      kind: 'supplier',
      displayName: 'Byron Ltd',
      partyType: 'Company',
      taxId: '',
      addressLine1: 'Quay 1',
      actions: { canEdit: false },
      writableFields: [],
    })
  })

  it('are created', async () => {
    // toEqual compares the whole body: fields that weren't sent must be there as null, down to the
    // parts of the address. As a company the contact has its own name as business name too.
    expect(await bodyOf({ kind: 'customer', displayName: 'Ada', partyType: 'Company', city: 'Hull' })).toEqual({
      target: 'POST /customers',
      body: {
        client_id: clientId,
        type: 'customer',
        name: 'Ada',
        business_name: 'Ada',
        mobile: null,
        email: null,
        tax_number: null,
        address: { line_1: null, line_2: null, city: 'Hull', state: null, country: null, postal_code: null },
      },
    })
  })

  it('keep what isn’t sent and lose what is sent empty', async () => {
    // The empty email becomes null, while the mobile that wasn't sent comes from the stored
    // record. The address is merged part by part: York replaces Hull and line_1 stays.
    const { target, body } = await bodyOf({ kind: 'customer', email: '', city: 'York' }, '7')
    expect(target).toBe('PUT /customers/7')
    expect(body).toMatchObject({
      name: 'Ada Byron',
      business_name: 'Byron Ltd',
      email: null,
      mobile: '123',
      address: { line_1: 'Quay 1', city: 'York' },
    })
    // A new name for an individual drops the stored business name, which would otherwise still
    // show the contact as a company. The email is there again because each call starts from a
    // fresh script.
    const individual = await bodyOf({ kind: 'customer', displayName: 'Ada', partyType: 'Individual' }, '7')
    expect(individual.body).toMatchObject({ name: 'Ada', business_name: null, email: 'ada@byron.test' })
  })

  it('are refused with what the service can’t keep', async () => {
    const pos = scriptedPos(saving({}))
    // Both saves fail while the body is being put together, which for a new contact happens before
    // any request.
    const save = (payload: object) => pos.ask('save_business_contact', { payload })
    await expect(save({ kind: 'customer', displayName: 'Ada', group: 'VIP' })).rejects.toThrow('classifications')
    await expect(save({ kind: 'customer', displayName: ' ' })).rejects.toThrow('a contact name is required')
    expect(pos.sent).toEqual([])
  })

  it('are deleted', async () => {
    const pos = scriptedPos(saving({}, { deleted: true }))
    expect(await pos.ask('delete_business_contact', { kind: 'supplier', name: '7' })).toEqual({ deleted: true })
    // The delete is the only request: the contact isn't read first, and an empty object goes along
    // as the body.
    expect(pos.sent).toMatchObject([{ method: 'DELETE', path: '/suppliers/7', body: {} }])
  })
})

describe('the invoice composer', () => {
  // Location 2 is listed before location 1, which makes it visible which one is taken when the
  // request names no warehouse.
  const options = {
    '/sales/options': {
      currency: 'AED',
      locations: [{ id: '2' }, { id: '1' }],
      capabilities: { sales: { create: true } },
    },
    '/sales/customers': { items: [{ id: '5', name: 'Ada' }] },
    '/sales/variations': {
      items: [
        {
          variation_id: '9',
          product_name: 'Lamp',
          variation_name: 'Red',
          unit: { symbol: 'pc' },
          quantity_available: '4',
          default_unit_price: '2.5',
        },
      ],
    },
  }

  it('offers the customers and products of a location', async () => {
    const { ask, sent } = scriptedPos(byPath(options))
    // The blanks around the search text must be gone in the request. No warehouse is given, so the
    // first listed location is used.
    const choices = await ask('sales_invoice_options', { company: 'Acme', customer_query: ' ada ' })
    expect(choices).toMatchObject({
      company: 'Acme',
      currency: 'AED',
      customers: [{ name: '5', customer_name: 'Ada' }],
      items: [
        {
          itemCode: '9',
          itemName: 'Lamp · Red',
          stockUom: 'pc',
          availableQty: 4,
          units: [{ uom: 'pc', conversionFactor: 1, rate: 2.5 }],
        },
      ],
      canCreate: true,
      canSubmit: false,
    })
    // The options have to come first, because the variations are asked for by a location found
    // there. The search text goes to the customers only, so the variations get no q.
    expect(sent.map(({ path, query }) => [path, query])).toEqual([
      ['/sales/options', {}],
      ['/sales/customers', { cursor: '0', limit: '100', q: 'ada' }],
      ['/sales/variations', { location_id: '2', cursor: '0', limit: '100' }],
    ])
  })

  it('offers nothing where nothing is sold', async () => {
    // The request names location 1 while the service lists only location 2. Creating is then off
    // even though the service's capability allows it, and one request shows that customers and
    // variations weren't asked for.
    const script = byPath({ '/sales/options': { ...options['/sales/options'], locations: [{ id: '2' }] } })
    const { ask, sent } = scriptedPos(script)
    expect(await ask('sales_invoice_options', { company: 'Acme', warehouse: '1' })).toMatchObject({
      customers: [],
      items: [],
      canCreate: false,
    })
    expect(sent).toHaveLength(1)
  })
})

describe('invoice drafts', () => {
  // The line has no product name and no unit, and its date carries a time and an offset, so
  // reading it shows what takes their place. The price including tax differs from the plain one,
  // to tell which of them becomes the rate.
  const record = {
    id: '7',
    revision: 7,
    status: 'draft',
    location_id: 2,
    transaction_date: '2026-03-01T10:00:00+04:00',
    contact: { id: '5', name: 'Ada', mobile: '123' },
    lines: [
      { id: '1', variation_id: '9', product_id: '4', quantity: '2', unit_price: '3', unit_price_including_tax: '0' },
    ],
  }
  const line = { itemCode: '9', quantity: 2, uom: 'pc', rate: 3.25, discountPercentage: 0 }
  // A payload that passes all checks, so a refusal below comes from the one change made to it. It
  // names no warehouse.
  const payload = {
    company: 'Acme',
    customer: '5',
    postingDate: '2026-03-01',
    dueDate: '2026-03-01',
    discountPercentage: 0,
    updateStock: false,
    items: [line],
  }
  // What the payload becomes in the service's terms: ids turn into numbers, quantity and price
  // into texts, and location 1 is filled in. Create and update are both held to this one object.
  const written = {
    contact_id: 5,
    location_id: 1,
    transaction_date: '2026-03-01',
    notes: null,
    lines: [{ variation_id: 9, quantity: '2', unit_price: '3.25', memo: null }],
  }
  // The stamp is the revision in a text. An update or delete hands it back, and its number becomes
  // base_revision.
  const draft = { name: '7', modified: 'vyn-revision:7' }

  it('are read with the stamp that their change needs', async () => {
    // Lays the changes over the shared record, so that a case names only what differs.
    const read = async (changes: object) =>
      scriptedPos(byPath({ '/sales/7': { record: { ...record, ...changes } } })).ask('sales_invoice_draft', {
        name: '7',
      })
    // The rate is the plain price, 3, and not the 0 of the price including tax. Without names the
    // line is called by its product's id and counted in Unit. The one date serves as posting and
    // due date.
    expect(await read({})).toMatchObject({
      ...draft,
      warehouse: '2',
      customer: { name: '5', customer_name: 'Ada', mobile_no: '123' },
      postingDate: '2026-03-01',
      dueDate: '2026-03-01',
      items: [{ key: '1', itemCode: '9', itemName: 'Product 4', uom: 'Unit', rate: 3, quantity: 2, warehouse: '2' }],
      actions: { canEdit: true, canDelete: true },
    })
    // Revision 0 is still shown in the stamp but allows no editing, unlike the supplier's revision
    // 0 in archiving. The update and delete below refuse such a stamp too.
    expect(await read({ revision: 0 })).toMatchObject({ modified: 'vyn-revision:0', actions: { canEdit: false } })
    expect((await read({ status: 'final' })).actions).toEqual({ canEdit: false, canDelete: false })
  })

  it('are created, changed and deleted', async () => {
    const pos = scriptedPos(saving({}, { record }))
    expect(await pos.ask('create_sales_invoice', { payload, submit: 0 })).toMatchObject({ id: '7', docstatus: 0 })
    // The warehouse is now named, so the body must carry location 2 instead of the one filled in
    // before.
    await pos.ask('update_sales_invoice', { ...draft, payload: { ...payload, warehouse: '2' }, submit: 0 })
    await pos.ask('delete_sales_invoice', draft)
    // All requests are listed, not only the writes: change and delete rely on the stamp and don't
    // read the draft first.
    expect(pos.sent.map(({ method, path, body }) => [method, path, body])).toEqual([
      ['POST', '/sales', { client_id: clientId, ...written }],
      ['PUT', '/sales/7', { base_revision: 7, ...written, location_id: 2 }],
      ['DELETE', '/sales/7', { base_revision: 7 }],
    ])
    // Three different keys, each a UUID. A key used twice could make the service take a second
    // write for a repeat of the first.
    const keys = pos.sent.map(one => one.headers['Idempotency-Key'])
    expect(new Set(keys).size).toBe(3)
    expect(keys).toEqual([clientId, clientId, clientId])
  })

  // One change to the valid payload for each row. The two lines with different warehouses name one
  // by name and one by id, since Quay is location 1. The due date fails because it is a day after
  // the posting date, and a draft has room for one date only.
  it.each([
    [{ company: 'Other' }, 'not part of the Vyn session'],
    [{ warehouse: '12' }, 'the selected warehouse is not part of the Vyn session'],
    [{ warehouse: 'MAIN' }, 'ambiguous'],
    [
      {
        items: [
          { ...line, warehouse: 'Quay' },
          { ...line, warehouse: '2' },
        ],
      },
      'multi-location',
    ],
    [{ dueDate: '2026-03-02' }, 'one transaction date'],
    [{ reference: 'PO 1' }, 'references, tax templates'],
    [{ discountPercentage: 2.5 }, 'document-level discounts'],
    [{ updateStock: 1 }, 'unposted drafts'],
    [{ customer: 'CUST-1' }, 'the selected sales customer'],
    [{ items: [{ ...line, discountPercentage: 5 }] }, 'line discounts'],
    [{ items: [{ ...line, quantity: 1.23456 }] }, 'Vyn sales drafts support at most four decimal places'],
    [{ items: [] }, 'at least one line'],
  ])('with %j are refused before anything is sent', async (changes, reason) => {
    // The script would answer a write with a saved record, so a rejection can only come from the
    // handler's own checks.
    const pos = scriptedPos(saving({}))
    const values = { payload: { ...payload, ...changes }, submit: 0 }
    await expect(pos.ask('create_sales_invoice', values)).rejects.toThrow(reason)
    // The stamp is valid here, so the update has to fail for the same reason as the create.
    await expect(pos.ask('update_sales_invoice', { ...draft, ...values })).rejects.toThrow(reason)
    expect(pos.sent).toEqual([])
  })

  it('are never submitted, nor changed without their stamp', async () => {
    const pos = scriptedPos(saving({}))
    await expect(pos.ask('create_sales_invoice', { payload, submit: 1 })).rejects.toThrow('creates drafts only')
    await expect(pos.ask('update_sales_invoice', { ...draft, payload, submit: 1 })).rejects.toThrow(
      'updates drafts only',
    )
    // A revision of zero, a date as another system would stamp it, and a number without its
    // prefix. None may be used as a fence, for changing or for deleting.
    for (const modified of ['vyn-revision:0', '2026-03-01 10:00:00.000000', '7']) {
      await expect(pos.ask('update_sales_invoice', { name: '7', modified, payload, submit: 0 })).rejects.toThrow(
        'revision fence',
      )
      await expect(pos.ask('delete_sales_invoice', { name: '7', modified })).rejects.toThrow('revision fence')
    }
    expect(pos.sent).toEqual([])
  })
})
