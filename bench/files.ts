import { fork } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { performance } from 'node:perf_hooks'
import { createHttp, systemClock } from '../main/core/index.ts'
import { FilesService } from '../main/files/index.ts'
import { planUpload } from '../main/files/upload-plan.ts'
import { ApiClient } from '../main/gateway/index.ts'
import { siteSession } from '../main/identity/scripted-sessions.ts'
import { type Figure, longestStop, milliseconds } from './figure.ts'

const MEBIBYTE = 2 ** 20
const FILES = 20
const FILE_SIZE = 25 * MEBIBYTE
/** As many as the page uploads at once. */
const WORKERS = 3

/** 2,000 files in 100 folders. */
const planning = async (home: string): Promise<Figure[]> => {
  for (let folder = 0; folder < 100; folder++) {
    const path = join(home, 'tree', `${folder % 10}`, `${folder}`)
    mkdirSync(path, { recursive: true })
    for (let file = 0; file < 20; file++) writeFileSync(join(path, `${file}.txt`), 'x')
  }
  const plan = async () => {
    const { files } = await planUpload([join(home, 'tree')])
    if (files.length !== 2_000) throw new Error(`${files.length} files were planned`)
  }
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
  const site = fork('bench/files-site.mjs')
  const [port] = await once(site, 'message')
  return { siteUrl: `http://127.0.0.1:${port}`, stop: () => site.kill() }
}

/** How much more memory the process takes for the last 400 MB than it took for the first 100. */
const uploading = async (home: string): Promise<Figure[]> => {
  const path = join(home, 'large.dat')
  writeFileSync(path, new Uint8Array(FILE_SIZE))
  const { siteUrl, stop } = await startSite()
  try {
    const session = { ...siteSession, siteUrl }
    const api = new ApiClient({ http: createHttp(), log: () => {}, clock: systemClock, vynApiUrl: () => '' })
    api.configure(session)
    const files = new FilesService(api)
    const peaks = { first: 0, rest: 0 }
    let left = FILES
    const work = async () => {
      while (left > 0) {
        const part = left-- > FILES - 4 ? 'first' : 'rest'
        await files.upload(session, { path, folder: 'Home', extract: false })
        peaks[part] = Math.max(peaks[part], process.memoryUsage.rss())
      }
    }
    await Promise.all(Array.from({ length: WORKERS }, work))
    const growth = (peaks.rest - peaks.first) / MEBIBYTE
    return [{ name: 'memory that 500 MB of uploads add to the first 100', value: growth, unit: 'MiB', limit: 150 }]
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
