/*
 * Opens addresses and paths with `xdg-open` and shows files in the file manager over the session
 * bus. `open` turns the outcome into a sentence, empty for success; `path` returns that sentence,
 * while `url` and `reveal` throw it.
 */
import { access } from 'node:fs/promises'
import { dirname, resolve } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Opener } from '../../index.ts'
import { readOpenable } from '../../openable.ts'
import type { Bus } from './bus.ts'
import { isMissing, type Programs } from './programs.ts'

/** The opener may run as long as the program that it opened; only a failure comes soon. */
const PATIENCE = 2_000

const failures: Record<number, string> = {
  2: 'The file does not exist.',
  3: 'No program on this computer opens it.',
  4: 'The program that opens it failed.',
}

const FILE_MANAGER = {
  name: 'org.freedesktop.FileManager1',
  path: '/org/freedesktop/FileManager1',
  interface: 'org.freedesktop.FileManager1',
}

export const createOpener = (programs: Programs, session: Bus): Opener => {
  const open = async (target: string): Promise<string> => {
    try {
      const code = await programs.launch('xdg-open', [target], PATIENCE)
      // Null, still running after the patience, counts as opened just like 0. Code 3 gives its own
      // sentence, and a code without one, such as 1, the general sentence.
      return code ? (failures[code] ?? 'It could not be opened.') : ''
    } catch (failure) {
      if (isMissing(failure)) return 'This computer has no xdg-open to open it with.'
      throw failure
    }
  }
  return {
    async url(url) {
      const failure = await open(readOpenable(url))
      if (failure) throw new Error(failure)
    },
    async path(path) {
      // An absolute path starts with a slash, so `xdg-open` can't take a file named `-x` for an
      // option.
      const absolute = resolve(path)
      try {
        await access(absolute)
      } catch {
        return 'The file does not exist.'
      }
      return open(absolute)
    },
    async reveal(path) {
      const absolute = resolve(path)
      try {
        await session.call(FILE_MANAGER, 'ShowItems', 'ass', [[pathToFileURL(absolute).href], ''])
      } catch {
        // No file manager offers this, so it opens the folder.
        const failure = await open(dirname(absolute))
        if (failure) throw new Error(failure)
      }
    },
  }
}
