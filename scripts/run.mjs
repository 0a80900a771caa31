import { end, spawnBound } from './session.mjs'
import { root } from './setup.mjs'

const running = new Set()
let stopped = false

for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'])
  process.once(signal, () => {
    stopped = true
    for (const child of running) end(child)
  })

/** A program that was stopped may leave others behind; they are in its group. */
const sweep = child => {
  try {
    process.kill(-child.pid, 'SIGKILL')
  } catch {
    // Nothing is left.
  }
}

/**
 * Runs a program to its end and answers its exit code. `hear` is given what it prints.
 * @returns {Promise<number>}
 */
export const runProgram = (command, args, { hear, minutes, ...options } = {}) =>
  new Promise((resolve, reject) => {
    if (stopped) throw new Error('Stopped.')
    const stdio = hear ? ['ignore', 'pipe', 'pipe'] : undefined
    const child = spawnBound(command, args, { cwd: root, stdio, ...options })
    running.add(child)
    const timer = minutes && setTimeout(() => end(child), minutes * 60_000)
    if (hear) for (const stream of [child.stdout, child.stderr]) stream.on('data', text => hear(String(text)))
    child.once('error', failure => {
      clearTimeout(timer)
      reject(failure)
    })
    child.once('exit', () => {
      clearTimeout(timer)
      sweep(child)
    })
    child.once('close', code => {
      running.delete(child)
      if (stopped) reject(new Error('Stopped.'))
      else resolve(code ?? 1)
    })
  })
