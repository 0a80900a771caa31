// `npm run bench`: one table of figures; fails when a limit is broken.
import { build, runProgram, runScript } from './run.mjs'
import { onDesktop } from './session.mjs'
import { setUp } from './setup.mjs'

await runScript(async () => {
  setUp({ application: true, display: true, session: true, services: true })
  await build()
  await build('bench')
  return onDesktop(env => runProgram(process.execPath, ['dist/bench/index.js'], { env, stdio: 'inherit' }))
})
