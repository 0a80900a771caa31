import { randomUUID } from 'node:crypto'
import { lstat, mkdir, mkdtemp, writeFile } from 'node:fs/promises'
import { join } from 'node:path'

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
