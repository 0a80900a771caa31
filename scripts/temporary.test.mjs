/*
 * Real child processes claim folders under one shared parent, so the clean-up is tested against
 * runs that were truly killed, still live or ended normally.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { basename, join } from 'node:path'
import { expect, it, onTestFinished } from 'vitest'

it('removes what a killed run left in the temporary folder, and nothing of a living one', async () => {
  // Must not begin with `orvanta-run-`, or the children would count as parts of another run and
  // make no folder.
  const parent = mkdtempSync(join(tmpdir(), 'orvanta-left-'))
  onTestFinished(() => rmSync(parent, { recursive: true }))
  const run = async (then = '') => {
    const code = `const { ownTemporaryFolder } = await import('./scripts/temporary.mjs')
      ownTemporaryFolder(); console.log(process.env.TMPDIR); ${then}`
    const child = spawn(process.execPath, ['--input-type=module', '-e', code], {
      env: { ...process.env, TMPDIR: parent },
      stdio: ['ignore', 'pipe', 'inherit'],
    })
    // Listened for before the output is awaited, as a short run may exit before anyone asks.
    const ended = once(child, 'exit')
    const [folder] = await once(child.stdout, 'data')
    const kill = () => {
      child.kill('SIGKILL')
      return ended
    }
    onTestFinished(kill)
    return { folder: basename(String(folder).trim()), kill, ended }
  }
  const stay = 'setInterval(() => undefined, 1000)'
  const [living, killed] = [await run(stay), await run(stay)]
  // SIGKILL skips the exit handler, so the folder stays behind.
  await killed.kill()
  expect(readdirSync(parent).sort()).toEqual([living.folder, killed.folder].sort())
  await (await run()).ended
  expect(readdirSync(parent)).toEqual([living.folder])
})
