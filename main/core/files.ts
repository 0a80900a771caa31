import { randomUUID } from 'node:crypto'
import { mkdir, open, readFile, realpath, rename, rm, stat, writeFile } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { Os } from '../../platform/index.ts'

/** A file is there, or it isn't, or it can't be read: three cases that callers tell apart. */
export type StoredFile =
  { kind: 'content'; text: string } | { kind: 'missing' } | { kind: 'unreadable'; reason: string }

/** What systems answer that can't flush a folder. */
const withoutFolderFlush = ['EINVAL', 'ENOTSUP']
const withoutFolderFlushOnWindows = [...withoutFolderFlush, 'EPERM', 'EISDIR', 'EACCES']

const flushFolder = async (folder: string, os: Os): Promise<void> => {
  try {
    const handle = await open(folder, 'r')
    try {
      await handle.sync()
    } finally {
      await handle.close()
    }
  } catch (failure) {
    const ignored = os === 'windows' ? withoutFolderFlushOnWindows : withoutFolderFlush
    if (!ignored.includes((failure as NodeJS.ErrnoException).code ?? '')) throw failure
  }
}

/** A small state file: replaced whole, by one write after the other, readable by its owner alone. */
export class StateFile {
  private queue: Promise<unknown> = Promise.resolve()

  constructor(readonly path: string) {}

  async read(): Promise<StoredFile> {
    try {
      return { kind: 'content', text: await readFile(this.path, 'utf8') }
    } catch (failure) {
      const code = (failure as NodeJS.ErrnoException).code
      return code === 'ENOENT' ? { kind: 'missing' } : { kind: 'unreadable', reason: code ?? String(failure) }
    }
  }

  /** Everything that reads and then writes goes through here, so that no change is lost between the two. */
  exclusive<T>(work: () => Promise<T>): Promise<T> {
    const next = this.queue.then(work, work)
    this.queue = next.catch(() => undefined)
    return next
  }

  /** Writes beside, flushes, renames. Call it inside `exclusive`. */
  async replace(text: string): Promise<void> {
    await mkdir(dirname(this.path), { recursive: true })
    const beside = `${this.path}.tmp`
    const file = await open(beside, 'w', 0o600)
    try {
      await file.chmod(0o600)
      await file.writeFile(text)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(beside, this.path)
  }

  /** As `replace`, for what must be found after a power failure: resolves once the rename itself is on the disk. */
  async replaceDurably(text: string, os: Os): Promise<void> {
    await this.replace(text)
    await flushFolder(dirname(this.path), os)
  }

  async remove(): Promise<void> {
    await rm(this.path, { force: true })
  }

  /** Keeps what can't be used any more under another name, and begins anew. Call it inside `exclusive`. */
  async putAside(): Promise<void> {
    await rename(this.path, `${this.path}.unreadable-${randomUUID()}`)
  }
}

const unlessMissing = async <T>(work: Promise<T>): Promise<T | null> => {
  try {
    return await work
  } catch (failure) {
    if ((failure as NodeJS.ErrnoException).code === 'ENOENT') return null
    throw failure
  }
}

/**
 * Saves a document where the user wants it: whole or not at all. A new file is for its owner alone; one that is
 * replaced keeps its rights, unless it becomes `personal`, and a link goes on pointing to it.
 */
export const writeChosenFile = async (
  path: string,
  content: string | Uint8Array,
  { personal = false } = {},
): Promise<void> => {
  const target = (await unlessMissing(realpath(path))) ?? path
  const replaced = await unlessMissing(stat(target))
  if (replaced && !replaced.isFile()) return writeFile(target, content)
  const beside = join(dirname(target), `.orvanta-${randomUUID()}.tmp`)
  try {
    const file = await open(beside, 'wx', 0o600)
    try {
      await file.writeFile(content)
      // A network share may give all its files the same rights, and let nobody set them.
      if (replaced && !personal && replaced.mode !== (await file.stat()).mode) await file.chmod(replaced.mode & 0o777)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(beside, target)
  } catch (failure) {
    await rm(beside, { force: true })
    throw failure
  }
}
