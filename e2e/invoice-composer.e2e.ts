// Invoices as people write them, against the books of the services.

import type { Page } from 'puppeteer-core'
import { beforeEach, expect, it } from 'vitest'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, control, go, press, shows } from './page-steps.ts'

/**
 * The books are shared by all tests here, so each finds its drafts by the notes it wrote.
 */
const services = await serve()
beforeEach(() => services.switches.reset())

/** Types over what a field holds, key by key. */
const write = async (page: Page, name: string, text: string) => {
  // The click brings the focus and Control+a selects the old text, so the first key replaces it.
  // Typing sends the page a key at a time, as a person would, where filling would set the value at
  // once.
  await control(page, name).click()
  await press(page, 'Control+a')
  await page.keyboard.type(text)
}

/** Searches as one does who knows what it is called, and takes the first match. */
const choose = async (page: Page, fieldName: string, name: string) => {
  await write(page, fieldName, name)
  // While it is busy, it still shows what the first letters have found, and Enter takes none of that.
  const list = `::-p-aria([name="${fieldName}"][role="listbox"]):not([aria-busy])`
  await page.locator(`${list} [aria-selected=true] ::-p-text(${name})`).wait()
  // Options are counted on the whole page, so no other list may be open, and the name must leave a
  // single match. With two products that both match, this would wait in vain.
  const only = () => page.$$eval('[role=option]', all => all.length === 1)
  await until(`${name} alone`, only)
  await page.keyboard.press('Enter')
}

/**
 * Amounts come in hundredths: 308642 gives AED 3,086.42, and with no digits AED 3,086.
 */
const money = (minor: number, digits = 2) =>
  `AED ${(minor / 100).toLocaleString('en-US', { minimumFractionDigits: digits, maximumFractionDigits: digits })}`
/**
 * The last row of the estimate holds its total. This reads it at once, without waiting for it to
 * change.
 */
const estimate = (page: Page) => page.$eval('[aria-label="Draft estimate"] div:last-child > dd', one => one.textContent)

// Each back end saves changes by another method and path. The entry in saving lets one test
// disturb either of them, and the star stands for the invoice's own part of the path.
it.each([
  {
    name: 'a workspace',
    fullName: 'Ines Okafor',
    workspace: 'acme',
    backend: 'erpnext',
    saving: { method: 'POST', path: 'orvanta.desktop_api.update_sales_invoice' },
  },
  {
    name: 'the POS',
    fullName: 'Mara Lindqvist',
    workspace: undefined,
    backend: 'vyn',
    saving: { method: 'PUT', path: '/sales/*' },
  },
])('writes a draft at $name, which every next read shows', async ({ fullName, workspace, backend, saving }) => {
  const { book } = services
  const application = await launchSignedIn(services, { fullName, workspace })
  const { page } = application

  const company = book.companies[0]
  const customer = book.contacts.find(one => one.kind === 'customer' && one.companyId === company?.id)
  // The product must belong to the customer's company and be one that the form offers: for sale,
  // not archived and of type 'single'.
  const product = book.products.find(
    one => one.companyId === company?.id && one.forSale && !one.archived && one.type === 'single',
  )
  if (!customer || !product) throw new Error('The books are empty')

  await go(page, '/sales/new')
  await choose(page, 'Select customer', customer.displayName)
  // As a barcode scanner does, which waits for no answer.
  await write(page, 'Add a product', product.key)
  // Enter follows the key at once. Unlike choose, nothing waits for the list, so the form has to
  // remember the code until the answer comes.
  await page.keyboard.press('Enter')
  await control(page, `${product.name} quantity`).wait()
  // Nothing is known of what it costs.
  await write(page, `${product.name} price`, '1234.5678')
  await write(page, `${product.name} quantity`, '-55')
  // A quantity below zero adds nothing to the estimate and doesn't turn it negative.
  expect(await estimate(page)).toBe('AED 0.00')
  // The comma counts as a decimal point: 2.5 times 1234.5678 is 3086.4195, or AED 3,086.42 before
  // any discount.
  await write(page, `${product.name} quantity`, '2,5')
  if (backend === 'erpnext') await write(page, 'Invoice discount', '7.5')
  await write(page, 'Invoice notes', 'Ring twice')
  // What is pasted over by mistake comes back with Undo, although not all of the pasted text fits.
  await page.evaluate(() => {
    const source = document.body.appendChild(document.createElement('textarea'))
    // This is one character more than the field takes. The helper field puts the text on the
    // clipboard and is removed again, so that the page is as before.
    source.value = 'x'.repeat(2001)
    source.select()
    document.execCommand('copy')
    source.remove()
  })
  await control(page, 'Invoice notes').click()
  await press(page, 'Control+a', 'Control+v')
  await shows(page, 'No more than 2,000 characters fit here.')
  // The draft is later looked for by 'Ring twice', so an Undo that failed to bring the notes back
  // would show there.
  await press(page, 'Control+z')

  // A date that is taken away part by part has gone, and no earlier one is sent in its place.
  const date = control(page, 'Invoice date')
  const day = await date.map(found => (found as HTMLInputElement).value).wait()
  // Focus is set without a click, which could land on a part in the middle. The keys after it
  // clear the three parts from the first to the last.
  await (await date.waitHandle()).focus()
  await press(page, 'Backspace', 'ArrowRight', 'Backspace', 'ArrowRight', 'Backspace')
  await shows(page, 'Enter the invoice date to continue.')
  await shows(page, 'Choose a date.')
  await press(page, 'ArrowLeft', 'ArrowLeft')
  // The value reads year, month, day, but the field is typed month first: 2026-03-31 becomes
  // 03312026. Two steps to the left lead from the year back to the month.
  await page.keyboard.type(day.replace(/(....)-(..)-(..)/, '$2$3$1'))
  await until('the day', () => page.evaluate(() => !document.body.textContent.includes('Choose a date.')))
  // So has one that lacks a part when it is saved.
  await press(page, 'ArrowLeft', 'ArrowLeft', 'Backspace', 'Control+s')
  await shows(page, 'Choose a date.')
  // The month alone was cleared, so its two digits complete the date again. This also needs the
  // focus to have stayed there after the refused save.
  await page.keyboard.type(day.slice(5, 7))
  await until('the day once more', () => page.evaluate(() => !document.body.textContent.includes('Choose a date.')))
  await press(page, 'ArrowLeft', 'ArrowLeft', 'Backspace')
  // Nothing is saved this time: leaving the field is enough to bring the message.
  await control(page, 'Invoice notes').click()
  await shows(page, 'Choose a date.')
  await (await date.waitHandle()).focus()
  await page.keyboard.type(day.replace(/(....)-(..)-(..)/, '$2$3$1'))

  // The estimate goes away with the form, so it is kept here and compared with the total in the
  // books after the save.
  const estimated = await estimate(page)
  await button(page, 'Save to drafts').click()

  const sale = await until('the draft in the books', () => book.sales.find(one => one.remarks === 'Ring twice'))
  // A workspace names an invoice by its key in the address, the POS by its number.
  const id = workspace ? sale.key : String(sale.id)
  await until('its details', () => page.url().endsWith(`#/sales/${id}`))
  // Rates have four decimals in the books, so 1234.5678 is stored as 12,345,678 and nothing of the
  // typed price is rounded away.
  expect([sale.draft, sale.customerId, sale.lines.map(line => [line.quantity, line.rate])]).toEqual([
    true,
    customer.id,
    [[2.5, 12_345_678]],
  ])
  expect(estimated).toBe(money(sale.total))

  // The list behind it.
  await go(page, '/sales/invoices')
  const row = await page
    .locator(`::-p-aria(Open sales invoice ${sale.key} for ${customer.displayName})`)
    .map(found => found.closest('[role=row]')?.textContent ?? '')
    .wait()
  expect(row).toContain(money(sale.total, 0))

  // A save whose answer gets lost is one.
  await go(page, `/sales/${id}/edit`)
  await write(page, `${product.name} quantity`, '3.5')
  services.switches.fault({ ...saving, drop: 'after' })
  await button(page, 'Save changes').click()
  // A lost answer doesn't hold up a change as it does a new draft: the page goes on to the details
  // by itself, and the new quantity is in the books.
  await until('its details again', () => page.url().endsWith(`#/sales/${id}`))
  expect(sale.lines[0]?.quantity).toBe(3.5)

  // The draft, while somebody else changes it. The page can't hear of it: it would read the draft anew, and nothing can
  // be saved meanwhile.
  services.switches.setLiveConnections(false)
  await go(page, `/sales/${id}/edit`)
  await write(page, `${product.name} quantity`, '4')
  await write(page, 'Invoice notes', 'Ring three times')
  services.switches.fault({ ...saving, delay: 1000 })
  await button(page, 'Save changes').click()
  await until('the changes on their way', () =>
    services.switches
      .requests()
      .some(({ method, path }) => method === saving.method && path.includes(saving.path.replace('*', ''))),
  )
  book.touch(sale)
  await page.locator('main [role=alert]').wait()
  // The late save has changed nothing in the books, and the form still holds what was typed. Both
  // matter: neither person's work is lost without a choice.
  expect(sale.remarks).toBe('Ring twice')
  const typed = () =>
    control(page, 'Invoice notes')
      .map(found => (found as HTMLTextAreaElement).value)
      .wait()
  expect(await typed()).toBe('Ring three times')

  // Taking the newer version gives up what was typed, so the notes are those of the books again
  // and the quantity has to be entered once more.
  await button(page, 'Open the newer version').click()
  expect(await typed()).toBe('Ring twice')
  await write(page, `${product.name} quantity`, '4')
  const changed = await estimate(page)
  await press(page, 'Control+s')
  await until('the changed draft', () => sale.lines[0]?.quantity === 4)
  // The line was changed in place. A count of two would mean that saving had added it a second
  // time.
  expect([changed, sale.lines.length]).toEqual([money(sale.total), 1])

  await until('its details once more', () => page.url().endsWith(`#/sales/${id}`))
  await go(page, `/sales/${id}/edit`)
  await write(page, 'Invoice notes', 'Ring four times')
  // Live connections are still off, so the page learns of the submission only from its own save.
  // The notes stay in the form, where they can still be copied.
  services.switches.change('sales', sale.key, { draft: false })
  await button(page, 'Save changes').click()
  await shows(page, `Invoice ${sale.key} has been submitted`)
  expect(await typed()).toBe('Ring four times')
})

it('saves for somebody who goes on at once, and tells on the next page what was refused', async () => {
  const { book, switches } = services
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  const [company] = book.companies
  const customer = book.contacts.find(one => one.kind === 'customer' && one.companyId === company?.id)
  const product = book.products.find(
    one => one.companyId === company?.id && one.forSale && !one.archived && one.type === 'single',
  )
  if (!customer || !product) throw new Error('The books are empty')
  const saveAndLeave = async (remarks: string) => {
    await go(page, '/sales/new')
    await choose(page, 'Select customer', customer.displayName)
    await choose(page, 'Add a product', product.name)
    await write(page, `${product.name} price`, '15')
    await write(page, 'Invoice notes', remarks)
    // The delay is set after both searches, which would otherwise be slowed down too. From here on
    // the form has to finish its save while the person is already on another page.
    switches.fault({ path: 'orvanta.desktop_api.sales_invoice_options', delay: 1500 })
    await button(page, 'Save to drafts').click()
    await go(page, '/expenses')
  }
  await saveAndLeave('On the way out')
  await until('the draft in the books', () => book.sales.some(one => one.remarks === 'On the way out'))
  switches.fault({ path: 'orvanta.desktop_api.create_sales_invoice', status: 403 })
  await saveAndLeave('Refused')
  // The form is out of sight by now, so the message names the customer. The address stays at the
  // expenses: nobody is taken back.
  await shows(page, `The new invoice for ${customer.displayName} was not saved.`)
  expect(page.url()).toMatch(/#\/expenses$/)
})

it('adds what is scanned faster than a slow network answers, and names what is unknown', async () => {
  const { book, switches } = services
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  const [company] = book.companies
  const [one, other] = book.products.filter(
    ({ companyId, forSale, archived, type }) => companyId === company?.id && forSale && !archived && type === 'single',
  )
  if (!one || !other) throw new Error('The books are empty')
  // The small window gives the last check its meaning, since later lines could push the note out
  // of view here.
  await page.setViewport({ width: 1100, height: 600 })
  await go(page, '/sales/new')
  await control(page, 'Add a product').click()
  switches.fault({ path: 'orvanta.desktop_api.sales_invoice_options', delay: 700, times: 0 })
  // The four codes follow each other without a wait, each ended by Enter. The field is clicked
  // only once, so it has to keep the focus through all of them.
  for (const code of [one.key, '99-99', other.key, one.key]) await page.keyboard.type(`${code}\n`)
  const note = page.locator('::-p-text(Not found: 99-99)')
  await note.wait()
  const quantity = (name: string) =>
    control(page, `${name} quantity`)
      .map(found => (found as HTMLInputElement).value)
      .wait()
  // Scanning the same product twice gives one line with a quantity of 2, not two lines. It is
  // polled because the line starts at 1 and grows when the last code is answered.
  await until('both of the one', async () => (await quantity(one.name)) === '2')
  expect(await quantity(other.name)).toBe('1')
  // What came after it hasn't pushed it out of view.
  expect(await (await note.waitHandle()).isIntersectingViewport({ threshold: 1 })).toBe(true)
})

it.each([
  ['a workspace', 'acme', 'orvanta.desktop_api.create_sales_invoice'],
  ['the POS', undefined, '/sales'],
])(
  'makes one draft of a form at %s, though its answer was lost and the search has shown it',
  async (_, workspace, path) => {
    const { book, switches } = services
    const { page } = await launchSignedIn(services, { workspace })
    const [company] = book.companies
    const customer = book.contacts.find(one => one.kind === 'customer' && one.companyId === company?.id)
    const product = book.products.find(
      one => one.companyId === company?.id && one.forSale && !one.archived && one.type === 'single',
    )
    if (!customer || !product) throw new Error('The books are empty')
    // The path makes the notes differ between the two runs, so each counts only its own drafts in
    // the shared books.
    const remarks = `Once at ${path}`
    const made = () => book.sales.filter(one => one.remarks === remarks)
    const fill = async () => {
      await choose(page, 'Select customer', customer.displayName)
      await choose(page, 'Add a product', product.name)
      await write(page, `${product.name} price`, '15')
      await write(page, 'Invoice notes', remarks)
    }
    const saveInVain = async () => {
      switches.fault({ method: 'POST', path, drop: 'after' })
      await button(page, 'Save to drafts').click()
      await shows(page, 'Orvanta could not confirm that this draft was saved.')
    }
    await go(page, '/sales/new')
    await fill()
    await saveInVain()
    const [first] = made()
    await press(page, 'Control+f')
    // The search brings the booked draft onto the page while the form is still unsure of it.
    // Escape then leads back to the form with its entries in place.
    await control(page, 'Search business records').fill(first?.key ?? '')
    await page.locator(`[role=option] ::-p-text(${first?.key})`).wait()
    await press(page, 'Escape')
    await button(page, 'Save to drafts').click()
    await until('its details', () => page.url().endsWith(`#/sales/${workspace ? first?.key : first?.id}`))
    // The second press has led to the very draft of the first and made no other.
    expect(made()).toEqual([first])

    // The same again for the next customer, after a form that was given up.
    await go(page, '/sales/new')
    await fill()
    await saveInVain()
    await button(page, 'Clear invoice').click()
    await fill()
    await button(page, 'Save to drafts').click()
    // The new draft can't be told from the others by its notes, so the address is only checked for
    // a digit at its end, which '/sales/new' lacks.
    await until('its details', () => /#\/sales\/[^/]*\d$/.test(page.url()))
    // One draft is left from the first form, one from the save in vain and one from after
    // clearing, which adds up to 3.
    expect(made()).toHaveLength(3)
  },
)
