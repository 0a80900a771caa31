// Makes a machine ready that has only Node.js and npm: the packages of npm and the system's programs.
// Nothing here may import a package, since there may be none yet.
import { spawnSync } from 'node:child_process'
import { accessSync, constants, existsSync, readFileSync } from 'node:fs'
import { delimiter, join, resolve } from 'node:path'
import { fileURLToPath } from 'node:url'

export const root = resolve(fileURLToPath(import.meta.url), '../..')

export const findProgram = (...names) => {
  for (const name of names) {
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      const path = join(folder, name)
      try {
        accessSync(path, constants.X_OK)
        return path
      } catch {
        // Not in this folder.
      }
    }
  }
  return null
}

const asRoot = process.getuid?.() === 0
const succeeds = (command, ...args) => spawnSync(command, args, { stdio: 'ignore' }).status === 0

const isThere = ({ programs = [], file, instead }) =>
  (file ? existsSync(file) : findProgram(...programs) !== null) || instead?.() === true

const browser = {
  programs: ['chromium', 'chromium-browser', 'google-chrome-stable', 'google-chrome', 'microsoft-edge-stable'],
  package: 'chromium',
}
/** Where the system lets nobody but root make namespaces, the browser needs this helper for its sandbox. */
const sandbox = {
  file: '/usr/lib/chromium/chrome-sandbox',
  package: 'chromium-sandbox',
  // Root runs it without a sandbox, and other makers' browsers bring their own helper.
  instead: () =>
    asRoot ||
    succeeds('unshare', '--map-root-user', '--net', 'true') ||
    (findProgram('chromium') === null && findProgram(...browser.programs) !== null),
}
const forSession = [
  { programs: ['dbus-daemon'], package: 'dbus' },
  { programs: ['gnome-keyring-daemon'], package: 'gnome-keyring' },
]
const forDisplay = [
  { programs: ['Xvfb'], package: 'xvfb' },
  { programs: ['openbox'], package: 'openbox' },
  { programs: ['xdg-open'], package: 'xdg-utils' },
]

/** The local services make the speech models that they offer. */
const forServices = [
  { programs: ['flite'], package: 'flite' },
  { programs: ['espeak-ng'], package: 'espeak-ng' },
  { programs: ['bzip2'], package: 'bzip2' },
]

/** A desktop brings its own file dialogs. */
const forUser = [{ programs: ['zenity'], package: 'zenity' }]
/** Play the desktop's services. */
const forTests = [{ file: '/usr/lib/python3/dist-packages/dbusmock/__init__.py', package: 'python3-dbusmock' }]

const run = (command, args) => {
  const { status, signal } = spawnSync(command, args, { cwd: root, stdio: ['ignore', 'inherit', 'inherit'] })
  // Ctrl+C has reached it as well.
  if (signal === 'SIGINT' || status === 130) throw new Error('Stopped.')
  return status === 0
}

const versions = path => {
  try {
    return JSON.parse(readFileSync(join(root, path), 'utf8')).packages
  } catch {
    return null
  }
}

/** npm leaves a list of what it installed. Each package of the lock file must be there, and each of the list on the disk. */
const packagesComplete = () => {
  const installed = versions('node_modules/.package-lock.json')
  return (
    installed !== null &&
    Object.entries(versions('package-lock.json')).every(
      ([path, wanted]) => path === '' || wanted.optional || installed[path]?.version === wanted.version,
    ) &&
    Object.keys(installed).every(path => existsSync(join(root, path, 'package.json')))
  )
}

const installPackages = () => {
  if (packagesComplete()) return
  console.log('Installing the packages of npm …')
  if (!run('npm', ['ci', '--include=dev', '--no-audit', '--no-fund']))
    throw new Error('npm could not install the packages.')
}

const installPrograms = wanted => {
  const missing = wanted.filter(needed => !isThere(needed)).map(found => found.package)
  if (missing.length === 0) return
  const install = ['apt-get', 'install', '-y', '--no-install-recommends', ...missing]
  const sudo = !asRoot && findProgram('sudo') ? 'sudo ' : ''
  const command = `${sudo}apt-get update && ${sudo}${install.join(' ')}`
  const maySudo = sudo !== '' && succeeds('sudo', '-n', 'true')
  if (!findProgram('apt-get')) throw new Error(`Please install these programs, then try again: ${missing.join(', ')}`)
  if (!asRoot && !maySudo)
    throw new Error(
      `Some programs are missing. Please run this${sudo ? '' : ' as root'}, then try again:\n\n  ${command}\n`,
    )
  console.log(`Installing ${missing.join(', ')} …`)
  const apt = args => {
    const quiet = ['env', 'DEBIAN_FRONTEND=noninteractive', ...args, '-qq']
    return asRoot ? run('env', quiet.slice(1)) : run('sudo', ['-n', ...quiet])
  }
  apt(['apt-get', 'update'])
  if (!apt(install)) throw new Error(`The programs could not be installed. The command was:\n\n  ${command}\n`)
}

/**
 * Installs the packages, and the programs of each need.
 * @param {{ application?: boolean, display?: boolean, session?: boolean, services?: boolean, user?: boolean, tests?: boolean }} needs
 */
export const setUp = ({ application, display, session, services, user, tests } = {}) => {
  installPrograms([
    ...(application ? [browser, sandbox] : []),
    ...(session ? forSession : []),
    ...(display ? forDisplay : []),
    ...(services ? forServices : []),
    ...(user ? forUser : []),
    ...(tests ? forTests : []),
  ])
  installPackages()
}
