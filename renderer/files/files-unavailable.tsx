/*
 * Draws the notice that files are unavailable, with the given reason, either bare for use inside a
 * list or wrapped in its own.
 */
import { FolderLock } from 'lucide-react'
import { RecordList, RecordListState } from '../kit/index.ts'

const FILES_UNAVAILABLE_TITLE = 'Files are not available for your account'

export const FilesUnavailableState = ({ reason }: { reason: string }) => (
  <RecordListState role="status" icon={FolderLock} title={FILES_UNAVAILABLE_TITLE} description={reason} />
)

export const FilesUnavailablePage = ({ reason }: { reason: string }) => (
  <RecordList>
    <FilesUnavailableState reason={reason} />
  </RecordList>
)
