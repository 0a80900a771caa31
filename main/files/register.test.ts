/*
 * Drives the handlers of `registerFilesIpc` through `ask`, with the real `FilesService` and a real
 * temporary folder, while the workspace, the session broker and the platform are scripted. The
 * setup before each test renews all shared variables. A test then steers by `session`, `held`,
 * `meanwhile` and `platform.script`, and looks at `sent`, `platform.calls` and the disk. The fakes
 * read these variables when they are called, so a change still counts after registration, even in
 * the middle of a request.
 */
import {
  mkdirSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { beforeEach, expect, it, onTestFinished } from 'vitest'
import { createMemoryPlatform, type MemoryPlatform } from '../../platform/memory/index.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { scriptedRequests } from '../core/scripted-requests.ts'
import { type DesktopSession, SessionExpiredError } from '../identity/index.ts'
import { posSession, siteSession } from '../identity/scripted-sessions.ts'
import { type FilesApi, FilesService } from './files-service.ts'
import { GivenPaths } from './given-paths.ts'
import { registerFilesIpc } from './register.ts'

/**
 * Replaces the capabilities as a whole, so the session has no other than the one for documents.
 */
const documents = (capability: string): DesktopSession => ({
  ...posSession,
  vyn: { ...posSession.vyn, capabilities: { documents: capability } },
})
const pos = documents('read_write_all')
const stored = { name: 'f1', fileName: 'a.txt', folder: 'Home', fileSize: 4, modified: null }

let session: DesktopSession | null
let platform: MemoryPlatform
let home: string
let given: GivenPaths
/**
 * The first argument of each call that reached the workspace. For `deleteDocument` and
 * `updateDocument` that is the id of the document.
 */
let sent: unknown[]
/** What each stored file holds. */
let held: string
/** Runs while the workspace is at work on a request. */
let meanwhile: () => void
let ask: (key: RequestKey, value?: unknown) => Promise<unknown>

beforeEach(() => {
  session = siteSession
  platform = createMemoryPlatform()
  home = mkdtempSync(join(tmpdir(), 'orvanta-files-test-'))
  // Registered here rather than at the end of a test, so the folder goes away even when an
  // expectation fails.
  onTestFinished(() => rmSync(home, { recursive: true }))
  given = new GivenPaths()
  // Given beforehand so that the upload cases below fail at the check they are about, and not
  // because the path is unknown.
  given.add(['/a'])
  sent = []
  held = 'text'
  meanwhile = () => {}
  // Logs the request before `meanwhile` runs, so `sent.length` there already counts the one under
  // way. The one answer has the fields for lists, single items and downloads together.
  const answer = async (...request: unknown[]) => {
    sent.push(request[0])
    meanwhile()
    return { items: [stored], item: stored, content: new TextEncoder().encode(held) }
  }
  const createOnce = (_input: unknown, create: () => unknown) => create()
  const vynDocuments = () => ({ deleteDocument: answer, updateDocument: answer })
  const api = {
    assertSession() {},
    request: answer,
    createOnce,
    uploadMultipart: answer,
    downloadFile: answer,
    vynDocuments,
  }
  const broker = {
    // A getter, because a plain property would keep the session of the moment of registration and
    // no test could change the account later.
    get active() {
      return session
    },
    upToDateSession: async () => session,
    // Sends once more, with whatever `session` holds by then, and only after a
    // `SessionExpiredError`. A second failure reaches the caller.
    renewing: (current: DesktopSession, send: (current: DesktopSession) => Promise<unknown>) =>
      send(current).catch(failure => {
        if (failure instanceof SessionExpiredError && session) return send(session)
        throw failure
      }),
  }
  const scripted = scriptedRequests()
  ask = scripted.ask
  registerFilesIpc(scripted.requests, {
    broker: broker as unknown as Parameters<typeof registerFilesIpc>[1]['broker'],
    files: new FilesService(api as unknown as FilesApi),
    dialogs: platform.dialogs,
    opener: platform.opener,
    liveWindow: () => null,
    given,
    temporary: home,
  })
})

const UNSUPPORTED = 'This API request is not supported'
const item = { ...stored, fileUrl: '/files/a.txt' }

// Some rows have two faults on purpose and so fix the order of the checks: with `../x` and `a/b`
// together, the refusal is about the new file name, not the path.
it.each<[key: RequestKey, input: unknown, sentence: string]>([
  ['filesList', null, 'That file listing request is invalid.'],
  ['filesList', { sort: 'name' }, 'That file listing request is invalid.'],
  ['filesList', { folder: 'Other', search: 7 }, UNSUPPORTED],
  ['filesList', { search: 'a'.repeat(141), page: 0 }, 'That file search is too long.'],
  ['filesList', { pageSize: 101 }, 'That file listing page is invalid.'],
  ['filesSearch', { text: 'a', kind: 'both' }, 'That file search is invalid.'],
  ['filesCreateFolder', { name: 'a/b', parent: 'Other' }, 'Give the folder a name without slashes'],
  ['filesPlanUpload', { paths: [] }, 'Choose between 1 and 5,000 files.'],
  ['filesUploadPaths', { paths: Array(21).fill('/a') }, 'Choose between 1 and 20 files.'],
  ['filesUploadPaths', { paths: ['/a\0'] }, 'That file path is not available.'],
  ['filesUploadPaths', { paths: ['/a'], extract: 1 }, 'That upload request is invalid.'],
  ['filesUnzip', 'f1', 'That archive is not available.'],
  ['filesMove', { names: ['f1', 'f1'] }, 'Choose each file or folder once.'],
  ['filesMove', { names: [] }, 'Choose between 1 and 200 files or folders.'],
  ['filesRename', { name: '../x', fileName: 'a/b' }, 'Give the file a name without slashes'],
  ['filesRename', { name: '../x', fileName: 'b' }, UNSUPPORTED],
  ['filesDownload', { item: { ...item, size: 1 } }, 'That file is not available.'],
  ['filesDownload', { item: { ...item, isFolder: true } }, 'Folders cannot be downloaded.'],
  ['filesOpen', { item: { ...item, isFolder: true } }, 'Folders open inside Orvanta.'],
])('%s refuses %j', async (key, input, sentence) => {
  await expect(ask(key, input)).rejects.toThrow(sentence)
  expect(sent).toEqual([])
})

// The dialogs' requests check their input in the reader, which runs before a session is asked for.
// The other handlers check theirs only once they have one.
it('serves nobody without a workspace, and looks at the dialogs’ input even before that', async () => {
  session = null
  await expect(ask('filesList')).rejects.toThrow('No authorized Orvanta workspace is available')
  await expect(ask('filesSelectFiles', {})).rejects.toThrow('This file request is not supported.')
})

// Handlers check their input before they ask for the right to change, so each row needs input that
// passes. `/a` is given but never written here: the scope has to be refused before the file is
// read.
it.each([
  ['filesUploadPaths', { paths: ['/a'] }],
  ['filesCreateFolder', { name: 'a' }],
  ['filesUnzip', { item }],
  ['filesMove', { names: ['a'] }],
  ['filesRename', { name: 'a', fileName: 'b' }],
  ['filesDelete', { names: ['a'] }],
] as const)('%s changes nothing where documents are read only', async (key, input) => {
  session = documents('read_only')
  await expect(ask(key, input)).rejects.toThrow('This Orvanta data scope is not available')
})

it('looks at a file before it reads and sends it', async () => {
  // Makes a file of a given size without writing its bytes: lengthening it leaves a hole, so even
  // 2 ** 43 bytes (8 TiB) take next to no room where the file system allows that. The path is
  // given too, so that only the file itself can be the reason for a refusal.
  const put = (name: string, size: number) => {
    writeFileSync(join(home, name), '')
    truncateSync(join(home, name), size)
    given.add([join(home, name)])
    return { paths: [join(home, name)] }
  }
  await expect(ask('filesUploadPaths', put('run.sh', 1))).rejects.toThrow('not permitted for security reasons')
  await expect(ask('filesUploadPaths', put('a', 0))).rejects.toThrow('That file is empty.')
  // No memory could take this one.
  await expect(ask('filesUploadPaths', put('b', 2 ** 43))).rejects.toThrow('Files may be at most 26 MB.')
  // A folder passes the check for given paths here, so it is the reading that has to refuse it.
  given.add([home])
  await expect(ask('filesUploadPaths', { paths: [home] })).rejects.toThrow('Orvanta could not read this file.')
  expect(sent).toEqual([])
  expect(await ask('filesUploadPaths', put('c', 5))).toMatchObject({ items: [{ name: 'f1' }], skipped: [] })
})

it('touches no file of this computer that the user has not given', async () => {
  const [secret, folder] = [join(home, 'secret'), join(home, 'picked')]
  mkdirSync(folder)
  for (const path of [secret, join(folder, 'a.txt')]) writeFileSync(path, 'text')
  // The link lies inside the picked folder but leads out of it, so it must not open the way to
  // `secret`.
  symlinkSync(secret, join(folder, 'link.txt'))
  const refused = async (key: RequestKey, path: string) =>
    expect(ask(key, { paths: [path] })).rejects.toThrow('That file path is not available.')
  for (const path of [secret, folder]) await refused('filesPlanUpload', path)

  platform.script.openFiles = [folder]
  expect(await ask('filesSelectFolder')).toBe(folder)
  // Picking a folder gives the folder alone. Its files can be uploaded only after a plan has
  // listed them.
  await refused('filesUploadPaths', join(folder, 'a.txt'))
  expect(await ask('filesPlanUpload', { paths: [folder] })).toMatchObject({ files: [{ name: 'a.txt' }] })
  for (const path of [secret, `${folder}/../secret`, join(folder, 'link.txt')]) await refused('filesUploadPaths', path)
  expect(sent).toEqual([])
  await ask('filesUploadPaths', { paths: [join(folder, 'a.txt')] })
  expect(sent).toHaveLength(1)
})

it('saves a download where the user says', async () => {
  // With no answer scripted, the dialog counts as dismissed, and nothing may have been requested
  // by then.
  expect(await ask('filesDownload', { item })).toBe(false)
  expect(sent).toEqual([])
  platform.script.saveFile = join(home, 'mine.txt')
  expect(await ask('filesDownload', { item })).toBe(true)
  expect(readFileSync(join(home, 'mine.txt'), 'utf8')).toBe('text')
  expect(platform.calls.saveFile[0]?.options).toEqual({
    title: 'Save file',
    suggested: 'a.txt',
    filters: [{ name: 'File', extensions: ['txt'] }],
  })
})

it('writes nothing for an account that has gone meanwhile, but goes on after a renewal', async () => {
  platform.script.saveFile = join(home, 'mine.txt')
  // The account changes while the content is on its way, that is, after the check that follows the
  // dialog and before the one that precedes writing.
  meanwhile = () => {
    session = { ...siteSession, deviceId: 'other' }
  }
  const gone = 'The download was cancelled because your session changed.'
  await expect(ask('filesDownload', { item })).rejects.toThrow(gone)
  // Set back because the first request left the other account active; the next would otherwise
  // start with that account and notice no change.
  session = siteSession
  await expect(ask('filesOpen', { item })).rejects.toThrow(gone)
  expect(() => statSync(join(home, 'mine.txt'))).toThrow()
  expect(platform.calls.openPath).toEqual([])

  session = siteSession
  meanwhile = () => {
    // Only the token differs, so it is still the same identity and the download is written.
    session = { ...siteSession, token: 'renewed' }
  }
  expect(await ask('filesDownload', { item })).toBe(true)
})

it('asks once more when its credential was replaced meanwhile', async () => {
  const renewed = { ...siteSession, token: 'renewed' }
  // Refuses the first request after replacing the session, and lets the second pass because the
  // session is then `renewed`.
  meanwhile = () => {
    if (session === renewed) return
    session = renewed
    throw new SessionExpiredError()
  }
  expect(await ask('filesDelete', { names: ['f1'] })).toEqual({ ok: true })
  expect(sent).toHaveLength(2)
})

it.each<[key: RequestKey, more: object]>([
  ['filesDelete', {}],
  ['filesMove', { folder: 'A' }],
])('%s of many documents goes on where the credential was refused', async (key, more) => {
  session = pos
  // These have the form of document ids. A name like `f1` would be taken for the path of a folder.
  const names = [1, 2, 3].map(index => `00000000-0000-4000-8000-00000000000${index}`)
  const [first, second, third] = names
  // Fails on the second request only; its repetition is the third. The first id must not appear
  // twice, which it would if all three names were sent again as one piece.
  meanwhile = () => {
    if (sent.length === 2) throw new SessionExpiredError()
  }
  await ask(key, { names, ...more })
  expect(sent).toEqual([first, second, second, third])
})

// In UTF-8 `ж` takes two bytes: 125 of them and `.txt` make 254, while 126 would make 256, more
// than the 255 that common file systems allow for a name.
it.each([
  ['What: now?.txt', 'What- now-.txt'],
  ['../../.profile', '.profile'],
  ['..', 'file'],
  ['\u0001', 'file'],
  [`${'ж'.repeat(200)}.txt`, `${'ж'.repeat(125)}.txt`],
])('opens a private copy of %j as %j', async (fileName, name) => {
  expect(await ask('filesOpen', { item: { ...item, fileName } })).toBe(true)
  const [path = ''] = platform.calls.openPath
  expect(path.slice(home.length)).toMatch(new RegExp(`^/orvanta-files/[0-9a-f-]{36}/${name}$`))
  // The mask leaves only the permission bits, as `mode` also tells the kind of file.
  expect([statSync(path).mode & 0o777, statSync(dirname(path)).mode & 0o777]).toEqual([0o600, 0o700])
})

// Windows drops dots and spaces at the end of a name, so `run.sh. .` would end up as `run.sh`. The
// refusal rests on the name alone, hence before any download.
it.each(['run.sh', 'run.sh. .', '.desktop', 'Invoice.pdf.desktop', 'Invoice.LNK'])(
  'opens no program: %s',
  async fileName => {
    await expect(ask('filesOpen', { item: { ...item, fileName } })).rejects.toThrow(
      'not permitted for security reasons',
    )
    expect(sent).toEqual([])
  },
)

it('opens no page that its name does not tell of', async () => {
  // The name has no extension to judge by, so this can be refused only after the content has
  // arrived.
  held = '<html><script>'
  await expect(ask('filesOpen', { item: { ...item, fileName: 'Terms' } })).rejects.toThrow('not permitted')
  expect(platform.calls.openPath).toEqual([])
})

it('says why a copy could not be opened', async () => {
  // The opener reports a failure as text, not by throwing.
  platform.script.openPath = 'no program'
  await expect(ask('filesOpen', { item })).rejects.toThrow('Orvanta could not open a.txt: no program')
})

it('takes the paths of a Vyn POS business for what they are', async () => {
  session = pos
  await expect(ask('filesList', { folder: 'A//B' })).rejects.toThrow(UNSUPPORTED)
  // The name is trimmed and joined to its parent.
  expect(await ask('filesCreateFolder', { name: ' New ', parent: 'A' })).toMatchObject({ item: { name: 'A/New' } })
})
