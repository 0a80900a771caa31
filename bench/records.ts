// How a long list follows the hand, and how quickly a record opens that was read before.

import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { Application } from '../e2e/running-application.ts'
import { startServices } from '../local-services/index.ts'
import { type Figure, median, milliseconds } from './figure.ts'
import { NO_FRAME_DROPPED_MS } from './frames.ts'
import { openWorkspace } from './open-workspace.ts'

const RECORDS = 10_000
const ROUNDS = 5

/** The longest time between two frames while the list is scrolled, first as with a wheel, then in leaps. */
const longestFrame = (page: Page): Promise<number> =>
  page.$eval(
    'main',
    area =>
      new Promise<number>(resolve => {
        area.scrollTop = 0
        let [last, most, frames] = [0, 0, 0]
        const frame = (now: number) => {
          if (last) most = Math.max(most, now - last)
          last = now
          area.scrollTop += frames < 120 ? 90 : 5_000
          if (frames++ < 200) requestAnimationFrame(frame)
          else resolve(most)
        }
        requestAnimationFrame(frame)
      }),
  )

/** From the click on the first row until its panel has been painted with the record. */
const openingTime = async (page: Page): Promise<number> => {
  const time = await page.evaluate(
    () =>
      new Promise<number>(resolve => {
        const begun = performance.now()
        document.querySelector<HTMLElement>('main [role=rowgroup] button')?.click()
        const look = () =>
          document.querySelector('[role=dialog] dl')
            ? // What is asked for in a frame comes after its painting.
              requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)))
            : setTimeout(look)
        look()
      }),
  )
  await page.keyboard.press('Escape')
  await page.waitForSelector('[role=dialog]', { hidden: true })
  // The list behind it has settled.
  await pause(300)
  return time
}

export const recordFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  const application = new Application({ services })
  try {
    await application.start()
    const { page } = application
    await openWorkspace(application, services, 'erpnext', 'ines')
    await page.evaluate(`location.hash = '/sales/invoices'`)
    await page.waitForSelector('main [role=rowgroup] button')
    const openings: number[] = []
    for (let round = 0; round <= ROUNDS; round++) openings.push(await openingTime(page))

    services.switches.fault({
      path: 'orvanta.desktop_api.list_records',
      times: 0,
      status: 200,
      body: {
        message: {
          records: Array.from({ length: RECORDS }, (_, index) => ({
            id: `SINV-${index}`,
            title: `Customer ${index}`,
            subtitle: '',
            date: '2026-03-01',
            status: 'Paid',
            amount: index,
            currency: 'AED',
            metadata: { email: `customer-${index}@mail.test` },
          })),
          total: RECORDS,
          page: 1,
          pageSize: RECORDS,
        },
      },
    })
    await page.locator('[role=tab] ::-p-text(Paid)').click()
    await page.locator(`::-p-text(${RECORDS} permission-visible invoices)`).wait()
    const frames: number[] = []
    for (let round = 0; round < ROUNDS; round++) frames.push(await longestFrame(page))
    return [
      // The first one reads it.
      ...milliseconds({ 'opening of a record that was read before': median(openings.slice(1)) }, 50),
      ...milliseconds({ [`longest frame while ${RECORDS} records are scrolled`]: median(frames) }, NO_FRAME_DROPPED_MS),
    ]
  } finally {
    await application.close()
    await services.stop()
  }
}
