// Accounts that the assistant may use: connected by mail servers and in the browser; then the mail itself.

import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { it } from 'vitest'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, field, go } from './page-steps.ts'

/**
 * Both tests share these services, so each starts with switches.reset() before it launches
 * anything.
 */
const services = await serve({ today: '2026-03-31' })

it('a mailbox is connected by its servers, which refuse it first', async () => {
  services.switches.reset()
  const application = await launchSignedIn(services, { fullName: 'Tomas Reyes' })
  const { page } = application
  await go(page, '/settings/connections')
  await button(page, 'Connect email account').click()
  await field(page, 'Email address').fill('shop@acme.test')
  await button(page, 'Use suggested settings').click()
  await page.locator('::-p-text(Suggested settings for acme.test applied.)').wait()
  // The first attempt is meant to fail at the outgoing server. The refusal is looked for inside a
  // fieldset, so it has to stand in the form itself and not merely somewhere on the page.
  await field(page, 'Password or app password').fill('no-smtp')
  await button(page, 'Save and verify').click()
  await page.locator('fieldset ::-p-text(The outgoing server refused the password.)').wait()
  // The address and the suggested settings are still in the form, so the second attempt replaces
  // the password alone.
  await field(page, 'Password or app password').fill('right')
  await button(page, 'Save and verify').click()
  await button(page, 'Test shop@acme.test').click()
  await page.locator('::-p-text(Connection verified. Vyn AI can use this account.)').wait()
  await button(page, 'Disconnect shop@acme.test').click()
  // The button with the address in its name asks first; this one, without the address, confirms.
  await button(page, 'Disconnect').click()
  await page.locator('::-p-text(Nothing connected yet.)').wait()
})

it.each([
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
])('at %s an account is signed in again in the browser, and the mail of the business is read', async (_, workspace) => {
  services.switches.reset()
  const application = await launchSignedIn(services, { workspace })
  const { page, system } = application
  await go(page, '/settings/connections')
  await button(page, 'Sign in again').click()
  const waiting = '::-p-text(Finish signing in with Google Calendar in your browser.)'
  await page.locator(waiting).wait()
  // By it the page hears of the end.
  await until('the assistant’s connection', () => services.switches.pushToAssistant('mara', 'vyn-ai.event', {}))
  // shift() gives undefined as long as nothing has been opened, so the wait goes on; once there is
  // an address, it is also taken out of the recorded calls.
  const { pathname, search } = new URL(await until('the opened page', () => system.calls.openUrl.shift()))
  // The test plays the part of the browser: it keeps the path and query of the opened address and
  // sends them to the local services instead of the host named there.
  await fetch(services.switchAddress + pathname + search)
  // page.$ gives null when nothing matches, so this and the next check wait for something to
  // disappear: first the notice, then the button that asked for a new sign-in.
  await until('the end of the sign-in', async () => (await page.$(waiting)) === null)
  const again = '::-p-aria([name="Sign in again"][role="button"])'
  await until('the account in its new state', async () => (await page.$(again)) === null)

  await go(page, '/outbox')
  await page.locator('::-p-text(Reminder: invoice)').wait()
  await page.locator('li > button ::-p-text(Sales Invoice)').click()
  const saved = join(application.userData, 'invoice.pdf')
  // The answer to the save dialog is laid down before the click that opens it.
  system.script.saveFile = saved
  await button(page, 'Save attachment').click()
  await until('the file', () => existsSync(saved))
  await button(page, 'Communications').click()
  await button(page, 'Load more history').click()
  const { records } = await application.onScreen(({ communications }) =>
    communications.history({ kind: 'communications', assistantRole: 'sales' }),
  )
  // A workspace record is recognised by the type of its native document, a POS record by its
  // entity type. The address below likewise prefers the native name and falls back on the entity
  // id.
  const about = records.find(({ entityType, nativeReference }) =>
    workspace ? nativeReference?.doctype === 'Customer' : entityType === 'customer',
  )
  await go(page, `/contacts/customer/${about?.nativeReference?.name ?? about?.entityId}`)
  await button(page, 'Load communication history').click()
  await page.locator(`[role=dialog] li > button ::-p-text(${about?.subject})`).click()
  await page.locator(`[role=dialog] ::-p-text(${about?.from[0]?.email})`).wait()
})
