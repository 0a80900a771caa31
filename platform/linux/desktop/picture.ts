import { promisify } from 'node:util'
import { crc32, deflate } from 'node:zlib'
import type { Picture } from '../../../shared/computer-control/index.ts'

/** Pixels as the display server gives them: blue, green, red and one byte without meaning. */
export interface RawPicture {
  width: number
  height: number
  data: Uint8Array
}

const SIGNATURE = Uint8Array.of(0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a)
const EIGHT_BITS_OF_COLOUR = [8, 2, 0, 0, 0]

const chunk = (name: string, content: Uint8Array): Buffer => {
  const body = Buffer.concat([Buffer.from(name, 'latin1'), content])
  const [length, check] = [Buffer.alloc(4), Buffer.alloc(4)]
  length.writeUInt32BE(content.length)
  check.writeUInt32BE(crc32(body))
  return Buffer.concat([length, body, check])
}

/** Each line begins with the number of its filter: none. */
const shrink = ({ width, height, data }: RawPicture, columns: number, rows: number): Uint8Array => {
  const lines = new Uint8Array(rows * (1 + columns * 3))
  const lefts = Array.from({ length: columns + 1 }, (_, column) => Math.floor((column * width) / columns))
  let to = 0
  for (let row = 0; row < rows; row++) {
    const top = Math.floor((row * height) / rows)
    const bottom = Math.floor(((row + 1) * height) / rows)
    to++
    for (let column = 0; column < columns; column++) {
      const left = lefts[column] as number
      const right = lefts[column + 1] as number
      let [red, green, blue] = [0, 0, 0]
      for (let y = top; y < bottom; y++) {
        for (let at = (y * width + left) * 4; at < (y * width + right) * 4; at += 4) {
          blue += data[at] as number
          green += data[at + 1] as number
          red += data[at + 2] as number
        }
      }
      const count = (bottom - top) * (right - left)
      lines[to++] = red / count
      lines[to++] = green / count
      lines[to++] = blue / count
    }
  }
  return lines
}

/** A PNG of which no side is longer than this. Each of its pixels is the mean of those that it stands for. */
export const encodePicture = async (raw: RawPicture, longestSide: number): Promise<Picture> => {
  const scale = Math.min(1, longestSide / Math.max(raw.width, raw.height, 1))
  const [width, height] = [raw.width, raw.height].map(side => Math.max(1, Math.round(side * scale))) as [number, number]
  const header = Buffer.alloc(13)
  header.writeUInt32BE(width)
  header.writeUInt32BE(height, 4)
  header.set(EIGHT_BITS_OF_COLOUR, 8)
  const packed = await promisify(deflate)(shrink(raw, width, height))
  const parts = [chunk('IHDR', header), chunk('IDAT', packed), chunk('IEND', Buffer.alloc(0))]
  return { png: Buffer.concat([SIGNATURE, ...parts]), width, height }
}
