/*
 * Checks how files sent to the assistant are read: attachments, project files, projects,
 * references to files and folders, and the extension by which a name is blocked. The cases start
 * from a good record and change little, so that a failure points to one rule. A bad field either
 * falls back alone or makes the normalizer return null, and the tables show which.
 */
import { describe, expect, it } from 'vitest'
import { fileExtension, isBlockedFileName } from './blocked-files.ts'
import { normalizeProjectFile, normalizeVynAiAttachment } from './files.ts'
import { MAX_ATTACHMENT_BYTES } from './limits.ts'
import { normalizeProject } from './projects.ts'
import { normalizeVynAiReference, normalizeVynAiReferences } from './references.ts'

/**
 * The capital letter shows that an attachment's id is accepted and kept in the case it was sent.
 */
const id = 'A0000000-0000-4000-8000-000000000001'

describe('an attachment', () => {
  const sent = { id, name: 'a.pdf', mime_type: 'application/pdf', size: 1 }

  // The second object holds only what differs from the sent record. With an empty one, the
  // 63-digit sha256 and the blank download_url must leave no key at all, since toStrictEqual tells
  // a missing key from an undefined one.
  it.each<[object, object]>([
    [{}, {}],
    [{ name: ' a\t.pdf\n ' }, {}],
    [{ mime_type: 'Text/Plain ' }, { mime_type: 'text/plain' }],
    [{ mime_type: 'text' }, { mime_type: 'application/octet-stream' }],
    [{ sha256: 'AB'.repeat(32) }, { sha256: 'ab'.repeat(32) }],
    [{ sha256: 'a'.repeat(63) }, {}],
    [{ download_url: '' }, {}],
    [{ size: MAX_ATTACHMENT_BYTES }, { size: MAX_ATTACHMENT_BYTES }],
  ])('is read with %j', (changed, read) => {
    expect(normalizeVynAiAttachment({ ...sent, ...changed })).toStrictEqual({ ...sent, ...read })
  })

  // The name loses its control character, then its blank, and nothing is left.
  it.each([{ size: 0 }, { size: MAX_ATTACHMENT_BYTES + 1 }, { name: '\u0001 ' }, { id: 'a' }])(
    'is dropped with %j',
    changed => expect(normalizeVynAiAttachment({ ...sent, ...changed })).toBeNull(),
  )
})

it.each([
  [{ id: 17, name: 'a', size: 0 }, '17'],
  [{ id: 'a:1', name: 'a', size: 0 }, 'a:1'],
  [{ id: 'a b', name: 'a', size: 0 }, undefined],
  [{ id: 0, name: 'a', size: 0 }, undefined],
  [{ id: 1, name: 'a', size: MAX_ATTACHMENT_BYTES + 1 }, undefined],
])("reads a project's file %j", (sent, read) => expect(normalizeProjectFile(sent)?.id).toBe(read))

it('reads a project, without the texts that are too long', () => {
  const sent = { id: 1, name: ' A\tB ', description: 'x'.repeat(2_001), instructions: ' y', file_count: -1 }
  expect(normalizeProject(sent)).toMatchObject({ name: 'AB', description: '', instructions: ' y', file_count: 0 })
  expect(normalizeProject({ id: 1, name: 'x'.repeat(121) })).toBeNull()
})

describe('references', () => {
  const file = (id: string) => ({ kind: 'file', source: 'vyn_pos', id, path: ' a/b', name: 'b' })

  it('are the first 20 good ones, each file once', () => {
    expect(normalizeVynAiReference({ ...file('1'), name: 'a\tb' })).toBeNull()
    // Two of four remain. The folder shares the file's id but not its kind, the third repeats the
    // first under another name, and the last has no id.
    const sent = [
      file('1'),
      { ...file('1'), kind: 'folder' },
      { ...file('1'), name: 'other' },
      { ...file('2'), id: '' },
    ]
    expect(normalizeVynAiReferences(sent)).toEqual([
      { ...file('1'), path: 'a/b' },
      { ...file('1'), path: 'a/b', kind: 'folder' },
    ])
    expect(normalizeVynAiReferences(Array.from({ length: 25 }, (_, at) => file(String(at))))).toHaveLength(20)
    expect(normalizeVynAiReferences({ 0: file('1') })).toEqual([])
  })
})

// Only the part after the last slash counts, so a folder called a.exe blocks nothing. A leading
// dot starts no extension.
it.each([
  ['report.PDF', '.pdf', false],
  ['setup.EXE', '.exe', true],
  ['C:\\Temp\\run.bat', '.bat', true],
  ['a.exe/notes', '', false],
  ['a.exe.pdf', '.pdf', false],
  ['.bash', '', false],
  ['name.', '.', false],
  ['folder.sh/', '', false],
])('%s has the extension %j; blocked: %j', (path, extension, blocked) => {
  expect([fileExtension(path), isBlockedFileName(path)]).toEqual([extension, blocked])
})
