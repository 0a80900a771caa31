// Reads what the screens send about files. The session decides which names there can be.

import { UNSUPPORTED_REQUEST } from '../../shared/api-request.ts'
import { allDifferent, boundedPositiveInteger, exactObject, isNonBlankText, trimmed } from '../../shared/checks.ts'
import { FILES_MAX_BATCH_NAMES } from '../../shared/desktop-files.ts'
import {
  assertFolderPath,
  FILES_MAX_FILE_NAME,
  FILES_ROOT_FOLDER,
  isFileName,
  isFileOrFolderRecordName,
  isFolderPath,
} from '../../shared/file-names.ts'
import type { WorkspaceFileItem } from '../../shared/workspace-files.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { GivenPaths } from './given-paths.ts'

const FILE_NOT_AVAILABLE = 'That file is not available.'
const LONGEST_LOCAL_PATH = 4_096

/**
 * Undefined, null and the empty string all mean the root, which is the empty string for `vyn` and
 * `FILES_ROOT_FOLDER` otherwise. The root passes through the same assertion as a given folder, so
 * it must itself be a valid path of its style.
 */
export const folderFor = ({ backend }: DesktopSession, value: unknown): string => {
  const root = backend === 'vyn' ? '' : FILES_ROOT_FOLDER
  const folder = value === undefined || value === null || value === '' ? root : value
  assertFolderPath(folder, backend === 'vyn' ? 'relative' : 'home')
  return folder
}

export const recordName = ({ backend }: DesktopSession, value: unknown): string => {
  // The id of a document has the form of a path too.
  const isName = backend === 'vyn' ? isFolderPath(value, 'relative') : isFileOrFolderRecordName(value)
  if (!isName) throw new Error(UNSUPPORTED_REQUEST)
  return value as string
}

/**
 * Refuses the whole batch if one name is bad or repeated: `['a', 'a']` throws and is not shortened
 * to one. The sentence spells out 200 itself and does not follow the constant.
 */
export const recordNames = (session: DesktopSession, value: unknown): string[] => {
  if (!Array.isArray(value) || value.length === 0 || value.length > FILES_MAX_BATCH_NAMES)
    throw new Error('Choose between 1 and 200 files or folders.')
  const names = value.map(name => recordName(session, name))
  if (!allDifferent(names)) throw new Error('Choose each file or folder once.')
  return names
}

/** A name that the user typed. */
export const typedName = (value: unknown, what: 'file' | 'folder'): string => {
  const name = trimmed(value)
  if (!isFileName(name)) throw new Error(`Give the ${what} a name without slashes (up to 255 characters).`)
  return name
}

/** The item of a listing, as the screens hand it back. */
export const fileItem = (session: DesktopSession, value: unknown): WorkspaceFileItem => {
  const keys = ['name', 'fileName', 'isFolder', 'folder', 'fileSize', 'fileUrl', 'mimeType', 'modified']
  // The rest object holds what is left after the other keys, `name` above all, which leaves the
  // identifier `name` free for the checked value.
  const { fileName, isFolder, folder, fileSize, fileUrl, mimeType, modified, ...item } = exactObject(
    value,
    keys,
    FILE_NOT_AVAILABLE,
  )
  const name = recordName(session, item.name)
  // What identifies the file is strict and throws; what merely describes it is mended. A
  // `fileSize` of NaN becomes 0, a numeric `folder` becomes the empty string, and an `isFolder` of
  // 'true' becomes false. An absent `fileUrl` or unusable `mimeType` is left out as a key.
  if (!isNonBlankText(fileName, FILES_MAX_FILE_NAME)) throw new Error(FILE_NOT_AVAILABLE)
  if (fileUrl !== undefined && typeof fileUrl !== 'string') throw new Error(FILE_NOT_AVAILABLE)
  return {
    name,
    fileName,
    isFolder: isFolder === true,
    folder: typeof folder === 'string' ? folder : '',
    fileSize: Number.isFinite(fileSize) ? (fileSize as number) : 0,
    ...(fileUrl !== undefined && { fileUrl }),
    ...(typeof mimeType === 'string' && { mimeType }),
    modified: typeof modified === 'string' ? modified : null,
  }
}

export const localPaths = (value: unknown, maximum: number, given: GivenPaths): string[] => {
  if (!Array.isArray(value) || value.length === 0 || value.length > maximum)
    throw new Error(`Choose between 1 and ${maximum.toLocaleString('en-US')} files.`)
  // The type test comes first because the later ones need a string. `given.has` compares the exact
  // text, so another spelling of a given path, such as one with `..` in it, is not found.
  const isPath = (path: unknown) =>
    typeof path === 'string' &&
    path !== '' &&
    path.length <= LONGEST_LOCAL_PATH &&
    !path.includes('\0') &&
    given.has(path)
  // One path that fails refuses the whole list; none is silently dropped.
  if (!value.every(isPath)) throw new Error('That file path is not available.')
  return value
}

export const listInput = (session: DesktopSession, value: unknown) => {
  const sentence = 'That file listing request is invalid.'
  // No input at all asks for the first page of 100 in the root folder.
  const input = value === undefined ? {} : exactObject(value, ['folder', 'search', 'page', 'pageSize'], sentence)
  const { search, page = 1, pageSize = 100 } = input
  const folder = folderFor(session, input.folder)
  if (search !== undefined && !(typeof search === 'string' && search.length <= 140))
    throw new Error('That file search is too long.')
  // A result of 0 marks a number outside its range, which is unambiguous because pages and page
  // sizes start at 1. Too large a page size is thus refused, not lowered.
  const asked = { page: boundedPositiveInteger(page, 100_000), pageSize: boundedPositiveInteger(pageSize, 100) }
  if (asked.page === 0 || asked.pageSize === 0) throw new Error('That file listing page is invalid.')
  return { folder, search, ...asked }
}

/**
 * The text may be empty but not longer than 140 characters. A limit of 80 is refused here, whereas
 * `searchLimit` would lower it to 50.
 */
export const searchInput = (value: unknown) => {
  const sentence = 'That file search is invalid.'
  const { text, kind, limit = 20 } = exactObject(value, ['text', 'kind', 'limit'], sentence)
  if (typeof text !== 'string' || text.length > 140 || (kind !== 'file' && kind !== 'folder')) throw new Error(sentence)
  if (boundedPositiveInteger(limit, 50) === 0) throw new Error(sentence)
  return { text, kind, limit: limit as number } as const
}
