import { createReadStream } from 'node:fs'
import { mkdir, open, stat } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { PassThrough } from 'node:stream'
import unbzip2 from 'unbzip2-stream'
import { extractTar, type TarHandler } from './tar.ts'

const MAXIMUM_MEMBERS = 5000
const MAXIMUM_MEMBER_BYTES = 1536 * 1024 ** 2

/** Where a member belongs below the model's folder; null for names that could lead elsewhere. */
export const safeArchiveMemberPath = (modelName: string, member: string): string | null => {
  const path = member
    .replaceAll('\\', '/')
    .replace(/^\.\/+/, '')
    .replace(/\/+$/, '')
  if (path === '' || path.startsWith('/')) return null
  const parts = path.split('/').filter(part => part !== '')
  if (parts[0] === modelName) parts.shift()
  const fine = parts.every(part => /^[A-Za-z0-9][A-Za-z0-9 ._+-]{0,200}$/.test(part))
  return parts.length > 0 && fine ? parts.join('/') : null
}

const writeMembers = (modelName: string, target: string): TarHandler => {
  let members = 0
  return async ({ path, type, size }) => {
    if (++members > MAXIMUM_MEMBERS) throw new Error('The model archive has more files than expected.')
    const inside = safeArchiveMemberPath(modelName, path)
    if (inside === null || type === 'other') return null
    const place = join(target, inside)
    if (type === 'directory') {
      await mkdir(place, { recursive: true })
      return null
    }
    if (size > MAXIMUM_MEMBER_BYTES) throw new Error('The model archive contains a file that is too large.')
    await mkdir(dirname(place), { recursive: true })
    const file = await open(place, 'w', 0o600)
    // Flushed: else a model that counts as installed could hold empty files after a power failure.
    return { write: bytes => file.writeFile(bytes), end: () => file.sync().finally(() => file.close()) }
  }
}

/** Told how much of the archive has been read, from 0 to 1. */
export type Progress = (fraction: number) => void

export type ExtractModelArchive = (
  archive: string,
  entry: { name: string },
  target: string,
  onProgress: Progress,
) => Promise<void>

export const extractModelArchive: ExtractModelArchive = async (archive, { name }, target, onProgress) => {
  const { size } = await stat(archive)
  // From the first stream on nothing is awaited before its failure is heard.
  await mkdir(target, { recursive: true })
  const packed = createReadStream(archive)
  const unpacked = unbzip2()
  let read = 0
  packed.on('data', chunk => {
    read += chunk.length
    onProgress(Math.min(1, read / size))
  })
  if (size === 0) onProgress(0)
  const content = new PassThrough()
  for (const source of [packed, unpacked]) source.on('error', (failure: Error) => content.destroy(failure))
  packed.pipe(unpacked).pipe(content)
  try {
    await extractTar(content, writeMembers(name, target))
  } finally {
    packed.destroy()
  }
}
