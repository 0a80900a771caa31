// Reads the files of a zip archive by its directory. Stored and deflated entries are enough for what people upload.

import { inflateRawSync } from 'node:zlib'

export interface ZipEntry {
  path: string
  content: Uint8Array<ArrayBuffer>
}

const MAXIMUM_SIZE = 100 * 1024 * 1024

/** null when the bytes are no archive that can be read. */
export const unzip = (bytes: Uint8Array): ZipEntry[] | null => {
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  const end = data.lastIndexOf('PK\u0005\u0006', undefined, 'latin1')
  if (end < 0) return null
  const entries: ZipEntry[] = []
  try {
    let at = data.readUInt32LE(end + 16)
    let room = MAXIMUM_SIZE
    for (let left = data.readUInt16LE(end + 10); left > 0; left--) {
      const method = data.readUInt16LE(at + 10)
      const packed = data.readUInt32LE(at + 20)
      const nameLength = data.readUInt16LE(at + 28)
      const path = data.toString('utf8', at + 46, at + 46 + nameLength)
      const header = data.readUInt32LE(at + 42)
      const start = header + 30 + data.readUInt16LE(header + 26) + data.readUInt16LE(header + 28)
      at += 46 + nameLength + data.readUInt16LE(at + 30) + data.readUInt16LE(at + 32)
      if (path.endsWith('/')) continue
      const raw = data.subarray(start, start + packed)
      const content = new Uint8Array(method === 0 ? raw : inflateRawSync(raw, { maxOutputLength: room }))
      room -= content.byteLength
      if (room <= 0) return null
      entries.push({ path, content })
    }
  } catch {
    return null
  }
  return entries
}
