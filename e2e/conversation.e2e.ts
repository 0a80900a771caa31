// Whole conversations with the assistant, as somebody holds them who works with the mouse or with the keys.

import { existsSync, readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { beforeEach, expect, it } from 'vitest'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { button, field, hasFocus, press } from './page-steps.ts'

/**
 * The day is fixed because questions about this month or last year get answers that depend on it.
 */
const services = await serve({ today: '2026-03-31' })
beforeEach(() => services.switches.reset())

/**
 * Without a workspace the sign-in leads to the POS. The first entry of each pair only serves the
 * title of the test.
 */
const backEnds = [
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
] as const

/** The message has the focus as soon as the assistant takes one. */
const openAssistant = async (workspace?: string): Promise<Application> => {
  const application = await launchSignedIn(services, { workspace })
  const { page } = application
  await button(page, 'Open Vyn AI').click()
  await hasFocus(page, 'textarea')
  return application
}

/**
 * Looks in the conversation alone. Notices that stand outside it, such as the one about an
 * assistant that could not be reached, are awaited with page.locator instead.
 */
const shows = (page: Page, text: string) => page.locator(`[role=log] ::-p-text(${text})`).wait()
/**
 * Reads the conversation once without waiting, so a check on something that is still to come has
 * to go through until.
 */
const transcript = (page: Page) => page.$eval('[role=log]', found => found.textContent ?? '')
const draft = (page: Page) => page.$eval('textarea', found => found.value)
/** The keys go where the focus is. */
const say = async (page: Page, text: string) => {
  await page.keyboard.type(text)
  await page.keyboard.press('Enter')
}
/**
 * The turn counts as ended when there is no stop button. That is also true before a turn has
 * begun, so wait for some sign of the turn first, as the callers do.
 */
const rest = (page: Page) =>
  until('the end of the turn', () => page.evaluate(`!document.querySelector('[aria-label="Stop generating"]')`))

it.each(backEnds)('by keys: a mention, a file, questions and their answers at %s', async (_, workspace) => {
  const application = await openAssistant(workspace)
  const { page, system, userData } = application
  const [sent, saved] = [join(userData, 'prices.csv'), join(userData, 'copy.csv')]
  writeFileSync(sent, 'Pan,12\n')
  // Both file dialogs get their answers in advance: the file to attach now and the place for the
  // download at the end.
  Object.assign(system.script, { openFiles: [sent], saveFile: saved })

  await page.keyboard.type('@price')
  await page.locator('[role=option] ::-p-text(Price list.csv)').wait()
  // While the options are open, Enter picks one and does not send the message. The mention ends
  // with a space, so the text typed later follows it directly.
  await page.keyboard.press('Enter')
  await until('the mention', async () => (await draft(page)) === '@Price list.csv ')
  await page.focus('[aria-label="Attach a file"]')
  await page.keyboard.press('Enter')
  // The attachment has to be listed before the message goes, or the message could leave without
  // it.
  await button(page, 'Remove prices.csv').wait()
  await page.focus('textarea')
  await say(page, 'Draft an invoice')
  // A second Enter right after the first must send nothing: exactly three messages are expected
  // below, and this would be a fourth.
  await page.keyboard.press('Enter')

  // The choices can be there while still disabled, and keys pressed then would be lost.
  await page.locator('[role=radio]:not(:disabled)').wait()
  await page.focus('[role=radio]')
  await page.keyboard.press('ArrowDown')
  await page.keyboard.press('Enter')
  await page.locator('[role=checkbox]:not(:disabled)').wait()
  await page.focus('[role=checkbox]')
  // Space ticks the choice, and the typed text is added to it. Both leave as one message, which is
  // why the last body is expected to end with a comma and the typed words.
  await page.keyboard.press('Space')
  await field(page, 'Your own answer').fill('3 milk pans')
  await page.keyboard.press('Enter')
  await shows(page, 'draft')
  await rest(page)

  // Returning a list with one body or none lets flatMap filter and pick in one step.
  const messages = services.switches
    .requests()
    .flatMap(({ method, path, body }) => (method === 'POST' && path.endsWith('/chats/messages') ? [body] : []))
  // toMatchObject also compares the length of the list, so a message sent twice would fail here.
  // Fields not named are left open.
  expect(messages).toMatchObject([
    {
      body: '@Price list.csv Draft an invoice',
      attachment_ids: [expect.any(String)],
      references: [{ kind: 'file', name: 'Price list.csv' }],
    },
    { body: expect.any(String) },
    { body: expect.stringMatching(/, 3 milk pans$/) },
  ])

  await page.focus('[title="Download prices.csv"]')
  await page.keyboard.press('Enter')
  // existsSync comes first because readFileSync throws when there is no file. Comparing the
  // content as well keeps the wait going while the file is still being written.
  await until('the saved file', () => existsSync(saved) && readFileSync(saved, 'utf8') === 'Pan,12\n')
})

it.each(backEnds)('by mouse: a mention, a queue, a stop, a guided retry and a copy at %s', async (_, workspace) => {
  const { switches } = services
  const { page } = await openAssistant(workspace)

  // An assistant that does not work keeps the turn open, so the next question is certain to be
  // written while the first is unanswered.
  switches.setAssistant({ working: false })
  await page.locator('[aria-label="Suggested questions"] ::-p-text(Who owes us money)').click()
  await button(page, 'Stop generating').wait()
  await field(page, 'Message Vyn AI').fill('How are sales this month?')
  await button(page, 'Send').click()
  await shows(page, 'How are sales this month?')
  // Now the assistant may go on. The amounts past due answer the first question, which must not be
  // lost because another was queued behind it.
  switches.setAssistant({ working: true, pace: 0.2 })
  await shows(page, 'past due')
  await rest(page)

  switches.setAssistant({ working: false })
  await button(page, 'Reference a file or folder').click()
  await page.locator('[role=option] ::-p-text(Price list.csv)').click()
  await until('the mention', async () => (await draft(page)) === '@Price list.csv ')
  expect(await page.$('[role=listbox]')).toBeNull()
  await field(page, 'Message Vyn AI').fill('And expenses?')
  await button(page, 'Send').click()
  // The assistant is held again here, so the answer cannot be finished before the stop is clicked.
  await button(page, 'Stop generating').click()
  await shows(page, 'You stopped this answer.')
  await rest(page)

  // The failure is set for the next turn, so the retry further down can succeed without another
  // change of the switches.
  switches.setAssistant({ working: true, nextTurn: { failure: 'tool_timeout' } })
  await field(page, 'Message Vyn AI').fill('What profit did we make this year?')
  await button(page, 'Send').click()
  await shows(page, 'Vyn could not finish this request')
  await button(page, 'What blocked this?').click()
  await shows(page, 'Confirmed state')
  await button(page, 'Retry with guidance: tell Vyn what to change and try again').click()
  await until('the beginning of the guidance', async () => (await draft(page)).endsWith('This time: '))
  // Typed without focusing anything first: the retry button must have put the cursor at the end of
  // the prepared guidance.
  await page.keyboard.type('look at last year')
  await button(page, 'Send').click()
  // The new attempt takes the place of the failed one. The old text is out of the conversation
  // until the previous attempt is opened again below.
  await until('the new attempt', async () => !(await transcript(page)).includes('Vyn could not finish this request'))
  await rest(page)
  await page.locator('::-p-text(Show previous attempt)').click()
  await shows(page, 'I could not finish this')

  // The last copy button belongs to the newest reply. It is clicked from within the page, so it
  // need not be in view or under the pointer.
  await page.$$eval('[aria-label="Copy Vyn AI message"]', found => (found.at(-1) as HTMLElement).click())
  await shows(page, 'Copied')
  await page.focus('textarea')
  await press(page, 'Control+V')
  // The asterisks show that the reply is copied with its markup and not as plain displayed text.
  await until('the copied reply', async () => (await draft(page)).includes('The net profit last year is **'))
})

it.each(backEnds)('other chats, and what was written while the network was away, at %s', async (_, workspace) => {
  const { switches } = services
  switches.setAssistant({ pace: 0 })
  const { page } = await openAssistant(workspace)
  await page.locator('aside ::-p-text(What to reorder)').click()
  await shows(page, 'Which stock runs low')
  await page.locator('aside ::-p-text(Best customers)').click()
  await shows(page, 'Who were our best customers')
  // shows() would also pass if both chats were on screen, so the absence of the first one is
  // checked separately.
  expect(await transcript(page)).not.toContain('Which stock runs low')

  const chatId = Number(page.url().split('/').at(-1))
  switches.setLiveConnections(false)
  // With times: 0 the fault stays until clearFaults. Together with the closed live connections it
  // keeps the page from hearing of the next message by either way.
  switches.fault({ path: '/vyn-ai/*', times: 0, drop: 'before' })
  // The question is put to the services directly, as if from another device, because the page
  // itself is cut off. The workspace stays undefined for the POS.
  await switches.say('mara', 'What profit did we make last month?', {
    chatId,
    workspace: workspace && services.workspaces[0],
  })
  // The faults go first, so that what the page asks for when the live connection returns is
  // answered. It has to catch up without a reload.
  switches.clearFaults()
  switches.setLiveConnections(true)
  await shows(page, 'The net profit last month')
})

it('a message that failed while the next one was written comes back after it, as the same one', async () => {
  const { switches } = services
  switches.setAssistant({ pace: 0 })
  const { page } = await openAssistant()
  await page.locator('aside ::-p-text(Best customers)').click()
  await shows(page, 'Who were our best customers')
  // Three drops use up the attempts made for one message: the first key appears three times below
  // before the next message gets through.
  switches.fault({ path: '/vyn-ai/chats/messages', times: 3, drop: 'before' })
  await page.focus('textarea')
  await say(page, 'Who owes us money?')
  await page.keyboard.type('And expenses?')
  await page.locator('::-p-text(Vyn AI could not be reached)').wait()
  // The failed text must not overwrite what is being written. It comes back into the field after
  // the second message has gone.
  expect(await draft(page)).toBe('And expenses?')
  await page.keyboard.press('Enter')
  await page.locator('::-p-text(An earlier message could not be sent)').wait()
  expect(await draft(page)).toBe('Who owes us money?')
  await page.keyboard.press('Enter')
  await shows(page, 'past due')
  const keys = switches
    .requests()
    .flatMap(({ path, idempotencyKey }) => (path.endsWith('/chats/messages') ? [idempotencyKey] : []))
  // The fourth request is the second message. Expected are three attempts with one key, another
  // key for the next message, then the first key again, so that the services can tell a resend
  // from a new message.
  const [first, , , next] = keys
  expect(next).not.toBe(first)
  expect(keys).toEqual([first, first, first, next, first])
})

it('the same answer to the next question is another message, also when the receipt of the first was lost', async () => {
  const { switches } = services
  switches.setAssistant({ pace: 0 })
  const { page } = await openAssistant()
  await say(page, 'Draft an invoice')
  await page.locator('[role=radio]:not(:disabled)').wait()
  // With drop: 'after' the message arrives and the answer to it is lost, so the page sees a
  // failure although the assistant has already replied.
  switches.fault({ path: '/vyn-ai/chats/messages', times: 3, drop: 'after' })
  await page.focus('textarea')
  await say(page, 'Yes')
  await shows(page, 'I found no customer “Yes”')
  await page.locator('::-p-text(Vyn AI could not be reached)').wait()
  // The reply in the conversation proves that the message arrived, so its text is not given back
  // for sending again.
  expect(await draft(page)).toBe('')
  await field(page, 'Your own answer').fill('Yes')
  await page.keyboard.press('Enter')
  await until('the third question', async () => (await page.$$('[role=radiogroup]')).length === 3)
  const keys = switches
    .requests()
    .flatMap(({ path, idempotencyKey }) => (path.endsWith('/chats/messages') ? [idempotencyKey] : []))
  // One key for the request, one shared by all attempts at the first “Yes”, and one for the
  // second. A key made from the text alone would give two, and the second answer would pass for a
  // repeat.
  expect(new Set(keys).size).toBe(3)
})
