/*
 * Checks how folders of a Vyn POS business behave when they exist only as a text on each document.
 * `library` keeps an array in memory behind a fake of the document calls and hands it to
 * `PosFiles`; a test acts through `PosFiles` and then looks at its answer, the folders left over
 * or the log of changes. Each test makes a library of its own, so nothing carries over. The last
 * two tests swap `updateDocument` on the fake to break off a move, and then repeat it on the same
 * `PosFiles`, which remembers what was left unfinished.
 */
import { expect, it } from 'vitest'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import { PosFiles } from './pos-files.ts'

type Documents = ReturnType<ConstructorParameters<typeof PosFiles>[0]>

/**
 * Takes one digit only: index 10 would make the last group thirteen digits long, which is no UUID
 * any more.
 */
const id = (index: number) => `00000000-0000-4000-8000-00000000000${index}`

/** A library with one document in each of these folders. */
const library = (...folders: string[]) => {
  let stored: WorkspaceFileItem[] = folders.map((folder, index) => ({
    name: id(index),
    fileName: `${index}.txt`,
    isFolder: false,
    folder,
    fileSize: 1,
    modified: null,
  }))
  const changes: string[] = []
  const documents: Pick<Documents, 'documents' | 'documentFolders' | 'updateDocument' | 'deleteDocument'> = {
    // Without a folder each document is compared with itself and passes. An empty folder isn't
    // replaced by `??`, so it gives the documents of the root alone.
    documents: async ({ folder, q }) =>
      stored.filter(one => (folder ?? one.folder) === one.folder && one.fileName.includes(q ?? '')),
    // The root's empty text is filtered out, and a count covers only the documents right in that
    // folder, not those further down.
    documentFolders: async () =>
      [...new Set(stored.map(one => one.folder).filter(Boolean))].map(path => ({
        path,
        count: stored.filter(one => one.folder === path).length,
      })),
    async updateDocument(name, patch) {
      // Logged before the lookup, so even an attempt that fails shows up in `changes`.
      changes.push(name)
      const found = stored.find(one => one.name === name)
      if (!found) throw new Error('no such document')
      // Compares with undefined because the empty text is a real target, the root. The stored
      // object itself is changed, so `folders()` sees it.
      return Object.assign(found, patch.folder !== undefined && { folder: patch.folder })
    },
    async deleteDocument(name) {
      changes.push(name)
      stored = stored.filter(one => one.name !== name)
    },
  }
  return {
    documents,
    files: new PosFiles(() => documents as Documents),
    folders: () => stored.map(one => one.folder),
    changes,
  }
}

it('shows the folders that lie between, with all that is in them', async () => {
  const { files } = library('A/B', 'A/C', 'A/C', 'AB', '')
  const { items, breadcrumbs } = await files.list({})
  // No document lies in A itself: its 3 is one from A/B plus two from A/C. AB only shares a letter
  // and stays a folder of its own.
  expect(items.map(one => [one.name, one.fileName, one.fileSize])).toEqual([
    ['A', 'A', 3],
    ['AB', 'AB', 1],
    [id(4), '4.txt', 1],
  ])
  expect(breadcrumbs).toEqual([{ name: '', label: 'Files' }])
  expect((await files.list({ folder: 'A/C' })).breadcrumbs.at(-1)).toEqual({ name: 'A/C', label: 'C' })
})

it('finds folders before documents, by any part of their path', async () => {
  const { files } = library('2024/Invoices', '')
  expect((await files.list({ search: 'inv' })).items.map(one => one.name)).toEqual(['2024/Invoices'])
  expect(await files.search({ text: '1.t', kind: 'file' })).toHaveLength(1)
})

// A/BX begins with the same letters as A/B, so a comparison by bare prefix would wrongly take it
// along.
it.each<[work: (files: PosFiles) => Promise<unknown>, folders: string[]]>([
  [files => files.rename({ name: 'A/B', fileName: 'C' }), ['A/C', 'A/C/D', 'A/BX']],
  [files => files.move({ names: ['A/B'], folder: '' }), ['B', 'B/D', 'A/BX']],
  [files => files.move({ names: ['A/B', id(2)], folder: 'A/BX' }), ['A/BX/B', 'A/BX/B/D', 'A/BX']],
  [files => files.delete({ names: ['A/B'] }), ['A/BX']],
])('changes a folder by its documents, and no other folder: %s', async (work, folders) => {
  const one = library('A/B', 'A/B/D', 'A/BX')
  await work(one.files)
  expect(one.folders()).toEqual(folders)
})

// C counts as taken through C/E alone, though no document lies right in C. In the last row the new
// path has 255 characters, but the one inside gets 255 + 1 + 1000 = 1256.
it.each<[work: (files: PosFiles) => Promise<unknown>, sentence: string]>([
  [files => files.move({ names: ['A'], folder: 'A/B' }), 'A folder cannot be moved into itself.'],
  [files => files.move({ names: [''], folder: 'A' }), 'A folder cannot be moved into itself.'],
  [files => files.rename({ name: '', fileName: 'C' }), 'That rename is invalid.'],
  [files => files.delete({ names: [''] }), 'The root folder cannot be deleted.'],
  [files => files.unzip(), 'Upload the zip again with "Extract after upload" ticked.'],
  [files => files.rename({ name: 'A', fileName: 'C' }), 'There is already a folder “C” in that place.'],
  [files => files.move({ names: ['D/C'], folder: '' }), 'There is already a folder “C” in that place.'],
  // The folder's own new path is short enough, that of the one inside isn't.
  [files => files.rename({ name: 'A', fileName: 'a'.repeat(255) }), 'This API request is not supported'],
])('refuses %s before anything changes', async (work, sentence) => {
  const one = library('A', `A/${'b'.repeat(1000)}`, 'C/E', 'D/C')
  await expect(work(one.files)).rejects.toThrow(sentence)
  expect(one.changes).toEqual([])
})

it('moves the rest of a folder when the first try broke off in the middle', async () => {
  const { documents, files, folders } = library('A', 'A/B')
  const { updateDocument } = documents
  documents.updateDocument = async (...change) => {
    // Lets the first document reach C and fails on the second, which leaves the folder split
    // between C and A/B.
    if (folders()[0] === 'C') throw new Error('no answer')
    return updateDocument(...change)
  }
  const rename = () => files.rename({ name: 'A', fileName: 'C' })
  await expect(rename()).rejects.toThrow('no answer')
  documents.updateDocument = updateDocument
  await rename()
  expect(folders()).toEqual(['C', 'C/B'])
})

it('mixes no folder with one that was made after a try that moved nothing', async () => {
  const { documents, files, folders } = library('A', '')
  const { updateDocument } = documents
  documents.updateDocument = async () => {
    throw new Error('no answer')
  }
  const rename = () => files.rename({ name: 'A', fileName: 'C' })
  await expect(rename()).rejects.toThrow('no answer')
  documents.updateDocument = updateDocument
  // Only the document from A was noted as unfinished by the failed try. This other one makes C a
  // foreign folder, so the repeated rename has to be refused.
  await files.move({ names: [id(1)], folder: 'C' })
  await expect(rename()).rejects.toThrow('There is already a folder “C” in that place.')
  expect(folders()).toEqual(['A', 'C'])
})
