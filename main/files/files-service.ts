/*
 * Offers the file operations of a signed-in session and carries files between this computer and
 * its back end. `of` asserts the session and picks the back end, `PosFiles` for `vyn` and
 * `SiteFiles` for the rest; changes pass through `changing`, which first checks the right to
 * change documents. An upload settles name and permission before it touches the disk, then asserts
 * the session again before storing. The only state kept between calls is the record of partly
 * moved folders for each account.
 */
import { readFile, stat } from 'node:fs/promises'
import { basename } from 'node:path'
import { isBlockedFileName } from '../../shared/assistant/blocked-files.ts'
import { assertFileName, isZipFileName, storableName } from '../../shared/file-names.ts'
import {
  FILE_NOT_PERMITTED,
  FILES_MAX_UPLOAD_BYTES,
  type FilesUploadResult,
  mayChangeDocuments,
  type WorkspaceFileItem,
} from '../../shared/workspace-files.ts'
import { type ApiClient, unavailableScope } from '../gateway/index.ts'
import { type DesktopSession, ownerOf } from '../identity/index.ts'
import type { BusinessFiles } from './business-files.ts'
import { fileMimeType } from './file-types.ts'
import { PosFiles } from './pos-files.ts'
import { SiteFiles } from './site-files.ts'

export type FilesApi = Pick<
  ApiClient,
  'assertSession' | 'request' | 'createOnce' | 'uploadMultipart' | 'downloadFile' | 'vynDocuments'
>

const assertSize = (size: number): void => {
  if (size === 0) throw new Error('That file is empty.')
  if (size > FILES_MAX_UPLOAD_BYTES) throw new Error('Files may be at most 26 MB.')
}

const unreadable = (cause?: unknown) => new Error('Orvanta could not read this file.', { cause })

/** Looks at the size first: what is too large never comes into memory. */
const readLocalFile = async (path: string): Promise<Uint8Array<ArrayBuffer>> => {
  const reading = async <T>(work: Promise<T>): Promise<T> =>
    work.catch(failure => {
      throw unreadable(failure)
    })
  // Both disk calls go through `reading`, so their errors reach the user as one sentence, with the
  // original kept as `cause`.
  const found = await reading(stat(path))
  if (!found.isFile()) throw unreadable()
  assertSize(found.size)
  const content = await reading(readFile(path))
  // The file may have grown or been emptied since `stat`, so the bytes actually read are measured
  // again.
  assertSize(content.byteLength)
  return content
}

/** The files of whoever is signed in. The caller names the session that it has checked. */
export class FilesService {
  /** For each Vyn POS account, the documents of folders that were moved in part. */
  private readonly unfinished = new Map<string, Set<string>>()

  constructor(private readonly api: FilesApi) {}

  /** For reading. */
  of(session: DesktopSession): BusinessFiles {
    this.api.assertSession(session)
    if (session.backend !== 'vyn') return new SiteFiles(this.api)
    const account = ownerOf(session)
    // A new `PosFiles` is made on each call, so the set has to live here and be shared; otherwise
    // a later call would not know which folder moves were left half done.
    const unfinished = this.unfinished.get(account) ?? new Set()
    this.unfinished.set(account, unfinished)
    return new PosFiles(() => this.api.vynDocuments(session), unfinished)
  }

  /** For changes. */
  changing(session: DesktopSession): BusinessFiles {
    if (session.backend === 'vyn' && !mayChangeDocuments(session.vyn?.capabilities?.documents)) throw unavailableScope()
    return this.of(session)
  }

  async upload(
    session: DesktopSession,
    { path, folder, extract }: { path: string; folder: string; extract: boolean },
  ): Promise<FilesUploadResult> {
    const name = storableName(basename(path))
    assertFileName(name)
    if (isBlockedFileName(name)) throw new Error(FILE_NOT_PERMITTED)
    const files = this.changing(session)
    const content = await readLocalFile(path)
    // Reading may take a while, and the session may have changed meanwhile; the content must not
    // be stored under another one.
    this.api.assertSession(session)
    return files.store({
      name,
      mimeType: fileMimeType(name),
      content,
      folder,
      extract: extract && isZipFileName(name),
    })
  }

  async download(session: DesktopSession, item: WorkspaceFileItem): Promise<Uint8Array<ArrayBuffer>> {
    const files = this.of(session)
    if (item.isFolder) throw new Error(FOLDER_DOWNLOAD)
    return (await files.download(item)).content
  }
}

/**
 * Declared below the class that uses it, which works because `download` reads it only when called,
 * after the module has loaded.
 */
export const FOLDER_DOWNLOAD = 'Folders cannot be downloaded. Open the folder and download its files.'
