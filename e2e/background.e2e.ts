// The assistant goes on while the window is closed: it asks, takes answers, and tells of what it has finished.

import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { beforeEach, expect, it } from 'vitest'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { button, field, go } from './page-steps.ts'
import { signedInAs } from './sign-in-page.ts'

/**
 * The services are shared by all tests here, while each test launches an application of its own.
 */
const services = await serve()
const [site = ''] = services.workspaces
beforeEach(() => {
  services.switches.reset()
  services.switches.setAssistant({ pace: 0 })
})

const start = async () => {
  const application = await launchSignedIn(services, { workspace: 'acme' })
  // Background work is switched on through the bridge, and the wait below makes sure it runs
  // before a test closes the window.
  await application.onScreen(orvanta => orvanta.backgroundAi.configure({ enabled: true, paused: false }))
  await status(application, 'active')
  return application
}

/**
 * The question is asked from within the page, so it needs an open window. Tests that have closed
 * theirs look at the stored file or the tray instead.
 */
const status = (application: Application, state: string) =>
  until(`background work that is ${state}`, async () => {
    const found = await application.onScreen(orvanta => orvanta.backgroundAi.status())
    return found.state === state
  })

const closeWindow = async ({ page }: Application) => {
  // The window may be gone before it has answered the click, which then looks for its button in vain.
  void button(page, 'Close')
    .click()
    .catch(() => undefined)
  // What counts is that the page is gone, so the steps that follow really run without a window.
  await until('the end of the window', () => page.isClosed())
}

/**
 * The wait hands back what it found, so callers get the notification itself and can answer, click
 * or press it. Part of the body is enough for a match.
 */
const notice = ({ system }: Application, body: string) =>
  until(`the notification "${body}"`, () => system.notices.find(one => one.body.includes(body)))

const choose = ({ system }: Application, label: string) =>
  until(`"${label}" in the tray`, () => {
    const item = system.trayIcon?.menu.find(one => 'label' in one && one.label === label)
    // An entry that is missing or can't be clicked yet is looked for again. The click happens
    // inside the wait, which ends with it, so it is made once.
    if (!item || !('click' in item)) return false
    item.click()
    return true
  })

/**
 * The file is read anew on every call, which works without a window and also after the application
 * has quit.
 */
const stored = ({ userData }: Application) => JSON.parse(readFileSync(join(userData, 'background-ai.json'), 'utf8'))

it('asks by notifications, takes answers there and in the chat, and tells of the finished document', async () => {
  const application = await start()
  const { system } = application
  await closeWindow(application)
  expect(system.trayIcon?.tooltip).toBe('Orvanta — background AI')

  // The request is made at the service and not in the window, so the application has to learn of
  // the chat by itself.
  const chat = await services.switches.say('mara', 'Draft an invoice', { workspace: site })
  const first = await notice(application, 'Who is the invoice for?')
  expect(first.reply).toEqual({ placeholder: 'Your answer' })
  // The next question repeats this name, which shows that the answer has reached the assistant.
  first.answer('Old Harbour Café')
  const second = await notice(application, 'What should be on the invoice for Old Harbour Café?')
  // The first question has gone from the list once it was answered; only the second is left.
  expect(system.notices).toHaveLength(1)
  // This question is not answered in the notification: a click opens the window at its chat, where
  // the answer is typed.
  second.click()
  const page = await application.findPage()
  await signedInAs(application, 'Mara Lindqvist')
  await until('the chat', () => page.url().endsWith(`#/vyn-ai/chats/${chat}`))
  await field(page, 'Your own answer').fill('3 milk pans')
  await page.keyboard.press('Enter')

  const finished = await notice(application, 'Prepared Sales Invoice')
  expect(finished.title).toBe('Vyn AI · please review')
  // The window is closed again so that the press has to bring up a new one.
  await closeWindow(application)
  // The two ways to react differ: a press shows the review in the application, a click opens the
  // document in the browser.
  finished.press()
  await application.findPage()
  await application.page.locator('[aria-label="Requested document review"] ::-p-text(Sales Invoice)').wait()
  finished.click()
  const address = await until('the document in the browser', () => system.calls.openUrl[0])
  expect(address).toContain(`${site}/app/sales-invoice/`)
})

it('keeps an answer that could not be sent in the message field of its chat', async () => {
  const application = await start()
  await closeWindow(application)
  const chat = await services.switches.say('mara', 'Draft an invoice', { workspace: site })
  const question = await notice(application, 'Who is the invoice for?')
  // The answer is lost on its way to the service, so the question stays open there. The fault is
  // lifted only after the failure has been told.
  services.switches.fault({ path: '/vyn-ai/clarifications/*', drop: 'before', times: 0 })
  question.answer('Old Harbour Café')
  const told = await notice(application, 'It waits in the message field of its chat: “Old Harbour Café”')
  services.switches.clearFaults()
  told.click()
  const page = await application.findPage()
  await signedInAs(application, 'Mara Lindqvist')
  await until('the chat', () => page.url().endsWith(`#/vyn-ai/chats/${chat}`))
  await until('the answer in its field', () => page.$eval('textarea', field => field.value === 'Old Harbour Café'))
  await page.focus('textarea')
  // Nothing is typed here. The text that was kept is sent as it stands, and the next question
  // proves that it arrived.
  await page.keyboard.press('Enter')
  await notice(application, 'What should be on the invoice for Old Harbour Café?')
  expect(application.system.notices).toHaveLength(1)
})

it('leaves nothing in the message field of an answer whose confirmation alone was lost', async () => {
  const application = await start()
  const { page, system } = application
  const chat = await services.switches.say('mara', 'Draft an invoice', { workspace: site })
  // The chat is open this time, so that its message field can be looked at in the end.
  await go(page, `/vyn-ai/chats/${chat}`)
  await page.locator('[role=log] ::-p-text(Who is the invoice for?)').wait()
  const question = await notice(application, 'Who is the invoice for?')
  // The service gets the answer and only its reply is lost, which to the sender looks like a
  // failure at first.
  services.switches.fault({ path: '/vyn-ai/clarifications/*/answer', drop: 'after' })
  question.answer('Old Harbour Café')
  await notice(application, 'What should be on the invoice for Old Harbour Café?')
  expect(system.notices).toHaveLength(1)
  // An answer left here could be sent a second time, and would then be taken for the answer to the
  // next question.
  expect(await page.$eval('textarea', field => field.value)).toBe('')
})

it('is paused and resumed from the tray, and quits while the service hangs', async () => {
  const application = await start()
  await closeWindow(application)
  await choose(application, 'Pause background AI')
  // Both parts are needed: the preference may already say paused while the service has yet to hear
  // of it, which is what pausePending records.
  await until(
    'the pause on the service',
    () => !stored(application).pausePending && stored(application).preferences.paused,
  )
  await services.switches.say('mara', 'Draft an invoice', { workspace: site })
  await choose(application, 'Resume background AI')
  await notice(application, 'Who is the invoice for?')

  // Requests for the settings now take a minute, far longer than quitting may last.
  services.switches.fault({ path: '/vyn-ai/automation-settings', delay: 60_000, times: 0 })
  const begun = Date.now()
  await application.quit()
  expect(Date.now() - begun).toBeLessThan(12_000)
  // Quitting leaves the work paused but enabled, and notes that the service is still to be told.
  expect(stored(application)).toMatchObject({ preferences: { enabled: true, paused: true }, pausePending: true })
  expect(application.system.notices).toEqual([])

  services.switches.clearFaults()
  await application.start(['--orvanta-background'])
  // The pause still owed is delivered by the new start alone, without the user doing anything.
  await until('the pause on the service', () => !stored(application).pausePending)
  expect(application.system.trayIcon?.tooltip).toBe('Orvanta — background AI paused')
  // The tray brings back the window, and the session has outlived the restart: nobody signs in
  // again.
  application.system.trayIcon?.click()
  await application.findPage()
  await signedInAs(application, 'Mara Lindqvist')
})
