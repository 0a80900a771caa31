/** A file or folder of the files workspace, the same for both back ends. */
export interface WorkspaceFileItem {
  name: string
  fileName: string
  isFolder: boolean
  folder: string
  fileSize: number
  fileUrl: string
  mimeType?: string
  modified: string | null
}

/** The largest file that may be uploaded. */
export const FILES_MAX_UPLOAD_BYTES = 25 * 1024 * 1024
