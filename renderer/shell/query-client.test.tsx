/*
 * Checks with fake timers that a renewed session has the screen read exactly once more, whether
 * `readScreen` does it or the wait of 3 s runs out.
 */
import { QueryClient, QueryObserver } from '@tanstack/react-query'
import { afterEach, expect, it, vi } from 'vitest'
import { readScreen, readScreenWhenConnected } from './query-client.ts'

afterEach(() => vi.useRealTimers())

it.each([true, false])('reads the screen once for a renewed session; its connection comes: %s', async comes => {
  vi.useFakeTimers()
  const client = new QueryClient()
  const read = vi.fn<() => Promise<string>>(async () => '')
  const stop = new QueryObserver(client, { queryKey: ['sales'], queryFn: read }).subscribe(() => undefined)
  await vi.advanceTimersByTimeAsync(1)
  readScreenWhenConnected(client)
  await vi.advanceTimersByTimeAsync(1000)
  expect(read).toHaveBeenCalledTimes(1)
  if (comes) readScreen(client)
  // After `readScreen` the query is no longer invalidated, so the timer finds nothing to read.
  await vi.advanceTimersByTimeAsync(10_000)
  expect(read).toHaveBeenCalledTimes(2)
  stop()
})
