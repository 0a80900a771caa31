/*
 * Checks the two steps of a suggestion, first the options and then the request for a text, and the
 * points at which it must stop between them.
 */
import { expect, it } from 'vitest'
import { posSession } from '../../identity/scripted-sessions.ts'
import { scriptedService, success } from '../scripted-service.ts'

const key = 'k'.repeat(16)
const available = success({ available: true, max_length: 2000 })

it('asks for a description of what was checked', async () => {
  const { vynAi, sent, asked } = scriptedService(available, success({ description: ' A pan. ' }))
  // The spaces around 'Pan' are gone from the body that is sent, and those around the answer from
  // the result.
  const suggestion = await vynAi.suggestProductDescription(posSession, { name: ' Pan ' }, key)
  expect(suggestion).toEqual({ description: 'A pan.' })
  expect(asked()[1]).toBe('POST /product-description-suggestions')
  expect(sent[1]).toMatchObject({ body: { name: 'Pan' }, headers: { 'Idempotency-Key': key }, timeout: 60_000 })
})

// A maximum of 4000 differs from the expected length and is refused even though the service is
// available. An empty reason gives way to the standard sentence.
it.each([
  [{ available: true, max_length: 4000 }, 'Product description suggestions are unavailable.'],
  [{ available: false, max_length: 2000, reason: 'Not today.' }, 'Not today.'],
  [{ available: false, max_length: 2000, reason: '' }, 'unavailable for this account.'],
])('does not ask when the service says %j', async (options, sentence) => {
  const { vynAi, sent } = scriptedService(success(options))
  await expect(vynAi.suggestProductDescription(posSession, { name: 'Pan' }, key)).rejects.toThrow(sentence)
  expect(sent).toHaveLength(1)
})

it.each([1, 2])('stops when the session is another after request %i', async last => {
  const { vynAi, sent } = scriptedService(available, success({ description: 'A pan.' }))
  // Fails once `last` requests were sent: with 1 the POST is never made, with 2 its answer is
  // thrown away.
  const assertCurrent = () => {
    if (sent.length === last) throw new Error('changed')
  }
  await expect(vynAi.suggestProductDescription(posSession, { name: 'Pan' }, key, assertCurrent)).rejects.toThrow(
    'changed',
  )
  expect(sent).toHaveLength(last)
})
