/*
 * Runs the documents library against a scripted service. The cases set the answers, then check
 * what the library returns or throws and, where the request matters, what was recorded in sent.
 * The row and item below are one document in two forms, as the service gives it and as the library
 * must show it, and most cases build on that pair.
 */
import { describe, expect, it } from 'vitest'
import { FILES_MAX_UPLOAD_BYTES } from '../../../../shared/workspace-files.ts'
import { NoAnswerError } from '../../../core/index.ts'
import { byPath, type PosAnswer, pagesOf, scriptedPos } from '../scripted-pos.ts'

const id = '0b8f3c1e-5a4d-4c2b-9e7f-1234567890ab'
/**
 * The size is a text on purpose, as the item must carry the number 12.
 */
const row = { id, name: 'Lease.pdf', folder: 'Shop/2026', size_bytes: '12', mime: 'application/pdf', updated_at: 'now' }
/**
 * The id goes into name, by which later calls address the document; the name that people see is
 * fileName.
 */
const item = {
  name: id,
  fileName: 'Lease.pdf',
  isFolder: false,
  folder: 'Shop/2026',
  fileSize: 12,
  fileUrl: `/documents/${id}/download`,
  mimeType: 'application/pdf',
  modified: 'now',
}
/**
 * Keeps what the scripted service offers, such as sent, beside the library under test.
 */
const libraryOf = (script: Parameters<typeof scriptedPos>[0]) => {
  const pos = scriptedPos(script)
  return { ...pos, library: pos.adapter.library }
}
/**
 * A refusal in the service's own envelope. Without the second argument it has neither code nor
 * message, so the library must find the words.
 */
const failed = (status: number, error: object = {}): PosAnswer => ({ status, body: { ok: false, error } })

describe('the documents library', () => {
  it('lists what has a name and a place', async () => {
    const bare = { id, original_name: 'a.txt' }
    // Only the first two rows survive: '12' is no uuid, 'a//b' and '..' are no folder paths, and
    // the last row has no name.
    const rows = [row, bare, { ...row, id: '12' }, { ...row, folder: 'a//b' }, { ...row, folder: '..' }, { id }]
    const { library, sent } = libraryOf(pagesOf(rows))
    expect(await library.documents({ folder: '' })).toEqual([
      item,
      {
        name: id,
        fileName: 'a.txt',
        isFolder: false,
        folder: '',
        fileSize: 0,
        fileUrl: item.fileUrl,
        modified: null,
      },
    ])
    // One character over the limit of 140, to show that a long search is cut and not refused.
    await library.documents({ q: 'x'.repeat(141), kind: 'other' })
    expect(sent.map(one => one.query)).toEqual([
      { folder: '', cursor: '0', limit: '100' },
      { q: 'x'.repeat(140), kind: 'other', cursor: '0', limit: '100' },
    ])
    await expect(library.documents({ folder: '../x' })).rejects.toThrow('This API request is not supported')
  })

  it('lists the folders that a path leads to', async () => {
    // A count of 1.6 rounds to 2 and -1 is raised to 0. The path with '..' and the entry without a
    // path are dropped.
    const folders = [{ path: 'Shop', count: 1.6 }, { path: 'a/../b', count: 1 }, { count: 2 }, { path: 'x', count: -1 }]
    const { library } = libraryOf(byPath({ '/documents/folders': { folders } }))
    expect(await library.documentFolders()).toEqual([
      { path: 'Shop', count: 2 },
      { path: 'x', count: 0 },
    ])
    // Without an answer scripted for the folders, the list is empty and the call doesn't fail.
    expect(await libraryOf(byPath({})).library.documentFolders()).toEqual([])
  })

  const file = {
    name: 'a.txt',
    mimeType: 'text/plain',
    content: new Uint8Array([1, 2]),
    folder: 'Shop',
    extract: false,
  }

  it('takes a file with its folder', async () => {
    // The data is the document itself here, without a documents list around it.
    const { library, sent } = libraryOf(() => ({ data: row }))
    expect(await library.uploadDocument(file)).toEqual({ items: [item], skipped: [] })
    // Response takes the content type from the blob, so the form can be parsed only if the blob's
    // type names the boundary used in its bytes.
    const parts = [...(await new Response(sent[0]?.body as Blob).formData()).entries()]
    expect(
      parts.map(([name, value]) => [name, value instanceof File ? [value.name, value.type, value.size] : value]),
    ).toEqual([
      ['file', ['a.txt', 'text/plain', 2]],
      ['kind', 'other'],
      ['folder', 'Shop'],
      ['extract', '0'],
    ])
  })

  it('sends a file whose fate is unknown again as the same upload, to the last byte', async () => {
    // Two sends end without an answer; once these are used up, every send succeeds.
    const answers: (PosAnswer | Error)[] = [new NoAnswerError('timeout'), new NoAnswerError('timeout')]
    const { library, sent } = libraryOf(() => answers.shift() ?? { data: row })
    await expect(library.uploadDocument(file)).rejects.toThrow()
    const other = { ...file, content: new Uint8Array([1, 3]) }
    // The second timeout meets the other content, whose failure is swallowed. The third send then
    // repeats the first, and the fourth follows a success.
    for (const next of [other, file, file]) await library.uploadDocument(next).catch(() => null)
    // Key and body are compared together, so a form boundary that changed between two sends would
    // show up as a difference too.
    const uploads = await Promise.all(
      sent.map(async ({ headers, body }) => `${headers['Idempotency-Key']} ${await (body as Blob).text()}`),
    )
    expect(uploads[2]).toBe(uploads[0])
    // Another content, and what comes after a success, are uploads of their own.
    expect(new Set(uploads).size).toBe(3)
  })

  it('tells which files of an archive were left out', async () => {
    // The first entry has only a name, which serves as its path, and gets the default reason. The
    // last one names no file and is dropped.
    const skipped = [{ name: 'a' }, { path: 'b', reason: 'too large' }, { reason: 'lost' }]
    const { library } = libraryOf(() => ({ data: { documents: [], skipped } }))
    expect(await library.uploadDocument({ ...file, extract: true })).toEqual({
      items: [],
      skipped: [
        { path: 'a', reason: 'skipped' },
        { path: 'b', reason: 'too large' },
      ],
    })
    // Neither a document nor a skipped file tells what became of the upload, so this counts as a
    // failure.
    const empty = libraryOf(() => ({ data: { documents: [] } }))
    await expect(empty.library.uploadDocument(file)).rejects.toThrow('invalid document after the upload')
  })

  it('refuses a file before it is sent', async () => {
    const { library, sent } = libraryOf(() => ({ data: row }))
    // Changes one member of a valid file, so that nothing else can be the cause of the refusal.
    const upload = (changes: object) => library.uploadDocument({ ...file, ...changes })
    await expect(upload({ name: 'a/b' })).rejects.toThrow('not supported')
    await expect(upload({ folder: '/Shop' })).rejects.toThrow('not supported')
    await expect(upload({ content: new Uint8Array() })).rejects.toThrow('between 1 byte and 26 MB')
    const largest = new Uint8Array(FILES_MAX_UPLOAD_BYTES + 1)
    await expect(upload({ content: largest })).rejects.toThrow('between 1 byte and 26 MB')
    expect(sent).toEqual([])
    // A view that leaves out the first byte is exactly as large as allowed. Its buffer is still
    // one byte too large, so the size has to be that of the view.
    await upload({ content: largest.subarray(1) })
    expect(sent).toHaveLength(1)
  })

  it('moves and renames a document', async () => {
    const { library, sent } = libraryOf(() => ({ data: { document: row } }))
    // The service answers with the old row, and the result follows the answer: the file is still
    // called Lease.pdf, not b.pdf.
    expect(await library.updateDocument(id, { folder: '', name: 'b.pdf' })).toEqual(item)
    // The empty folder must reach the service, since it means a move to the root and not that the
    // folder stays.
    expect(sent).toMatchObject([{ method: 'PATCH', path: `/documents/${id}`, body: { folder: '', name: 'b.pdf' } }])
    // Still a valid uuid, so the request goes out, but the row that comes back belongs to the
    // first id and is refused.
    const other = id.replace('0', '1')
    await expect(library.updateDocument(other, { name: 'b.pdf' })).rejects.toThrow('invalid document after the change')
    await expect(library.updateDocument(id, {})).rejects.toThrow('there is nothing to change')
    await expect(library.updateDocument('12', { name: 'b' })).rejects.toThrow('identified by uuid')
    // The empty change and the id '12' were refused before a request was made.
    expect(sent).toHaveLength(2)
  })

  const attached = 'This document is attached to a record and cannot be deleted. Remove it from that record first.'
  // A 409 is taken for an attached document when its code says so or when it has no code. Another
  // code, like another status, keeps the service's own message.
  it.each<[PosAnswer, object]>([
    [failed(403), { name: 'PermissionDeniedError', message: 'You do not have permission to delete this document.' }],
    [failed(409, { code: 'DOCUMENT_LINKED' }), { message: attached, status: 409, code: 'DOCUMENT_LINKED' }],
    [failed(409), { message: attached, status: 409 }],
    [failed(409, { code: 'BUSY', message: 'Later' }), { message: 'Later', status: 409, code: 'BUSY' }],
    [failed(500, { message: 'Broken' }), { message: 'Broken', status: 500 }],
  ])('tells why a document stays: %j', async (answer, failure) => {
    await expect(libraryOf(() => answer).library.deleteDocument(id)).rejects.toMatchObject(failure)
  })

  // A 401 with a page of HTML must not end the session, unlike the plain one above it in the
  // table. Statuses without a message of their own are named in the text.
  it.each<[PosAnswer | Error, object]>([
    [{ status: 401 }, { name: 'SessionExpiredError' }],
    [{ status: 401, body: '<html>' }, { name: 'VynRequestError' }],
    [{ status: 403 }, { message: 'You do not have permission to download this document.' }],
    [{ status: 500 }, { message: 'Vyn could not download this document (returned 500).', status: 500 }],
    [failed(404), { message: 'Vyn could not download this document (returned 404).', kind: 'gone' }],
    [new NoAnswerError('too-large'), { message: 'Vyn could not download this document.', kind: 'unavailable' }],
    [{ body: new Uint8Array() }, { message: 'Vyn returned an empty document.' }],
  ])('tells why a document didn’t come: %j', async (answer, failure) => {
    await expect(libraryOf(() => answer).library.downloadDocument(id)).rejects.toMatchObject(failure)
  })

  it('hands over the bytes of a document', async () => {
    const content = new Uint8Array([1, 2, 3])
    // The type is expected in lower case and without its charset.
    const typed = libraryOf(() => ({ body: content, headers: { 'Content-Type': 'Text/Plain; charset=utf-8' } }))
    expect(await typed.library.downloadDocument(id)).toEqual({ content, mimeType: 'text/plain' })
    // Without a content type, the bytes are still handed over, under the general binary type.
    const { library } = libraryOf(() => ({ body: content }))
    expect((await library.downloadDocument(id)).mimeType).toBe('application/octet-stream')
  })
})
