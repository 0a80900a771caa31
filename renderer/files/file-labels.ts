import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { fileSize } from '../kit/index.ts'

const modifiedFormat = new Intl.DateTimeFormat(undefined, {
  year: 'numeric',
  month: 'short',
  day: 'numeric',
  hour: 'numeric',
  minute: '2-digit',
})

const countLabel = (count: number): string => `${count} ${count === 1 ? 'file' : 'files'}`

/** A Vyn POS folder tells how many documents are in it; a workspace's folder has no size. */
export const sizeLabel = ({ isFolder, fileSize: size }: WorkspaceFileItem, vyn: boolean): string => {
  if (isFolder) return vyn ? countLabel(size) : '—'
  return size === 0 ? '—' : fileSize(size)
}

/** A workspace writes date and time with a blank between them. Without a zone they are those of this place. */
export const modifiedLabel = (value: string | null): string => {
  if (!value) return '—'
  const time = new Date(value.replace(/^(\d{4}-\d{2}-\d{2}) (?!.*T)/, '$1T'))
  return Number.isNaN(time.getTime()) ? value : modifiedFormat.format(time)
}
