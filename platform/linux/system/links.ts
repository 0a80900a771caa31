import { mkdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { errorText } from '../../../shared/failures.ts'
import type { Report } from '../../quit-order.ts'
import type { Programs } from './programs.ts'

const FILE = 'orvanta.desktop'
const PATIENCE = 10_000

interface LinkOptions {
  /** The user's data folder, which holds `applications/`. */
  data: string
  /** The program and the arguments that start the application. */
  command: readonly string[]
  icon: string
  programs: Programs
  report: Report
}

/** Quoted only where it must be: `xdg-open` does not understand quotes, desktops do. */
const quote = (word: string): string => {
  const plain = word.replaceAll('%', '%%')
  if (/^[\w@%+=:,./-]+$/.test(plain)) return plain
  return `"${plain.replace(/["`$\\]/g, '\\$&')}"`.replaceAll('\\', '\\\\')
}

const entry = (scheme: string, { command, icon }: LinkOptions): string =>
  [
    '[Desktop Entry]',
    'Type=Application',
    'Name=Orvanta',
    `Exec=${command.map(quote).join(' ')} %u`,
    `Icon=${icon.replaceAll('\\', '\\\\')}`,
    'Terminal=false',
    'Categories=Office;',
    'StartupWMClass=orvanta',
    `MimeType=x-scheme-handler/${scheme};`,
    '',
  ].join('\n')

/** Resolves once the entry stands; the desktop learns of it meanwhile. An entry that is up to date costs one read. */
export const registerLinks = async (scheme: string, options: LinkOptions): Promise<void> => {
  const { programs, report } = options
  const folder = join(options.data, 'applications')
  const path = join(folder, FILE)
  const wanted = entry(scheme, options)
  const failed = (failure: unknown) =>
    report('warn', 'Links to the application could not be registered', { error: errorText(failure) })
  try {
    const present = await readFile(path, 'utf8').catch(() => '') // Missing or unreadable: write it anew.
    if (present === wanted) return
    await mkdir(folder, { recursive: true })
    await writeFile(path, wanted)
    // It must finish even if the application ends meanwhile: the next start finds the entry and does nothing more.
    programs.launch('xdg-mime', ['default', FILE, `x-scheme-handler/${scheme}`], PATIENCE).then(code => {
      if (code) failed(`xdg-mime ended with ${code}`)
    }, failed)
  } catch (failure) {
    failed(failure)
  }
}
