// Customers and suppliers from first entry to archive, against the books of the services.

import type { Page } from 'puppeteer-core'
import { beforeEach, expect, it } from 'vitest'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, field, go, isAt, press, shows } from './page-steps.ts'

const services = await serve()
// The tests share one set of services, so the switches go back before each of them, and a fault
// left by one does not reach the next.
beforeEach(() => services.switches.reset())

const start = (workspace?: string) => launchSignedIn(services, { workspace })
/**
 * Gives undefined when nobody has the name, so the same lookup serves to wait for a new contact
 * and for a deleted one.
 */
const named = (name: string) => services.book.contacts.find(one => one.displayName === name)
/** Finds a contact by its name and opens what can be done with it. */
const openOptions = async (page: Page, name: string) => {
  // The wait below also asks for at least one row, because every() is true of an empty list and
  // would let it end before the result is there.
  await field(page, 'Search contacts').fill(name)
  // The search begins when typing has rested, and then the rows move.
  await until(`nobody but ${name}`, () =>
    page.$$eval(
      '[aria-label^="Options for "]',
      (all, wanted) => all.length > 0 && all.every(one => one.ariaLabel?.includes(wanted)),
      name,
    ),
  )
  await button(page, `Options for ${name}`).click()
}

it('takes a supplier from first entry through the archive to its deletion', async () => {
  const { page, system } = await start('acme')
  await go(page, '/contacts/suppliers')
  await button(page, 'New supplier').click()
  await field(page, 'Supplier or company name *').fill('Juniper & Sons')
  await field(page, 'Email address').fill('a+b@juniper.test')
  await field(page, 'Mobile number').fill('+971 50 123 4567')
  await field(page, 'City').fill('Dubai')
  // A city alone makes the address incomplete, and the form says so before anything is saved. The
  // street that follows completes it.
  await shows(page, 'Street address, city, and country are required')
  await field(page, 'Street address').fill('7 Creek Road')
  await press(page, 'Control+s')
  // This is the record held by the books, not a copy made here. The later checks of taxId, mobile
  // and archived read the same object again and see what the services changed in it.
  const contact = await until('the supplier in the books', () => named('Juniper & Sons'))
  // Neither the type nor the country was entered above, so both must have been filled in on the
  // way to the books.
  expect([contact.partyType, contact.address.line1, contact.address.country]).toEqual([
    'Company',
    '7 Creek Road',
    'United Arab Emirates',
  ])
  await isAt(page, `/contacts/supplier/${contact.key}`)
  await button(page, 'Close details').click()

  await openOptions(page, 'Juniper & Sons')
  await button(page, 'Edit').click()
  await field(page, 'Tax number').fill('T-100')
  // Meanwhile somebody else changes what this one leaves alone.
  services.switches.change('suppliers', contact.key, { mobile: '+971 50 765 4321' })
  await button(page, 'Update contact').click()
  await until('the change', () => contact.taxId === 'T-100')
  // The form was opened while the number still ended in 4567. Were all its fields written back,
  // the newer number ending in 4321 would be lost.
  expect(contact.mobile).toBe('+971 50 765 4321')
  await button(page, 'Close details').click()

  await page.locator('a[href^="mailto:"]').click()
  await page.locator('a[href^="tel:"]').click()
  // Both links are clicked before the calls are read, so the wait is for two of them. The list is
  // then compared in order: mail first, then the phone number with its spaces removed.
  await until('the opened programs', () => system.calls.openUrl.length === 2)
  expect(system.calls.openUrl).toEqual(['mailto:a+b@juniper.test', 'tel:+971507654321'])

  await openOptions(page, 'Juniper & Sons')
  // The answer claims archived: false although archiving was asked for. The page has to compare
  // the answer with the request and must not take any reply as success; the second click gets the
  // real answer.
  services.switches.fault({
    path: 'orvanta.desktop_api.set_contact_archived',
    body: { message: { id: contact.key, archived: false } },
  })
  await button(page, 'Archive supplier').click()
  await shows(page, 'The archive change could not be confirmed')
  await button(page, 'Archive supplier').click()
  await shows(page, 'Nothing to see here')
  expect(contact.archived).toBe(true)
  // This shows the archived contacts, where the supplier has to be found again before it can be
  // deleted.
  await button(page, 'Archive').click()
  await openOptions(page, 'Juniper & Sons')
  // Its answer is lost, but the list tells.
  services.switches.fault({ path: 'orvanta.desktop_api.delete_business_contact', drop: 'after' })
  await button(page, 'Delete').click()
  await button(page, 'Confirm').click()
  await until('the deletion', () => named('Juniper & Sons') === undefined)
  await shows(page, 'Nothing to see here')
})

it('archives and restores a supplier of the POS, and offers nothing else there', async () => {
  const { page } = await start()
  // Any supplier of the first company will do as long as it is not archived yet, since the archive
  // action is what the test needs to find.
  const contact = services.book.contacts.find(
    one => one.kind === 'supplier' && one.companyId === services.book.companies[0]?.id && !one.archived,
  )
  if (!contact) throw new Error('The books are empty')
  await go(page, '/contacts/suppliers')
  await openOptions(page, contact.displayName)
  await button(page, 'Archive supplier').wait()
  const offered = await page.$$eval('[role=dialog] button', all => all.map(one => one.textContent))
  // The comparison is exact, so an added action such as Edit or Delete would fail it. The empty
  // string is a button of the dialog without text.
  expect(offered).toEqual(['', 'View details', 'Archive supplier'])
  await button(page, 'Archive supplier').click()
  await until('the archived supplier', () => contact.archived)
  await button(page, 'Archive').click()
  await button(page, `Options for ${contact.displayName}`).click()
  await button(page, 'Restore supplier').click()
  await until('the restored supplier', () => !contact.archived)
  // Buttons for new entries are counted by the beginning of their text, so one for any kind of
  // contact would be noticed.
  expect(await page.$$eval('button', all => all.filter(one => one.textContent?.startsWith('New ')).length)).toBe(0)
})
