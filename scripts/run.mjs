// How a script runs: what it starts ends with it, Ctrl+C ends it at once, and a failure is told in words.
import { statfsSync } from 'node:fs'
import { end, spawnBound } from './session.mjs'
import { root } from './setup.mjs'
import { isPart, ownTemporaryFolder, temporary } from './temporary.mjs'

/** npm passes on a Ctrl+C that the script has already got. */
const SAME_PRESS_MS = 500

const running = new Map()
let stoppedAt = 0
let atOnce = false

/** For work within this process, which nothing but its end breaks off. */
export const stopAtOnce = () => {
  atOnce = true
}

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.on(signal, () => {
    const again = stoppedAt > 0
    if (again && performance.now() - stoppedAt < SAME_PRESS_MS) return
    stoppedAt = performance.now()
    if (atOnce) {
      if (!isPart) console.error('Stopped.')
      process.exit(130)
    }
    // Whoever presses again doesn't wait.
    for (const [child, patience] of running) end(child, again ? 0 : patience)
  })

/** For work that waits without a program. */
export const endIfStopped = () => {
  if (stoppedAt > 0) throw new Error('Stopped.')
}

/** A program that was stopped may leave others behind; they are in its group. */
const sweep = child => {
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // Nothing is left.
  }
}

/**
 * Runs a program to its end and answers its exit code. `hear` is given what it prints. One that is stopped has `patience`
 * milliseconds to end.
 * @returns {Promise<number>}
 */
export const runProgram = (command, args, { hear, minutes, patience = 5000, ...options } = {}) =>
  new Promise((resolve, reject) => {
    endIfStopped()
    const stdio = hear ? ['ignore', 'pipe', 'pipe'] : undefined
    const child = spawnBound(command, args, { cwd: root, stdio, ...options })
    running.set(child, patience)
    const timer = minutes && setTimeout(() => end(child), minutes * 60_000)
    if (hear) for (const stream of [child.stdout, child.stderr]) stream.on('data', text => hear(String(text)))
    child.once('error', failure => {
      clearTimeout(timer)
      running.delete(child)
      reject(failure)
    })
    child.once('exit', () => {
      clearTimeout(timer)
      sweep(child)
    })
    child.once('close', code => {
      running.delete(child)
      if (stoppedAt > 0) reject(new Error('Stopped.'))
      else resolve(code ?? 1)
    })
  })

/** Builds what has changed, in a process of its own: a build can't be broken off from within. */
export const build = async (...names) => {
  const code = await runProgram(process.execPath, ['scripts/build.mjs', ...names], { stdio: 'inherit' })
  if (code !== 0) throw new Error('Orvanta could not be built.')
}

/** Too little for anything to work. */
const FULL_BYTES = 1024 * 1024

const isFull = folder => {
  try {
    const { bavail, bsize, files, ffree } = statfsSync(folder)
    return bavail * bsize < FULL_BYTES || (files > 0 && ffree === 0)
  } catch {
    return false // It isn't there.
  }
}

/** What `npm run …` does. The work answers its exit code. */
export const runScript = async work => {
  try {
    if (process.platform !== 'linux') throw new Error('Orvanta runs on Linux for now.')
    ownTemporaryFolder()
    process.exitCode = await work()
  } catch (failure) {
    console.error(failure.message)
    process.exitCode = stoppedAt > 0 ? 130 : 1
  }
  if (!process.exitCode || stoppedAt > 0 || isPart) return
  // Each program says this in its own way, or not at all, and none says where.
  const full = [root, temporary, process.env.HOME].filter(folder => folder && isFull(folder))
  if (full.length > 0) console.error(`The disk is full: there is no space left in ${full.join(' and ')}.`)
}
