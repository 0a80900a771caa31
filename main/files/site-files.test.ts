import { expect, it } from 'vitest'
import { failureKind, KnownFailure } from '../../shared/failures.ts'
import { SiteFiles } from './site-files.ts'

type Api = ConstructorParameters<typeof SiteFiles>[0]

const answering = (answer: unknown) => {
  const sent: unknown[][] = []
  const note = async (...request: unknown[]) => {
    sent.push(request)
    return answer
  }
  const createOnce = (_input: unknown, create: () => unknown) => create()
  return { files: new SiteFiles({ request: note, createOnce, uploadMultipart: note, downloadFile: note } as Api), sent }
}
const row = { name: 'f1', file_name: 'a.pdf', folder: 'Home', fileSize: 7.4, fileUrl: '/files/a.pdf', modified: '' }
const item = { name: 'f1', fileName: 'a.pdf', isFolder: false, folder: 'Home', fileSize: 7, modified: null }

it('lists the root when no folder is named, with crumbs and a total that fit', async () => {
  const { files, sent } = answering({ items: [row], total: 0 })
  expect(await files.list({ search: ' ' })).toEqual({
    folder: 'Home',
    breadcrumbs: [{ name: 'Home', label: 'Home' }],
    items: [{ ...item, fileUrl: '/files/a.pdf' }],
    total: 1,
  })
  expect(sent).toEqual([
    [
      {
        method: 'GET',
        path: '/api/method/orvanta.desktop_files.list',
        params: { folder: 'Home', page: 1, page_size: 100 },
      },
    ],
  ])
})

it.each([
  [{ ...row, folder: '' }, []],
  [{ ...row, folder: 'Other' }, []],
  [{ ...row, name: ' ' }, []],
  [{ ...row, file_name: 'a'.repeat(256) }, []],
  [{ ...row, is_folder: 1, fileSize: -1 }, [{ ...item, isFolder: true, fileSize: 0 }]],
  [null, []],
])('reads the row %j', async (given, items) => {
  expect((await answering({ items: [given] }).files.list({})).items).toEqual(items)
})

it.each([
  ['Trip already exists in Home', 'exists'],
  ['Folder Home does not exist', 'declined'],
])('knows from "%s" whether the folder is there', async (sentence, kind) => {
  const { files } = answering(Promise.reject(new KnownFailure('declined', sentence)))
  const failure = await files.createFolder({ name: 'Trip', parent: '' }).catch((caught: unknown) => caught)
  expect([(failure as Error).message, failureKind(failure)]).toEqual([sentence, kind])
})

it('tells a workspace without files from a failure', async () => {
  const { files } = answering({ available: false, reason: ' Ask Bo. ' })
  expect(await files.list({})).toMatchObject({ items: [], unavailable: { reason: 'Ask Bo.' } })
  await expect(files.search({ text: 'a', kind: 'file' })).rejects.toThrow('Ask Bo.')
  expect(await files.search({ text: ' ', kind: 'file' })).toEqual([])
})

const file = { name: 'a.zip', mimeType: 'application/zip', content: new Uint8Array(3), folder: '', extract: true }

it('keeps no archive that was unpacked, and reads what was left out', async () => {
  const { files, sent } = answering({ items: [], skipped: [{ name: 'x' }, { path: 'y', reason: 'hidden' }, {}] })
  expect((await files.store(file)).skipped).toEqual([
    { path: 'x', reason: 'skipped' },
    { path: 'y', reason: 'hidden' },
  ])
  expect(sent[0]?.[1]).toEqual({ folder: 'Home', extract: '1', keep_archive: '0' })
})

it('takes no silence for success', async () => {
  const { files, sent } = answering({})
  await expect(files.store(file)).rejects.toThrow('Your workspace did not confirm the upload')
  await expect(files.createFolder({ name: 'a', parent: '' })).rejects.toThrow('did not return the new folder')
  await expect(files.rename({ name: 'f1', fileName: 'b' })).rejects.toThrow('did not return the renamed file')
  const before = sent.length
  await expect(files.download(item)).rejects.toThrow('This file has no download location in your workspace')
  await expect(files.rename({ name: 'f1', fileName: 'a/b' })).rejects.toThrow('This API request is not supported')
  expect(sent).toHaveLength(before)
})
