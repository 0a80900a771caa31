import { readdirSync, readFileSync } from 'node:fs'
import { basename, delimiter, join } from 'node:path'
import type { Environment } from '../system/programs.ts'

/** A program as its desktop file describes it. */
interface Program {
  name: string
  /** The name of the desktop file, which no other program has. */
  id: string
  windowClass: string
  executable: string
}

const SECTION = '[Desktop Entry]'

const readProgram = (path: string): Program | null => {
  const lines = readFileSync(path, 'utf8').split('\n')
  const begin = lines.findIndex(line => line.trim() === SECTION) + 1
  if (begin === 0) return null
  const after = lines.slice(begin)
  const end = after.findIndex(line => line.startsWith('['))
  const entries = (end < 0 ? after : after.slice(0, end)).flatMap(line => {
    const [, key, value] = /^([A-Za-z]+)\s*=\s*(.*?)\s*$/.exec(line) ?? []
    return key === undefined || value === undefined ? [] : [[key, value] as const]
  })
  const { Name: name = '', StartupWMClass: windowClass = '', Exec = '' } = Object.fromEntries(entries)
  const command = Exec.split(/\s+/).find(word => word !== 'env' && !word.includes('=')) ?? ''
  return name === ''
    ? null
    : { name, id: basename(path, '.desktop'), windowClass, executable: basename(command.replaceAll('"', '')) }
}

/** The installed programs, to which the classes of windows lead. The user's own folder comes first. */
export const readInstalledPrograms = (environment: Environment): Program[] => {
  const { HOME = '', XDG_DATA_HOME, XDG_DATA_DIRS } = environment
  const shared = (XDG_DATA_DIRS || '/usr/local/share:/usr/share').split(delimiter)
  const programs = new Map<string, Program>()
  for (const folder of [XDG_DATA_HOME || join(HOME, '.local/share'), ...shared]) {
    let files: string[]
    try {
      files = readdirSync(join(folder, 'applications'), { recursive: true, encoding: 'utf8' })
    } catch {
      continue // It has no programs.
    }
    for (const file of files) {
      if (!file.endsWith('.desktop') || programs.has(basename(file, '.desktop'))) continue
      try {
        const program = readProgram(join(folder, 'applications', file))
        if (program) programs.set(program.id, program)
      } catch {
        // Removed meanwhile, or a link to nowhere.
      }
    }
  }
  return [...programs.values()]
}

/** The program whose windows bear these names; a window without one speaks for itself. */
export const programOf = (
  programs: readonly Program[],
  windowClasses: readonly string[],
): Pick<Program, 'name' | 'id'> => {
  const classes = windowClasses.map(name => name.toLowerCase()).filter(name => name !== '')
  const isOne = (name: string) => classes.includes(name.toLowerCase())
  const found =
    programs.find(({ windowClass }) => isOne(windowClass)) ??
    programs.find(({ id }) => isOne(id) || isOne(id.split('.').at(-1) ?? '')) ??
    programs.find(({ executable }) => isOne(executable))
  const own = windowClasses.at(-1) || 'Unknown program'
  return found ?? { name: own, id: own }
}
