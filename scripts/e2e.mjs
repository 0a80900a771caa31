// Runs the tests of the running application on a desktop of their own. `npm run e2e -- FILE` runs only files whose name
// contains FILE.
import { build, runProgram, runScript } from './run.mjs'
import { onDesktop } from './session.mjs'
import { setUp } from './setup.mjs'

await runScript(async () => {
  setUp({ application: true, display: true, session: true, services: true, tests: true })
  await build()
  const args = ['run', '--config', 'vitest.e2e.config.ts', ...process.argv.slice(2)]
  return onDesktop(env => runProgram('node_modules/.bin/vitest', args, { env, stdio: 'inherit' }))
})
