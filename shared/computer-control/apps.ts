import { compact, exactText, isRecord } from '../plain-checks.ts'

/** A program that the assistant may use. The name is what the person sees and what tells the entries apart. */
export interface AllowedApp {
  name: string
  /** On macOS. */
  bundle_id?: string
  /** The program's path or file name elsewhere. */
  executable?: string
}

export interface RunningApp {
  name: string
  /** The bundle identifier on macOS, the program's path or file name elsewhere. */
  id: string | null
  frontmost: boolean
}

const MAX_NAME = 120
const MAX_PATH = 1_024

/** Stands for every program, in questions of our own alone: nobody can allow it. */
export const ANY_APP: AllowedApp = { name: '*' }

/**
 * Equal keys mean the same program. Case, the way words are joined and the ending of a program's file don't count;
 * every other sign does, since it may tell two programs apart.
 */
export const appKey = (name: string): string =>
  name
    .normalize('NFKC')
    .toLowerCase()
    .replace(/[\p{Cc}\p{Cf}]/gu, '')
    .replace(/[\s_-]+/g, ' ')
    .trim()
    .replace(/\.(exe|app)$/, '')
    .trim()

const fileKey = (path: string): string => appKey(path.split(/[/\\]/).at(-1) ?? '')

/** Here the person is asked. Whoever could act in it would answer for them. */
export const isOurs = (program: string): boolean => fileKey(program) === 'orvanta'

export const normalizeAllowedApp = (value: unknown): AllowedApp | null => {
  if (!isRecord(value)) return null
  const name = typeof value.name === 'string' ? exactText(value.name.trim(), MAX_NAME) : ''
  const executable = exactText(value.executable, MAX_PATH)
  if (appKey(name) === '' || name === ANY_APP.name || [name, executable].some(isOurs)) return null
  return compact({
    name,
    bundle_id: exactText(value.bundle_id, MAX_PATH) || undefined,
    executable: executable || undefined,
  })
}

export const findAllowedApp = (apps: readonly AllowedApp[], name: string): AllowedApp | null =>
  apps.find(app => appKey(app.name) === appKey(name)) ?? null

/** Whether an entry of the list means this running program. */
export const allowsApp = ({ name, bundle_id, executable }: AllowedApp, app: Omit<RunningApp, 'frontmost'>): boolean => {
  if (name === ANY_APP.name || appKey(name) === appKey(app.name)) return true
  if (app.id === null) return false
  if (bundle_id !== undefined && bundle_id.toLowerCase() === app.id.toLowerCase()) return true
  return executable !== undefined && fileKey(executable) !== '' && fileKey(executable) === fileKey(app.id)
}
