import type { Application } from '../e2e/running-application.ts'
import { type Account, signedInAs, signIn } from '../e2e/sign-in-page.ts'

/**
 * Signs in and loads the page anew. Once a page was searched by accessible names, the browser keeps the tree of them up
 * to date in every frame, as it does for a screen reader.
 */
export const openWorkspace = async (application: Application, account: Account, fullName: string): Promise<void> => {
  const { page } = application
  await signIn(application, account)
  await signedInAs(application, fullName)
  await page.reload()
  await page.waitForSelector(`[aria-label="Profile of ${fullName}"]`)
}
