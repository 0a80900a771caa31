// For the tests of signing in: the service with scripted servers, a clock that is moved by hand, a vault in memory
// and a real session file.

import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import type { Facts, Vault } from '../../platform/index.ts'
import { fields } from '../../shared/checks.ts'
import type { DesktopConfig } from '../../shared/config.ts'
import { DESKTOP_API_PREFIX } from '../../shared/endpoint-policy.ts'
import { type HttpRequest, type HttpResponse, NoAnswerError, StateFile } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { answerWith, type ScriptedAnswer } from '../core/scripted-http.ts'
import type { DesktopSession } from '../identity/index.ts'
import { AuthService } from './auth-service.ts'
import { SecureStore } from './secure-store.ts'

export const POS = 'https://pos.vyn.test'
export const SITE = 'https://acme.enterprise.vyn.test'
/**
 * The base of the Vyn API in the bench's configuration, cut off again when a request is recorded.
 */
const API = `${POS}/mobile-app/v1`

export const MINUTE = 60_000
export const DAY = 24 * 60 * MINUTE

type Reply = ScriptedAnswer
/**
 * A reply is sent as it is, an Error is thrown as a failed request, and a function works out its
 * reply when the request comes.
 */
type Script = Reply | Error | ((request: HttpRequest) => Reply | Promise<Reply>)

export interface SentRequest {
  path: string
  headers: Record<string, string>
  body: ReturnType<typeof fields>
}

/** Answers each path by its replies in turn; the last one stays. A path without any is a mistake of the test. */
class ScriptedServers {
  readonly sent: SentRequest[] = []
  private readonly scripts = new Map<string, Script[]>()

  /**
   * Replaces whatever was scripted for the path, including replies not yet used.
   */
  on(path: string, ...replies: Script[]): void {
    this.scripts.set(path, replies)
  }

  to(path: string): SentRequest[] {
    return this.sent.filter(request => request.path === path)
  }

  readonly http = async (request: HttpRequest): Promise<HttpResponse> => {
    // Leaves the short names the scripts use: the address of the Vyn login becomes /auth/login,
    // and a device method of the site becomes its bare name, such as register_device.
    const path = request.url.replace(API, '').replace(SITE, '').replace(DESKTOP_API_PREFIX, '')
    const { headers: sentHeaders = {}, body: sentBody } = request
    // A text body is read as a form, as the site's login sends it; other bodies are taken as they
    // are.
    const form = typeof sentBody === 'string' ? Object.fromEntries(new URLSearchParams(sentBody)) : undefined
    // Recorded before a reply is looked up, so a refused or failing request can be checked too,
    // and a scripted function finds its own request last in the list.
    this.sent.push({ path, headers: sentHeaders, body: fields(form ?? sentBody) })
    const replies = this.scripts.get(path)
    // With replies A and B, the requests get A, B, B and so on: the list shrinks only while more
    // than one is left.
    const next = replies && replies.length > 1 ? replies.shift() : replies?.[0]
    if (!next) throw new Error(`The test expected no request to ${path}`)
    if (next instanceof Error) throw next
    return answerWith(typeof next === 'function' ? await next(request) : next)
  }
}

export const data = (value: unknown, status = 200): Reply => ({ status, body: { ok: true, data: value } })
export const refusal = (status: number, message = 'Refused.', code = 'REFUSED'): Reply => ({
  status,
  body: { ok: false, error: { code, message } },
})
/** A reply that stays away until the test opens the gate. */
export const gated = (reply: Reply) => {
  // The promise runs its callback at once, so this placeholder is replaced before anyone can call
  // it. The returned open looks the variable up when called.
  let open = () => {}
  const opened = new Promise<void>(resolve => {
    open = resolve
  })
  // The reply is a function and so can be scripted directly. All requests that reach it wait for
  // the same gate, and once that is open they are answered without delay.
  return { open: () => open(), reply: () => opened.then(() => reply) }
}
export const noAnswer = new NoAnswerError('timeout')

/**
 * uuid(1) ends in 000000000001; the fixed 4 and 8 give it the form of a version 4 id.
 */
const uuid = (number: number): string => `00000000-0000-4000-8000-${`${number}`.padStart(12, '0')}`

/** Each number gives another credential. */
export const tokens = (number: number, expiresIn = 3_600) => ({
  access_token: `access-${number}`,
  refresh_token: `refresh-${number}-`.padEnd(48, 'x'),
  session_id: uuid(number),
  device_id: uuid(900),
  expires_in: expiresIn,
  refresh_expires_in: 2_592_000,
  token_type: 'Bearer',
})

export const vynAccount = {
  user: {
    id: 42,
    business_id: 7,
    email: 'mara@acme.test',
    username: 'mara',
    display_name: 'Mara Lindqvist',
    roles: ['Owner'],
    permissions: ['sell.view', 'customer.view_own'],
    permitted_location_ids: [1, 2],
  },
  business: { id: 7, name: 'Acme', currency: { code: 'EUR' }, logo_url: null },
  locations: [{ id: 1, name: 'Harbour', code: 'HB' }],
  capabilities: { documents: 'read_write_all' },
}

export const siteAccount = {
  user: { id: 'mara@acme.test', email: 'mara@acme.test', fullName: 'Mara Lindqvist' },
  companies: [{ name: 'Acme', currency: 'EUR', abbr: null }],
  warehouses: [{ name: 'Harbour', company: 'Acme', is_group: 0 }],
  roles: ['System Manager'],
  permissions: ['dashboard', 'sales'],
  permission_projection_version: 5,
  currency: 'EUR',
  app_logo: null,
}

/**
 * Always 64 characters after the prefix: deviceToken(1) is ovd_, then 63 times d, then 1.
 */
export const deviceToken = (number: number): string => `ovd_${`${number}`.padStart(64, 'd')}`

interface AuthBenchOptions {
  facts?: Partial<Facts>
  config?: Partial<DesktopConfig>
}

/**
 * Builds a folder, clock, servers and vault of its own on each call, so benches do not affect each
 * other. The folder is removed when the test finishes, which is why this must be called inside a
 * running test.
 */
export const createAuthBench = async ({ facts, config }: AuthBenchOptions = {}) => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-sign-in-test-'))
  onTestFinished(() => rm(folder, { recursive: true }))
  const path = join(folder, 'data', 'orvanta-session.json')
  const clock = new ManualClock()
  const servers = new ScriptedServers()
  const logged: string[] = []
  const opened: URL[] = []
  // Keeps the message alone; the level and any details are dropped, so tests compare plain texts.
  const log = (_level: string, message: string) => void logged.push(message)
  // The vault reads this on each call. A test changes it midway to take encryption away or to lose
  // the key.
  const secrets = { available: true, key: 'first' }
  const vault: Vault = {
    available: async () => secrets.available,
    // With the key first, the text ab becomes first:6162. Hex has no colon, so decrypt can split
    // at the only one.
    encrypt: async text => Buffer.from(`${secrets.key}:${Buffer.from(text).toString('hex')}`),
    async decrypt(bytes) {
      const [key, text = ''] = Buffer.from(bytes).toString().split(':')
      if (key !== secrets.key) throw new Error('Wrong key')
      return Buffer.from(text, 'hex').toString()
    },
  }
  // Read when a page is opened and not when the service starts, so whenOpening also works on a
  // bench that is already running.
  let opening: () => Promise<void> = async () => {}

  /** A new start of the application over the same file. */
  const start = () => {
    // File, vault, clock and servers are shared between starts; what the store and the service
    // hold in memory begins anew.
    const store = new SecureStore({ file: new StateFile(path), vault, clock, log })
    const auth = new AuthService({
      store,
      clock,
      log,
      http: servers.http,
      opener: {
        url: url => {
          // The address is noted before the opener's outcome is known, so a failed opening is
          // listed too.
          opened.push(new URL(url))
          return opening()
        },
      },
      facts: { os: 'linux', osRelease: '6.1.0', hostName: 'desk', packaged: false, version: '1.2.3', ...facts },
      // The overrides come last and replace whole entries: a test that gives authProviders must
      // give all of them.
      config: () => ({
        environment: 'development',
        vynUrl: POS,
        vynApiUrl: API,
        authProviders: { erpnext: true, vyn: true, qr: true, google: true, apple: true },
        releaseChannel: 'development',
        version: '1.2.3',
        isMas: false,
        accountCreationOffered: true,
        ...config,
      }),
    })
    return { store, auth }
  }

  // Counts device registrations, so a second sign-in to the site gets deviceToken(2).
  let registered = 0
  // Call it while a registration is being answered: the device id is taken from the request
  // recorded last, and the expiry from the clock at that moment. Entries in more replace the usual
  // ones.
  const grant = (number: number, more: Record<string, unknown> = {}): Reply => ({
    body: {
      message: {
        ...siteAccount,
        site_url: SITE,
        token: deviceToken(number),
        token_type: 'Bearer',
        device_id: fields(servers.sent.at(-1)?.body.device).device_uuid,
        device_record: 'DEV-1',
        expires_at: clock.in(30 * DAY),
        ...more,
      },
    },
  })

  return {
    ...start(),
    start,
    path,
    clock,
    servers,
    logged,
    opened,
    secrets,
    grant,
    whenOpening(run: () => Promise<void>) {
      opening = run
    },
    readFile: async () => fields(JSON.parse(await readFile(path, 'utf8'))),
    // Makes no folders, so something must have been stored through the bench before.
    writeFile: (text: string) => writeFile(path, text),
    /** As with a full disk: nothing can be written until the answer is called. */
    async fillDisk() {
      // A folder in the place of the temporary file blocks a store that writes there first; the
      // returned function removes it again.
      await mkdir(`${path}.tmp`, { recursive: true })
      return () => rm(`${path}.tmp`, { recursive: true })
    },
    /** What the next start would find. */
    stored: (): Promise<DesktopSession | null> => start().store.restoreSession(),

    // Uses the auth of the bench through this, so call it on the bench and do not take it out by
    // destructuring. The logout is scripted as well, for tests that end the session later.
    async signInToVyn(): Promise<DesktopSession> {
      servers.on('/auth/login', data({ tokens: tokens(1) }))
      servers.on('/bootstrap', data(vynAccount))
      servers.on('/auth/logout', data({}))
      const outcome = await this.auth.login({ provider: 'vyn', username: ' mara ', password: 'secret' })
      if (outcome.kind !== 'authenticated') throw new Error('A session was expected')
      return outcome.session
    },

    /** The assistant's proof is the token set 1 unless `exchange` says otherwise. */
    async signInToSite(...exchange: Script[]): Promise<DesktopSession> {
      servers.on('/api/method/login', { headers: { 'set-cookie': 'sid=cookie-1; Path=/' } })
      // Scripted as a function because the grant has to repeat the device id of the request it
      // answers.
      servers.on('register_device', () => grant(++registered))
      servers.on('create_vyn_ai_exchange', () => ({
        body: { message: { assertion: 'a'.repeat(32), expires_at: clock.in(5 * MINUTE) } },
      }))
      servers.on('revoke_device', {})
      servers.on('/auth/logout', data({}))
      servers.on('/auth/enterprise/exchange', ...(exchange.length > 0 ? exchange : [data({ tokens: tokens(1) })]))
      // The slash at the end is part of the test: left in place, it would double the one before
      // api, and no script would match that path.
      const request = { provider: 'erpnext', username: 'mara@acme.test', password: 'secret', siteUrl: `${SITE}/` }
      const outcome = await this.auth.login(request)
      if (outcome.kind !== 'authenticated') throw new Error('A session was expected')
      return outcome.session
    },
  }
}
