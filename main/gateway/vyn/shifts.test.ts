/*
 * Tests the reading of shifts through the adapter with scripted answers: which rows are accepted
 * and in what form, how often the service is asked, and which failures count as having no shifts.
 */
import { expect, it } from 'vitest'
import { byPath, type PosAnswer, scriptedPos } from './scripted-pos.ts'

const failed = (status: number): PosAnswer => ({ status, body: { ok: false, error: {} } })
/**
 * Has no `crosses_midnight` or `is_active`, so the reader must derive the one and assume the
 * other.
 */
const shift = { id: '3', name: 'Night', start_time: '22:00:00', end_time: '06:00' }

it('the shifts are those that are active and complete', async () => {
  // The last three are dropped: one inactive, one with an id that is no number, one with an hour
  // of a single digit.
  const shifts = [
    shift,
    { ...shift, crosses_midnight: 1 },
    { ...shift, start_time: '06:00' },
    { ...shift, is_active: false },
    { ...shift, id: 'abc' },
    { ...shift, start_time: '8:00' },
  ]
  const read = await scriptedPos(byPath({ '/shifts': { shifts } })).adapter.shifts()
  expect(read).toHaveLength(3)
  expect(read[0]).toEqual({
    id: 3,
    name: 'Night',
    start_time: '22:00',
    end_time: '06:00',
    crosses_midnight: true,
    duration_minutes: 0,
    is_default: false,
    is_active: true,
  })
  expect(read.map(one => one.crosses_midnight)).toEqual([true, false, false])
})

it('the shifts are asked for once, and again after a failure', async () => {
  // Any request beyond these two would fail with 500.
  const answers: PosAnswer[] = [failed(500), { data: { shifts: [shift] } }]
  const { adapter, sent } = scriptedPos(() => answers.shift() ?? failed(500))
  // Both calls come before the first answer, so they share one request and its failure.
  const both = await Promise.allSettled([adapter.shifts(), adapter.shifts()])
  expect(both.map(one => one.status)).toEqual(['rejected', 'rejected'])
  expect(sent).toHaveLength(1)
  expect(await adapter.shifts()).toHaveLength(1)
  expect(await adapter.shifts()).toHaveLength(1)
  expect(sent).toHaveLength(2)
})

it.each([403, 404])('the shifts are none after %i', async status => {
  expect(await scriptedPos(() => failed(status)).adapter.shifts()).toEqual([])
})
