// The dashboard and the activity feed as people see them, against the books of the services.

import { beforeEach, describe, expect, it } from 'vitest'
import { daysFrom, type Period, panelFigures } from './dashboard-sums.ts'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { rowsOf } from './list-rows.ts'
import { button, shows } from './page-steps.ts'

/**
 * The Swedish format writes year, month and day in that order, and in local time; toISOString
 * would give the UTC day, which can differ around midnight.
 */
const today = new Date().toLocaleDateString('sv')
const yesterday = daysFrom(today, -1)
/**
 * 21 days that end well before today, so neither a preset nor the default period could show the
 * same range by accident.
 */
const custom = { from: daysFrom(today, -40), to: daysFrom(today, -20) }

const services = await serve({ today })
beforeEach(() => services.switches.reset())

const start = (fullName: string, workspace?: string) => launchSignedIn(services, { fullName, workspace })

const appears = { timeout: 15_000, interval: 50 }

/** The figures in each panel, in reading order, and among them the names in its lists. */
const figuresOn = ({ page }: Application): Promise<Record<string, string[]>> =>
  page.$$eval('main :is(h2, h3)', headings =>
    Object.fromEntries(
      headings.map(heading => {
        // This code runs in the page and can use nothing from outside the callback. A heading
        // without a panel around it gives an empty list.
        const panel = heading.closest<HTMLElement>('article, section')
        const textsOf = (selector: string) =>
          Array.from(panel?.querySelectorAll(selector) ?? [], ({ textContent }) => textContent)
        const names = textsOf('li [title]:not(small)')
        // The labels along the axes of a chart are numbers or amounts too, and are taken out below
        // so that they do not pass for figures.
        const ticks = textsOf('ol[aria-hidden] li')
        // biome-ignore lint/performance/useDomNodeTextContent: only this tells one figure from the next
        const lines = (panel?.innerText ?? '').replace(/AED\s+/g, 'AED ').split(/[\n\t]+/)
        // Takes amounts, percentages, and bare numbers that fill a whole line. The lookahead drops
        // numbers with a leading zero, such as the hour 07. With the g flag, match gives all finds
        // in a line: “AED 1,234.56 12.5%” yields two.
        const figures = /AED -?[\d,.]+[KMB]?|-?[\d,.]+%|^(?!0\d)-?[\d,.]+$/g
        // Names come first and are taken whole, since a name may hold digits and most have no
        // figure for the pattern to find.
        const read = (line: string) => (names.includes(line) ? [line] : (line.match(figures) ?? []))
        return [heading.textContent, lines.filter(line => !ticks.includes(line)).flatMap(read)]
      }),
    ),
  )

const showsFigures = async (application: Application, period: Period, backend: 'erpnext' | 'vyn') => {
  // Over the chart the pointer would show its figures once more.
  await application.page.mouse.move(0, 0)
  // The sums are worked out anew from the books at each call, so a test may change the period or
  // the books between two calls.
  const { panels, expenses, balances } = panelFigures(services.book, period, backend)
  // Polled because figures of the former period can still be on screen. toMatchObject ignores
  // headings that are not named in the sums, but each named list has to match in full.
  await expect.poll(() => figuresOn(application), appears).toMatchObject(panels)
  const distribution = (await figuresOn(application))['Expense distribution'] ?? []
  const shares = distribution.filter(text => text.endsWith('%'))
  expect(distribution.filter(text => !shares.includes(text))).toEqual(expenses)
  // The shares are added up as displayed, after rounding, and must still give 100. Without
  // expenses there are none to add.
  if (expenses.length > 0) expect(shares.reduce((sum, share) => sum + Number.parseFloat(share), 0)).toBeCloseTo(100)
  return balances
}

describe.each([
  { name: 'a workspace', backend: 'erpnext', fullName: 'Ines Okafor', workspace: 'acme', balance: 'Cash balance' },
  { name: 'the POS', backend: 'vyn', fullName: 'Mara Lindqvist', workspace: undefined, balance: 'Net cash movement' },
] as const)('at $name', ({ backend, fullName, workspace, balance }) => {
  it('shows the sums of the books for every period', async () => {
    const application = await start(fullName, workspace)
    const { page } = application
    // Nothing has been chosen yet, so this also checks the default period, from the first of the
    // month to today.
    await showsFigures(application, { from: `${today.slice(0, 8)}01`, to: today }, backend)
    await button(page, 'Filters').click()
    // Both ends count, so 30 days reach back 29 from today.
    for (const [preset, from, to] of [
      ['Yesterday', yesterday, yesterday],
      ['Last 30 days', daysFrom(today, -29), today],
      ['This Year', `${today.slice(0, 4)}-01-01`, today],
    ] as const) {
      await button(page, preset).click()
      await showsFigures(application, { from, to }, backend)
    }
    await button(page, 'Filter by date').click()
    for (const [name, day] of [
      ['From date', custom.from],
      ['To date', custom.to],
    ] as const) {
      await (await page.locator(`::-p-aria(${name})`).waitHandle()).focus()
      // The date field takes its keys as month, day and year without separators, so the parts are
      // put in another order before typing.
      await page.keyboard.type(day.replace(/(....)-(..)-(..)/, '$2$3$1'))
    }
    const balances = await showsFigures(application, custom, backend)
    await page.keyboard.press('Escape')
    // The tile switches the chart from money in and out to the course of the balance, which
    // showsFigures gave back for this period.
    await button(page, balance).click()
    await expect.poll(async () => (await figuresOn(application)).Cashflow, appears).toEqual(balances)
  })

  it('shows the stored figures first, also without a network, and none that were withdrawn', async () => {
    const application = await start(fullName, workspace)
    const { switches } = services
    const month = { from: `${today.slice(0, 8)}01`, to: today }
    // The figures have to be on screen once before the restart, so that there is something stored
    // to show afterwards.
    await showsFigures(application, month, backend)

    const path = workspace ? 'orvanta.desktop_api.dashboard' : '/dashboard'
    // Answers are held for three seconds and then dropped, for as long as the fault stays. What
    // appears after the restart can therefore come from the store alone.
    switches.fault({ path, delay: 3_000, drop: 'before', times: 0 })
    await application.restart()
    await shows(application.page, 'Updating…')
    await showsFigures(application, month, backend)
    await application.page.setOfflineMode(true)
    await shows(application.page, 'Offline snapshot')
    await showsFigures(application, month, backend)

    await application.page.setOfflineMode(false)
    switches.clearFaults()
    // The network and the services are back by now, so the reload meets a refusal and not a failed
    // connection. That is the difference: stored figures may be shown without a network, but not
    // once the right to see them is gone. The account goes by the first name in small letters.
    for (const permission of ['dashboard', 'dashboard.data', 'analytics.view'] as const)
      switches.setPermission(fullName.split(' ')[0]?.toLowerCase() ?? '', permission, false)
    await application.page.reload()
    await shows(application.page, 'We couldn’t load this view')
    expect((await figuresOn(application))['MONEY IN']).toEqual([])
  })
})

it('asks the owner of several businesses for one of them, then lists what happened there, page by page', async () => {
  const application = await start('Mara Lindqvist', 'acme')
  const { page } = application
  const asked = (endpoint: string) =>
    services.switches.requests().filter(({ path }) => path.endsWith(`.desktop_api.${endpoint}`))
  // When the live connection comes, all that is on screen is read once more.
  await page.locator('[data-connection=live]').wait()
  await shows(application.page, 'Choose a business to view dashboard totals')
  await page.locator('nav a[aria-label="Activity"]').click()
  await shows(application.page, 'Choose a business to view activity')
  // Neither view may ask for anything before a business is chosen. It also leaves the count at
  // zero for the check of the pages below.
  expect([...asked('dashboard'), ...asked('dashboard_activity')]).toEqual([])

  const { book } = services
  const [company] = book.companies
  await button(page, 'Last 7 days').click()
  await page.locator('::-p-aria([name="Business or company"][role="combobox"])').click()
  await page.locator(`::-p-aria([name="${company?.name}"][role="option"])`).click()

  // Today is one of the seven days, so the first lies six back.
  const from = daysFrom(today, -6)
  // Payments carry an amount where the other records have a total, so they are given one. The
  // result is written as the first and third columns read: date and key joined, then the whole
  // amount.
  const entries = [
    ...[book.sales, book.purchases, book.expenses].flat().filter(one => !one.draft),
    ...book.payments.map(one => ({ ...one, total: one.amount })),
  ]
    .filter(one => one.companyId === company?.id && one.date >= from && one.date <= today)
    .map(one => `${one.date}${one.key} AED ${(one.total / 100).toLocaleString('en-US', { maximumFractionDigits: 0 })}`)
  await shows(application.page, `${entries.length} permission-visible transactions`)
  // Both sides are sorted, so this checks that the rows are complete and not their order.
  expect((await rowsOf(page, [1, 3])).sort()).toEqual(entries.sort())
  // A page holds 20 entries: 45 of them would need pages 1, 2 and 3. Each has to be asked for
  // exactly once and in turn, which a second reading of the list would upset.
  const pages = Array.from({ length: Math.ceil(entries.length / 20) }, (_, place) => String(place + 1))
  expect(asked('dashboard_activity').map(({ query }) => query.page)).toEqual(pages)

  for (const [type, section] of [
    ['Sales invoice', 'sales'],
    ['Purchase invoice', 'purchases'],
    ['Payment entry', 'wallet'],
    ['Expense claim', 'expenses'],
  ]) {
    const entry = await page.locator(`main [role=row] small::-p-text(${type})`).waitHandle()
    // The id is read before the click, because the row is gone once its document opens.
    const id = await entry.evaluate(
      small => small.closest('[role=row]')?.querySelector('[role=cell]:nth-child(2) small')?.textContent,
    )
    await entry.click()
    await until(`${section}/${id}`, () => page.url().endsWith(`#/${section}/${id}`))
    // Back to the list for the next type; the locator at the top of the loop waits until its rows
    // are there again.
    await page.goBack()
  }
})
