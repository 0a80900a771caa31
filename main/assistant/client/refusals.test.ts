/*
 * Checks how failures of the exchange become sentences for the user, and whether they allow the
 * same request to be sent again. Made-up refusals go through friendly and friendlyLiveVoice, which
 * read the envelope, the status and the code; the remaining tests cover unwrap and the wording
 * functions that the mapping builds on. The tests share no state.
 */
import { describe, expect, it } from 'vitest'
import { NoAnswerError } from '../../core/index.ts'
import { answerWith } from '../../core/scripted-http.ts'
import { VynAiSessionInvalidError, VynAiUnavailableError } from '../failures.ts'
import { friendly, friendlyLiveVoice, RefusedAnswer, unwrap } from './refusals.ts'
import { ownerFacing, publicVynAiMessage } from './wording.ts'

/**
 * Without an error json() gives undefined, so envelopeError finds no envelope and the refusal does
 * not count as the service's own. An empty object as error is enough to make one.
 */
const refused = (status: number, error?: object, more: object = {}) =>
  new RefusedAnswer({ ...answerWith({ status }), json: () => error && { ok: false, error, ...more } })

/**
 * nested(2) is [['deep']]. The table uses 5,000 levels, where the text inside must not be found
 * and the message 'No' is shown instead.
 */
const nested = (depth: number): unknown => (depth === 0 ? 'deep' : [nested(depth - 1)])

describe('a failure', () => {
  // Codes are trimmed and put in capitals before they are compared, so ' device_mismatch ' counts
  // as a refused proof. The allowance patterns must match one after the other: 'Daily token limit'
  // has daily, token and limit in that order, while in 'Limit: daily' nothing is left after daily.
  // 'The runner left' changes in wording, so friendly builds a new error that keeps the retry flag
  // but loses the code 'X'.
  it.each<[name: string, failure: unknown, message: string, retry: boolean, code?: string]>([
    ['too large', new NoAnswerError('too-large'), 'Vyn returned too much data for Orvanta to process safely.', true],
    ['too late', new NoAnswerError('timeout'), 'Vyn AI is taking longer than expected.', true],
    ['out of reach', new NoAnswerError('unreachable'), 'Vyn AI could not be reached. Check your connection.', true],
    ['401', refused(401, { message: 'Go away' }), 'Vyn AI is reconnecting to your secure session.', true],
    ['401 without a word', refused(401), 'Vyn AI is reconnecting to your secure session.', true],
    [
      '401 of a firewall',
      new RefusedAnswer(answerWith({ status: 401, body: '<html>' })),
      'Vyn AI could not complete this request.',
      false,
    ],
    ['403, wrong device', refused(403, { code: ' device_mismatch ' }), 'Vyn AI is reconnecting', true],
    ['403', refused(403, { code: 'no_plan', message: 'No manager here' }), 'No Vyn AI here', false, 'NO_PLAN'],
    ['403, silent', refused(403), 'Vyn AI is not available for this account.', false],
    [
      '422, mail server with a reason',
      refused(422, { code: 'IMAP_AUTH_FAILED', message: 'No', details: { field: 'x', reason: ' Locked ' } }),
      'Locked',
      false,
      'IMAP_AUTH_FAILED',
    ],
    [
      '422, mail server',
      refused(422, { code: 'SMTP_CONNECT_FAILED' }),
      'Vyn could not reach the outgoing mail server.',
      false,
      'SMTP_CONNECT_FAILED',
    ],
    [
      '422, old assertion',
      refused(422, { message: 'A FRESH enterprise administrator assertion is needed' }),
      'A FRESH enterprise administrator assertion is needed',
      false,
      'ENTERPRISE_ASSERTION_STALE',
    ],
    [
      '422, old assertion, silent',
      refused(422, { code: 'enterprise_assertion_stale' }),
      'Developer Mode needs a fresh sign-in from your ERPNext site.',
      false,
      'ENTERPRISE_ASSERTION_STALE',
    ],
    ['422, details', refused(422, { message: 'No', details: { body: ['', ' Too long '] } }), 'Too long', false],
    [
      '422, errors beside',
      new RefusedAnswer(answerWith({ status: 422, body: { errors: { body: ['Too short'] } } })),
      'Too short',
      false,
    ],
    ['422, deep details', refused(422, { message: 'No', details: nested(5_000) }), 'No', false],
    ['422, silent', refused(422), 'Vyn AI could not complete this request.', false],
    ['409, in progress', refused(409, { code: 'REQUEST_IN_PROGRESS' }), 'Vyn AI is still reconciling', true],
    ['409', refused(409, { code: 'CHAT_BUSY', message: 'Busy' }), 'Busy', false],
    ['429', refused(429, { message: 'Slow down' }), 'Vyn AI is busy right now. Try again in a moment.', false],
    ['429, by code', refused(429, { code: 'QUOTA_WAS_EXCEEDED' }), 'Your Vyn AI allowance for this period', false],
    ['429, by words', refused(429, { message: 'Daily token limit' }), 'Your Vyn AI allowance for this period', false],
    ['429, words astray', refused(429, { message: 'Limit: daily' }), 'Vyn AI is busy right now.', false],
    ['404', refused(404, { message: 'Gone' }), 'Gone', false],
    ['500', refused(500), 'Vyn AI could not complete this request.', true],
    ['worded already', new VynAiUnavailableError('The runner left', true, 'X'), 'The assistant left', true],
    ['of another kind', new Error('The runner left'), 'The runner left', false],
    ['nothing at all', undefined, 'Vyn AI could not complete this request.', false],
  ])('%s', (_, failure, message, retrySameToken, code) => {
    const mapped = friendly(failure)
    // Several rows give only a part of the sentence, so this looks for it inside the message.
    expect(mapped.message).toContain(message)
    // A plain Error passes through friendly untouched and has no such flag; the false in its row
    // is not checked.
    if (mapped instanceof VynAiUnavailableError) expect(mapped).toMatchObject({ retrySameToken })
    // A row without a code expects none on the error. CHAT_BUSY with 409 is such a case: refused
    // hands no code on there.
    expect((mapped as { code?: string }).code).toBe(code)
  })

  // The code VOICE_UNAVAILABLE wins over the status. Otherwise the status picks the sentence, and
  // 500 has none of its own, so it gets the general one.
  it.each([
    [refused(401, {}), 'Vyn AI is reconnecting to your secure session.'],
    [refused(500, { code: 'VOICE_UNAVAILABLE' }), 'Live voice is not available right now. Please try again later.'],
    [refused(403, { message: 'No' }), 'Live voice is not permitted for this chat.'],
    [refused(500, { message: 'No' }), 'Live voice could not connect. Please try again.'],
    [new VynAiUnavailableError('No', true), 'Live voice could not connect. Please try again.'],
  ])('of live voice never shows the words of the service: %j', (failure, message) => {
    const mapped = friendlyLiveVoice(failure)
    expect(mapped.message).toBe(message)
    // Only a refused session may be repeated. The last row goes in with true and comes out with
    // false, since friendlyLiveVoice builds a new error from it.
    expect(mapped.retrySameToken).toBe(mapped instanceof VynAiSessionInvalidError)
  })
})

// Both are 404, but friendly passes the status on only when isDecision holds, and that needs an
// envelope. A bare 404 may come from something in front of the service.
it('knows by the service’s own answer alone that a record is gone', () => {
  expect(friendly(refused(404, { message: 'Gone' }))).toMatchObject({ kind: 'gone' })
  expect(friendly(refused(404))).toMatchObject({ kind: undefined })
})

it('takes the data out of its envelope', () => {
  // Null is valid data: unwrap asks whether the key is there, not what it holds. Without the key
  // it throws, even when ok is true.
  expect(unwrap({ ok: true, data: null })).toBeNull()
  expect(() => unwrap({ ok: true })).toThrow('Vyn AI could not complete this request.')
  // The anchors in the pattern prove that the outer spaces are gone as well.
  expect(() => unwrap({ ok: false, error: { message: ' The manager task is gone ' } })).toThrow(
    /^The Vyn AI chat is gone$/,
  )
})

// Words are replaced whole: 'managers' and 'frontrunner' stay as they are.
it.each([
  ['AI MANAGER and managers', 'Vyn AI and managers'],
  ["the runner's frontrunner", "the assistant's frontrunner"],
  ['x Manager task session and model are immutable', 'Vyn keeps one setup for each chat.'],
])('says %j as %j', (text, shown) => {
  expect(publicVynAiMessage(text)).toContain(shown)
  // A message can be worded twice: unwrap does it when it throws, and friendly does it again on
  // the way out of request. The second pass must change nothing.
  expect(publicVynAiMessage(publicVynAiMessage(text))).toBe(publicVynAiMessage(text))
})

// An empty result means there is nothing fit to show; speechFailure then falls back to a sentence
// of its own for a 422.
it.each([' ', 7, 'Please CLAIM the task again', 'It belongs to another runner'])('does not tell the owner %j', text =>
  expect(ownerFacing(text)).toBe(''),
)
