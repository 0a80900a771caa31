import { useQuery } from '@tanstack/react-query'
import { FILES_PAGE_SIZE, type FilesListing } from '../../shared/workspace-files.ts'
import { type NumberedPages, type Reading, usePageNumber, useReading } from '../kit/index.ts'
import { files } from './files-bridge.ts'

export interface Listing extends Reading {
  /** While another page of the same folder is read, the one before, for its counts. */
  listing?: FilesListing
  pages: NumberedPages
}

/** One page of a folder, or of what a search finds. Everything that changes files makes all keys under "files" stale. */
export const useFilesListing = (
  account: string,
  folder: string,
  search: string,
  { paged }: { paged: boolean },
): Listing => {
  const asked = { folder, ...(search && { search }) }
  const scope = JSON.stringify([account, asked])
  const [current, turnTo] = usePageNumber(scope)
  const query = useQuery({
    queryKey: ['files', scope, current],
    enabled: account !== '',
    queryFn: () => files().list({ ...asked, ...(current > 1 && { page: current }) }),
    placeholderData: (previous, from) => (from?.queryKey[1] === scope ? previous : undefined),
  })
  const { data, isPlaceholderData } = query
  const count = paged ? Math.max(1, Math.ceil((data?.total ?? 0) / FILES_PAGE_SIZE)) : 1
  // The folder has become shorter than the page that is shown.
  if (data && !isPlaceholderData && current > count) turnTo(count)
  return { ...useReading(query), listing: data, pages: { current, count, turnTo } }
}
