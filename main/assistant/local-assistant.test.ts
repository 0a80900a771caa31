// The client and the assistant of this machine, by TLS and for real questions.

import { randomUUID } from 'node:crypto'
import { beforeEach, expect, it } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import type { VynAiMessage, VynAiSendInput } from '../../shared/assistant/index.ts'
import { createHttp, systemClock } from '../core/index.ts'
import { localPos } from '../gateway/vyn/local-pos.ts'
import type { DesktopSession } from '../identity/index.ts'
import { createVynAiService } from './index.ts'
import { workspaceSession } from './scripted-workspace.ts'

const vynApi = 'https://pos.vyn.test/mobile-app/v1'
const site = 'https://acme.enterprise.vyn.test'
const http = createHttp()
/**
 * The services start once for all tests in this file. The day is fixed, so that a question about
 * February means the same month on every run.
 */
const services = await startRoutedServices({ today: '2026-03-12' })
const logged: string[] = []
const vynAi = createVynAiService({
  clock: systemClock,
  http,
  vynApiUrl: () => vynApi,
  // The level is dropped and only the text is kept, which is enough to check that nothing was
  // logged.
  log: (_, message) => logged.push(message),
})

let pos: DesktopSession

// The switches are reset before the pace is set, so that the reset can't undo it. The log is
// emptied in place because the client's log function writes to this same array.
beforeEach(async () => {
  services.switches.reset()
  services.switches.setAssistant({ pace: 0 })
  pos = (await localPos(vynApi, 'mara', services.password)).session
  logged.length = 0
})

/**
 * A message opens a new chat under a fresh token unless `more` says otherwise. It is spread last,
 * so a test can pass its own token to repeat a message.
 */
const send = (session: DesktopSession, body: string, more: Partial<VynAiSendInput> = {}) =>
  vynAi.send(session, { chatId: null, body, clientToken: randomUUID(), ...more })

/** Waits for the reply to a message. */
const replyTo = async (session: DesktopSession, chat: number, message: number): Promise<VynAiMessage> => {
  // Set inside the poll below and returned after it. The cast at the end holds because the poll
  // succeeds only once a reply was found.
  let reply: VynAiMessage | undefined
  await expect
    .poll(async () => {
      const page = await vynAi.messages(session, chat, message)
      // A reply alone is not enough: the chat must also have stopped working, or a test could go
      // on in the middle of a turn.
      reply = page.messages.find(({ role }) => role === 'vyn')
      return !page.chat.working && reply !== undefined
    })
    .toBe(true)
  return reply as VynAiMessage
}

it('has a conversation', async () => {
  const { chat_id, message_id } = await send(pos, 'What profit did we make in February?')
  const reply = await replyTo(pos, chat_id, message_id)
  expect(reply).toMatchObject({ body: expect.stringContaining('AED'), activity_snapshot: { truncated: false } })

  // Two events are asked for and the turn has more, so has_more must be true.
  const first = await vynAi.events(pos, chat_id, 0, 2)
  expect(first).toMatchObject({ has_more: true, events: [{ type: 'queued' }, { type: 'claimed' }] })
  // Makes the service declare its history unavailable, so the next call gets a snapshot of the
  // chat to start over from instead of further events.
  services.switches.setAssistant({ replayReset: 'history_unavailable' })
  const reset = await vynAi.events(pos, chat_id, 1)
  expect(reset).toMatchObject({ reset_required: true, snapshot: { chat_id, working: false } })

  // The id is that of the reply, not of the question. The one answer that it replaces is counted
  // in `superseded`.
  const again = await vynAi.retryMessage(pos, chat_id, reply.id, 'retry_only', randomUUID(), 'Shorter')
  expect(again).toMatchObject({ chat_id, superseded: 1 })
  const next = await replyTo(pos, chat_id, reply.id)
  expect(await vynAi.requestSpeech(pos, chat_id, next.id, randomUUID())).toMatchObject({ message_id: next.id })
  // message_id is the user's own question, and only replies can be read aloud.
  await expect(vynAi.requestSpeech(pos, chat_id, message_id, randomUUID())).rejects.toThrow(
    'This message cannot be summarised aloud.',
  )
})

it('keeps chats, projects and files in order', async () => {
  const { project } = await vynAi.createProject(pos, { name: 'Audit', instructions: 'Be exact.' })
  const { chat_id, message_id } = await send(pos, 'How are sales?', { projectId: project.id, title: 'Sales' })
  await replyTo(pos, chat_id, message_id)
  expect((await vynAi.chats(pos, { projectId: project.id })).chats).toMatchObject([{ id: chat_id, title: 'Sales' }])
  // Once archived, the chat shows up in the archived list only; the plain list below must not
  // contain it.
  await vynAi.updateChat(pos, chat_id, { archived: true, title: 'Old sales' })
  expect((await vynAi.chats(pos, { archived: true })).chats.map(({ title }) => title)).toContain('Old sales')
  expect((await vynAi.chats(pos)).chats.map(({ id }) => id)).not.toContain(chat_id)

  const content = new TextEncoder().encode('a,b\n1,2\n')
  const upload = { name: 'Zahlen 1.csv', mimeType: 'text/csv', content }
  const attachment = await vynAi.uploadAttachment(pos, upload)
  expect(await vynAi.downloadAttachment(pos, attachment)).toEqual({ content, mimeType: 'text/csv' })
  // The project file has an id of its own. Adding takes the id of the attachment, but removing
  // takes the id of the file.
  const { file } = await vynAi.addProjectFile(pos, project.id, attachment.id)
  expect((await vynAi.projectFiles(pos, project.id)).files).toEqual([file])
  await vynAi.removeProjectFile(pos, project.id, file.id)
  // Only the name is sent, so the instructions given at creation must survive. The file count is
  // back to 0 after the removal above.
  await vynAi.updateProject(pos, project.id, { name: 'Audit 2026' })
  expect((await vynAi.projects(pos)).projects).toContainEqual(
    expect.objectContaining({ id: project.id, name: 'Audit 2026', instructions: 'Be exact.', file_count: 0 }),
  )
  // Deleting a project leaves its chats in place without a project. The chat is looked up among
  // the archived ones, as it was archived above. If it were gone, the lookup would give undefined,
  // which is not null, and the test would fail.
  await vynAi.deleteProject(pos, project.id)
  expect((await vynAi.chats(pos, { archived: true })).chats.find(({ id }) => id === chat_id)?.project_id).toBeNull()
  await vynAi.deleteChat(pos, chat_id)
  expect(logged).toEqual([])
})

it('stops a turn, and tells an outcome that nobody knows from a refusal', async () => {
  // With the assistant not working, the question stays unanswered and there is still a turn to
  // stop.
  services.switches.setAssistant({ working: false })
  const { chat_id } = await send(pos, 'How are sales?')
  expect(await vynAi.cancel(pos, chat_id, randomUUID())).toMatchObject({ id: chat_id, status: 'cancelled' })

  // The message reaches the service but its answer is dropped, so the client can't know the
  // outcome and must allow the same token again.
  services.switches.fault({ path: '/vyn-ai/chats/messages', drop: 'after' })
  const clientToken = randomUUID()
  await expect(send(pos, 'And expenses?', { clientToken })).rejects.toMatchObject({ retrySameToken: true })
  // Both repeats under that token must report the same message id, which shows that the question
  // was stored once.
  const { message_id } = await send(pos, 'And expenses?', { clientToken })
  expect((await send(pos, 'And expenses?', { clientToken })).message_id).toBe(message_id)

  // This refusal concerns the proof of the session and not the request, so it becomes the error
  // that asks for a renewed session.
  services.switches.fault({ path: '/vyn-ai/chats', status: 403, code: 'DEVICE_MISMATCH' })
  await expect(vynAi.chats(pos)).rejects.toThrow('Vyn AI is reconnecting to your secure session.')
  // A chat that doesn't exist is a definite refusal, so repeating under the same token is not
  // offered.
  await expect(vynAi.messages(pos, 999_999)).rejects.toMatchObject({ retrySameToken: false })
})

it('saves settings, and leaves those that are not named', async () => {
  const [{ slug } = { slug: 'general' }] = (await vynAi.settings(pos)).personas
  await vynAi.saveSettings(pos, { standing_prompt: 'Be kind', persona: slug, show_token_usage: false })
  // The empty prompt is a value and clears the saved one, whereas show_token_usage is not named
  // and keeps the false from the save before.
  await vynAi.saveSettings(pos, { standing_prompt: '', persona: slug, read_aloud_mode: 'full' })
  expect((await vynAi.settings(pos)).preferences).toEqual({
    ...{ standing_prompt: '', persona: slug, show_token_usage: false, read_aloud_mode: 'full' },
  })
})

it('prepares documents in a workspace, and takes feedback', async () => {
  const session = await workspaceSession(site, vynApi, services.password)
  const { chats } = await vynAi.chats(session)
  expect(chats.length).toBeGreaterThan(0)
  const { companies } = session
  // The customer is taken from company 1 of the book, and the draft is expected for the first
  // company of the session.
  const customer = services.book.contacts.find(({ kind, companyId }) => kind === 'customer' && companyId === 1)
  const chosen = await send(session, `Draft an invoice for ${customer?.displayName}: 1 milk pan`)
  const { document_work: work } = await replyTo(session, chosen.chat_id, chosen.message_id)
  expect(work?.documents).toMatchObject([{ doctype: 'Sales Invoice', company: companies[0]?.name }])

  const target = { chatId: chosen.chat_id, iterationId: work?.iteration_id ?? '' }
  // The same work must come back by three ways: with the reply, when asked for by its iteration,
  // and in the list of completions.
  expect(await vynAi.documentWork(session, target)).toEqual(work)
  const { completions } = await vynAi.documentCompletions(session, '0')
  expect(completions.map(({ document_work }) => document_work)).toContainEqual(work)
  const feedback = { ...target, message: 'Thank you', clientToken: randomUUID() }
  expect(await vynAi.documentFeedback(session, feedback)).toMatchObject({ chat_id: chosen.chat_id })
})

it('finds the mail of the business page by page, and that of each kind of record', async () => {
  const session = await workspaceSession(site, vynApi, services.password)
  const { records, nextCursor } = await vynAi.communicationHistory(session, 'communications', {})
  const next = await vynAi.communicationHistory(session, 'communications', { cursor: nextCursor ?? '' })
  expect(next.records[0]?.id).not.toBe(records[0]?.id)
  // Records without a native reference become an empty list, which flatMap drops.
  const kinds = [...records, ...next.records].flatMap(({ nativeReference }) => nativeReference ?? [])
  for (const doctype of ['Sales Invoice', 'Purchase Invoice', 'Customer', 'Supplier', 'Item']) {
    const { name = '' } = kinds.find(one => one.doctype === doctype) ?? {}
    // A name seen on the two pages above is used as a filter, which must then find at least one
    // record.
    const filters = { native_doctype: doctype, native_name: name }
    expect((await vynAi.communicationHistory(session, 'communications', filters)).records.length).toBeGreaterThan(0)
  }
  const sold = { entity_type: 'invoice', transaction_type: 'sell' }
  const sent = await vynAi.communicationHistory(pos, 'outbox', {
    ...sold,
    entity_id: String(services.book.sales[0]?.id),
  })
  // toMatchObject compares the length of arrays too, so there must be exactly one record with
  // exactly one attachment.
  expect(sent.records).toMatchObject([{ status: 'sent', attachments: [{ mimeType: 'application/pdf' }] }])
  expect((await vynAi.communicationAccounts(pos)).some(({ canSend }) => canSend)).toBe(false)
})

it('remembers, and describes a product by what the business knows of it', async () => {
  await vynAi.memoryPreferences(pos, { automatic_creation: false })
  const [first] = (await vynAi.memories(pos, { limit: 1 })).memories
  expect(await vynAi.deleteMemory(pos, first?.id ?? '')).toMatchObject({ deleted: true })
  expect((await vynAi.memories(pos)).memories).not.toContainEqual(first)

  // A product without attributes would leave the last check with nothing to look for, so one that
  // has some is chosen.
  const product = services.book.products.find(({ companyId, attributes }) => companyId === 1 && attributes.length > 0)
  // The name is made up and the sku is the product's key. The description must therefore open with
  // the given name and take its details from the book.
  const facts = { name: 'Copper pan', sku: product?.key ?? '' }
  const { description } = await vynAi.suggestProductDescription(pos, facts, randomUUID())
  expect(description).toMatch(/^Copper pan /)
  expect(description).toContain(product?.attributes[0]?.values[0])
})
