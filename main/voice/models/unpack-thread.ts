// Decompressing keeps a thread busy for seconds, so it has one of its own. This file is both sides of it.
import { isMainThread, parentPort, Worker, workerData } from 'node:worker_threads'
import { errorText, withoutSystemWords } from '../../../shared/failures.ts'
import { type ExtractModelArchive, extractModelArchive } from './unpack.ts'

interface Job {
  archive: string
  name: string
  target: string
}

type Report = { progress: number } | { done: true } | { failure: string }

/** Unpacks in a thread that runs the compiled `script`. */
export const unpackInThread =
  (script: string): ExtractModelArchive =>
  (archive, { name }, target, onProgress) =>
    new Promise((resolve, reject) => {
      const job: Job = { archive, name, target }
      const thread = new Worker(script, { workerData: job })
      thread.on('message', (report: Report) => {
        if ('progress' in report) onProgress(report.progress)
        else if ('failure' in report) reject(new Error(report.failure))
        else resolve()
      })
      thread.once('error', reject)
      thread.once('exit', () => reject(new Error('The voice model could not be installed.')))
    })

if (!isMainThread && parentPort) {
  const port = parentPort
  const tell = (report: Report) => port.postMessage(report)
  const { archive, name, target } = workerData as Job
  let told = 0
  extractModelArchive(archive, { name }, target, progress => {
    if (progress - told < 0.01) return
    told = progress
    tell({ progress })
  }).then(
    () => tell({ done: true }),
    failure => tell({ failure: errorText(withoutSystemWords(failure)) }),
  )
}
