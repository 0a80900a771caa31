/*
 * Checks what may be shown of the assistant's steps: which texts and times are accepted, and when
 * a whole snapshot is refused. The two builders below give valid input, so each case breaks just
 * the rule it names.
 */
import { describe, expect, it } from 'vitest'
import { normalizeVynAiActivitySnapshot, normalizeVynAiObservedActivity, publicText } from './activity.ts'

const step = (id: string, occurred_at: string) => ({
  id,
  kind: 'records',
  status: 'started',
  label: 'Reading invoices',
  facts: ['12 invoices'],
  occurred_at,
})
const snapshot = (...entries: object[]) => ({
  schema_version: 1,
  owner_message_id: 7,
  claimed_at: '2026-01-02T09:00:00.5Z',
  entries,
  truncated: false,
})

it.each([
  'password: x',
  'the API_KEY = abc',
  'accesstoken:x',
  'Bearer abcdefgh',
  `sk-${'a'.repeat(16)}`,
  'a\tb',
  'a\u202eb',
  'x'.repeat(201),
  ' ',
  7,
])('does not show %j', text => expect(publicText(text, 200)).toBeNull())

// Near misses: no colon or equals sign follows "password", "of" is too short for a token after
// "bearer", and the "sk-" in "Task-list" stands inside a word.
it.each(['password reset', 'the bearer of news', ' Task-list '])('shows %j', text =>
  expect(publicText(text, 200)).toBe(text.trim()),
)

// Up to six decimals and only UTC, written either way. 30 February has the right shape but is no
// day.
it.each([
  ['2026-01-02T09:00:00Z', true],
  ['2026-01-02T09:00:00.123456+00:00', true],
  ['2026-01-02T09:00:00.1234567Z', false],
  ['2026-01-02T09:00:00+01:00', false],
  ['2026-01-02T09:00Z', false],
  ['2026-02-30T09:00:00Z', false],
])('a step at %s counts: %j', (time, counts) => {
  expect(normalizeVynAiObservedActivity(step('a', time)) !== null).toBe(counts)
})

describe('a snapshot', () => {
  // All three fall in the same millisecond, so comparing by milliseconds would leave "late" first.
  // "late" and "same" write one instant in two ways.
  it('sorts its steps to the microsecond and keeps the order of equal times', () => {
    const entries = [
      step('late', '2026-01-02T09:00:01.000002Z'),
      step('early', '2026-01-02T09:00:01.000001+00:00'),
      step('same', '2026-01-02T09:00:01.000002+00:00'),
    ]
    const read = normalizeVynAiActivitySnapshot(snapshot(...entries), 7, '2026-01-02T09:00:00.500+00:00')
    expect(read?.entries.map(entry => entry.id)).toEqual(['early', 'late', 'same'])
  })

  it.each<[string, unknown]>([
    ['129 steps', snapshot(...Array.from({ length: 129 }, (_, at) => step(`a${at}`, '2026-01-02T09:00:01Z')))],
    ['one id twice', snapshot(step('a', '2026-01-02T09:00:01Z'), step('a', '2026-01-02T09:00:02Z'))],
    ['a step before the claim', snapshot(step('a', '2026-01-02T09:00:00.499999Z'))],
    ['one bad step', snapshot(step('a', '2026-01-02T09:00:01Z'), step('-', '2026-01-02T09:00:01Z'))],
  ])('is refused whole for %s', (_, value) => expect(normalizeVynAiActivitySnapshot(value)).toBeNull())

  // `.5Z` and `.500+00:00` name the same claim, while one microsecond more means another turn.
  it('belongs to one turn', () => {
    expect(normalizeVynAiActivitySnapshot(snapshot(), 7)).toEqual(snapshot())
    expect(normalizeVynAiActivitySnapshot(snapshot(), 8)).toBeNull()
    expect(normalizeVynAiActivitySnapshot(snapshot(), 7, '2026-01-02T09:00:00.500001Z')).toBeNull()
  })
})
