// Reads what the files methods of a workspace answer.

import { fields } from '../../shared/checks.ts'
import { isFolderPath } from '../../shared/file-names.ts'
import {
  type FolderCrumb,
  folderCrumbs,
  type SkippedFile,
  type WorkspaceFileItem,
} from '../../shared/workspace-files.ts'

const NO_REASON = 'Files are not available for your account in this workspace.'

/** The text as it came, or an empty one when it is too long or none. */
export const shortText = (value: unknown, maximum = 1024): string =>
  typeof value === 'string' && value.length <= maximum ? value : ''

const rows = (value: unknown): unknown[] => (Array.isArray(value) ? value : [])

const sizeOf = (value: unknown): number => (Number.isFinite(value) ? Math.max(0, Math.round(value as number)) : 0)

/** None for a row that can't be shown: without a name, or outside the files' folders. */
const itemsOf = (row: unknown): WorkspaceFileItem[] => {
  const record = fields(row)
  const name = shortText(record.name, 140).trim()
  const fileName = shortText(record.fileName, 255).trim() || shortText(record.file_name, 255).trim()
  const folder = shortText(record.folder)
  if (name === '' || fileName === '' || !isFolderPath(folder, 'home')) return []
  const isFolder = [record.isFolder, record.is_folder].some(flag => flag === true || flag === 1)
  const fileUrl = isFolder ? '' : shortText(record.fileUrl, 2048)
  const mimeType = shortText(record.mimeType, 120)
  return [
    {
      name,
      fileName,
      isFolder,
      folder,
      fileSize: sizeOf(record.fileSize),
      ...(fileUrl && { fileUrl }),
      ...(mimeType && { mimeType }),
      modified: shortText(record.modified, 80) || null,
    },
  ]
}

export const normalizeEnterpriseItems = (value: unknown): WorkspaceFileItem[] => rows(value).flatMap(itemsOf)

export const normalizeSkipped = (value: unknown): SkippedFile[] =>
  rows(value).flatMap(entry => {
    const { path, name, file, reason } = fields(entry)
    const skipped = shortText(path, 2048) || shortText(name, 255) || shortText(file, 2048)
    return skipped ? [{ path: skipped, reason: shortText(reason, 300) || 'skipped' }] : []
  })

export const readBreadcrumbs = (value: unknown, folder: string): FolderCrumb[] => {
  if (rows(value).length === 0) return folderCrumbs(folder)
  return rows(value)
    .map(fields)
    .map(crumb => ({ name: shortText(crumb.name), label: shortText(crumb.label, 255) }))
    .flatMap(({ name, label }) => (name ? [{ name, label: label || name }] : []))
}

export const readTotal = (value: unknown, shown: number): number => Math.max(shown, sizeOf(value))

export const unavailableReason = (value: unknown): string => shortText(value, 300).trim() || NO_REASON
