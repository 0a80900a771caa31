// How soon the dashboard shows its stored figures when it is opened for the first time since the start, and whether
// anything moves when the fresh ones come.

import { Application } from '../e2e/running-application.ts'
import { startServices } from '../local-services/index.ts'
import { type Figure, median } from './figure.ts'
import { openWorkspace } from './open-workspace.ts'

/**
 * An odd number, so the median is the fifth of nine sorted times.
 */
const ROUNDS = 9

export const dashboardFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  const application = new Application({ services })
  try {
    await application.start()
    const { page } = application
    const { switches } = services
    await openWorkspace(application, services, 'erpnext', 'ines')
    await page.locator('::-p-text(Live data)').wait()

    // The store is full: each snapshot in it costs time, whichever is wanted.
    await application.onScreen(async orvanta => {
      // The Swedish locale writes the local date as 2025-03-17, and its first eight characters
      // with 01 give 2025-03-01. The filters have to be those under which the dashboard stored its
      // figures, or the reading finds nothing.
      const day = new Date().toLocaleDateString('sv')
      const filters = { preset: 'this_month', from: `${day.slice(0, 8)}01`, to: day } as const
      const stored = await orvanta.dashboardCache.read(filters)
      if (!stored) throw new Error('Nothing was stored')
      // Adds 47 snapshots to the one already stored, 48 in all. They differ in the customer alone.
      for (let customer = 1; customer < 48; customer++)
        await orvanta.dashboardCache.write({ ...stored.snapshot, filters: { ...filters, customer: String(customer) } })
    })
    // Holds the fresh figures back for half a second, so that the stored ones stand on the screen
    // alone for a while.
    switches.fault({ path: 'orvanta.desktop_api.dashboard', delay: 500, times: 0 })
    const times: number[] = []
    const shifts: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      // The reload takes place on another page, so the dashboard is first opened under the clock.
      await page.evaluate(() => {
        location.hash = '#/settings'
      })
      await page.reload()
      await page.locator('::-p-text(readable companies)').wait()
      const { time, shift } = await page.evaluate(async () => {
        const frame = () => new Promise(requestAnimationFrame)
        const shows = (text: string) => document.querySelector('main')?.textContent?.includes(text)
        // Less than 10 ms left in an idle period counts as busy.
        const isBusy = () => new Promise(resolve => requestIdleCallback(idle => resolve(idle.timeRemaining() < 10)))
        while (await isBusy());
        const begun = performance.now()
        location.hash = '#/'
        while (!shows('Updating…')) await frame()
        // A frame's callback runs before its painting. The callback of the next frame shows that
        // the stored figures have been painted.
        await frame()
        const time = performance.now() - begun
        let shift = 0
        // Starts after the stored figures are up, so their own appearance is not counted as a
        // shift.
        new PerformanceObserver(list => {
          for (const entry of list.getEntries()) shift += (entry as PerformanceEntry & { value: number }).value
        }).observe({ type: 'layout-shift' })
        while (!shows('Live data')) await frame()
        // Late shifts still reach the observer before the sum is returned.
        while (await isBusy());
        await frame()
        return { time, shift }
      })
      times.push(time)
      shifts.push(shift)
    }
    return [
      { name: 'stored dashboard on screen after its page is opened', value: median(times), unit: 'ms', limit: 150 },
      { name: 'what moves when the fresh figures come', value: Math.max(...shifts), unit: '', limit: 0.01 },
    ]
  } finally {
    await application.close()
    await services.stop()
  }
}
