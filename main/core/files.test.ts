/*
 * Tries the file writers on a real temporary folder, made before each test and deleted after it.
 * Besides the text, the tests look at rights, links and folder listings, which would show a
 * temporary file left behind.
 */
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { StateFile, writeChosenFile } from './files.ts'

let folder: string
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-files-'))
})
afterEach(() => rm(folder, { recursive: true }))

it('tells a missing file from one that cannot be read', async () => {
  expect(await new StateFile(join(folder, 'none')).read()).toEqual({ kind: 'missing' })
  // A folder in the file's place makes reading fail with a code other than ENOENT.
  await mkdir(join(folder, 'folder'))
  expect(await new StateFile(join(folder, 'folder')).read()).toEqual({ kind: 'unreadable', reason: 'EISDIR' })
})

it('loses no change when many come at once, and one that fails stops no other', async () => {
  const file = new StateFile(join(folder, 'new', 'count'))
  const count = async () => {
    const stored = await file.read()
    return stored.kind === 'content' ? Number(stored.text) : 0
  }
  // This one is queued first, so all twenty changes below have to get past its rejection.
  const failing = file.exclusive(async () => {
    throw new Error('no')
  })
  // Reading and writing happen in one turn of the queue. With the reading outside, several could
  // see the same number and the count would end below 20.
  await Promise.all([
    expect(failing).rejects.toThrow('no'),
    ...Array.from({ length: 20 }, () => file.exclusive(async () => file.replace(String((await count()) + 1)))),
  ])
  expect(await count()).toBe(20)
  expect((await stat(file.path)).mode & 0o777).toBe(0o600)
  expect(await readdir(join(folder, 'new'))).toEqual(['count'])
})

it('replaces a chosen file as a whole, with its rights and through a link', async () => {
  const file = join(folder, 'a.csv')
  const link = join(folder, 'link')
  await writeChosenFile(file, 'first')
  expect((await stat(file)).mode & 0o777).toBe(0o600)
  // These rights differ from the 0o600 of a newly written file, so finding them again proves they
  // were carried over.
  await chmod(file, 0o640)
  await symlink(file, link)
  await writeChosenFile(link, new TextEncoder().encode('second'))
  expect(await readFile(file, 'utf8')).toBe('second')
  expect((await stat(file)).mode & 0o777).toBe(0o640)
  expect((await readdir(folder)).sort()).toEqual(['a.csv', 'link'])
})

it('leaves a chosen file as it was, and nothing beside it, when writing fails', async () => {
  const file = join(folder, 'a.csv')
  await writeFile(file, 'first')
  // The value is neither text nor bytes, so writing fails once the temporary file is already open.
  await expect(writeChosenFile(file, { length: 1 } as never)).rejects.toThrow()
  await expect(writeChosenFile(folder, 'second')).rejects.toThrow('EISDIR')
  expect(await readFile(file, 'utf8')).toBe('first')
  expect(await readdir(folder)).toEqual(['a.csv'])
})
