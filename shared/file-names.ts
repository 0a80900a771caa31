// Names of files and paths of folders, as both back ends take them.

import { UNSUPPORTED_REQUEST } from './api-request.ts'
import { exactText } from './checks.ts'

/** Paths of a workspace begin with this folder; those of a Vyn POS business are relative to its root. */
const FILES_ROOT_FOLDER = 'Home'
const FILES_MAX_FOLDER_PATH = 1024
const FILES_MAX_FILE_NAME = 255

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

export function assertFolderPath(value: unknown, root: 'relative' | 'home'): asserts value is string {
  if (!isFolderPath(value, root)) throw new Error(UNSUPPORTED_REQUEST)
}

export function assertFileName(value: unknown): asserts value is string {
  const name = exactText(value, FILES_MAX_FILE_NAME)
  if (name === '' || isStep(name) || /[/\\]/.test(name)) throw new Error(UNSUPPORTED_REQUEST)
}
