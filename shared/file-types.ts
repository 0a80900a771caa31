/*
 * Finds the MIME type for a file name by looking up its extension in a table, with a general
 * binary type for what the table lacks.
 */
import { fileExtension } from './assistant/blocked-files.ts'

const OFFICE = 'application/vnd.openxmlformats-officedocument'

/** The documents of business life, by the ends of their names. */
export const documentMimeTypes: Readonly<Record<string, string>> = {
  pdf: 'application/pdf',
  txt: 'text/plain',
  csv: 'text/csv',
  tsv: 'text/tab-separated-values',
  json: 'application/json',
  md: 'text/markdown',
  doc: 'application/msword',
  docx: `${OFFICE}.wordprocessingml.document`,
  xls: 'application/vnd.ms-excel',
  xlsx: `${OFFICE}.spreadsheetml.sheet`,
  ppt: 'application/vnd.ms-powerpoint',
  pptx: `${OFFICE}.presentationml.presentation`,
  odt: 'application/vnd.oasis.opendocument.text',
  ods: 'application/vnd.oasis.opendocument.spreadsheet',
  rtf: 'application/rtf',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  bmp: 'image/bmp',
  zip: 'application/zip',
}

/** By the name's last extension. */
export const mimeTypeOf = (fileName: string, types = documentMimeTypes): string => {
  // The extension comes with its dot, as in ".zip", while the table's keys have none.
  const extension = fileExtension(fileName).slice(1)
  // Without the check for own keys, a name ending in ".constructor" would find what each object
  // inherits, a function instead of a string.
  return (Object.hasOwn(types, extension) && types[extension]) || 'application/octet-stream'
}
