// `npm start`: sets up what is missing, builds what has changed and opens the application. Without a display it gets
// a virtual one; without addresses of its own it gets the back-end services on this machine.
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { buildAll } from './build.mjs'
import { end, spawnBound, startSession } from './session.mjs'
import { findProgram, root, setUp } from './setup.mjs'

const keep = join(root, '.cache/session')
const note = join(keep, 'running.json')

/** The session of an application that runs already: a second start only brings its window forward. */
const findSession = () => {
  try {
    const { pid, env } = JSON.parse(readFileSync(note, 'utf8'))
    process.kill(pid, 0)
    return existsSync(env.XAUTHORITY ?? '/') ? env : null
  } catch {
    return null
  }
}

const howToWatch = ({ DISPLAY, XAUTHORITY }) =>
  [
    `There is no display here, so Orvanta runs on a virtual one (${DISPLAY}).`,
    `To use it,${findProgram('x11vnc') ? '' : ' install x11vnc,'} run this and connect a VNC viewer to localhost:5900:`,
    `  x11vnc -auth ${XAUTHORITY} -display ${DISPLAY} -localhost -nopw`,
    ...(findProgram('import')
      ? ['For a picture:', `  XAUTHORITY=${XAUTHORITY} import -display ${DISPLAY} -window root orvanta.png`]
      : []),
  ].join('\n')

const startServices = async env => {
  const services = spawnBound(process.execPath, ['dist/local-services/index.js'], {
    cwd: root,
    env,
    stdio: ['ignore', 'inherit', 'inherit', 'ipc'],
  })
  const { environment, browserFlags } = await new Promise((resolve, reject) => {
    services.once('message', resolve)
    services.once('error', reject)
    services.once('exit', code => reject(new Error(`The local services ended at once (${code}).`)))
  })
  return { services, environment: { ...environment, ORVANTA_BROWSER_FLAGS: JSON.stringify(browserFlags) } }
}

const started = []
let application = null
let stopping = false
const stop = () => {
  stopping = true
  // A second Ctrl+C doesn't wait.
  if (application) end(application, application.killed ? 0 : 10_000)
}
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP']) process.on(signal, stop)

try {
  const display = !process.env.DISPLAY
  const bus = display || !(process.env.DBUS_SESSION_BUS_ADDRESS || existsSync(`/run/user/${process.getuid()}/bus`))
  const ownServices = Boolean(process.env.ORVANTA_VYN_URL || process.env.ORVANTA_VYN_API_URL)
  setUp({ display, session: bus, services: !ownServices, user: display })
  await buildAll()

  const found = bus ? findSession() : null
  let env = { ...process.env, ...found }
  if (bus && !found) {
    const session = await startSession({ display, bus, keep })
    started.push(session.stop)
    env = session.env
    const { DISPLAY, XAUTHORITY, DBUS_SESSION_BUS_ADDRESS } = env
    const shared = { DISPLAY, XAUTHORITY, DBUS_SESSION_BUS_ADDRESS }
    writeFileSync(note, JSON.stringify({ pid: process.pid, env: shared }), { mode: 0o600 })
    started.push(async () => rmSync(note, { force: true }))
  }
  if (!found && !ownServices) {
    const { services, environment } = await startServices(env)
    started.push(() => end(services))
    env = { ...env, ...environment }
  }
  if (display) console.log(`\n${howToWatch(env)}\n`)
  if (!stopping) {
    application = spawnBound(process.execPath, ['dist/main/main.js', ...process.argv.slice(2)], {
      cwd: root,
      env,
      stdio: 'inherit',
    })
    const code = await new Promise(resolve => application.once('exit', resolve))
    process.exitCode = code ?? 1
  }
} catch (failure) {
  console.error(failure.message)
  process.exitCode = 1
} finally {
  for (const stopOne of started.reverse()) await stopOne()
}
