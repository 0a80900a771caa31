// The whole way from a request of the page to the services of this machine and back, across starts of the application.

import { mkdtemp, readFile, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import type { WindowOptions } from '../../platform/index.ts'
import { createMemoryPlatform, type MemoryPlatform } from '../../platform/memory/index.ts'
import { channels, type RequestKey } from '../../shared/channels.ts'
import type { Gets } from '../../shared/messages.ts'
import { createVynAiService } from '../assistant/index.ts'
import { createConfigReader } from '../core/config.ts'
import { createHttp, type Http, NoAnswerError, StateFile } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { RequestRegistry } from '../core/requests.ts'
import { ApiClient, DashboardCache } from '../gateway/index.ts'
import { RealtimeService } from '../realtime/index.ts'
import { AuthService, SecureStore } from '../sign-in/index.ts'
import { registerIpc } from './register.ts'

const MINUTE = 60_000
const DAY = 24 * 60 * MINUTE

/**
 * One set of services serves the whole module, while the folder, the vault and the application's
 * files are made anew for each test.
 */
const services = await startRoutedServices()
let folder: string
let platform: MemoryPlatform

beforeEach(async () => {
  // Faults and recorded requests would otherwise reach the next test, and the exact status lists
  // that `answersTo` is compared with would no longer hold.
  services.switches.reset()
  folder = await mkdtemp(join(tmpdir(), 'orvanta-session-test-'))
  const environment = { ORVANTA_AUTH_PROVIDERS: 'vyn,qr,google' }
  // Made once per test and not per start: the vault has to be the same one when a later start
  // reads what an earlier one encrypted.
  platform = createMemoryPlatform({ facts: { userData: folder, environment } })
  // Only the date stands still. Real timers go on, since the requests over the network and
  // `expect.poll` need them; the application's own waits hang on the `ManualClock`.
  vi.useFakeTimers({ toFake: ['Date'] })
})
/** Ends the start that runs. Left alone it would be refused once the next one signs out, and sign out itself. */
let end = async () => {}
afterEach(async () => {
  // Before the folder goes, so that a running start has finished storing its session there.
  await end()
  vi.useRealTimers()
  await rm(folder, { recursive: true, maxRetries: 5 })
})

/** A start of the application over the same files, with its page, after the end of the one before. */
const start = async () => {
  await end()
  const { facts, network, vault, opener, windows } = platform
  // Taken from the faked date, so a start after `vi.setSystemTime` begins at the later time.
  const clock = new ManualClock(Date.now())
  const log = () => {}
  const config = createConfigReader(facts)
  let ended = false
  const send = createHttp()
  /** A process that has ended hears of no answer, and stores none. */
  const http: Http = async request => {
    const answer = await send(request)
    // Looked at after the answer and not before sending: the services have done what was asked,
    // and only the application doesn't learn of it.
    if (ended) throw new NoAnswerError('aborted')
    return answer
  }
  const window = windows.open({} as WindowOptions)
  const liveWindow = () => window
  const file = (name: string) => new StateFile(join(folder, name))
  const store = new SecureStore({ file: file('orvanta-session.json'), vault, clock, log })
  const auth = new AuthService({ store, config, http, clock, log, facts, opener })
  const requests = new RequestRegistry(liveWindow)
  const vynApiUrl = () => config().vynApiUrl
  const realtime = new RealtimeService(liveWindow, vynApiUrl(), { http, clock, log, network })
  const { access, broker } = registerIpc(requests, {
    auth,
    api: new ApiClient({ http, clock, log, vynApiUrl }),
    realtime,
    vynAi: createVynAiService({ http, clock, log, vynApiUrl }),
    dashboardCache: new DashboardCache({ file: file('orvanta-dashboard-cache.json'), vault, clock, log }),
    liveWindow,
    config,
    clock,
    log,
  })
  // The order counts. `broker.close()` waits for cleanups and for a credential that is being
  // replaced; were `ended` set first, the answer with the new credential would be thrown away and
  // the next start would find the dead one.
  end = async () => {
    realtime.disconnect()
    await broker.close()
    ended = true
  }
  requests.attach(window)
  await window.load('about:blank')
  const { shell } = platform.browser.page(window)
  // A first sign-in sends neither event, because the page gets the session as its answer. The
  // lists the tests compare therefore hold only what came later.
  const events: string[] = []
  for (const key of ['sessionUpdated', 'sessionExpired'] as const) shell.listen(channels[key], () => events.push(key))
  const ask = <K extends RequestKey>(key: K, value?: unknown) => shell.request(channels[key], value) as Promise<Gets<K>>
  const signIn = async (provider: string, username = 'mara@acme.test') => {
    const siteUrl = services.workspaces[0]
    const result = await ask('sessionLogin', { provider, username, password: services.password, siteUrl })
    // An account with a second factor answers with a challenge instead, so the test of codes asks
    // for `sessionLogin` itself.
    if (result.kind !== 'authenticated') throw new Error('A session was expected')
    return result.session
  }
  /** Time passes here and at the services. */
  const pass = async (milliseconds: number) => {
    // The date moves first, as a timer that fires in `clock.pass` sends requests to services that
    // must be at the new time already. It also has to be read before the clock moves: afterwards,
    // 55 minutes would put the services 110 ahead.
    vi.setSystemTime(clock.now() + milliseconds)
    await clock.pass(milliseconds)
  }
  return { access, ask, auth, events, pass, signIn }
}

const storedKeys = async () => Object.keys(JSON.parse(await readFile(join(folder, 'orvanta-session.json'), 'utf8')))
/**
 * The statuses in the order of the requests, with null for one that is still unanswered.
 */
const answersTo = (route: string) =>
  services.switches.requests().flatMap(({ path, status }) => (path.endsWith(route) ? [status] : []))
const api = '/api/method/orvanta.desktop_api.'
const read = { method: 'GET', path: `${api}product_options` }

// Each row gives the time after which a renewal is due and the routes that signing out must reach.
// A workspace has two of them, as the assistant's session ends separately.
it.each([
  ['vyn', 55 * MINUTE, ['/auth/logout']],
  ['erpnext', 23 * DAY, ['/auth/logout', 'revoke_device']],
])('stays signed in to %s across starts and renewals, until signing out', async (provider, due, revocations) => {
  const first = await start()
  expect(await first.ask('sessionRestore')).toBeNull()
  const session = await first.signIn(provider)
  expect(session.vynAiAvailable).toBe(true)
  expect(await storedKeys()).toEqual(['deviceId', 'encryptedSession'])

  const second = await start()
  expect(await second.ask('sessionRestore')).toEqual(session)
  const { token } = second.access.currentSession() ?? {}
  // The broker waits a day at most and then plans anew. So 23 days pass in 23 steps, and 55
  // minutes in a single one.
  for (let left = due; left > 0; left -= DAY) await second.pass(Math.min(left, DAY))
  // The timer starts the renewal without waiting for it, and it goes over the real network.
  await expect.poll(() => second.access.currentSession()?.token).not.toBe(token)
  expect(second.events).toContain('sessionUpdated')

  const third = await start()
  // The token has changed since, but what the page is shown of the session has not.
  expect(await third.ask('sessionRestore')).toEqual(session)
  await third.ask('apiRequest', read)
  await third.ask('sessionLogout')
  // Exactly one answer for each route: a second revocation, or one refused for an old credential,
  // would make a list differ from `[200]`.
  expect(revocations.map(answersTo)).toEqual(revocations.map(() => [200]))
  expect(await storedKeys()).toEqual(['deviceId'])
  expect(await (await start()).ask('sessionRestore')).toBeNull()
})

// With `access` a renewal is still possible, so the read is sent again and succeeds. With `all`
// nothing is left to renew with, and the session ends.
it.each([
  ['vyn', 'access', ['sessionUpdated']],
  ['vyn', 'all', ['sessionExpired']],
  ['erpnext', 'all', ['sessionExpired']],
] as const)('meets a refused credential of %s (%s)', async (provider, which, events) => {
  const running = await start()
  await running.signIn(provider)
  services.switches.endTokens('mara', which)
  const answer = running.ask('apiRequest', read)
  if (which === 'access') await answer
  else await expect(answer).rejects.toThrow('Your Orvanta session has expired. Please sign in again.')
  expect(running.events).toEqual(events)
  expect((await storedKeys()).includes('encryptedSession')).toBe(which === 'access')
})

it('saves at the POS with the new credential where the account could not be read after the renewal', async () => {
  const running = await start()
  await running.signIn('vyn')
  services.switches.fault({ path: '/bootstrap', status: 503 })
  await running.pass(55 * MINUTE)
  // The 200 belongs to the sign-in, the 503 to the reading after the renewal.
  await expect.poll(() => answersTo('/bootstrap')).toEqual([200, 503])
  const body = { kind: 'supplier', name: '1' }
  // Whether the contact can be deleted doesn't matter here. Only a 401 would show that the old
  // credential was sent.
  await running.ask('apiRequest', { method: 'POST', path: `${api}delete_business_contact`, body }).catch(() => {})
  expect(answersTo('/suppliers/1')).not.toContain(401)
  expect(running.events).toEqual(['sessionUpdated'])
})

it.each([
  ['one resource alone', 'orvanta.desktop_api.product_options', 'returned 401', []],
  ['all, as the session is over', '/api/method/*', 'Please sign in again', ['sessionExpired']],
])('meets a workspace that refuses %s without a word', async (_what, path, sentence, events) => {
  const running = await start()
  await running.signIn('erpnext')
  // The second pattern also covers the request by which the site is asked whether the session is
  // over; the first leaves that one to succeed, and so nobody is signed out.
  services.switches.fault({ path, status: 401, body: '', times: 0 })
  await Promise.all([1, 2, 3].map(() => expect(running.ask('apiRequest', read)).rejects.toThrow(sentence)))
  // The site is asked once for all of them.
  expect(answersTo('bootstrap')).toHaveLength(1)
  expect(running.events).toEqual(events)
})

it('reads from a workspace with its new token while the assistant takes long to give a proof for it', async () => {
  const running = await start()
  await running.signIn('erpnext')
  const { token } = running.access.currentSession() ?? {}
  // With the proof, its refresh and the first exchange all refused, the workspace's token has to
  // be renewed before a second exchange can be tried.
  for (const path of ['/vyn-ai/*', '/auth/refresh', '/auth/enterprise/exchange'])
    services.switches.fault({ path, status: 401 })
  services.switches.fault({ path: '/auth/enterprise/exchange', delay: 3_000 })
  const settings = running.access.withVynAiSession(session => running.access.vynAi.settings(session))
  // The sign-in's exchange, the refused one, and the slow one that is still open.
  await expect.poll(() => answersTo('/auth/enterprise/exchange')).toEqual([200, 401, null])
  await running.ask('apiRequest', read)
  // Still open after the read, which proves that the read didn't wait for the proof.
  expect(answersTo('/auth/enterprise/exchange').at(-1)).toBeNull()
  expect(running.access.currentSession()?.token).not.toBe(token)
  await settings
})

it.each([
  ['vyn', 2, true],
  ['vyn', 400, false],
  ['erpnext', 400, false],
])('comes back to %s after %i days: %s', async (provider, days, restored) => {
  await (await start()).signIn(provider)
  // Only the date moves, so the first start's timers don't fire and nothing is renewed in between.
  // After 2 days the stored credential is therefore long due, and the restore has to cope with
  // that.
  vi.setSystemTime(Date.now() + days * DAY)
  const later = await start()
  expect((await later.ask('sessionRestore')) !== null).toBe(restored)
  if (restored) await later.ask('apiRequest', read)
})

it('signs in with a code, by a phone and by the browser', async () => {
  const { ask } = await start()
  const credentials = { provider: 'vyn', username: 'ines', password: services.password }
  const result = await ask('sessionLogin', credentials)
  if (result.kind !== 'two_factor') throw new Error('A challenge was expected')
  const { handle } = await ask('sessionTwoFactorResend', { handle: result.challenge.handle, method: 'sms' })
  // A wrong code doesn't use up the challenge: the same handle is accepted with the right one
  // next.
  await expect(ask('sessionTwoFactorVerify', { handle, code: '000000' })).rejects.toThrow()
  expect((await ask('sessionTwoFactorVerify', { handle, code: services.code })).user.email).toBe('ines@acme.test')
  await ask('sessionLogout')

  const qr = { provider: 'vyn', handle: (await ask('qrCreate', { provider: 'vyn' })).handle }
  expect((await ask('qrStatus', qr)).status).toBe('pending')
  services.switches.answerQr('approved', 'tomas')
  expect((await ask('qrStatus', qr)).status).toBe('approved')
  expect(await ask('qrFinalize', qr)).toMatchObject({ provider: 'qr', user: { email: 'tomas@acme.test' } })

  const next = await start()
  expect(await next.ask('sessionRestore')).toMatchObject({ provider: 'qr' })
  await next.ask('sessionLogout')
  // Not awaited yet, since it is answered only when the deep link arrives below.
  const signedIn = next.ask('sessionOAuth', { provider: 'google' })
  await expect.poll(() => platform.calls.openUrl).toHaveLength(1)
  // The redirect leads back to the application, where `fetch` can't follow. The test takes its
  // target from the header and hands it over in the system's place.
  const page = await fetch(`${platform.calls.openUrl[0]}`, { redirect: 'manual' })
  next.auth.receiveDeepLink(`${page.headers.get('location')}`)
  expect(await signedIn).toMatchObject({ provider: 'google', authMethod: 'google' })
})
