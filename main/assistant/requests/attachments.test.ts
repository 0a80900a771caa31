/*
 * Runs the two attachment requests against real files in a temporary folder, with scripted dialogs
 * and a scripted service. Each test sets what the dialogs answer, asks, and then looks at what was
 * sent, said or written. The folder is made anew for each test and removed afterwards, so links
 * and replaced files can't reach the next one.
 */
import { createHash } from 'node:crypto'
import { mkdtemp, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { siteSession } from '../../identity/scripted-sessions.ts'
import { success } from '../scripted-service.ts'
import { scriptedAssistant } from './scripted-assistant.ts'

const id = '00000000-0000-4000-8000-000000000001'
/**
 * The size fits the default content below: 'text' is 4 bytes.
 */
const uploaded = success({ id, name: 'Report.PDF', size: 4 })
let folder: string

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-attachments-test-'))
})
afterEach(() => rm(folder, { recursive: true }))

const choose = async (name: string, content = 'text') => {
  const parts = scriptedAssistant(uploaded)
  await writeFile(join(folder, name), content)
  parts.chosen.open = [join(folder, name)]
  return parts
}

// The rows are the awkward names: an extension in capitals, a leading dot that begins no
// extension, and two extensions, of which the last decides.
it.each([
  ['Report.PDF', 'application/pdf'],
  ['.hidden', 'application/octet-stream'],
  ['notes.exe.md', 'text/markdown'],
])('attaches %s as %s', async (name, type) => {
  const { ask, sent } = await choose(name)
  expect(await ask('vynAiSelectAttachment')).toMatchObject({ id })
  // The body is a multipart form in a blob; a Response parses it back, so the file is checked as a
  // server would receive it.
  const form = await new Response(sent[0]?.body as Blob).formData()
  expect(form.get('file')).toMatchObject({ name, type, size: 4 })
})

it('attaches no program, no empty file and no link', async () => {
  const program = await choose('tool.EXE')
  await expect(program.ask('vynAiSelectAttachment')).rejects.toThrow('not permitted for security reasons')
  const empty = await choose('a.txt', '')
  await expect(empty.ask('vynAiSelectAttachment')).rejects.toThrow('Choose one regular file no larger than 25 MB.')
  const link = await choose('b.txt')
  // The link leads to a file that would be accepted by itself, so it is refused for being a link.
  await symlink(join(folder, 'b.txt'), join(folder, 'link.txt'))
  link.chosen.open = [join(folder, 'link.txt')]
  await expect(link.ask('vynAiSelectAttachment')).rejects.toThrow('Choose one regular file no larger than 25 MB.')
  link.chosen.open = null
  expect(await link.ask('vynAiSelectAttachment')).toBeNull()
  // Neither a refusal nor a closed dialog may reach the service.
  expect([...program.sent, ...empty.sent, ...link.sent]).toEqual([])
})

it('gives no file to the next user, and takes none for him', async () => {
  const upload = await choose('a.txt')
  // The user changes while the request is under way. Since nothing is sent in the end, the change
  // must be noticed before the transfer and not only after it.
  upload.meanwhile.do = () => {
    upload.broker.active = siteSession
  }
  await expect(upload.ask('vynAiSelectAttachment')).rejects.toThrow('upload was canceled because your session changed.')
  const download = scriptedAssistant({ body: 'text' })
  download.chosen.save = join(folder, 'a.txt')
  download.meanwhile.do = () => {
    download.broker.active = null
  }
  // The checksum has only the right form; the request ends before there is content to compare it
  // with.
  const attachment = { id, name: 'a', size: 4, sha256: 'a'.repeat(64), mime_type: 'text/plain' }
  await expect(download.ask('vynAiDownloadAttachment', attachment)).rejects.toThrow('download was canceled')
  expect([...upload.sent, ...download.sent]).toEqual([])
})

it('saves an attachment for its owner alone', async () => {
  const { ask, chosen, said } = scriptedAssistant({ body: 'text' })
  const sha256 = createHash('sha256').update('text').digest('hex')
  const attachment = { id, name: '../Report.PDF', size: 4, sha256, mime_type: 'text/plain' }
  // No place to save has been chosen yet, which counts as a closed dialog: false, and no error.
  expect(await ask('vynAiDownloadAttachment', attachment)).toBe(false)
  // The file that it replaces was for everybody.
  chosen.save = join(folder, 'saved.pdf')
  await writeFile(chosen.save, 'old', { mode: 0o644 })
  expect(await ask('vynAiDownloadAttachment', attachment)).toBe(true)
  // The folder part of '../Report.PDF' is gone from the suggestion, and the filter has the
  // extension in small letters.
  expect(said[0]).toBe('save: Report.PDF pdf')
  expect(await readFile(chosen.save, 'utf8')).toBe('text')
  // The mask leaves the permission bits alone. 0o600 in place of the old 0o644 shows that
  // replacing a file doesn't keep its access.
  expect((await stat(chosen.save)).mode & 0o777).toBe(0o600)
})
