import type { Page } from 'puppeteer-core'
import { until } from './running-application.ts'

/** Scrolls through the list, which draws only what is in view, and gathers its rows in their order. */
export const rowsOf = async (page: Page, cellsOf: number[]): Promise<string[]> => {
  const rows = new Map<number, string>()
  await page.$eval('main', area => area.scrollTo(0, 0))
  await until('the whole list', async () => {
    const found = await page.$$eval(
      'main [role=rowgroup] [role=row]',
      (all, places) =>
        all.map(row => [Number(row.ariaRowIndex), places.map(at => row.children[at]?.textContent).join(' ')] as const),
      cellsOf,
    )
    for (const [index, text] of found) rows.set(index, text)
    return page.$eval('main', async area => {
      const end = area.scrollTop + area.clientHeight >= area.scrollHeight - 1
      const isWhole = end && / loaded$|Page \d+ of/.test(area.textContent ?? '')
      area.scrollBy(0, 600)
      // The rows follow in the next frame.
      await new Promise(requestAnimationFrame)
      return isWhole
    })
  })
  return [...rows].sort(([one], [other]) => one - other).map(([, text]) => text)
}
