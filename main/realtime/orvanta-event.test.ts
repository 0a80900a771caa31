/*
 * Lays one changed field at a time over a valid event, so that each refusal can only come from
 * that field.
 */
import { expect, it } from 'vitest'
import { isOrvantaEvent } from './orvanta-event.ts'

/**
 * `invalidate` holds exactly 50 names, the most allowed, so the unchanged case proves the limit
 * that 51 then breaks.
 */
const event = {
  schema_version: 1,
  id: 'a',
  type: 'sales.updated',
  doctype: 'Sales Invoice',
  document: 'SINV-1',
  domain: 'sales',
  action: 'updated',
  invalidate: Array(50).fill('sales'),
  occurred_at: 'just now',
}

it.each([
  [{}, true],
  [{ more: 1 }, true],
  [{ occurred_at: 'x'.repeat(81) }, false],
  [{ id: '' }, false],
  [{ id: 'x'.repeat(241) }, false],
  [{ schema_version: 2 }, false],
  [{ domain: 'files' }, false],
  [{ action: 'renamed' }, false],
  [{ invalidate: Array(51).fill('sales') }, false],
  [{ invalidate: [''] }, false],
])('with %j: %s', (change, valid) => expect(isOrvantaEvent({ ...event, ...change })).toBe(valid))

it('is no list', () => expect(isOrvantaEvent(Object.assign([], event))).toBe(false))
