// What opens over the pages, and what there is before them, held to WCAG 2.2 AA.

import type { Page } from 'puppeteer-core'
import { expect, it } from 'vitest'
import { closeLayers, everythingIsRead, problemsOf } from './accessible.ts'
import { launch, launchSignedIn, serve } from './harness.ts'
import { button, go, shows } from './page-steps.ts'
import { signedInAs, signIn } from './sign-in-page.ts'

const services = await serve()
const { book } = services
const [company] = book.companies
/**
 * `Boolean` makes a sale without a `draft` value count as not a draft. Both kinds must exist for
 * the first company, or the path ends in `undefined`.
 */
const sale = (isDraft: boolean) =>
  book.sales.find(one => one.companyId === company?.id && Boolean(one.draft) === isDraft)

/** Where it is, and the buttons and entries that open it, one after another. */
const layers: readonly (readonly [path: string, ...steps: string[]])[] = [
  ['/', 'Profile of Mara Lindqvist'],
  ['/', 'Notifications'],
  ['/', 'Filters'],
  ['/', 'Search your business'],
  [`/sales/${sale(false)?.key}`, 'Preview PDF', 'Draft email'],
  [`/sales/${sale(true)?.key}`, 'Delete invoice'],
  ['/settings', 'View company Wadi Lantern Supplies'],
  ['/inventory/products', 'Options for *'],
  ['/contacts/customers', 'View customer *', 'Open full page'],
  ['/projects', 'View project *', 'View task board'],
  ['/files', 'New folder'],
  ['/files', 'Delete Papers.zip'],
  ['/settings/connections', 'Edit credentials for orders@acme.test'],
  ['/native-approvals', 'Review request'],
  ['/vyn-ai/customizations', 'Approve revision'],
  ['/vyn-ai', 'Memories'],
  ['/vyn-ai', 'Voice settings'],
  ['/vyn-ai', 'Auto, permission mode'],
  ['/vyn-ai', 'New project'],
  ['/vyn-ai', 'Chat options', 'Delete'],
]

/**
 * A name ending in `*` stands for the first control in `main` whose label begins that way:
 * `Options for *` looks for `Options for `. Other names must match in full, on a button, link or
 * menu item.
 */
const press = async (page: Page, name: string) => {
  const found = name.endsWith('*')
    ? `main [aria-label^="${name.slice(0, -1)}"]`
    : `::-p-aria([name="${name}"]):is(button, a, [role=menuitem])`
  const control = await page.waitForSelector(found)
  // The click is made inside the page, so it also reaches a control that something else covers.
  await control?.evaluate(element => (element as HTMLElement).click())
}

it('holds each dialog, menu and opened record to it', async () => {
  const { page } = await launchSignedIn(services, { workspace: 'acme' })
  // Layers that heed this don't fade in, so their contrast isn't measured halfway.
  await page.emulateMediaFeatures([{ name: 'prefers-reduced-motion', value: 'reduce' }])
  const problems: string[] = []
  for (const [path, ...steps] of layers) {
    await go(page, path)
    for (const step of steps) await press(page, step)
    // The check takes the last layer in the document, or the body if there is none. After `Chat
    // options` and `Delete` it is therefore the result of the last step that is judged, not the
    // menu before it.
    await everythingIsRead(page)
    problems.push(...(await problemsOf(page)).map(problem => `${path} ${steps.join(' > ')} ${problem}`))
    // A layer left open would be taken for the front of the next entry's page.
    await closeLayers(page)
  }
  expect(problems).toEqual([])
})

it('holds the way in, and out for good, to it', async () => {
  const application = await launch({ services })
  const { page } = application
  await button(page, 'Sign in').wait()
  const problems = await problemsOf(page)
  await button(page, 'Log in to Vyn Enterprise').click()
  await shows(page, 'Vyn Enterprise site')
  problems.push(...(await problemsOf(page)))
  await button(page, 'Log in here').click()
  await signIn(application, { username: 'mara', password: services.password })
  await signedInAs(application, 'Mara Lindqvist')
  await press(page, 'Profile of Mara Lindqvist')
  await press(page, 'Delete account')
  // `problemsOf` doesn't wait for a layer. Without this it could judge the menu or the page
  // behind. The test stops at the dialog, so the account remains.
  await page.waitForSelector('[role=dialog]')
  problems.push(...(await problemsOf(page)))
  expect(problems).toEqual([])
})
