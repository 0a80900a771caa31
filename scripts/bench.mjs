// `npm run bench`: one table of figures; fails when a limit is broken.
import { buildAll } from './build.mjs'
import { runProgram } from './run.mjs'
import { onDesktop } from './session.mjs'
import { setUp } from './setup.mjs'

try {
  setUp({ display: true, session: true })
  await buildAll()
  await buildAll(['bench'])
  process.exitCode = await onDesktop(env =>
    runProgram(process.execPath, ['dist/bench/index.js'], { env, stdio: 'inherit' }),
  )
} catch (failure) {
  console.error(failure.message)
  process.exitCode = 1
}
