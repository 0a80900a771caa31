import { randomUUID } from 'node:crypto'
import { closeSync, ftruncateSync, openSync, unlinkSync, writeSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'

/** A file without a name: it is gone as soon as nobody holds it open, also when this process is killed. */
const openNameless = (): number => {
  const open = (folder: string) => {
    const path = join(folder, `orvanta-${randomUUID()}`)
    const file = openSync(path, 'wx+', 0o600)
    unlinkSync(path)
    return file
  }
  try {
    return open('/dev/shm')
  } catch {
    return open(tmpdir())
  }
}

/**
 * Large messages travel as files that the page reads by their number in this process. A page may keep that number for
 * as long as it lives, so none ever comes to stand for another file: they are emptied and used again, and only closed
 * once no page is left.
 */
export class MessageFiles {
  private readonly all: number[] = []
  private readonly free: number[] = []

  /** Lends the pieces to the reader under a path that leads to nothing before and after. */
  async lend(pieces: Uint8Array[], read: (path: string) => Promise<void>): Promise<void> {
    const file = this.free.pop() ?? this.add()
    try {
      let position = 0
      for (const piece of pieces) {
        for (let at = 0; at < piece.length; ) {
          const written = writeSync(file, piece, at, piece.length - at, position)
          at += written
          position += written
        }
      }
      await read(`/proc/${process.pid}/fd/${file}`)
    } finally {
      if (this.all.includes(file)) {
        ftruncateSync(file)
        this.free.push(file)
      }
    }
  }

  close(): void {
    for (const file of this.all.splice(0)) closeSync(file)
    this.free.length = 0
  }

  private add(): number {
    const file = openNameless()
    this.all.push(file)
    return file
  }
}
