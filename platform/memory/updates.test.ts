/*
 * Runs the shared updates suite on the whole memory platform, because quitting is what finishes a
 * downloaded update.
 */
import { describeUpdates } from '../updates.suite.ts'
import { createMemoryPlatform } from './index.ts'

describeUpdates('updates in memory', async () => {
  const { updates, life, ended } = createMemoryPlatform()
  return {
    updates,
    life,
    publish(_feed, version) {
      // The feed is ignored; one scripted release serves all.
      updates.script.release = { version }
    },
    ended: () => ended,
    version: async () => updates.installed,
    restarted: async () => updates.restarted,
    close: async () => undefined,
  }
})
