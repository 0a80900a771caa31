import { beforeEach, describe, expect, it, vi } from 'vitest'
import type { RequestKey } from '../../shared/channels.ts'
import { quiet } from '../core/manual-clock.ts'
import { scriptedRequests } from '../core/scripted-requests.ts'
import { type DesktopSession, PermissionDeniedError, SessionExpiredError } from '../identity/index.ts'
import { BusinessApi, registerBusinessRequests } from './register-business.ts'
import { registerSignIn } from './register-sign-in.ts'
import { type Outcome, scriptedSession } from './scripted-broker.ts'

/**
 * Created with vi.hoisted because vi.mock is moved above the imports, and its factory refers to
 * this object. Tests replace access to refuse chosen sessions.
 */
const gate = vi.hoisted(() => ({ access: (_session: DesktopSession | null): void => {} }))
vi.mock('../gateway/index.ts', async original => ({
  ...(await original<object>()),
  // This replaces the form check, so any path but 'unknown' passes, including invented ones such
  // as 'save'.
  assertRendererApiRequest: (request: { path: string }) => {
    if (request.path === 'unknown') throw new Error('This API request is not supported')
  },
  // Returns the path as the endpoint name, which is what decides whether a denial clears the
  // dashboards.
  assertRendererApiAccess: (session: DesktopSession | null, request: { path: string }) => {
    gate.access(session)
    return request.path
  },
  assertDashboardFiltersAccess: () => {},
}))
// The gate is shared by the whole file, so without this reset one test's refusal would carry over
// to the next.
beforeEach(() => {
  gate.access = () => {}
})

const MINUTE = 60_000

/**
 * Signs in ada on the chosen backend and returns the parts a test needs to script replies and look
 * at the effects.
 */
const setUp = async (backend: 'vyn' | 'erpnext' = 'vyn') => {
  const parts = scriptedSession()
  const { ask, requests } = scriptedRequests()
  // Each send takes the next function from this queue and answers with its result or its error. An
  // empty queue answers undefined.
  const answers: (() => unknown)[] = []
  const api = { request: vi.fn(async () => answers.shift()?.()), vynShifts: vi.fn(async () => []) }
  const dashboardCache = { read: vi.fn(async () => null), write: vi.fn(async () => {}) }
  registerBusinessRequests(requests, parts.broker, new BusinessApi(parts.broker, api, () => {}), {
    api,
    dashboardCache,
  })
  await parts.signIn(parts.auth.issue(backend, 'ada'))
  // Forgets the calls made while setting up, so that expectations list just those the test causes.
  parts.auth.calls.length = 0
  return { ...parts, answers, api, ask, dashboardCache, requests }
}

const expired = () => {
  throw new SessionExpiredError()
}
const denied = () => {
  throw new PermissionDeniedError()
}
const offline = () => {
  throw new Error('offline')
}
const get = (path = 'dashboard') => ({ method: 'GET', path })

describe('a business request', () => {
  // Both reads take an `expired` reply first, then share one refresh and take 1 and 2 on their
  // second try. That makes four sends and one renewal.
  it('is renewed and tried once more, with one renewal for all', async () => {
    const { answers, api, ask, auth } = await setUp()
    answers.push(
      expired,
      expired,
      () => 1,
      () => 2,
    )
    expect(await Promise.all([ask('apiRequest', get()), ask('apiRequest', get())])).toEqual([1, 2])
    expect(auth.calls).toEqual(['refresh'])
    expect(api.request).toHaveBeenCalledTimes(4)
  })

  // The first two rows are not renewed at all and end the session at once. The third is renewed,
  // refused a second time and then ended.
  it.each<[string, 'vyn' | 'erpnext', object, (() => unknown)[], string[]]>([
    ['a write', 'vyn', { method: 'POST', path: 'save' }, [expired], ['logout ada']],
    ['a read of a workspace', 'erpnext', get(), [expired], ['logout ada']],
    ['a read that is refused again', 'vyn', get(), [expired, expired], ['refresh', 'logout ada']],
  ])('ends the session: %s', async (_name, backend, request, replies, calls) => {
    const { answers, ask, auth, broker, said } = await setUp(backend)
    answers.push(...replies)
    await expect(ask('apiRequest', request)).rejects.toThrow(SessionExpiredError)
    expect(auth.calls).toEqual(calls)
    expect(broker.active).toBeNull()
    expect(said.at(-1)).toBe('orvanta:session:expired')
  })

  // These refusals carry a cause, unlike `expired`, and here the session outlives them. A read is
  // sent twice, before and after the renewal, and a write once.
  it.each<[string, string, number, string[]]>([
    ['a read', 'GET', 2, ['refresh']],
    ['a write', 'POST', 1, ['refresh']],
  ])('signs nobody out when one resource refuses everybody without a word: %s', async (_, method, sent, calls) => {
    const { answers, api, ask, auth, broker, clock } = await setUp()
    const refused = () => {
      throw new SessionExpiredError(new Error('returned 401'))
    }
    // Nine refusals are more than the test uses up, so an extra send would also be refused and
    // would show in the count.
    answers.push(...Array(9).fill(refused))
    await clock.pass(6 * 60_000)
    await expect(ask('apiRequest', { method, path: 'purchases' })).rejects.toThrow('returned 401')
    expect(api.request).toHaveBeenCalledTimes(sent)
    // The screens read again after a renewal, and must not bring about the next one.
    await expect(ask('apiRequest', { method, path: 'purchases' })).rejects.toThrow('returned 401')
    // One more send and no second 'refresh': the next refusal is passed on without another
    // renewal.
    expect(api.request).toHaveBeenCalledTimes(sent + 1)
    expect([auth.calls, broker.active?.user.id]).toEqual([calls, 'ada'])
  })

  // The session has already run out when the write is asked for, so the renewal decides its fate.
  // On 'ok' it is sent once. On 'network' it is not sent but the user stays signed in, and on
  // 'refused' the session ends as well.
  it.each<[Outcome, string, boolean]>([
    ['ok', 'saved', true],
    ['network', 'offline', true],
    ['refused', 'sign in again', false],
  ])('that writes comes after the renewal which the computer slept through (%s)', async (outcome, result, stays) => {
    const { answers, api, ask, auth, broker, clock, signIn } = await setUp()
    await signIn(auth.issue('vyn', 'ada', { expiresAt: clock.in(-1) }))
    auth.answer = () => outcome
    answers.push(() => 'saved')
    const answer = await ask('apiRequest', { method: 'POST', path: 'save' }).catch((failure: Error) => failure.message)
    expect(answer).toContain(result)
    expect(api.request).toHaveBeenCalledTimes(outcome === 'ok' ? 1 : 0)
    expect(broker.active !== null).toBe(stays)
  })

  // In the second row the write goes out although the renewal failed on the network, whereas the
  // expired session in the test before gets 'offline'.
  it.each<[string, 'vyn' | 'erpnext', string, Outcome, string]>([
    ['a write', 'vyn', 'POST', 'ok', 'done'],
    ['a write', 'erpnext', 'POST', 'network', 'done'],
    ['a write', 'erpnext', 'POST', 'refused', 'sign in again'],
    ['a read of a workspace', 'erpnext', 'GET', 'ok', 'done'],
  ])('waits for a renewal that runs: %s at %s, %s, renewal %s', async (_what, backend, method, outcome, result) => {
    const { answers, api, ask, auth, broker } = await setUp(backend)
    // A placeholder until the renewal starts. The promise below then puts its own resolve here,
    // which lets the test hold the renewal open.
    let finish = (_outcome: Outcome) => {}
    auth.answer = () => new Promise(resolve => (finish = resolve))
    // Not awaited, since it stays pending until finish is called. The catch keeps a failed outcome
    // from surfacing as an unhandled rejection.
    broker.renewActiveSession(broker.active as DesktopSession).catch(() => {})
    await quiet()
    answers.push(() => 'done')
    const answer = ask('apiRequest', { method, path: 'save' }).catch((failure: Error) => failure.message)
    await quiet()
    // Shows that the request is held back while the renewal is open, and not sent with the old
    // token.
    expect(api.request).not.toHaveBeenCalled()
    finish(outcome)
    expect(await answer).toContain(result)
  })

  // The refusal concerns the token from before the renewal. The write still fails, but the new
  // session must not be ended for it, so no 'logout ada' follows the refresh.
  it('leaves a session alone that was renewed while a write was on its way', async () => {
    const { answers, ask, auth, broker } = await setUp()
    let refuse = () => {}
    answers.push(() => new Promise((_resolve, reject) => (refuse = () => reject(new SessionExpiredError()))))
    const written = ask('apiRequest', { method: 'POST', path: 'save' })
    if (broker.active) await broker.renewActiveSession(broker.active)
    // The expectation is attached before the refusal is released, so the rejection has a handler
    // from the start.
    const failed = expect(written).rejects.toThrow(SessionExpiredError)
    refuse()
    await failed
    expect(auth.calls).toEqual(['refresh'])
    expect(broker.active).not.toBeNull()
  })

  // A workspace read that is refused normally ends the session. Here the token has changed since
  // the request was sent, so the read is repeated with the new one, and the single 'refresh' is
  // the one made inside the reply.
  it('reads from a workspace once more whose token was replaced while the request was on its way', async () => {
    const { answers, ask, auth, broker } = await setUp('erpnext')
    answers.push(
      async () => {
        if (broker.active) await broker.renewActiveSession(broker.active)
        expired()
      },
      () => 'read',
    )
    expect(await ask('apiRequest', get())).toBe('read')
    expect(auth.calls).toEqual(['refresh'])
  })

  // The caller sees the renewal's own error, 'offline', and not the refusal that led to it. The
  // session stays the very same object until the later renewal succeeds.
  it('keeps the session when the renewal could not be done, and renews a minute later', async () => {
    const { answers, ask, auth, broker, clock } = await setUp()
    const before = broker.active
    answers.push(expired)
    // The answer function reads this variable at each call, so changing it later decides how the
    // next renewal ends.
    let outcome: Outcome = 'network'
    auth.answer = () => outcome
    await expect(ask('apiRequest', get())).rejects.toThrow('offline')
    outcome = 'ok'
    expect(broker.active).toBe(before)
    await clock.pass(MINUTE)
    expect(broker.active?.token).not.toBe(before?.token)
  })

  it('is not sent again when the renewed session may no longer ask', async () => {
    const { answers, api, ask, broker } = await setUp()
    const before = broker.active
    // Lets the first record through and refuses the renewed one. The repeated read then fails at
    // the access check, which leaves the API with one call.
    gate.access = session => {
      if (session !== before) throw new Error('This Orvanta data scope is not available')
    }
    answers.push(expired)
    await expect(ask('apiRequest', get())).rejects.toThrow('data scope')
    expect(api.request).toHaveBeenCalledOnce()
  })

  // Clearing takes both conditions: a denial and a dashboard endpoint. The second row lacks the
  // endpoint and the third the denial.
  it.each<[string, () => unknown, boolean]>([
    ['dashboard_activity', denied, true],
    ['list_records', denied, false],
    ['dashboard', offline, false],
  ])('of %s clears the kept dashboards only when refused', async (path, reply, clears) => {
    const { answers, ask, said } = await setUp()
    answers.push(reply)
    await expect(ask('apiRequest', get(path))).rejects.toThrow()
    expect(said.includes('clear ada')).toBe(clears)
  })

  it('goes nowhere unless the policy knows it', async () => {
    const { api, ask } = await setUp()
    await expect(ask('apiRequest', get('unknown'))).rejects.toThrow('not supported')
    expect(api.request).not.toHaveBeenCalled()
  })
})

// The Vyn backend calls the API, while the other answers an empty list without it. After signing
// out, the shifts and both cache requests fail for want of a workspace.
it('asks for shifts only where there are any', async () => {
  const pos = await setUp()
  await pos.ask('vynShifts')
  expect(pos.api.vynShifts).toHaveBeenCalledOnce()
  const workspace = await setUp('erpnext')
  expect(await workspace.ask('vynShifts')).toEqual([])
  expect(workspace.api.vynShifts).not.toHaveBeenCalled()
  await workspace.broker.logout()
  for (const key of ['vynShifts', 'dashboardCacheRead', 'dashboardCacheWrite'] as const)
    await expect(workspace.ask(key)).rejects.toThrow('No authorized Orvanta workspace is available')
})

// Both changes happen while the cache is being read. After the renewal ada still gets her
// dashboard, but when bea has taken her place the answer is null.
it('gives a kept dashboard to nobody who signed in while it was read, but to a renewed session', async () => {
  const { ask, auth, broker, dashboardCache, signIn } = await setUp()
  const kept = { schemaVersion: 1 } as never
  dashboardCache.read.mockImplementationOnce(async () => {
    if (broker.active) await broker.renewActiveSession(broker.active)
    return kept
  })
  expect(await ask('dashboardCacheRead')).toBe(kept)
  dashboardCache.read.mockImplementationOnce(async () => {
    await broker.logout()
    await signIn(auth.issue('vyn', 'bea'))
    return kept
  })
  expect(await ask('dashboardCacheRead')).toBeNull()
})

// An object with filters alone is not a snapshot, and it must be turned away before the cache is
// written.
it('stores no dashboard that is none', async () => {
  const { ask, dashboardCache } = await setUp()
  await expect(ask('dashboardCacheWrite', { filters: {} })).rejects.toThrow('The dashboard snapshot is invalid')
  expect(dashboardCache.write).not.toHaveBeenCalled()
})

describe('signing in', () => {
  // Adds the sign-in handlers to the same scripted requests, with nobody signed in. Their auth is
  // a separate stub whose login answers with a challenge, so a session can come only from the
  // two-factor step.
  const signedOut = async () => {
    const parts = await setUp()
    await parts.broker.logout()
    const challenge = { handle: 'h' }
    const auth = {
      login: vi.fn(async () => ({ kind: 'two_factor', challenge })),
      verifyTwoFactor: vi.fn(async () => parts.auth.signIn(parts.auth.issue('vyn', 'bea'))),
      beginOAuth: vi.fn(),
      createQr: vi.fn(async () => challenge),
    }
    // With qr and apple off and google on, the refusals below can tell a disabled provider from an
    // unsupported one.
    const config = () => ({ authProviders: { erpnext: true, vyn: true, qr: false, google: true, apple: false } })
    registerSignIn(parts.requests, parts.broker, { auth, config } as never)
    return { ...parts, challenge, provider: auth }
  }

  it('answers a challenge at once and activates the session that follows it', async () => {
    const { ask, broker, challenge } = await signedOut()
    expect(await ask('sessionLogin', { provider: 'vyn' })).toEqual({ kind: 'two_factor', challenge })
    expect(broker.active).toBeNull()
    expect(await ask('sessionTwoFactorVerify', {})).toMatchObject({ user: { id: 'bea' } })
    // Lets pending promise work finish before the active session is looked at.
    await quiet()
    expect(broker.active?.user.id).toBe('bea')
  })

  // A provider outside the request's list is unsupported whatever the configuration says, as with
  // google for a password login. One that is on the list but switched off is reported as not
  // enabled. The array ['vyn'] names no provider and so counts as unsupported.
  it.each<[RequestKey, unknown, string]>([
    ['sessionLogin', { provider: 'google' }, 'Unsupported authentication provider.'],
    ['sessionLogin', ['vyn'], 'Unsupported authentication provider.'],
    ['sessionOAuth', { provider: 'apple' }, 'This sign-in method is not enabled.'],
    ['qrCreate', { provider: 'erpnext' }, 'Unsupported authentication provider.'],
    ['qrCreate', { provider: 'vyn' }, 'This sign-in method is not enabled.'],
  ])('by %s with %j is refused', async (key, input, sentence) => {
    const { ask, provider } = await signedOut()
    await expect(ask(key, input)).rejects.toThrow(sentence)
    expect(provider.login).not.toHaveBeenCalled()
  })
})
