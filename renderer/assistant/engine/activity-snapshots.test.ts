/*
 * Checks how two snapshots of the assistant's activity become one, and how a snapshot reaches its
 * message. `claimed_at` tells runs apart, while steps within a run are matched by `id`. The
 * helpers build steps and snapshots on one clock, so a case states just what differs.
 */
import { expect, it } from 'vitest'
import type { VynAiActivitySnapshot, VynAiObservedActivity } from '../../../shared/assistant/index.ts'
import { applyChatActivitySnapshot, mergeVynAiActivitySnapshots } from './activity-snapshots.ts'
import { message } from './scripted-assistant.ts'

/**
 * Seconds after 10:00:00, so 201 gives 10:03:21.
 */
const at = (second: number) =>
  `2026-03-02T10:${String(Math.floor(second / 60)).padStart(2, '0')}:${String(second % 60).padStart(2, '0')}Z`
const step = (
  id: string,
  status: VynAiObservedActivity['status'] = 'started',
  second = 1,
  label = 'Read',
): VynAiObservedActivity => ({ id, kind: 'records', status, label, facts: [], occurred_at: at(second) })
const snapshot = (entries: VynAiObservedActivity[], more: Partial<VynAiActivitySnapshot> = {}) => ({
  schema_version: 1 as const,
  owner_message_id: 5,
  claimed_at: at(0),
  entries,
  truncated: false,
  ...more,
})

// Held and incoming step share the id `a`, so one entry must remain. Without a given second, a
// step happened at 1.
it.each([
  ['done never opens again', step('a', 'completed'), step('a', 'started', 9), 'completed'],
  ['waiting is more than started', step('a', 'waiting'), step('a', 'started', 9), 'waiting'],
  ['done at the same time counts', step('a', 'started'), step('a', 'completed'), 'completed'],
  ['older news does not', step('a', 'started', 9), step('a', 'completed', 8), 'started'],
  ['an outcome may be corrected', step('a', 'failed'), step('a', 'completed', 2), 'completed'],
])('%s', (_, held, incoming, status) => {
  const merged = mergeVynAiActivitySnapshots(snapshot([held]), snapshot([incoming]))
  expect(merged.entries.map(entry => entry.status)).toEqual([status])
})

it('keeps the newest run of a message, however its times are written', () => {
  const held = snapshot([step('a')])
  const older = snapshot([step('b')], { claimed_at: '2026-03-02T09:59:59Z' })
  const newer = snapshot([step('c')], { claimed_at: at(1) })
  expect(mergeVynAiActivitySnapshots(held, older)).toBe(held)
  expect(mergeVynAiActivitySnapshots(held, newer)).toBe(newer)
  // The same instant as `at(0)` in another notation. Compared as text it would be another run; as
  // one run, `a` and `d` are both kept.
  const same = snapshot([step('d')], { claimed_at: '2026-03-02T10:00:00.000000+00:00' })
  expect(mergeVynAiActivitySnapshots(held, same).entries).toHaveLength(2)
})

it('drops the earliest finished step beyond 128, and tells so until a whole list comes', () => {
  // `s3` is the one finished step. The new step makes 129, and `s3` goes although `s0` to `s2` are
  // older.
  const full = snapshot(
    Array.from({ length: 128 }, (_, at) => step(`s${at}`, at === 3 ? 'completed' : 'started', at + 1)),
  )
  const more = mergeVynAiActivitySnapshots(full, snapshot([step('new', 'started', 200)]))
  expect(more.entries).toHaveLength(128)
  expect(more.entries.some(({ id }) => id === 's3')).toBe(false)
  expect(more.truncated).toBe(true)
  const piece = snapshot([step('new', 'completed', 201)])
  expect(mergeVynAiActivitySnapshots(more, piece).truncated).toBe(true)
  expect(mergeVynAiActivitySnapshots(more, piece, true).truncated).toBe(false)
  // No step in `more` is finished, so the earliest of all, `s0`, makes room.
  const open = mergeVynAiActivitySnapshots(more, snapshot([step('newest', 'started', 202)]))
  expect(open.entries[0]?.id).toBe('s1')
})

it('gives a chat’s steps to the message that they answer, and nothing to others', () => {
  const messages = [message(5), message(6, { role: 'vyn' })]
  // Message 5 is the `owner_message_id`. The reply must stay the same object, and so must the
  // whole list when an entry is malformed.
  const [owner, reply] = applyChatActivitySnapshot(messages, snapshot([step('a')]))
  expect(owner?.activity_snapshot?.entries).toHaveLength(1)
  expect(reply).toBe(messages[1])
  expect(applyChatActivitySnapshot(messages, { ...snapshot([]), entries: [{}] })).toBe(messages)
})
