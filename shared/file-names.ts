// Names of files and paths of folders, as both back ends take them.

import { UNSUPPORTED_REQUEST } from './api-request.ts'
import { fileExtension } from './assistant/blocked-files.ts'
import { exactText, hasControlCharacters } from './plain-checks.ts'

/** Paths of a workspace begin with this folder; those of a Vyn POS business are relative to its root. */
export const FILES_ROOT_FOLDER = 'Home'
export const FILES_MAX_FOLDER_PATH = 1024
export const FILES_MAX_FILE_NAME = 255
const MAX_RECORD_NAME = 140

/** Such a name would lead to another folder. */
const isStep = (name: string) => name === '.' || name === '..'

export const isFolderPath = (value: unknown, root: 'relative' | 'home'): value is string => {
  if (value === '') return root === 'relative'
  const path = exactText(value, FILES_MAX_FOLDER_PATH)
  const names = path.split('/')
  return (
    !path.includes('\\') &&
    names.every(name => name !== '' && name === name.trim() && !isStep(name)) &&
    (root === 'relative' || names[0] === FILES_ROOT_FOLDER)
  )
}

export const isFileName = (value: unknown): value is string => {
  const name = exactText(value, FILES_MAX_FILE_NAME)
  return name !== '' && !isStep(name) && !/[/\\]/.test(name)
}

/** Under which name a file or folder of this computer can be stored; most keep their own. */
export const storableName = (name: string): string =>
  [...name]
    .map(character => (character === '\\' || hasControlCharacters(character) ? '-' : character))
    .join('')
    .trim() || '-'

/** How a workspace names a stored file. */
export const isFileRecordName = (value: unknown): value is string => {
  const name = exactText(value, MAX_RECORD_NAME)
  return name !== '' && !/[/\\]/.test(name)
}

/** A workspace names a folder by its path. */
export const isFileOrFolderRecordName = (value: unknown): value is string =>
  isFileRecordName(value) || (exactText(value, MAX_RECORD_NAME).includes('/') && isFolderPath(value, 'home'))

export function assertFolderPath(value: unknown, root: 'relative' | 'home'): asserts value is string {
  if (!isFolderPath(value, root)) throw new Error(UNSUPPORTED_REQUEST)
}

export function assertFileName(value: unknown): asserts value is string {
  if (!isFileName(value)) throw new Error(UNSUPPORTED_REQUEST)
}

export const joinFolder = (base: string, relative: string): string =>
  base === '' || relative === '' ? base + relative : `${base}/${relative}`

/** The last name of a path, and the path that leads to it. */
export const splitFolder = (path: string): { parent: string; name: string } => {
  const end = path.lastIndexOf('/')
  return { parent: path.slice(0, Math.max(end, 0)), name: path.slice(end + 1) }
}

/** "A/B" holds itself and "A/B/C", but not "A/BX". */
export const isWithinFolder = (path: string, folder: string): boolean =>
  path === folder || path.startsWith(`${folder}/`)

export const isZipFileName = (name: string): boolean => fileExtension(name) === '.zip'
