/*
 * Feeds raw chat objects to the readers in chats.ts and compares the results, then checks when a
 * chat counts as working. Each table row holds what is sent beside the id, and what the result
 * then differs in from a chat with nothing but an id. The comparisons are strict: a key that is
 * there but undefined fails where an absent one passes, so the rows also settle which keys may
 * appear at all.
 */
import { expect, it } from 'vitest'
import { normalizeChat, normalizeTranscriptChat, vynChatIsWorking } from './chats.ts'

/**
 * What a bare id gives: the other fields fall back and don't cost the chat.
 */
const empty = {
  id: 5,
  title: 'Chat 5',
  status: 'unknown',
  progress: 0,
  created_at: null,
  last_activity_at: null,
  project_id: null,
  archived_at: null,
}

it.each<[sent: object, read: object]>([
  [{}, {}],
  [{ title: '  ' }, {}],
  [{ title: 'x'.repeat(181) }, {}],
  [{ title: ' Rent ' }, { title: 'Rent' }],
  [{ status: 'done', work_state: ' Working ' }, { status: 'working' }],
  [{ status: ' done', work_state: 'idle' }, { status: ' done' }],
  [{ progress: 150 }, { progress: 100 }],
  [{ progress: -5 }, { progress: 0 }],
  [{ project_id: 0 }, { project_id: null }],
  [{ created_at: '2026-02-30' }, { created_at: null }],
  [{ archived_at: 'chat 5' }, { archived_at: null }],
  [{ permission_mode: 'auto' }, { permission_mode: 'auto' }],
  [{ permission_mode: 'all' }, {}],
  // A missing key, null and a bad value are three things.
  [{ activity: null }, { activity: null }],
  [{ activity: ' ' }, { activity: null }],
  [{ activity_snapshot: {} }, {}],
  [
    { execution_id: null, execution_state: '' },
    { execution_id: null, execution_state: '' },
  ],
  [{ execution_id: 7 }, {}],
  [
    { execution_queued_at: 'soon', queued_since: null },
    { execution_queued_at: null, queued_since: null },
  ],
  [{ delayed: null }, { delayed: null }],
  [{ delayed: { code: ' busy ', text: 'Wait' } }, { delayed: { code: 'busy', text: 'Wait' } }],
  [{ delayed: { code: 'busy', text: ' ' } }, {}],
  [{ last_failure_reason: ' ' }, { last_failure_reason: null }],
  [{ stale: 'yes' }, {}],
])('reads a chat with %j', (sent, read) => {
  // With work_state ' Working ' the cleaned 'working' takes the place of 'done', while 'idle' fits
  // no known state and leaves the status as it came, space included.
  expect(normalizeChat({ id: 5, ...sent })).toStrictEqual({ ...empty, ...read })
})

it.each([0, -1, 1.5, '5', undefined])('takes no chat with the id %j', id => {
  // The rest of the chat is valid, so the id alone decides.
  expect(normalizeChat({ ...empty, id })).toBeNull()
})

it.each([
  [
    { work_state: 'Queued ', working: false },
    { status: 'queued', working: true },
  ],
  [
    { status: 'Queued', working: false },
    { status: 'Queued', working: true },
  ],
  [
    { status: 'done', working: 'yes' },
    { status: 'done', working: false },
  ],
  [
    { status: 'done', last_activity_at: 'x' },
    { status: 'done', working: false, last_activity_at: null },
  ],
])("sees whether a transcript's chat works: %j", (sent, read) => {
  // 'Queued' keeps its capital in the status, though it is compared in lower case to set working.
  expect(normalizeTranscriptChat({ id: 42, ...sent })).toStrictEqual({ id: 42, title: 'Chat 42', progress: 0, ...read })
})

// A turn's own state outweighs the status: 'completed' ends a 'working' chat. An empty or null
// state leaves the word to the status, and 'active' isn't one that counts as work.
it.each<[status: string, execution: string | null | undefined, working: boolean]>([
  ['Working ', undefined, true],
  ['working', 'completed', false],
  ['active', 'cancel_requested', true],
  ['queued', '', true],
  ['active', null, false],
])('a chat that is %j with its turn %j works: %s', (status, execution_state, working) =>
  expect(vynChatIsWorking({ ...empty, status, execution_state })).toBe(working),
)
