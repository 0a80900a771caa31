/*
 * Connects the screens' requests about files with the dialogs, the `FilesService` and the disk.
 * Each request first gets an up-to-date session with a workspace; its handler checks the input and
 * then works through `broker.renewing`, whose `current` may be a newer session than the one it
 * began with. `given` is shared between requests: dialogs and upload plans add paths to it, and
 * plans and uploads are checked against it, so a choice has to come before an upload. After a
 * wait, `assertStillActive` keeps results from passing to another account.
 */
import { basename } from 'node:path'
import type { Dialogs, Opener } from '../../platform/index.ts'
import { fileExtension, runsWhenOpened } from '../../shared/assistant/blocked-files.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { exactObject } from '../../shared/checks.ts'
import type { Gets } from '../../shared/messages.ts'
import { runsWithContent } from '../../shared/opened-content.ts'
import { FILE_NOT_PERMITTED, FILES_MAX_UPLOAD_FILES, type FilesUploadResult } from '../../shared/workspace-files.ts'
import { type LiveWindow, type Requests, safeFileName, unread, writeChosenFile } from '../core/index.ts'
import { assertRendererWorkspace } from '../gateway/index.ts'
import { type DesktopSession, sameIdentity } from '../identity/index.ts'
import type { SessionParts } from '../session/index.ts'
import type { BusinessFiles } from './business-files.ts'
import { type FilesService, FOLDER_DOWNLOAD } from './files-service.ts'
import type { GivenPaths } from './given-paths.ts'
import { fileItem, folderFor, listInput, localPaths, recordName, recordNames, searchInput, typedName } from './input.ts'
import { writeCopy } from './opened-copies.ts'
import { planUpload } from './upload-plan.ts'

/**
 * `given` has to outlive a single request, since one adds the paths that a later one uses. Copies
 * of opened files are written below `temporary`.
 */
interface FilesIpcServices {
  broker: Pick<SessionParts['broker'], 'active' | 'upToDateSession' | 'renewing'>
  files: FilesService
  dialogs: Pick<Dialogs, 'openFiles' | 'saveFile'>
  opener: Pick<Opener, 'path'>
  liveWindow: LiveWindow
  given: GivenPaths
  temporary: string
}

const MAXIMUM_PATHS = 5_000

/**
 * Makes the reader for a request without input. Only undefined passes; null and an empty object
 * are refused.
 */
const nothing = (sentence: string) => (value: unknown) => {
  if (value !== undefined) throw new Error(sentence)
}

/** Everything that the screens do with the files of the business. */
export const registerFilesIpc = (
  requests: Requests,
  { broker, files, dialogs, opener, liveWindow, given, temporary }: FilesIpcServices,
): void => {
  /** Runs `act` with the session that the request belongs to. */
  const handle = <K extends RequestKey, T = unknown>(
    key: K,
    act: (session: DesktopSession, input: T) => Promise<Gets<K>>,
    read: (value: unknown) => T = unread as (value: unknown) => T,
  ): void => {
    // `read` sees the input before there is a session. With the default, `unread`, the value goes
    // on to `act`, which checks it once the session is known, because some checks depend on the
    // kind of business.
    requests.handle(key, read, async input => {
      const session = await broker.upToDateSession()
      assertRendererWorkspace(session)
      return act(session, input)
    })
  }
  // Compares identities, not objects: a renewed token makes a new session object for the same
  // account, and that must not cancel anything.
  const assertStillActive = (session: DesktopSession, action: string): void => {
    if (!sameIdentity(session, broker.active))
      throw new Error(`The ${action} was cancelled because your session changed.`)
  }
  // Asked anew for each dialog, as the window may be gone by then; the dialog then has no owner.
  const owner = () => liveWindow() ?? undefined
  /** A Vyn POS business changes one after the other: what was done before a credential is refused isn't done again. */
  const inSteps = async <T>(
    session: DesktopSession,
    names: string[],
    change: (files: BusinessFiles, names: string[]) => Promise<T>,
  ): Promise<T[]> => {
    const done: T[] = []
    // For Vyn POS, the names a, b and c become the steps [a], [b] and [c]; elsewhere they stay one
    // step [a, b, c]. If the credential is refused at b, `renewing` repeats [b] alone.
    for (const step of session.backend === 'vyn' ? names.map(name => [name]) : [names]) {
      // Checked before each step, so a change of account stops the remaining ones. Steps already
      // done stay done.
      assertStillActive(session, 'change')
      done.push(await broker.renewing(session, current => change(files.changing(current), step)))
    }
    return done
  }

  handle('filesList', async (session, value) => {
    // Read outside `renewing`, so bad input fails before anything is sent and isn't read again on
    // a repetition.
    const input = listInput(session, value)
    return broker.renewing(session, current => files.of(current).list(input))
  })
  handle('filesSearch', async (session, value) => {
    const input = searchInput(value)
    return { items: await broker.renewing(session, current => files.of(current).search(input)) }
  })
  handle('filesCreateFolder', async (session, value) => {
    const input = exactObject(value, ['name', 'parent'], 'That folder is invalid.')
    const folder = { name: typedName(input.name, 'folder'), parent: folderFor(session, input.parent) }
    return { item: await broker.renewing(session, current => files.changing(current).createFolder(folder)) }
  })

  handle(
    'filesSelectFiles',
    async session => {
      const filters = [{ name: 'All files', extensions: ['*'] }]
      const paths = await dialogs.openFiles({ title: 'Upload files', multiple: true, filters }, owner())
      // The dialog may stay open for long. The session is checked before the paths are given, so
      // that a choice made for one account doesn't count for the next.
      assertStillActive(session, 'file selection')
      // A dismissed dialog gives an empty list. Of 5,001 files the first 5,000 remain, as a plan
      // for more would be refused.
      const picked = (paths ?? []).slice(0, MAXIMUM_PATHS)
      given.add(picked)
      return picked
    },
    nothing('This file request is not supported.'),
  )
  handle(
    'filesSelectFolder',
    async session => {
      const paths = await dialogs.openFiles({ title: 'Upload a folder', folders: true }, owner())
      assertStillActive(session, 'folder selection')
      // Gives the folder itself, not what lies in it; `filesPlanUpload` adds the files it finds
      // there.
      given.add(paths ?? [])
      return paths?.[0] ?? null
    },
    nothing('This folder request is not supported.'),
  )
  const UPLOAD_INVALID = 'That upload request is invalid.'
  handle('filesPlanUpload', async (session, value) => {
    const { paths } = exactObject(value, ['paths'], UPLOAD_INVALID)
    const plan = await planUpload(localPaths(paths, MAXIMUM_PATHS, given))
    assertStillActive(session, 'upload')
    // From here on exactly the listed files can be uploaded, which is why a folder has to be
    // planned first.
    given.add(plan.files.map(({ path }) => path))
    return plan
  })
  handle('filesUploadPaths', async (session, value) => {
    const input = exactObject(value, ['paths', 'folder', 'extract'], UPLOAD_INVALID)
    const paths = localPaths(input.paths, FILES_MAX_UPLOAD_FILES, given)
    const folder = folderFor(session, input.folder)
    // The default stands in for undefined only, so null is refused like any other value that is no
    // boolean.
    const { extract = false } = input
    if (typeof extract !== 'boolean') throw new Error(UPLOAD_INVALID)
    const result: FilesUploadResult = { items: [], skipped: [] }
    // One file after the other, each with its own `renewing`: a refused credential repeats that
    // file and not those before it. The check before stops the next file, the check after keeps
    // its result from a changed account.
    for (const path of paths) {
      assertStillActive(session, 'upload')
      const { items, skipped } = await broker.renewing(session, current =>
        files.upload(current, { path, folder, extract }),
      )
      assertStillActive(session, 'upload')
      result.items.push(...items)
      result.skipped.push(...skipped)
    }
    return result
  })

  handle('filesUnzip', async (session, value) => {
    const { item } = exactObject(value, ['item'], 'That archive is not available.')
    const archive = fileItem(session, item)
    return broker.renewing(session, current => files.changing(current).unzip(archive))
  })
  handle('filesMove', async (session, value) => {
    const { names, folder } = exactObject(value, ['names', 'folder'], 'That move is invalid.')
    const input = { names: recordNames(session, names), folder: folderFor(session, folder) }
    // The step's names replace the full list, while the target folder stays the same. Each step
    // answers with a list of its own, so the lists are flattened into one.
    const moved = await inSteps(session, input.names, (files, names) => files.move({ ...input, names }))
    return { items: moved.flat() }
  })
  handle('filesRename', async (session, value) => {
    const input = exactObject(value, ['name', 'fileName'], 'That rename is invalid.')
    const fileName = typedName(input.fileName, 'file')
    const name = recordName(session, input.name)
    return { item: await broker.renewing(session, current => files.changing(current).rename({ name, fileName })) }
  })
  handle('filesDelete', async (session, value) => {
    const { names } = exactObject(value, ['names'], 'That deletion is invalid.')
    await inSteps(session, recordNames(session, names), (files, names) => files.delete({ names }))
    return { ok: true as const }
  })

  // Shared by downloading and opening, which differ only in what they say about a folder.
  const itemOf = (session: DesktopSession, value: unknown, folderRefusal: string) => {
    const item = fileItem(session, exactObject(value, ['item'], 'That file is not available.').item)
    if (item.isFolder) throw new Error(folderRefusal)
    return item
  }
  handle('filesDownload', async (session, value) => {
    const item = itemOf(session, value, FOLDER_DOWNLOAD)
    const suggested = safeFileName(item.fileName, { otherwise: 'download' })
    // The extension comes with its dot, which the dialog's filter doesn't want: `a.txt` gives
    // `txt`. A name without one gets no filter at all.
    const extension = fileExtension(suggested).slice(1)
    const filters = extension === '' ? [] : [{ name: 'File', extensions: [extension] }]
    // Asks for the place before anything is fetched, so dismissing the dialog costs no request.
    const path = await dialogs.saveFile({ title: 'Save file', suggested, filters }, owner())
    if (!path) return false
    assertStillActive(session, 'download')
    const content = await broker.renewing(session, current => files.download(current, item))
    // The account may have changed during the download too, and nothing of it may be written then.
    assertStillActive(session, 'download')
    await writeChosenFile(path, content)
    return true
  })
  handle('filesOpen', async (session, value) => {
    const item = itemOf(session, value, 'Folders open inside Orvanta.')
    // Folder parts are dropped first, so `../../.profile` becomes `.profile` and the copy can't
    // land outside its own folder.
    const name = safeFileName(basename(item.fileName), { otherwise: 'file', everywhere: true })
    // Judges the cleaned name, since that is the one the copy will bear, and does so before the
    // download.
    if (runsWhenOpened(name)) throw new Error(FILE_NOT_PERMITTED)
    const content = await broker.renewing(session, current => files.download(current, item))
    assertStillActive(session, 'download')
    // A second look, now with the content: a page called `Terms` gives nothing away by its name.
    // It has to come before the copy is written and opened.
    if (runsWithContent(name, content)) throw new Error(FILE_NOT_PERMITTED)
    const failure = await opener.path(await writeCopy(temporary, name, content))
    // An empty text means that the file was opened; anything else is the reason why it wasn't.
    if (failure !== '') throw new Error(`Orvanta could not open ${name}: ${failure}`)
    return true as const
  })
}
