import { extname } from 'node:path'

/** The longest name that most systems take. */
const MAXIMUM_BYTES = 255
const LONGEST_NAME = 190
const LONGEST_ENDING = 16

const byWholeLetters = (text: string, units: number, bytes: number): string => {
  let cut = ''
  for (const letter of text) {
    if (cut.length + letter.length > units || Buffer.byteLength(cut + letter) > bytes) break
    cut += letter
  }
  return cut
}

/** A long name loses its middle: its ending tells which program opens the file. */
const shortened = (name: string, longest: number): string => {
  if (name.length <= longest && Buffer.byteLength(name) <= MAXIMUM_BYTES) return name
  const found = extname(name)
  const ending = found.length <= LONGEST_ENDING ? found : ''
  const stem = name.slice(0, name.length - ending.length)
  return byWholeLetters(stem, longest - ending.length, MAXIMUM_BYTES - Buffer.byteLength(ending)).trimEnd() + ending
}

interface SafeNameOptions {
  /** The name when nothing is left of the given one. */
  otherwise: string
  longest?: number
  /** Every system takes the name for one file, and shows it; else only its last part counts, as a path. */
  everywhere?: boolean
}

/** Makes a name from outside one that a file can have on this computer. */
export const safeFileName = (
  name: string,
  { otherwise, longest = LONGEST_NAME, everywhere = false }: SafeNameOptions,
): string => {
  const visible = name.replace(/[\u0000-\u001f\u007f]/g, '')
  const single = everywhere
    ? visible.replace(/[<>:"/\\|?*]/g, '-').replace(/[.\s]+$/, '')
    : (visible.split(/[/\\]/).at(-1) ?? '')
  const safe = shortened(single, longest)
  return /^\.*$/.test(safe) ? otherwise : safe
}
