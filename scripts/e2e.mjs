// Runs the tests of the running application, each share of them on a desktop of its own. `npm run e2e -- FILE` runs
// only files whose name contains FILE.
import { readdirSync } from 'node:fs'
import { availableParallelism } from 'node:os'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { startSession } from './session.mjs'
import { root } from './setup.mjs'

/** The tests lie here (vitest.e2e.config.ts). */
const countFiles = () =>
  ['e2e', 'platform']
    .flatMap(folder => readdirSync(join(root, folder), { recursive: true }))
    .filter(name => name.endsWith('.e2e.ts')).length

/** A browser keeps more than one core busy. */
export const shares = () => Math.max(1, Math.min(countFiles(), Math.floor(availableParallelism() / 2), 4))

/**
 * @template T
 * @param {(env: NodeJS.ProcessEnv) => Promise<T>} work
 */
export const onDesktop = async work => {
  const session = await startSession({ display: true, bus: true })
  try {
    return await work(session.env)
  } finally {
    await session.stop()
  }
}

if (process.argv[1] === fileURLToPath(import.meta.url)) {
  const { buildAll } = await import('./build.mjs')
  const { runProgram } = await import('./run.mjs')
  await buildAll()
  const args = ['run', '--config', 'vitest.e2e.config.ts', ...process.argv.slice(2)]
  process.exitCode = await onDesktop(env => runProgram('node_modules/.bin/vitest', args, { env, stdio: 'inherit' }))
}
