// Writes zip archives, and reads them by their directory. Stored and deflated entries are enough for what people upload.

import { crc32, deflateRawSync, inflateRawSync } from 'node:zlib'

interface ZipEntry {
  path: string
  content: Uint8Array<ArrayBuffer>
}

/**
 * The limit for all unpacked contents together, not for each entry.
 */
const MAXIMUM_SIZE = 100 * 1024 * 1024

/** null when the bytes are no archive that can be read. */
export const unzip = (bytes: Uint8Array): ZipEntry[] | null => {
  // A view of the same memory. The offset matters when `bytes` is itself a part of a larger
  // buffer.
  const data = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // The end record closes the archive and may be followed by a comment, so it is searched for from
  // the back.
  const end = data.lastIndexOf('PK\u0005\u0006', undefined, 'latin1')
  if (end < 0) return null
  const entries: ZipEntry[] = []
  try {
    // A position outside the data makes a read throw, which ends in null like other damage.
    let at = data.readUInt32LE(end + 16)
    let room = MAXIMUM_SIZE
    for (let left = data.readUInt16LE(end + 10); left > 0; left--) {
      const method = data.readUInt16LE(at + 10)
      const packed = data.readUInt32LE(at + 20)
      const nameLength = data.readUInt16LE(at + 28)
      const path = data.toString('utf8', at + 46, at + 46 + nameLength)
      const header = data.readUInt32LE(at + 42)
      // The name and extra field are measured again in the local header, as their lengths there
      // may differ from the directory's. With a name of 5 bytes and no extra field, the content
      // starts at header + 35.
      const start = header + 30 + data.readUInt16LE(header + 26) + data.readUInt16LE(header + 28)
      // Moves to the next directory entry before folders are skipped, or the loop would read the
      // same folder again.
      at += 46 + nameLength + data.readUInt16LE(at + 30) + data.readUInt16LE(at + 32)
      if (path.endsWith('/')) continue
      const raw = data.subarray(start, start + packed)
      const content = new Uint8Array(method === 0 ? raw : inflateRawSync(raw, { maxOutputLength: room }))
      // After 60 MB there is room for 40 MB. An entry that inflates beyond it throws, and one that
      // fills it exactly is refused as well.
      room -= content.byteLength
      if (room <= 0) return null
      entries.push({ path, content })
    }
  } catch {
    return null
  }
  return entries
}

const DEFLATED = 8
const UTF8_NAMES = 0x0800

/**
 * Writes the signature and then each field in its given size, little-endian. One field of 2 bytes
 * and one of 4 make 10 bytes in all.
 */
const block = (signature: number, ...fields: [bytes: 2 | 4, value: number][]): Buffer => {
  const bytes = Buffer.alloc(4 + fields.reduce((sum, [size]) => sum + size, 0))
  let at = bytes.writeUInt32LE(signature)
  for (const [size, value] of fields) at = bytes.writeUIntLE(value, at, size)
  return bytes
}

export const zip = (entries: ZipEntry[]): Uint8Array<ArrayBuffer> => {
  const parts: Buffer[] = []
  const directory: Buffer[] = []
  let position = 0
  for (const { path, content } of entries) {
    const name = Buffer.from(path)
    const packed = deflateRawSync(content)
    // These fields stand in the same order in the local header and the directory entry, so both
    // are built from one list.
    const about: [2 | 4, number][] = [
      [2, 20],
      [2, UTF8_NAMES],
      [2, DEFLATED],
      [4, 0],
      [4, crc32(content)],
      [4, packed.length],
      [4, content.byteLength],
      [2, name.length],
      [2, 0],
    ]
    const header = Buffer.concat([block(0x04034b50, ...about), name, packed])
    // `position` is still where this entry's header begins; it moves on only afterwards.
    directory.push(block(0x02014b50, [2, 20], ...about, [2, 0], [2, 0], [2, 0], [4, 0], [4, position]), name)
    parts.push(header)
    position += header.length
  }
  const index = Buffer.concat(directory)
  const count: [2, number] = [2, entries.length]
  const end = block(0x06054b50, [2, 0], [2, 0], count, count, [4, index.length], [4, position], [2, 0])
  return new Uint8Array(Buffer.concat([...parts, index, end]))
}
