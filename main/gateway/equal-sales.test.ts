// Two customers buy the same on one day. Nothing but their answers tells their invoices apart.

import { beforeAll, describe, expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { type Fields, fields } from '../../shared/checks.ts'
import { desktopApiPath, type GetEndpoint } from '../../shared/endpoint-policy.ts'
import { createHttp, systemClock } from '../core/index.ts'
import { randomFrom, runRandomly } from '../core/scripted-random.ts'
import type { DesktopSession } from '../identity/index.ts'
import { ApiClient } from './api-client.ts'
import { localSiteSession } from './local-site.ts'
import { localPos } from './vyn/local-pos.ts'

const POS = 'https://pos.vyn.test/mobile-app/v1'
const day = '2026-03-31'
const period = { preset: 'custom', from: day, to: day }

let services: Awaited<ReturnType<typeof startRoutedServices>>
type Sale = (typeof services)['book']['sales'][number]
beforeAll(async () => {
  services = await startRoutedServices({ today: day })
})

const signIns: [string, () => Promise<DesktopSession>, path: string, idOf: 'id' | 'key'][] = [
  [
    'a workspace',
    () => localSiteSession('https://acme.enterprise.vyn.test', 'mara@acme.test', services.password),
    desktopApiPath('create_sales_invoice'),
    'key',
  ],
  ['the POS', async () => (await localPos(POS, 'mara', services.password)).session, '/sales', 'id'],
]

describe.each(signIns)('at %s', (place, signIn, path, idOf) => {
  let client: ApiClient
  let payload: Fields
  let customer: string
  const read = async (endpoint: GetEndpoint, params: object = {}): Promise<Fields> =>
    (await client.request({ method: 'GET', path: desktopApiPath(endpoint), params: { ...params } })) as Fields
  const list = () => read('list_records', { domain: 'sales', ...period, page: 1, page_size: 100 })
  const activityOf = ({ key: id }: Sale) => {
    const activity = desktopApiPath('dashboard_activity')
    services.switches.fault({ path: activity, status: 200, body: { message: { records: [{ id, type: 'sale' }] } } })
    return read('dashboard_activity', { ...period, page: 1, page_size: 20 })
  }
  const save = async () => {
    const body = { payload, submit: 0 }
    return `${fields(await client.request({ method: 'POST', path: desktopApiPath('create_sales_invoice'), body })).id}`
  }
  /** Null when its answer was lost. */
  const saveWhile = (drop: 'before' | 'after') => {
    services.switches.fault({ path, method: 'POST', drop })
    return save().catch(() => null)
  }
  const inTheBooks = () => services.book.sales.map(sale => `${sale[idOf]}`)

  beforeAll(async () => {
    const session = await signIn()
    client = new ApiClient({ http: createHttp(), clock: systemClock, log: () => {}, vynApiUrl: () => POS })
    client.configure(session)
    const company = session.companies[0]?.name
    const options = await read('sales_invoice_options', { company })
    const [[buyer], [mug]] = [options.customers, options.items] as [Fields[], Fields[]]
    customer = `${buyer?.name}`
    payload = {
      ...{ company, customer, postingDate: day, dueDate: day, reference: '', discountPercentage: 0, remarks: '' },
      updateStock: false,
      items: [{ itemCode: mug?.itemCode, quantity: 1, uom: mug?.stockUom, rate: 12.5, discountPercentage: 0 }],
    }
  })

  it.each<readonly [string, (sale: Sale) => Promise<unknown>]>([
    ['the list of invoices', list],
    ['the search', ({ key }) => read('global_search', { query: key })],
    ['the invoice itself', sale => read('record_detail', { domain: 'sales', name: `${sale[idOf]}` })],
    [
      'its customer, after it was paid,',
      ({ key }) => {
        services.switches.change('sales', key, { draft: false })
        return read('record_performance', { domain: 'contacts', contact_kind: 'customer', name: customer })
      },
    ],
    ...(place === 'the POS' ? [] : [['the activity', activityOf] as const]),
  ])('an equal sale is another one once %s has shown the first, whose answer was lost', async (_, look) => {
    const before = new Set(services.book.sales)
    expect(await saveWhile('after')).toBeNull()
    const [first] = services.book.sales.filter(sale => !before.has(sale)) as [Sale]
    expect(JSON.stringify(await look(first))).toContain(`"${first[idOf]}"`)
    expect(await save()).not.toBe(`${first[idOf]}`)
  })

  it('an equal sale is another one while the first is on its way', async () => {
    const before = inTheBooks().length
    services.switches.fault({ path, method: 'POST', delay: 300 })
    const ids = await Promise.all([save(), save()])
    expect([new Set(ids).size, inTheBooks().length]).toEqual([2, before + 2])
  })

  it('each sale is made once, whatever is lost and seen before it is answered', () =>
    runRandomly(async seed => {
      const random = randomFrom(seed)
      const before = new Set(inTheBooks())
      const known = new Set<string>()
      for (let step = 0; step < 12; step++) {
        const chance = random()
        if (chance < 0.2) for (const { id } of (await list()).records as Fields[]) known.add(`${id}`)
        else {
          const id = await (chance < 0.4
            ? saveWhile('before')
            : chance < 0.6
              ? saveWhile('after')
              : save().catch(() => null))
          if (id === null) continue
          expect(known).not.toContain(id)
          known.add(id)
          expect(inTheBooks().filter(one => !before.has(one) && !known.has(one))).toEqual([])
        }
      }
      // Neither a fault nor an open sale is left to the next sequence.
      while ((await save().catch(() => null)) === null);
    }, 20))
})
