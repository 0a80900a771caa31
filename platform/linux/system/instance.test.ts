/*
 * Tests with real sockets in a temporary folder that exactly one start wins a user-data folder,
 * and that the winner hears what the others were started with. Each test makes its instances
 * through one helper, which records them so that they are closed before the folder is removed. The
 * cases cover many starts at once, a socket left by a killed process, an instance about to quit,
 * and a path too long for a socket.
 */
import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtemp, rm, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { SingleInstance } from './instance.ts'

let folder: string
let instances: SingleInstance[]
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-instance-'))
  instances = []
})
afterEach(async () => {
  for (const instance of instances) instance.close()
  await rm(folder, { recursive: true })
})

const start = (word: string, more: { userData?: string; ending?: () => boolean } = {}) => {
  const instance = new SingleInstance({
    userData: join(folder, 'data'),
    start: { arguments: [word], folder: '/' },
    ending: () => false,
    // A warning inside claim makes its promise reject, so the test fails instead of passing with a
    // claim that only gave up.
    report: (_level, message, context) => {
      throw new Error(`${message} ${JSON.stringify(context)}`)
    },
    ...more,
  })
  instances.push(instance)
  return instance
}

/** A socket whose owner was killed. */
const leaveStaleSocket = async (path: string) => {
  // The child speaks only once it listens, so the kill can't come before the socket exists.
  // SIGKILL leaves it no chance to remove the file.
  const code = `require('node:net').createServer().listen(process.argv[1], () => console.log('here'))`
  const child = spawn(process.execPath, ['-e', code, path])
  await once(child.stdout, 'data')
  child.kill('SIGKILL')
  await once(child, 'exit')
  expect((await stat(path)).isSocket()).toBe(true)
}

it.each([
  ['an empty folder', false],
  ['the socket of a killed instance', true],
])('lets one of many win that start at once on %s, and it hears of the others', async (_what, stale) => {
  const first = start('none')
  if (stale) {
    // Claiming once creates the data folder, in which the child then puts its socket.
    expect(await first.claim()).toBe(true)
    first.close()
    await leaveStaleSocket(join(folder, 'data/instance'))
  }
  const starts = Array.from({ length: 12 }, (_, at) => start(`start ${at}`))
  const heard: string[] = []
  const claims = await Promise.all(
    starts.map(async (instance, at) => {
      const won = await instance.claim()
      if (won) instance.onOther(([word = '']) => heard.push(word))
      return won ? [at] : []
    }),
  )
  expect(claims.flat()).toHaveLength(1)
  await vi.waitFor(() => expect(heard).toHaveLength(11))
  // Eleven words heard and the winner's own make 12 different ones, so none was lost or came
  // twice.
  expect(new Set([...heard, `start ${claims.flat()[0]}`]).size).toBe(12)
})

it('waits for the end of an instance that is quitting, and then takes its place', async () => {
  const ending = vi.fn(() => true)
  const old = start('old', { ending })
  expect(await old.claim()).toBe(true)
  const steps: unknown[] = []
  const claim = start('next')
    .claim()
    .then(won => steps.push(won))
  // The old instance ends only after it was asked, which proves that the new one was already
  // waiting.
  await vi.waitFor(() => expect(ending).toHaveBeenCalled())
  steps.push('old ends')
  old.close()
  await claim
  expect(steps).toEqual(['old ends', true])
})

it('works in a folder whose path is too long for a socket, which only its owner can enter', async () => {
  // Each ü takes two bytes, so this name alone has 200, beyond the 107 that an address may have.
  const userData = join(folder, 'ü'.repeat(100))
  const first = start('first', { userData })
  const heard: string[][] = []
  first.onOther(args => heard.push(args))
  expect(await first.claim()).toBe(true)
  expect(await start('second', { userData }).claim()).toBe(false)
  expect(heard).toEqual([['second']])
  expect((await stat(userData)).mode & 0o077).toBe(0)
  expect((await stat(join(userData, 'instance'))).mode & 0o077).toBe(0)
})
