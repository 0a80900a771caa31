// Expense claims and projects, against the books of the services.

import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { beforeEach, expect, it } from 'vitest'
import { READING_MS } from '../shared/reading-time.ts'
import { launchSignedIn, serve, until } from './harness.ts'
import { button, control, go, hasFocus, isAt, press, shows } from './page-steps.ts'

/**
 * These services and their books serve the whole file, so what one test books is there for the
 * next. The tests therefore look for claims by notes of their own, such as 'Harbour visit' or
 * 'Only once'.
 */
const services = await serve()
beforeEach(() => services.switches.reset())

const start = (workspace?: string) => launchSignedIn(services, { workspace })
const select = (page: Page, name: string) => page.locator(`::-p-aria([name="${name}"][role="combobox"])`)
/**
 * The option is looked for in the whole page, not inside the named combobox, so only one list with
 * such an option may be open. Locators wait for their element, which is why nothing waits between
 * the two clicks.
 */
const choose = async (page: Page, name: string, option: string) => {
  await select(page, name).click()
  await page.locator(`::-p-aria([name="${option}"][role="option"])`).click()
}

it('files a claim in a workspace, changes it, and leaves it a draft', async () => {
  const { page } = await start('acme')
  const { book } = services
  await go(page, '/expenses')
  await button(page, 'New expense').click()
  await choose(page, 'Expense 1 category', 'Staff meals')
  await control(page, 'Expense 1 amount').click()
  await page.keyboard.type('0.05')
  await button(page, 'Add another expense').click()
  await control(page, 'Expense 2 amount').fill('12.5')
  await control(page, 'Expense 2 description').fill('Ferry')
  await control(page, 'Expense notes').fill('Harbour visit')
  // The fault has to be set before the shortcut. The first save is then refused, and the second
  // goes out from the same form without anything being filled in again, which shows that a refusal
  // leaves the entries alone.
  services.switches.fault({ path: 'orvanta.desktop_api.create_expense_claim', status: 403 })
  await press(page, 'Control+s')
  await page.locator('main [role=alert]').wait()
  await button(page, 'Save to drafts').click()
  const claim = await until('the claim in the books', () => book.expenses.find(one => one.remarks === 'Harbour visit'))
  // The books count in hundredths: 0.05 becomes 5 and 12.5 becomes 1250. Nobody chose a category
  // for the second line, so 'Fuel and transport' has to come by itself.
  expect([claim.draft, claim.lines.map(({ type, amount }) => [type, amount])]).toEqual([
    true,
    [
      ['Staff meals', 5],
      ['Fuel and transport', 1250],
    ],
  ])

  await isAt(page, `/expenses/${claim.key}`)
  await button(page, 'Edit expense').click()
  // Projects belong to companies, so the name is taken from one of the claim's own company.
  await choose(page, 'Project', book.projects.find(one => one.companyId === claim.companyId)?.name ?? '')
  await button(page, 'Remove expense 1').click()
  await press(page, 'Control+s')
  // The key alone would match the claim as it was before the save. The single line left after the
  // removal tells the new state from the old.
  const changed = () => book.expenses.find(one => one.key === claim.key && one.lines.length === 1)
  const { draft, total, projectId } = await until('the changed claim', changed)
  expect([draft, total, projectId !== null]).toEqual([true, 1250, true])
  await isAt(page, `/expenses/${claim.key}`)
  await button(page, 'Close details').click()
  // The list shows whole amounts: the remaining 12.50 appears as 13.
  await page.locator(`::-p-aria(View expense ${claim.key}) ::-p-text(13)`).wait()

  // A colleague corrects it, and later submits it, while it is written on.
  const current = () => book.expenses.find(one => one.key === claim.key)
  await go(page, `/expenses/${claim.key}/edit`)
  await control(page, 'Expense notes').fill('Harbour visit, by ferry')
  // The form has been opened and filled by now, so its save rests on a claim that is older than
  // the one in the books. Changed any earlier, the claim would simply be read with Bo's remarks.
  services.switches.change('expenses', claim.key, { remarks: 'Harbour visit, approved by Bo' })
  await button(page, 'Save changes').click()
  await shows(page, 'Somebody else has changed this claim.')
  // Whoever presses again before that can be read hasn't answered it.
  await press(page, 'Control+s')
  // The pause serves twice. A save wrongly sent by the shortcut has time to reach the books before
  // they are checked, and the next click comes late enough to count as an answer to the message.
  await pause(READING_MS)
  expect(current()?.remarks).toBe('Harbour visit, approved by Bo')
  await button(page, 'Save changes').click()
  await until('the second press', () => current()?.remarks === 'Harbour visit, by ferry')
  await isAt(page, `/expenses/${claim.key}`)
  await go(page, `/expenses/${claim.key}/edit`)
  await control(page, 'Expense notes').fill('Harbour visit, by bus')
  // Nothing is pressed after this, so the open form has to learn of the submission by itself.
  services.switches.change('expenses', claim.key, { draft: false })
  await shows(page, `Expense claim ${claim.key} has been submitted`)
  await button(page, 'Open it').click()
  await isAt(page, `/expenses/${claim.key}`)
})

it('makes one claim of a form, though its answer was lost, and another once it was cleared', async () => {
  const { page } = await start('acme')
  const { book, switches } = services
  const made = () => book.expenses.filter(one => one.remarks === 'Only once')
  const fill = async () => {
    await control(page, 'Expense 1 amount').fill('12.5')
    await control(page, 'Expense notes').fill('Only once')
  }
  // The claim is booked and only the answer gets lost. The page can't know which of the two
  // happened, and the form stays filled for another press.
  const saveInVain = async () => {
    switches.fault({ path: 'orvanta.desktop_api.create_expense_claim', drop: 'after' })
    await button(page, 'Save to drafts').click()
    await shows(page, 'Orvanta could not confirm that this draft was saved.')
  }
  await go(page, '/expenses/new')
  await fill()
  await saveInVain()
  await button(page, 'Save to drafts').click()
  // The key is read before the wait begins. That works because the claim has been in the books
  // since the save whose answer was lost.
  await isAt(page, `/expenses/${made()[0]?.key}`)
  expect(made()).toHaveLength(1)

  await go(page, '/expenses/new')
  await fill()
  await saveInVain()
  await button(page, 'Clear expense').click()
  await fill()
  await button(page, 'Save to drafts').click()
  // One claim comes from the first form, one from the save in vain just before, and one from after
  // clearing: 3. The entries are the same each time, so it is the clearing that makes a new claim.
  await until('a third claim', () => made().length === 3)
})

it('moves tasks by mouse and keyboard, each only once the server has moved it', async () => {
  const { page } = await start('acme')
  const { book } = services
  const project = book.projects[0]
  const [first, second, third] = book.tasks.filter(one => one.projectId === project?.id)
  if (!project || !first || !second || !third) throw new Error('The books are empty')
  // The board shows 'Open' as To Do. Whatever the books hold at first, the three moves start from
  // the same column.
  for (const task of [first, second, third]) services.switches.change('tasks', task.key, { status: 'Open' })

  await go(page, '/projects')
  await page.locator(`::-p-aria(View project ${project.key})`).click()
  await button(page, 'View task board').click()
  // The column is read from the section around the card, so a card that isn't drawn yet gives
  // undefined and the polling goes on. The subject is handed over as an argument because the
  // callback runs in the page, where the test's variables don't exist.
  const standsIn = (subject: string, label: string) =>
    until(`${subject} in ${label}`, () =>
      page
        .$$eval(
          'section[aria-label] li',
          (cards, name) =>
            cards.find(card => card.querySelector('h4')?.textContent === name)?.closest('section')?.ariaLabel,
          subject,
        )
        .then(found => found === label),
    )
  await standsIn(first.subject, 'To Do')

  // Slowly: until then the card stays, and no other can be moved.
  services.switches.fault({ path: 'orvanta.desktop_api.set_project_task_status', delay: 2000 })
  await choose(page, `${first.subject} status`, 'In Progress')
  // Column and unlocked status fields are read in one step in the page, while the note is there.
  // Two separate reads could fall on either side of the answer.
  const during = await page
    .locator('li ::-p-text(Saving…)')
    .map(note => [
      note.closest('section')?.ariaLabel,
      document.querySelectorAll('li [role=combobox]:not(:disabled)').length,
    ])
    .wait()
  expect(during).toEqual(['To Do', 0])
  await standsIn(first.subject, 'In Progress')
  // The column's label and the stored status differ: In Progress is 'Working'. The task was looked
  // up before the move, so this relies on the books changing that same object.
  expect(first.status).toBe('Working')

  // By the keyboard, which goes on from the card in its new place. The others are locked until the board has settled.
  const status = `[data-task="${second.key}"] [role=combobox]`
  // A disabled field takes no focus, and the keys after it would go nowhere.
  await page.locator(`${status}:not(:disabled)`).wait()
  await page.focus(status)
  await press(page, 'Enter')
  // The arrows count only once the focus is in the list. From To Do, two steps down lead to Needs
  // Review.
  await hasFocus(page, '[role=option]')
  await press(page, 'ArrowDown', 'ArrowDown', 'Enter')
  await standsIn(second.subject, 'Needs Review')
  // The selector goes by the task's key, so it finds the card in its new column as well.
  await hasFocus(page, status)

  // Somebody else is faster: the task changes while its move is on the way.
  services.switches.fault({ path: 'orvanta.desktop_api.set_project_task_status', delay: 2000 })
  await choose(page, `${third.subject} status`, 'Done')
  // The note shows that the move has begun. Changing the priority before that could reach the
  // board first, and there would be no conflict.
  await page.locator('li ::-p-text(Saving…)').wait()
  services.switches.change('tasks', third.key, { priority: 'Urgent' })
  await page.locator('main [role=alert]').wait()
  expect(third.status).toBe('Open')
  // The same move succeeds now, so the page must have taken over the newer task after the refusal.
  await choose(page, `${third.subject} status`, 'Done')
  await standsIn(third.subject, 'Done')

  await shows(page, 'Showing 50 of 64 tasks')
  await button(page, 'Load more tasks').click()
  await shows(page, 'Showing 64 of 64 tasks')
})

it('lists claims and projects of the POS, and writes neither', async () => {
  const { page } = await start()
  await go(page, '/expenses')
  // The check for a missing button doesn't wait, and would pass on an empty page. A row or a
  // button in the table proves that the list has been drawn.
  await page.locator('::-p-aria([role="row"][name^="View expense"]), [role=table] button').wait()
  expect(await page.$$eval('button', all => all.some(one => one.textContent === 'New expense'))).toBe(false)
  await go(page, '/expenses/new')
  await isAt(page, '/')
  await go(page, '/projects')
  const project = services.book.projects[0]
  // At the POS a project goes by its id, in a workspace by its key.
  await page.locator(`::-p-aria(View project ${project?.id})`).click()
  await shows(page, 'Live record')
  expect(await page.$$eval('button', all => all.some(one => one.textContent === 'View task board'))).toBe(false)
  await go(page, `/projects/${project?.id}/tasks`)
  await isAt(page, '/')
})
