// A desktop session of its own: a virtual display with a window manager, a message bus and an unlocked keyring.
import { spawn, spawnSync } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { findProgram } from './setup.mjs'

/**
 * Starts a program that ends with this one, even when this one is killed.
 * @returns {import('node:child_process').ChildProcess}
 */
export const spawnBound = (command, args, options = {}) => {
  const bound = findProgram('setpriv') ? ['setpriv', '--pdeathsig', 'TERM', command] : [command]
  // In a group of its own: Ctrl+C reaches this program alone, which then ends the others in order.
  return spawn(bound[0], [...bound.slice(1), ...args], { detached: true, ...options })
}

/** Ends a program and waits for it; one that doesn't listen is killed. */
export const end = async (child, patience = 5000) => {
  if (child.exitCode !== null || child.signalCode !== null) return
  const ended = new Promise(resolve => child.once('exit', resolve))
  child.kill('SIGTERM')
  const timer = setTimeout(() => child.kill('SIGKILL'), patience)
  await ended
  clearTimeout(timer)
}

const firstLine = (child, stream, what) =>
  new Promise((resolve, reject) => {
    let text = ''
    stream.on('data', data => {
      text += data
      if (text.includes('\n')) resolve(text.slice(0, text.indexOf('\n')))
    })
    child.once('error', reject)
    child.once('exit', code => reject(new Error(`${what} ended at once (${code}).`)))
  })

/** Lets in only who can read the file. Any address and any display match: its number isn't known yet. */
const writeAuthority = path => {
  const field = bytes => Buffer.concat([Buffer.from([bytes.length >> 8, bytes.length & 255]), bytes])
  const anyAddress = Buffer.from([255, 255])
  const parts = [Buffer.alloc(0), Buffer.alloc(0), Buffer.from('MIT-MAGIC-COOKIE-1'), randomBytes(16)]
  writeFileSync(path, Buffer.concat([anyAddress, ...parts.map(field)]), { mode: 0o600 })
}

const startDisplay = async (folder, started) => {
  const authority = join(folder, 'Xauthority')
  writeAuthority(authority)
  const server = spawnBound(
    'Xvfb',
    ['-displayfd', '3', '-screen', '0', '1600x1000x24', '-nolisten', 'tcp', '-auth', authority],
    { stdio: ['ignore', 'ignore', 'ignore', 'pipe'] },
  )
  started.push(server)
  const number = await firstLine(server, server.stdio[3], 'The virtual display')
  return { DISPLAY: `:${number}`, XAUTHORITY: authority, WAYLAND_DISPLAY: undefined, XDG_SESSION_TYPE: 'x11' }
}

/** Comes after the display, which the programs that the bus starts must see. */
const startBus = async (env, started) => {
  const address = `--address=unix:tmpdir=${tmpdir()}`
  const bus = spawnBound('dbus-daemon', ['--session', '--nofork', '--print-address', address], {
    env,
    stdio: ['ignore', 'pipe', 'ignore'],
  })
  started.push(bus)
  return { DBUS_SESSION_BUS_ADDRESS: await firstLine(bus, bus.stdout, 'The message bus') }
}

/** The keyring's password is made up once and kept beside it, so that a later session can read what this one stored. */
const startKeyring = async (folder, runtime, env, started) => {
  const secret = join(folder, 'keyring-password')
  if (!existsSync(secret)) writeFileSync(secret, randomBytes(18).toString('base64url'), { mode: 0o600 })
  const keyring = spawnBound('gnome-keyring-daemon', ['--foreground', '--unlock', '--components=secrets'], {
    env: { ...env, XDG_DATA_HOME: folder, XDG_RUNTIME_DIR: runtime },
    stdio: ['pipe', 'ignore', 'ignore'],
  })
  started.push(keyring)
  keyring.stdin.end(readFileSync(secret))
  const question = [
    '--session',
    '--print-reply',
    '--dest=org.freedesktop.DBus',
    '/',
    'org.freedesktop.DBus.GetNameOwner',
  ]
  const isThere = () =>
    spawnSync('dbus-send', [...question, 'string:org.freedesktop.secrets'], { env, stdio: 'ignore' }).status === 0
  for (let tries = 0; !isThere(); tries++) {
    if (tries === 200) throw new Error('The keyring did not start.')
    await wait(50)
  }
}

/**
 * @param {{ display: boolean, bus: boolean, keep?: string }} wanted `keep` names the folder in which the keyring
 *   outlives the session.
 * @returns {Promise<{ env: NodeJS.ProcessEnv, stop(): Promise<void> }>}
 */
export const startSession = async ({ display, bus, keep }) => {
  const folder = mkdtempSync(join(tmpdir(), 'orvanta-run-'))
  if (keep) mkdirSync(keep, { recursive: true, mode: 0o700 })
  const started = []
  const stop = async () => {
    for (const child of started.reverse()) await end(child, 2000)
    rmSync(folder, { recursive: true, force: true })
  }
  const env = { ...process.env }
  try {
    if (display) Object.assign(env, await startDisplay(folder, started))
    if (bus) {
      Object.assign(env, await startBus(env, started))
      await startKeyring(keep ?? folder, folder, env, started)
    }
    if (display) started.push(spawnBound('openbox', [], { env, stdio: 'ignore' }))
    return { env, stop }
  } catch (failure) {
    await stop()
    throw failure
  }
}

/**
 * @template T
 * @param {(env: NodeJS.ProcessEnv) => Promise<T>} work
 */
export const onDesktop = async work => {
  const session = await startSession({ display: true, bus: true })
  try {
    return await work(session.env)
  } finally {
    await session.stop()
  }
}
