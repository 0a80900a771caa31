// Two customers buy the same on one day. Nothing but the forms that they were written in tells their invoices apart.

import { randomUUID } from 'node:crypto'
import { beforeAll, describe, expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { type Fields, fields } from '../../shared/checks.ts'
import { desktopApiPath, type GetEndpoint } from '../../shared/endpoint-policy.ts'
import { createHttp, type Http, systemClock } from '../core/index.ts'
import { randomFrom, runRandomly } from '../core/scripted-random.ts'
import type { DesktopSession } from '../identity/index.ts'
import { ApiClient } from './api-client.ts'
import { localSiteSession } from './local-site.ts'
import { localPos } from './vyn/local-pos.ts'

const POS = 'https://pos.vyn.test/mobile-app/v1'
const day = '2026-03-31'

/**
 * Set in `beforeAll`, so nothing may read it while the tests are still being collected.
 */
let services: Awaited<ReturnType<typeof startRoutedServices>>
type Sale = (typeof services)['book']['sales'][number]
beforeAll(async () => {
  services = await startRoutedServices({ today: day })
})

/**
 * The sign-ins are functions because the table is built before the services run. `path` is where a
 * fault has to be set for a sale at that place, and `idOf` names the member of a booked sale that
 * matches the id in the answer.
 */
const signIns: [string, () => Promise<DesktopSession>, path: string, idOf: 'id' | 'key'][] = [
  [
    'a workspace',
    () => localSiteSession('https://acme.enterprise.vyn.test', 'mara@acme.test', services.password),
    desktopApiPath('create_sales_invoice'),
    'key',
  ],
  ['the POS', async () => (await localPos(POS, 'mara', services.password)).session, '/sales', 'id'],
]

describe.each(signIns)('at %s', (_place, signIn, path, idOf) => {
  let client: ApiClient
  let payload: Fields
  /** All that has left the client. */
  const told: unknown[] = []
  const read = async (endpoint: GetEndpoint, params: object = {}): Promise<Fields> =>
    (await client.request({ method: 'GET', path: desktopApiPath(endpoint), params: { ...params } })) as Fields
  const save = async (formKey: string) => {
    // The form's key travels beside the body and not in it, so the payloads of two forms are equal
    // to the last member.
    const request = { path: desktopApiPath('create_sales_invoice'), body: { payload, submit: 0 }, formKey }
    return `${fields(await client.request({ method: 'POST', ...request })).id}`
  }
  /** Null when its answer was lost. */
  const saveWhile = (drop: 'before' | 'after', formKey: string) => {
    // With `after` the sale is in the books although its answer never arrives; with `before` the
    // request is lost first.
    services.switches.fault({ path, method: 'POST', drop })
    return save(formKey).catch(() => null)
  }
  const inTheBooks = () => services.book.sales.map(sale => `${sale[idOf]}`)

  beforeAll(async () => {
    const session = await signIn()
    const online = createHttp()
    // Notes each request before passing it on, so that what left the client can be searched for
    // the form's key.
    const http: Http = request => {
      told.push(request)
      return online(request)
    }
    client = new ApiClient({ http, clock: systemClock, log: (...line) => told.push(line), vynApiUrl: () => POS })
    client.configure(session)
    const company = session.companies[0]?.name
    const options = await read('sales_invoice_options', { company })
    const [[buyer], [mug]] = [options.customers, options.items] as [Fields[], Fields[]]
    payload = {
      ...{ company, customer: buyer?.name, postingDate: day, dueDate: day, reference: '', discountPercentage: 0 },
      ...{ remarks: '', updateStock: false },
      items: [{ itemCode: mug?.itemCode, quantity: 1, uom: mug?.stockUom, rate: 12.5, discountPercentage: 0 }],
    }
  })

  it('a form makes one sale, though its answer was lost and the sale was seen since, and the next form another', async () => {
    // Holds the sale objects themselves, so the new one is found by identity, however equal its
    // members are.
    const before = new Set(services.book.sales)
    const form = randomUUID()
    expect(await saveWhile('after', form)).toBeNull()
    const [first] = services.book.sales.filter(sale => !before.has(sale)) as [Sale]
    // Seeing the sale in a search must not make the client take the next save of this form for a
    // new sale.
    expect(JSON.stringify(await read('global_search', { query: first.key }))).toContain(`"${first[idOf]}"`)
    expect(await save(form)).toBe(`${first[idOf]}`)
    expect(await save(randomUUID())).not.toBe(`${first[idOf]}`)
    // Three saves, two sales: the repeated one added nothing.
    expect(inTheBooks()).toHaveLength(before.size + 2)
    // Neither the requests nor the log may give away the key.
    expect(JSON.stringify(told)).not.toContain(form)
  })

  it('an equal sale is another one while the first is on its way', async () => {
    const before = inTheBooks().length
    // Holds up one save for 300 ms, so that the other is sent while it is still open.
    services.switches.fault({ path, method: 'POST', delay: 300 })
    const ids = await Promise.all([save(randomUUID()), save(randomUUID())])
    expect([new Set(ids).size, inTheBooks().length]).toEqual([2, before + 2])
  })

  it('each form makes one sale, whatever is lost before it is answered, and none once it was cleared', () =>
    runRandomly(async seed => {
      const random = randomFrom(seed)
      const known = new Set(inTheBooks())
      // Sales in the books whose id the form has not been told yet.
      const unknown = () => inTheBooks().filter(one => !known.has(one))
      let form = randomUUID()
      for (let step = 0; step < 12; step++) {
        // Below 0.2 the form is cleared, below 0.4 the request is lost, below 0.6 the answer, and
        // otherwise the save is plain. A 0.45 thus books a sale and returns null.
        const chance = random()
        if (chance < 0.2) {
          // What it has made by now, unseen, stays the only one.
          expect(unknown().length).toBeLessThanOrEqual(1)
          for (const one of unknown()) known.add(one)
          form = randomUUID()
          continue
        }
        const id = await (chance < 0.4
          ? saveWhile('before', form)
          : chance < 0.6
            ? saveWhile('after', form)
            : save(form).catch(() => null))
        // The form stays the same after a lost answer, so the next step repeats it.
        if (id === null) continue
        // However many attempts went before, the books hold exactly one new sale, and it is the
        // one answered.
        expect(unknown()).toEqual([id])
        known.add(id)
        form = randomUUID()
      }
      // Neither a fault nor an open sale is left to the next sequence.
      while ((await save(form).catch(() => null)) === null);
    }, 20))
})
