/*
 * Checks how background jobs are read, both in full and as a reply reports them. One good job is
 * changed field by field to show which faults are mended and which refuse the whole job.
 */
import { expect, it } from 'vitest'
import { normalizeVynAiJob, normalizeVynAiMessageJob } from './jobs.ts'

const sent = {
  id: 1,
  chat_id: 2,
  title: 'Wait for the payment',
  status: 'waiting',
  checks: 0,
  interval_seconds: 60,
  created_at: '2026-01-02',
  updated_at: '2026-01-02T09:00:00Z',
}
/**
 * Dates and texts that weren't sent come back as null, but a missing kind has no key.
 */
const read = {
  ...sent,
  detail: null,
  last_checked_at: null,
  next_check_at: null,
  expires_at: null,
  finished_at: null,
  result: null,
}

// The title is 164 characters long as sent and passes because it is trimmed before it is measured.
it.each<[object, object]>([
  [{}, {}],
  [{ title: `  ${'x'.repeat(160)}  ` }, { title: 'x'.repeat(160) }],
  [{ kind: 'batch_documents' }, { kind: 'batch_documents' }],
  [{ kind: 'Batch' }, {}],
  [{ detail: '  ', expires_at: null }, {}],
])('reads a job with %j', (changed, expected) => {
  expect(normalizeVynAiJob({ ...sent, ...changed })).toStrictEqual({ ...read, ...expected })
})

// Only a missing or null date becomes null; 'never' refuses the job.
it.each([
  { title: 'x'.repeat(161) },
  // Measured before it is trimmed, unlike the title.
  { detail: ` ${'x'.repeat(500)}` },
  { checks: -1 },
  { updated_at: undefined },
  { expires_at: 'never' },
  { status: 'done' },
])('takes no job with %j', changed => expect(normalizeVynAiJob({ ...sent, ...changed })).toBeNull())

it('reads the job of a reply once it is settled', () => {
  expect(normalizeVynAiMessageJob({ ...sent, status: 'failed' })).toEqual({
    id: 1,
    title: sent.title,
    status: 'failed',
  })
  expect(normalizeVynAiMessageJob({ ...sent, status: 'running' })).toBeNull()
})
