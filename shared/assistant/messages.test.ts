/*
 * Feeds raw messages to normalizeMessage and checks which fields come through for each role, state
 * and size, then tries questions on their own with normalizeVynAiQuestion. Several cases spread
 * one overfull message, so a field that is gone from the result was dropped by the normalizer and
 * wasn't merely missing from the input.
 */
import { describe, expect, it } from 'vitest'
import { normalizeMessage } from './messages.ts'
import { normalizeVynAiQuestion } from './questions.ts'

const claimed_at = '2026-01-02T09:00:00Z'
const activity = (owner_message_id: number) => ({
  schema_version: 1,
  owner_message_id,
  claimed_at,
  entries: [],
  truncated: false,
})
/**
 * `at` must be a single digit to keep the length of a UUID. That last digit tells the test which
 * files were kept.
 */
const attachment = (at: number) => ({ id: `00000000-0000-4000-8000-00000000000${at}`, name: 'a', size: 1 })
/**
 * Holds fields of all three roles at once, each good enough to be read where its role allows it.
 */
const sent = {
  id: 9,
  body: 'Hello',
  failure: { step_label: 'Submit' },
  admission: { code: 'tenant_busy' },
  recovery: { code: 'stopped' },
  references: [{ kind: 'file', source: 'vyn_pos', id: '1', path: 'a', name: 'a' }],
  speech: { summary: 'Hello' },
  usage: { total_tokens: 12, token_unit: 'vyn_ai_tokens' },
  question: { prompt: 'Which?', options: [{ label: 'A' }] },
  job: { id: 1, title: 'Batch', status: 'finished' },
  document_work: {
    iteration_id: '00000000-0000-4000-8000-000000000000',
    state: 'in_progress',
    summary: 'An invoice',
    documents: [],
    can_give_feedback: false,
  },
}
/**
 * Present whatever was sent: `created_at` is missing from `sent` and still gets its key.
 */
const always = ['id', 'role', 'body', 'requires_owner_action', 'created_at']

// ' User ' is trimmed, lowercased and renamed to 'owner'. An unknown name and a missing role both
// end as 'vyn'.
it.each<[role: unknown, read: string, fields: string[]]>([
  [' User ', 'owner', ['references']],
  ['assistant', 'vyn', ['failure', 'speech', 'usage', 'question', 'job', 'document_work']],
  [undefined, 'vyn', ['failure', 'speech', 'usage', 'question', 'job', 'document_work']],
  ['system', 'system', ['admission', 'recovery']],
])('reads of the role %j only what it may say', (role, read, fields) => {
  const message = normalizeMessage({ ...sent, role })
  expect(message?.role).toBe(read)
  expect(Object.keys(message ?? {}).toSorted()).toEqual([...always, ...fields].toSorted())
})

it('reads neither notice of a marker to resume from', () => {
  // Even an empty `resume` makes the message internal, as only null and undefined don't count.
  const message = normalizeMessage({ ...sent, role: 'system', resume: {} })
  expect(message).toMatchObject({ internal: true })
  expect(Object.keys(message ?? {}).toSorted()).toEqual([...always, 'internal'].toSorted())
})

it('shows no document work of a superseded reply', () => {
  const message = normalizeMessage({ ...sent, superseded_at: claimed_at })
  expect(message).toMatchObject({ superseded_at: claimed_at, failure: {} })
  expect(message).not.toHaveProperty('document_work')
})

it('keeps the first three good attachments and as much of a long body as fits', () => {
  // Five are sent: the empty one is refused first, then the limit cuts the fourth good one.
  const attachments = [{}, ...[1, 2, 3, 4].map(attachment)]
  const message = normalizeMessage({ id: 1, body: 'x'.repeat(100_001), attachments })
  expect(message?.attachments?.map(one => one.id.at(-1))).toEqual(['1', '2', '3'])
  expect(message).toMatchObject({ body: 'x'.repeat(100_000), body_cut: true })
  expect(normalizeMessage({ id: 0 })).toBeNull()
})

// An owner's message takes only steps that carry its own id, a reply only those of an earlier
// message: 8 comes before 9, 9 doesn't.
it.each([
  ['owner', 9, true],
  ['owner', 8, false],
  ['vyn', 8, true],
  ['vyn', 9, false],
])('a message 9 of %s shows the steps of turn %i: %j', (role, owner, shows) => {
  const message = normalizeMessage({ id: 9, role, activity_snapshot: activity(owner) })
  expect(message?.activity_snapshot !== undefined).toBe(shows)
})

describe('a question', () => {
  const question = { prompt: ' Which? ', options: [{ label: 'A', description: ' ' }] }

  it('has defaults', () => {
    // Strict, so the null placeholder and the blank description must leave no key behind, not even
    // one that is undefined.
    expect(normalizeVynAiQuestion({ ...question, custom_placeholder: null })).toStrictEqual({
      prompt: 'Which?',
      options: [{ label: 'A' }],
      allow_custom: false,
      multi_select: false,
    })
  })

  it.each([
    { options: [] },
    { options: Array(9).fill({ label: 'A' }) },
    { options: [{ label: 'A', description: 'x'.repeat(241) }] },
    { allow_custom: 'true' },
    { custom_placeholder: 7 },
  ])('is refused whole with %j', changed => expect(normalizeVynAiQuestion({ ...question, ...changed })).toBeNull())
})
