import { constants } from 'node:fs'
import { lstat, mkdir, open, realpath, rm } from 'node:fs/promises'
import { basename } from 'node:path'
import { fileExtension } from '../../../shared/assistant/blocked-files.ts'
import { ComputerControlFailure } from '../../../shared/computer-control/index.ts'
import { runsWithContent, TELLING_BYTES } from '../../../shared/opened-content.ts'
import { confineHandoffPath, HANDOFF_TYPE_REFUSED, handoffNameFault } from '../rules/handoff-path.ts'

export const MAX_HANDOFF_BYTES = 25 * 1024 * 1024
const MOST_NAMES = 99

const notAllowed = (message: string) => new ComputerControlFailure('path_not_allowed', message)
const tooLarge = (message: string) => new ComputerControlFailure('too_large', message)

export const assertHandoffName = (name: unknown): void => {
  const fault = handoffNameFault(name)
  if (fault !== null) throw notAllowed(fault)
}

/** A link that has taken the file's place meanwhile isn't followed. */
const openPlain = (path: string) => open(path, constants.O_RDONLY | (constants.O_NOFOLLOW ?? 0))

const assertHandoffContent = (name: string, content: Uint8Array): void => {
  if (runsWithContent(name, content)) throw notAllowed(HANDOFF_TYPE_REFUSED)
}

/** The one folder through which files pass between a chat and this computer. */
export class HandoffFolder {
  constructor(readonly path: string) {}

  /** The path of a file directly in the folder, whatever the folder's own path leads through. */
  async pathOf(fileName: string, mustExist: boolean): Promise<string> {
    assertHandoffName(fileName)
    await mkdir(this.path, { recursive: true })
    const path = confineHandoffPath(await realpath(this.path), fileName)
    if (path === null) throw notAllowed('That file is outside the hand-off folder.')
    if (!mustExist) return path
    const found = await lstat(path).catch(() => null)
    if (!found?.isFile()) throw notAllowed(`"${fileName}" is not a file in the hand-off folder.`)
    if (found.size > MAX_HANDOFF_BYTES) throw tooLarge('That file is larger than 25 MB.')
    return path
  }

  async read(fileName: string): Promise<{ name: string; content: Uint8Array<ArrayBuffer> }> {
    const path = await this.pathOf(fileName, true)
    const file = await openPlain(path)
    try {
      const { size } = await file.stat()
      if (size === 0 || size > MAX_HANDOFF_BYTES) throw tooLarge('That file is empty or larger than 25 MB.')
      return { name: basename(path), content: new Uint8Array(await file.readFile()) }
    } finally {
      await file.close()
    }
  }

  /** The path of a file that some program may be given: of no refused type, by its name or by what it holds. */
  async pathToOpen(fileName: string): Promise<string> {
    const path = await this.pathOf(fileName, true)
    const file = await openPlain(path)
    try {
      const { buffer, bytesRead } = await file.read(new Uint8Array(TELLING_BYTES))
      assertHandoffContent(fileName, buffer.subarray(0, bytesRead))
    } finally {
      await file.close()
    }
    return path
  }

  /** Keeps it under this name or, where that is taken, under one with a number. Nothing is ever replaced. */
  async save(wanted: string, content: Uint8Array, signal: AbortSignal): Promise<string> {
    assertHandoffContent(wanted, content)
    const extension = fileExtension(wanted)
    const stem = wanted.slice(0, wanted.length - extension.length)
    let name = wanted
    for (let counter = 2; counter <= MOST_NAMES; counter++) {
      const path = await this.pathOf(name, false)
      const isTaken = await lstat(path).then(
        () => true,
        () => false,
      )
      if (!isTaken) break
      name = `${stem}-${counter}${wanted.slice(stem.length)}`
    }
    const path = await this.pathOf(name, false)
    signal.throwIfAborted()
    const file = await open(path, 'wx', 0o600)
    try {
      await file.writeFile(content).finally(() => file.close())
    } catch (failure) {
      // Half a file would pass for the whole one.
      await rm(path, { force: true })
      throw failure
    }
    return name
  }
}
