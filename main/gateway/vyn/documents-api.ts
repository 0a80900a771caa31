import { isUuid } from '../../../shared/checks.ts'
import type { WorkspaceFileItem } from '../../../shared/workspace-files.ts'
import type { DownloadedFile } from '../downloaded-file.ts'

/** Tells a document's id from the path of a folder. */
export const isVynDocumentId = isUuid

interface VynDocumentFolder {
  path: string
  count: number
}

interface VynDocumentUpload {
  name: string
  mimeType: string
  content: Uint8Array<ArrayBuffer>
  /** Relative; an empty text for the root. */
  folder: string
  /** Unpack an uploaded archive on the server. */
  extract: boolean
}

export interface VynDocumentUploadResult {
  items: WorkspaceFileItem[]
  skipped: { path: string; reason: string }[]
}

/** The documents library of a Vyn POS business. */
export interface VynDocumentsApi {
  documents(params: { folder?: string; q?: string; kind?: string }): Promise<WorkspaceFileItem[]>
  documentFolders(): Promise<VynDocumentFolder[]>
  uploadDocument(input: VynDocumentUpload): Promise<VynDocumentUploadResult>
  updateDocument(id: string, patch: { folder?: string; name?: string }): Promise<WorkspaceFileItem>
  deleteDocument(id: string): Promise<void>
  downloadDocument(id: string): Promise<DownloadedFile>
}
