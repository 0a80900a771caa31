import { randomUUID } from 'node:crypto'
import { lstat, mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { basename, join } from 'node:path'

const LONGEST_NAME = 190
/** Of a file name on most systems. */
const MAXIMUM_BYTES = 255

/** A name for this computer, without what a system can't store; empty when nothing is left. */
export const localName = (fileName: string): string => {
  const name = [...basename(fileName)].filter(letter => letter >= ' ' && letter !== '\u007f').join('')
  let cut = name.slice(0, LONGEST_NAME)
  while (Buffer.byteLength(cut) > MAXIMUM_BYTES) cut = cut.slice(0, -1)
  return cut
}

/** Some systems take a name without the dots and blanks at its end, so the copy has none. */
export const copyName = (fileName: string): string =>
  localName(fileName)
    .replace(/[\\/:*?"<>|]/g, '-')
    .replace(/[.\s]+$/, '') || 'file'

/** Another user of this computer may have made the folder first, and could then exchange what lies in it. */
const ownFolder = async (temporary: string): Promise<string> => {
  const folder = join(temporary, 'orvanta-files')
  await mkdir(folder, { recursive: true, mode: 0o700 })
  const found = await lstat(folder)
  const isOurs = found.isDirectory() && (process.getuid === undefined || found.uid === process.getuid())
  return isOurs ? folder : mkdtemp(`${folder}-`)
}

/** Writes a copy for its owner alone and answers where it lies. It stays there for the program that opens it. */
export const writeCopy = async (temporary: string, name: string, content: Uint8Array): Promise<string> => {
  const folder = join(await ownFolder(temporary), randomUUID())
  await mkdir(folder, { mode: 0o700 })
  const path = join(folder, name)
  await writeFile(path, content, { mode: 0o600, flag: 'wx' })
  return path
}
