import { type ChildProcess, spawn } from 'node:child_process'
import {
  mkdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statfsSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { basename, dirname, join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { setTimeout as pause } from 'node:timers/promises'
import { findProgram } from '../find-program.ts'
import { Connection } from './protocol.ts'

const names = ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable']

// What comes before the start doesn't yield: the browser begins before the application's own code is read, which holds
// up everything else for a tenth of a second.

export const findChromium = async (path: string): Promise<string> => {
  for (const name of names) {
    const file = findProgram(path, name)
    if (file !== null) return file
  }
  throw new Error('Orvanta needs the Chromium browser. Please install the package "chromium".')
}

// Without these the browser would draw a title bar of its own, and offer to keep passwords and addresses.
const preferences = {
  browser: { custom_chrome_frame: false },
  credentials_enable_service: false,
  profile: { password_manager_enabled: false },
  autofill: { profile_enabled: false, credit_card_enabled: false },
  translate: { enabled: false },
}

/** The browser changes this file later, so only a new profile gets it. */
export const createProfile = async (folder: string): Promise<void> => {
  const file = join(folder, 'Default/Preferences')
  mkdirSync(dirname(file), { recursive: true, mode: 0o700 })
  // A first start that was killed or found the disk full leaves an empty one.
  if (!statSync(file, { throwIfNoEntry: false })?.size) writeFileSync(file, JSON.stringify(preferences))
}

const pageRecords = [
  'Default/History',
  'Default/Favicons',
  'Default/Top Sites',
  'Default/Shortcuts',
  'Default/Network Action Predictor',
  'Default/Visited Links',
  'Default/Sessions',
  'Default/Sessions_Encrypted',
  'segmentation_platform',
]

/**
 * Removes what the browser notes of the pages that were shown: their addresses name records of the business. No setting
 * keeps it from all of that. Only while it doesn't run.
 */
export const forgetPages = (profile: string): void => {
  for (const name of pageRecords) {
    for (const ending of ['', '-journal', '-wal', '-shm']) {
      try {
        rmSync(join(profile, `${name}${ending}`), { recursive: true, force: true })
      } catch {
        // The next start or end tries it again. Nobody should be kept from working by it.
      }
    }
  }
}

/** A browser that didn't end by itself leaves its socket in the temporary folder. Only while it doesn't run. */
export const removeSocket = (profile: string): void => {
  try {
    const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')))
    if (/^(?:org|com)\.[\w.]+\.\w{6}$/.test(basename(folder))) rmSync(folder, { recursive: true, force: true })
  } catch {
    // There is none.
  }
}

/**
 * Tidying the temporary folder leaves a running browser its socket, but takes the link beside it by which the next window
 * knows that it is the right one. Without it that window would come from a second browser on the same files.
 */
export const mendSocket = (profile: string): void => {
  try {
    const folder = dirname(readlinkSync(join(profile, 'SingletonSocket')))
    symlinkSync(readlinkSync(join(profile, 'SingletonCookie')), join(folder, 'SingletonCookie'))
  } catch {
    // It is there, as nearly always.
  }
}

/**
 * The file systems that no other computer can reach, as the system numbers them: ext, XFS, Btrfs, F2FS, ZFS,
 * overlays and memory.
 */
const ownDisks = [0xef53, 0x58465342, 0x9123683e, 0xf2f52010, 0x2fc12fc1, 0x794c7630, 0x01021994]

/**
 * After a power failure the browser's lock is still there. Once the computer has another name, or the files were moved to
 * another computer, the browser would take the profile for one in use elsewhere, and never start. Only while it doesn't run.
 */
export const removeLock = (profile: string): void => {
  try {
    if (ownDisks.includes(statfsSync(profile).type)) rmSync(join(profile, 'SingletonLock'), { force: true })
  } catch {
    // There is no profile yet, or it can't be written, which the browser will tell.
  }
}

const ORPHAN_ENDING_MS = 3_000

/** Names the last browser that was started, which gets its own lock only a while later. */
const NOTE = 'process'

const isBrowserOf = (profile: string, id: number): boolean => {
  try {
    // After a power failure that may be any process by now.
    const command = readFileSync(`/proc/${id}/cmdline`, 'utf8').replaceAll('\0', ' ')
    return command.includes(`--user-data-dir=${profile} `)
  } catch {
    return false // It has ended.
  }
}

/** The browser that still uses this profile, or is about to, by its process; null when there is none. */
const browserOf = (profile: string): number | null => {
  const names = [
    // The browser's own lock names its computer and process.
    () => /-(\d+)$/.exec(readlinkSync(join(profile, 'SingletonLock')))?.[1],
    () => readFileSync(join(profile, NOTE), 'utf8'),
  ]
  for (const name of names) {
    try {
      const id = Number(name())
      if (isBrowserOf(profile, id)) return id
    } catch {
      // There is none.
    }
  }
  return null
}

export const noteBrowser = (profile: string, { pid }: ChildProcess): void => {
  try {
    writeFileSync(join(profile, NOTE), String(pid))
  } catch {
    // It matters only if the application is killed in the next moments.
  }
}

/**
 * Where the application was killed, its browser takes a moment to notice. A browser that started meanwhile would leave
 * its window to the ending one.
 */
export const endOrphan = async (profile: string): Promise<void> => {
  const end = Date.now() + ORPHAN_ENDING_MS
  for (let id = browserOf(profile); id !== null; id = browserOf(profile)) {
    if (Date.now() > end) {
      try {
        process.kill(id, 'SIGKILL')
      } catch {
        // It has ended this moment.
      }
    }
    await pause(20)
  }
}

// The browser calls its maker whatever its settings say; pictures may still come from the maker's file store.
const unreachable = [
  'MAP *.google.com ~NOTFOUND',
  'MAP *.googleapis.com ~NOTFOUND',
  'MAP *.orvanta ~NOTFOUND',
  'EXCLUDE storage.googleapis.com',
]

const HOST_RULES = '--host-resolver-rules='
const isHostRule = (flag: string) => flag.startsWith(HOST_RULES)

/** Everyone but root gets the browser's own sandbox; root cannot have it. */
export const chromiumFlags = (profile: string, userId: number | undefined, more: string[] = []): string[] => [
  `--user-data-dir=${profile}`,
  '--remote-debugging-pipe',
  '--class=orvanta',
  '--ozone-platform=x11',
  '--no-first-run',
  '--no-default-browser-check',
  '--disable-sync',
  '--disable-print-preview',
  '--disable-extensions',
  '--disable-component-update',
  '--disable-background-networking',
  '--disable-features=Translate,MediaRouter,OptimizationHints,GlobalMediaControls',
  '--password-store=basic',
  '--hide-crash-restore-bubble',
  '--autoplay-policy=no-user-gesture-required',
  // The browser obeys only one such flag.
  HOST_RULES + [...more.filter(isHostRule).map(flag => flag.slice(HOST_RULES.length)), ...unreachable].join(', '),
  // A proxy would find what shall not be found. What the page may have through one is fetched for it.
  '--no-proxy-server',
  // Hides the bar that would warn of the flag above. It weakens nothing.
  '--test-type',
  ...(userId === 0 ? ['--no-sandbox'] : []),
  ...more.filter(flag => !isHostRule(flag)),
]

export interface Chromium {
  readonly process: ChildProcess
  readonly connection: Connection
  /** Resolves to why it ended, as far as it said. */
  readonly ended: Promise<string>
}

/** It lives as long as the pipe: however this process ends, the browser ends with it. */
export const launchChromium = (
  program: string,
  flags: string[],
  environment: Readonly<Record<string, string | undefined>>,
): Chromium => {
  const child = spawn(program, flags, { env: environment, stdio: ['ignore', 'ignore', 'pipe', 'pipe', 'pipe'] })
  const connection = new Connection(child.stdio[3] as Writable, child.stdio[4] as Readable)
  let said = ''
  child.stderr?.on('data', (text: Buffer) => {
    said = `${said}${text}`.slice(-2000)
  })
  const ended = new Promise<string>(resolve => {
    const end = (reason: string) => {
      connection.end()
      resolve(reason)
    }
    child.once('error', failure => end(failure.message))
    child.once('exit', (code, signal) => end(code === 0 ? '' : `${signal ?? `exit code ${code}`}: ${said}`))
  })
  return { process: child, connection, ended }
}
