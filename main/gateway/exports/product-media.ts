/*
 * Lets the user pick one product image and returns it as Base64, once its extension, size and
 * first bytes agree.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename, extname } from 'node:path'
import type { Dialogs } from '../../../platform/index.ts'
import type { ProductMediaSelection } from '../../../shared/chosen-files.ts'
import { productImageMaximumBytes, productImageType } from '../../../shared/requests/product-image.ts'
import type { LiveWindow } from '../../core/index.ts'

/** How the content of each type begins, one character for each byte. */
const beginnings = {
  'image/jpeg': /^\xff\xd8\xff/,
  'image/png': /^\x89PNG\r\n\x1a\n/,
  'image/gif': /^GIF8[79]a/,
  'image/webp': /^RIFF.{4}WEBP/s,
}

const readImage = async (path: string): Promise<ProductMediaSelection> => {
  // The extension alone names the type; the content must then confirm it.
  const mimeType = productImageType(extname(path))
  // Size and type are checked before reading, so an oversized file is not loaded.
  const found = await stat(path)
  if (!found.isFile() || !mimeType || found.size < 1 || found.size > productImageMaximumBytes)
    throw new Error('Choose a JPEG, PNG, GIF or WebP image no larger than 5 MB')
  const content = await readFile(path)
  // The length differs if the file changed after stat. Twelve bytes cover the longest pattern:
  // 'RIFF', four of size, 'WEBP'.
  if (content.length !== found.size || !beginnings[mimeType].test(content.toString('latin1', 0, 12)))
    throw new Error('The selected file content does not match its file type')
  return { name: basename(path), mimeType, dataBase64: content.toString('base64') }
}

/** Null when the user picks nothing. */
export const selectProductMedia = async (
  dialogs: Pick<Dialogs, 'openFiles'>,
  liveWindow: LiveWindow,
): Promise<ProductMediaSelection | null> => {
  const paths = await dialogs.openFiles(
    {
      title: 'Select product image',
      filters: [{ name: 'Product image', extensions: ['jpg', 'jpeg', 'png', 'gif', 'webp'] }],
    },
    liveWindow() ?? undefined,
  )
  // A cancelled dialog and a choice of several files both end as null.
  const [path, ...others] = paths ?? []
  return path && others.length === 0 ? readImage(path) : null
}
