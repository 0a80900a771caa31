/*
 * Checks the handover between owners: cancelling clears the owner before its callback runs, a
 * second cancel finds nobody, and releasing the stale first lease leaves the new owner in place.
 */
import { expect, it, vi } from 'vitest'
import { AudioSessionArbiter } from './audio-session-arbiter.ts'

it('has one owner at a time, who is free to start again while being cancelled', () => {
  const audio = new AudioSessionArbiter()
  const cancel = vi.fn(() => expect(audio.current).toBeNull())
  const first = audio.acquire('local', 'a', cancel)
  expect(() => audio.acquire('live', 'b', () => {})).toThrow('Voice is already in use.')
  audio.cancel()
  audio.cancel()
  expect(cancel).toHaveBeenCalledOnce()
  const second = audio.acquire('live', 'b', () => {})
  audio.release(first)
  expect(audio.owns(second)).toBe(true)
})
