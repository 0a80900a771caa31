/*
 * Checks that a creation repeated after a failure yields one record, and that a wanted second one
 * isn't taken for the first. The local services can drop a request before it arrives, drop its
 * answer afterwards or answer with an error, and a fault is spent on the next request to its path.
 * How many records came of it is read from a listing or from the services' book. The services are
 * shared by the tests, so contacts get names of their own and drafts are counted from a start
 * value.
 */
import { beforeAll, describe, expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { fields } from '../../shared/checks.ts'
import { desktopApiPath, type PostEndpoint } from '../../shared/endpoint-policy.ts'
import { createHttp, type Http, systemClock } from '../core/index.ts'
import { answerWith } from '../core/scripted-http.ts'
import { siteSession } from '../identity/scripted-sessions.ts'
import { ApiClient } from './api-client.ts'
import { localSiteSession } from './local-site.ts'
import { creationOf, findCreated } from './site-creations.ts'

let services: Awaited<ReturnType<typeof startRoutedServices>>
let client: ApiClient
let isOffline = false
const signIn = async () => {
  const online = createHttp()
  // The flag is read at every request, so a client that has signed in already can lose its
  // connection: its requests then go to a local port where nothing is expected to listen.
  const http: Http = request => online(isOffline ? { ...request, url: 'http://127.0.0.1:2' } : request)
  const made = new ApiClient({ http, log: () => {}, clock: systemClock, vynApiUrl: () => '' })
  made.configure(await localSiteSession('https://acme.enterprise.vyn.test', 'mara@acme.test', services.password))
  return made
}
beforeAll(async () => {
  services = await startRoutedServices({ today: '2026-03-31' })
  client = await signIn()
})

const path = desktopApiPath('save_business_contact')
const create = async (payload: object) =>
  fields(await client.request({ method: 'POST', path, body: { payload: { kind: 'customer', ...payload } } })).id
const listed = async (search: string) =>
  fields(
    await client.request({
      method: 'GET',
      path: desktopApiPath('contact_list'),
      params: { kind: 'customer', search, page: 1, page_size: 50 },
    }),
  ).total

it('makes one contact, though the answer to its creation was lost', async () => {
  const contact = { displayName: 'Harbour Works', partyType: 'Company', email: 'ada@harbour.test', group: '' }
  await create({ ...contact, email: 'bo@harbour.test' })
  services.switches.fault({ path, drop: 'after' })
  await expect(create(contact)).rejects.toThrow('Orvanta could not load this data')
  // While nobody can say whether it is there, it isn't made again.
  services.switches.fault({ path: desktopApiPath('contact_list'), status: 503 })
  await expect(create(contact)).rejects.toThrow()
  expect(await listed('Harbour Works')).toBe(2)
  const id = await create(contact)
  expect(await listed('Harbour Works')).toBe(2)
  expect(
    await client.request({
      method: 'GET',
      path: desktopApiPath('business_contact_form'),
      params: { kind: 'customer', name: id },
    }),
  ).toMatchObject({ email: 'ada@harbour.test' })
})

it('makes it when the lost request had not arrived', async () => {
  services.switches.fault({ path, drop: 'before' })
  await expect(create({ displayName: 'Pier Nine', partyType: 'Company' })).rejects.toThrow()
  await create({ displayName: 'Pier Nine', partyType: 'Company' })
  expect(await listed('Pier Nine')).toBe(1)
})

it.each<[string, () => void]>([
  ['there was no connection', () => (isOffline = true)],
  ['the connection broke', () => services.switches.fault({ path, drop: 'before' })],
])('is made although an equal one was there before, when %s at first', async (_, happens) => {
  // The text of the case is part of the name, so the two cases don't count each other's contacts.
  const contact = { displayName: `Maria Lopez ${_}`, partyType: 'Individual' }
  const earlier = await create(contact)
  // Another start: nothing is known of it.
  client = await signIn()
  happens()
  await expect(create(contact)).rejects.toThrow('Orvanta could not load this data')
  isOffline = false
  // The earlier contact matches in every field, yet it was there before the failed attempt, so the
  // retry must make another instead of returning it.
  expect(await create(contact)).not.toBe(earlier)
  expect(await listed(contact.displayName)).toBe(2)
})

// The last column holds the timeout of each request sent, in order. For a contact, an invoice and
// a claim a short one comes before the long one of the save. A new product is sent at once, and a
// change of one gets 30,000 instead of 180,000.
it.each<[string, string, object, number[]]>([
  ['a contact', 'save_business_contact', { payload: { kind: 'customer', displayName: 'Slow' } }, [5_000, 180_000]],
  ['an invoice', 'create_sales_invoice', { payload: { company: 'Acme' } }, [5_000, 180_000]],
  ['a claim', 'create_expense_claim', { payload: { company: 'Acme' } }, [5_000, 180_000]],
  ['a product', 'save_product', { payload: { itemCode: 'SLOW' } }, [180_000]],
  ['a change of one', 'save_product', { name: 'SLOW', payload: { itemName: 'Slower' } }, [30_000]],
])('gives a slow workspace the time that it takes to make %s', async (_, endpoint, body, waits) => {
  const waited: number[] = []
  const http: Http = async ({ timeout }) => {
    waited.push(timeout)
    // Carries both an id and an empty list, so the same answer does for a listing and for a save.
    return answerWith({ body: { message: { id: 'SLOW', records: [] } } })
  }
  const slow = new ApiClient({ http, log: () => {}, clock: systemClock, vynApiUrl: () => '' })
  slow.configure(siteSession)
  await slow.request({ method: 'POST', path: desktopApiPath(endpoint), body })
  expect(waited).toEqual(waits)
})

it('is saved also when what is there can’t be listed', async () => {
  // The creation itself has to use up this fault: it looks at what is there before it saves, and a
  // failed look must not stop it. Otherwise the listing below would meet the fault and throw.
  services.switches.fault({ path: desktopApiPath('contact_list'), status: 503 })
  await create({ displayName: 'Wharf Two', partyType: 'Company' })
  expect(await listed('Wharf Two')).toBe(1)
})

it('finds a contact by its name also where the workspace kept no country without an address', async () => {
  const payload = { kind: 'customer', displayName: 'Quay Ten', partyType: 'Company', country: 'Oman' }
  const creation = creationOf({ method: 'POST', path, body: { payload } })
  const found = (country: string) => {
    // Given out in turn: first the listing, then the form of its one match. Oman was asked for,
    // and the two runs differ in the country that was saved. An empty one is forgiven, as no
    // address was given, while Qatar means another contact.
    const answers = [{ records: [{ id: 'C-1', name: 'Quay Ten' }] }, { ...payload, country }]
    return (
      creation &&
      findCreated(
        async () => answers.shift(),
        creation,
        () => false,
      )
    )
  }
  expect([await found(''), await found('Qatar')]).toEqual([{ id: 'C-1' }, null])
})

describe('a draft', () => {
  const day = '2026-03-31'
  const of = (company: string) => ({ company, postingDate: day })
  // Customer and items come from a sale that the book holds already, so the services know them.
  // The argument, as in claim and someone, is a text that makes otherwise equal records differ.
  const invoice = (remarks = 'By the back door') => {
    const { book } = services
    const sale = book.sales.find(({ companyId, lines }) => companyId === 1 && lines.length > 1)
    return {
      ...{ ...of('Tamarind Lane Trading'), customer: book.contact(sale?.customerId ?? 0)?.key, dueDate: day },
      ...{ reference: '', discountPercentage: 0, remarks, updateStock: false },
      items: sale?.lines.map(({ variantId, uom }) => ({
        ...{ itemCode: book.variant(variantId)?.key, uom, quantity: 2, rate: 12.5, discountPercentage: 0 },
      })),
    }
  }
  const claim = (description = 'To the port') => ({
    ...{ ...of('Tamarind Lane Trading'), employee: services.book.staff.find(one => one.companyId === 1)?.key },
    expenses: [{ expenseDate: day, expenseType: 'Courier', description, amount: 12.346 }],
  })

  it.each([
    ['create_sales_invoice', 'sales', invoice],
    ['create_expense_claim', 'expenses', claim],
  ] as const)('is made once by %s for each form, though the answer was lost', async (endpoint, of, input) => {
    // Here of is the name of a list in the book and hides the helper of the same name above.
    const kept = () => services.book[of].length
    // The three forms send the same body, so the form key alone tells a retry from a new draft.
    const body = { payload: input(), submit: 0 }
    const save = async (formKey: string) =>
      fields(await client.request({ method: 'POST', path: desktopApiPath(endpoint), body, formKey })).id
    const before = kept()
    services.switches.fault({ path: desktopApiPath(endpoint), drop: 'after' })
    await expect(save('first')).rejects.toThrow()
    const id = await save('first')
    expect([kept(), services.book[of].find(({ key }) => key === id)?.draft]).toEqual([before + 1, true])
    expect(await save('second')).not.toBe(id)
    // One more of the same, whose first request never arrived, is none of the earlier ones, though these weren’t listed.
    services.switches.fault({ path: desktopApiPath('list_records'), status: 503 })
    services.switches.fault({ path: desktopApiPath(endpoint), drop: 'before' })
    await expect(save('third')).rejects.toThrow()
    await save('third')
    expect(kept()).toBe(before + 3)
  })

  const someone = (displayName: string) => ({ kind: 'customer', displayName, partyType: 'Individual' })
  it.each([
    ['create_sales_invoice', 'delete_sales_invoice', 'sales', invoice],
    ['create_expense_claim', 'delete_expense_claim', 'expenses', claim],
    ['save_business_contact', 'delete_business_contact', 'contacts', someone],
  ] as const)('is made once by %s also under the number of a deleted one', async (create, remove, of, input) => {
    const post = (endpoint: PostEndpoint, body: object) =>
      client.request({ method: 'POST', path: desktopApiPath(endpoint), body })
    const submit = of === 'contacts' ? undefined : 0
    const save = async (note: string) => fields(await post(create, { payload: input(note), submit })).id
    const takeAway = (name: unknown) => {
      const find = () => services.book[of].find(({ key }) => key === name)
      // The services want the record's current modified value, so it is looked up just before. The
      // last step runs for a lost answer too, and frees the number if the record is really gone,
      // so that the next creation gets it again.
      return post(remove, { kind: 'customer', name, modified: find()?.modified }).finally(() => {
        if (!find()) services.book.giveAgain(`${name}`)
      })
    }
    const kept = () => services.book[of].length
    const before = kept()
    const mistake = await save('A mistake')
    await takeAway(mistake)
    services.switches.fault({ path: desktopApiPath(create), drop: 'after' })
    await expect(save('Corrected')).rejects.toThrow()
    // The new record bears the number of the deleted one, so a number known from before is no
    // proof of an old record.
    expect([await save('Corrected'), kept()]).toEqual([mistake, before + 1])

    services.switches.fault({ path: desktopApiPath(remove), drop: 'after' })
    // The deletion was carried out, but the client got an error and can't be sure of it. The retry
    // below must still recognise the new record under the old number.
    await expect(takeAway(mistake)).rejects.toThrow()
    services.switches.fault({ path: desktopApiPath(create), drop: 'after' })
    await expect(save('Corrected again')).rejects.toThrow()
    expect([await save('Corrected again'), kept()]).toEqual([mistake, before + 1])

    // One that may not be deleted is there still, and no later one, though it wasn't listed.
    services.switches.fault({ path: desktopApiPath(remove), status: 403 })
    await expect(takeAway(mistake)).rejects.toThrow()
    services.switches.fault({ path: desktopApiPath(of === 'contacts' ? 'contact_list' : 'list_records'), status: 503 })
    services.switches.fault({ path: desktopApiPath(create), drop: 'before' })
    await expect(save('Corrected again')).rejects.toThrow()
    // The record that stayed has the same text, but the request for this one never arrived.
    // Returning the old number would lose a record, so a second one has to be made.
    expect([(await save('Corrected again')) === mistake, kept()]).toEqual([false, before + 2])
  })

  it.each([
    ['create_sales_invoice', 'sales', invoice],
    ['create_expense_claim', 'expenses', claim],
  ] as const)('is found by %s among all that others have made since', async (endpoint, of, input) => {
    const colleague = await signIn()
    const save = (by: ApiClient, note: string) =>
      by.request({
        ...{ method: 'POST', path: desktopApiPath(endpoint), formKey: note },
        body: { payload: input(note), submit: 0 },
      })
    services.switches.fault({ path: desktopApiPath(endpoint), drop: 'after' })
    await expect(save(client, 'Mine')).rejects.toThrow()
    // Ten newer drafts lie between the lost one and its retry, so a look at the latest alone
    // wouldn't find it.
    for (let other = 1; other <= 10; other++) await save(colleague, `Theirs ${other}`)
    // Counted after the colleague's drafts and with the lost one included, so the retry may not
    // raise it.
    const before = services.book[of].length
    await save(client, 'Mine')
    expect(services.book[of]).toHaveLength(before)
  })
})
