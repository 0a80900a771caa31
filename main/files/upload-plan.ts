import type { Stats } from 'node:fs'
import { lstat, readdir, stat } from 'node:fs/promises'
import { basename, join } from 'node:path'
import { fileExtension, VYN_AI_BLOCKED_EXTENSIONS } from '../../shared/assistant/blocked-files.ts'
import { joinFolder, storableName } from '../../shared/file-names.ts'
import { FILES_MAX_UPLOAD_BYTES, type SkippedFile, type UploadPlan } from '../../shared/workspace-files.ts'

type SkipReason = 'unreadable' | 'symlink' | 'depth' | 'limit' | 'blocked_extension' | 'empty' | 'too_large'

const defaults = {
  maxFiles: 2_000,
  /** A picked folder is the first level. */
  maxDepth: 20,
  maxFileBytes: FILES_MAX_UPLOAD_BYTES,
  blockedExtensions: VYN_AI_BLOCKED_EXTENSIONS,
}

/** The system is asked about so many entries of a folder at a time. */
const AT_ONCE = 32

const { compare } = new Intl.Collator()

const nullOnFailure = <T>(work: Promise<T>): Promise<T | null> => work.catch(() => null)

/**
 * Names the folders of one place. One that can't keep its name doesn't take that of another beside it, which it would be
 * mixed with.
 */
const folderNames = (beside: readonly string[]) => {
  const taken = new Set(beside)
  return (name: string): string => {
    const wanted = storableName(name)
    if (wanted === name) return name
    let stored = wanted
    for (let count = 2; taken.has(stored); count++) stored = `${wanted} (${count})`
    taken.add(stored)
    return stored
  }
}

/**
 * Finds out what uploading these files and folders means, by what the file system says of them. Never fails: each
 * problem becomes a skipped path.
 */
export const planUpload = async (
  paths: readonly string[],
  options: Partial<typeof defaults> = {},
): Promise<UploadPlan> => {
  const { maxFiles, maxDepth, maxFileBytes, blockedExtensions } = { ...defaults, ...options }
  const files: UploadPlan['files'] = []
  const folders = new Set<string>()
  const skipped: SkippedFile[] = []
  let truncated = false
  const skip = (path: string, reason: SkipReason) => {
    skipped.push({ path, reason })
  }

  const addFile = (path: string, folder: string, { size }: Stats): void => {
    const name = storableName(basename(path))
    if (files.length >= maxFiles) {
      truncated = true
      skip(path, 'limit')
    } else if (blockedExtensions.has(fileExtension(name))) skip(path, 'blocked_extension')
    else if (size < 1) skip(path, 'empty')
    else if (size > maxFileBytes) skip(path, 'too_large')
    else files.push({ path, name, folder, size })
  }

  /** A folder is noted before what it holds, so that parents come first; an empty one is noted too. */
  const walkDirectory = async (path: string, folder: string, depth: number): Promise<void> => {
    if (depth > maxDepth) return skip(path, 'depth')
    if (folder !== '') folders.add(folder)
    const names = await nullOnFailure(readdir(path))
    if (!names) return skip(path, 'unreadable')
    names.sort(compare)
    const storedAs = folderNames(names)
    while (names.length > 0) {
      const some = names.splice(0, AT_ONCE).map(name => ({ name, entry: join(path, name) }))
      const found = await Promise.all(some.map(({ entry }) => nullOnFailure(lstat(entry))))
      for (const [index, { name, entry }] of some.entries()) {
        if (truncated) return
        const status = found[index]
        if (status?.isSymbolicLink()) skip(entry, 'symlink')
        else if (status?.isDirectory()) await walkDirectory(entry, joinFolder(folder, storedAs(name)), depth + 1)
        else if (status?.isFile()) addFile(entry, folder, status)
        else skip(entry, 'unreadable')
      }
    }
  }

  const pickedAs = folderNames(paths.map(path => basename(path)))
  /** A link that the user picked stands for the file it leads to. */
  const addPicked = async (path: string): Promise<void> => {
    const found = await nullOnFailure(lstat(path))
    if (found?.isSymbolicLink()) {
      const target = await nullOnFailure(stat(path))
      if (target?.isFile()) addFile(path, '', target)
      else skip(path, target ? 'symlink' : 'unreadable')
    } else if (found?.isDirectory()) await walkDirectory(path, pickedAs(basename(path)), 1)
    else if (found?.isFile()) addFile(path, '', found)
    else skip(path, 'unreadable')
  }

  for (const path of new Set(paths)) {
    if (truncated) break
    if (path !== '') await addPicked(path)
  }
  return { files, folders: [...folders], skipped, truncated }
}
