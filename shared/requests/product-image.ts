import { line, type Of, oneOf, record, rule, where } from './shapes.ts'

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
  if (encoded % 4 === 1 || (padding > 0 && padding !== 4 - (encoded % 4))) return false
  return Math.floor((encoded * 6) / 8) <= productImageMaximumBytes
}

export const productImage = where(
  record({
    name: where(line(255), 'a name without a folder', name => !/[/\\]/.test(name)),
    mimeType: oneOf(...mimeTypes),
    dataBase64: rule<string>('a picture of at most 5 MiB', value => typeof value === 'string' && isImageData(value)),
  }),
  'a name that fits the type',
  ({ name, mimeType }) => extensions[mimeType].includes(extensionOf(name)),
)
export type ProductImage = Of<typeof productImage>
