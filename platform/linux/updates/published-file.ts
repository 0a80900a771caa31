import { createHash } from 'node:crypto'
import { createReadStream } from 'node:fs'
import { open, rename, rm } from 'node:fs/promises'
import type { PublishedFile } from './release-feed.ts'

type Pieces = AsyncIterable<Uint8Array>

/** Passes the pieces on and fails at the end, or as soon as there are too many, unless they are the published file. */
async function* checked(pieces: Pieces, { size, sha512 }: PublishedFile): Pieces {
  const hash = createHash('sha512')
  let left = size
  for await (const piece of pieces) {
    left -= piece.length
    if (left < 0) break
    hash.update(piece)
    yield piece
  }
  if (left !== 0 || hash.digest('hex') !== sha512) throw new Error('The downloaded update is damaged.')
}

/** Puts the file in place whole, and only when it is the published one. It can be run from then on. */
export const placePublished = async (pieces: Pieces, path: string, published: PublishedFile): Promise<void> => {
  const beside = `${path}.${process.pid}.new`
  await rm(beside, { force: true })
  try {
    const file = await open(beside, 'wx', 0o755)
    try {
      for await (const piece of checked(pieces, published)) await file.appendFile(piece)
      await file.sync()
    } finally {
      await file.close()
    }
    await rename(beside, path)
  } catch (failure) {
    await rm(beside, { force: true })
    throw failure
  }
}

export const isPublished = async (path: string, published: PublishedFile): Promise<boolean> => {
  try {
    for await (const _piece of checked(createReadStream(path), published));
    return true
  } catch {
    // Missing, cut off or changed: it has to be fetched again.
    return false
  }
}
