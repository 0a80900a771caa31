// `npm run format`: writes every file as the project writes them.
import { runProgram, runScript } from './run.mjs'
import { setUp } from './setup.mjs'

await runScript(() => {
  setUp()
  return runProgram('node_modules/.bin/biome', ['check', '--write', '.'], { stdio: 'inherit' })
})
