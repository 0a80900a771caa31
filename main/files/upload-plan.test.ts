import { mkdirSync, mkdtempSync, rmSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { planUpload } from './upload-plan.ts'

let home: string
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'orvanta-plan-'))
  onTestFinished(() => rmSync(home, { recursive: true }))
})

const put = (path: string, text = 'x'): string => {
  const place = join(home, path)
  mkdirSync(dirname(place), { recursive: true })
  writeFileSync(place, text)
  return place
}
const short = ({ files, folders, skipped, truncated }: Awaited<ReturnType<typeof planUpload>>) => ({
  files: files.map(file => `${file.folder}:${file.name}`),
  folders,
  skipped: skipped.map(({ path, reason }) => `${path.slice(home.length + 1)}: ${reason}`),
  truncated,
})

it('plans a folder with all that is in it, and says what it leaves out', async () => {
  for (const name of ['b.txt', 'a/deep/c.txt', '.hidden', 'tools/run.sh']) put(`Trip/${name}`)
  put('Trip/nothing.txt', '')
  mkdirSync(join(home, 'Trip/empty'))
  symlinkSync(join(home, 'Trip/b.txt'), join(home, 'Trip/link.txt'))
  truncateSync(put('Trip/exactly.dat'), 26_214_400)
  truncateSync(put('Trip/larger.dat'), 26_214_401)
  const plan = short(await planUpload([join(home, 'Trip')]))
  expect(plan.files.toSorted()).toEqual(['Trip/a/deep:c.txt', 'Trip:.hidden', 'Trip:b.txt', 'Trip:exactly.dat'])
  expect(plan.folders).toEqual(['Trip', 'Trip/a', 'Trip/a/deep', 'Trip/empty', 'Trip/tools'])
  expect(plan.skipped.toSorted()).toEqual([
    'Trip/larger.dat: too_large',
    'Trip/link.txt: symlink',
    'Trip/nothing.txt: empty',
    'Trip/tools/run.sh: blocked_extension',
  ])
})

it('finds a name for folders and files whose own can’t be stored', async () => {
  for (const name of ['Trip /a.txt', ' Trip/e.txt', 'Trip/b.txt', 'x\\y/c.txt', 'd.txt ', 'run.exe '])
    put(`All /${name}`)
  const plan = short(await planUpload([join(home, 'All ')]))
  expect(plan.folders.toSorted()).toEqual(['All', 'All/Trip', 'All/Trip (2)', 'All/Trip (3)', 'All/x-y'])
  expect(plan.files.toSorted()).toEqual([
    'All/Trip (2):e.txt',
    'All/Trip (3):a.txt',
    'All/Trip:b.txt',
    'All/x-y:c.txt',
    'All:d.txt',
  ])
  expect(plan.skipped).toEqual(['All /run.exe : blocked_extension'])
})

it('takes a picked link for the file it leads to, and each path once', async () => {
  const file = put('a.txt', 'four')
  symlinkSync(file, join(home, 'shortcut.txt'))
  symlinkSync(home, join(home, 'folder'))
  symlinkSync(join(home, 'gone'), join(home, 'broken'))
  const picked = ['a.txt', 'a.txt', 'shortcut.txt', 'folder', 'broken', 'missing'].map(name => join(home, name))
  const plan = await planUpload(['', ...picked])
  expect(short(plan)).toEqual({
    files: [':a.txt', ':shortcut.txt'],
    folders: [],
    skipped: ['folder: symlink', 'broken: unreadable', 'missing: unreadable'],
    truncated: false,
  })
  expect(plan.files[1]?.size).toBe(4)
})

it('stops at the first file too many', async () => {
  for (const name of ['1', '2', '3', '4', '5']) put(`many/${name}`)
  const plan = short(await planUpload([join(home, 'many'), put('after')], { maxFiles: 3 }))
  expect(plan).toEqual({
    files: ['many:1', 'many:2', 'many:3'],
    folders: ['many'],
    skipped: ['many/4: limit'],
    truncated: true,
  })
})

it('goes no deeper than 20 folders', async () => {
  const path = Array.from({ length: 21 }, (_, index) => index + 1)
  put(`${path.join('/')}/lost.txt`)
  put(`${path.slice(0, 20).join('/')}/found.txt`)
  const plan = short(await planUpload([join(home, '1')]))
  expect(plan.files).toEqual([`${path.slice(0, 20).join('/')}:found.txt`])
  expect(plan.folders).toHaveLength(20)
  expect(plan.skipped).toEqual([`${path.join('/')}: depth`])
})
