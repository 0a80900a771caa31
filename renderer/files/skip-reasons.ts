import type { SkippedFile } from '../../shared/workspace-files.ts'

/** Why a path is left out of an upload, by the codes of the plan that the main process makes. */
export const skipReasonLabels: Record<string, string> = {
  blocked_extension: 'This file type is not permitted for security reasons.',
  depth: 'Folders nested more than 20 levels deep are not uploaded.',
  limit: 'Only the first 2,000 files of a folder are uploaded.',
  symlink: 'Links are not followed.',
  empty: 'Empty files are not uploaded.',
  too_large: 'Files may be at most 26 MB.',
  unreadable: 'Orvanta could not read this file.',
}

const serverSkipReasonLabels: Record<string, string> = {
  ...skipReasonLabels,
  unsafe_path: 'The path inside the archive was not safe.',
  too_deep: 'Folders nested more than 20 levels deep are not extracted.',
  hidden: 'Hidden files are not extracted.',
  invalid_name: 'The file name is not valid in your workspace.',
  path_too_long: 'The folder path is too long for your workspace.',
}

export const skipReasonLabel = (reason = 'skipped'): string =>
  Object.hasOwn(serverSkipReasonLabels, reason)
    ? (serverSkipReasonLabels[reason] as string)
    : reason.replaceAll('_', ' ')

const NAMED = 5

/** What came out of an archive that had something in it that stays out; empty when nothing does. */
export const extractionNotice = (extracted: number, skipped: readonly SkippedFile[]): string => {
  if (skipped.length === 0) return ''
  const named = skipped.slice(0, NAMED).map(({ path, reason }) => `${path} (${skipReasonLabel(reason)})`)
  const list = named.join(', ') + (skipped.length > NAMED ? '…' : '')
  return `${extracted} ${extracted === 1 ? 'file' : 'files'} extracted; ${skipped.length} skipped: ${list}`
}
