/*
 * Drives the page's microphone with a clock moved by hand and a real arbiter, so that the waiting
 * time after a press and the end of a session can be tested apart. What counts is when close is
 * called and what mayOpen answers.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import { ManualClock } from '../core/manual-clock.ts'
import { AudioSessionArbiter } from './audio-session-arbiter.ts'
import { PageMicrophone } from './page-microphone.ts'

const isPressed = vi.fn(() => false)
const close = vi.fn()
let clock: ManualClock
let audio: AudioSessionArbiter
let microphone: PageMicrophone

beforeEach(() => {
  vi.clearAllMocks()
  clock = new ManualClock()
  audio = new AudioSessionArbiter()
  microphone = new PageMicrophone({ audio, clock, isPressed, close })
})

it('is closed when no session has begun soon after the press', async () => {
  expect(microphone.mayOpen()).toBe(false)
  isPressed.mockReturnValueOnce(true)
  expect(microphone.mayOpen()).toBe(true)
  // One millisecond short of the 30,000 that a session has to begin.
  await clock.pass(29_999)
  expect(close).not.toHaveBeenCalled()
  await clock.pass(1)
  expect(close).toHaveBeenCalledOnce()
})

it.each<[string, () => void]>([
  ['ends', () => audio.current && audio.release(audio.current)],
  ['is ended', () => audio.cancel()],
])('stays open as long as a session runs, until it %s', async (_, end) => {
  isPressed.mockReturnValueOnce(true)
  microphone.mayOpen()
  audio.acquire('live', 'a', () => undefined)
  // Far beyond the waiting time: its timer ran out, but found a session and closed nothing.
  await clock.pass(600_000)
  expect([microphone.mayOpen(), close.mock.calls.length]).toEqual([true, 0])
  end()
  expect(close).toHaveBeenCalledOnce()
  expect(microphone.mayOpen()).toBe(false)
})

it('gives each press its own time', async () => {
  isPressed.mockReturnValue(true)
  microphone.mayOpen()
  // Freeing the arbiter calls close at once, so that call is cleared before counting.
  audio.release(audio.acquire('local', 'a', () => undefined))
  close.mockClear()
  await clock.pass(29_000)
  expect(microphone.mayOpen()).toBe(true)
  // The first press would have run out 1,000 after the second; had its timer not been stopped,
  // close would have been called by now.
  await clock.pass(29_999)
  expect(close).not.toHaveBeenCalled()
  await clock.pass(1)
  expect(close).toHaveBeenCalledOnce()
})
