/*
 * Starts the whole application on a platform held in memory and compares what it registers with
 * the channel tables.
 */
import { expect, it, vi } from 'vitest'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import { oneWayChannels, requestChannels } from '../../shared/channels.ts'
import { ManualClock } from './manual-clock.ts'
import { RequestRegistry } from './requests.ts'
import { runApplication } from './start.ts'

it('answers every request of the channel table once it runs, and hears every one-way message', async () => {
  // Spying on the prototype before the start catches registrations on any instance, and the real
  // methods still run.
  const handle = vi.spyOn(RequestRegistry.prototype, 'handle')
  const listen = vi.spyOn(RequestRegistry.prototype, 'listen')
  const log = vi.fn()
  const platform = createMemoryPlatform({ log })
  const http = async () => Promise.reject(new Error('There is no network here'))
  await runApplication(platform, { log, clock: new ManualClock(), http })
  // Sorting keeps duplicates, so a key registered twice fails the test just as a missing one does.
  expect(handle.mock.calls.map(([key]) => key).sort()).toEqual(Object.keys(requestChannels).sort())
  expect(listen.mock.calls.map(([key]) => key).sort()).toEqual(Object.keys(oneWayChannels).sort())
  platform.life.quit()
  await platform.ended
})
