/*
 * Checks the plain functions that fold news into a chat's activity, name the status of an event,
 * and order and deduplicate messages. The time is passed in as a number, so no clock runs. Within
 * a test each merge builds on the result of an earlier one, so the order of the calls matters.
 */
import { expect, it } from 'vitest'
import type { VynAiRealtimeEvent } from '../../../shared/assistant/index.ts'
import { mergeChatActivity, realtimeDisplayStatus } from './chat-activity.ts'
import { deduplicateMessages, orderMessages } from './message-order.ts'
import { message } from './scripted-assistant.ts'

const NOW = 1_000_000
const queued = mergeChatActivity(undefined, { status: 'queued', progress: 0, activity: 'Waiting' }, NOW)

it('counts a queued turn from its start once it has left the queue', () => {
  const still = mergeChatActivity(queued, { status: 'queued_delayed', progress: 0 }, NOW + 5_000)
  expect(still).toMatchObject({ queuedAt: NOW, startedAt: NOW, activity: 'Waiting' })
  const delayed = { code: 'tenant_busy', text: 'Later' }
  const held = mergeChatActivity(still, { status: 'queued', progress: 0, delayed }, NOW + 6_000)
  expect(held.delayed).toEqual(delayed)
  // The held status is a queued one and the new one isn't, so both times move to 1_009_000.
  // `delayed` goes although this news doesn't mention it, and `activity` goes because null clears
  // it.
  expect(mergeChatActivity(held, { status: 'working', progress: 1, activity: null }, NOW + 9_000)).toMatchObject({
    startedAt: NOW + 9_000,
    lastProgressAt: NOW + 9_000,
    queuedAt: null,
    delayed: null,
    activity: null,
  })
})

it('sees progress in a new stamp alone, unless it is told of it', () => {
  const first = mergeChatActivity(undefined, { status: 'working', progress: 0, progressStamp: 'a' }, NOW)
  const again = mergeChatActivity(first, { status: 'working', progress: 0, progressStamp: 'a' }, NOW + 1)
  expect(again.lastProgressAt).toBe(NOW)
  const later = mergeChatActivity(again, { status: 'working', progress: 0, progressStamp: 'b' }, NOW + 2)
  expect(later.lastProgressAt).toBe(NOW + 2)
  // A told time wins over `now`, even one that lies before the 1_000_002 already held.
  const told = { status: 'working', progress: 0, progressStamp: 'c', progressAt: NOW + 1 }
  expect(mergeChatActivity(later, told, NOW + 3).lastProgressAt).toBe(NOW + 1)
})

// The state counts before the type, so 'queued' wins over 'claimed'. Where the status is 'x', the
// result can't have come from it.
it.each([
  [{ state: 'queued', type: 'claimed', status: 'x' }, 'queued'],
  [{ state: null, type: 'retry_scheduled', status: 'working' }, 'queued_delayed'],
  [{ state: 'cancel_requested', type: 'cancel_requested', status: 'x' }, 'cancelling'],
  [{ state: 'streaming', type: 'progress', status: 'x' }, 'working'],
  [{ state: 'completed', type: 'completed', status: 'completed' }, 'completed'],
])('shows the event %o as %s', (event, status) => {
  expect(realtimeDisplayStatus(event as VynAiRealtimeEvent)).toBe(status)
})

it('keeps unconfirmed messages last, in the order they were written', () => {
  const ids = (list: readonly { id: number }[]) => list.map(({ id }) => id)
  const current = [-5, 3, -2, 1].map(id => message(id))
  expect(ids(orderMessages(current))).toEqual([1, 3, -5, -2])
  expect(deduplicateMessages(current, [])).toBe(current)
  // The held copy of message 3 wins over the incoming body, and only message 4 is added.
  const merged = deduplicateMessages(current, [message(3, { body: 'newer' }), message(4)])
  expect(ids(merged)).toEqual([1, 3, 4, -5, -2])
  expect(merged[1]?.body).toBe(current[1]?.body)
})
