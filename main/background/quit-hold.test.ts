/*
 * Runs the quit hold against a real `QuitOrder` and a clock moved by hand, so the five seconds
 * cost no time. The work ends on demand, never or with a failure, and each way must lead to the
 * end of the process.
 */
import { expect, it, vi } from 'vitest'
import { QuitOrder } from '../../platform/quit-order.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { holdFirstQuit } from './quit-hold.ts'

const setUp = (finish: () => Promise<void>) => {
  const end = vi.fn()
  const clock = new ManualClock()
  const life = new QuitOrder(end, () => {})
  holdFirstQuit(life, clock, finish)
  return { clock, end, life }
}

it('holds the first request until the work has ended and absorbs those between', async () => {
  // Replaced once `finish` runs, because a promise calls its executor at once.
  let done = () => {}
  const finish = vi.fn(() => new Promise<void>(resolve => (done = resolve)))
  const { clock, end, life } = setUp(finish)
  life.quit()
  life.quit()
  expect(finish).toHaveBeenCalledOnce()
  expect(life.ending).toBe(false)
  done()
  await vi.waitFor(() => expect(end).toHaveBeenCalledOnce())
  // The timer is gone too, so it can't ask to quit a second time.
  expect(clock.waits).toEqual([])
})

it('waits no longer than five seconds, and no failure keeps the process alive', async () => {
  const { clock, life } = setUp(() => new Promise(() => {}))
  life.quit()
  await clock.pass(4_999)
  expect(life.ending).toBe(false)
  await clock.pass(1)
  expect(life.ending).toBe(true)

  const failing = setUp(() => Promise.reject(new Error('no')))
  failing.life.quit()
  await vi.waitFor(() => expect(failing.end).toHaveBeenCalledOnce())
})
