/*
 * Turns an upload plan into a flat list of entries, and sends the queued ones batch by batch
 * through a callback of the caller. Entries are not changed in place: each step is reported as a
 * copy with the same id, which the caller has to put into its own list. Skipped paths stand in
 * that list too, but their status keeps them out of the run.
 */
import { joinFolder } from '../../shared/file-names.ts'
import { FILES_MAX_UPLOAD_FILES, type PlannedFile, type UploadPlan } from '../../shared/workspace-files.ts'
import { messageOf } from '../kit/index.ts'
import { skipReasonLabels } from './skip-reasons.ts'

export interface UploadEntry {
  id: string
  file: PlannedFile
  /** The folder of the business that the file goes into. */
  destination: string
  /** From 1; 0 for a path that is left out. */
  batch: number
  status: 'queued' | 'uploading' | 'done' | 'failed' | 'skipped'
  error?: string
}

const UPLOAD_BATCH_SIZE = FILES_MAX_UPLOAD_FILES
const UPLOAD_CONCURRENCY = 3

/**
 * With a size of 20, the files at index 0 to 19 get batch 1 and the one at 20 gets batch 2. A
 * skipped path that ends in a separator has an empty last part, so its whole path serves as the
 * name.
 */
export const queueFromPlan = (
  { files, skipped }: UploadPlan,
  destination: string,
  makeId: () => string,
  size = UPLOAD_BATCH_SIZE,
): UploadEntry[] => [
  ...files.map(
    (file, index): UploadEntry => ({
      id: makeId(),
      file,
      destination: joinFolder(destination, file.folder),
      batch: Math.floor(index / size) + 1,
      status: 'queued',
    }),
  ),
  ...skipped.map(
    ({ path, reason }): UploadEntry => ({
      id: makeId(),
      file: { path, name: path.split(/[/\\]/).at(-1) || path, folder: '', size: 0 },
      destination,
      batch: 0,
      status: 'skipped',
      error: skipReasonLabels[reason] ?? 'This file was not uploaded.',
    }),
  ),
]

/**
 * Uploads batch after batch, a few files of each at a time. A failure stays with its file. Once cancelled, nothing
 * more is begun; what is on its way is still reported.
 */
export const runUploadQueue = async ({
  entries,
  concurrency = UPLOAD_CONCURRENCY,
  upload,
  onChange,
  cancelled,
}: {
  entries: readonly UploadEntry[]
  concurrency?: number
  upload: (entry: UploadEntry) => Promise<void>
  onChange: (entry: UploadEntry) => void
  cancelled: () => boolean
}): Promise<void> => {
  const send = async (entry: UploadEntry) => {
    // The error is written each time, so a report without one clears what an earlier attempt left.
    const report = (status: UploadEntry['status'], error?: string) => onChange({ ...entry, status, error })
    report('uploading')
    // A rejected upload ends here, so the worker goes on to its next file and the batch is not
    // broken off.
    try {
      await upload(entry)
      report('done')
    } catch (failure) {
      report('failed', messageOf(failure, 'The upload failed.'))
    }
  }
  const queued = entries.filter(({ status }) => status === 'queued')
  // Entries sent again may leave gaps, such as batches 2 and 10 alone. Without the comparison they
  // would be sorted as text, 10 before 2.
  const batches = [...new Set(queued.map(({ batch }) => batch))].sort((left, right) => left - right)
  for (const batch of batches) {
    // All workers of a batch take from this one array. Nothing is awaited between the check and
    // the shift, so no entry is taken twice.
    const pending = queued.filter(entry => entry.batch === batch)
    const work = async () => {
      while (!cancelled()) {
        const entry = pending.shift()
        if (!entry) return
        await send(entry)
      }
    }
    // Two pending files start two workers, even where three are allowed. The next batch waits
    // until the slowest file of this one is through.
    await Promise.all(Array.from({ length: Math.min(concurrency, pending.length) }, work))
    if (cancelled()) return
  }
}

// --- In words ---

export const batchesFor = (count: number, size = UPLOAD_BATCH_SIZE): number => Math.ceil(Math.max(0, count) / size)

/**
 * 45 files at a size of 20 read “45 files in 3 batches”; a single batch is not mentioned.
 */
export const batchSummary = (count: number, size = UPLOAD_BATCH_SIZE): string => {
  const batches = batchesFor(count, size)
  return `${count.toLocaleString()} ${count === 1 ? 'file' : 'files'}${batches > 1 ? ` in ${batches} batches` : ''}`
}

const statusLabels = {
  queued: 'Waiting',
  uploading: 'Uploading…',
  done: 'Uploaded',
  failed: 'Failed',
  skipped: 'Skipped',
}

/**
 * The reason wins over the general word, so a skipped file tells why.
 */
export const statusLabel = ({ status, error }: UploadEntry): string => error || statusLabels[status]
