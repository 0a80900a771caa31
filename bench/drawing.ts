// What a small change costs on a page that has grown long: by the processor's time, against the same page while it is
// short, and by requests. Neither depends on what else the machine does.

import { setTimeout as pause } from 'node:timers/promises'
import type { CDPSession, Page } from 'puppeteer-core'
import { Application } from '../e2e/running-application.ts'
import { type Services, startServices } from '../local-services/index.ts'
import type { Figure } from './figure.ts'
import { openWorkspace } from './open-workspace.ts'

const SHORT = 5
const LONG = 100
const KEYS = '12345'

/** Milliseconds for which the page's own thread has worked since. */
const workMeter = async (page: Page): Promise<() => Promise<number>> => {
  const session: CDPSession = await page.createCDPSession()
  // With thread ticks the durations are processor time, so waiting for other programs does not
  // count. They come in seconds, hence the factor of 1000 below.
  await session.send('Performance.enable', { timeDomain: 'threadTicks' })
  const total = async () => {
    const { metrics } = await session.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN)
  }
  let last = await total()
  return async () => {
    // Each call gives the work since the call before and begins a new span. Whoever measures has
    // to call it once beforehand and drop the result.
    const before = last
    last = await total()
    return last - before
  }
}

const atRest = (page: Page): Promise<void> =>
  page.evaluate(() => new Promise<void>(resolve => requestIdleCallback(() => setTimeout(resolve, 100))))

const workOfKey = async (page: Page, work: () => Promise<number>): Promise<number> => {
  // The first key prepares what the others use.
  await page.keyboard.press('1')
  await atRest(page)
  // Drops the work of loading the page and of the first key from the count.
  await work()
  for (const key of KEYS) {
    await page.keyboard.type(key)
    await atRest(page)
  }
  // The mean of five keys, with the drawing that follows each of them.
  return (await work()) / KEYS.length
}

/** Gives a draft so many lines. */
const draftOf = ({ book }: Services, count: number): string => {
  // Changes the book of the local services, so it has to run before the page reads the invoice.
  // `keyInInvoice` calls it while it builds the address.
  const sale = book.sales.find(one => one.draft && one.companyId === book.companies[0]?.id)
  const [line] = sale?.lines ?? []
  if (!sale || !line) throw new Error('There is no draft')
  // Copies of one line, each with an id and key of its own, so that the page can tell them apart.
  sale.lines = Array.from({ length: count }, (_, place) => ({ ...line, id: 1_000_000 + place, key: `line-${place}` }))
  return sale.key
}

const keyInInvoice = async (page: Page, services: Services, work: () => Promise<number>, lines: number) => {
  await page.evaluate(`location.hash = '/sales/${draftOf(services, lines)}/edit'`)
  // Each line has one button to remove it, so their number tells when the whole invoice is drawn.
  await page.waitForFunction(
    count => document.querySelectorAll('[role=row] [aria-label^=Remove]').length === count,
    {},
    lines,
  )
  await pause(1_000)
  // With the old content selected, the first key replaces it and the others are added behind.
  await page.evaluate(() => document.querySelector<HTMLInputElement>('[role=row] input')?.select())
  const cost = await workOfKey(page, work)
  // Leaves the editor, so that the next invoice is opened anew and not as a change of this one.
  await page.evaluate(`location.hash = '/'`)
  await pause(1_000)
  return cost
}

const count = (page: Page, selector: string) => page.$$eval(selector, found => found.length)

const TASKS = 500

/** The requests for tasks when one of them is moved on a board that shows them all. */
const moveOnBoard = async (page: Page, { book, switches }: Services): Promise<number> => {
  const model = book.tasks[0]
  const project = book.projects.find(({ id }) => id === model?.projectId)
  if (!model || !project) throw new Error('There is no task')
  // The project's own tasks go, so that the board holds exactly the 500 made here.
  book.tasks = book.tasks.filter(({ projectId }) => projectId !== project.id)
  for (let id = 1; id <= TASKS; id++)
    book.tasks.push({ ...model, id: 1_000_000 + id, key: `TASK-${id}`, status: 'Open' })
  await page.evaluate(`location.hash = '/projects/${project.key}/tasks'`)
  // The board shows its tasks in portions. The last enabled button of the footer is pressed until
  // all the cards are there, since a move is to be measured on a full board.
  while ((await count(page, 'main [data-task]')) < TASKS) {
    await page.$$eval('main footer button:enabled', buttons => buttons.at(-1)?.click())
    await pause(100)
  }
  const requests = () => switches.requests().filter(({ path }) => path.endsWith('project_workspace')).length
  // Taken after the board is filled, so the requests that loaded it are not counted.
  const before = requests()
  await page.locator('[data-task="TASK-1"] [role=combobox]').click()
  await page.locator('[role=option] ::-p-text(Done)').click()
  // The card has to stand in its new column before the wait for later requests begins.
  await page.locator('section[aria-label=Done] [data-task="TASK-1"]').wait()
  // Whatever else the event of this change leads to.
  await pause(5_000)
  return requests() - before
}

export const drawingFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  const application = new Application({ services })
  try {
    await application.start()
    const { page } = application
    await openWorkspace(application, services, 'erpnext', 'ines')
    const work = await workMeter(page)
    const short = await keyInInvoice(page, services, work, SHORT)
    const long = await keyInInvoice(page, services, work, LONG)
    const move = await moveOnBoard(page, services)
    // The long invoice has 20 times the lines of the short one, but a key in it may cost at most 3
    // times the work. The limit for the move is 500 / 50 = 10 requests.
    return [
      { name: `work of a key in an invoice of ${LONG} lines`, value: long, unit: 'ms' },
      { name: `the same, against one of ${SHORT}`, value: long / short, unit: '×', limit: 3 },
      { name: `move on a board of ${TASKS} tasks`, value: move, unit: 'req', limit: TASKS / 50 },
    ]
  } finally {
    await application.close()
    await services.stop()
  }
}
