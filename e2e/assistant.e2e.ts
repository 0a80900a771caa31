// The assistant over the bridge, as its page speaks to it.

import { readFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, it } from 'vitest'
import type { VynAiRealtimeEvent, VynAiStreamEvent } from '../shared/assistant/index.ts'
import type { VynAiReconcileSnapshot } from '../shared/realtime.ts'
import { launchSignedIn, serve, until } from './harness.ts'

const services = await serve({ today: '2026-03-31' })

/** What the page was told, kept on its window. */
interface Told {
  events: VynAiRealtimeEvent[]
  pieces: VynAiStreamEvent[]
  snapshots: VynAiReconcileSnapshot[]
  /**
   * Goes up whenever the page is told that the stream starts over. The test compares the number
   * before and after the break.
   */
  resets: number
}

// The same course with and without a workspace; undefined stands for the sign-in without one.
it.each([
  ['Vyn POS', undefined],
  ['a Vyn Enterprise workspace', 'acme'],
])('a reply at %s comes in pieces, and what is lost on the way is caught up', async (_, workspace) => {
  const { switches } = services
  switches.reset()
  // Slowly: the connection has to break before the reply is whole.
  switches.setAssistant({ pace: 3 })
  const application = await launchSignedIn(services, { workspace })
  // The listeners are in place before anything is said, so no early piece is missed. What they
  // collect hangs on the window, where later calls can reach it.
  await application.onScreen(({ realtime }) => {
    const told: Told = { events: [], pieces: [], snapshots: [], resets: 0 }
    Object.assign(window, { told })
    realtime.onVynAiEvent(event => told.events.push(event))
    realtime.onVynAiStream(piece => told.pieces.push(piece))
    realtime.onVynAiReconcile(snapshot => told.snapshots.push(snapshot))
    realtime.onVynAiStreamReset(() => told.resets++)
  })
  // Each call brings a fresh copy out of the page. A copy that was taken earlier does not grow.
  const told = () => application.page.evaluate('window.told') as Promise<Told>
  // Pushes until one gets through: before the connection stands, a live reply would have nobody to
  // go to.
  await until('the assistant’s connection', () => switches.pushToAssistant('mara', 'vyn-ai.event', {}))

  // Without a chat id a new chat begins, and the receipt names it.
  const receipt = await application.onScreen(
    ({ vynAi }, clientToken) => vynAi.send({ chatId: null, body: 'How are sales this month?', clientToken }),
    crypto.randomUUID(),
  )
  if ('error' in receipt) throw new Error(receipt.error)
  const { chat_id: chatId, message_id: messageId } = receipt
  // One piece gives an empty string, which lets the wait go on. Two, such as "Sales " and "are
  // up", give "Sales are up", the start that the whole reply must contain.
  const written = await until('two pieces of the reply', async () => {
    const texts = (await told()).pieces.filter(({ kind }) => kind === 'answer_delta').map(({ text }) => text)
    return texts.length > 1 ? texts.join('') : ''
  })

  // Read before the connection is cut, so that the reset caused by the cut is counted.
  const { resets } = await told()
  switches.setLiveConnections(false)
  switches.setAssistant({ pace: 1 })
  const page = await until('the whole reply', async () => {
    // Asks by request instead of waiting for the stream, which is down. Messages after the
    // person's own are wanted, and null keeps asking while the assistant works.
    const found = await application.onScreen(({ vynAi }, input) => vynAi.messages(input), { chatId, after: messageId })
    return found.chat.working ? null : found
  })
  expect(page.messages).toMatchObject([{ role: 'vyn', body: expect.stringContaining(written) }])
  const { events, resets: resetsNow } = await told()
  expect(resetsNow).toBeGreaterThan(resets)
  // The end of the reply was missed live. Otherwise there would be nothing to catch up below.
  expect(events.map(({ type }) => type)).not.toContain('completed')

  switches.setLiveConnections(true)
  const chat = await until('a list of chats that knows of the reply', async () => {
    // Each snapshot is a list of its own, so the latest one counts. Before the first there are no
    // chats to search.
    const chats = (await told()).snapshots.at(-1)?.chats ?? []
    return chats.find(({ id, execution_state }) => id === chatId && execution_state === 'completed')
  })
  // The last event that the page heard marks where the replay sets in. The replay has to end with
  // the completion, at the same version that the list of chats gives.
  const afterVersion = events.at(-1)?.version
  const replay = await application.onScreen(({ vynAi }, input) => vynAi.events(input), { chatId, afterVersion })
  expect(replay.events.at(-1)).toMatchObject({ type: 'completed', version: chat.event_version })

  // The connection has to stand again before the next message, so that its events arrive live.
  await until('the assistant’s connection', () => switches.pushToAssistant('mara', 'vyn-ai.event', {}))
  await switches.say('mara', 'And expenses?', { chatId, workspace: workspace && services.workspaces[0] })
  await until('the next reply', async () => (await told()).events.some(({ type }) => type === 'completed'))
})

it('a file goes to the assistant and comes back; a turn is stopped, and a reply written anew', async () => {
  const { switches } = services
  switches.reset()
  switches.setAssistant({ pace: 0 })
  const application = await launchSignedIn(services)

  // The first file is attached and the second is where the download goes, so equal contents show
  // the way there and back.
  const [sent, saved] = ['prices.csv', 'copy.csv'].map(name => join(application.userData, name)) as [string, string]
  writeFileSync(sent, 'Pan,12\n')
  // Both file dialogs have their answers before the page opens either of them.
  Object.assign(application.system.script, { openFiles: [sent], saveFile: saved })
  const receipt = await application.onScreen(async ({ vynAi }, clientToken) => {
    const attachment = await vynAi.selectAttachment()
    if (!attachment) throw new Error('Nothing was attached')
    await vynAi.downloadAttachment(attachment)
    return vynAi.send({ chatId: null, body: 'How are sales?', clientToken, attachmentIds: [attachment.id] })
  }, crypto.randomUUID())
  expect(readFileSync(saved, 'utf8')).toBe('Pan,12\n')
  if ('error' in receipt) throw new Error(receipt.error)
  const { chat_id: chatId, message_id: after } = receipt
  // Waits for the last message after the given one. While the assistant works, or when there is no
  // message yet, the answer is undefined and the question is repeated.
  const reply = (to: number) =>
    until('a reply', async () => {
      const page = await application.onScreen(({ vynAi }, input) => vynAi.messages(input), { chatId, after: to })
      return page.chat.working ? undefined : page.messages.at(-1)
    })

  const { id: messageId } = await reply(after)
  await application.onScreen(({ vynAi }, input) => vynAi.retryMessage(input), { chatId, messageId })
  // Looks behind the reply that was retried, so the old reply cannot pass for the new one.
  expect((await reply(messageId)).role).toBe('vyn')

  // The assistant leaves the next turn unfinished, so there is still something to cancel.
  switches.setAssistant({ working: false })
  await switches.say('mara', 'And expenses?', { chatId })
  const stopped = await application.onScreen(({ vynAi }, input) => vynAi.cancel(input), { chatId })
  expect(stopped).toMatchObject({ id: chatId, status: 'cancelled' })
  const { chats } = await application.onScreen(({ vynAi }) => vynAi.chats())
  // The list of chats has to tell the same as the answer to the cancelling.
  expect(chats.find(({ id }) => id === chatId)?.execution_state).toBe('cancelled')
})
