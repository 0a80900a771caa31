// The files of a business: one shape for both back ends, and the limits that both processes hold to.

/** A file or folder. */
export interface WorkspaceFileItem {
  /** How the back end names the record: an id, or the path of a folder. */
  name: string
  fileName: string
  isFolder: boolean
  /** The path of the folder that holds it. */
  folder: string
  /** Bytes of a file; of a Vyn POS folder the number of documents in it. */
  fileSize: number
  fileUrl?: string
  mimeType?: string
  modified: string | null
}

export interface FolderCrumb {
  name: string
  label: string
}

export interface FilesListing {
  folder: string
  breadcrumbs: FolderCrumb[]
  items: WorkspaceFileItem[]
  total: number
  /** The workspace has switched files off for this account. */
  unavailable?: { reason: string }
}

/** What was left out, and why: a code of ours or of the server, or the server's own words. */
export interface SkippedFile {
  path: string
  reason: string
}

export interface FilesUploadResult {
  items: WorkspaceFileItem[]
  skipped: SkippedFile[]
}

/** A file on this computer that is to be uploaded. */
export interface PlannedFile {
  path: string
  name: string
  /** Below the folder that the upload goes to; an empty text for that folder itself. */
  folder: string
  size: number
}

export interface UploadPlan {
  files: PlannedFile[]
  /** To be made before the upload, every parent before its children. */
  folders: string[]
  skipped: SkippedFile[]
  /** There were more files than one plan takes. */
  truncated: boolean
}

export interface FilesListRequest {
  folder?: string
  search?: string
  page?: number
  pageSize?: number
}

export interface FilesSearchRequest {
  text: string
  kind: 'file' | 'folder'
  limit?: number
}

export const FILES_PAGE_SIZE = 100
/** How many files one upload request takes. */
export const FILES_MAX_UPLOAD_FILES = 20
/** How large a file may be. */
export const FILES_MAX_UPLOAD_BYTES = 25 * 1024 * 1024

/** What a Vyn POS business lets an account do with its documents. */
export const mayChangeDocuments = (capability = ''): boolean => capability.startsWith('read_write')

export const FILE_NOT_PERMITTED = 'That file type is not permitted for security reasons.'

/** The way to a folder, one step for each name of its path. */
export const folderCrumbs = (path: string): FolderCrumb[] =>
  path === ''
    ? []
    : path.split('/').map((label, index, names) => ({ name: names.slice(0, index + 1).join('/'), label }))
