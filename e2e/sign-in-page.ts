// The sign-in page as a person uses it.

import type { Services } from '../local-services/index.ts'
import { button, field } from './page-steps.ts'
import { type Application, until } from './running-application.ts'

export interface Account {
  username: string
  password: string
  /** The name of a Vyn Enterprise workspace; without one the account is Vyn POS's. */
  workspace?: string
}

/** Fills in the form and sends it off. What comes of it is the test's to wait for. */
export const signIn = async ({ page }: Application, { username, password, workspace }: Account): Promise<void> => {
  if (workspace) await button(page, 'Log in to Vyn Enterprise').click()
  await field(page, 'Email or username').fill(username)
  await field(page, 'Password').fill(password)
  if (workspace) await field(page, 'Vyn Enterprise site').fill(workspace)
  await button(page, 'Sign in').click()
}

/** The workspace is open in this person's name. */
export const signedInAs = ({ page }: Pick<Application, 'page'>, fullName: string) =>
  button(page, `Profile of ${fullName}`).wait()

export const signOut = async ({ page }: Application, fullName: string): Promise<void> => {
  await button(page, `Profile of ${fullName}`).click()
  await page.locator('::-p-aria([name="Log out"][role="menuitem"])').click()
  await button(page, 'Sign in').wait()
}

/** The browser's part of a sign-in: it follows the opened page to its link, which the system opens by a new start. */
export const comeBack = async (application: Application, { posSite, switchAddress }: Services): Promise<void> => {
  const address = new URL(await until('the opened page', () => application.system.calls.openUrl.shift()))
  if (address.origin !== posSite) throw new Error(`The browser was sent to ${address.origin}`)
  const answer = await fetch(switchAddress + address.pathname + address.search, { redirect: 'manual' })
  const code = await application.startAgain(answer.headers.get('location') ?? '')
  if (code !== 0) throw new Error(`The link's start ended with ${code}`)
}
