// The frame around every page, for accounts of both back ends.

import { beforeAll, beforeEach, expect, it } from 'vitest'
import type { Services } from '../local-services/index.ts'
import { settings } from '../shared/settings.ts'
import { type Application, launch, serve, until } from './harness.ts'
import { button, signedInAs, signIn } from './sign-in-page.ts'

let services: Services

beforeAll(async () => {
  services = await serve({ today: '2026-03-31' })
})
beforeEach(() => services.switches.reset())

const start = async (fullName: string, workspace?: string, using = services) => {
  const application = await launch({ services: using })
  const username = fullName.split(' ')[0]?.toLowerCase() ?? ''
  await signIn(application, { username, password: using.password, workspace })
  await signedInAs(application, fullName)
  return application
}

const shows = ({ page }: Application, text: string) => page.locator(`::-p-text(${text})`).wait()
const pathOf = ({ page }: Application) => page.evaluate<[], () => string>('location.hash.slice(1)' as never)
const isAt = (application: Application, path: RegExp) =>
  until(`the path ${path}`, async () => path.test(await pathOf(application)))

const press = async ({ page }: Application, ...keys: string[]) => {
  for (const key of keys) {
    const [letter, held] = key.split('+').reverse() as ['F', 'Control' | undefined]
    if (held) await page.keyboard.down(held)
    await page.keyboard.press(letter)
    if (held) await page.keyboard.up(held)
  }
}

const entries = ({ page }: Application) => page.$$eval('nav a', links => links.map(link => link.ariaLabel ?? ''))
const lastAsked = (path: string) => services.switches.requests().findLast(request => request.path.endsWith(path))

const every = ['Sales', 'Purchases', 'Expenses', 'Projects', 'Wallet', 'Inventory', 'Contacts', 'Files', 'Settings']

it.each([
  ['Vyn POS', 'Mara Lindqvist', undefined, ['Dashboard', ...every, 'Outbox']],
  ['Vyn POS', 'Tomas Reyes', undefined, ['Dashboard', 'Sales', 'Inventory', 'Contacts', 'Files', 'Outbox']],
  [
    'a Vyn Enterprise workspace',
    'Mara Lindqvist',
    'acme',
    ['Dashboard', 'Activity', 'Sales', 'Reports', ...every.slice(1, -1), 'Approvals', 'Settings', 'Outbox'],
  ],
])('offers at %s what %s may open, and every entry leads to its page', async (_, fullName, workspace, names) => {
  const application = await start(fullName, workspace)
  const { page, log } = application
  await until('the files', async () => (await entries(application)).includes('Files'))
  expect(await entries(application)).toEqual(names)
  for (const name of names) {
    await page.locator(`nav a[aria-label="${name}"]`).click()
    await page.locator(`nav a[aria-label="${name}"][aria-current="page"]`).wait()
    await page.locator('main:not(:empty)').wait()
    expect(await page.$$('main [role=alert]')).toEqual([])
  }
  expect(log.filter(record => record.level === 'error')).toEqual([])
})

it.each([
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
])('leads at %s by keyboard alone to records, new forms and help', async (_, workspace) => {
  const application = await start('Mara Lindqvist', workspace)
  const { page } = application
  await button(page, 'Filters').click()
  await press(application, 'Control+F')
  await shows(application, 'Type at least two characters')
  // The search is in front of the menu that was open, so a click reaches it.
  await page.locator('[placeholder^="Search business records"]').click()
  await page.keyboard.type('glass lily')
  await until('the answer', () =>
    services.switches.requests().some(({ query, status }) => status && Object.values(query).includes('glass lily')),
  )
  await page.locator('[role=option][aria-selected=true]').wait()
  await press(application, 'Enter')
  await isAt(application, /^\/contacts\/\w+\/[^/]+$/)

  await press(application, 'Control+K')
  await page.locator('::-p-aria([name="What do you want to create?"])').wait()
  await page.keyboard.type('prod')
  await press(application, 'Enter')
  await isAt(application, /^\/inventory\/new$/)

  await page.focus('header [aria-label="Help"]')
  await press(application, 'Enter')
  await shows(application, 'Keyboard shortcuts')
  await press(application, 'End', 'Enter')
  await until('the help center', () => application.system.calls.openUrl.includes(settings.helpCenter))
})

it('returns from a record to the same place in its list, with the focus on its row', async () => {
  const application = await start('Mara Lindqvist', 'acme', await serve())
  const { page } = application
  await page.locator('nav a[aria-label="Sales"]').click()
  await button(page, 'Filters').click()
  await button(page, 'Last 30 days').click()
  await press(application, 'Escape')
  await page.locator('::-p-aria([name="Paid"][role="tab"])').click()
  await until('a long list', () => page.$$eval('main [role=row]', rows => rows.length > 12))
  const place = () =>
    page.evaluate<[], () => unknown[]>(
      `[
      document.querySelector('main').scrollTop,
      document.activeElement.ariaLabel,
      document.querySelector('[role=tab][aria-selected=true]').textContent,
    ]` as never,
    )

  await page.evaluate(`document.querySelector('main').scrollTop = 500`)
  // A click beside the row's controls, on its date.
  await page.locator('main [role=row][data-index="9"] > :nth-child(2)').click()
  await page.locator('[role=dialog] [aria-label="Close details"]').wait()
  await press(application, 'Escape')
  await isAt(application, /^\/sales\/invoices$/)
  expect(await place()).toEqual([500, expect.stringMatching(/^Open sales invoice/), 'Paid'])
})

it('lets clicks through to the page while a layer is closing', async () => {
  const application = await start('Mara Lindqvist')
  const { page } = application
  const layers = {
    'the command palette': () => press(application, 'Control+K'),
    'the help menu': () => page.locator('header [aria-label="Help"]').click(),
    'the scope selector': () => page.locator('[aria-label="Location scope"]').click(),
  }
  await page.locator('nav a[aria-label="Sales"]').click()
  await shows(application, 'Sales invoices')
  for (const [name, open] of Object.entries(layers)) {
    await open()
    await page.locator('[data-open]:is([role=dialog], [role=menu], [role=listbox])').wait()
    await page.keyboard.press('Escape')
    const reached = await page.evaluate<[], () => Promise<string[]>>(
      `(async () => {
      const seen = []
      while (seen.length === 0 || document.querySelector('[data-ending-style]')) {
        await new Promise(requestAnimationFrame)
        const { width, height } = document.documentElement.getBoundingClientRect()
        for (const x of [0.3, 0.8]) seen.push(document.elementFromPoint(width * x, height / 2)?.closest('main, [data-closed]')?.tagName)
      }
      return [...new Set(seen)]
    })()` as never,
    )
    expect(reached, name).toEqual(['MAIN'])
  }
})

it.each([
  ['Vyn POS', undefined, 'Location scope', 'Marina Shop', '/dashboard', 'location_id'],
  ['a Vyn Enterprise workspace', 'acme', 'Business scope', 'Wadi Lantern Supplies', 'api.dashboard', 'company'],
])('asks %s for the part of the business and the period chosen', async (_, workspace, label, name, path, part) => {
  const application = await start('Mara Lindqvist', workspace)
  const { page } = application
  const asked = (key: string) => lastAsked(path)?.query[key] ?? ''
  await page.locator(`[aria-label="${label}"]`).click()
  await page.locator(`::-p-aria([name="${name}"][role="option"])`).click()
  await until(name, () => asked(part))
  const thisMonth = asked('from')
  await button(page, 'Filters').click()
  await button(page, 'Last month').click()
  await until('the last month', () => asked('to') < thisMonth && asked(part))
})

it('lists the companies, finds one, and gets over a broken connection and a reload', async () => {
  const application = await start('Mara Lindqvist', 'acme')
  const { page } = application
  services.switches.fault({ path: 'orvanta.desktop_api.list_records', status: 500, times: 0 })
  await page.locator('nav a[aria-label="Settings"]').click()
  await button(page, 'Try again').wait()
  services.switches.clearFaults()
  await button(page, 'Try again').click()
  await shows(application, '2 readable companies')

  await page.locator('::-p-aria([name="Search companies"])').fill('wadi')
  await shows(application, '1 readable companies')
  expect(lastAsked('list_records')?.query).toMatchObject({ domain: 'settings', search: 'wadi', page: '1' })
  await page.locator('::-p-aria([name="View company Wadi Lantern Supplies"])').click()
  await isAt(application, /^\/settings\/Wadi%20Lantern%20Supplies$/)

  await page.reload()
  await signedInAs(application, 'Mara Lindqvist')
  await isAt(application, /^\/settings\/Wadi%20Lantern%20Supplies$/)
})

it('sends an account away from what it may not open, and tells when its session has expired', async () => {
  const application = await start('Tomas Reyes')
  const { page } = application
  await page.evaluate("location.hash = '#/settings'")
  await isAt(application, /^\/$/)
  services.switches.endTokens('tomas', 'all')
  await press(application, 'Control+F')
  await page.keyboard.type('lamp')
  await shows(application, 'Your Orvanta session has expired. Please sign in again.')
  await signIn(application, { username: 'tomas', password: services.password })
  await signedInAs(application, 'Tomas Reyes')
})
