// What somebody else does in the business reaches the screens of both back ends while they are open.

import { expect, it } from 'vitest'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { button, go, shows } from './page-steps.ts'

const services = await serve({ today: '2026-03-31' })

const start = (workspace?: string) => launchSignedIn(services, { workspace })
const connection = ({ page }: Application, status: string) => page.locator(`[data-connection="${status}"]`).wait()

it.each([
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
])('tells of a change at %s, and when the connection is gone', async (_, workspace) => {
  const application = await start(workspace)
  // The change has to reach a screen that is already open. Made before the connection is live, it
  // might be part of what the start loads.
  await connection(application, 'live')
  // Takes the first sale of the first company, or undefined when there is none, which the next
  // line turns into a clear failure.
  const [sale] = services.book.sales.filter(one => one.companyId === services.book.companies[0]?.id)
  if (!sale) throw new Error('Nothing was sold')
  services.switches.change('sales', sale.key, { remarks: 'Ring twice' })
  await button(application.page, 'Notifications').click()
  await shows(application.page, 'Sales Invoice updated')
  await shows(application.page, `${sale.key} · `)

  services.switches.setLiveConnections(false)
  await shows(application.page, 'Reconnecting…')
  // A dot that pulses for hours would keep the processor busy.
  await until('a screen at rest', () => application.page.evaluate(() => document.getAnimations().length === 0))
  services.switches.setLiveConnections(true)
  await connection(application, 'live')
  // Losing the connection and finding it again must not leave a single error in the log.
  expect(application.log.filter(record => record.level === 'error')).toEqual([])
})

it('reads the list on screen anew when it has changed', async () => {
  const application = await start('acme')
  await connection(application, 'live')
  await go(application.page, '/settings')
  const [company] = services.book.companies
  if (!company) throw new Error('There is no company')
  // The old number must be on screen before the book changes. Otherwise the first load could
  // already bring the new one, and the test would pass without the event.
  await shows(application.page, company.taxId)
  // Changes the book silently. The event below names only the company and carries no number, so
  // the new one can only come from another read.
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
  await shows(application.page, 'GB-NEW-42')
})
