/*
 * Lists the files below a folder and makes one SHA-256 digest of them. digestOf() takes the names
 * in the order given, so the sorted list from filesIn() is what makes the digest repeatable.
 */
import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'

export const filesIn = async (folder: string): Promise<string[]> => {
  const found = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = found.filter(entry => entry.isFile())
  return files.map(({ parentPath, name }) => relative(folder, join(parentPath, name))).sort()
}

/** One digest of these files, with their names. */
export const digestOf = async (folder: string, names: readonly string[]): Promise<string> => {
  const hash = createHash('sha256')
  for (const name of names) {
    // The zero byte marks where a name ends and its bytes begin.
    hash.update(`${name}\0`)
    for await (const bytes of createReadStream(join(folder, name))) hash.update(bytes)
  }
  return hash.digest('hex')
}
