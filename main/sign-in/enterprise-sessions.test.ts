/*
 * Checks how `AuthService` signs in to a workspace, restores, renews and ends its session, against
 * scripted servers and a clock moved by hand. Two credentials with separate lives run through the
 * tests: the workspace's device token and the assistant's proof in `vyn`. Most cases set the
 * replies first, act, and then compare the result with the stored file and with the requests that
 * were sent. Where two operations overlap, a gated reply holds one of them open until the test
 * lets it go.
 */
import { describe, expect, it } from 'vitest'
import { type DesktopSession, SessionExpiredError } from '../identity/index.ts'
import {
  createAuthBench,
  DAY,
  data,
  deviceToken,
  gated,
  MINUTE,
  noAnswer,
  refusal,
  SITE,
  siteAccount,
  tokens,
} from './scripted-auth.ts'

/**
 * The workspace's own refusal, named in its body. Tests below contrast it with a refusal page in
 * HTML, which doesn't end a session.
 */
const ended = { status: 401, body: { exc_type: 'AuthenticationError' } }
/**
 * For sign-ins that are expected to fail; the successful ones go through `bench.signInToSite`.
 */
const credentials = { provider: 'erpnext', username: 'mara', password: 'secret', siteUrl: SITE }

describe('signing in to a workspace', () => {
  it('registers the device, keeps its token and adds the assistant', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // The id is read from the file so that the request, the session and the stored record can be
    // checked against the same one.
    const { deviceId } = await bench.readFile()
    expect(bench.servers.to('/api/method/login')[0]).toMatchObject({
      headers: { 'Content-Type': 'application/x-www-form-urlencoded' },
      body: { usr: 'mara@acme.test', pwd: 'secret' },
    })
    // The cookie from the password login is what authorises the registration; from then on the
    // session carries the device token.
    expect(bench.servers.to('register_device')[0]).toMatchObject({
      headers: { Cookie: 'sid=cookie-1' },
      body: { device: { device_uuid: deviceId, app: 'orvanta-desktop' } },
    })
    expect(session).toEqual({
      provider: 'erpnext',
      backend: 'erpnext',
      authMethod: 'password',
      user: siteAccount.user,
      companies: [{ name: 'Acme', currency: 'EUR' }],
      warehouses: [{ name: 'Harbour', company: 'Acme' }],
      roles: ['System Manager'],
      permissions: ['dashboard', 'sales'],
      permissionProjectionVersion: 5,
      currency: 'EUR',
      siteUrl: SITE,
      token: deviceToken(1),
      tokenType: 'Bearer',
      deviceId,
      deviceRecord: 'DEV-1',
      expiresAt: bench.clock.in(30 * DAY),
      vyn: expect.objectContaining({
        access_token: 'access-1',
        business_id: 0,
        locations: [],
        source: 'enterprise',
        exchanged_at: bench.clock.in(0),
      }),
    })
    // What the caller gets and what a restart would find must not differ.
    expect(await bench.stored()).toEqual(session)
  })

  // In the last row the login succeeds, but its cookie is `xsid`: the name must match whole, not
  // merely end in `sid`.
  it.each([
    [{ status: 401 }, 'We could not accept that email or username and password.'],
    [{ status: 404 }, 'Orvanta desktop access is not installed on that workspace.'],
    [{ status: 500 }, 'Sign in could not be completed.'],
    [noAnswer, 'The workspace took too long to respond.'],
    [{ headers: { 'set-cookie': 'xsid=1' } }, 'The workspace did not return an authenticated session'],
  ])('tells why it failed: %j', async (reply, sentence) => {
    const bench = await createAuthBench()
    bench.servers.on('/api/method/login', reply)
    await expect(bench.auth.login(credentials)).rejects.toThrow(sentence)
    // A login that failed must stop before the device is registered.
    expect(bench.servers.to('register_device')).toEqual([])
  })

  // Each row spoils one field of a grant that is otherwise good. The last has version 4, where the
  // accepted account record in the first test has 5.
  it.each([
    ['another device', { device_id: 'other' }],
    ['a token that is too short', { token: deviceToken(1).slice(0, -1) }],
    ['another kind of token', { token_type: 'bearer' }],
    ['an end without a zone', { expires_at: '2027-01-01T00:00:00' }],
    ['an old account record', { permission_projection_version: 4 }],
  ])('refuses a grant for %s', async (_name, change) => {
    const bench = await createAuthBench()
    // The session cookie stands second here, so it has to be found among others.
    bench.servers.on('/api/method/login', { headers: { 'set-cookie': 'a=1; sid=cookie-1' } })
    bench.servers.on('register_device', () => bench.grant(1, change))
    const sentence = 'The server did not establish a valid Orvanta session'
    await expect(bench.auth.login(credentials)).rejects.toThrow(sentence)
    // The grant is checked before it is stored; a bad one leaves no session behind.
    expect(await bench.stored()).toBeNull()
  })

  // The proof is an extra: without it the workspace session is still complete, and the failure
  // only reaches the log.
  it('goes on without the assistant when the exchange fails', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite(refusal(500))
    expect(session.vyn).toBeUndefined()
    expect(bench.logged).toContain('Enterprise Vyn AI proof was not attached')
  })

  // A 401 from the exchange, unlike the 500 above, leads to a new device token and one more
  // exchange. The session must go on with token 2 whether or not that second exchange brings a
  // proof.
  it.each([
    ['the second exchange succeeds', data({ tokens: tokens(1) }), 'access-1'],
    ['the second exchange is refused as well', refusal(401), undefined],
  ])('goes on with the rotated device token when %s', async (_name, second, proof) => {
    const bench = await createAuthBench()
    bench.servers.on('refresh_device_session', () => bench.grant(2))
    const session = await bench.signInToSite(refusal(401), second)
    expect(session.token).toBe(deviceToken(2))
    expect(session.vyn?.access_token).toBe(proof)
    expect((await bench.stored())?.token).toBe(deviceToken(2))
    // A second refusal must not rotate the token again.
    expect(bench.servers.to('refresh_device_session')).toHaveLength(1)
  })
})

describe('an assistant service that hangs', () => {
  // Signs in while the exchange is held open. The poll makes sure that the request is out before
  // the clock moves; five seconds later the sign-in resolves without a proof, and `answer` is
  // still closed.
  const signIn = async () => {
    const bench = await createAuthBench()
    const answer = gated(data({ tokens: tokens(1) }))
    const signedIn = bench.signInToSite(answer.reply)
    await expect.poll(() => bench.servers.to('/auth/enterprise/exchange')).toHaveLength(1)
    await bench.clock.pass(5_000)
    return { bench, answer, session: await signedIn }
  }

  it('keeps nobody out for more than five seconds, and its answer counts when it comes', async () => {
    const { bench, answer, session } = await signIn()
    expect(session.vyn).toBeUndefined()
    expect(bench.auth.vynAiProofIsLate).toBe(true)
    // Joins the exchange that is still open instead of starting another, which the count of one
    // request below confirms.
    const proven = bench.auth.refreshVynAiProof(session)
    answer.open()
    expect((await proven).vyn).toMatchObject({ access_token: 'access-1', source: 'enterprise' })
    expect(await bench.stored()).toEqual(await proven)
    expect(bench.servers.to('/auth/enterprise/exchange')).toHaveLength(1)
    // No timer may be left over from the five-second limit.
    expect(bench.clock.waits).toEqual([])
  })

  it('has its answer stored by an application that quits, or revoked with a sign-in that nobody wants', async () => {
    const quitting = await signIn()
    // Closing starts before the answer is let through, so its promise has to cover an exchange
    // that the sign-in itself no longer waits for.
    const closing = quitting.bench.auth.close()
    quitting.answer.open()
    await closing
    expect((await quitting.bench.stored())?.vyn?.access_token).toBe('access-1')

    const { bench, answer, session } = await signIn()
    answer.open()
    await expect.poll(async () => (await bench.stored())?.vyn).toBeDefined()
    // `session` is the record from before the answer and has no proof. The one that arrived later
    // must be found all the same and revoked.
    await bench.auth.discard(session, null)
    expect(bench.servers.to('/auth/logout')).toHaveLength(1)
    expect(await bench.stored()).toBeNull()
  })

  it('gives its answer to nobody after the sign-out', async () => {
    const { bench, answer, session } = await signIn()
    await bench.auth.logout(session)
    answer.open()
    // The late proof belongs to a session that is gone, so it is revoked rather than stored.
    await expect.poll(() => bench.servers.to('/auth/logout')).toHaveLength(1)
    expect(bench.auth.vynAiProofIsLate).toBe(false)
    expect(await bench.stored()).toBeNull()
  })
})

describe('a stored workspace session', () => {
  const account = { body: siteAccount }
  // The columns are the reply to `bootstrap`, the token that `restore` gives and the token left in
  // the file. A row with no restored token but a stored one is a session that can't be used now
  // and is kept for later; only the 401 rows lose it.
  it.each([
    ['read anew', account, deviceToken(1), deviceToken(1)],
    ['kept while the site is down', { status: 503 }, undefined, deviceToken(1)],
    ['kept after nonsense', { body: { message: {} } }, undefined, deviceToken(1)],
    ['dropped when refused', ended, undefined, undefined],
    ['dropped when refused in a plain text', { status: 401, body: 'Unauthorized' }, undefined, undefined],
    ['kept when a firewall refuses', { status: 403, body: '<html>' }, undefined, deviceToken(1)],
  ])('is %s', async (_name, bootstrap, restored, stored) => {
    const bench = await createAuthBench()
    await bench.signInToSite()
    bench.servers.on('bootstrap', bootstrap)
    expect((await bench.start().auth.restore())?.token).toBe(restored)
    expect((await bench.stored())?.token).toBe(stored)
  })

  it('loses a proof that is none, and gets a new one', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    if (!session.vyn) throw new Error('A proof was expected')
    // An enterprise proof has business 0, so one with 5 is not accepted and a new exchange takes
    // its place. `appLogo` stands for a field that the restored session doesn't carry.
    await bench.store.saveSession({ ...session, appLogo: 'old.png', vyn: { ...session.vyn, business_id: 5 } })
    bench.servers.on('bootstrap', account)
    bench.servers.on('/auth/enterprise/exchange', data({ tokens: tokens(3) }))
    const restored = await bench.start().auth.restore()
    expect(restored?.vyn).toMatchObject({ access_token: 'access-3', business_id: 0 })
    expect(restored).not.toHaveProperty('appLogo')
  })
})

describe('renewing a workspace session', () => {
  it('rotates the device token and keeps a proof that lasts', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // At 54 minutes the proof is still left alone; the tests below use 56, where it counts as near
    // its end.
    await bench.clock.pass(54 * MINUTE)
    bench.servers.on('refresh_device_session', () => bench.grant(2))
    expect(await bench.auth.refresh(session)).toMatchObject({ token: deviceToken(2), vyn: session.vyn })
    // The one request is that of the sign-in.
    expect(bench.servers.to('/auth/enterprise/exchange')).toHaveLength(1)
  })

  // The last column is when the proof was exchanged, counted from the sign-in. A refresh keeps the
  // time of the original exchange, 0, and only a new exchange moves it to 56 minutes.
  it.each([
    ['refreshed', data(tokens(2)), 'access-2', 0],
    ['exchanged anew when refused', refusal(401), 'access-3', 56 * MINUTE],
    ['left as it was when the service fails', refusal(500), 'access-1', 0],
  ])('has a proof near its end %s', async (_name, refresh, proof, exchangedAfter) => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // Computed before the clock moves; afterwards the same offset would lie 56 minutes too late.
    const exchangedAt = bench.clock.in(exchangedAfter)
    await bench.clock.pass(56 * MINUTE)
    bench.servers.on('refresh_device_session', () => bench.grant(2))
    bench.servers.on('/auth/refresh', refresh)
    bench.servers.on('/auth/enterprise/exchange', data({ tokens: tokens(3) }))
    const renewed = await bench.auth.refresh(session)
    expect(renewed.vyn).toMatchObject({ access_token: proof, exchanged_at: exchangedAt })
    expect(await bench.stored()).toEqual(renewed)
  })

  it("doesn't wait for the assistant where it has a proof", async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    await bench.clock.pass(56 * MINUTE)
    // Held open past the end of the renewal: the device token must come back renewed with the old
    // proof still on it.
    const answer = gated(data(tokens(2)))
    bench.servers.on('refresh_device_session', () => bench.grant(2))
    bench.servers.on('/auth/refresh', answer.reply)
    const renewal = bench.auth.refresh(session)
    await expect.poll(() => bench.servers.to('/auth/refresh')).toHaveLength(1)
    // The clock moves by nothing, yet the renewal resolves: with a proof at hand there are no five
    // seconds to wait, unlike at a sign-in without one.
    await bench.clock.pass(0)
    const renewed = await renewal
    expect(renewed).toMatchObject({ token: deviceToken(2), vyn: session.vyn })
    answer.open()
    // The answer that was left behind is collected by the next call for the proof.
    expect((await bench.auth.refreshVynAiProof(renewed)).vyn?.access_token).toBe('access-2')
  })

  it('ends on a refused token and refuses another person', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    const other = { user: { ...siteAccount.user, id: 'tomas@acme.test' } }
    const page = { status: 401, body: '<html>' }
    // One reply for each refresh below, in this order. The HTML page with a 401 and the 500 leave
    // the session's fate open; the 401 with the workspace's error and the one with no body end it;
    // the last is a valid grant, but for another user.
    const answers = [page, ended, { status: 401 }, { status: 500 }, () => bench.grant(2, other)]
    bench.servers.on('refresh_device_session', ...answers)
    await expect(bench.auth.refresh(session)).rejects.toThrow('answered 401')
    await expect(bench.auth.refresh(session)).rejects.toBeInstanceOf(SessionExpiredError)
    await expect(bench.auth.refresh(session)).rejects.toBeInstanceOf(SessionExpiredError)
    await expect(bench.auth.refresh(session)).rejects.toThrow('answered 500')
    await expect(bench.auth.refresh(session)).rejects.toThrow('did not establish a valid Orvanta session')
  })
})

describe("the assistant's proof", () => {
  it.each([
    ['renewed', '/auth/refresh', data(tokens(2)), 'refreshVynAiProof'],
    ['exchanged', '/auth/enterprise/exchange', data({ tokens: tokens(2) }), 'renewVynAiProofByExchange'],
  ] as const)('is stored before the application ends while it is being %s', async (_how, route, reply, renew) => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // Starts at 1 for the exchange, which the sign-in has used already, and at 0 for the refresh.
    const before = bench.servers.to(route).length
    const answer = gated(reply)
    bench.servers.on(route, answer.reply)
    const proven = bench.auth[renew](session)
    await expect.poll(() => bench.servers.to(route)).toHaveLength(before + 1)
    // Begins while the request is out. The credential it brings may be the only valid one left, so
    // closing must wait until it is stored.
    const closing = bench.auth.close()
    answer.open()
    await closing
    expect(await bench.stored()).toMatchObject({ token: session.token, vyn: { access_token: 'access-2' } })
    await proven
    // After closing, a renewal is rejected before it sends anything, as the unchanged count shows.
    await expect(bench.auth[renew](session)).rejects.toThrow('Orvanta is closing.')
    expect(bench.servers.to(route)).toHaveLength(before + 1)
  })

  it('is stored on the newest device token', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    const answer = gated(data(tokens(2)))
    bench.servers.on('/auth/refresh', answer.reply)
    const proven = bench.auth.refreshVynAiProof(session)
    await expect.poll(() => bench.servers.to('/auth/refresh')).toHaveLength(1)
    bench.servers.on('refresh_device_session', () => bench.grant(2))
    // Overtakes the proof's renewal, which began with device token 1. When the proof arrives it
    // must be added to the record with token 2; writing back the record it started from would
    // restore a replaced token.
    await bench.auth.refresh(session)
    answer.open()
    await proven
    expect(await bench.stored()).toMatchObject({ token: deviceToken(2), vyn: { access_token: 'access-2' } })
  })

  // Signing out while a renewal is open leaves it unclear which proof is valid. One revocation is
  // sent, for access-2 if the renewal brought it and for access-1 if it failed.
  it.each<[string, Parameters<typeof gated>[0], string]>([
    ['in place of the one that it replaces', data(tokens(2)), 'access-2'],
    ['unless none comes', refusal(503), 'access-1'],
  ])('is revoked after a sign-out, %s', async (_how, reply, revoked) => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    const answer = gated(reply)
    bench.servers.on('/auth/refresh', answer.reply)
    // The outcome of the renewal itself doesn't matter here; catching it keeps a rejection from
    // failing the test.
    const proven = bench.auth.refreshVynAiProof(session).catch(() => undefined)
    await expect.poll(() => bench.servers.to('/auth/refresh')).toHaveLength(1)
    // Resolves while the renewal's reply is still held, so a sign-out doesn't wait for it.
    await bench.auth.logout(session)
    answer.open()
    await proven
    const headers = bench.servers.to('/auth/logout').map(request => request.headers.Authorization)
    expect(headers).toEqual([`Bearer ${revoked}`])
  })

  it('tells that the workspace has ended the session', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // A refused refresh leads on to an exchange, for which the workspace must first give an
    // assertion. Its refusal there ends the whole session, not just the proof.
    bench.servers.on('/auth/refresh', refusal(401))
    bench.servers.on('create_vyn_ai_exchange', ended)
    await expect(bench.auth.refreshVynAiProof(session)).rejects.toBeInstanceOf(SessionExpiredError)
  })

  it('hands over the rotated session before the next exchange, which may fail after all', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // Replies to the two exchanges after the sign-in: the 401 makes the device token rotate, and
    // the 503 then fails the renewal for good.
    bench.servers.on('/auth/enterprise/exchange', refusal(401), refusal(503, 'Busy.'))
    bench.servers.on('refresh_device_session', () => bench.grant(2))
    const replaced: DesktopSession[] = []
    const proven = bench.auth.renewVynAiProofByExchange(session, async renewal => {
      replaced.push(await renewal)
      // Two requests are the sign-in's and the refused one. The third must wait until this
      // callback returns, so that the caller already holds token 2 if it fails.
      expect(bench.servers.to('/auth/enterprise/exchange')).toHaveLength(2)
      return renewal
    })
    await expect(proven).rejects.toMatchObject({ message: 'Busy.', statusCode: 503 })
    // The handed-over record has the new device token and still the old proof.
    expect(replaced).toMatchObject([{ token: deviceToken(2), vyn: session.vyn }])

    // Even a caller that still holds the old record renews, and signs out, with the new token.
    await bench.auth.logout(session)
    expect(bench.servers.to('revoke_device')[0]?.headers.Authorization).toBe(`Bearer ${deviceToken(2)}`)
  })

  it('costs one device token an hour while the service refuses the workspace', async () => {
    const bench = await createAuthBench()
    let session = await bench.signInToSite()
    let granted = 1
    bench.servers.on('/auth/enterprise/exchange', refusal(401))
    bench.servers.on('refresh_device_session', () => bench.grant(++granted))
    const ask = async () => {
      // Keeps the rotated record for the next attempt, as a real holder of the session would.
      const proven = bench.auth.renewVynAiProofByExchange(session, async renewal => {
        session = await renewal
        return session
      })
      await expect(proven).rejects.toThrow('Refused.')
      return granted
    }
    // The first attempt rotates token 1 to 2 and is refused again. The next two fail without a
    // rotation, so the number stays at 2.
    expect([await ask(), await ask(), await ask()]).toEqual([2, 2, 2])
    await bench.clock.pass(60 * MINUTE)
    // A full hour later one more rotation is allowed, to 3, and again only one.
    expect([await ask(), await ask()]).toEqual([3, 3])
  })

  // Each row breaks one limit: 31 characters with a life of 5 minutes, then 32 characters with a
  // life of 16.
  it.each([
    ['too short', 31, 5],
    ['too long-lived', 32, 16],
  ])('is not exchanged for an assertion that is %s', async (_name, length, minutes) => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    const expires_at = bench.clock.in(minutes * MINUTE)
    bench.servers.on('create_vyn_ai_exchange', { body: { assertion: 'a'.repeat(length), expires_at } })
    const exchange = bench.auth.renewVynAiProofByExchange(session)
    await expect(exchange).rejects.toThrow('The workspace did not return a valid Vyn AI exchange.')
  })
})

// In the second row two hours have passed and access-1 has run out. It is refreshed to access-8
// first, and that new proof is the one revoked.
it.each([
  ['', 0, 'access-1'],
  [', though it has run out since', 2 * 60 * MINUTE, 'access-8'],
])('signing in again at the same workspace revokes the earlier proof%s', async (_name, later, revoked) => {
  const bench = await createAuthBench()
  const earlier = await bench.signInToSite()
  await bench.clock.pass(later)
  // Used by the second row only; in the first the earlier proof is still valid and is revoked as
  // it is.
  bench.servers.on('/auth/refresh', data(tokens(8)))
  const session = await bench.signInToSite(data({ tokens: tokens(2) }))
  await bench.auth.discard(earlier, session)
  expect(bench.servers.to('/auth/logout').map(({ headers }) => headers.Authorization)).toEqual([`Bearer ${revoked}`])
  // The workspace gives its record of the device a new token, and that one must live.
  expect(bench.servers.to('revoke_device')).toEqual([])
  expect(await bench.stored()).toEqual(session)
})

describe('signing out of a workspace', () => {
  it('revokes both credentials and clears the file though neither server answers', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // Neither server replies, yet the sign-out must resolve and leave no session in the file.
    bench.servers.on('revoke_device', noAnswer)
    bench.servers.on('/auth/logout', noAnswer)
    await bench.auth.logout(session)
    expect(bench.servers.to('revoke_device')[0]?.body).toEqual({ device_id: 'DEV-1' })
    expect(bench.servers.to('/auth/logout')[0]?.headers.Authorization).toBe('Bearer access-1')
    // The device id outlives the session, so a later sign-in comes from the same device.
    expect(await bench.readFile()).toEqual({ deviceId: session.deviceId })
  })

  it('revokes the device token of a renewal that was under way', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToSite()
    // Only a placeholder: the real gate is made when the request arrives, and `answer.open()`
    // below then opens that one.
    let answer = gated({})
    bench.servers.on('refresh_device_session', () => {
      answer = gated(bench.grant(2))
      return answer.reply()
    })
    // The expectation is attached before the sign-out, so the rejection has a handler by the time
    // it comes.
    const refused = expect(bench.auth.refresh(session)).rejects.toThrow('Your Orvanta session changed')
    await expect.poll(() => bench.servers.to('refresh_device_session')).toHaveLength(1)
    await bench.auth.logout(session)
    answer.open()
    await refused
    const revoked = bench.servers.to('revoke_device').map(({ headers }) => headers.Authorization)
    // Token 1 is revoked by the sign-out. Token 2 is granted only afterwards, to a session that is
    // gone, and must be revoked too or it would stay valid at the workspace.
    expect(revoked).toEqual([`Bearer ${deviceToken(1)}`, `Bearer ${deviceToken(2)}`])
    expect(await bench.stored()).toBeNull()
  })
})
