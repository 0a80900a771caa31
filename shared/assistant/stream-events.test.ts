import { expect, it } from 'vitest'
import { normalizeVynAiStreamEvent } from './stream-events.ts'

const now = Date.parse('2026-01-02T09:00:00Z')
const at = (seconds: number) => new Date(now + seconds * 1_000).toISOString()
const frame = {
  schema_version: 1,
  type: 'stream',
  chat_id: 5,
  conversation_id: 5,
  task_id: 5,
  business_id: 2,
  owner_user_id: 7,
  owner_message_id: 9,
  claimed_at: at(-90),
  anchor_version: 3,
  stream_id: 'A0000000-0000-4000-8000-000000000001',
  sequence: 1,
  kind: 'answer_delta',
  text: 'Hello\n\tyou',
  occurred_at: at(0),
  expires_at: at(15),
}
const step = { id: 'a', kind: 'web', status: 'started', label: 'Look', facts: [], occurred_at: at(-1) }

it.each<[object, boolean]>([
  [{}, true],
  [{ sequence: 4_096 }, true],
  [{ sequence: 4_097 }, false],
  [{ task_id: 6 }, false],
  [{ text: '' }, false],
  [{ text: 'a\u202eb' }, false],
  [{ text: '€'.repeat(1_365) }, true],
  [{ text: '€'.repeat(1_366) }, false],
  [{ kind: 'reset' }, false],
  [{ kind: 'reset', text: '' }, true],
  [{ claimed_at: at(0.001) }, false],
  [{ claimed_at: 'now' }, false],
  [{ occurred_at: at(60), expires_at: at(61) }, true],
  [{ occurred_at: at(60.001), expires_at: at(61) }, false],
  [{ expires_at: at(0) }, false],
  [{ expires_at: at(15.001) }, false],
  [{ occurred_at: at(-65), expires_at: at(-59) }, true],
  [{ occurred_at: at(-65), expires_at: at(-60) }, false],
])('a frame with %j passes: %j', (changed, passes) => {
  expect(normalizeVynAiStreamEvent({ ...frame, ...changed }, now) !== null).toBe(passes)
})

it('leaves out the steps that do not fit the frame', () => {
  const summary = { ...frame, kind: 'process_summary_delta', activity: step }
  expect(normalizeVynAiStreamEvent(summary, now)?.activity).toEqual(step)
  const early = { ...summary, activity: { ...step, occurred_at: at(-91) } }
  expect(normalizeVynAiStreamEvent(early, now)).toStrictEqual({
    ...frame,
    kind: 'process_summary_delta',
    stream_id: frame.stream_id.toLowerCase(),
  })
  const activity_snapshot = {
    ...{ schema_version: 1, owner_message_id: 9, truncated: false },
    claimed_at: frame.claimed_at.replace('Z', '000+00:00'),
    entries: [step],
  }
  const end = { ...frame, kind: 'end', text: '', activity_snapshot }
  expect(normalizeVynAiStreamEvent(end, now)?.activity_snapshot).toEqual(activity_snapshot)
  const later = { ...end, activity_snapshot: { ...activity_snapshot, entries: [{ ...step, occurred_at: at(1) }] } }
  expect(normalizeVynAiStreamEvent(later, now)).not.toHaveProperty('activity_snapshot')
})
