/*
 * Decides whether a product picture may travel in a request: its name, declared type and base64
 * text must fit together and come to at most 5 MiB. The type is judged by the name's extension,
 * not by the bytes, which are measured but not decoded.
 */
import { line, z } from '../../../shared/checks.ts'

export const productImageMaximumBytes = 5 * 1024 * 1024
const LONGEST_BASE64 = Math.ceil(productImageMaximumBytes / 3) * 4

const extensions = {
  'image/jpeg': ['.jpg', '.jpeg'],
  'image/png': ['.png'],
  'image/gif': ['.gif'],
  'image/webp': ['.webp'],
}
const mimeTypes = Object.keys(extensions) as (keyof typeof extensions)[]

/** By the extension, with its dot, in any letter case. */
export const productImageType = (extension: string) =>
  mimeTypes.find(type => extensions[type].includes(extension.toLowerCase()))

const extensionOf = (name: string) => /\.[^.]*$/.exec(name)?.[0].toLowerCase() ?? ''

/** The padding may be missing as a whole, but not in part. */
const isImageData = (text: string): boolean => {
  if (text.length > LONGEST_BASE64 || !/^[A-Za-z0-9+/]+={0,2}$/.test(text)) return false
  const padding = text.indexOf('=') < 0 ? 0 : text.length - text.indexOf('=')
  const encoded = text.length - padding
  // Four characters carry three bytes, so a single one left over holds 6 bits and makes no byte.
  // 'AA==' has two left over and needs two signs, so 'AA=' is refused.
  if (encoded % 4 === 1 || (padding > 0 && padding !== 4 - (encoded % 4))) return false
  return Math.floor((encoded * 6) / 8) <= productImageMaximumBytes
}

export const productImage = z
  .strictObject({
    name: line(255).refine(name => !/[/\\]/.test(name)),
    mimeType: z.enum(mimeTypes),
    dataBase64: z.string().refine(isImageData),
  })
  .refine(({ name, mimeType }) => extensions[mimeType].includes(extensionOf(name)))
