// The documents library of the business: files in folders, which exist as long as something lies in them.

import { randomUUID } from 'node:crypto'
import type { Hono } from 'hono'
import { found } from '../../business/access.ts'
import type { Book } from '../../business/book.ts'
import { isFolder, isName, MAXIMUM_FILE_SIZE, typeOf, unpack } from '../../business/file-rules.ts'
import type { StoredFile } from '../../business/records.ts'
import { may, type PosEnv, PosError, posForbidden, posInvalid, posPage } from '../../contract.ts'
import { answer, Body, have, type PosContext } from './common.ts'

/**
 * Upload and change both pass through here, so a name typed by hand meets the same rules as an
 * uploaded one. The folder is tested first, and the first failure ends the check.
 */
const checked = (folder: string, name: string): void => {
  if (!isFolder(folder)) throw posInvalid({ folder: ['The folder is not valid.'] })
  if (!isName(name)) throw posInvalid({ name: ['The file name is not valid.'] })
}

const view = (file: StoredFile) => ({
  id: file.id,
  name: file.name,
  folder: file.folder,
  size_bytes: file.content.byteLength,
  mime: file.type,
  updated_at: file.modified,
})

export const documentRoutes = (app: Hono<PosEnv>, book: Book): void => {
  // Joins the permission check with the narrowing to the current business. Reading accepts either
  // permission, a change just documents.manage. The array is new but holds the book's own records,
  // so changing one of them changes the library.
  const library = (context: PosContext, change = false): StoredFile[] => {
    if (
      !may(
        context.get('account'),
        ...(change ? (['documents.manage'] as const) : (['documents.view', 'documents.manage'] as const)),
      )
    )
      throw posForbidden()
    return book.files.filter(file => file.companyId === context.get('business').id)
  }
  // The ids come from randomUUID, which writes lower case, so an id sent in capitals still
  // matches. A file of another business isn't in the list and is treated like an unknown id.
  const file = (context: PosContext, change = false): StoredFile =>
    have(
      library(context, change).find(one => one.id === context.req.param('id')?.toLowerCase()),
      'document',
    )

  app.get(
    '/documents',
    answer(context => {
      const { folder, q = '', kind } = context.req.query()
      // The folder must match exactly: asking for "a" leaves out files in "a/b". An empty folder
      // parameter asks for files at the top, while a missing one doesn't filter.
      const rows = library(context).filter(
        one =>
          (folder === undefined || one.folder === folder) &&
          found(q, one.name) &&
          (kind === undefined || kind === 'other' || one.type.startsWith(kind)),
      )
      const page = posPage(rows, context.req.query())
      return { ...page, items: page.items.map(view) }
    }),
  )
  app.get(
    '/documents/folders',
    answer(context => {
      // Every ancestor gets an entry, but a file counts only in the folder it lies in. One file in
      // "a/b" gives "a" 0 and "a/b" 1.
      const counts = new Map<string, number>()
      for (const { folder } of library(context)) {
        const parts = folder.split('/')
        // Splitting an empty text yields one empty part, so without the test files at the top
        // would create a folder without a name.
        for (let depth = 1; folder !== '' && depth <= parts.length; depth++) {
          const path = parts.slice(0, depth).join('/')
          counts.set(path, (counts.get(path) ?? 0) + (depth === parts.length ? 1 : 0))
        }
      }
      // Without a compare function the pairs are sorted as texts such as "a,0" and "a/b,1". The
      // comma sorts before the slash, which puts a parent ahead of its children.
      return { folders: [...counts].sort().map(([path, count]) => ({ path, count })) }
    }),
  )
  app.get('/documents/:id/download', context => {
    const { content, type } = file(context)
    return context.body(content, 200, { 'Content-Type': type })
  })

  app.post(
    '/documents',
    answer(async context => {
      // Called for its permission check alone. It stands first so that a refused caller is turned
      // away before the form is read.
      library(context, true)
      const form = await context.req.formData()
      const upload = form.get('file')
      if (!(upload instanceof File)) throw posInvalid({ file: ['The file field is required.'] })
      const folder = String(form.get('folder') ?? '')
      checked(folder, upload.name)
      const bytes = new Uint8Array(await upload.arrayBuffer())
      if (bytes.byteLength === 0 || bytes.byteLength > MAXIMUM_FILE_SIZE)
        throw posInvalid({ file: ['The file must have between 1 byte and 25 MB.'] })
      // New files go to the front of the book, so the last file of an unpacked archive ends up
      // first. Equal names aren't merged: each call makes a record with an id of its own. The
      // empty attachedTo is what lets the file be deleted later.
      const put = (name: string, place: string, type: string, content: Uint8Array<ArrayBuffer>): StoredFile => {
        const stored = {
          id: randomUUID(),
          companyId: context.get('business').id,
          name,
          folder: place,
          type,
          content,
          modified: book.clock().toISOString(),
          attachedTo: '',
        }
        book.files.unshift(stored)
        return stored
      }
      // A single file keeps the type that came with the upload, and its name decides when there
      // was none. Archive entries below get their type from the name alone.
      if (form.get('extract') !== '1') return view(put(upload.name, folder, upload.type || typeOf(upload.name), bytes))

      // The archive is unpacked as a whole before the first put, so one that fails leaves nothing
      // behind in the library.
      const unpacked = unpack(bytes, folder)
      if (!unpacked) throw posInvalid({ file: ['The archive could not be unpacked.'] })
      const documents = unpacked.files.map(one => view(put(one.name, one.folder, typeOf(one.name), one.content)))
      return { documents, skipped: unpacked.skipped }
    }, 201),
  )
  app.patch(
    '/documents/:id',
    answer(async context => {
      const stored = file(context, true)
      const body = await Body.read(context)
      // A field that wasn't sent keeps its stored value, so a file can be moved without renaming
      // it. The resulting pair is checked before anything is assigned, and a refused change leaves
      // the record as it was.
      const folder = body.has('folder') ? body.text('folder', 1024) : stored.folder
      const name = body.has('name') ? body.text('name', 255, true) : stored.name
      body.check()
      checked(folder, name)
      // Changes the record in place. The type isn't worked out again, so a new ending in the name
      // doesn't alter what a download declares.
      Object.assign(stored, { folder, name, modified: book.clock().toISOString() })
      return { document: view(stored) }
    }),
  )
  app.delete(
    '/documents/:id',
    answer(context => {
      const stored = file(context, true)
      if (stored.attachedTo !== '')
        throw new PosError(409, 'DOCUMENT_LINKED', `This document belongs to ${stored.attachedTo}.`)
      book.files = book.files.filter(one => one !== stored)
      return { id: stored.id, deleted: true }
    }),
  )
}
