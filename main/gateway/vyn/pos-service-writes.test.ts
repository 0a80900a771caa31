// What the adapter writes must arrive at the POS service of this machine as it was meant, and come back the same.

import { expect, it } from 'vitest'
import { startRoutedServices } from '../../../local-services/routed-services.ts'
import { localPos } from './local-pos.ts'

const API = 'https://pos.vyn.test/mobile-app/v1'

/**
 * Service and sign-in are made once, at the top level, and shared by the tests below. What one
 * test leaves behind, such as the product and the lost-answer customer, is still there for the
 * next, so searches and counts need names and folders of their own.
 */
const services = await startRoutedServices({ today: '2026-03-31' })
const owner = await localPos(API, 'mara', services.password)

it('a product is created, changed, archived and restored', async () => {
  const { ask } = owner
  const { itemGroups, uoms, canCreate } = await ask('product_options')
  expect(canCreate).toBe(true)
  const payload = { itemCode: 'LAMP-1', itemName: 'Reading lamp', itemGroup: itemGroups[1], stockUom: uoms[0] }
  const { id } = await ask('save_product', { payload: { ...payload, sellingPrice: 49.995, buyingPrice: 20 } })
  const read = () => ask('product_form', { name: id })
  // The form names the product by the service's id: itemCode stands after the spread and so
  // replaces the LAMP-1 that was sent. The price has three decimal places, which would show any
  // rounding to cents.
  expect(await read()).toMatchObject({ ...payload, itemCode: id, sellingPrice: 49.995, buyingPrice: 20 })

  // Only two members are sent. The name and the buying price of 20 must survive, so a member left
  // out means unchanged, not emptied.
  await ask('save_product', { name: id, payload: { sellingPrice: 55, description: 'Warm light' } })
  expect(await read()).toMatchObject({
    itemName: 'Reading lamp',
    description: 'Warm light',
    sellingPrice: 55,
    buyingPrice: 20,
    disabled: false,
  })
  // Archiving comes first because the product starts out active. The loop ends with it restored,
  // which the refusal below depends on: restoring what is not archived is not permitted.
  for (const archived of [true, false]) {
    expect(await ask('set_product_archived', { name: id, archived })).toEqual({ id, archived })
    expect((await read()).disabled).toBe(archived)
  }
  await expect(ask('set_product_archived', { name: id, archived: false })).rejects.toThrow('current permissions')
})

it.each(['customer', 'supplier'])('a %s is created, changed and deleted', async kind => {
  const { ask } = owner
  const payload = { kind, displayName: 'Harbour Works', partyType: 'Company', email: 'desk@works.test', city: 'Hull' }
  const { id: name } = await ask('save_business_contact', { payload })
  // An empty text clears the city, whereas the display name and the email, which are left out,
  // must keep what the creation gave them.
  await ask('save_business_contact', { name, payload: { kind, city: '', mobile: '123' } })
  expect(await ask('business_contact_form', { kind, name })).toMatchObject({ ...payload, city: '', mobile: '123' })
  if (kind === 'supplier') {
    expect(await ask('set_contact_archived', { kind, name, archived: true })).toEqual({ id: name, archived: true })
  }
  await ask('delete_business_contact', { kind, name })
  await expect(ask('business_contact_form', { kind, name })).rejects.toMatchObject({ status: 404 })
})

it('a creation whose answer was lost makes one record, however often the user repeats it', async () => {
  const { ask } = owner
  const payload = { kind: 'customer', displayName: 'Lost Answer Ltd', partyType: 'Company' }
  // The request is carried out by the service, but its answer is dropped. The first attempt
  // therefore fails for the caller while the record exists, and the identical second attempt has
  // to return that record.
  services.switches.fault({ path: '/customers', method: 'POST', drop: 'after' })
  await expect(ask('save_business_contact', { payload })).rejects.toThrow()
  const { id } = await ask('save_business_contact', { payload })
  // toMatchObject compares the length of an array too, so a second customer of this name would
  // fail here.
  expect(await ask('global_search', { query: 'Lost Answer' })).toMatchObject([{ id }])
})

it('an invoice draft is created, changed and deleted, each time as it was last read', async () => {
  const { ask } = owner
  const company = owner.session.companies[0]?.name
  const { customers, items, canCreate } = await ask('sales_invoice_options', { company, warehouse: '12' })
  expect(canCreate).toBe(true)
  const [item, other] = items
  // A broken quantity and a rate with all four decimal places that mobileDecimal permits: rounding
  // either would show when the draft is read back.
  const line = { itemCode: item.itemCode, quantity: 2.5, uom: item.stockUom, rate: 12.3456, discountPercentage: 0 }
  const payload = {
    company,
    warehouse: '12',
    customer: customers[0].name,
    postingDate: '2026-03-30',
    dueDate: '2026-03-30',
    discountPercentage: 0,
    remarks: 'Ring twice',
    updateStock: false,
    items: [{ ...line, description: 'Blue' }],
  }
  const { id: name } = await ask('create_sales_invoice', { payload, submit: 0 })
  const draft = await ask('sales_invoice_draft', { name })
  expect(draft).toMatchObject({
    ...payload,
    customer: customers[0],
    items: [{ ...line, description: 'Blue', itemName: item.itemName }],
    actions: { canEdit: true, canDelete: true },
  })

  // The mark of the state that was read. It is used again after the update below, where it is
  // outdated and both changing and deleting must be refused.
  const { modified } = draft
  // The new item goes first and the old one second, so the check of the codes catches lines stored
  // in the wrong order as well as lines lost.
  const changed = { ...payload, items: [{ ...line, itemCode: other.itemCode, uom: other.stockUom }, line] }
  await ask('update_sales_invoice', { name, modified, payload: changed, submit: 0 })
  const read = await ask('sales_invoice_draft', { name })
  expect(read.items.map((one: { itemCode: string }) => one.itemCode)).toEqual([other.itemCode, item.itemCode])

  // Somebody else's change is never overwritten.
  await expect(ask('update_sales_invoice', { name, modified, payload, submit: 0 })).rejects.toMatchObject({
    status: 409,
  })
  await expect(ask('delete_sales_invoice', { name, modified })).rejects.toMatchObject({ status: 409 })
  await ask('delete_sales_invoice', { name, modified: read.modified })
  await expect(ask('sales_invoice_draft', { name })).rejects.toMatchObject({ status: 404 })
})

it('documents are uploaded, found, moved, renamed, downloaded and deleted', async () => {
  const library = owner.adapter.library
  // Nine characters but ten bytes in UTF-8, since Ü takes two. The expected fileSize is
  // content.length, hence 10.
  const content = new TextEncoder().encode('Überblick')
  // Quotes, a letter outside ASCII and 213 characters in all: the name has to come back unescaped
  // and uncut.
  const name = `Plan "ü" ${'x'.repeat(200)}.txt`
  const upload = { name, mimeType: 'text/plain', content, folder: 'Shop/2026', extract: false }
  const { items, skipped } = await library.uploadDocument(upload)
  expect(skipped).toEqual([])
  expect(items).toMatchObject([
    { fileName: name, folder: 'Shop/2026', fileSize: content.length, mimeType: 'text/plain' },
  ])
  const id = `${items[0]?.name}`
  expect(await library.documentFolders()).toContainEqual({ path: 'Shop/2026', count: 1 })

  // The move sends only a folder and the renaming only a name. The second must not undo the first,
  // so the folder is still empty afterwards.
  await library.updateDocument(id, { folder: '' })
  const renamed = await library.updateDocument(id, { name: 'Plan.txt' })
  expect(renamed).toMatchObject({ name: id, fileName: 'Plan.txt', folder: '' })
  expect(await library.documents({ folder: '' })).toContainEqual(renamed)
  expect(await library.documents({ q: 'plan.t' })).toContainEqual(renamed)
  expect(await library.downloadDocument(id)).toEqual({ content, mimeType: 'text/plain' })

  await library.deleteDocument(id)
  await expect(library.downloadDocument(id)).rejects.toMatchObject({ status: 404 })
})

it('a document is stored once, though its upload had to be repeated for want of an answer', async () => {
  const library = owner.adapter.library
  const content = new TextEncoder().encode('Once')
  const upload = { name: 'Once.txt', mimeType: 'text/plain', content, folder: 'Shop', extract: false }
  services.switches.fault({ path: '/documents', method: 'POST', drop: 'after' })
  await expect(library.uploadDocument(upload)).rejects.toThrow()
  const { items } = await library.uploadDocument(upload)
  // Comparing with the whole answer of the repeated upload also rules out a second copy under the
  // same name.
  expect(await library.documents({ q: 'Once.txt' })).toEqual(items)
})

it('the shifts are the active ones', async () => {
  expect((await owner.adapter.shifts()).map(one => [one.name, one.start_time, one.crosses_midnight])).toEqual([
    ['Morning', '07:00', false],
    ['Evening', '15:00', false],
    ['Night', '23:00', true],
  ])
})

it('the PDF of a final invoice is fetched from its signed address, with no credential', async () => {
  const values = { domain: 'sales', from: '2026-03-01', to: '2026-03-31', invoice_view: 'paid', page: 1, page_size: 1 }
  const { records } = await owner.ask('list_records', values)
  const { content } = await owner.adapter.downloadPdf('Sales Invoice', records[0].id)
  expect(new TextDecoder('latin1').decode(content.subarray(0, 5))).toBe('%PDF-')
  // The download makes two requests, first for the address and then for the file. They are the
  // last two logged only as long as nothing else is asked in between.
  const [address, file] = services.switches.requests().slice(-2)
  expect(address?.headers).toHaveProperty('authorization')
  expect(file?.path).toBe(`/mobile/invoices/${records[0].id}/pdf`)
  for (const name of ['authorization', 'x-mobile-session-id', 'x-device-id'])
    expect(file?.headers).not.toHaveProperty(name)
})
