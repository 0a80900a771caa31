// The entry of the main process, and the one place that chooses the platform.
import { readFileSync } from 'node:fs'
import { join, resolve } from 'node:path'
import { setImmediate as soon } from 'node:timers/promises'
import { createLinuxPlatform } from '../platform/linux/index.ts'
import { errorText } from '../shared/failures.ts'
import { settings } from '../shared/settings.ts'
import { backgroundLaunch } from './core/launch.ts'
import { createProcessLog } from './core/log.ts'

const log = createProcessLog()
process.on('unhandledRejection', failure => {
  log('error', 'Something failed that nobody waited for', { error: errorText(failure) })
})

// This file is compiled to dist/main/main.js.
const applicationRoot = resolve(import.meta.dirname, '../..')
const { version } = JSON.parse(readFileSync(join(applicationRoot, 'package.json'), 'utf8')) as { version: string }

const packageFile = process.env[settings.packageVariable]
// It tells of this process alone: the programs that are started from here must not take themselves for the package.
delete process.env[settings.packageVariable]

const start = async (): Promise<void> => {
  const platform = await createLinuxPlatform({
    version,
    applicationRoot,
    packaged: packageFile !== undefined,
    installation: packageFile ? { packageFile, feed: settings.updateFeed, key: settings.updateKey } : undefined,
    command: packageFile ? [packageFile] : undefined,
    // A development run names here how the browser reaches the services on this machine.
    browserArguments: packageFile ? [] : (JSON.parse(process.env.ORVANTA_BROWSER_FLAGS || '[]') as string[]),
    log,
  })

  // The browser takes longest to start, so it begins before the rest of the application is even read.
  const { facts, life, windows } = platform
  // Starting up asks for the same again, and tells of a failure.
  const isFirst = await life.claimSingleInstance().catch(() => false)
  if (isFirst && !backgroundLaunch(facts.arguments)) {
    windows.prepare()
    // What is read from here on keeps this process busy: the browser's process begins before.
    await soon()
    // The browser's window must not come before it is expected.
    await life.ready().catch(() => undefined)
  }

  const { runApplication } = await import('./start.ts')
  await runApplication(platform, { log })
}

start().catch(failure => {
  // Nothing could run: the process ends with it.
  queueMicrotask(() => {
    throw failure
  })
})
