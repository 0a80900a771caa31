/*
 * Puts the requests for customizations, connected accounts and mail servers to a scripted
 * assistant and checks both ends: what reaches the service and what the screens get back. Bad
 * input must be stopped before sending, a repeated decision must stay recognisable, and only a web
 * link may be opened for a sign-in. The inputs at the top are valid as they stand, so a test
 * spoils one detail and knows what caused the refusal.
 */
import { describe, expect, it } from 'vitest'
import { scriptedChecksum, scriptedCustomization, scriptedId } from '../../../shared/assistant/scripted-automations.ts'
import type { RequestKey } from '../../../shared/channels.ts'
import { refusal, success } from '../scripted-service.ts'
import { scriptedAssistant } from './scripted-assistant.ts'

const customizationId = scriptedId(1)
const idempotencyKey = 'decision-00000001'
/**
 * What the decisions share: the customization, the exact revision that was looked at, and the key
 * that marks the decision.
 */
const revision = { customizationId, revisionChecksum: scriptedChecksum, idempotencyKey }
const deployment = { ...revision, approvalId: scriptedId(3), confirmation: 'DEPLOY' }
/**
 * A rollback names the deployment and its version instead of a revision, so it can't be built from
 * the one above.
 */
const rollback = {
  ...{ customizationId, idempotencyKey, deploymentId: scriptedId(4), automationVersion: 1 },
  ...{ definitionChecksum: scriptedChecksum, confirmation: 'ROLLBACK' },
}
const id = 'a0000000-0000-4000-8000-000000000001'
/**
 * The password matters only to the scripted answers: no mail server is contacted here.
 */
const server = { host: 'mail.acme.test', port: 993, security: 'ssl', username: 'ann', password: 'wrong' }
const account = { account_email: 'ann@acme.test', imap: server, smtp: server }

// The rows sit at the edges of the rules. Limits of 0 and 101 fall just outside, the checksum has
// 64 characters but in capitals, and the version '1' is text and no number. Members that a request
// doesn't know, such as an approval id on an approval, are refused and not ignored. The
// confirmation must match to the letter, and the word for one operation doesn't do for another.
it.each<[RequestKey, unknown, string]>([
  ['vynAiCustomizations', null, 'That customization list request is invalid.'],
  ['vynAiCustomizations', { limit: 0 }, 'That customization history limit is invalid.'],
  ['vynAiCustomizationExecutions', { customizationId, limit: 101 }, 'That customization history limit is invalid.'],
  ['vynAiCustomization', { customizationId: 'x' }, 'That customization is not available.'],
  ['vynAiCustomizationApprove', { ...revision, approvalId: id }, 'That customization operation is invalid.'],
  ['vynAiCustomizationApprove', { ...revision, reason: 'x'.repeat(2_001) }, 'The decision reason may be at most 2,000'],
  ['vynAiCustomizationApprove', { ...revision, reason: null }, 'The decision reason may be at most 2,000'],
  ['vynAiCustomizationApprovalReissue', { ...revision, reason: '' }, 'That customization operation is invalid.'],
  ['vynAiCustomizationReject', { ...revision, revisionChecksum: 'A1'.repeat(32) }, 'Refresh this customization before'],
  ['vynAiCustomizationReject', { ...revision, idempotencyKey: 'short' }, 'Orvanta could not safely identify this'],
  ['vynAiCustomizationDeploy', { ...deployment, confirmation: 'deploy' }, 'type DEPLOY before deploying.'],
  ['vynAiCustomizationDeploy', revision, 'type DEPLOY before deploying.'],
  ['vynAiCustomizationRollback', { ...rollback, automationVersion: '1' }, 'type ROLLBACK before rolling it back.'],
  ['vynAiCustomizationRollback', { ...rollback, confirmation: 'DEPLOY' }, 'type ROLLBACK before rolling it back.'],
  ['vynAiConnections', {}, 'That connected accounts request is invalid.'],
  ['vynAiStartConnection', { provider: 'Google', redirect: 'desktop' }, 'That provider is not available.'],
  ['vynAiStartConnection', { provider: 'google', redirect: 'web' }, 'That connection request is invalid.'],
  ['vynAiDeleteConnection', { id: '1' }, 'That connected account is not available.'],
  ['vynAiImapPresets', { domain: 'localhost' }, 'Enter the full email address first'],
  ['vynAiCreateImapConnection', { ...account, id }, 'That email account is invalid.'],
  ['vynAiCreateImapConnection', { ...account, smtp: {} }, 'Enter the outgoing mail server.'],
  ['vynAiUpdateConnection', { id }, 'There is nothing to change on this account.'],
])('%s %j is refused before anything is sent', async (key, input, sentence) => {
  // No answers are scripted, as no request should get far enough to need one.
  const { ask, sent } = scriptedAssistant()
  await expect(ask(key, input)).rejects.toThrow(sentence)
  expect(sent).toEqual([])
})

it('decides once, though the answer was lost', async () => {
  // The first call gets no answer in time, the second succeeds. After a timeout nobody knows
  // whether the decision was taken, so the user has to be able to send it again.
  const { ask, sent } = scriptedAssistant('timeout', success({ customization: scriptedCustomization() }))
  // A reason of blanks is allowed, but counts as none: it is missing from the body checked below.
  const decision = { ...revision, reason: ' ' }
  await expect(ask('vynAiCustomizationApprove', decision)).rejects.toThrow('taking longer than expected')
  await ask('vynAiCustomizationApprove', decision)
  // Both attempts carry the key that came with the input. A new key for the second would make it
  // look like another decision.
  expect(sent.map(({ headers }) => headers?.['Idempotency-Key'])).toEqual([idempotencyKey, idempotencyKey])
  expect(sent[0]?.body).toEqual({ revision_checksum: scriptedChecksum })
})

it('opens the sign-in that the service gives, and no other', async () => {
  const start = { authorization_url: 'https://accounts.test/sign-in', state: 's', expires_at: null }
  // Two answers that differ only in the link: a web address, then a file on this machine.
  const { ask, said } = scriptedAssistant(success(start), success({ ...start, authorization_url: 'file:///x' }))
  const google = { provider: 'google', redirect: 'desktop' }
  expect(await ask('vynAiStartConnection', google)).toEqual(start)
  await expect(ask('vynAiStartConnection', google)).rejects.toThrow('did not return a usable sign-in link')
  // One entry after two calls: the second link was refused before the browser was asked to open
  // it.
  expect(said).toEqual(['browse: https://accounts.test/sign-in'])
})

describe('the mail servers of an account', () => {
  // The three requests that have mail servers tried out: a new account, a changed password and a
  // plain test. They must all treat a refusal alike.
  it.each<[RequestKey, unknown]>([
    ['vynAiCreateImapConnection', account],
    ['vynAiUpdateConnection', { id, imap: { password: 'wrong' } }],
    ['vynAiTestConnection', { id }],
  ])('refuse it as an answer to %s', async (key, input) => {
    // Both answers have status 422, but only the first has a code that names a mail server.
    const { ask } = scriptedAssistant(refusal(422, { code: 'IMAP_AUTH_FAILED' }), refusal(422, { message: 'Too many' }))
    const message = 'The incoming mail server did not accept this username and password.'
    // A refusal by the mail server comes back as a value, with the code kept and a sentence put to
    // it, so a form can tell which side to correct.
    expect(await ask(key, input)).toEqual({ error: { code: 'IMAP_AUTH_FAILED', message } })
    // Without such a code the same status is an ordinary failure and is thrown, with the service's
    // own message.
    await expect(ask(key, input)).rejects.toThrow('Too many')
  })
})
