/*
 * Walks through deleting an account from the profile menu, as three kinds of user meet it. An
 * owner proves who they are by password and schedules the end of the business, somebody signed in
 * through the browser confirms there and is signed out, and a workspace's user isn't offered the
 * entry. The tests share one set of services, whose switches are reset before each, and every one
 * starts an application of its own.
 */
import { beforeEach, expect, it } from 'vitest'
import { type Application, launch, launchSignedIn, serve } from './harness.ts'
import { button, field, shows } from './page-steps.ts'
import { comeBack, signIn } from './sign-in-page.ts'

const services = await serve()
beforeEach(() => services.switches.reset())

const item = ({ page }: Application, name: string) => page.locator(`::-p-aria([name="${name}"][role="menuitem"])`)
/**
 * Waiting for `Log out` proves that the menu is open. The last test relies on it: looking for a
 * missing entry in a menu not yet drawn would succeed for nothing.
 */
const openProfile = async (application: Application, fullName: string) => {
  await button(application.page, `Profile of ${fullName}`).click()
  await item(application, 'Log out').wait()
}

it('lets an owner schedule the end of the business, once the password is right', async () => {
  const application = await launch({ services })
  const { page } = application
  await signIn(application, { username: 'mara', password: services.password })
  await openProfile(application, 'Mara Lindqvist')
  await item(application, 'Delete account').click()
  await shows(application.page, 'are permanently deleted after the 30-day cancellation period.')

  await field(page, 'Current Vyn password').fill('wrong')
  await button(page, 'Confirm identity').click()
  await shows(application.page, 'The password is incorrect.')
  await field(page, 'Current Vyn password').fill(services.password)
  await page.keyboard.press('Enter')
  // The phrase to repeat is read from the dialog itself, so the test doesn't depend on its
  // wording.
  const phrase = await page
    .locator('::-p-aria([role="dialog"]) code')
    .map(code => code.textContent ?? '')
    .wait()
  // These keys go to whatever has the focus, so the dialog must have put it in the field for the
  // phrase by now.
  await page.keyboard.type(phrase)
  await button(page, 'Schedule deletion').click()
  await shows(application.page, 'Your account and business are scheduled for deletion')
  await button(page, 'Done').click()

  // Opening the same entry again shows that the schedule outlasts the closed dialog.
  await openProfile(application, 'Mara Lindqvist')
  await item(application, 'Delete account').click()
  await shows(application.page, 'Deletion scheduled')
})

it('signs out whoever has deleted an account of their own, known by the browser', async () => {
  const application = await launch({ services, environment: { ORVANTA_AUTH_PROVIDERS: 'vyn,google' } })
  const { page } = application
  services.switches.setBrowserAccount('tomas')
  await button(page, 'Sign in with Google').click()
  await comeBack(application, services)
  await openProfile(application, 'Tomas Reyes')
  await item(application, 'Delete account').click()
  // Here no password is asked for: the identity is confirmed by a second trip through the browser,
  // hence the second `comeBack`.
  await button(page, 'Confirm identity').click()
  await comeBack(application, services)
  await field(page, 'Type DELETE MY ACCOUNT').fill('DELETE MY ACCOUNT')
  await button(page, 'Delete account').click()
  await button(page, 'Sign in').wait()
})

it('offers a workspace’s user nothing of the kind', async () => {
  const application = await launchSignedIn(services, { workspace: 'acme' })
  await openProfile(application, 'Mara Lindqvist')
  expect(await application.page.$('::-p-aria([name="Delete account"])')).toBeNull()
})
