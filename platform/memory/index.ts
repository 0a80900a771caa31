import type { Facts, Platform } from '../index.ts'
import { createNetwork } from '../network.ts'
import type { Report } from '../quit-order.ts'
import { createMemoryBrowser, type MemoryBrowser } from './browser.ts'
import { createMemorySystem, type MemorySystem } from './system.ts'
import { type MemoryUpdates, ScriptedUpdates } from './updates.ts'

interface MemoryPlatformOptions {
  /** Any of the facts; the others describe a development run on Linux. */
  facts?: Partial<Facts>
  log?: Report
}

export interface MemoryPlatform extends Platform, MemorySystem {
  /** The visible half, with what tests may ask of it. */
  readonly browser: MemoryBrowser
  readonly updates: MemoryUpdates
}

export const createMemoryPlatform = ({ facts: given, log }: MemoryPlatformOptions = {}): MemoryPlatform => {
  const facts: Facts = {
    os: 'linux',
    osRelease: '6.1.0',
    hostName: 'desk',
    packaged: false,
    storeBuild: false,
    version: '1.0.0',
    applicationRoot: '/nowhere/application',
    userData: '/nowhere/user-data',
    home: '/nowhere/home',
    temporary: '/nowhere/temporary',
    arguments: [],
    environment: {},
    ...given,
  }
  const system = createMemorySystem({
    facts,
    report: log,
    async close() {
      await browser.close()
      await updates.finish()
    },
  })
  const updates = new ScriptedUpdates(facts, () => system.life.quit(), log)
  const browser = createMemoryBrowser({
    facts,
    log: (message, context) => log?.('warn', message, context),
    onWindowsClosed: () => system.happen.windowsClosed(),
    quit: () => system.life.quit(),
  })
  const { screens, windows, menu } = browser
  // The system's own object stays the base, since some of its members change with time.
  return Object.assign(system, {
    facts,
    network: createNetwork(facts.environment),
    screens,
    windows,
    menu,
    browser,
    updates,
  })
}
