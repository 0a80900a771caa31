// Sessions are renewed while somebody works, and nobody should notice.

import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, field, go, shows } from './page-steps.ts'

const services = await serve({ today: new Date().toLocaleDateString('sv') })

/** Waits for a renewal, and until what is on the page was read again after it. */
const renewed = async (read: string) => {
  // Only requests after this point count, so an earlier renewal can't satisfy the wait.
  const before = services.switches.requests().length
  await until(`another ${read} after a renewal`, () => {
    const since = services.switches.requests().slice(before)
    // The position matters: in list, renewal, list, only the second list counts. Without a renewal
    // the index is -1, which must be ruled out first, since `slice(-1)` would look at the last
    // request.
    const renewal = since.findIndex(({ path }) => path.endsWith('refresh_device_session'))
    return renewal >= 0 && since.slice(renewal).some(({ path, status }) => path.endsWith(read) && status === 200)
  })
}
const scrolled = (page: Page) => page.$eval('main', area => area.scrollTop)

it('a renewed session leaves open folders, dialogs, lists and mail as they are', async () => {
  // Set before signing in, and short enough that renewals happen while the test waits for them.
  services.switches.setLifetimes({ workspaceDevice: 8 })
  const { page } = await launchSignedIn(services, { workspace: 'acme' })

  await go(page, '/files')
  await button(page, 'Contracts').click()
  await button(page, 'New folder').click()
  // Typed but never submitted, so the text exists only in the open dialog and would be lost if the
  // renewal built it anew.
  await field(page, 'Folder name').fill('Leases')
  await renewed('desktop_files.list')
  expect(await page.$eval('[role=dialog] input', input => (input as HTMLInputElement).value)).toBe('Leases')
  await page.keyboard.press('Escape')
  await shows(page, 'Contracts')

  await go(page, '/sales/invoices')
  await button(page, 'Filters').click()
  await button(page, 'Last 30 days').click()
  await page.keyboard.press('Escape')
  await page.locator('main [role=row]').wait()
  // Each try scrolls another 2,000 pixels, so passing 3,000 takes at least two, and more while the
  // list is still too short to scroll.
  await until('a long way down', async () => {
    await page.$eval('main', area => area.scrollBy(0, 2_000))
    return (await scrolled(page)) > 3_000
  })
  const place = await scrolled(page)
  await renewed('list_records')
  expect(await scrolled(page)).toBe(place)

  // What can be done with a record is read again too, and nothing blinks for it.
  await go(page, `/sales/${services.book.sales.findLast(sale => sale.draft)?.key}`)
  // The observer may start only once the button is there, or the first loading would be recorded
  // as a change.
  await button(page, 'Delete invoice').wait()
  // Keeps the text of whatever changed, so a failure tells what blinked. Changes to attributes
  // alone are not recorded.
  await page.evaluate(`
    window.changes = []
    new MutationObserver(all => window.changes.push(...all.map(({ target }) => target.textContent)))
      .observe(document.body, { subtree: true, childList: true, characterData: true })`)
  await renewed('sales_invoice_draft')
  expect(await page.evaluate('window.changes')).toEqual([])
  await page.keyboard.press('Escape')

  await go(page, '/outbox')
  await button(page, 'Communications').click()
  await button(page, 'Load more history').click()
  const mail = 'section[aria-label="Communication history"] li'
  const count = () => page.$$eval(mail, all => all.length)
  // More than 50 entries means that older history has been added to the first page.
  await until('more than one page', async () => (await count()) > 50)
  const listed = await count()
  await page.locator(`${mail} > button`).click()
  await page.locator(`${mail} > button[aria-expanded=true]`).wait()
  await renewed('/communications')
  // A list that fell back to its first page would be shorter, and a rebuilt one would have closed
  // the opened message.
  expect([await count(), await page.$$eval(`${mail} > button[aria-expanded=true]`, all => all.length)]).toEqual([
    listed,
    1,
  ])
})

it.each([
  ['without a word', ''],
  ['in the service’s own words', undefined],
])('an assistant that refuses its chats %s is asked ever more rarely', async (_how, body) => {
  services.switches.reset()
  services.switches.fault({ path: '/vyn-ai/*', status: 401, body, times: 0 })
  await launchSignedIn(services, { workspace: 'acme' })
  const requests = () => services.switches.requests()
  const isRefused = ({ path }: { path: string }) => path.endsWith('/vyn-ai/chats')
  await until('some refusals', () => requests().filter(isRefused).length >= 4)
  // Counts all requests from the first refusal on, not just the refused ones. Twelve within four
  // seconds are 3 a second and pass; retrying without a pause would exceed 10.
  const since = requests().slice(requests().findIndex(isRefused))
  const seconds = (Date.parse(`${since.at(-1)?.at}`) - Date.parse(`${since[0]?.at}`)) / 1_000
  expect(since.length / seconds).toBeLessThan(10)
  // Each new proof has the screens and the live connection begin anew.
  expect(since.filter(({ path }) => path.endsWith('/auth/refresh')).length).toBeLessThan(2)
})
