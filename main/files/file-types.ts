import { fileExtension } from '../../shared/assistant/blocked-files.ts'

const OFFICE = 'application/vnd.openxmlformats-officedocument'

const filesMimeTypes = new Map([
  ['.bmp', 'image/bmp'],
  ['.csv', 'text/csv'],
  ['.doc', 'application/msword'],
  ['.docx', `${OFFICE}.wordprocessingml.document`],
  ['.gif', 'image/gif'],
  ['.jpeg', 'image/jpeg'],
  ['.jpg', 'image/jpeg'],
  ['.json', 'application/json'],
  ['.md', 'text/markdown'],
  ['.mp3', 'audio/mpeg'],
  ['.mp4', 'video/mp4'],
  ['.ods', 'application/vnd.oasis.opendocument.spreadsheet'],
  ['.odt', 'application/vnd.oasis.opendocument.text'],
  ['.pdf', 'application/pdf'],
  ['.png', 'image/png'],
  ['.ppt', 'application/vnd.ms-powerpoint'],
  ['.pptx', `${OFFICE}.presentationml.presentation`],
  ['.rtf', 'application/rtf'],
  ['.tsv', 'text/tab-separated-values'],
  ['.txt', 'text/plain'],
  ['.wav', 'audio/wav'],
  ['.webp', 'image/webp'],
  ['.xls', 'application/vnd.ms-excel'],
  ['.xlsx', `${OFFICE}.spreadsheetml.sheet`],
  ['.xml', 'text/xml'],
  ['.zip', 'application/zip'],
])

export const fileMimeType = (fileName: string): string =>
  filesMimeTypes.get(fileExtension(fileName)) ?? 'application/octet-stream'
