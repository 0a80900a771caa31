/*
 * Checks sending a message, asking for another answer, stopping a turn and handling background
 * tasks against a service whose answers are scripted. A test hands scriptedService the answers it
 * wants, calls the client method, and then reads what was sent, asked or logged. The scripted
 * answers include wrong chats, bad receipts and refusals, so the tests cover what the client
 * accepts as well as what it sends. Nothing leaves the process.
 */
import { describe, expect, it } from 'vitest'
import type { VynAiReference, VynAiSendInput } from '../../../shared/assistant/index.ts'
import { posSession, siteSession } from '../../identity/scripted-sessions.ts'
import { type AssistantAnswer, refusal, scriptedService, success } from '../scripted-service.ts'

const key = 'k'.repeat(16)
/**
 * The default source matches posSession, so a reference fails on its source only where a case
 * changes the source or the session.
 */
const file = (id: string, source: VynAiReference['source'] = 'vyn_pos'): VynAiReference => ({
  ...{ kind: 'file', source, id, path: 'a', name: 'a' },
})

describe('a message', () => {
  const input: VynAiSendInput = { chatId: null, body: 'Hello', clientToken: key }

  // The project counts only for a new chat: with chatId 5 and projectId 7 the body holds chat_id 5
  // and no project_id. Empty lists are left out, and the permission mode falls back to 'auto'.
  it.each<[Partial<VynAiSendInput>, object]>([
    [
      { projectId: 7, title: 'Hi' },
      { permission_mode: 'auto', project_id: 7, title: 'Hi' },
    ],
    [
      { chatId: 5, projectId: 7, permissionMode: 'read-only' },
      { permission_mode: 'read-only', chat_id: 5 },
    ],
    [{ attachmentIds: [], references: [] }, { permission_mode: 'auto' }],
    [{ references: [file('1')] }, { permission_mode: 'auto', references: [file('1')] }],
  ])('with %j is sent under its own token', async (more, body) => {
    const { vynAi, sent } = scriptedService(success({ chat_id: 5, message_id: 9, execution_id: null }))
    expect(await vynAi.send(posSession, { ...input, ...more })).toStrictEqual({
      ...{ chat_id: 5, message_id: 9, execution_id: null },
    })
    expect(sent[0]).toMatchObject({ timeout: 60_000, headers: { 'Idempotency-Key': key } })
    expect(sent[0]?.body).toEqual({ body: 'Hello', client_token: key, ...body })
  })

  // The first and last cases fail on length, because the normalizer returns fewer references than
  // it was given. The third has a POS session at hand too, but the backend of the session decides
  // which source is allowed.
  it.each([
    ['a file twice', posSession, [file('1'), file('1')]],
    ['a file from elsewhere', posSession, [file('1', 'enterprise')]],
    ['a POS file in a workspace', { ...siteSession, vyn: posSession.vyn }, [file('1')]],
    ['21 files', posSession, Array.from({ length: 21 }, (_, at) => file(String(at)))],
  ])('with %s is not sent', async (_, session, references) => {
    const { vynAi, sent } = scriptedService()
    await expect(vynAi.send(session, { ...input, references })).rejects.toThrow('One of the referenced files is not')
    expect(sent).toEqual([])
  })

  // A message_id of 0 makes the receipt unusable, yet the service did answer. The error must
  // therefore allow a repeat under the same token, or the user could send the message twice.
  it('may have arrived when its receipt is none', async () => {
    const { vynAi } = scriptedService(success({ chat_id: 5, message_id: 0 }))
    await expect(vynAi.send(posSession, input)).rejects.toMatchObject({ retrySameToken: true })
  })
})

describe('another answer', () => {
  const retry = (...answers: AssistantAnswer[]) => {
    const service = scriptedService(...answers)
    // The request starts here and its promise is returned unawaited, so a test can expect it to
    // resolve or to reject.
    return { ...service, receipt: service.vynAi.retryMessage(posSession, 5, 9, 'retry_only', key, 'Shorter') }
  }

  it('is asked for with guidance', async () => {
    const { receipt, sent } = retry(success({ chat: { id: 5, event_version: 3 }, message_id: 9, superseded: 2 }))
    expect(await receipt).toStrictEqual({ chat_id: 5, message_id: 9, event_version: 3, superseded: 2 })
    expect(sent[0]?.body).toEqual({ mode: 'retry_only', guidance: 'Shorter' })
  })

  // A 409 without a code, or whose text is about runners' claims, gets the standard sentence,
  // while 'The runner works' is kept and reworded. For a 422 the code NOT_A_VYN_REPLY outweighs
  // any message; otherwise a presentable reason such as 'Too old' is shown. The last case answers
  // for chat 6 when chat 5 was asked.
  it.each<[AssistantAnswer, string]>([
    [refusal(409), 'Stop the current answer first.'],
    [refusal(409, { code: 'CHAT_BUSY', message: 'It belongs to another runner' }), 'Stop the current answer first.'],
    [refusal(409, { code: 'CHAT_BUSY', message: 'The runner works' }), 'The assistant works'],
    [refusal(422, { code: 'NOT_A_VYN_REPLY', message: 'No reply' }), 'This message cannot be retried.'],
    [refusal(422, { message: 'Claim the task again' }), 'This message cannot be retried.'],
    [refusal(422, { message: 'Too old' }), 'Too old'],
    [refusal(404), 'That message is no longer in this chat.'],
    [success({ chat_id: 6, message_id: 9 }), 'Vyn returned an invalid retry receipt.'],
  ])('%j: %s', async (answer, message) => {
    const { receipt, logged } = retry(answer)
    await expect(receipt).rejects.toThrow(message)
    expect(logged).toEqual([`warn Vyn AI retry failed: chat 5 message 9 — ${message}`])
  })
})

// The chat may come wrapped in `chat` or bare. The status is trimmed and lowercased, progress 140
// is capped at 100 and a missing one becomes 0. A turn that is merely 'cancel_requested' is no
// receipt, nor is a chat with another id.
it.each<[object, object | null]>([
  [{ chat: { id: 5, status: ' Stopped ', progress: 140 } }, { id: 5, status: 'stopped', progress: 100 }],
  [
    { id: 5, status: 'cancelled', execution_id: null },
    { id: 5, status: 'cancelled', progress: 0, execution_id: null },
  ],
  [{ id: 5, status: 'cancel_requested' }, null],
  [{ id: 6, status: 'stopped' }, null],
])('stops a turn: %j', async (answer, receipt) => {
  const stopped = scriptedService(success(answer)).vynAi.cancel(posSession, 5, key)
  if (receipt) expect(await stopped).toStrictEqual(receipt)
  else await expect(stopped).rejects.toThrow('Vyn returned an invalid chat after stopping it.')
})

describe('background tasks', () => {
  const time = '2026-01-02T09:00:00Z'
  const job = (id: number, status: string, chat_id = 5) => ({
    ...{ id, chat_id, title: 'Wait', status, checks: 0, interval_seconds: 60, created_at: time, updated_at: time },
  })
  // The same four entries answer every query, so the expected ids show that the client filters by
  // itself. For chat 5 and 'finished' only job 2 is left: job 1 still waits and job 3 belongs to
  // chat 6. The entry with nothing but an id is dropped.
  const jobs = [job(1, 'waiting'), job(2, 'failed'), job(3, 'finished', 6), { id: 4 }]

  it.each([
    [undefined, undefined, '/jobs?status=all', [1, 2, 3]],
    [5, 'finished', '/jobs?chat_id=5&status=finished', [2]],
    [undefined, 'active', '/jobs?status=active', [1]],
  ] as const)('of chat %j, %j', async (chat, status, path, ids) => {
    const { vynAi, asked } = scriptedService(success({ jobs }))
    const found = await vynAi.jobs(posSession, chat, status)
    expect(found.jobs.map(({ id }) => id)).toEqual(ids)
    expect(asked()).toEqual([`GET ${path}`])
  })

  it('are cancelled one by one', async () => {
    // The job is accepted wrapped or bare, but its id must be the one asked for, so 13 fails for
    // 12. The id 1.5 is refused before a request is made, which is why two calls are counted.
    const { vynAi, asked } = scriptedService(success({ job: job(12, 'cancelled') }), success(job(13, 'cancelled')))
    expect(await vynAi.cancelJob(posSession, 12, key)).toMatchObject({ id: 12 })
    await expect(vynAi.cancelJob(posSession, 12, key)).rejects.toThrow('invalid background task after cancelling')
    await expect(vynAi.cancelJob(posSession, 1.5, key)).rejects.toThrow('That background task is not available.')
    expect(asked()).toHaveLength(2)
  })

  it('write spoken summaries', async () => {
    const request = (answer: AssistantAnswer) => scriptedService(answer).vynAi.requestSpeech(posSession, 5, 9, key)
    expect(await request(success({ job: job(1, 'waiting') }))).toMatchObject({ job: { id: 1 } })
    // The answer names no message, so the client fills in the 9 that it asked about.
    expect(await request(success({ speech: { summary: 'Hi' } }))).toMatchObject({ message_id: 9 })
    // With status 202 a job of the right chat is required, so even a good summary is refused
    // there. A summary that names message 8 instead of 9 is refused too.
    const faults: [AssistantAnswer, string][] = [
      [success({ job: job(1, 'waiting', 6) }, 202), 'Vyn returned an invalid speech job.'],
      [success({ speech: { summary: 'Hi' } }, 202), 'Vyn returned an invalid speech job.'],
      [success({ speech: { summary: 'Hi' }, message_id: 8 }), 'Vyn returned an invalid spoken summary.'],
      [refusal(422, { code: 'NOT_A_VYN_REPLY', message: 'No' }), 'This message cannot be summarised aloud.'],
      [refusal(404), 'That message is no longer in this chat.'],
    ]
    for (const [answer, message] of faults) await expect(request(answer)).rejects.toThrow(message)
  })
})
