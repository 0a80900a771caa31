/*
 * Drives a `RealtimeService` in two settings: against local services with real connections and the
 * system clock, and against scripted answers to the discovery with a clock moved by hand. Both
 * judge it from outside, by what the window is sent, which expiry handler is called, what is
 * logged and what is requested. The local services are shared by the tests of the first half, so
 * their switches are reset before each one, and every test has to leave no connection behind. The
 * second half gives no usable discovery, which lets it count attempts exactly.
 */
import { type AddressInfo, createServer } from 'node:net'
import Pusher from 'pusher-js'
import { afterEach, beforeEach, describe, expect, it, onTestFinished, vi } from 'vitest'
import type { Json } from '../../local-services/assistant/scripted-desk.ts'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import type { AppWindow } from '../../platform/index.ts'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import { createNetwork } from '../../platform/network.ts'
import { startProxy } from '../../platform/proxy.fixture.ts'
import { channels } from '../../shared/channels.ts'
import type { OrvantaEvent } from '../../shared/realtime.ts'
import { createConfigReader } from '../core/config.ts'
import { type Clock, createHttp, type HttpRequest, type Log, NoAnswerError, systemClock } from '../core/index.ts'
import { ManualClock } from '../core/manual-clock.ts'
import { answerWith } from '../core/scripted-http.ts'
import type { DesktopSession } from '../identity/index.ts'
import { posSession, siteSession } from '../identity/scripted-sessions.ts'
import { AuthService, type SecureStore } from '../sign-in/index.ts'
import { RealtimeService } from './index.ts'

const vynApiUrl = 'https://pos.vyn.test/mobile-app/v1'
/**
 * Awaited before the tests are declared, because the tables of `it.each` below already read
 * `services.workspaces[0]`.
 */
const services = await startRoutedServices({ today: '2026-03-31' })
const event: OrvantaEvent = {
  schema_version: 1,
  id: 'one',
  type: 'sales.updated',
  doctype: 'Sales Invoice',
  document: '7',
  domain: 'sales',
  action: 'updated',
  invalidate: ['sales'],
  occurred_at: '2026-03-02T08:00:00Z',
}

/** What the screens are told. */
const createScreens = () => {
  // Keeps repeats: the service publishes its status even when it is the same as before.
  const statuses: string[] = []
  const events: unknown[] = []
  /** What the assistant pushes, by channel. */
  const assistant: [string, Json][] = []
  // Whatever is neither a status nor a change in the business lands in `assistant`, in the order
  // sent.
  const send = (channel: string, payload: unknown) => {
    if (channel === channels.realtimeStatus) statuses.push(String(payload))
    else if (channel === channels.realtimeEvent) events.push(payload)
    else assistant.push([channel, payload])
  }
  const window = { destroyed: false, messages: { send } } as unknown as AppWindow
  return { statuses, events, assistant, liveWindow: () => window }
}

// One test waits for several polls in a row, each of up to 25 seconds, so the usual limit of a
// test would cut it short.
vi.setConfig({ testTimeout: 60_000 })

describe('with the services', () => {
  let realtime: RealtimeService
  let screens: ReturnType<typeof createScreens>
  let refusals: string[]
  let warnings: string[]
  let waits: number[]
  /** A connection whose first new attempt fails makes the next one only after 15 seconds. */
  const patience = { timeout: 25_000 }

  beforeEach(() => {
    services.switches.reset()
    screens = createScreens()
    refusals = []
    warnings = []
    waits = []
    const log: Log = (level, message) => void (level === 'warn' && warnings.push(message))
    const clock: Clock = {
      ...systemClock,
      // Notes each delay and still waits in real time, so a test can count the requests for a
      // reading after 1 ms, which is what a connection asks for when it may have missed something.
      after(milliseconds, run) {
        waits.push(milliseconds)
        return systemClock.after(milliseconds, run)
      },
    }
    const outside = { http: createHttp(), clock, log, network: createNetwork({}) }
    realtime = new RealtimeService(screens.liveWindow, vynApiUrl, outside)
    realtime.setAuthExpiryHandler(reason => refusals.push(reason))
    // Both handlers write to one list. The prefix tells which of them was called, and a call of
    // the wrong one fails the comparison.
    realtime.setEnterpriseVynAiAuthExpiryHandler(reason => refusals.push(`enterprise ${reason}`))
  })
  afterEach(() => {
    realtime.disconnect()
    // pusher-js keeps the clients it creates in this static list, so an empty one shows that
    // `disconnect()` left none behind.
    expect(Pusher.instances).toEqual([])
  })

  // Signs in through the real `AuthService`, with a store that saves nothing and a new device each
  // time, so no test inherits a session from another.
  const signIn = async (provider: string, http = createHttp()): Promise<DesktopSession> => {
    const { facts, opener } = createMemoryPlatform()
    const device = crypto.randomUUID()
    const stored = async () => {}
    const store = { deviceId: async () => device, saveSession: stored, rewrite: stored } as unknown as SecureStore
    const outside = { http, clock: systemClock, log: () => {} }
    const auth = new AuthService({ ...outside, store, config: createConfigReader(facts), facts, opener })
    const siteUrl = services.workspaces[0]
    const outcome = await auth.login({ provider, username: 'mara', password: services.password, siteUrl } as never)
    if (outcome.kind !== 'authenticated') throw new Error('A session was expected')
    // `connect()` opens the assistant's connection only for a session with a `vyn` proof, which is
    // fetched here for a workspace.
    return provider === 'erpnext' ? auth.refreshVynAiProof(outcome.session) : outcome.session
  }
  // Polls the last status alone: a state that came and went between two looks is missed, so tests
  // cause a change first and then wait for where it settles.
  const status = () => expect.poll(() => screens.statuses.at(-1), patience)

  it.each([
    ['vyn', 'pos.vyn.test:443'],
    ['erpnext', 'acme.enterprise.vyn.test:443'],
  ])('reaches %s through a company’s proxy alone', async (provider, name) => {
    const { port } = JSON.parse(services.environment.ORVANTA_LOCAL_SERVICES ?? '')
    const proxy = await startProxy(port)
    const network = createNetwork({ HTTPS_PROXY: proxy.address })
    const http = createHttp(network.fetch)
    // A service of its own, because the one from `beforeEach` has a network without a proxy.
    const proxied = new RealtimeService(screens.liveWindow, vynApiUrl, {
      http,
      clock: systemClock,
      log: () => {},
      network,
    })
    const session = await signIn(provider, http)
    // Checked before connecting, so it speaks for the sign-in. That the live connection runs
    // through the proxy too shows when stopping the proxy breaks it.
    expect(proxy.asked).toContain(name)
    proxied.connect(session)
    await status().toBe('live')
    await proxy.stop()
    await status().toBe('reconnecting')
    // `afterEach` disconnects only the shared service, yet expects that no client is left at all.
    proxied.disconnect()
  })

  it.each([
    ['vyn', /^\d+$/],
    ['erpnext', /^SINV-/],
  ])('tells what happens at %s, also after the connection broke', async (provider, document) => {
    const { switches } = services
    realtime.connect(await signIn(provider))
    await status().toBe('live')
    // The first "offline" comes from `connect()`, which begins by disconnecting whatever was
    // there.
    expect(screens.statuses).toEqual(['offline', 'connecting', 'live'])

    expect(switches.push({ ...event, more: 'kept' })).toBe(1)
    // This event must be dropped. The check right after could pass before it arrives, but the
    // later one for exactly two events, the second being the changed invoice, would fail if it got
    // through.
    switches.push({ ...event, schema_version: 2 })
    await expect.poll(() => screens.events, patience).toEqual([{ ...event, more: 'kept' }])
    switches.change('sales', 'SINV-2026-00001', { remarks: 'Ring once' })
    await expect.poll(() => screens.events, patience).toHaveLength(2)
    expect(screens.events[1]).toMatchObject({
      doctype: 'Sales Invoice',
      document: expect.stringMatching(document),
      action: 'updated',
    })

    // New connections stay refused until the switch is turned back, so "reconnecting" lasts long
    // enough to be seen.
    switches.setLiveConnections(false)
    await status().toBe('reconnecting')
    switches.setLiveConnections(true)
    await status().toBe('live')
    switches.push(event)
    await expect.poll(() => screens.events, patience).toHaveLength(3)

    realtime.disconnect()
    // The other side learns of the closing a little later, so the push is repeated until it
    // reaches nobody. None of these pushes may show up on the screens, which is why the count of
    // three is checked afterwards.
    await expect.poll(() => switches.push(event), patience).toBe(0)
    expect(screens.statuses.at(-1)).toBe('offline')
    expect(screens.events).toHaveLength(3)
    expect(refusals).toEqual([])
  })

  it.each([
    ['vyn', undefined],
    ['erpnext', services.workspaces[0]],
  ])('streams what the assistant writes at %s', async (provider, workspace) => {
    const { switches } = services
    const told = (channel: string) => screens.assistant.filter(([name]) => name === channel).map(([, frame]) => frame)
    let readings = 0
    realtime.setVynAiReconcileHandler(async () => {
      readings++
      return { chats: [] }
    })
    realtime.connect(await signIn(provider))
    await status().toBe('live')
    await expect.poll(() => readings, patience).toBeGreaterThan(0)
    // Pushes empty frames until one is delivered, which proves that the assistant's channel was
    // joined. The frame itself is then discarded with the warning awaited next.
    await expect.poll(() => switches.pushToAssistant('mara', 'vyn-ai.event', {}), patience).toBe(1)
    // The connection hears this frame after it has heard that it has joined.
    await expect.poll(() => warnings, patience).toContain('Discarded a malformed Vyn AI realtime event')
    // The chats are read at once for the channel that tells of them, and for no other.
    expect(waits.filter(wait => wait === 1)).toHaveLength(1)

    const chat = await switches.say('mara', 'How are sales?', { workspace })
    await expect.poll(() => told(channels.realtimeVynAiEvent).at(-1)?.type, patience).toBe('completed')
    const pieces = told(channels.realtimeVynAiStream)
    // More than one piece shows that the answer is passed on while it grows, and not as a whole at
    // the end.
    expect(pieces.filter(({ kind }) => kind === 'answer_delta').length).toBeGreaterThan(1)
    expect(pieces.at(-1)).toMatchObject({ kind: 'end', chat_id: chat })

    const resets = () => told(channels.realtimeVynAiStreamReset).length
    // Taken just before the break and compared with "greater than", since the number of readings
    // up to here depends on timing.
    const [before, read] = [resets(), readings]
    switches.breakLiveConnections()
    await expect.poll(() => readings, patience).toBeGreaterThan(read)
    // Looked at without polling: by the time the chats are read again, the screens must already
    // have been told to drop their half-received streams.
    expect(resets()).toBeGreaterThan(before)
    await status().toBe('live')
  })

  it.each([
    ['vyn', 503, ['Vyn realtime authorization failed']],
    [
      'erpnext',
      403,
      ['Enterprise Vyn AI realtime authorization was rejected', 'Enterprise Vyn AI realtime subscription failed'],
    ],
  ])(
    'tries once more when %s answers %i to a channel, though that is reported twice',
    async (provider, status, said) => {
      const session = await signIn(provider)
      // Set only after the sign-in, so that just the authorization of the channel meets the fault.
      services.switches.fault({ path: '/realtime/auth', status })
      realtime.connect(session)
      await expect.poll(() => services.switches.pushToAssistant('mara', 'vyn-ai.event', {}), patience).toBe(1)
      // The empty frames pushed while polling leave warnings of their own, which start with
      // "Discarded" and don't count here.
      expect(warnings.filter(warning => !warning.startsWith('Discarded'))).toEqual(said)
      const discoveries = services.switches.requests().filter(({ path }) => path.endsWith('/realtime'))
      // The first discovery and that of the one retry. If both reports of the same failure led to
      // a retry, there would be more.
      expect(discoveries).toHaveLength(2)
    },
  )

  it.each([
    ['vyn', ['vyn-realtime-auth-rejected']],
    // A workspace's own token is renewed by other means.
    ['erpnext', ['enterprise vyn-realtime-auth-rejected']],
  ])('says once that %s refuses the credentials', async (provider, expected) => {
    realtime.connect(await signIn(provider))
    await status().toBe('live')
    // Ending the tokens doesn't touch a connection that stands. Only breaking it makes the service
    // present the old credentials again and have them refused.
    services.switches.endTokens('mara', 'all')
    services.switches.setLiveConnections(false)
    services.switches.setLiveConnections(true)
    await expect.poll(() => refusals, patience).toEqual(expected)
    // The person is signed in all the same.
    expect(screens.statuses).not.toContain('expired')
  })
})

describe('without them', () => {
  // The base of the tables below, whose entries each spoil a part of it. The key has eight
  // characters, so "abcdefg" with seven falls just short.
  const discovery = {
    protocol: 'pusher-v7',
    app_key: 'abcdefgh',
    host: 'pos.vyn.test',
    port: 443,
    secure: true,
    path: '/app',
    auth_endpoint: '/mobile-app/v1/realtime/auth',
    channel: 'private-business.7',
    event: 'orvanta.event',
  }

  // `reconnectEnterpriseVynAi()` returns at once unless the source is "enterprise".
  const proof = { ...posSession.vyn, business_id: 0, source: 'enterprise' }
  /** A workspace's user who reaches nothing of it but the assistant. */
  const assistantAlone = { ...siteSession, vyn: proof }
  // The ids 7 and 3 agree with the channel `private-business.7.user.3`. Leaving one out, or naming
  // user 4, must end the connection.
  const own = {
    ...discovery,
    channel: 'private-business.7.user.3',
    event: 'vyn-ai.event',
    business_id: 7,
    user_id: 3,
    vyn_ai_channel: 'private-business.7.user.3',
  }

  /** `answer` is a status, a page of somebody in between, or what the discovery says; null stands for no answer. */
  const start = async (
    answer: number | [status: number, page: string] | object | null,
    given: DesktopSession = posSession,
  ) => {
    const screens = createScreens()
    const clock = new ManualClock()
    const requests: HttpRequest[] = []
    const refusals: string[] = []
    // Requests of every kind get the same answer, so tests that count discoveries look at those
    // with GET only.
    const http = async (request: HttpRequest) => {
      requests.push(request)
      if (answer === null) throw new NoAnswerError('unreachable')
      if (Array.isArray(answer)) return answerWith({ status: answer[0], body: answer[1] })
      // A bare number gets a body that counts as the service's own refusal, which is final for a
      // 404. A page given with its status goes out as it is, and the same 404 is then tried again.
      return answerWith(
        typeof answer === 'number' ? { status: answer, body: { ok: false } } : { body: { ok: true, data: answer } },
      )
    }
    const logged: Record<string, unknown>[] = []
    const log: Log = (_level, _message, context = {}) => void logged.push(context)
    const outside = { http, clock, log, network: createNetwork({}) }
    const realtime = new RealtimeService(screens.liveWindow, vynApiUrl, outside)
    realtime.setAuthExpiryHandler(reason => refusals.push(reason))
    realtime.setEnterpriseVynAiAuthExpiryHandler(reason => refusals.push(reason))
    realtime.setVynAiReconcileHandler(async () => ({ chats: [] }))
    // Compared by identity: a copy of `assistantAlone` goes through `connect()` and gets a
    // connection to its site as well.
    if (given === assistantAlone) realtime.reconnectEnterpriseVynAi(given)
    else realtime.connect(given)
    // Lets the first attempt run to its end, so a test can read the outcome as soon as `start()`
    // returns.
    await clock.pass(0)
    return { ...screens, clock, logged, realtime, refusals, requests }
  }

  it('tries again ever later, then every five minutes, until it is told to stop', async () => {
    const { clock, logged, realtime, requests, statuses } = await start(null)
    const discoveries = () => requests.filter(request => request.method === 'GET').length
    for (const longest of [1_000, 2_000, 4_000, 8_000, 16_000, 30_000]) {
      // The wait is partly random, so it is read from the log and the clock moved by just that
      // much. The sixth would be 32,000 ms at step 5, is capped at 30,000 and lies between 22,500
      // and 30,000.
      const wait = Number(logged.at(-1)?.retryInMs)
      expect(wait).toBeGreaterThanOrEqual(longest * 0.75)
      expect(wait).toBeLessThanOrEqual(longest)
      expect(statuses.at(-1)).toBe('reconnecting')
      await clock.pass(wait)
    }
    // The first attempt and the six retries.
    expect(discoveries()).toBe(7)
    for (const tries of [8, 9]) {
      expect(statuses.at(-1)).toBe('offline')
      await clock.pass(5 * 60_000)
      expect(discoveries()).toBe(tries)
    }
    realtime.reconnect()
    await clock.pass(0)
    expect(discoveries()).toBe(10)
    // Not "offline", as after the slow tries: `reconnect()` starts the quick series afresh.
    expect(statuses.at(-1)).toBe('reconnecting')
    realtime.disconnect()
    // `disconnect()` has forgotten the session, so this must do nothing and leave no timer.
    realtime.reconnect()
    expect(clock.waits).toEqual([])
  })

  it('after a sleep connects an account that reaches only the assistant to that alone', async () => {
    const { clock, realtime, requests, statuses } = await start(null, assistantAlone)
    // Without a site there is no connection to the business, so the caller may not take this
    // session as served, whatever the status.
    expect(realtime.serves(assistantAlone)).toBe(false)
    realtime.reconnect()
    await clock.pass(0)
    expect(requests.filter(({ method }) => method === 'GET')).toHaveLength(2)
    expect(statuses.at(-1)).toBe('reconnecting')
    realtime.disconnect()
  })

  it.each([
    ['a refused token', 401, 'reconnecting', 1],
    ['a token refused without a word', [401, ''], 'reconnecting', 1],
    ['an unknown address', 404, 'offline', 0],
    ['another host', { ...discovery, host: 'elsewhere.test' }, 'offline', 0],
    ['another port', { ...discovery, port: 8443 }, 'offline', 0],
    ['a short key', { ...discovery, app_key: 'abcdefg' }, 'offline', 0],
    ['another business', { ...discovery, business_id: 8 }, 'offline', 0],
    ['another business’s channel', { ...discovery, channel: 'private-business.8' }, 'offline', 0],
    ['a personal channel of nobody', { ...discovery, vyn_ai_channel: 'private-business.7.user.3' }, 'offline', 0],
  ])('ends on %s', async (_what, answer, status, refused) => {
    const { clock, realtime, refusals, requests, statuses } = await start(answer)
    // Long enough for the quick retries and a slow one, so a single discovery proves that none was
    // planned.
    await clock.pass(10 * 60_000)
    expect(statuses.at(-1)).toBe(status)
    expect(refusals).toHaveLength(refused)
    expect(requests.filter(request => request.method === 'GET')).toHaveLength(1)
    // Refused credentials are being renewed: nobody tries them a second time.
    expect(realtime.serves(posSession)).toBe(refused === 1)
    // Returns early while renewed credentials are awaited. In the other cases it connects again,
    // and that must not report a refusal either.
    realtime.reconnect()
    await clock.pass(0)
    expect(refusals).toHaveLength(refused)
  })

  it.each([
    ['a refused token', 401, ['vyn-realtime-auth-rejected']],
    ['a channel of the whole business', { ...discovery, business_id: 7, user_id: 3 }, []],
    ['a channel of nobody', { ...own, user_id: undefined }, []],
    ['no business', { ...own, business_id: undefined }, []],
    ['another person’s channel', { ...own, user_id: 4 }, []],
  ])('the assistant’s own connection ends on %s', async (_what, answer, refused) => {
    const { assistant, clock, refusals, requests, statuses } = await start(answer, assistantAlone)
    await clock.pass(10 * 60_000)
    // No "offline" comes first, because this session doesn't pass through `connect()`.
    expect(statuses).toEqual(['connecting', 'offline'])
    expect(refusals).toEqual(refused)
    expect(requests.filter(request => request.method === 'GET')).toHaveLength(1)
    // The chats are read all the same.
    expect(assistant.map(([channel]) => channel)).toContain(channels.realtimeVynAiReconcile)
  })

  it.each([401, 404, null])('leaves the status to the site when the assistant answers %j', async answer => {
    // Takes connections and never answers, so the site stays at "connecting" and any other status
    // could only come from the assistant. Port 0 lets the system choose a free one.
    const silent = createServer()
    onTestFinished(() => void silent.close())
    await new Promise<void>(resolve => silent.listen(0, '127.0.0.1', resolve))
    const siteUrl = `http://127.0.0.1:${(silent.address() as AddressInfo).port}`
    const { logged, realtime, statuses } = await start(answer, { ...assistantAlone, siteUrl })
    // Makes sure that the assistant's attempt has already failed; otherwise the unchanged statuses
    // would prove nothing.
    expect(logged).not.toEqual([])
    expect(statuses).toEqual(['offline', 'connecting'])
    realtime.disconnect()
  })

  it('tells an observer of changes alone', async () => {
    const { realtime } = await start(404)
    const seen: string[] = []
    realtime.setStatusObserver(status => seen.push(status))
    // The 404 has already led to "offline", so this repeats it: the screens are told again, the
    // observer isn't.
    realtime.disconnect()
    realtime.connect({ ...posSession, vyn: undefined })
    expect(seen).toEqual(['connecting', 'reconnecting'])
  })

  it.each<[string, [number, string], DesktopSession?]>([
    ['a workspace’s assistant refuses without a word', [401, ''], assistantAlone],
    ['a firewall refuses', [401, '<html>']],
    ['a page tells of a maintenance', [200, '<html>Back soon']],
    ['a proxy knows no such address', [404, '<html>']],
    ['a guest network answers in a form of its own', [200, '{"login":true}']],
  ])('tries again when %s', async (_, answer, session) => {
    const { clock, refusals, requests, statuses } = await start(answer, session)
    expect(statuses.at(-1)).toBe('reconnecting')
    // The first retry comes after 750 to 1,000 ms and the next at least 1,500 ms later, so exactly
    // two discoveries fit in.
    await clock.pass(1_000)
    expect(requests.filter(({ method }) => method === 'GET')).toHaveLength(2)
    expect(refusals).toEqual([])
  })

  it('has no use for a session without credentials', async () => {
    const { refusals, requests, statuses } = await start(null, { ...posSession, vyn: undefined })
    expect(statuses.at(-1)).toBe('reconnecting')
    expect(refusals).toEqual(['vyn-session-invalid'])
    // The missing credentials are reported without asking the service, and the chats aren't
    // requested either.
    expect(requests).toEqual([])
  })
})
