// Reads a tar archive as it streams past: names of any length, sizes of any kind, chunks of any size.

const BLOCK = 512

export interface TarMember {
  path: string
  type: 'file' | 'directory' | 'other'
  /** Of a file, in bytes; else 0. */
  size: number
}

export interface TarMemberSink {
  write(bytes: Uint8Array): Promise<void>
  end(): Promise<void>
}

/** Without a sink the member's content is read past. */
export type TarHandler = (member: TarMember) => Promise<TarMemberSink | null>

const textUntilZero = (field: Uint8Array): string => {
  const end = field.indexOf(0)
  return new TextDecoder().decode(end === -1 ? field : field.subarray(0, end))
}

/** A number in octal digits, or in bytes when the first one has its top bit set; not a number when it is neither. */
export const octal = (field: Uint8Array): number => {
  if (((field[0] ?? 0) & 128) !== 0) return field.subarray(1).reduce((value, byte) => value * 256 + byte, 0)
  const text = textUntilZero(field).trim()
  return text === '' ? 0 : Number.parseInt(text, 8)
}

/** The last path that the records of an extended header name. */
export const paxPath = (data: Uint8Array): string | null => {
  let found: string | null = null
  for (let start = 0; start < data.length; ) {
    const blank = data.indexOf(32, start)
    if (blank === -1) break
    const length = Number(new TextDecoder().decode(data.subarray(start, blank)))
    if (!(Number.isInteger(length) && length > 0)) break
    const record = new TextDecoder().decode(data.subarray(blank + 1, start + length)).replace(/\n$/, '')
    if (record.startsWith('path=')) found = record.slice('path='.length)
    start += length
  }
  return found
}

const concat = (pieces: Uint8Array[]): Uint8Array => {
  const whole = new Uint8Array(pieces.reduce((size, piece) => size + piece.length, 0))
  let at = 0
  for (const piece of pieces) {
    whole.set(piece, at)
    at += piece.length
  }
  return whole
}

/** A long name needs no more; a header that claims more is none. */
const MAXIMUM_HEADER_BYTES = 1024 * 1024
const invalidSize = () => new Error('The model archive has an invalid entry size.')

const collect = (take: (data: Uint8Array) => void): TarMemberSink => {
  const pieces: Uint8Array[] = []
  return {
    write: async bytes => void pieces.push(bytes.slice()),
    end: async () => take(concat(pieces)),
  }
}

class TarReader {
  members = 0
  private header: Uint8Array = new Uint8Array(0)
  private sink: TarMemberSink | null = null
  private left = 0
  private padding = 0
  private emptyBlocks = 0
  private longName: string | null = null

  constructor(private readonly handler: TarHandler) {}

  get ended(): boolean {
    return this.emptyBlocks === 2
  }

  async read(chunk: Uint8Array): Promise<void> {
    let rest = chunk
    while (rest.length > 0 && !this.ended) {
      if (this.left > 0) {
        const part = rest.subarray(0, this.left)
        await this.sink?.write(part)
        this.left -= part.length
        rest = rest.subarray(part.length)
      } else if (this.padding > 0) {
        const part = Math.min(rest.length, this.padding)
        this.padding -= part
        rest = rest.subarray(part)
      } else {
        const part = rest.subarray(0, BLOCK - this.header.length)
        this.header = concat([this.header, part])
        rest = rest.subarray(part.length)
        if (this.header.length < BLOCK) continue
        const block = this.header
        this.header = new Uint8Array(0)
        await this.begin(block)
      }
      if (this.left === 0 && this.padding === 0) await this.endMember()
    }
  }

  async finish(): Promise<void> {
    if (this.left > 0 || this.padding > 0) throw new Error('The model archive ended before its last file was complete.')
    if (!this.ended && this.members === 0) throw new Error('The model archive is empty or not a tar file.')
  }

  /** After a failure nothing may keep a file open. */
  async close(): Promise<void> {
    await this.endMember().catch(() => undefined)
  }

  private async endMember(): Promise<void> {
    const sink = this.sink
    this.sink = null
    await sink?.end()
  }

  private async begin(block: Uint8Array): Promise<void> {
    if (block.every(byte => byte === 0)) {
      this.emptyBlocks++
      return
    }
    this.emptyBlocks = 0
    const size = octal(block.subarray(124, 136))
    if (!Number.isSafeInteger(size) || size < 0) throw invalidSize()
    this.left = size
    this.padding = (BLOCK - (size % BLOCK)) % BLOCK
    const flag = String.fromCharCode(block[156] ?? 0)
    if (['L', 'x', 'g'].includes(flag)) {
      if (size > MAXIMUM_HEADER_BYTES) throw invalidSize()
      this.sink = collect(data => {
        if (flag === 'L') this.longName = textUntilZero(data)
        if (flag === 'x') this.longName = paxPath(data) ?? this.longName
      })
      return
    }
    const type = ['0', '\0', '7'].includes(flag) ? 'file' : flag === '5' ? 'directory' : 'other'
    const path = this.longName ?? this.pathOf(block)
    this.longName = null
    this.members++
    const sink = await this.handler({ path, type, size: type === 'file' ? size : 0 })
    this.sink = type === 'file' ? sink : null
  }

  private pathOf(block: Uint8Array): string {
    const name = textUntilZero(block.subarray(0, 100))
    const prefix = textUntilZero(block.subarray(257, 262)) === 'ustar' ? textUntilZero(block.subarray(345, 500)) : ''
    return prefix === '' ? name : `${prefix}/${name}`
  }
}

/** Hands every member to the handler and answers how many there were. */
export const extractTar = async (source: AsyncIterable<Uint8Array>, handler: TarHandler): Promise<number> => {
  const reader = new TarReader(handler)
  try {
    // Read to its end also after the archive's: a stream that is left early looks like one that broke off.
    for await (const chunk of source) await reader.read(chunk)
    await reader.finish()
  } finally {
    await reader.close()
  }
  return reader.members
}
