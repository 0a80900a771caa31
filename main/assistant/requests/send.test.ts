import { describe, expect, it } from 'vitest'
import { quiet } from '../../core/manual-clock.ts'
import { siteSession } from '../../identity/scripted-sessions.ts'
import { refusal, success } from '../scripted-service.ts'
import { scriptedAssistant } from './scripted-assistant.ts'

const clientToken = 'token-0123456789'
const message = { chatId: null, body: ' Hello ', clientToken }
const receipt = success({ chat_id: 5, message_id: 9 })
const uuid = (last: number) => `00000000-0000-4000-8000-00000000000${last}`
const file = (id: string) => ({ kind: 'file', source: 'vyn_pos', id, path: 'a', name: 'a' })

describe('a message', () => {
  it.each<[object, object]>([
    [{}, { permission_mode: 'auto' }],
    [
      { title: `  ${'x'.repeat(200)}`, permissionMode: null },
      { permission_mode: 'auto', title: 'x'.repeat(180) },
    ],
    [{ attachmentIds: [42, uuid(1)] }, { permission_mode: 'auto', attachment_ids: [uuid(1)] }],
    [
      { chatId: '5', projectId: 'x' },
      { permission_mode: 'auto', chat_id: 5 },
    ],
    [{ references: [file('1'), file('1')] }, { permission_mode: 'auto', references: [file('1')] }],
  ])('with %j is sent', async (more, body) => {
    const { ask, said, sent } = scriptedAssistant(receipt)
    expect(await ask('vynAiSend', { ...message, ...more })).toEqual({ chat_id: 5, message_id: 9 })
    expect(sent[0]?.body).toEqual({ body: 'Hello', client_token: clientToken, ...body })
    expect(said).toEqual(['reconcile'])
  })

  it.each<[object, string]>([
    [{ body: 'x'.repeat(8_001) }, 'That message is too long. Vyn AI takes up to 8,000 characters.'],
    [{ attachmentIds: [1, 2, 3, 4].map(uuid) }, 'Choose no more than three valid Vyn AI attachments.'],
    [{ attachmentIds: [uuid(1), uuid(1)] }, 'Choose no more than three valid Vyn AI attachments.'],
    [{ body: 7 }, 'Type something or attach a file to ask Vyn AI.'],
    [{ clientToken: 'token:0123456789' }, 'Vyn AI could not identify this message. Try again.'],
    [{ clientToken: 'x'.repeat(15) }, 'Vyn AI could not identify this message. Try again.'],
    [{ chatId: 0 }, 'That chat is not available.'],
    [{ permissionMode: 'developer' }, 'Choose a valid Vyn AI permission mode.'],
    [{ projectId: '7' }, 'That project is not available.'],
  ])('with %j is refused before anything is sent', async (more, sentence) => {
    const { ask, sent } = scriptedAssistant(receipt)
    await expect(ask('vynAiSend', { ...message, ...more })).rejects.toThrow(sentence)
    expect(sent).toEqual([])
  })

  it.each([
    [Array.from({ length: 21 }, (_, at) => file(`${at}`)), 'Reference at most 20 files or folders in one message.'],
    [[{ ...file('1'), more: 1 }], 'One of the referenced files is invalid.'],
    [[{ ...file('1'), source: 'enterprise' }], 'One of the referenced files is not available from this workspace.'],
  ])('with wrong references may be sent again, but not by itself', async (references, error) => {
    const { ask, clock, said } = scriptedAssistant(receipt)
    expect(await ask('vynAiSend', { ...message, references })).toEqual({ error, retry_same_token: true })
    expect([clock.waits, said]).toEqual([[], []])
  })
})

describe('a message that may have arrived', () => {
  it('is sent three times under one token, and looked for among the chats', async () => {
    const { ask, clock, said, sent } = scriptedAssistant('timeout')
    const answer = ask('vynAiSend', message)
    await quiet()
    expect(clock.waits).toEqual([2_000])
    await clock.pass(2_000)
    expect(clock.waits).toEqual([6_000])
    await clock.pass(6_000)
    expect(await answer).toMatchObject({ retry_same_token: true, error: expect.stringContaining('longer than') })
    expect(sent.map(({ headers }) => headers?.['Idempotency-Key'])).toEqual(Array(3).fill(clientToken))
    expect(said.filter(one => one === 'reconcile')).toHaveLength(1)
  })

  it('is found, or definitely refused, by the next attempt', async () => {
    for (const [next, expected] of [
      [receipt, { chat_id: 5 }],
      [refusal(422, { message: 'No' }), { error: 'No', retry_same_token: false }],
    ] as const) {
      const { ask, clock, said, sent } = scriptedAssistant('unreachable', next)
      const answer = ask('vynAiSend', message)
      await quiet()
      await clock.pass(10_000)
      expect(await answer).toMatchObject(expected)
      expect(sent).toHaveLength(2)
      expect(said).toContain('reconcile')
    }
  })

  it.each([
    ['goes on when the session is renewed', true, false],
    ['stops at the sign-out', false, true],
    ['is not sent for the next user', true, true],
  ])('%s', async (_, signedIn, ended) => {
    const { ask, broker, clock, sent } = scriptedAssistant('unreachable', receipt)
    const answer = ask('vynAiSend', message)
    await quiet()
    broker.active = signedIn && broker.active ? { ...broker.active } : null
    if (ended) broker.generation++
    await clock.pass(2_000)
    const changed = 'Your session changed while sending. Check the chat before sending again.'
    expect(await answer).toMatchObject(ended ? { error: changed, retry_same_token: false } : { chat_id: 5 })
    expect(sent).toHaveLength(ended ? 1 : 2)
  })
})

describe('Developer Mode', () => {
  const modes = (available: boolean) =>
    success({
      chat_permissions: {
        default_permission_mode: 'auto',
        permission_modes: [{ value: 'developer-mode', available }],
      },
    })
  const stale = refusal(422, { code: 'ENTERPRISE_ASSERTION_STALE' })
  const needsSignIn = {
    error: 'Developer Mode needs a fresh sign-in from your ERPNext site. Sign out and back in, then send again.',
    retry_same_token: false,
  }
  const send = (parts: ReturnType<typeof scriptedAssistant>) =>
    parts.ask('vynAiSend', { ...message, permissionMode: 'developer-mode' })

  it('must be offered', async () => {
    const parts = scriptedAssistant(modes(false))
    expect(await send(parts)).toEqual({ error: 'Not offered', retry_same_token: false })
    expect(parts.asked()).toEqual(['GET /preferences'])
  })

  it('gets a fresh proof once', async () => {
    const parts = scriptedAssistant(modes(true), stale, modes(true), receipt)
    expect(await send(parts)).toMatchObject({ chat_id: 5 })
    expect(parts.said.filter(one => !one.includes('failed'))).toEqual(['freshen', 'exchange', 'reconcile'])
  })

  it('asks for a sign-in only when a fresh proof does not help', async () => {
    const again = scriptedAssistant(modes(true), stale, modes(true), stale)
    expect(await send(again)).toEqual(needsSignIn)
    const refused = scriptedAssistant(modes(true), stale)
    refused.exchange.fails = true
    expect(await send(refused)).toEqual(needsSignIn)
    const other = scriptedAssistant(modes(true), stale, modes(true), 'timeout')
    expect(await send(other)).toMatchObject({ error: expect.stringContaining('longer than'), retry_same_token: true })
    expect(other.clock.waits).toEqual([])
  })
})

it('says so when nobody is signed in', async () => {
  const { ask, broker } = scriptedAssistant(receipt)
  broker.active = null
  expect(await ask('vynAiSend', message)).toEqual({ error: 'Sign in to use Vyn AI.', retry_same_token: true })
  broker.active = siteSession
  expect(await ask('vynAiSend', message)).toMatchObject({ retry_same_token: false })
})
