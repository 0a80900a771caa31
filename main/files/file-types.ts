/*
 * Finds the MIME type for a file name, adding audio, video and XML to the shared document types.
 */
import { documentMimeTypes, mimeTypeOf } from '../../shared/file-types.ts'

const filesMimeTypes = {
  ...documentMimeTypes,
  mp3: 'audio/mpeg',
  mp4: 'video/mp4',
  wav: 'audio/wav',
  xml: 'text/xml',
}

export const fileMimeType = (fileName: string): string => mimeTypeOf(fileName, filesMimeTypes)
