import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { join, relative } from 'node:path'

/** One digest of all that lies in the folder, but for the file that keeps it. */
export const digestOfFolder = async (folder: string, keeper: string): Promise<string> => {
  const found = await readdir(folder, { recursive: true, withFileTypes: true })
  const files = found.filter(entry => entry.isFile()).map(({ parentPath, name }) => join(parentPath, name))
  const hash = createHash('sha256')
  for (const file of files.sort()) {
    const name = relative(folder, file)
    if (name === keeper) continue
    hash.update(`${name}\0`)
    for await (const bytes of createReadStream(file)) hash.update(bytes)
  }
  return hash.digest('hex')
}
