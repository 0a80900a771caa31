/*
 * Checks that a first quit request is held until the given work settles or a time limit passes,
 * and that `end` runs afterwards. The clock only records timers, so a test decides itself when the
 * limit strikes. `end` and `timers` are shared and must be renewed before each test.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { QuitOrder } from '../../platform/quit-order.ts'
import type { Clock } from '../core/index.ts'
import { holdFirstQuit, QUIT_HOLD_MS } from './quit-hold.ts'

let end = vi.fn()
let timers: { milliseconds: number; run: () => void }[] = []
const clock: Clock = {
  now: () => 0,
  after(milliseconds, run) {
    const timer = { milliseconds, run }
    timers.push(timer)
    // Cancelling drops the timer by identity, which lets the first test see that none is left
    // behind.
    return () => {
      timers = timers.filter(other => other !== timer)
    }
  },
}
beforeEach(() => {
  end = vi.fn()
  timers = []
})

const setUp = (finish: () => Promise<void>) => {
  const life = new QuitOrder(end, () => {})
  holdFirstQuit(life, clock, finish)
  return life
}

it('holds the first request until the work has ended and absorbs those between', async () => {
  let done = () => {}
  const finish = vi.fn(
    () =>
      new Promise<void>(resolve => {
        done = resolve
      }),
  )
  const life = setUp(finish)
  life.quit()
  life.quit()
  expect(finish).toHaveBeenCalledOnce()
  expect(life.ending).toBe(false)
  done()
  await vi.waitFor(() => expect(end).toHaveBeenCalledOnce())
  expect(timers).toEqual([])
})

it('waits no longer than five seconds, and no failure keeps the process alive', async () => {
  const life = setUp(() => new Promise(() => {}))
  life.quit()
  expect(timers.map(timer => timer.milliseconds)).toEqual([QUIT_HOLD_MS])
  timers[0]?.run()
  expect(life.ending).toBe(true)

  // The same `end` was already called by the hold above, hence two calls in total.
  setUp(() => Promise.reject(new Error('no'))).quit()
  await vi.waitFor(() => expect(end).toHaveBeenCalledTimes(2))
})
