/**
 * Gives the limit of 104,857,600 bytes and the form of a downloaded file, and reads its bare MIME
 * type.
 */
export const MAX_FILE_DOWNLOAD_BYTES = 100 * 1024 * 1024

export interface DownloadedFile {
  content: Uint8Array<ArrayBuffer>
  mimeType: string
}

/** In small letters and without its parameters. */
export const mimeTypeOf = (headers: Headers): string => {
  const [type = ''] = (headers.get('content-type') ?? '').split(';', 1)
  return type.trim().toLowerCase() || 'application/octet-stream'
}
