import { expect, it } from 'vitest'
import { QuitOrder } from './quit-order.ts'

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
