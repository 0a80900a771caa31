// Runs the tests of the running application on a desktop of their own. `npm run e2e -- FILE` runs only files whose name
// contains FILE.
import { buildAll } from './build.mjs'
import { runProgram } from './run.mjs'
import { onDesktop } from './session.mjs'

await buildAll()
const args = ['run', '--config', 'vitest.e2e.config.ts', ...process.argv.slice(2)]
process.exitCode = await onDesktop(env => runProgram('node_modules/.bin/vitest', args, { env, stdio: 'inherit' }))
