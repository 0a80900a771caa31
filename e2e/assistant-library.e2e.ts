// What the assistant keeps beside its conversations: projects, background tasks, prepared documents and memories.

import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from 'puppeteer-core'
import { beforeEach, expect, it } from 'vitest'
import { type Application, launchSignedIn, serve, until } from './harness.ts'
import { button, field, go, hasFocus } from './page-steps.ts'

/**
 * A fixed day keeps answers that depend on the date the same from run to run.
 */
const services = await serve({ today: '2026-03-31' })
// The pace is set after the reset, so that the reset cannot undo it. At 0 the replies come without
// a pause.
beforeEach(() => {
  services.switches.reset()
  services.switches.setAssistant({ pace: 0 })
})

/**
 * Leaving out the workspace signs in without one. Tests that need invoices or products name
 * "acme".
 */
const openAssistant = async (workspace?: string): Promise<Application> => {
  const application = await launchSignedIn(services, { workspace })
  await button(application.page, 'Open Vyn AI').click()
  return application
}

/**
 * Gives a locator and waits for nothing yet: the caller decides whether to wait, hover or click.
 * The text goes into the selector without quotes.
 */
const inRail = (page: Page, text: string) => page.locator(`[aria-label="Vyn AI chat history"] ::-p-text(${text})`)
const inTasks = (page: Page, text: string) => page.locator(`#vyn-ai-tasks ::-p-text(${text})`)
/**
 * Unlike the two helpers above it waits by itself, and it looks in the transcript alone, so the
 * same words in the chat history do not count.
 */
const shows = (page: Page, text: string) => page.locator(`[role=log] ::-p-text(${text})`).wait()
const say = async (page: Page, text: string) => {
  await field(page, 'Message Vyn AI').fill(text)
  await button(page, 'Send').click()
}
/**
 * The mouse needs coordinates, not elements. A box at x 100 and y 200 that is 40 wide and 20 high
 * gives [120, 210]. An element that is not laid out has no box, and the error then names the
 * selector.
 */
const middleOf = async (page: Page, selector: string) => {
  const box = await (await page.waitForSelector(selector))?.boundingBox()
  if (!box) throw new Error(`${selector} has no place`)
  return [box.x + box.width / 2, box.y + box.height / 2] as const
}

it('keeps chats in a project with its instructions and files, and archives them', async () => {
  const application = await openAssistant()
  const { page, system, userData } = application
  await button(page, 'New project').click()
  await field(page, 'Name').fill('Price review')
  await button(page, 'Create project').click()
  await page.locator('::-p-text(Project · 0 chats · 0 files)').wait()
  await page.locator('form textarea[rows="6"]').fill('Answer with a table.')
  // Tab takes the focus out of the field, and the page answers that with "Saved"; there is no
  // button to press.
  await page.keyboard.press('Tab')
  await page.locator('::-p-text(Saved)').wait()
  // The answer to the file dialog is laid down before the button opens it, and the file is written
  // before anything reads it.
  system.script.openFiles = [join(userData, 'prices.csv')]
  writeFileSync(join(userData, 'prices.csv'), 'Pan,12\n')
  // Chosen again after a lost answer, it is there once.
  services.switches.fault({ path: '/vyn-ai/projects/*/files', method: 'POST', drop: 'after' })
  await button(page, 'Add files').click()
  await page.locator('main [role=alert]').wait()
  await button(page, 'Add files').click()
  await button(page, 'Remove prices.csv').wait()
  const listed = await page.$$eval('[aria-label="Remove prices.csv"]', found => found.length)
  const stored = services.switches.requests().filter(({ path }) => path.endsWith('/files'))
  // Both uploads have to carry the same key. Two requests with the key k give a set of size 1, and
  // the file is listed once. Requests without a key are left out of the count.
  expect([listed, new Set(stored.map(({ idempotencyKey }) => idempotencyKey).filter(Boolean)).size]).toEqual([1, 1])

  // A drag by hand: press on the chat, move in steps, let go over the project. The place of the
  // project is measured after the button is down, in case the list has moved by then.
  await page.mouse.move(...(await middleOf(page, 'li ::-p-text(Best customers)')))
  await page.mouse.down()
  // Five steps send moves in between, as a hand would; a single jump may not be taken for a drag.
  await page.mouse.move(...(await middleOf(page, '[aria-label="Collapse Price review"]')), { steps: 5 })
  await page.mouse.up()
  await page.locator('[aria-label="Chats in Price review"] ::-p-text(Best customers)').wait()
  // One after the other: a project that is read later knows of every chat that was seen in it.
  const kept = () =>
    application.onScreen(async ({ vynAi }) => {
      const { chats } = await vynAi.chats()
      return { chats, projects: (await vynAi.projects()).projects }
    })
  const project = await until('the chat in its project', async () => {
    const { chats, projects } = await kept()
    const found = projects.find(({ name }) => name === 'Price review')
    // Hands on the project itself, so that the wait can return it. While the project is missing,
    // `found` is undefined and the question is asked again.
    return chats.some(({ title, project_id }) => title === 'Best customers' && project_id === found?.id) && found
  })
  expect(project).toMatchObject({ instructions: 'Answer with a table.', chat_count: 1, file_count: 1 })

  // The pointer goes onto the chat first, as a person's would, before its options are pressed.
  await inRail(page, 'Best customers').hover()
  await page.locator('[aria-label="Chats in Price review"] [aria-label="Chat options"]').click()
  await page.locator('::-p-aria([name="Archive"][role="menuitem"])').click()
  await inRail(page, 'Archived').click()
  await page.locator('[aria-label="Archived chats"] ::-p-text(Best customers)').wait()
  // The bridge has to agree with the page: an archived chat is no longer among the ordinary ones.
  await until('the archived chat', async () => (await kept()).chats.every(({ title }) => title !== 'Best customers'))

  await button(page, 'Delete project').click()
  // The question repeats the words of the button that opened it, so the search is limited to the
  // dialog.
  await page.locator('[role=alertdialog] ::-p-text(Delete project)').click()
  // The open project is gone, and the page has to fall back to an empty chat.
  await shows(page, 'How can I help')
})

it('watches a background task and cancels it', async () => {
  const { page } = await openAssistant()
  await say(page, 'Tell me when Copper Date Café has paid')
  // The task has to exist before the jobs are checked, or the check would have nothing to count.
  await inTasks(page, 'Not checked yet').wait()
  services.switches.checkJobs()
  await inTasks(page, 'Checked 1 time').wait()
  await page.locator('#vyn-ai-tasks article [aria-label^="Cancel "]').click()
  await button(page, 'Yes').click()
  // The task has to leave the running ones before it is looked for among the finished.
  await inTasks(page, 'Nothing running in this chat.').wait()
  await inTasks(page, 'Finished').click()
  await page.locator('#vyn-ai-tasks [aria-label="Cancelled"]').wait()
})

it('reviews prepared documents and has them corrected', async () => {
  const { page, system } = await openAssistant('acme')
  await say(page, 'Draft invoices for our 2 best customers: 3 milk pans')
  await shows(page, 'Completed · please review')
  await page.locator('[aria-label^="Open Sales Invoice"]').click()
  // Addresses that the application opens are recorded in `system.calls`. The wait returns the
  // first one as soon as it is there.
  expect(await until('the opened document', () => system.calls.openUrl[0])).toMatch(/\/app\/sales-invoice\/SINV-/)

  // The service takes the feedback but its answer is lost, so the page offers to send it again.
  services.switches.fault({ path: '/vyn-ai/*/feedback', drop: 'after' })
  await button(page, 'Give feedback').click()
  await field(page, 'What needs changing?').fill('5 milk pans')
  // By keyboard: the transcript still scrolls to the opened form.
  await page.focus('::-p-aria([name="Send feedback"][role="button"])')
  await page.keyboard.press('Enter')
  await button(page, 'Retry feedback').wait()
  await page.focus('::-p-aria([name="Retry feedback"][role="button"])')
  await page.keyboard.press('Enter')
  await shows(page, 'I changed SINV-')
  const sent = services.switches.requests().filter(({ path }) => path.endsWith('/feedback'))
  // The first attempt and the retry share one key, by which the service can tell that they are the
  // same feedback.
  expect(new Set(sent.map(({ idempotencyKey }) => idempotencyKey)).size).toBe(1)
  // Counts paragraphs that consist of exactly these words: the retry must not show the person's
  // remark twice.
  const said = await page.$$eval('[role=log] p', found => found.filter(one => one.textContent === '5 milk pans').length)
  expect(said).toBe(1)
})

it('finds and deletes what the assistant remembers', async () => {
  const application = await openAssistant()
  const { page } = application
  await button(page, 'Memories').click()
  await page.locator('[aria-label="Stored memories"] ::-p-text(We order again on Mondays.)').wait()
  // The search takes the focus by itself, and the typing below relies on that: nothing clicks into
  // the field.
  await hasFocus(page, '[type=search]')
  await page.keyboard.type('figures')
  await until('the search', () => page.$$eval('[aria-label="Stored memories"] li', found => found.length === 1))
  await page.locator('[aria-label^="Delete memory: I prefer figures"]').click()
  // The memory is deleted although the page does not learn of it. The second press therefore asks
  // for something that is already gone, and still has to end well.
  services.switches.fault({ path: '/vyn-ai/memories/*', method: 'DELETE', drop: 'after' })
  await button(page, 'Delete').click()
  await page.locator('::-p-text(Deletion could not be confirmed.)').wait()
  await button(page, 'Delete').click()
  await page.locator('::-p-text(Memory deleted.)').wait()
  // Asks over the bridge, because the filtered list on the page would also be short for other
  // reasons.
  const { memories } = await application.onScreen(({ vynAi }) => vynAi.memory.list())
  expect(memories.map(({ text }) => text)).not.toContain('I prefer figures with the reasons behind them.')
})

it('writes the description of a product from what the editor shows', async () => {
  const { page } = await openAssistant('acme')
  await go(page, '/inventory/new')
  await field(page, 'Product name *').fill('Harbour lamp')
  await page.locator('::-p-aria([name="Description"][role="tab"])').click()
  await button(page, 'Suggest description').click()
  await button(page, 'Apply suggestion').click()
  // The suggestion lands in the value of a field, where a search for text on the page would not
  // find it. Whichever text area holds it will do.
  await until('the description', () => page.$$eval('textarea', found => found.some(one => /lamp/i.test(one.value))))
})
