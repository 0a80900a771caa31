// The window comes back when its page or the whole browser has died.

import { expect, it } from 'vitest'
import { killBrowser } from '../platform/linux/browser/page.fixture.ts'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { signedInAs } from './sign-in-page.ts'

const FULL_NAME = 'Mara Lindqvist'
const services = await serve()

/** Resolves once the application has noticed. */
const end = async ({ log }: Application, kill: () => void) => {
  const ends = () => log.filter(({ message }) => message === 'Orvanta renderer process ended unexpectedly').length
  const before = ends()
  kill()
  await until('the end of the page', () => ends() > before)
}

const crash = async (application: Application) => {
  const session = await application.page.createCDPSession()
  await end(application, () => void session.send('Page.crash').catch(() => undefined))
}

it('loads a page that has died once more, and then asks', async () => {
  const application = await launchSignedIn(services)
  await crash(application)
  await signedInAs(application, FULL_NAME)
  await crash(application)
  const restart = application.page.locator('::-p-text(Restart Orvanta)')
  await restart.wait()
  // A click before the first picture is lost, but nobody sees the page before either.
  await until('the first picture', () =>
    application.page.evaluate(() => performance.getEntriesByType('paint').length > 0),
  )
  await restart.click()
  await signedInAs(application, FULL_NAME)
})

it('opens its window in a new browser when the old one was killed', async () => {
  const application = await launchSignedIn(services)
  await end(application, () => killBrowser(application.userData))
  await application.findPage()
  await signedInAs(application, FULL_NAME)
  expect(await application.onScreen(orvanta => orvanta.config())).toMatchObject({ version: '1.0.0' })
})
