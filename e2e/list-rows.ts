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
    return page.$eval('main', area => {
      const end = area.scrollTop + area.clientHeight >= area.scrollHeight - 1
      area.scrollBy(0, 600)
      return end && / loaded$|Page \d+ of/.test(area.textContent ?? '')
    })
  })
  return [...rows].sort(([one], [other]) => one - other).map(([, text]) => text)
}
