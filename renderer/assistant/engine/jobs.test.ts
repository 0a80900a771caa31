/*
 * Checks mergeJobs in two tables: which of two records of one job stays, and which held jobs go
 * when an answer covers a scope but leaves them out.
 */
import { expect, it } from 'vitest'
import { type JobScope, mergeJobs } from './jobs.ts'
import { job } from './scripted-assistant.ts'

const [earlier, now, later] = ['2026-03-02T07:59:59Z', '2026-03-02T08:00:00Z', '2026-03-02T08:00:01Z']

// Job 9 is held only and job 2 incoming only, so the rows also fix the order: a replaced job keeps
// its place, and a new one comes last.
it.each([
  ['the newer record', job(1), job(1, { checks: 2, updated_at: later }), 'incoming'],
  ['the incoming one of the same time', job(1), job(1, { checks: 2, updated_at: now }), 'incoming'],
  ['not an older one', job(1), job(1, { checks: 2, updated_at: earlier }), 'held'],
  ['a record without a readable time', job(1), job(1, { updated_at: 'soon' }), 'incoming'],
  ['a job that has ended', job(1, { status: 'finished' }), job(1, { updated_at: later }), 'held'],
])('keeps %s', (_, held, incoming, kept) =>
  expect(mergeJobs([job(9), held], [job(2), incoming])).toEqual([job(9), kept === 'held' ? held : incoming, job(2)]),
)

// For chat 7 and 'active', job 1 goes. Job 2 has failed and job 3 is of chat 8, so both stay.
it.each<[JobScope | undefined, number[]]>([
  [undefined, [1, 2, 3]],
  [{ chatId: 7, status: 'all' }, [3]],
  [{ chatId: 7, status: 'active' }, [2, 3]],
  [{ chatId: 7, status: 'finished' }, [1, 3]],
  [{ status: 'all' }, []],
])('removes within %j alone what the answer does not name', (scope, left) => {
  const held = [job(1, { chat_id: 7 }), job(2, { chat_id: 7, status: 'failed' }), job(3, { chat_id: 8 })]
  expect(mergeJobs(held, [], scope).map(({ id }) => id)).toEqual(left)
})
