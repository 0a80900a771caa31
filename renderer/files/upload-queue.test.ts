/*
 * Checks how a plan becomes queue entries, how the queue runs them and how the number of files is
 * worded. Uploads are promises that stay open until the test ends them by id, so the order of
 * endings is fixed and no real transfer takes place. The changes reported on the way are recorded
 * as "id status" texts and compared in order.
 */
import { expect, it } from 'vitest'
import type { UploadPlan } from '../../shared/workspace-files.ts'
import { batchSummary, queueFromPlan, runUploadQueue, type UploadEntry } from './upload-queue.ts'

/**
 * One skipped file is part of the plan, so a queue of 45 has 46 entries.
 */
const plan = (count: number): UploadPlan => ({
  files: Array.from({ length: count }, (_, at) => ({ path: `/a/${at}`, name: `${at}`, folder: 'a', size: 1 })),
  folders: ['a'],
  skipped: [{ path: 'C:\\x\\run.exe', reason: 'blocked_extension' }],
  truncated: false,
})
/**
 * Ids count up from 1 within each queue, so file 0 has id "1".
 */
const queue = (count: number, size?: number) => {
  let last = 0
  return queueFromPlan(plan(count), 'Home/In', () => `${++last}`, size)
}

it('lines the planned files up in batches, and what is left out behind them', () => {
  const entries = queue(45)
  // The default batch holds 20: indexes 0 to 19 are batch 1, 20 to 39 batch 2 and 40 to 44 batch
  // 3. The skipped entry has batch 0.
  expect([0, 19, 20, 44, 45].map(at => entries[at]?.batch)).toEqual([1, 1, 2, 3, 0])
  expect(entries[0]).toMatchObject({ destination: 'Home/In/a', status: 'queued' })
  // The name is the last part of the Windows path.
  expect(entries[45]).toMatchObject({ destination: 'Home/In', status: 'skipped', file: { name: 'run.exe', size: 0 } })
})

/** Uploads that end when the test says so. */
const start = (entries: UploadEntry[]) => {
  const ends = new Map<string, (failure?: Error) => void>()
  const changes: string[] = []
  const state = { cancelled: false }
  const done = runUploadQueue({
    entries,
    upload: ({ id }) =>
      new Promise((resolve, reject) => ends.set(id, failure => (failure ? reject(failure) : resolve()))),
    onChange: ({ id, status, error }) => changes.push(`${id} ${error ?? status}`),
    cancelled: () => state.cancelled,
  })
  // Settles one upload, then waits for a timer, so that the queue's promise callbacks have run and
  // the next upload is registered before the test looks.
  const end = async (id: string, failure?: Error) => {
    ends.get(id)?.(failure)
    ends.delete(id)
    await new Promise(resolve => setTimeout(resolve))
  }
  return { done, end, changes, state, running: () => [...ends.keys()] }
}

it('uploads three at a time, and begins a batch when the one before has ended', async () => {
  const run = start(queue(5, 4))
  // Read without waiting: the first three start during the call itself.
  expect(run.running()).toEqual(['1', '2', '3'])
  await run.end('2', new Error('Too slow'))
  // A failure frees its place just as a success does.
  expect(run.running()).toEqual(['1', '3', '4'])
  await run.end('4')
  await run.end('3', new Error(''))
  // Two places are free, yet 5 belongs to the second batch of four and waits for 1.
  expect(run.running()).toEqual(['1'])
  await run.end('1')
  expect(run.running()).toEqual(['5'])
  await run.end('5')
  await run.done
  // The first three changes, the starts of 1 to 3, are cut off. An error with an empty message
  // gets the general text.
  expect(run.changes.slice(3)).toEqual([
    '2 Too slow',
    '4 uploading',
    '4 done',
    '3 The upload failed.',
    '1 done',
    '5 uploading',
    '5 done',
  ])
})

it('begins nothing more once cancelled, and still tells how the rest ended', async () => {
  const run = start(queue(30))
  run.state.cancelled = true
  // The three already running may end, out of order. The other 27 files are neither started nor
  // reported, and done still resolves.
  for (const id of ['3', '1', '2']) await run.end(id)
  await run.done
  expect(run.changes.slice(3)).toEqual(['3 done', '1 done', '2 done'])
})

it.each([
  [0, '0 files'],
  [1, '1 file'],
  [20, '20 files'],
  [45, '45 files in 3 batches'],
  [2000, '2,000 files in 100 batches'],
])('says of %i files: %s', (count, summary) => expect(batchSummary(count)).toBe(summary))
