import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { dateAndTimeLabel, fileSize } from '../kit/index.ts'

const countLabel = (count: number): string => `${count} ${count === 1 ? 'file' : 'files'}`

/** A Vyn POS folder tells how many documents are in it; a workspace's folder has no size. */
export const sizeLabel = ({ isFolder, fileSize: size }: WorkspaceFileItem, vyn: boolean): string => {
  if (isFolder) return vyn ? countLabel(size) : '—'
  return size === 0 ? '—' : fileSize(size)
}

export const modifiedLabel = (value: string | null): string => dateAndTimeLabel(value, value || '—')
