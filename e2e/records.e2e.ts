// The lists of invoices and payments and a record's details, against the books of the services.

import type { Page } from 'puppeteer-core'
import { beforeEach, describe, expect, it } from 'vitest'
import type { Payment, Purchase, Sale } from '../local-services/business/records.ts'
import { daysFrom } from './dashboard-sums.ts'
import { launchSignedIn, serve, until } from './harness.ts'
import { rowsOf } from './list-rows.ts'
import { button, go } from './page-steps.ts'

/**
 * The Swedish locale writes a date as year-month-day in local time, so days compare correctly as
 * plain strings. `toISOString` would give the UTC day, which can differ around midnight.
 */
const today = new Date().toLocaleDateString('sv')
const appears = { timeout: 15_000, interval: 50 }

const services = await serve({ today })
beforeEach(() => services.switches.reset())

/**
 * Amounts are kept in hundredths. 123456 becomes "AED 1,235" without digits and "AED 1,234.56"
 * with two; 123450 with two is "AED 1,234.5", as trailing zeros are dropped.
 */
const money = (minor: number, digits = 0) =>
  `AED ${(minor / 100).toLocaleString('en-US', { minimumFractionDigits: 0, maximumFractionDigits: digits })}`
/**
 * Adds up in hundredths and rounds once at the end. Two invoices of 40 make 80, shown as 1, where
 * rounding each first would give 0.
 */
const total = (list: readonly (Sale | Purchase)[], of: (one: Sale | Purchase) => number) =>
  money(list.reduce((sum, one) => sum + of(one), 0))

const figures = (page: Page) => page.$$eval('main dl > div', all => all.map(one => one.textContent))

describe.each([
  { name: 'a workspace', backend: 'erpnext', fullName: 'Ines Okafor', workspace: 'acme' },
  { name: 'the POS', backend: 'vyn', fullName: 'Mara Lindqvist', workspace: undefined },
])('at $name', ({ backend, fullName, workspace }) => {
  const isPos = backend === 'vyn'
  // The two back ends name the same record differently: the POS by its number, a workspace by its
  // key. Addresses and row labels both depend on it.
  const idOf = (one: { id: number; key: string }) => (isPos ? String(one.id) : one.key)
  const start = () => launchSignedIn(services, { fullName, workspace })
  // Both ends count, so 29 days back and today make 30.
  const from = daysFrom(today, -29)
  const ofLastDays = <T extends Sale | Purchase | Payment>(list: readonly T[]) =>
    list.filter(one => one.companyId === services.book.companies[0]?.id && one.date >= from && one.date <= today)

  it('lists every invoice with totals that add up, by its payment', async () => {
    const { page } = await start()
    await button(page, 'Filters').click()
    await button(page, 'Last 30 days').click()
    await page.keyboard.press('Escape')
    // "Due" has what is due today, "Overdue" hasn't.
    for (const [path, all, lastLateDay] of [
      ['/sales/invoices', ofLastDays(services.book.sales), today],
      ['/purchases/invoices', ofLastDays(services.book.purchases), daysFrom(today, -1)],
    ] as const) {
      await go(page, path)
      // Drafts stay out of the sums but remain in the "All" list below.
      const booked = all.filter(one => !one.draft)
      const open = (one: Sale | Purchase) => one.total - one.paid
      // With today at 2026-03-31, a sale due that day is already late, while a purchase due that
      // day is not, as its last late day is the 30th.
      const late = (one: Sale | Purchase) => one.dueDate <= lastLateDay
      // The last figure is the sum of those before it. The POS shows what is open as one figure; a
      // workspace splits it by `late`, so each open amount lands in exactly one of the two.
      const expected = isPos
        ? [total(booked, one => one.paid), total(booked, open), total(booked, one => one.total)]
        : [
            total(booked, one => one.paid),
            total(booked, one => (late(one) ? 0 : open(one))),
            total(booked, one => (late(one) ? open(one) : 0)),
            total(booked, one => one.total),
          ]
      // Polls because the figures arrive after the page does. Only the first amount in each box
      // counts, and a box without one gives undefined, which never matches.
      await expect
        .poll(async () => (await figures(page)).map(text => text.match(/AED -?[\d,]+/)?.[0]), appears)
        .toEqual(expected)

      for (const [view, wanted] of [
        ['Paid', booked.filter(one => one.paid >= one.total)],
        ['All', all],
      ] as const) {
        await page.locator(`::-p-aria([name="${view}"][role="tab"])`).click()
        // The count tells that the chosen tab has taken effect; without this wait the rows of the
        // previous view could be read.
        await page.locator(`::-p-text(${wanted.length} permission-visible invoices)`).wait()
        const rows = await rowsOf(page, [2, 3])
        const written = (one: Sale | Purchase) => `#${one.key}${one.draft ? 'Draft' : ''} ${money(one.total)}`
        // Sorting both sides leaves the order untested, but a missing or doubled row still fails.
        expect(rows.toSorted()).toEqual(wanted.map(written).toSorted())
      }
    }
  })

  it('finds a payment, opens it beside the list and comes back to it', async () => {
    const { page } = await start()
    await go(page, '/wallet')
    await button(page, 'Last 30 days').click()
    const payments = ofLastDays(services.book.payments)
    await page.locator(`::-p-text(${payments.length} readable payment entries)`).wait()
    // Pages hold 20 entries, so 41 payments make 3 pages.
    await page.locator(`::-p-text(Page 1 of ${Math.ceil(payments.length / 20)})`).wait()
    // The reference is what gets searched for, so it can't be empty. An amount with a fraction
    // shows that the decimals are displayed too.
    const payment = payments.find(one => one.reference !== '' && one.amount % 100 !== 0)
    if (!payment) throw new Error('The books know no such payment')
    await page.locator('::-p-aria(Search payment entries)').fill(payment.reference)
    await until('the search', () =>
      services.switches.requests().some(({ query }) => Object.values(query).includes(payment.reference)),
    )
    // To the letter: "21 readable payment entries" ends in the same words.
    await page.locator('::-p-xpath(//p[. = "1 readable payment entries"])').wait()
    // A locator looks its element up anew at each use, so the same one serves to find the row
    // again after the dialog has closed.
    const row = page.locator(`::-p-aria(View payment entry ${idOf(payment)})`)
    expect(await row.map(one => one.textContent).wait()).toContain(money(payment.amount, 2))
    await row.click()
    const panel = await page.locator('::-p-aria([name="Payment Entry details"][role="dialog"])').waitHandle()
    expect(await panel.evaluate(one => one.textContent)).toContain(money(payment.amount, 2))
    await page.keyboard.press('Escape')
    await until('the list', () => page.url().endsWith('#/wallet'))
    // With its search, and ready to go on from the same row.
    await until('the row', () => row.map(one => one === document.activeElement).wait())
  })

  it('shows an invoice, saves its PDF and deletes a draft, which is gone everywhere', async () => {
    const application = await start()
    const { page } = application
    const { book } = services
    const sales = ofLastDays(book.sales)
    const sale = sales.findLast(one => !one.draft)
    if (!sale) throw new Error('The books are empty')
    await go(page, `/sales/${idOf(sale)}`)
    const panel = await page.locator('::-p-aria([name="Sales Invoice details"][role="dialog"])').waitHandle()
    const lines = await panel.$$eval('tbody tr', all => all.map(one => one.lastElementChild?.textContent))
    expect(lines).toHaveLength(sale.lines.length)
    expect(await panel.evaluate(one => one.textContent)).toContain(`Grand total${money(sale.total, 2)}`)
    await button(page, 'Save PDF').click()
    await until('the save dialog', () => application.system.calls.saveFile.length > 0)

    const draft = book.sales.find(one => one.draft && one.companyId === book.companies[0]?.id)
    if (!draft) throw new Error('The books know no draft')
    // Taken before the deletion, as it is needed afterwards to pick out the requests for this
    // record.
    const id = idOf(draft)
    await go(page, `/sales/${id}`)
    await button(page, 'Delete invoice').click()
    await page.locator('[role=alertdialog] ::-p-aria([name="Delete invoice"][role="button"])').click()
    await until('the list', () => page.url().endsWith('#/sales/invoices'))
    expect(book.sales).not.toContain(draft)
    // The last request for the draft must not be a read: after deleting it, no screen may ask for
    // it again.
    const reads = services.switches.requests().filter(({ path }) => path.endsWith(id))
    expect(reads.at(-1)?.method).not.toBe('GET')
  })
})
