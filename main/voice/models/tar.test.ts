/*
 * Builds small tar archives by hand and checks what `extractTar` makes of them, with `octal`
 * tested directly. `member` lays out one header with its content, and `unpack` cuts the joined
 * parts into chunks and records what the handler and its sinks receive. Only the header fields
 * that a case needs are filled in.
 */
import { expect, it } from 'vitest'
import { extractTar, octal, type TarMember } from './tar.ts'

interface Entry {
  name: string
  content?: string
  type?: string
  /**
   * Written into the header as it stands, in place of the content's length.
   */
  size?: string
}

const encode = (text: string) => new TextEncoder().encode(text)

const member = ({ name, content = '', type = '0', size }: Entry): Uint8Array => {
  const data = encode(content)
  // Content is padded to whole blocks: 600 bytes take 512 + 1024 = 1536, and an empty member is
  // its header alone.
  const block = new Uint8Array(512 + Math.ceil(data.length / 512) * 512)
  block.set(encode(name).slice(0, 100))
  block.set(encode(size ?? data.length.toString(8).padStart(11, '0')), 124)
  block.set(encode(type), 156)
  block.set(data, 512)
  return block
}
/**
 * Two blocks of zeros, at which the reader stops looking for members.
 */
const end = new Uint8Array(1024)

/**
 * The default of 700 is no multiple of 512, so headers and contents get split across chunks.
 */
const unpack = async (parts: Uint8Array[], chunkSize = 700) => {
  const whole = Buffer.concat(parts)
  const found: (TarMember & { content: string; ended: boolean })[] = []
  const chunks = async function* () {
    for (let at = 0; at < whole.length; at += chunkSize) yield whole.subarray(at, at + chunkSize)
  }
  const count = await extractTar(chunks(), async info => {
    const entry = { ...info, content: '', ended: false }
    found.push(entry)
    return {
      async write(bytes) {
        entry.content += new TextDecoder().decode(bytes)
      },
      async end() {
        entry.ended = true
      },
    }
  })
  expect(count).toBe(found.length)
  return found
}

// The sizes lie around the block size, down to single bytes and up to the whole archive in one
// chunk.
it.each([1, 511, 512, 513, 100_000])('reads members whatever the chunks are (%i bytes)', async chunkSize => {
  const long = 'x'.repeat(700)
  const parts = [
    member({ name: 'folder', type: '5' }),
    member({ name: 'a', content: long }),
    member({ name: 'empty' }),
    member({ name: 'link', type: '2' }),
    end,
    member({ name: 'after the end' }),
  ]
  expect(await unpack(parts, chunkSize)).toMatchObject([
    { path: 'folder', type: 'directory' },
    { path: 'a', type: 'file', size: 700, content: long, ended: true },
    { path: 'empty', type: 'file', ended: true },
    { path: 'link', type: 'other', size: 0 },
  ])
})

// 150 characters don't fit the name field of 100. The `size` record between names no path, so the
// long name has to survive it.
it('takes a long name from the header before the member, for that member alone', async () => {
  const long = 'n'.repeat(150)
  const parts = [
    member({ name: '././@LongLink', type: 'L', content: `${long}\0` }),
    member({ name: 'pax', type: 'x', content: '12 size=123\n' }),
    member({ name: 'cut' }),
    member({ name: 'pax', type: 'x', content: '15 path=ä/b.c\n12 mtime=1.0\n' }),
    member({ name: 'cut' }),
    member({ name: 'own' }),
    end,
  ]
  expect((await unpack(parts)).map(({ path }) => path)).toEqual([long, 'ä/b.c', 'own'])
})

// The cut member keeps its header and 188 of 600 bytes, so 412 are still owed at the end.
it.each([
  ['nothing', [], 'The model archive is empty or not a tar file.'],
  ['a cut member', [member({ name: 'a', content: 'x'.repeat(600) }).subarray(0, 700)], 'ended before its last file'],
  ['a size that is none', [member({ name: 'a', size: 'many' })], 'has an invalid entry size'],
])('refuses %s', async (_, parts, sentence) => {
  await expect(unpack(parts)).rejects.toThrow(sentence)
})

// A first byte of 128 marks plain bytes, here 1 × 256 + 0; the digits `17` are octal, 8 + 7 = 15;
// an empty field counts as 0.
it('reads sizes in digits and in bytes', () => {
  expect(octal(Uint8Array.of(128, 0, 0, 0, 0, 0, 0, 0, 0, 0, 1, 0))).toBe(256)
  expect(octal(encode('0000017 \0\0\0\0'))).toBe(15)
  expect(octal(new Uint8Array(12))).toBe(0)
})
