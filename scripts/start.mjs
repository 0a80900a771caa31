// `npm start`: sets up what is missing, builds what has changed and opens the application. Without a display it gets
// a virtual one; without addresses of its own it gets the back-end services on this machine.
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRunning, thisProcess } from './owner.mjs'
import { build, runProgram, runScript } from './run.mjs'
import { isFirstStart } from './running-application.mjs'
import { end, spawnBound, startSession } from './session.mjs'
import { findProgram, root, setUp } from './setup.mjs'
import { usual } from './temporary.mjs'

const keep = join(root, '.cache/session')
const note = join(keep, 'running.json')

/** The session of another start, which keeps other data: two keyrings over the same files would do harm. */
const findSession = () => {
  try {
    const { owner, env } = JSON.parse(readFileSync(note, 'utf8'))
    return isRunning(owner) && existsSync(env.XAUTHORITY ?? '/') ? env : null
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

/** What ends after the application, the latest first. */
const started = []

const start = async () => {
  if (!(await isFirstStart())) {
    console.log('Orvanta runs already. Its window has come to the front.')
    return 0
  }
  const display = !process.env.DISPLAY
  const bus = display || !(process.env.DBUS_SESSION_BUS_ADDRESS || existsSync(`/run/user/${process.getuid()}/bus`))
  const ownServices = Boolean(process.env.ORVANTA_VYN_URL || process.env.ORVANTA_VYN_API_URL)
  setUp({ application: true, display, session: bus, services: !ownServices, user: display })
  await build()

  const found = bus ? findSession() : null
  let env = { ...process.env, ...found }
  if (bus && !found) {
    const session = await startSession({ display, bus, keep })
    started.push(session.stop)
    env = session.env
    const { DISPLAY, XAUTHORITY, DBUS_SESSION_BUS_ADDRESS } = env
    const shared = { DISPLAY, XAUTHORITY, DBUS_SESSION_BUS_ADDRESS }
    writeFileSync(note, JSON.stringify({ owner: thisProcess(), env: shared }), { mode: 0o600 })
    started.push(async () => rmSync(note, { force: true }))
  }
  if (!ownServices) {
    const { services, environment } = await startServices(env)
    started.push(() => end(services))
    env = { ...env, ...environment }
  }
  if (display) console.log(`\n${howToWatch(env)}\n`)
  // On the user's own desktop other programs read what the application leaves for them.
  else env = { ...env, ...usual }
  return runProgram(process.execPath, ['dist/main/main.js', ...process.argv.slice(2)], {
    env,
    stdio: 'inherit',
    patience: 10_000,
  })
}

await runScript(async () => {
  try {
    return await start()
  } finally {
    for (const stopOne of started.reverse()) await stopOne()
  }
})
