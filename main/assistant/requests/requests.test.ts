/*
 * Drives the requests from input to outcome against a scripted service. Each test gives
 * scriptedAssistant the answers in order, calls ask as a screen would, and then looks at sent or
 * asked for what went to the service and at said for effects such as a reconciliation or an opened
 * address. Tables cover accepted and refused inputs; the later tests change the broker's session
 * or generation, some of them while a request is under way. An accepted input must cause exactly
 * the expected traffic, and a refused one none.
 */
import { describe, expect, it } from 'vitest'
import type { RequestKey } from '../../../shared/channels.ts'
import { posSession, siteSession } from '../../identity/scripted-sessions.ts'
import { refusal, success } from '../scripted-service.ts'
import { scriptedAssistant } from './scripted-assistant.ts'

/**
 * One valid id serves as iteration, attachment and client token, so a refusal in the tables comes
 * from the other fields.
 */
const uuid = '00000000-0000-4000-8000-000000000001'
/**
 * A single answer with the fields of several replies, so that every row of the first table can use
 * it. It has no working flag, which is why reading messages asks for no reconciliation there.
 */
const chat = { chat: { id: 5, status: 'stopped' }, chats: [], messages: [], id: 5, deleted: true }

describe('a request', () => {
  // The last column is what realtime was told: the whole list and the changes ask for a
  // reconciliation, a filtered list and a page of messages don't.
  it.each<[RequestKey, unknown, string, string[]]>([
    ['vynAiChats', undefined, 'GET /chats', ['reconcile']],
    ['vynAiChats', { archived: false, projectId: null }, 'GET /chats', ['reconcile']],
    ['vynAiChats', { archived: true }, 'GET /chats?archived=1', []],
    ['vynAiUpdateChat', { chatId: '5', projectId: null }, 'PATCH /chats/5', ['reconcile']],
    ['vynAiDeleteChat', { chatId: 5 }, 'DELETE /chats/5', ['reconcile']],
    ['vynAiMessages', { chatId: 5, after: '12abc' }, 'GET /chats/5?after=12', []],
    ['vynAiMessages', { chatId: 5, after: -5 }, 'GET /chats/5', []],
    ['vynAiMessages', { chatId: 5, after: { toString: 1 } }, 'GET /chats/5', []],
    ['vynAiCancel', { chatId: 5 }, 'POST /chats/5/cancel', ['reconcile']],
  ])('%s %j asks the service for %s', async (key, input, path, said) => {
    const parts = scriptedAssistant(success(chat))
    await parts.ask(key, input)
    // Comparing the whole list also proves that one request was sent and no second one followed.
    expect(parts.asked()).toEqual([path])
    expect(parts.said).toEqual(said)
  })

  // toThrow looks for the text within the message, so a long sentence may be given by its
  // beginning.
  it.each<[RequestKey, unknown, string]>([
    ['vynAiChats', { archived: 'yes' }, 'That chat list request is invalid.'],
    ['vynAiChats', { all: true }, 'That chat list request is invalid.'],
    ['vynAiUpdateChat', { chatId: 5 }, 'There is nothing to change on this chat.'],
    ['vynAiUpdateChat', { chatId: 5, title: ' ' }, 'A chat title must be between 1 and 120 characters.'],
    ['vynAiUpdateChat', { chatId: 5, title: 7 }, 'That chat title is invalid.'],
    ['vynAiEvents', { chatId: 5, afterVersion: '007' }, 'That Vyn AI event cursor is invalid.'],
    ['vynAiEvents', { chatId: 5, limit: 101 }, 'That Vyn AI event page size is invalid.'],
    ['vynAiRetryMessage', { chatId: 5, messageId: 9, mode: 'again' }, 'That retry request is invalid.'],
    ['vynAiRequestSpeech', { chatId: 5 }, 'That chat is not available.'],
    ['vynAiJobs', { status: 'running' }, 'That background task filter is not available.'],
    ['vynAiCancelJob', { jobId: '0012' }, 'That background task is not available.'],
    ['vynAiDocumentWork', { chatId: '5', iterationId: uuid }, 'That document request is not available.'],
    ['vynAiDocumentFeedback', { chatId: 5, iterationId: uuid, message: ' ' }, 'Enter feedback of up to 8,000'],
    ['vynAiOpenWorkDocument', { chatId: 5, iterationId: uuid, documentIndex: 200 }, 'That document is not available.'],
    ['vynAiSelectAttachment', null, 'This attachment request is not supported.'],
    ['vynAiDownloadAttachment', { id: uuid, name: 'a', size: 1 }, 'That attachment is missing its integrity details.'],
    ['vynAiSaveSettings', { standing_prompt: 'x'.repeat(4_001) }, 'Standing instructions may be at most 4,000'],
    ['vynAiSaveSettings', { read_aloud_mode: 'FULL' }, 'Choose how Vyn AI should read answers aloud.'],
    ['vynAiProjects', {}, 'That project list request is invalid.'],
    ['vynAiCreateProject', {}, 'Give the project a name.'],
    ['vynAiCreateProject', { name: ' ' }, 'A project name must be between 1 and 120 characters.'],
    ['vynAiCreateProject', { name: 7 }, 'That project name is invalid.'],
    ['vynAiUpdateProject', { projectId: 7 }, 'There is nothing to change on this project.'],
    ['vynAiUpdateProject', { projectId: '7', name: 'A' }, 'That project is not available.'],
    ['vynAiUpdateProject', { projectId: 7, description: 'x'.repeat(2_001) }, 'A project description may be at most'],
    ['vynAiAddProjectFile', { projectId: 7, attachmentId: 'a/b' }, 'That attachment is not available.'],
    ['vynAiRemoveProjectFile', { projectId: 7, attachmentId: 'a/b' }, 'That file is not available.'],
    // As part of an address it would name the project.
    ['vynAiRemoveProjectFile', { projectId: 7, attachmentId: '..' }, 'That file is not available.'],
  ])('%s %j is refused before anything is sent', async (key, input, sentence) => {
    // No answer is scripted, since none of these inputs may get as far as the service.
    const { ask, said, sent } = scriptedAssistant()
    await expect(ask(key, input)).rejects.toThrow(sentence)
    expect([...sent, ...said]).toEqual([])
  })

  // A 404 shows that the change did not happen. After a timeout nobody knows, so the chats have to
  // be compared again.
  it.each([
    ['was refused asks for no reconciliation', refusal(404), []],
    ['may have been carried out asks for one', 'timeout' as const, ['reconcile']],
  ])('that %s', async (_, answer, expected) => {
    const { ask, said } = scriptedAssistant(answer)
    await expect(ask('vynAiRetryMessage', { chatId: 5, messageId: 9 })).rejects.toThrow()
    // Only the reconciliations are picked out; anything else that was said doesn't matter to this
    // rule.
    expect(said.filter(one => one === 'reconcile')).toEqual(expected)
  })
})

it('looks again soon while a chat works', async () => {
  const { ask, said } = scriptedAssistant(success({ chat: { id: 5, working: true } }))
  await ask('vynAiMessages', { chatId: 5 })
  // A working chat leads to the later kind of reconciliation, a different word from the immediate
  // 'reconcile' in the tables.
  expect(said).toEqual(['reconcile later'])
})

// The second row shows that a prompt that is no text and an unfit persona fall back to the
// defaults instead of failing. The third shows that a valid prompt keeps its outer spaces.
it.each<[unknown, object]>([
  [undefined, { standing_prompt: '', persona: 'general' }],
  [
    { standing_prompt: 7, persona: 'Sales Team' },
    { standing_prompt: '', persona: 'general' },
  ],
  [
    { standing_prompt: ' Be kind ', persona: 'sales', show_token_usage: false, read_aloud_mode: 'full' },
    { standing_prompt: ' Be kind ', persona: 'sales', show_token_usage: false, read_aloud_mode: 'full' },
  ],
])('saves the settings %j', async (input, body) => {
  const { ask, sent } = scriptedAssistant(success({ preferences: { persona: 'sales' }, more: 1 }))
  // The answer's extra field, more, must not come through; the strict comparison would also notice
  // a key left as undefined.
  expect(await ask('vynAiSaveSettings', input)).toStrictEqual({ preferences: { persona: 'sales' } })
  expect(sent[0]?.body).toEqual(body)
})

it('answers refused feedback instead of failing', async () => {
  const feedback = { chatId: 5, iterationId: uuid, message: 'Good', clientToken: uuid }
  // The answers are used in turn: the first request is refused with 422, the second runs into a
  // timeout.
  const { ask } = scriptedAssistant(refusal(422, { message: 'Too late' }), 'timeout')
  // A clear refusal is final for its token, and the service's own message is shown.
  expect(await ask('vynAiDocumentFeedback', feedback)).toEqual({ error: 'Too late', retry_same_token: false })
  // After a timeout the feedback may have arrived, so the same token has to be used again to keep
  // it from counting twice.
  expect(await ask('vynAiDocumentFeedback', feedback)).toMatchObject({ retry_same_token: true })
})

describe('a completed document', () => {
  const invoice = { provider: 'erpnext', doctype: 'Sales Invoice', name: 'A-1', modified: '2026-01-02 09:00:00' }
  // Builds completed work with one document, so index 0 is the only one that exists; the company
  // decides whether the session may open it.
  const work = (company: string) =>
    success({
      document_work: {
        ...{ iteration_id: uuid, state: 'completed', summary: 'One', can_give_feedback: true },
        documents: [{ ...invoice, company }],
      },
    })
  // A site session that also carries the vyn part of the other one, so that it can use the
  // assistant and still has a workspace to open.
  const session = { ...siteSession, vyn: posSession.vyn }
  const open = { chatId: 5, iterationId: uuid, documentIndex: 0 }

  it('opens in the workspace', async () => {
    const { ask, broker, said } = scriptedAssistant(work('Acme'))
    // The backend is checked before the client is called, so this refusal leaves the scripted
    // answer for the second ask.
    await expect(ask('vynAiOpenWorkDocument', open)).rejects.toThrow('This document belongs to an ERP workspace.')
    broker.active = session
    await ask('vynAiOpenWorkDocument', open)
    expect(said).toEqual(['browse: https://acme.test/app/sales-invoice/A-1'])
  })

  it('of another company, or for the next user, does not', async () => {
    // The document exists and is completed; its company alone, missing from the session's
    // companies, causes the refusal.
    const other = scriptedAssistant(work('Other'))
    other.broker.active = session
    await expect(other.ask('vynAiOpenWorkDocument', open)).rejects.toThrow('not available to this account')
    const next = scriptedAssistant(work('Acme'))
    next.broker.active = session
    // Not awaited, so that the generation can change while the request is under way. The handler
    // has noted the earlier number by then.
    const opening = next.ask('vynAiOpenWorkDocument', open)
    // The active session stays the same and still has the company, so the generation alone must be
    // enough to stop the opening.
    next.broker.generation++
    await expect(opening).rejects.toThrow('Your session changed while opening this document.')
    // The rejection is not enough: no address may have been opened before it either.
    expect(next.said).toEqual([])
  })
})

describe('a description of a product', () => {
  const options = success({ available: true, max_length: 2000 })
  const withInventory = { ...posSession, permissions: ['inventory'] }

  it('is for those who may see the products', async () => {
    const { ask, broker, sent } = scriptedAssistant(options, success({ description: 'A pan.' }))
    // Both requests are refused for lack of access, and the empty sent below shows that neither
    // used up a scripted answer.
    for (const key of ['vynAiProductDescriptionOptions', 'vynAiProductDescription'] as const)
      await expect(ask(key, { name: 'Pan' })).rejects.toThrow('Inventory access is required for product suggestions.')
    expect(sent).toEqual([])
    broker.active = withInventory
    // The two answers are used in order: the options come first, then the description.
    expect(await ask('vynAiProductDescription', { name: 'Pan' })).toEqual({ description: 'A pan.' })
  })

  it('does not reach the next business', async () => {
    const { ask, broker, sent } = scriptedAssistant(options, success({ description: 'A pan.' }))
    broker.active = withInventory
    const suggesting = ask('vynAiProductDescription', { name: 'Pan' })
    // The next session has the same permissions and differs in its business, so the identity check
    // has to notice it.
    broker.active = { ...withInventory, vyn: { ...posSession.vyn, business_id: 8 } }
    await expect(suggesting).rejects.toThrow('Your session changed while the description was being prepared.')
    // One request had already gone out. The check stopped the work before the second, so the
    // scripted description was never fetched.
    expect(sent).toHaveLength(1)
  })
})
