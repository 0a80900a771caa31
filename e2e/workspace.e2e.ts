// The frame around every page, for accounts of both back ends.

import { beforeEach, expect, it } from 'vitest'
import { settings } from '../shared/settings.ts'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { button, go, press, shows } from './page-steps.ts'
import { signedInAs, signIn } from './sign-in-page.ts'

/**
 * A fixed day keeps the periods apart whenever the tests run: seen from 2026-03-31, the last month
 * is February.
 */
const services = await serve({ today: '2026-03-31' })
beforeEach(() => services.switches.reset())

/**
 * The route stands in the hash: '#/sales/invoices' gives '/sales/invoices'. The expression is text
 * because it runs in the page.
 */
const pathOf = ({ page }: Application) => page.evaluate<[], () => string>('location.hash.slice(1)' as never)
const isAt = (application: Application, path: RegExp) =>
  until(`the path ${path}`, async () => path.test(await pathOf(application)))

/**
 * A link without a label stays in the list as an empty name, so the comparison with the expected
 * names would fail on it.
 */
const entries = ({ page }: Application) => page.$$eval('nav a', links => links.map(link => link.ariaLabel ?? ''))
/**
 * The latest request wins, and there is none before the page has asked. Callers therefore wait, or
 * allow for undefined.
 */
const lastAsked = (path: string) => services.switches.requests().findLast(request => request.path.endsWith(path))

/**
 * The order is that of the navigation. The workspace's row takes slice(1, -1), Purchases to Files,
 * because it has Reports after Sales and Approvals before Settings.
 */
const every = ['Sales', 'Purchases', 'Expenses', 'Projects', 'Wallet', 'Inventory', 'Contacts', 'Files', 'Settings']

it.each([
  ['Vyn POS', 'Mara Lindqvist', undefined, ['Dashboard', ...every, 'Outbox']],
  ['Vyn POS', 'Tomas Reyes', undefined, ['Dashboard', 'Sales', 'Inventory', 'Contacts', 'Outbox']],
  [
    'a Vyn Enterprise workspace',
    'Mara Lindqvist',
    'acme',
    ['Dashboard', 'Activity', 'Sales', 'Reports', ...every.slice(1, -1), 'Approvals', 'Settings', 'Outbox'],
  ],
])('offers at %s what %s may open, and every entry leads to its page', async (_, fullName, workspace, names) => {
  const application = await launchSignedIn(services, { fullName, workspace })
  const { page, log } = application
  // Whether there are files is known a little later.
  await expect.poll(() => entries(application), { timeout: 15_000 }).toEqual(names)
  // Waits first for the entry to become the current one and then for content in main. Looking for
  // alerts any sooner would judge the page before or an empty one.
  for (const name of names) {
    await page.locator(`nav a[aria-label="${name}"]`).click()
    await page.locator(`nav a[aria-label="${name}"][aria-current="page"]`).wait()
    await page.locator('main:not(:empty)').wait()
    expect(await page.$$('main [role=alert]')).toEqual([])
  }
  // Catches failures that the pages did not show.
  expect(log.filter(record => record.level === 'error')).toEqual([])
})

it.each([
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
])('leads at %s by keyboard alone to records, new forms and help', async (_, workspace) => {
  const application = await launchSignedIn(services, { workspace })
  const { page } = application
  // Leaves a menu open on purpose, to see that the search opens in front of it.
  await button(page, 'Filters').click()
  await press(application.page, 'Control+F')
  await shows(application.page, 'Type at least two characters')
  // The search is in front of the menu that was open, so a click reaches it.
  await page.locator('[placeholder^="Search business records"]').click()
  await page.keyboard.type('glass lily')
  // A status is there once the request is answered. The words are looked for among all values of
  // the query, so the name of the parameter does not matter.
  await until('the answer', () =>
    services.switches.requests().some(({ query, status }) => status && Object.values(query).includes('glass lily')),
  )
  // Enter opens the selected option, so one must be selected first.
  await page.locator('[role=option][aria-selected=true]').wait()
  await press(application.page, 'Enter')
  await isAt(application, /^\/contacts\/\w+\/[^/]+$/)

  await press(application.page, 'Control+K')
  // Keys typed before the field has the focus would go elsewhere.
  await page.locator('[aria-label="What do you want to create?"]:focus').wait()
  await page.keyboard.type('prod')
  await press(application.page, 'Enter')
  await isAt(application, /^\/inventory\/new$/)
  // The form takes the focus as soon as it is there.
  await page.locator('main input:focus').wait()

  await page.focus('header [aria-label="Help"]')
  await press(application.page, 'Enter')
  await page.locator('[role=menuitem]:focus').wait()
  await press(application.page, 'End')
  // Enter acts on the focused item, so the focus must have arrived at the last one before it is
  // pressed.
  await page.locator('[role=menuitem]:last-of-type:focus').wait()
  await press(application.page, 'Enter')
  await until('the help center', () => application.system.calls.openUrl.includes(settings.helpCenter))
})

it('returns from a record to the same place in its list, with the focus on its row', async () => {
  // These services belong to this test alone, and the reset before each test does not touch them.
  const application = await launchSignedIn(await serve(), { workspace: 'acme' })
  const { page } = application
  await page.locator('nav a[aria-label="Sales"]').click()
  await button(page, 'Filters').click()
  await button(page, 'Last 30 days').click()
  await press(application.page, 'Escape')
  await page.locator('::-p-aria([name="Paid"][role="tab"])').click()
  // The list must be long enough to scroll by 500 and to have a row with index 9.
  await until('a long list', () => page.$$eval('main [role=row]', rows => rows.length > 12))
  // Three things make up the place: how far main is scrolled, the label of the focused element and
  // the text of the selected tab.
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
  // The sheet has taken the focus by now, so Escape reaches it and the focus has to find its way
  // back.
  await page.locator('[role=dialog] [aria-label="Close details"]:focus').wait()
  await press(application.page, 'Escape')
  await isAt(application, /^\/sales\/invoices$/)
  expect(await place()).toEqual([500, expect.stringMatching(/^Open sales invoice/), 'Paid'])
})

it('scrolls a wide list sideways in a zoomed window, but never its page', async () => {
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  // 720 by 470 at a factor of 2 is what a window of 1440 by 940 offers at a zoom of 200 percent.
  await page.setViewport({ width: 720, height: 470, deviceScaleFactor: 2 })
  await go(page, '/inventory/products')
  // Rows must be there first, as an empty list would have nothing to overflow with.
  await page.locator('main [role=row][data-index="1"]').wait()
  // A difference of 0 means that main has nothing to scroll sideways; the wide list has to do that
  // within itself.
  expect(await page.$eval('main', ({ scrollWidth, clientWidth }) => scrollWidth - clientWidth)).toBe(0)
})

it('cuts no title in a zoomed window, and a long name before what stands beside it', async () => {
  const application = await launchSignedIn(services, { workspace: 'acme' })
  const { page } = application
  const name = 'Quarterly statements and supplier contracts of the last year'
  await application.onScreen((orvanta, name) => orvanta.files?.createFolder({ name, parent: 'Home' }), name)
  await page.setViewport({ width: 1100, height: 720 })
  await go(page, '/files')
  await button(page, name).click()
  // The title holds the whole name even where the visible text is cut, so the folder can be found
  // by it.
  const folder = await page.locator(`[aria-current][title="${name}"]`).waitHandle()
  const search = await page.$eval('main input[placeholder^="Search files"]', one => one.getBoundingClientRect().left)
  // The right edge of the name must end before the left edge of the search field, or the two would
  // overlap.
  expect(await folder.evaluate(one => one.getBoundingClientRect().right)).toBeLessThan(search)

  await page.setViewport({ width: 720, height: 470, deviceScaleFactor: 2 })
  await go(page, '/expenses/new')
  await shows(page, 'Enter an amount for expense 1 to continue.')
  const title = await page.locator('main h2').waitHandle()
  // Text that is cut is wider than its box, so scrollWidth would exceed clientWidth. 0 means that
  // the title fits.
  expect(await title.evaluate(one => [one.textContent, one.scrollWidth - one.clientWidth])).toEqual(['New Expense', 0])
})

it.each([
  ['a record', '/contacts/customers', 'View customer', 'Open full page'],
  ['a sheet', '/inventory/products', 'Options for', 'View product'],
])('keeps %s open that was opened by a double click', async (_, path, name, within) => {
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  await go(page, path)
  // The label begins with this text and goes on with the name of the row, so the first row that
  // matches is taken.
  const opener = await page.locator(`main [aria-label^="${name}"]`).waitHandle()
  // Not on a link, which a row may have in its middle.
  await opener.click({ count: 2, delay: 60, offset: { x: 8, y: 8 } })
  // The button is within what the first click opened. It can be pressed only if the second click
  // has not closed that again.
  await button(page, within).click()
})

it('lets clicks through to the page while a layer is closing', async () => {
  const application = await launchSignedIn(services)
  const { page } = application
  const layers = {
    'the command palette': () => press(application.page, 'Control+K'),
    'the help menu': () => page.locator('header [aria-label="Help"]').click(),
    'the scope selector': () => page.locator('[aria-label="Location scope"]').click(),
  }
  await page.locator('nav a[aria-label="Sales"]').click()
  await shows(application.page, 'Sales invoices')
  for (const [name, open] of Object.entries(layers)) {
    await open()
    // Escape pressed before the layer is open would have nothing to close.
    await page.locator('[data-open]:is([role=dialog], [role=menu], [role=listbox])').wait()
    await page.keyboard.press('Escape')
    // In each frame of the closing, and at least once, asks what lies at 30 and 80 percent of the
    // width, at half the height. A closing layer that still takes clicks is found as [data-closed]
    // and adds its own tag. The set drops repetitions, so ['MAIN'] means that every sample met the
    // page.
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

// After the workspace each row gives the label of the selector, the option to choose, the end of
// the path asked and the query key that carries the choice.
it.each([
  ['Vyn POS', undefined, 'Location scope', 'Marina Shop', '/dashboard', 'location_id'],
  ['a Vyn Enterprise workspace', 'acme', 'Business scope', 'Wadi Lantern Supplies', 'api.dashboard', 'company'],
])('asks %s for the part of the business and the period chosen', async (_, workspace, label, name, path, part) => {
  const application = await launchSignedIn(services, { workspace })
  const { page } = application
  // Without a request or a key this is an empty string, which keeps until() waiting.
  const asked = (key: string) => lastAsked(path)?.query[key] ?? ''
  await page.locator(`[aria-label="${label}"]`).click()
  await page.locator(`::-p-aria([name="${name}"][role="option"])`).click()
  await until(name, () => asked(part))
  const thisMonth = asked('from')
  await button(page, 'Filters').click()
  await button(page, 'Last month').click()
  // Dates written year first can be compared as text: '2026-02-28' < '2026-03-01'. The part is
  // checked as well, since choosing a period must not lose it.
  await until('the last month', () => asked('to') < thisMonth && asked(part))
})

it('lists the companies, finds one, and gets over a broken connection and a reload', async () => {
  const application = await launchSignedIn(services, { workspace: 'acme' })
  const { page } = application
  // The fault stays until clearFaults, so that retries of the application's own cannot get past it
  // before the button is there.
  services.switches.fault({ path: 'orvanta.desktop_api.list_records', status: 500, times: 0 })
  await page.locator('nav a[aria-label="Settings"]').click()
  await button(page, 'Try again').wait()
  services.switches.clearFaults()
  await button(page, 'Try again').click()
  await shows(application.page, '2 readable companies')

  await page.locator('::-p-aria([name="Search companies"])').fill('wadi')
  // Where the typing was held up, a part of the word has been looked for first.
  await until('the search', () => lastAsked('list_records')?.query.search === 'wadi')
  await shows(application.page, '1 readable companies')
  // A search starts from the first page and keeps to its domain.
  expect(lastAsked('list_records')?.query).toMatchObject({ domain: 'settings', search: 'wadi', page: '1' })
  await page.locator('::-p-aria([name="View company Wadi Lantern Supplies"])').click()
  // The company's name is part of the path, with its spaces written as %20.
  await isAt(application, /^\/settings\/Wadi%20Lantern%20Supplies$/)

  // Both the session and the path in the hash must survive the reload.
  await page.reload()
  await signedInAs(application, 'Mara Lindqvist')
  await isAt(application, /^\/settings\/Wadi%20Lantern%20Supplies$/)
})

it('sends an account away from what it may not open, and tells when its session has expired', async () => {
  const application = await launchSignedIn(services, { fullName: 'Tomas Reyes' })
  const { page } = application
  // Settings is not among the entries of this account, so going there directly has to lead back to
  // the start.
  await go(page, '/settings')
  await isAt(application, /^\/$/)
  // The page learns of this when a request is refused, which is why a search follows.
  services.switches.endTokens('tomas', 'all')
  await press(application.page, 'Control+F')
  await page.keyboard.type('lamp')
  await shows(application.page, 'Your Orvanta session has expired. Please sign in again.')
  // The form is used in the same run, so the expired session must not stand in the way of a new
  // one.
  await signIn(application, { username: 'tomas', password: services.password })
  await signedInAs(application, 'Tomas Reyes')
})
