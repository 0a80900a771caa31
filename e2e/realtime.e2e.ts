// What somebody else does in the business reaches the screens of both back ends while they are open.

import { beforeAll, expect, it } from 'vitest'
import type { BusinessWithBook } from '../local-services/business/index.ts'
import type { Services } from '../local-services/index.ts'
import { type Application, launch, serveBusiness } from './harness.ts'
import { button, signedInAs, signIn } from './sign-in-page.ts'

let services: Services
let business: BusinessWithBook

beforeAll(async () => {
  services = await serveBusiness(
    made => {
      business = made
    },
    { today: '2026-03-31' },
  )
})

const start = async (workspace?: string) => {
  const application = await launch({ services })
  await signIn(application, { username: 'mara', password: services.password, workspace })
  await signedInAs(application, 'Mara Lindqvist')
  return application
}
const connection = ({ page }: Application, status: string) => page.locator(`[data-connection="${status}"]`).wait()
const shows = ({ page }: Application, text: string) => page.locator(`::-p-text(${text})`).wait()

it.each([
  ['Vyn POS', undefined, 'id'],
  ['a Vyn Enterprise workspace', 'acme', 'key'],
] as const)('tells of a change at %s, and when the connection is gone', async (_, workspace, name) => {
  const application = await start(workspace)
  await connection(application, 'live')
  const [sale] = business.book.sales.filter(one => one.companyId === business.companies[0]?.id)
  if (!sale) throw new Error('Nothing was sold')
  services.switches.change('sales', sale.key, { remarks: 'Ring twice' })
  await button(application.page, 'Notifications').click()
  await shows(application, 'Sales Invoice updated')
  await shows(application, `${sale[name]} · `)

  services.switches.setLiveConnections(false)
  await shows(application, 'Reconnecting…')
  services.switches.setLiveConnections(true)
  await connection(application, 'live')
  expect(application.log.filter(record => record.level === 'error')).toEqual([])
})

it('reads the list on screen anew when it has changed', async () => {
  const application = await start('acme')
  await connection(application, 'live')
  await application.page.evaluate("location.hash = '#/settings'")
  const [company] = business.book.companies
  if (!company) throw new Error('There is no company')
  await shows(application, company.taxId)
  company.taxId = 'GB-NEW-42'
  services.switches.push({
    schema_version: 1,
    id: 'tax',
    type: 'settings.updated',
    doctype: 'Company',
    document: company.name,
    domain: 'settings',
    action: 'updated',
    invalidate: [],
    occurred_at: new Date().toISOString(),
  })
  await shows(application, 'GB-NEW-42')
})
