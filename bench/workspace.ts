// How quickly the signed-in workspace follows the hand: a page after a click, the screen while somebody types.

import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { Application } from '../e2e/running-application.ts'
import { startServices } from '../local-services/index.ts'
import { type Figure, median, milliseconds } from './figure.ts'
import { longestFrame, NO_FRAME_DROPPED_MS } from './frames.ts'
import { openWorkspace } from './open-workspace.ts'

const ROUNDS = 5
const RESULTS = 1_000
const KEY_EVERY_MS = 80

/** From the click until the browser has painted what it led to. */
const clickToPaint = (page: Page, name: string): Promise<number> =>
  page.evaluate(
    entry =>
      new Promise<number>(resolve => {
        const begun = performance.now()
        document.querySelector<HTMLElement>(`nav a[aria-label="${entry}"]`)?.click()
        // What is asked for in a frame comes after its painting.
        requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)))
      }),
    name,
  )

const routeChange = async (page: Page): Promise<number> => {
  const names = await page.$$eval('nav a', links => links.map(link => link.ariaLabel ?? ''))
  for (const name of names) {
    await clickToPaint(page, name)
    // Its data arrive.
    await pause(500)
  }
  const times = names.map((): number[] => [])
  for (let round = 0; round < ROUNDS; round++) {
    for (const [at, name] of names.entries()) {
      times[at]?.push(await clickToPaint(page, name))
      await pause(50)
    }
  }
  return Math.max(...times.map(median))
}

/** The longest time between two frames while texts are typed quickly into the dialog that a shortcut opens. */
const longestFrameWhileTyping = async (page: Page, shortcut: 'F' | 'K', texts: string[]): Promise<number> => {
  const longest: number[] = []
  for (const text of texts) {
    await page.keyboard.down('Control')
    await page.keyboard.press(shortcut)
    await page.keyboard.up('Control')
    await page.locator('input[role=combobox]').wait()
    const typing = longestFrame(page, text.length * KEY_EVERY_MS)
    await page.keyboard.type(text, { delay: KEY_EVERY_MS })
    longest.push(await typing)
    await page.keyboard.press('Escape')
    await page.waitForSelector('input[role=combobox]', { hidden: true })
  }
  return median(longest)
}

export const workspaceFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  const application = new Application({ services })
  try {
    services.switches.fault({
      path: 'orvanta.desktop_api.global_search',
      times: 0,
      status: 200,
      body: {
        message: Array.from({ length: RESULTS }, (_, id) => ({
          id: `ITEM-${id}`,
          domain: 'inventory',
          doctype: 'Item',
          title: `Lamp ${id}`,
          subtitle: `L-${id}`,
        })),
      },
    })
    await application.start()
    const { page } = application
    // With several currencies the dashboard would ask for a company first.
    await openWorkspace(application, services, 'erpnext', 'ines')
    return [
      ...milliseconds({ 'change to a loaded page': await routeChange(page) }, 100),
      ...milliseconds(
        {
          [`longest frame while typing in the search, with ${RESULTS} results`]: await longestFrameWhileTyping(
            page,
            'F',
            ['lamps in', 'oak desk', 'green chair', 'tea table', 'rugs'],
          ),
          'longest frame while typing in the palette': await longestFrameWhileTyping(page, 'K', [
            'new product',
            'customer',
            'expense',
            'sales',
            'chat',
          ]),
        },
        NO_FRAME_DROPPED_MS,
      ),
    ]
  } finally {
    await application.close()
    await services.stop()
  }
}
