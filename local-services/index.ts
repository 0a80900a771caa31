// The back-end services on this machine, for development runs and for tests.
//
//   const services = await startServices()
//   spawn(process.execPath, ['dist/main/main.js'], { env: { ...process.env, ...services.environment } })
//   …
//   await services.stop()
//
// - `environment` is all that the application's main process needs: its connections to the services' names then arrive
//   here and trust the certificate. For a main process that runs in the caller's own process, `route()` does the same
//   and returns how to end it.
// - `browserFlags()` are the flags with which the page's browser reaches and trusts the services.
// - `switches` make things go wrong and tell what was asked (switches.ts); `switchAddress` offers them to other
//   processes, and to a browser the page that approves QR sign-ins.
// - `accounts`, `password` and `code` sign in.
//
// Run by itself (`node dist/local-services/index.js`) it prints the accounts and serves until it is stopped.

import { existsSync, realpathSync } from 'node:fs'
import { basename, delimiter, dirname, join } from 'node:path'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { mailFaults, spokenQuestions } from './assistant/index.ts'
import type { Book } from './business/book.ts'
import type { CreateBusiness } from './business/business.ts'
import { localDay } from './business/days.ts'
import { createBusiness } from './business/index.ts'
import { keyFingerprint, loadCertificate } from './certificate.ts'
import { createControl, createSwitches } from './control.ts'
import { LiveConnections } from './live-connections.ts'
import { people } from './people.ts'
import { routeConnections } from './preload.mjs'
import { startServer } from './server.ts'
import { SpeechModels } from './speech-models/index.ts'
import { createStage } from './stage.ts'
import type { Switches } from './switches.ts'
import { Releases } from './updates/index.ts'
import { World, type WorldOptions } from './world.ts'

export interface ServicesOptions extends WorldOptions {
  /** The same seed gives the same business. */
  seed: number
  /** The last day of its records, yyyy-MM-dd. */
  today: string
  /** Keeps this machine's certificate. */
  cacheFolder: string
  createBusiness: CreateBusiness
}

export interface Services {
  posSite: string
  /** The address of each workspace. */
  workspaces: string[]
  accounts: { email: string; username: string; about: string }[]
  password: string
  code: string
  /** The records of the business, which a reset makes anew. */
  readonly book: Book
  environment: Record<string, string>
  route(): () => void
  browserFlags(): string[]
  switches: Switches
  /** Newer versions of the application, for builds that trust its key. */
  releases: Releases
  switchAddress: string
  /** Says a text with one of the voices, as a recording for a microphone: 16 bits a sample, 24,000 a second. */
  record(text: string): Promise<Uint8Array>
  stop(): Promise<void>
}

/** The project's folder, found from the sources as well as from a build of them. */
const projectFolder = (): string => {
  let folder = dirname(fileURLToPath(import.meta.url))
  while (!existsSync(join(folder, 'local-services/preload.mjs'))) {
    if (folder === dirname(folder)) throw new Error('The local services run only inside the project')
    folder = dirname(folder)
  }
  return folder
}

export const startServices = async (given: Partial<ServicesOptions> = {}): Promise<Services> => {
  const project = projectFolder()
  const options: ServicesOptions = {
    posSite: 'https://pos.vyn.test',
    posApiPath: '/mobile-app/v1',
    enterpriseDomain: 'enterprise.vyn.test',
    workspaces: ['acme'],
    deviceTokenPrefix: 'ovd_',
    password: 'quiet-harbour-42',
    code: '246810',
    seed: 1,
    today: localDay(new Date()),
    cacheFolder: join(project, '.cache/local-services'),
    createBusiness,
    ...given,
  }
  const posHost = new URL(options.posSite).hostname
  const certificate = await loadCertificate(options.cacheFolder, [posHost, `*.${options.enterpriseDomain}`])

  const releases = new Releases(options.posSite)
  const speechModels = new SpeechModels(options.posSite, {
    maker: join(project, 'local-services/speech-models/build.mjs'),
    speaker: join(project, 'local-services/speech-models/speak.mjs'),
    folder: join(options.cacheFolder, 'speech-models'),
  })
  const newStage = () => createStage(new World(options, options.createBusiness(options)), releases, speechModels)
  let stage = newStage()
  const current = () => stage
  const live = new LiveConnections(current)
  const switches = createSwitches(
    current,
    () => live.breakOff(),
    () => {
      releases.clear()
      stage.pos.assistant.end()
      stage = newStage()
      live.breakOff()
    },
  )
  const server = await startServer(current, createControl(current, switches), live, certificate)

  const route = {
    port: server.tlsPort,
    names: [posHost, `.${options.enterpriseDomain}`],
    certificate: certificate.authority,
  }
  const switchAddress = `http://127.0.0.1:${server.switchPort}`
  const preload = pathToFileURL(join(project, 'local-services/preload.mjs')).href
  return {
    posSite: options.posSite,
    workspaces: options.workspaces.map(name => `https://${name}.${options.enterpriseDomain}`),
    accounts: people.map(({ email, username, about }) => ({ email, username, about })),
    password: options.password,
    code: options.code,
    get book() {
      return stage.world.business.book
    },
    environment: {
      NODE_OPTIONS: `${process.env.NODE_OPTIONS ?? ''} --import=${preload}`.trim(),
      ORVANTA_LOCAL_SERVICES: JSON.stringify(route),
      ORVANTA_LOCAL_SITE: options.posSite,
      ORVANTA_LOCAL_PAGES: switchAddress,
      PATH: [join(project, 'local-services/bin'), process.env.PATH].join(delimiter),
    },
    route: () => routeConnections(route),
    browserFlags: () => [
      `--host-resolver-rules=${[
        `MAP ${posHost}:443 127.0.0.1:${server.tlsPort}`,
        `MAP *.${options.enterpriseDomain}:443 127.0.0.1:${server.tlsPort}`,
      ].join(', ')}`,
      `--ignore-certificate-errors-spki-list=${keyFingerprint(certificate.cert)}`,
    ],
    switches,
    releases,
    switchAddress,
    record: text => speechModels.say('martin', text),
    stop: () => {
      stage.pos.assistant.end()
      speechModels.end()
      return server.stop()
    },
  }
}

/** What a person needs to know to sign in. */
const describe = (services: Services): string => {
  const { incomingPassword, outgoingPassword, deadServers } = mailFaults
  const width = Math.max(...services.accounts.map(({ email }) => email.length))
  return [
    'The back-end services run on this machine. Their businesses begin anew with each start, without what was entered',
    'before. Sign in with',
    ...services.accounts.map(({ email, about }) => `  ${email.padEnd(width)}  ${about}`),
    `  password ${services.password}, verification code ${services.code}`,
    `  Vyn POS: ${services.posSite}`,
    `  Vyn Enterprise: ${services.workspaces.join(', ')}`,
    `  Approve QR sign-ins at ${services.switchAddress}`,
    'Vyn AI connects to any mail server with any password, but for',
    `  the passwords ${incomingPassword} and ${outgoingPassword}, refused by the incoming and the outgoing server`,
    `  servers whose names begin with "${deadServers}", which are never reached`,
    'Vyn AI speaks, but understands no speech: whatever you say in a live conversation counts as the next of these',
    ...spokenQuestions.map(question => `  ${question}`),
    '  It has no avatar to show either; a conversation that asks for one goes on without.',
  ].join('\n')
}

const started = process.argv[1]
const own = fileURLToPath(import.meta.url)
// Bundled with another program, this is that program's file.
const isItself = basename(dirname(own)) === 'local-services'
if (isItself && started !== undefined && existsSync(started) && realpathSync(started) === own) {
  const services = await startServices()
  console.log(describe(services))
  process.send?.({ environment: services.environment, browserFlags: services.browserFlags() })
  const end = async () => {
    await services.stop()
    // The channel to the launcher would keep the process alive.
    if (process.connected) process.disconnect()
  }
  for (const event of ['SIGINT', 'SIGTERM', 'disconnect']) process.once(event, end)
}
