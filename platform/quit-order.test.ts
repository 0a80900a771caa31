import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { QuitOrder } from './quit-order.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

it('gives a part the time that it asks for', async () => {
  const seen: string[] = []
  const order = new QuitOrder(
    () => void seen.push('end'),
    (_level, message) => seen.push(message),
    1_000,
  )
  order.onQuit(() => new Promise(done => setTimeout(done, 9_000)).then(() => void seen.push('done')), 10_000)
  order.quit()
  await vi.advanceTimersByTimeAsync(8_999)
  expect(seen).toEqual([])
  await vi.advanceTimersByTimeAsync(1)
  expect(seen).toEqual(['done', 'end'])
})

it('goes on to the end when a part hangs, and says so', async () => {
  const seen: string[] = []
  const order = new QuitOrder(
    () => void seen.push('end'),
    (_level, message) => seen.push(message),
    1_000,
  )
  order.onQuit(() => new Promise(() => undefined))
  order.onQuit(() => void seen.push('next'))
  order.quit()
  await vi.advanceTimersByTimeAsync(1_000)
  expect(seen).toEqual(['A part of the application did not end in order', 'next', 'end'])
})
