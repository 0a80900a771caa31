// What somebody meets who works by keys alone, or by ear.

import { beforeEach, expect, it } from 'vitest'
import { everythingIsRead, problemsOf } from './accessible.ts'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, go, hasFocus, press, shows } from './page-steps.ts'

/**
 * These services are shared by the tests below, which set a fault and the assistant's pace on
 * them. That is why the switches are reset before each test.
 */
const services = await serve()
beforeEach(() => services.switches.reset())

it('keeps the focus in the page: another page has it, and the entry after a deleted one', async () => {
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  await page.focus('nav a[href$="#/files"]')
  await press(page, 'Enter')
  await hasFocus(page, 'main')

  await button(page, 'Delete Opening hours.txt').wait()
  await page.focus('[aria-label="Delete Opening hours.txt"]')
  // `:focus-visible` finds the button because keys moved the focus, and without a match `$eval`
  // throws. Width plus offset tells how far the ring reaches beyond the button: 2px wide at an
  // offset of -2px gives 0, so it lies wholly inside.
  const ring = await page.$eval(':focus-visible', focused => {
    const { outlineStyle, outlineWidth, outlineOffset } = getComputedStyle(focused)
    return [outlineStyle, Number.parseFloat(outlineWidth) + Number.parseFloat(outlineOffset)]
  })
  // A list's cells would cut it off outside.
  expect(ring).toEqual(['solid', 0])
  await press(page, 'Enter')
  await hasFocus(page, '[role=alertdialog] button')
  // Tab leaves the button that got the focus when the question opened, and Enter presses the next
  // one. The deleted entry took its focused button with it, so the focus has to be given to the
  // entry that follows.
  await press(page, 'Tab', 'Enter')
  await hasFocus(page, '[role=row] button[aria-label="Papers.zip"]')
  expect(await page.$('[aria-label="Delete Opening hours.txt"]')).toBeNull()

  await go(page, '/sales/new')
  await hasFocus(page, 'main [role=combobox][aria-expanded=false]')

  // What is pressed over a list can't have it while it is busy.
  const { book, switches } = services
  // The delay keeps the button busy long enough for a focus lost in the meantime to show.
  switches.fault({ path: 'orvanta.desktop_api.render_document_pdf', delay: 300 })
  await go(page, `/sales/${book.sales.find(one => one.companyId === book.companies[0]?.id && !one.draft)?.key}`)
  // A handle is kept instead of a selector, since the last step compares with this very element. A
  // button drawn anew under the same name would not pass.
  const preview = await button(page, 'Preview PDF').waitHandle()
  await preview.focus()
  await press(page, 'Enter')
  await shows(page, 'email drafts use this PDF snapshot')
  await until('the focus on what was pressed', () => preview.evaluate(found => document.activeElement === found))
})

it('reads out what is new in a chat, each thing once, and nothing of what it held before', async () => {
  const { switches, workspaces } = services
  switches.setAssistant({ pace: 0 })
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  await switches.say('mara', 'Who owes us money?', { workspace: workspaces[0] })
  // This observer stands in for a screen reader: it notes the text of nodes added within live
  // regions. It watches the whole body, so regions that appear later count too.
  await page.evaluate(() => {
    const told: string[] = []
    Object.assign(window, { told })
    new MutationObserver(changes => {
      for (const { target, addedNodes } of changes) {
        // A change of text has the text node itself as its target, and that has no `closest`, so
        // its parent is asked.
        const region = (target instanceof Element ? target : target.parentElement)?.closest(
          '[aria-live], [role=status]',
        )
        // The nearest region decides, so one that is `off` silences what lies in it even inside a
        // live one. A status without `aria-live` has null here and counts.
        if (region && region.ariaLive !== 'off') for (const { textContent } of addedNodes) told.push(textContent ?? '')
      }
    }).observe(document.body, { subtree: true, childList: true, characterData: true })
  })
  // `splice(0)` empties the list as it reads it, so each call returns what was added since the
  // last one.
  const told = () => page.evaluate('window.told.splice(0).filter(text => text !== "")') as Promise<string[]>

  await go(page, '/vyn-ai')
  await page.locator('li button ::-p-text(Who owes us money?)').click()
  await page.locator('[role=log] ::-p-text(past due)').wait()
  // What was told while the chat opened is dropped here. From now on an old message told again
  // would end up in `heard` and fail the comparison.
  await told()
  await page.focus('textarea')
  await page.keyboard.type('How are sales this month?')
  await press(page, 'Enter')
  const heard: string[] = []
  // `push` returns the new length, so one text (1 > 1) keeps the wait going and a second ends it.
  // A text told twice stands in the list twice.
  await until('the answer', async () => heard.push(...(await told())) > 1)
  expect(heard).toEqual(['Vyn AI is working.', expect.stringMatching(/sales/i)])
  expect(await problemsOf(page)).toEqual([])
})

/** Each page with its name. */
const pages = [
  ['/', 'Dashboard'],
  ['/activity', 'Business Activity'],
  ['/sales/invoices', 'Sales invoices'],
  ['/sales/new', 'Sales'],
  ['/sales/reports/products', 'Products sold'],
  ['/sales/reports/salespeople', 'Salesperson performance'],
  ['/purchases/invoices', 'Purchase invoices'],
  ['/expenses', 'Expenses'],
  ['/expenses/new', 'Expenses'],
  ['/projects', 'Projects'],
  ['/wallet', 'Payment Entries'],
  ['/inventory/products', 'All products'],
  ['/inventory/products/archive', 'Archived products'],
  ['/inventory/new', 'Inventory'],
  ['/contacts/customers', 'All customers'],
  ['/contacts/suppliers/archive', 'Archived suppliers'],
  ['/contacts/customer/new', 'Contacts'],
  ['/files', 'Files'],
  ['/native-approvals', 'Native approvals'],
  ['/settings', 'Companies'],
  ['/settings/connections', 'Connections'],
  ['/settings/background-ai', 'Companies'],
  ['/outbox', 'Outbox'],
  ['/vyn-ai', 'New conversation'],
  ['/vyn-ai/customizations', 'Automations'],
] as const

it('holds each page to WCAG 2.2 AA', async () => {
  const { page } = await launchSignedIn(services, { fullName: 'Mara Lindqvist', workspace: 'acme' })
  const problems: string[] = []
  const titles: string[] = []
  for (const [path, name] of pages) {
    await go(page, path)
    await until(name, async () => (await page.title()).startsWith(name))
    await everythingIsRead(page)
    // Every visible heading is collected, so a page with none or with two makes the list differ
    // from the names.
    titles.push(
      ...(await page.$$eval('h1', all => all.filter(one => one.checkVisibility()).map(one => one.textContent))),
    )
    // Problems are gathered with their path and compared after the loop, so one run reports all
    // pages and not just the first that fails.
    problems.push(...(await problemsOf(page)).map(problem => `${path} ${problem}`))
  }
  expect(problems).toEqual([])
  expect(titles).toEqual(pages.map(([, name]) => name))
})
