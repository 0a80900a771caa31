import { fileExtension, runsWhenOpened } from './assistant/blocked-files.ts'
import { documentMimeTypes } from './file-types.ts'

/** Every system knows these by their names, whatever they hold. */
const namedTypes: ReadonlySet<string> = new Set([
  ...Object.keys(documentMimeTypes),
  ...'css eml ics kml log sql vcf xml yaml yml'.split(' '),
])

/** How far systems look, in bytes, for what a file is. */
export const TELLING_BYTES = 8 * 1024

const contentThatRuns: readonly RegExp[] = [
  // Programs and scripts.
  /^(?:#!|\x7fELF|MZ|\xca\xfe\xba\xbe|[\xce\xcf]\xfa\xed\xfe|PK\x03\x04[\s\S]{26}META-INF\/)/,
  /^\[Desktop Entry\]/m,
  // Pages.
  /^\s*<[a-z!?]/i,
  /<!--|<(?:!doctype|html|head|body|title|script|style|svg|iframe|table|h1|a href)\b/i,
]

/**
 * Whether a file runs, or makes something else run, once somebody opens it. Where its name tells nothing, systems go by
 * what it holds.
 */
export const runsWithContent = (name: string, content: Uint8Array): boolean => {
  if (runsWhenOpened(name)) return true
  if (namedTypes.has(fileExtension(`file${name}`).slice(1))) return false
  // Byte by byte, without the marks and the empty halves of wider letters.
  const text = new TextDecoder('latin1').decode(content.subarray(0, TELLING_BYTES))
  const plain = text.replace(/^(?:\xef\xbb\xbf|\xff\xfe|\xfe\xff)|\0/g, '')
  return contentThatRuns.some(form => form.test(text) || form.test(plain))
}
