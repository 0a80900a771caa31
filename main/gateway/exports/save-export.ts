/*
 * Checks an export, asks the user for a place and writes it there. Content is checked before the
 * dialog opens, so a refused export asks nothing of the user.
 */
import type { Dialogs } from '../../../platform/index.ts'
import { fields } from '../../../shared/checks.ts'
import { type LiveWindow, safeFileName, writeChosenFile } from '../../core/index.ts'

const MAXIMUM_BYTES = 10 * 1024 * 1024
const LONGEST_NAME = 100

/**
 * 'a b/c.csv' becomes 'a-b-c.csv'; a filename that is no string falls back to the default.
 */
const suggestedName = (filename: unknown): string =>
  safeFileName(typeof filename === 'string' ? filename.replace(/[^A-Za-z0-9._-]/g, '-') : '', {
    otherwise: 'orvanta-export.csv',
    longest: LONGEST_NAME,
  })

/** True once the export lies where the user wants it, false when the user cancels. */
export const saveExport = async (
  request: unknown,
  dialogs: Pick<Dialogs, 'saveFile'>,
  liveWindow: LiveWindow,
): Promise<boolean> => {
  const { filename, content } = fields(request)
  // The limit counts UTF-8 bytes, not characters.
  if (typeof content !== 'string' || content === '' || Buffer.byteLength(content) > MAXIMUM_BYTES)
    throw new Error('The export is empty or too large to save')
  const path = await dialogs.saveFile(
    {
      title: 'Export from Orvanta',
      suggested: suggestedName(filename),
      filters: [{ name: 'CSV spreadsheet', extensions: ['csv'] }],
    },
    liveWindow() ?? undefined,
  )
  if (!path) return false
  await writeChosenFile(path, content)
  return true
}
