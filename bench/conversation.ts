// How quickly a long conversation with the assistant follows: when it is opened, while somebody writes, and while a reply
// comes in many small pieces.

import { setTimeout as pause } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { Application, until } from '../e2e/running-application.ts'
import { type Services, startServices } from '../local-services/index.ts'
import { MAX_TRANSCRIPT_MESSAGES, type VynAiStreamEvent } from '../shared/assistant/index.ts'
import { type Figure, median, milliseconds } from './figure.ts'
import { longestFrame, NO_FRAME_DROPPED_MS } from './frames.ts'
import { openWorkspace } from './open-workspace.ts'

const ROUNDS = 5
const MESSAGES = 1_000
const TITLE = 'The long conversation'
/**
 * `lengthen` makes 999 messages with the indices 0 to 998. The last index is even, so the newest
 * message is this question of the owner.
 */
const NEWEST = `Who owes us money? ${MESSAGES - 2}`
const TEXT = 'How much is overdue?'
const KEY_EVERY_MS = 80
const PIECE_EVERY_MS = 10
const PIECES = 200

/** From the click on a chat until its newest message has been painted. */
const openingTime = (page: Page, title: string, newest: string): Promise<number> =>
  page.evaluate(
    (wanted, text) =>
      new Promise<number>((resolve, reject) => {
        // Also ends the wait when no row has the title and nothing was clicked. After the promise
        // has resolved, this late rejection changes nothing.
        setTimeout(() => reject(new Error(`${wanted} was not opened`)), 10_000)
        const begun = performance.now()
        const rows = [...document.querySelectorAll<HTMLElement>('aside button')]
        rows.find(row => row.textContent?.startsWith(wanted))?.click()
        const look = () =>
          document.querySelector('[role=log]')?.textContent?.includes(text)
            ? // What is asked for in a frame comes after its painting.
              requestAnimationFrame(() => setTimeout(() => resolve(performance.now() - begun)))
            : setTimeout(look)
        look()
      }),
    title,
    newest,
  )

/** Sends pieces of a reply as the service does, only faster. */
const stream = async ({ switches }: Services, last: VynAiStreamEvent): Promise<void> => {
  // Each pause is reckoned from here and not from the piece before, so a slow push shortens the
  // next wait and delays do not add up.
  const begun = performance.now()
  for (let piece = 1; piece <= PIECES; piece++) {
    const occurred_at = new Date().toISOString()
    const expires_at = new Date(Date.now() + 10_000).toISOString()
    // Each twentieth piece is a table, the last one, 200, included. The last piece with a number
    // in its text is therefore 199, and `streaming` looks for that one.
    const text = piece % 20 ? `**word** ${piece} of a reply ` : '\n\n| a | b |\n| --- | --- |\n| 1 | 2 |\n\n'
    // The numbering goes on from the last piece that the service sent itself: after sequence 7
    // come 8, 9 and so on.
    const frame = { ...last, sequence: last.sequence + piece, kind: 'answer_delta', text, occurred_at, expires_at }
    switches.pushToAssistant('mara', 'vyn-ai.stream', frame)
    await pause(Math.max(0, begun + piece * PIECE_EVERY_MS - performance.now()))
  }
}

/** The longest frame while a reply comes. */
const streaming = async (application: Application, services: Services, chatId: number): Promise<number> => {
  const { page } = application
  const { switches } = services
  // Without this, `until` would be content with a piece of the round before.
  await page.evaluate('window.lastPiece = null')
  switches.setAssistant({ pace: 1 })
  await switches.say('mara', 'Who owes us money?', { chatId })
  const last = await until('a piece', () => page.evaluate('window.lastPiece') as Promise<VynAiStreamEvent | null>)
  // From here on the service writes nothing more itself.
  switches.setAssistant({ pace: 10_000 })
  // Pieces already on their way arrive in this time. The newest is read only afterwards, so that
  // the sequence numbers of `stream` follow it without an overlap.
  await pause(200)
  const newest = (await page.evaluate('window.lastPiece')) as VynAiStreamEvent
  // Not awaited yet: the frames are watched for 200 × 10 ms = 2 s while `stream` sends its pieces.
  // Awaiting it here would measure a page at rest.
  const longest = longestFrame(page, PIECES * PIECE_EVERY_MS)
  await stream(services, newest ?? last)
  const figure = await longest
  // A page that ignored the pieces would have short frames too, so the figure counts only if the
  // text has arrived in the log.
  const isShown = await page.$eval(
    '[role=log]',
    (log, text) => log.textContent?.includes(text),
    `${PIECES - 1} of a reply`,
  )
  if (!isShown) throw new Error('The reply was not shown')
  // The service's own reply is still open at its slow pace. It is cancelled, and the button has to
  // vanish, before the next round asks again in the same chat.
  await application.onScreen(({ vynAi }, id) => vynAi.cancel({ chatId: id }), chatId)
  await page.waitForSelector('[aria-label="Stop generating"]', { hidden: true })
  return figure
}

const REPLY = `Two customers are past due, together **USD 15,554.50**. I would start with the largest.

| Customer | Overdue | Days late |
| --- | --- | --- |
| Ada Ltd | USD 9,840.00 | 34 |
| Bell & Sons | USD 5,714.50 | 21 |

- A reminder is drafted for each.
- Nothing has been sent.`

/** The chat's next reading finds as many messages. */
const lengthen = ({ switches }: Services, chatId: number): void => {
  // The messages lie one minute apart, so the newest is dated two minutes ago and none lies in the
  // future.
  const start = Date.now() - MESSAGES * 60_000
  const messages = Array.from({ length: MESSAGES - 1 }, (_, index) => ({
    id: index + 1,
    role: index % 2 ? 'vyn' : 'owner',
    body: index % 2 ? REPLY : `Who owes us money? ${index}`,
    created_at: new Date(start + index * 60_000).toISOString(),
  }))
  const chat = { id: chatId, title: TITLE, status: 'completed', working: false }
  // The transcript is cut into pages, oldest first, with one prepared answer for each. The last
  // page may be shorter.
  for (let page = 0; page < messages.length; page += MAX_TRANSCRIPT_MESSAGES)
    switches.fault({
      path: `/vyn-ai/chats/${chatId}`,
      method: 'GET',
      status: 200,
      body: { ok: true, data: { chat, messages: messages.slice(page, page + MAX_TRANSCRIPT_MESSAGES) } },
    })
}

export const conversationFigures = async (): Promise<Figure[]> => {
  const services = await startServices()
  const { switches } = services
  const application = new Application({ services })
  try {
    switches.setAssistant({ pace: 0 })
    const chatId = await switches.say('mara', TITLE)
    await application.start()
    const { page } = application
    await openWorkspace(application, services, 'vyn', 'mara')
    await page.evaluate(`location.hash = '/vyn-ai'`)
    await page.locator('aside ::-p-text(Best customers)').wait()

    const openings: number[] = []
    // Runs six times, because the first opening is left out of the median and five are to remain.
    for (let round = 0; round <= ROUNDS; round++) {
      // The other chat is opened in between, so that the click on the long one changes what the
      // log shows.
      await openingTime(page, 'Best customers', 'bought the most')
      await pause(300)
      // Has to come before the click, whose reading is to find the long transcript.
      lengthen(services, chatId)
      openings.push(await openingTime(page, TITLE, NEWEST))
      // It is read anew behind what is shown.
      await page.waitForSelector('textarea[placeholder^="Ask"]')
      await pause(300)
    }

    await page.focus('textarea')
    const typing: number[] = []
    for (let round = 0; round < ROUNDS; round++) {
      // Watches for 20 characters × 80 ms = 1.6 s and is started before the first key, so that it
      // covers the typing.
      const longest = longestFrame(page, TEXT.length * KEY_EVERY_MS)
      await page.keyboard.type(TEXT, { delay: KEY_EVERY_MS })
      typing.push(await longest)
    }

    // Keeps the newest piece on `window`, where `streaming` reads it from outside the page. One
    // subscription serves all the rounds.
    await application.onScreen(({ realtime }) => {
      realtime.onVynAiStream(piece => Object.assign(window, { lastPiece: piece }))
    })
    const frames: number[] = []
    for (let round = 0; round < ROUNDS; round++) frames.push(await streaming(application, services, chatId))
    return [
      // The first one reads it.
      ...milliseconds(
        { [`opening of a chat of ${MESSAGES} messages that was read before`]: median(openings.slice(1)) },
        100,
      ),
      ...milliseconds(
        {
          'longest frame while a message is written in it': median(typing),
          'longest frame while a reply comes in 100 pieces a second': median(frames),
        },
        NO_FRAME_DROPPED_MS,
      ),
    ]
  } finally {
    // The application goes first, while the services it talks to are still there.
    await application.close()
    await services.stop()
  }
}
