/*
 * Tests when a repeated creation goes out under the ids of the earlier one and when it gets new
 * ids. The service's answers are scripted, a request is made more than once, and the ids that were
 * sent are compared. The cases vary what came back, what happened in between, how much time passed
 * and which form asked. Time is moved by hand on a manual clock, so the long waits cost nothing.
 */
import { expect, it } from 'vitest'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { NoAnswerError } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { answerWith } from '../core/scripted-http.ts'
import { posSession } from '../identity/scripted-sessions.ts'
import { ApiClient } from './api-client.ts'
import { type PosAnswer, scriptedPos } from './vyn/scripted-pos.ts'

const payload = { kind: 'customer', displayName: 'Harbour Works' }
const made = { data: { id: '7', name: 'Harbour Works', type: 'customer' } }
const MINUTE = 60_000
const formKey = '3f1c9a52-7d0e-4b68-9a1f-5c2e8d7b6a40'

// The last column says whether the outcome stays open. A 409 or 429 leaves it open just as silence
// does, while a 422 settles it as not done.
it.each<[string, PosAnswer | Error, boolean]>([
  ['no answer', new NoAnswerError('timeout'), true],
  ['the page of a proxy', { status: 502, body: '<html>' }, true],
  ['a broken answer', { body: '{"ok":true,"da' }, true],
  ['a fault of the service', { status: 500, body: { ok: false, error: {} } }, true],
  ['a first attempt that is still at work', { status: 409, body: { ok: false, error: {} } }, true],
  ['a service that is too busy to look', { status: 429, body: { ok: false, error: {} } }, true],
  ['a refusal', { status: 422, body: { ok: false, error: {} } }, false],
  ['a record', made, false],
])('after %s the same creation is sent as the same one: %s', async (_what, first, same) => {
  // The first request gets the answer of the case. After that the list is empty, so each later
  // request is answered with the record.
  const answers = [first]
  const pos = scriptedPos(() => answers.shift() ?? made)
  const create = () => pos.ask('save_business_contact', { payload }).catch(() => null)
  await create()
  // Different input, sent while the first creation may still be open: it must not take over the
  // ids of that one.
  await pos.ask('save_business_contact', { payload: { ...payload, displayName: 'Another' } })
  await create()
  // By now the third request has been answered with a record, so this fourth one has to be a new
  // creation in either case.
  await create()
  // Joins both ids, so a repeat counts as the same only if the key and the client id both return.
  const ids = pos.sent.map(
    ({ headers, body }) => `${headers['Idempotency-Key']} ${(body as { client_id: string }).client_id}`,
  )
  // If the third repeats the first, the four requests carry A, B, A, C, which are 3 different
  // pairs; otherwise there are 4.
  expect(ids[2] === ids[0]).toBe(same)
  // All others are creations of their own.
  expect(new Set(ids).size).toBe(same ? 3 : 4)
})

it('a new record is waited for as long as a file', async () => {
  const waited: number[] = []
  const pos = scriptedPos((_request, timeout) => {
    waited.push(timeout)
    return made
  })
  await pos.ask('save_business_contact', { payload })
  // Three minutes, in milliseconds.
  expect(waited).toEqual([180_000])
})

it.each([
  ['another one after the first was deleted', {}, 2],
  ['the first one when its deletion was refused', { status: 422, body: { ok: false, error: {} } }, 1],
])('a creation whose answer was lost makes %s', async (_, deletion, keys) => {
  // The first creation gets no answer, the deletion gets that of the case, and the last creation
  // gets the record.
  const answers = [new NoAnswerError('timeout'), deletion]
  const pos = scriptedPos(() => answers.shift() ?? made)
  await expect(pos.ask('save_business_contact', { payload })).rejects.toThrow()
  // The refused deletion throws, and the test has to go on to the second creation.
  await pos.ask('delete_business_contact', { kind: 'customer', name: '7' }).catch(() => null)
  await pos.ask('save_business_contact', { payload })
  const creations = pos.sent.filter(({ method }) => method === 'POST')
  expect(new Set(creations.map(({ headers }) => headers['Idempotency-Key'])).size).toBe(keys)
})

it('an outcome that stays unknown counts as none after ten minutes', async () => {
  const pos = scriptedPos(() => new NoAnswerError('timeout'))
  // The waits put the requests at 0, 9 and 10 minutes. The second still finds the first one open.
  // The third comes exactly when the time is up, which already counts as over, and it shows that
  // the repeat at 9 minutes didn't extend the time.
  for (const wait of [9 * MINUTE, MINUTE, 0]) {
    await expect(pos.ask('save_business_contact', { payload })).rejects.toThrow()
    await pos.clock.pass(wait)
  }
  const keys = pos.sent.map(({ headers }) => headers['Idempotency-Key'])
  expect(keys[1]).toBe(keys[0])
  expect(keys[2]).not.toBe(keys[0])
})

it.each([
  ['a renewal', [{ ...posSession, token: 'newer' }], true],
  ['a sign-out', [null, posSession], false],
  ['another user', [{ ...posSession, user: { ...posSession.user, id: '8' } }], false],
])('%s: the creation goes on as the same one: %s', async (_what, sessions, same) => {
  const keys: (string | undefined)[] = []
  // Uses a client of its own because the session has to be changed between the two creations. The
  // 504 leaves the outcome of both unknown.
  const client = new ApiClient({
    async http({ headers }) {
      keys.push(headers?.['Idempotency-Key'])
      return answerWith({ status: 504 })
    },
    clock: new ManualClock(),
    log: () => {},
    vynApiUrl: () => 'https://pos.test/api',
  })
  const path = '/api/method/orvanta.desktop_api.save_business_contact'
  const create = () => expect(client.request({ method: 'POST', path, body: { payload } })).rejects.toThrow()
  client.configure(posSession)
  await create()
  // After the sign-out the very same session is configured again, so that case shows that signing
  // out is enough to end what was open.
  for (const session of sessions) client.configure(session)
  await create()
  expect(keys[1] === keys[0]).toBe(same)
})

it.each([
  ['the same form', formKey, true],
  ['another form', '5b0d7c11-0e4f-4a7e-8c39-1f2a6d9be802', false],
])('%s makes the same draft an hour later: %s', async (_, laterKey, same) => {
  const pos = scriptedPos(() => new NoAnswerError('timeout'))
  const line = { itemCode: '3', quantity: 1, uom: 'Unit', rate: 12.5, discountPercentage: 0 }
  const sale = { customer: '5', postingDate: '2026-03-31', dueDate: '2026-03-31', discountPercentage: 0 }
  const body = { payload: { ...sale, updateStock: false, items: [line] }, submit: 0 }
  for (const key of [formKey, laterKey]) {
    const request = { method: 'POST', path: desktopApiPath('create_sales_invoice'), body, formKey: key } as const
    await expect(pos.adapter.request(request)).rejects.toThrow()
    // Far beyond the ten minutes that a creation without a form stays open, so a repeated key
    // shows that one made from a form doesn't lapse with time.
    await pos.clock.pass(60 * MINUTE)
  }
  // The body is the same in both rounds, so only the key of the form can make the difference.
  expect(new Set(pos.sent.map(({ headers }) => headers['Idempotency-Key'])).size).toBe(same ? 1 : 2)
})
