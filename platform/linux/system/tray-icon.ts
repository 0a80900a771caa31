import { readFile } from 'node:fs/promises'
import type { PNG } from 'pngjs'

/** 20 units on a screen of double density; panels scale it to their own size. */
const SIDE = 40

export type Pixmap = [width: number, height: number, pixels: Buffer]

/** Each target pixel is the mean of the source pixels below it, as opaque as they are. */
const shrink = ({ width, height, data }: PNG): Pixmap => {
  const columns = Math.min(SIDE, width)
  const rows = Math.min(SIDE, height)
  const pixels = Buffer.alloc(columns * rows * 4)
  for (let row = 0; row < rows; row++) {
    const top = Math.floor((row * height) / rows)
    const bottom = Math.floor(((row + 1) * height) / rows)
    for (let column = 0; column < columns; column++) {
      const left = Math.floor((column * width) / columns)
      const right = Math.floor(((column + 1) * width) / columns)
      const sum = [0, 0, 0, 0] as [number, number, number, number]
      for (let y = top; y < bottom; y++) {
        for (let x = left; x < right; x++) {
          const at = (y * width + x) * 4
          const alpha = data[at + 3] ?? 0
          sum[0] += alpha
          sum[1] += (data[at] ?? 0) * alpha
          sum[2] += (data[at + 1] ?? 0) * alpha
          sum[3] += (data[at + 2] ?? 0) * alpha
        }
      }
      const [alpha, ...colours] = sum
      const mean = [alpha / ((bottom - top) * (right - left)), ...colours.map(colour => (alpha ? colour / alpha : 0))]
      pixels.set(mean.map(Math.round), (row * columns + column) * 4)
    }
  }
  return [columns, rows, pixels]
}

/** A PNG file as panels take it: alpha, red, green, blue, 8 bits each. */
export const readTrayIcon = async (path: string): Promise<Pixmap> => {
  const { PNG } = await import('pngjs')
  return shrink(PNG.sync.read(await readFile(path)))
}
