/*
 * Runs the API client against local services and breaks single requests, to see that a customer is
 * neither doubled nor lost when its creation fails half-way. A fault is spent on the next request
 * to its path, so the order of faults and calls matters. The tests share one client and one set of
 * services, and therefore use different names.
 */
import { beforeAll, expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { fields } from '../../shared/checks.ts'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { createHttp, systemClock } from '../core/index.ts'
import { ApiClient } from './api-client.ts'
import { localSiteSession } from './local-site.ts'

let services: Awaited<ReturnType<typeof startRoutedServices>>
let client: ApiClient
beforeAll(async () => {
  services = await startRoutedServices({ today: '2026-03-31' })
  client = new ApiClient({ http: createHttp(), log: () => {}, clock: systemClock, vynApiUrl: () => '' })
  client.configure(await localSiteSession('https://acme.enterprise.vyn.test', 'mara@acme.test', services.password))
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
  // A namesake with another email, so that the retry has to pick the right one of two.
  await create({ ...contact, email: 'bo@harbour.test' })
  services.switches.fault({ path, drop: 'after' })
  await expect(create(contact)).rejects.toThrow('Orvanta could not load this data')
  // While nobody can say whether it is there, it isn't made again.
  services.switches.fault({ path: desktopApiPath('contact_list'), status: 503 })
  await expect(create(contact)).rejects.toThrow()
  // The request whose answer was lost did arrive, so there are two by now, and the failed retry
  // added none.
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
  // Nothing had been saved this time, so the retry has to make it: one in all, not none.
  await create({ displayName: 'Pier Nine', partyType: 'Company' })
  expect(await listed('Pier Nine')).toBe(1)
})
