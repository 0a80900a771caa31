// How long a start takes and how much memory it needs, against a bare window of the same browser. Both are timed by
// what stands on the display: the green button that the first screen has and that the bare page imitates.

import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromiumFlags, createProfile, findChromium } from '../platform/linux/browser/chromium.ts'
import { Column } from './column.ts'
import { type Figure, median } from './figure.ts'

const ROUNDS = 9
const PATIENCE = 30_000

const barePage = `data:text/html,<title>Bare</title><body style="margin:0;height:100vh;display:grid;place-content:center">
<button style="width:400px;height:60px;border:0;background:rgb(4,128,61)"></button>`

const waitFor = async (column: Column, wanted: boolean): Promise<void> => {
  const end = performance.now() + PATIENCE
  while ((await column.isGreen()) !== wanted) {
    if (performance.now() > end) throw new Error('The first screen did not appear')
    await pause(2)
  }
}

/** What a process and everything below it hold, shared pages counted in parts. */
const memoryOf = (id: number): number => {
  const children = new Map<number, number[]>()
  for (const name of readdirSync('/proc').filter(entry => /^\d+$/.test(entry))) {
    try {
      const parent = Number(readFileSync(`/proc/${name}/stat`, 'utf8').split(') ')[1]?.split(' ')[1])
      children.set(parent, [...(children.get(parent) ?? []), Number(name)])
    } catch {
      // It has ended meanwhile.
    }
  }
  const own = (process: number): number => {
    try {
      return Number(/^Pss:\s+(\d+)/m.exec(readFileSync(`/proc/${process}/smaps_rollup`, 'utf8'))?.[1]) / 1024
    } catch {
      return 0 // It has ended meanwhile.
    }
  }
  const sum = (process: number): number =>
    (children.get(process) ?? []).reduce((total, child) => total + sum(child), own(process))
  return sum(id)
}

const measure = async (column: Column, start: () => ChildProcess): Promise<{ time: number; memory: number }> => {
  await waitFor(column, false)
  // What the program before leaves behind takes a while to end.
  await pause(400)
  const begun = performance.now()
  const program = start()
  try {
    await waitFor(column, true)
    const time = performance.now() - begun
    // Both have settled by then.
    await pause(500)
    return { time, memory: memoryOf(program.pid ?? 0) }
  } finally {
    const ended = once(program, 'exit')
    program.kill('SIGTERM')
    await ended
  }
}

export const launchFigures = async (): Promise<Figure[]> => {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-bench-'))
  const profile = join(folder, 'bare')
  const chromium = await findChromium(process.env.PATH ?? '')
  await createProfile(profile)
  const column = await Column.connect(process.env.DISPLAY ?? '')
  const flags = [
    ...chromiumFlags(profile, process.getuid?.()).filter(flag => flag !== '--remote-debugging-pipe'),
    '--window-size=1440,940',
    `--app=${barePage}`,
  ]
  // The least that a program can do whose main process is Node.js: open that window.
  const opener = `
    const browser = require('node:child_process').spawn(...${JSON.stringify([chromium, flags, { stdio: 'ignore' }])})
    browser.on('exit', () => process.exit())
    process.on('SIGTERM', () => browser.kill())`
  const env = { ...process.env, ORVANTA_USER_DATA: join(folder, 'application'), XDG_DATA_HOME: folder }
  const starts = {
    browser: () => spawn(chromium, flags, { stdio: 'ignore' }),
    opener: () => spawn(process.execPath, ['--eval', opener], { stdio: 'ignore' }),
    application: () => spawn(process.execPath, ['dist/main/main.js'], { env, stdio: 'ignore' }),
  }
  const times: Record<keyof typeof starts, number[]> = { browser: [], opener: [], application: [] }
  const memory: typeof times = { browser: [], opener: [], application: [] }
  const names = Object.keys(starts) as (keyof typeof starts)[]
  // Each round is compared with itself: the machine's other work changes from one to the next.
  const against = (name: keyof typeof starts, of: typeof times) =>
    median(of.application.map((value, round) => value / (of[name][round] ?? Number.NaN)))
  try {
    // The first start of each makes its profile.
    for (const name of names) await measure(column, starts[name])
    for (let round = 0; round < ROUNDS; round++) {
      for (const name of names) {
        const found = await measure(column, starts[name])
        times[name].push(found.time)
        memory[name].push(found.memory)
      }
    }
    return [
      { name: 'launch to the first screen', value: median(times.application), unit: 'ms' },
      {
        name: 'the same, against a bare window opened by Node.js',
        value: against('opener', times),
        unit: '×',
        limit: 1.4,
      },
      { name: 'the same, against a bare window of the browser alone', value: against('browser', times), unit: '×' },
      { name: 'memory', value: median(memory.application), unit: 'MiB' },
      { name: 'the same, against the browser alone', value: against('browser', memory), unit: '×', limit: 1.25 },
    ]
  } finally {
    column.close()
    rmSync(folder, { recursive: true, force: true, maxRetries: 5 })
  }
}
