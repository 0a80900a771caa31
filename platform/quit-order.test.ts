import { expect, it } from 'vitest'
import { QuitOrder } from './quit-order.ts'

it('gives a part the time that it asks for', async () => {
  const seen: string[] = []
  await new Promise<void>(resolve => {
    const order = new QuitOrder(resolve, (_level, message) => seen.push(message), 20)
    order.onQuit(() => new Promise(done => setTimeout(done, 100)).then(() => void seen.push('done')), 10_000)
    order.quit()
  })
  expect(seen).toEqual(['done'])
})

it('goes on to the end when a part hangs, and says so', async () => {
  const seen: string[] = []
  await new Promise<void>(resolve => {
    const order = new QuitOrder(resolve, (_level, message) => seen.push(message), 20)
    order.onQuit(() => new Promise(() => undefined))
    order.onQuit(() => {
      seen.push('next')
    })
    order.quit()
  })
  expect(seen).toEqual(['A part of the application did not end in order', 'next'])
})
