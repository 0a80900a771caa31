// The upload that runs, and what is told of it. It outlives a page that is drawn anew, and ends with the files that are
// on their way when the page is left or another account has signed in.

import { create } from 'zustand'
import { isWithinFolder, joinFolder, splitFolder } from '../../shared/file-names.ts'
import type { SkippedFile } from '../../shared/workspace-files.ts'
import { failureKind, messageOf } from '../kit/index.ts'
import { confirmed, filesAccount, pathname, queryClient, refreshAfter, useAppStore } from '../shell/index.ts'
import { files } from './files-bridge.ts'
import { extractionNotice, skipReasonLabel } from './skip-reasons.ts'
import { queueFromPlan, runUploadQueue, type UploadEntry } from './upload-queue.ts'

interface Run {
  readonly account: string
  /** As it was ticked when the run began. */
  readonly extract: boolean
  cancelled: boolean
  /** What was taken out of archives that hold something else too. */
  extracted: number
  readonly leftOut: SkippedFile[]
  /** The folders that were asked for, by their path. */
  readonly folders: Map<string, Promise<void>>
}

interface FilesNotice {
  text: string
  tone: 'danger' | 'warning'
}

interface UploadedFolder {
  path: string
  /** The end of the path that belongs to the upload. */
  uploaded: string
}

interface Uploads {
  /** Whose files these are. */
  account: string
  entries: UploadEntry[]
  run: Run | null
  /** The folders without a file that are still to be made. The others are made with their files. */
  unmade: UploadedFolder[]
  /** The one message above the list, whether it comes from an upload or from the page. */
  notice: FilesNotice | null
}

const nothing = { entries: [], run: null, unmade: [], notice: null }

export const useUploads = create<Uploads>()(() => ({ account: '', ...nothing }))

const { getState: held, setState: hold } = useUploads

export const showNotice = (text: string, tone: FilesNotice['tone'] = 'danger'): void => {
  hold({ notice: text === '' ? null : { text, tone } })
}

const isSignedIn = (account: string): boolean => filesAccount(useAppStore.getState().session) === account

export const isFilesPageOf = (account: string): boolean => pathname() === '/files' && isSignedIn(account)

/** The page shows this account from now on. Answers what to do when the page goes. */
export const openUploads = (account: string): (() => void) => {
  if (held().account !== account) hold({ account, ...nothing })
  return () => {
    // Whoever is back before its last files are through finds the upload going on.
    const isToStay = isFilesPageOf(account) || (held().run !== null && isSignedIn(account))
    if (!isToStay) hold({ account: '', ...nothing })
  }
}

export const clearUploads = (): void => {
  if (!held().run) hold({ entries: [], unmade: [] })
}

export const cancelUpload = (): void => {
  const { run } = held()
  if (run) run.cancelled = true
}

export const refreshFiles = (): void => {
  void refreshAfter(queryClient, 'files')
}

/** Waits for a change of what is stored. One that fails may be done in part, so all is read anew. */
export const changing = async <T>(change: Promise<T>): Promise<T> => {
  try {
    return await confirmed(change)
  } catch (failure) {
    refreshFiles()
    throw failure
  }
}

/** Null while another upload runs. */
const begin = (extract: boolean): Run | null => {
  const { account, run } = held()
  if (run || !isFilesPageOf(account)) return null
  const begun = { account, extract, cancelled: false, extracted: 0, leftOut: [], folders: new Map() }
  hold({ run: begun })
  return begun
}

const isActive = (run: Run): boolean => held().run === run && !run.cancelled && isFilesPageOf(run.account)

const finish = (run: Run): void => {
  if (held().run === run) {
    const { notice, entries } = held()
    const left = extractionNotice(run.extracted, run.leftOut)
    hold({
      run: null,
      notice: left === '' ? notice : { text: [notice?.text, left].filter(Boolean).join(' '), tone: 'warning' },
    })
    // The page was left meanwhile.
    const isToTell = isSignedIn(run.account) && entries.some(({ status }) => status === 'failed')
    if (!isFilesPageOf(run.account) && !isToTell) hold({ account: '', ...nothing })
  }
  refreshFiles()
}

/** Whether more files will come into the folder, or into one inside it. */
export const isUploadingInto = (folder: string): boolean => {
  const { run, entries } = held()
  const isToCome = ({ status }: UploadEntry) => status === 'uploading' || (status === 'queued' && !run?.cancelled)
  return run !== null && entries.some(entry => isToCome(entry) && isWithinFolder(entry.destination, folder))
}

/**
 * Makes the folder at this path: once in each run, however many files wait for it. `uploaded` is the end of the path that
 * belongs to the upload; what it goes into is there.
 */
const folderMade = (run: Run, path: string, uploaded: string): Promise<void> => {
  const make = async () => {
    const { parent, name } = splitFolder(path)
    await folderMade(run, parent, splitFolder(uploaded).parent)
    try {
      await confirmed(files().createFolder({ name, parent }))
    } catch (failure) {
      if (failureKind(failure) !== 'exists') throw failure
    }
  }
  if (uploaded === '') return Promise.resolve()
  const made = run.folders.get(path) ?? make()
  run.folders.set(path, made)
  return made
}

/** Also those that stay empty. What goes into a folder that can't be made says so itself. */
const ensureFolders = async (run: Run, folders: readonly UploadedFolder[]): Promise<void> => {
  const staysEmpty = ({ path }: UploadedFolder) =>
    !held().entries.some(({ destination }) => isWithinFolder(destination, path))
  for (const [place, folder] of folders.entries()) {
    if (!isActive(run)) {
      if (held().run === run && !run.cancelled)
        hold({ unmade: [...held().unmade, ...folders.slice(place).filter(staysEmpty)] })
      return
    }
    const { path, uploaded } = folder
    try {
      await folderMade(run, path, uploaded)
    } catch (failure) {
      const { unmade } = held()
      if (held().run !== run || !staysEmpty(folder)) continue
      hold({ unmade: [...unmade, folder] })
      showNotice(messageOf(failure, `“${uploaded}” could not be created.`))
    }
  }
}

const runEntries = async (run: Run, entries: readonly UploadEntry[]): Promise<void> => {
  await runUploadQueue({
    entries,
    cancelled: () => !isActive(run),
    onChange: changed => hold({ entries: held().entries.map(entry => (entry.id === changed.id ? changed : entry)) }),
    async upload({ file, destination }) {
      const { extract } = run
      await folderMade(run, destination, file.folder)
      const { items, skipped } = await confirmed(
        files().uploadPaths({ paths: [file.path], folder: destination, extract }),
      )
      if (skipped.length === 0) return
      if (items.length === 0) throw new Error(skipReasonLabel(skipped[0]?.reason))
      run.extracted += items.length
      run.leftOut.push(...skipped)
    },
  })
  if (run.cancelled) return
  // Nobody has asked for the end where files still wait, but the page was left: who comes back sees what is missing, and can go on with it.
  const own = new Set(entries.map(({ id }) => id))
  const error = 'You left the page before this file’s turn.'
  const told = (entry: UploadEntry): UploadEntry =>
    own.has(entry.id) && entry.status === 'queued' ? { ...entry, status: 'failed', error } : entry
  hold({ entries: held().entries.map(told) })
}

let uploadsSoFar = 0
const nextUploadId = () => `upload-${++uploadsSoFar}`

/** Uploads files and folders of this computer, with all that is in them. Never fails: what went wrong is shown. */
export const startUpload = async (
  paths: readonly string[],
  { folder, extract }: { folder: string; extract: boolean },
): Promise<void> => {
  const run = paths.length > 0 && begin(extract)
  if (!run) return
  hold({ notice: null, unmade: [] })
  try {
    const plan = await files().planUpload({ paths: [...paths] })
    if (!isActive(run)) return
    const entries = queueFromPlan(plan, folder, nextUploadId)
    hold({ entries })
    if (plan.truncated) showNotice('Only the first 2,000 files of that folder were uploaded.', 'warning')
    if (plan.files.length === 0) return
    await ensureFolders(
      run,
      plan.folders.map(uploaded => ({ path: joinFolder(folder, uploaded), uploaded })),
    )
    await runEntries(run, entries)
  } catch (failure) {
    if (held().run === run) showNotice(messageOf(failure, 'The upload could not be started.'))
  } finally {
    finish(run)
  }
}

/** Sends files once more that failed, in the batches and to the folders they had, and makes the folders left out. */
export const retryUpload = async (ids: readonly string[], extract: boolean): Promise<void> => {
  const run = begin(extract)
  if (!run) return
  const again = new Set(ids)
  const { unmade, notice } = held()
  const entries = held().entries.map(
    (entry): UploadEntry =>
      again.has(entry.id) && entry.status === 'failed' ? { ...entry, status: 'queued', error: undefined } : entry,
  )
  // What went wrong is tried again; what was left out stays so.
  hold({ entries, unmade: [], notice: notice?.tone === 'danger' ? null : notice })
  await ensureFolders(run, unmade)
  await runEntries(
    run,
    entries.filter(({ id }) => again.has(id)),
  )
  finish(run)
}
