/** As browsers write the name of a file in a form. */
const quoted = (name: string): string => name.replaceAll('"', '%22').replaceAll('\r', '%0D').replaceAll('\n', '%0A')

/** A form with one file and some short texts. With the same boundary it is the same to the last byte. */
export const uploadForm = (
  file: { name: string; mimeType: string; content: Uint8Array<ArrayBuffer> },
  texts: Readonly<Record<string, string>>,
  boundary: string,
): Blob => {
  const part = (disposition: string) => `--${boundary}\r\nContent-Disposition: form-data; ${disposition}\r\n`
  return new Blob(
    [
      `${part(`name="file"; filename="${quoted(file.name)}"`)}Content-Type: ${file.mimeType}\r\n\r\n`,
      file.content,
      '\r\n',
      ...Object.entries(texts).map(([name, text]) => `${part(`name="${name}"`)}\r\n${text}\r\n`),
      `--${boundary}--\r\n`,
    ],
    { type: `multipart/form-data; boundary=${boundary}` },
  )
}
