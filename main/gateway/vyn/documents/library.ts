/*
 * Serves the documents library over the Vyn transport. Names, folders, sizes and ids are checked
 * before a request goes out, and rows that come back pass through documentItems, which drops those
 * that can't be shown. A list does without the dropped rows, whereas an upload or a change fails
 * when its answer holds nothing usable. Uploads go through createAs, so that one whose outcome is
 * unknown can be sent again as the same upload.
 */
import { type Fields, fields } from '../../../../shared/checks.ts'
import { assertFileName, assertFolderPath, isFolderPath } from '../../../../shared/file-names.ts'
import { FILES_MAX_UPLOAD_BYTES, type WorkspaceFileItem } from '../../../../shared/workspace-files.ts'
import { sha256 } from '../../../core/index.ts'
import { PermissionDeniedError } from '../../../identity/index.ts'
import { LONG_TIMEOUT } from '../../api-request.ts'
import { MAX_FILE_DOWNLOAD_BYTES, mimeTypeOf } from '../../downloaded-file.ts'
import { VynCapabilityError, VynRequestError } from '../../errors.ts'
import { collect } from '../cursor-chain.ts'
import { isVynDocumentId, type VynDocumentsApi, type VynDocumentUploadResult } from '../documents-api.ts'
import { succeeded } from '../raw-answer.ts'
import { firstText, items, numeric, text } from '../readers.ts'
import type { VynTransport } from '../transport.ts'
import { uploadForm } from './upload-form.ts'

/**
 * Throws before any request, so only a uuid ever becomes part of the path.
 */
const addressOf = (id: string): `/documents/${string}` => {
  if (!isVynDocumentId(id)) throw new VynCapabilityError('this document', 'Vyn documents are identified by uuid')
  return `/documents/${id}`
}

/**
 * For sizes and counts: 1.6 becomes 2, and -1 becomes 0.
 */
const wholeNumber = (value: unknown): number => Math.max(0, Math.round(numeric(value)))

/** None when the row can't be shown: without a name, or in a folder that no path leads to. */
const documentItems = (row: unknown): WorkspaceFileItem[] => {
  const record = fields(row)
  const id = text(record.id)
  const fileName = firstText(record.name, record.original_name)
  const folder = text(record.folder)
  const mimeType = firstText(record.mime, record.mime_type)
  // An empty list instead of an error lets flatMap drop the row, so one bad row doesn't cost the
  // whole list.
  if (!isVynDocumentId(id) || !fileName || !isFolderPath(folder, 'relative')) return []
  return [
    {
      name: id,
      fileName,
      isFolder: false,
      folder,
      fileSize: wholeNumber(record.size_bytes),
      fileUrl: `/documents/${id}/download`,
      ...(mimeType ? { mimeType } : {}),
      modified: firstText(record.updated_at, record.created_at) || null,
    },
  ]
}

const readUpload = (data: unknown): VynDocumentUploadResult => {
  const answer = fields(data)
  // The answer either lists its documents or is itself the one document.
  const rows = Array.isArray(answer.documents) ? answer.documents : [answer]
  const result = { items: rows.flatMap(documentItems), skipped: items(answer.skipped).flatMap(skippedEntries) }
  // An archive of which every file was skipped is still a valid answer, as the skipped list
  // explains it.
  if (result.items.length === 0 && result.skipped.length === 0)
    throw new VynRequestError('Vyn returned an invalid document after the upload.')
  return result
}

const skippedEntries = (entry: unknown): VynDocumentUploadResult['skipped'] => {
  const { path, name, reason } = fields(entry)
  const skipped = firstText(path, name)
  return skipped ? [{ path: skipped, reason: text(reason) || 'skipped' }] : []
}

/**
 * Gives back the error to throw, and the same one when there is nothing better to say.
 */
const deletionFailure = (failure: unknown): unknown => {
  if (failure instanceof PermissionDeniedError)
    return new PermissionDeniedError('You do not have permission to delete this document.')
  if (!(failure instanceof VynRequestError) || failure.status !== 409) return failure
  const { status, code } = failure
  // A conflict without a code is taken for an attached document; one with another code keeps its
  // own message.
  if (code !== undefined && code !== 'DOCUMENT_LINKED') return failure
  return new VynRequestError(
    'This document is attached to a record and cannot be deleted. Remove it from that record first.',
    status,
    code,
  )
}

/** The business's documents. Nothing is kept: each list is read anew. */
export const createVynDocuments = (vyn: VynTransport): VynDocumentsApi => ({
  async documents({ folder, q, kind }) {
    if (folder !== undefined) assertFolderPath(folder, 'relative')
    // An empty search or kind is left out, but an empty folder is kept, because it asks for the
    // root.
    const params = {
      folder,
      q: text(q).slice(0, 140) || undefined,
      kind: text(kind).slice(0, 40) || undefined,
    }
    return (await collect(vyn, '/documents', params)).items.flatMap(documentItems)
  },

  async documentFolders() {
    // The root has an empty path and is left out of the list, together with paths that can't be
    // used as folders.
    return items(fields(await vyn.optionalGet('/documents/folders')).folders)
      .map(fields)
      .map(({ path, count }) => ({ path: text(path), count: wholeNumber(count) }))
      .filter(({ path }) => path !== '' && isFolderPath(path, 'relative'))
  },

  async uploadDocument(input) {
    assertFileName(input.name)
    assertFolderPath(input.folder, 'relative')
    // Taken from the view and not from its buffer, which may be larger.
    const size = input.content.byteLength
    if (size === 0 || size > FILES_MAX_UPLOAD_BYTES)
      throw new VynCapabilityError('this upload', 'files must be between 1 byte and 26 MB')
    // Leaves only the name and the type in file; the other members go on in another form, as texts
    // or as a hash.
    const { content, folder, extract, ...file } = input
    // These texts serve both the form and the upload's identity, so the two can't drift apart. The
    // root is expressed by leaving the folder out.
    const texts = { kind: 'other', ...(folder !== '' && { folder }), extract: extract ? '1' : '0' }
    // The second argument says what makes two uploads the same, with the hash standing for the
    // bytes. After a timeout, the same file gets the same key again, and as the form is built with
    // that key, its body is repeated to the last byte. A changed byte makes it a new upload.
    return vyn.createAs(
      '/documents',
      { ...file, ...texts, content: sha256(content) },
      ({ idempotencyKey }) => ({ body: uploadForm(input, texts, idempotencyKey) }),
      readUpload,
    )
  },

  async updateDocument(id, { folder, name }) {
    const address = addressOf(id)
    // Only undefined means that a member stays as it is; an empty folder is a move to the root.
    const body: Fields = {}
    if (folder !== undefined) {
      assertFolderPath(folder, 'relative')
      body.folder = folder
    }
    if (name !== undefined) {
      assertFileName(name)
      body.name = name
    }
    if (Object.keys(body).length === 0) throw new VynCapabilityError('this change', 'there is nothing to change')
    const answer = fields(await vyn.send('PATCH', address, { body }))
    const [item] = documentItems(answer.document ?? answer)
    // Covers a row that can't be shown as well as one for another document.
    if (item?.name !== id) throw new VynRequestError('Vyn returned an invalid document after the change.')
    return item
  },

  async deleteDocument(id) {
    const address = addressOf(id)
    try {
      await vyn.send('DELETE', address)
    } catch (failure) {
      // The await above is needed for this: a promise returned as it is would fail outside the
      // try, and the failure would keep its general message.
      throw deletionFailure(failure)
    }
  },

  async downloadDocument(id) {
    // The raw exchange yields bytes and headers, so the status still has to be judged by succeeded
    // before the content is used.
    const answer = await vyn.exchange({
      method: 'GET',
      path: `${addressOf(id)}/download`,
      timeout: LONG_TIMEOUT,
      maximumBytes: MAX_FILE_DOWNLOAD_BYTES,
    })
    const { bytes: content, headers } = succeeded(answer, {
      log: vyn.log,
      logged: 'Vyn document download failed',
      denied: 'You do not have permission to download this document.',
      failed: 'Vyn could not download this document',
    })
    // An empty body is refused even after a success, so that no empty file is handed over as the
    // document.
    if (content.byteLength === 0) throw new VynRequestError('Vyn returned an empty document.')
    return { content, mimeType: mimeTypeOf(headers) }
  },
})
