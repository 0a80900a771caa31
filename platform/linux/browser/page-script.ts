import { readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { Script } from 'node:vm'
import { errorText } from '../../../shared/failures.ts'
import type { PageSettings } from '../page-protocol.ts'

/** A bundle's text, once it is known to be a script: one that isn't would take everything beside it along. */
const readBundle = async (path: string): Promise<string> => {
  const text = await readFile(path, 'utf8')
  new Script(text, { filename: path })
  return text
}

export interface PageBundles {
  shell: string
  bridge: string | null
  /** What could not be used. The page then does without it. */
  failure?: { path: string; message: string }
}

const NO_SHELL = 'var orvantaShell = { start() {} }'

/** A page without its bridge still gets the shell, which keeps it inside its window. */
export const readPageBundles = async (
  applicationRoot: string,
  bridgePath: string | undefined,
): Promise<PageBundles> => {
  const bundles: PageBundles = { shell: NO_SHELL, bridge: null }
  const read = async (path: string, use: (text: string) => void) => {
    try {
      use(await readBundle(path))
    } catch (failure) {
      bundles.failure = { path, message: errorText(failure) }
    }
  }
  await Promise.all([
    read(join(applicationRoot, 'dist/bridge/shell.js'), text => {
      bundles.shell = text
    }),
    bridgePath === undefined
      ? undefined
      : read(bridgePath, text => {
          bundles.bridge = text
        }),
  ])
  return bundles
}

/** Both bundles in one function, so that nothing becomes a global of the page; strict, or a stack trace would lend it. */
export const pageScript = ({ shell, bridge }: PageBundles, settings: PageSettings): string => {
  const start = bridge === null ? 'null' : `shell => {\n${bridge}\norvantaBridge.start(shell)\n}`
  return `(() => {\n'use strict'\n${shell}\norvantaShell.start(${JSON.stringify(settings)}, ${start})\n})()`
}
