/*
 * Runs client calls against a scripted service and checks what the transport sends, what it holds
 * back and what it logs.
 */
import { expect, it } from 'vitest'
import { posSession, siteSession } from '../../identity/scripted-sessions.ts'
import { VynAiSessionInvalidError } from '../failures.ts'
import { refusal, scriptedService, success } from '../scripted-service.ts'

/**
 * Sixteen characters is the shortest key the transport accepts.
 */
const key = 'k'.repeat(16)

it('names the session and the operation', async () => {
  const { vynAi, sent } = scriptedService(success({ deleted: true, id: 5 }))
  await vynAi.deleteChat(posSession, 5, key)
  expect(sent[0]).toMatchObject({
    method: 'DELETE',
    url: 'https://pos.test/api/vyn-ai/chats/5',
    headers: {
      Authorization: 'Bearer access',
      'X-Mobile-Session-ID': 'session',
      'X-Device-ID': 'device',
      Accept: 'application/json',
      'Idempotency-Key': key,
    },
    timeout: 30_000,
  })
})

// Lengths 15 and 129 lie just outside the allowed 16 to 128. The headers are built before the http
// call is made, so a throw there leaves nothing sent.
it.each<[string, Parameters<ReturnType<typeof scriptedService>['vynAi']['deleteChat']>, string]>([
  ['without a proof', [siteSession, 5, key], 'Vyn AI is available only when signed in with Vyn POS.'],
  ['with a short key', [posSession, 5, 'k'.repeat(15)], 'Vyn AI could not safely identify this operation.'],
  ['with a long key', [posSession, 5, 'k'.repeat(129)], 'Vyn AI could not safely identify this operation.'],
])('sends nothing %s', async (_, args, message) => {
  const { vynAi, sent } = scriptedService()
  await expect(vynAi.deleteChat(...args)).rejects.toThrow(message)
  expect(sent).toEqual([])
})

it('sends nothing that is too large, and does not call that uncertain', async () => {
  const { vynAi, sent } = scriptedService()
  // The limit counts bytes, and é takes two in UTF-8: 600,000 characters make 1,200,000 bytes.
  const input = { chatId: 1, body: 'é'.repeat(600_000), clientToken: key }
  // With nothing sent there is no open outcome, so the same token gains nothing.
  await expect(vynAi.send(posSession, input)).rejects.toMatchObject({ retrySameToken: false })
  expect(sent).toEqual([])
})

it('logs a failure once, without what was asked for', async () => {
  const { vynAi, logged } = scriptedService(refusal(401))
  await expect(vynAi.jobs(posSession)).rejects.toThrow(VynAiSessionInvalidError)
  // Comparing the whole list also catches a second entry for the same failure.
  expect(logged).toEqual(['warn Vyn AI request failed: GET /jobs — Vyn AI is reconnecting to your secure session.'])
})
