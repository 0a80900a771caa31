// What a key costs on a page that has grown long, against the same page while it is short: by the processor's time, which
// other programs don't change.

import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession, Page } from 'puppeteer-core'
import { Application } from '../e2e/running-application.ts'
import { type Services, startServices } from '../local-services/index.ts'
import type { Figure } from './figure.ts'
import { openWorkspace } from './open-workspace.ts'

const SHORT = 5
const LONG = 100
const KEYS = '12345'

/** Milliseconds for which the page's own thread has worked since. */
const workMeter = async (page: Page): Promise<() => Promise<number>> => {
  const session: CDPSession = await page.createCDPSession()
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const total = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN)
  }
  let last = await total()
  return async () => {
    const before = last
    last = await total()
    return last - before
  }
}

const atRest = (page: Page): Promise<void> =>
  page.evaluate(() => new Promise<void>(resolve => requestIdleCallback(() => setTimeout(resolve, 100))))

const workOfKey = async (page: Page, work: () => Promise<number>): Promise<number> => {
  // The first key prepares what the others use.
  await page.keyboard.press('1')
  await atRest(page)
  await work()
  for (const key of KEYS) {
    await page.keyboard.type(key)
    await atRest(page)
  }
  return (await work()) / KEYS.length
}

/** Gives a draft so many lines. */
const draftOf = ({ book }: Services, count: number): string => {
  const sale = book.sales.find(one => one.draft && one.companyId === book.companies[0]?.id)
  const [line] = sale?.lines ?? []
  if (!sale || !line) throw new Error('There is no draft')
  sale.lines = Array.from({ length: count }, (_, place) => ({ ...line, id: 1_000_000 + place, key: `line-${place}` }))
  return sale.key
}

const keyInInvoice = async (page: Page, services: Services, work: () => Promise<number>, lines: number) => {
  await page.evaluate(`location.hash = '/sales/${draftOf(services, lines)}/edit'`)
  await page.waitForFunction(
    count => document.querySelectorAll('[role=row] [aria-label^=Remove]').length === count,
    {},
    lines,
  )
  await pause(1_000)
  await page.evaluate(() => document.querySelector<HTMLInputElement>('[role=row] input')?.select())
  const cost = await workOfKey(page, work)
  await page.evaluate(`location.hash = '/'`)
  await pause(1_000)
  return cost
}

export const drawingFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  const application = new Application({ services })
  try {
    await application.start()
    const { page } = application
    await openWorkspace(application, services, 'erpnext', 'ines')
    const work = await workMeter(page)
    const short = await keyInInvoice(page, services, work, SHORT)
    const long = await keyInInvoice(page, services, work, LONG)
    return [
      { name: `work of a key in an invoice of ${LONG} lines`, value: long, unit: 'ms' },
      { name: `the same, against one of ${SHORT}`, value: long / short, unit: '×', limit: 2 },
    ]
  } finally {
    await application.close()
    await services.stop()
  }
}
