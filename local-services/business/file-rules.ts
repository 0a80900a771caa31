// Which files and folders both services store, and what they make of an archive.

import { unzip } from './zip.ts'

/**
 * In bytes: 25 times 1024 times 1024. A file of exactly this size still passes.
 */
export const MAXIMUM_FILE_SIZE = 26_214_400
const MAXIMUM_DEPTH = 20
const MAXIMUM_ENTRIES = 2_000

const TYPES: Record<string, string> = {
  pdf: 'application/pdf',
  txt: 'text/plain',
  csv: 'text/csv',
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  zip: 'application/zip',
}

/** What could run on the computer of whoever opens it. */
const PROGRAMS =
  /\.(exe|com|bat|cmd|msi|dll|scr|ps1|vbs|js|mjs|jar|sh|bash|py|pl|rb|php\d?|phar|html?|svg|apk|app|bin)$/i

/**
 * Goes by what follows the last dot, in any case of letters: Report.PDF is application/pdf. What
 * the table lacks is served as plain bytes.
 */
export const typeOf = (name: string): string =>
  TYPES[name.split('.').at(-1)?.toLowerCase() ?? ''] ?? 'application/octet-stream'

const hasControls = (text: string): boolean => [...text].some(letter => letter < ' ' || letter === '\u007f')

export const isName = (name: string): boolean =>
  name !== '' &&
  name === name.trim() &&
  name.length <= 255 &&
  !/[\\/]/.test(name) &&
  !/^\.+$/.test(name) &&
  !hasControls(name)

/**
 * The empty text is the top folder. A doubled slash leaves an empty part, which is no name, so
 * such a folder is refused.
 */
export const isFolder = (folder: string): boolean =>
  folder === '' || (folder.length <= 1024 && folder.split('/').every(isName))

export const isProgram = (name: string): boolean => PROGRAMS.test(name)

export interface Unpacked {
  files: { folder: string; name: string; content: Uint8Array<ArrayBuffer> }[]
  skipped: { path: string; reason: string }[]
}

/**
 * Gives the first reason that applies, so the order decides what is reported: two dots as a part
 * are unsafe_path and not hidden, although they begin with a dot.
 */
const faultOf = (folder: string, names: string[], size: number): string | null => {
  const name = names.at(-1) ?? ''
  if (names.some(one => one === '' || one === '..' || one.includes('\\'))) return 'unsafe_path'
  if (names.some(one => one.startsWith('.') || one === '__MACOSX')) return 'hidden'
  // The last part is the file, so 20 folders pass and 21 do not. The target folder is not counted
  // here, but it does count towards the length tested below.
  if (names.length - 1 > MAXIMUM_DEPTH) return 'too_deep'
  if (!names.every(isName)) return 'invalid_name'
  if (!isFolder([folder, ...names.slice(0, -1)].filter(Boolean).join('/'))) return 'path_too_long'
  if (isProgram(name)) return 'blocked_extension'
  if (size === 0) return 'empty'
  return size > MAXIMUM_FILE_SIZE ? 'too_large' : null
}

/** What of an archive may be stored below a folder; null when the bytes are no archive. */
export const unpack = (bytes: Uint8Array, folder: string): Unpacked | null => {
  const entries = unzip(bytes)
  if (!entries) return null
  const result: Unpacked = { files: [], skipped: [] }
  for (const { path, content } of entries) {
    const names = path.split('/')
    // Only accepted files use up the limit; skipped entries do not.
    const fault = result.files.length < MAXIMUM_ENTRIES ? faultOf(folder, names, content.byteLength) : 'limit'
    if (fault) result.skipped.push({ path, reason: fault })
    else {
      // Taking the name off the end leaves just the folders for the line below.
      const name = names.pop() ?? ''
      result.files.push({ folder: [folder, ...names].filter(Boolean).join('/'), name, content })
    }
  }
  return result
}
