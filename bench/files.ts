/*
 * Measures planning the upload of a folder tree, and the memory that stays after many large
 * uploads. Both work in one temporary folder, which is removed at the end even after a failure.
 * The uploads go through the application's own `FilesService` to a server in a child process,
 * whose memory is therefore not counted.
 */
import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { performance } from 'node:perf_hooks'
import { setImmediate as nextTurn } from 'node:timers/promises'
import { setFlagsFromString } from 'node:v8'
import { runInNewContext } from 'node:vm'
import { createHttp, systemClock } from '../main/core/index.ts'
import { FilesService } from '../main/files/index.ts'
import { planUpload } from '../main/files/upload-plan.ts'
import { ApiClient } from '../main/gateway/index.ts'
import { siteSession } from '../main/identity/scripted-sessions.ts'
import { type Figure, longestStop, milliseconds } from './figure.ts'

const MEBIBYTE = 2 ** 20
/**
 * Four go ahead unmeasured, so 16 × 25 MiB = 400 MiB lie between the two readings of the memory.
 */
const FILES = 20
/** What they leave behind is there once. */
const FIRST_FILES = 4
const FILE_SIZE = 25 * MEBIBYTE
/** As many as the page uploads at once. */
const WORKERS = 3

/** 2,000 files in 100 folders. */
const planning = async (home: string): Promise<Figure[]> => {
  for (let folder = 0; folder < 100; folder++) {
    // Ten folders on top with ten in each: folder 37 becomes `tree/7/37`.
    const path = join(home, 'tree', `${folder % 10}`, `${folder}`)
    mkdirSync(path, { recursive: true })
    for (let file = 0; file < 20; file++) writeFileSync(join(path, `${file}.txt`), 'x')
  }
  const plan = async () => {
    const { files } = await planUpload([join(home, 'tree')])
    if (files.length !== 2_000) throw new Error(`${files.length} files were planned`)
  }
  // The plan runs twice: here for its whole time, and below under `longestStop`, whose constant
  // turns would lengthen that time.
  const start = performance.now()
  await plan()
  const time = performance.now() - start
  return [
    ...milliseconds({ 'planning the upload of 2,000 files': time }, 1_000),
    ...milliseconds({ 'longest stop while it is planned': await longestStop(plan) }, 50),
  ]
}

/** A site in a process of its own, which keeps nothing. */
const startSite = async () => {
  // The path is relative to the working directory, so the benchmark has to be started from the
  // folder above `bench`.
  const site = fork('bench/files-site.mjs')
  const [port] = await once(site, 'message')
  return { siteUrl: `http://127.0.0.1:${port}`, stop: () => site.kill() }
}

const collect = (() => {
  // The flag affects contexts made after it, so `gc` is fetched from a new one.
  setFlagsFromString('--expose-gc')
  return runInNewContext('gc') as () => void
})()

/** What is in use. What was used and not given back yet differs from run to run. */
const memory = async (): Promise<number> => {
  // What an answer held is let go with the next turns.
  for (let turn = 0; turn < 3; turn++) {
    await nextTurn()
    collect()
  }
  // The contents of buffers lie outside the heap, so the heap alone would miss file data that is
  // kept.
  const { heapUsed, external } = process.memoryUsage()
  return (heapUsed + external) / MEBIBYTE
}

const uploading = async (home: string): Promise<Figure[]> => {
  const path = join(home, 'large.dat')
  writeFileSync(path, new Uint8Array(FILE_SIZE))
  const { siteUrl, stop } = await startSite()
  try {
    const session = { ...siteSession, siteUrl }
    const api = new ApiClient({ http: createHttp(), log: () => {}, clock: systemClock, vynApiUrl: () => '' })
    api.configure(session)
    const files = new FilesService(api)
    const upload = async (count: number) => {
      let left = count
      const work = async () => {
        // The three workers share `left`. Test and decrement happen without an await between them,
        // so no upload is started twice.
        while (left-- > 0) await files.upload(session, { path, folder: 'Home', extract: false })
      }
      await Promise.all(Array.from({ length: WORKERS }, work))
    }
    await upload(FIRST_FILES)
    const before = await memory()
    await upload(FILES - FIRST_FILES)
    const kept = (await memory()) - before
    return [{ name: 'memory that stays of 400 MB of uploads', value: kept, unit: 'MiB', limit: 10 }]
  } finally {
    stop()
  }
}

export const filesFigures = async (): Promise<Figure[]> => {
  const home = mkdtempSync(join(tmpdir(), 'orvanta-files-bench-'))
  try {
    return [...(await planning(home)), ...(await uploading(home))]
  } finally {
    rmSync(home, { recursive: true })
  }
}
