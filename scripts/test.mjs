// `npm test`: sets up what is missing and runs every check. The last line tells how many tests passed and failed;
// a check without tests of its own (types, lint, build) counts when it fails.
import { readdirSync, readFileSync } from 'node:fs'
import { availableParallelism, tmpdir } from 'node:os'
import { join } from 'node:path'
import { runProgram, runScript } from './run.mjs'
import { onDesktop } from './session.mjs'
import { root, setUp } from './setup.mjs'

/** No single check may hold up the others' results for longer. */
const LONGEST_MINUTES = 15

const total = { passed: 0, failed: 0 }

/** What a check prints appears in one piece, since several run at once. */
const check = async (name, command, args, env = process.env) => {
  const begun = performance.now()
  let text = ''
  const code = await runProgram(command, args, {
    env: { ...env, FORCE_COLOR: '0' },
    minutes: LONGEST_MINUTES,
    hear: more => {
      text += more
    },
  })
  const seconds = ((performance.now() - begun) / 1000).toFixed(1)
  console.log(`\n== ${name}: ${code === 0 ? 'passed' : 'FAILED'} (${seconds} s)\n${text.trim()}`)
  return code
}

const plainCheck = async (name, command, args) => {
  if ((await check(name, command, args)) === 0) return true
  total.failed++
  return false
}

const readReport = path => {
  try {
    return JSON.parse(readFileSync(path, 'utf8'))
  } catch {
    return { numPassedTests: 0, numFailedTests: 0, testResults: [] }
  }
}

const tests = async (name, args, env) => {
  const path = join(tmpdir(), `${name}.json`)
  const reporters = ['--reporter=default', '--reporter=json', `--outputFile.json=${path}`]
  const code = await check(name, 'node_modules/.bin/vitest', ['run', ...args, ...reporters], env)
  const report = readReport(path)
  const unread = report.testResults.filter(
    file => file.status === 'failed' && file.assertionResults.length === 0,
  ).length
  const failed = report.numFailedTests + unread
  total.passed += report.numPassedTests
  // A run can also fail outside its tests, by an error that nobody caught.
  total.failed += code !== 0 && failed === 0 ? 1 : failed
}

/** Into how many shares the tests of the running application are cut. A browser keeps more than one core busy. */
const countShares = () => {
  const files = ['e2e', 'platform']
    .flatMap(folder => readdirSync(join(root, folder), { recursive: true }))
    .filter(name => name.endsWith('.e2e.ts'))
  return Math.max(1, Math.min(files.length, Math.floor(availableParallelism() / 2), 4))
}

await runScript(async () => {
  try {
    setUp({ application: true, display: true, session: true, services: true, tests: true })
    const [built] = await Promise.all([
      plainCheck('build', process.execPath, ['scripts/build.mjs']),
      plainCheck('types', 'node_modules/.bin/tsc', ['-b']),
      plainCheck('types of the tests', 'node_modules/.bin/tsc', ['-p', 'tsconfig.tests.json']),
      plainCheck('lint', 'node_modules/.bin/biome', ['check', '--diagnostic-level=warn', '.']),
      plainCheck('imports', process.execPath, ['scripts/check-imports.mjs']),
      tests('unit tests', []),
    ])
    if (built) {
      const count = countShares()
      const share = number => env =>
        tests(`application ${number} of ${count}`, ['--config=vitest.e2e.config.ts', `--shard=${number}/${count}`], env)
      await Promise.all(Array.from({ length: count }, (_, at) => onDesktop(share(at + 1))))
    }
  } catch (failure) {
    console.error(failure.message)
    total.failed++
  }
  console.log(`\n${total.passed} passed, ${total.failed} failed`)
  return total.failed > 0 ? 1 : 0
})
