import type {
  FilesListing,
  FilesListRequest,
  FilesSearchRequest,
  FilesUploadResult,
  WorkspaceFileItem,
} from '../../shared/workspace-files.ts'

/** A file of this computer, read and ready to be stored. */
export interface FileToStore {
  name: string
  mimeType: string
  content: Uint8Array<ArrayBuffer>
  folder: string
  /** Unpack the archive and keep only what was in it. */
  extract: boolean
}

/** What can be done with the files of a business, once for each back end. Files and folders go by their record names. */
export interface BusinessFiles {
  list(input: FilesListRequest): Promise<FilesListing>
  search(input: FilesSearchRequest): Promise<WorkspaceFileItem[]>
  createFolder(input: { name: string; parent: string }): Promise<WorkspaceFileItem>
  store(file: FileToStore): Promise<FilesUploadResult>
  unzip(archive: Pick<WorkspaceFileItem, 'name' | 'fileName' | 'folder'>): Promise<FilesUploadResult>
  move(input: { names: string[]; folder: string }): Promise<WorkspaceFileItem[]>
  rename(input: { name: string; fileName: string }): Promise<WorkspaceFileItem>
  delete(input: { names: string[] }): Promise<void>
  download(item: WorkspaceFileItem): Promise<{ content: Uint8Array<ArrayBuffer> }>
}

const LONGEST_SEARCH = 140

export const searchText = (text = ''): string => text.trim().slice(0, LONGEST_SEARCH)

export const searchLimit = (limit = 20): number => Math.min(50, Math.max(1, limit))
