/*
 * Runs the whole sign-in stack against scripted servers, a manual clock and a stored file, and
 * checks a Vyn session from sign-in to sign-out. Most tests sign in first, script the next answers
 * per route, act, and then compare three things: the result, the requests sent and what the file
 * holds. The numbered fixtures tell generations apart: `tokens(1)` comes with access-1, and its
 * replacement `tokens(2)` with access-2.
 */
import { describe, expect, it } from 'vitest'
import { quiet } from '../core/manual-clock.ts'
import { SessionExpiredError } from '../identity/index.ts'
import {
  createAuthBench,
  data,
  gated,
  MINUTE,
  noAnswer,
  POS,
  refusal,
  type SentRequest,
  SITE,
  tokens,
  vynAccount,
} from './scripted-auth.ts'

type Bench = Awaited<ReturnType<typeof createAuthBench>>

/**
 * Shows which generation of credential a request carried, so a test can tell whether the old or
 * the new one was revoked.
 */
const bearer = (request: SentRequest | undefined) => request?.headers.Authorization

describe('a Vyn POS session', () => {
  it('is built from the tokens and the account, and stored unreadable', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    const { deviceId } = await bench.readFile()
    // The access token lasts 60 minutes from sign-in; the ages of 1 and 61 minutes under
    // "restoring" lie on either side of that.
    expect(session).toMatchObject({
      provider: 'vyn',
      backend: 'vyn',
      authMethod: 'password',
      user: { id: '42', email: 'mara@acme.test', fullName: 'Mara Lindqvist' },
      permissions: ['sales', 'customers', 'contacts'],
      siteUrl: POS,
      token: 'access-1',
      deviceId,
      expiresAt: bench.clock.in(60 * MINUTE),
      vyn: { business_id: 7, locations: [{ id: 1, name: 'Harbour', code: 'HB' }], device_id: tokens(1).device_id },
    })
    // The device is announced under the id kept in the file, so the server and the stored session
    // speak of the same installation.
    expect(bench.servers.to('/auth/login')[0]?.body).toMatchObject({
      identifier: 'mara',
      password: 'secret',
      device: { device_uuid: deviceId, device_name: 'Orvanta · desk', platform: 'linux' },
    })
    // `toEqual` compares the full set, so an extra header fails the test as much as a missing one.
    expect(bench.servers.to('/bootstrap')[0]?.headers).toEqual({
      Authorization: 'Bearer access-1',
      'X-Mobile-Session-ID': tokens(1).session_id,
      'X-Device-ID': tokens(1).device_id,
      Accept: 'application/json',
      'User-Agent': 'Orvanta-Desktop/1.2.3 (Linux)',
    })
    // The raw file must not show the token, while reading it back through the store must give the
    // very same session.
    expect(JSON.stringify(await bench.readFile())).not.toContain('access-1')
    expect(await bench.stored()).toEqual(session)
  })

  // The last row carries perfectly good tokens and is still refused, because of its status 201.
  // The row before it has a good status but no tokens.
  it.each([
    ['the server', refusal(429, ' Too many attempts. '), { message: 'Too many attempts.', statusCode: 429 }],
    ['a proxy', { status: 502, body: undefined }, { message: 'Vyn could not complete this request.' }],
    ['no answer', noAnswer, { message: 'Vyn could not be reached. Check your connection and try again.' }],
    ['nonsense', { body: [] }, { message: 'Vyn returned an invalid response.' }],
    ['a short token', data({ tokens: { ...tokens(1), refresh_token: 'x' } }), { message: /valid device-bound token/ }],
    ['no tokens', data({}), { message: 'Vyn did not return a valid token set.' }],
    ['another status', data({ tokens: tokens(1) }, 201), { message: 'Vyn returned an invalid sign-in response.' }],
  ])('reports a sign-in refused by %s', async (_name, reply, failure) => {
    const bench = await createAuthBench()
    bench.servers.on('/auth/login', reply)
    const login = bench.auth.login({ provider: 'vyn', username: 'mara', password: 'secret' })
    // `stringMatching` takes a plain sentence as well as the pattern in the short token's row, so
    // one assertion serves the whole table.
    await expect(login).rejects.toMatchObject({
      ...failure,
      message: expect.stringMatching(failure.message),
    })
    expect(await bench.stored()).toBeNull()
  })

  it('sends no password unless the site and its API share one origin', async () => {
    const bench = await createAuthBench({ config: { vynApiUrl: 'https://elsewhere.test/mobile-app/v1' } })
    const login = bench.auth.login({ provider: 'vyn', username: 'mara', password: 'secret' })
    await expect(login).rejects.toThrow('Vyn is not configured with a valid API address.')
    // The origins are compared while the request's address is being built, so the login fails
    // before anything is sent.
    expect(bench.servers.sent).toEqual([])
  })
})

describe('renewing', () => {
  // New tokens are stored before the account is read. When that read fails, access-2 is already in
  // the file, although the caller still holds the session with access-1.
  it('goes on from the rotated tokens when reading the account had failed', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    bench.servers.on('/auth/refresh', data(tokens(2)))
    bench.servers.on('/bootstrap', noAnswer, data(vynAccount))
    await expect(bench.auth.refresh(session)).rejects.toThrow('could not be reached')
    expect((await bench.stored())?.token).toBe('access-2')

    // Called with the old session, yet it only reads the account again. A second rotation would
    // show up in the count below.
    expect(await bench.auth.refresh(session)).toMatchObject({ token: 'access-2', user: { id: '42' } })
    expect(bench.servers.to('/auth/refresh')).toHaveLength(1)
  })

  it('rotates the pending tokens, never the spent ones, once those are refused too', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    bench.servers.on('/auth/refresh', data(tokens(2)), data(tokens(3)))
    // Read in order: the first refresh rotates to 2 and gets no account. The second tries
    // access-2, is refused, rotates to 3 and then succeeds.
    bench.servers.on('/bootstrap', noAnswer, refusal(401), data(vynAccount))
    await expect(bench.auth.refresh(session)).rejects.toThrow()
    expect((await bench.auth.refresh(session)).token).toBe('access-3')
    const spent = bench.servers.to('/auth/refresh').map(({ body }) => body.refresh_token)
    // Each refresh token appears once. Sending the first one again would mean using a token that
    // the service has already replaced.
    expect(spent).toEqual([tokens(1).refresh_token, tokens(2).refresh_token])
  })

  // Silence leaves it open whether the token was spent, so the session survives and the same token
  // is tried again. An answer settles it: both a refusal and unusable tokens end the session, as
  // there is nothing left to renew with.
  it.each([
    ['a refused one', refusal(401)],
    ['one that gives nothing usable for the spent token', data({ ...tokens(2), refresh_token: 'x' })],
  ])('tries a refresh without an answer again, and ends the session on %s', async (_, answer) => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    bench.servers.on('/auth/refresh', noAnswer, answer)
    await expect(bench.auth.refresh(session)).rejects.toThrow('could not be reached')
    await expect(bench.auth.refresh(session)).rejects.toBeInstanceOf(SessionExpiredError)
    expect(bench.servers.to('/auth/refresh')).toHaveLength(2)
  })

  it('asks nobody when the stored credential is of no use', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    // The token handed in differs from the stored one, so the credential in the file does not
    // belong to this session.
    await expect(bench.start().auth.refresh({ ...session, token: 'other' })).rejects.toBeInstanceOf(SessionExpiredError)
    // After 31 days the refresh token has run out too, which the client sees from its own clock
    // without asking the server.
    await bench.clock.pass(31 * 24 * 60 * MINUTE)
    await expect(bench.auth.refresh(session)).rejects.toBeInstanceOf(SessionExpiredError)
    expect(bench.servers.to('/auth/refresh')).toEqual([])
  })
})

describe('with a full disk', () => {
  // Two ways to the same end: the store is tried again after a minute, or at the latest on
  // closing.
  it.each([
    ['a minute later', (bench: Bench) => bench.clock.pass(MINUTE)],
    ['when the application quits', (bench: Bench) => bench.auth.close()],
  ])('a renewed session goes on in memory and is stored %s', async (_when, later) => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    bench.servers.on('/auth/refresh', data(tokens(2)))
    // Gives back the function that makes room again.
    const free = await bench.fillDisk()
    expect(await bench.auth.refresh(session)).toMatchObject({ token: 'access-2' })
    expect(bench.logged).toContain('The renewed session could not be stored and goes on in memory')
    // Memory and file differ here on purpose: the session in use has access-2, the file still
    // access-1.
    expect((await bench.stored())?.token).toBe('access-1')
    await free()
    await later(bench)
    await expect.poll(async () => (await bench.stored())?.token).toBe('access-2')
    // No timer may be left over once the session is stored.
    expect(bench.clock.waits).toEqual([])
  })

  it('a sign-in fails with a sentence for the user, and leaves no credential behind', async () => {
    const bench = await createAuthBench()
    // The device id is kept in the same file, so it is written while there is still room; the
    // failure below is then that of saving the session.
    await bench.store.deviceId()
    await bench.fillDisk()
    const sentence = 'Orvanta could not update its saved sign-in.'
    await expect(bench.signInToVyn()).rejects.toThrow(sentence)
    // Closing is awaited first, so that a revocation still under way is finished before the
    // requests are counted.
    await bench.auth.close()
    expect(bench.servers.to('/auth/logout').map(bearer)).toEqual(['Bearer access-1'])
  })

  it('a sign-in to a workspace asks for nothing, so that the session kept of it lives on', async () => {
    const bench = await createAuthBench()
    const kept = await bench.signInToSite()
    // The count is taken after the first sign-in, so the comparison below covers the failed
    // attempt alone.
    const asked = bench.servers.sent.length
    await bench.fillDisk()
    await expect(bench.signInToSite()).rejects.toThrow('Orvanta could not update its saved sign-in.')
    expect(bench.servers.sent).toHaveLength(asked)
    expect(await bench.stored()).toEqual(kept)
  })
})

describe('quitting', () => {
  it('waits for the new credential to be stored, not for the account', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    // `gated` holds the reply back until `open()` is called, which lets the test act while the
    // request is in the air.
    const answer = gated(data(tokens(2)))
    bench.servers.on('/auth/refresh', answer.reply)
    // An account that never arrives: if closing waited for it, `await closing` below would hang.
    bench.servers.on('/bootstrap', () => new Promise(() => {}))
    void bench.auth.refresh(session)
    await expect.poll(() => bench.servers.to('/auth/refresh')).toHaveLength(1)
    let closed = false
    const closing = bench.auth.close().then(() => {
      closed = true
    })
    // Gives a premature close the chance to finish, so that the check for false means something.
    await quiet()
    expect(closed).toBe(false)
    answer.open()
    await closing
    expect((await bench.stored())?.token).toBe('access-2')
    // A refusal here would normally lead to a rotation. The count staying at 1 shows that a closed
    // application starts none.
    bench.servers.on('/bootstrap', refusal(401))
    await expect(bench.auth.refresh(session)).rejects.toThrow('Orvanta is closing.')
    expect(bench.servers.to('/auth/refresh')).toHaveLength(1)
  })
})

it.each(['vyn', 'erpnext'])('quitting during a sign-in to %s revokes what it gives', async provider => {
  const bench = await createAuthBench()
  await bench.signInToVyn()
  await bench.signInToSite()
  const [route, revocation, reply] =
    provider === 'vyn'
      ? (['/auth/login', '/auth/logout', data({ tokens: tokens(2) })] as const)
      : (['register_device', 'revoke_device', bench.grant(2)] as const)
  const answer = gated(reply)
  bench.servers.on(route, answer.reply)
  const signIn = bench.auth.login({ provider, username: 'mara', password: 'secret', siteUrl: SITE })
  // The expectation is attached before the answer is let through, so the rejection is never left
  // without a handler.
  const refused = expect(signIn).rejects.toThrow('Orvanta is closing.')
  // The first request comes from the preparation above, the second is the sign-in under test.
  await expect.poll(() => bench.servers.to(route)).toHaveLength(2)
  const closing = bench.auth.close()
  answer.open()
  await refused
  await closing
  // One revocation, for the credential that arrived too late; the sessions signed in before are
  // left alone.
  expect(bench.servers.to(revocation)).toHaveLength(1)
})

it("quitting while a workspace's sign-in still fetches the assistant's proof keeps both", async () => {
  const bench = await createAuthBench()
  const answer = gated(data({ tokens: tokens(1) }))
  const signIn = bench.signInToSite(answer.reply)
  await expect.poll(() => bench.servers.to('/auth/enterprise/exchange')).toHaveLength(1)
  const closing = bench.auth.close()
  answer.open()
  await closing
  // Unlike the sign-ins above, this one is completed: the workspace session is stored together
  // with the proof that arrived during closing, and `signIn` resolves.
  expect((await bench.stored())?.vyn?.access_token).toBe('access-1')
  await signIn
})

describe('restoring', () => {
  // In the table, `age` is in minutes, `bootstrap` lists the replies in order and `refreshes`
  // counts the rotations. `stored` defaults to `token`, so it is spelled out where nothing is
  // restored but the file must keep its session.
  const all = data(vynAccount)
  it.each([
    { name: 'reads the account anew', age: 1, bootstrap: [all], refreshes: 0, token: 'access-1', stored: 'access-1' },
    { name: 'rotates an expired token first', age: 61, bootstrap: [all], refreshes: 1, token: 'access-2' },
    { name: 'rotates once when refused', age: 1, bootstrap: [refusal(401), all], refreshes: 1, token: 'access-2' },
    { name: 'rotates also without a word', age: 1, bootstrap: [{ status: 401 }, all], refreshes: 1, token: 'access-2' },
    { name: 'gives up when refused again', age: 1, bootstrap: [refusal(401)], refreshes: 1, token: undefined },
    {
      name: 'keeps the session when the server is silent',
      age: 1,
      bootstrap: [noAnswer],
      refreshes: 0,
      token: undefined,
      stored: 'access-1',
    },
    {
      name: 'keeps a rotation made before the silence',
      age: 61,
      bootstrap: [noAnswer],
      refreshes: 1,
      token: undefined,
      stored: 'access-2',
    },
    {
      name: 'keeps the session when a firewall refuses',
      age: 61,
      bootstrap: [all],
      refresh: { status: 403, body: '<html>' },
      refreshes: 1,
      token: undefined,
      stored: 'access-1',
    },
  ])('$name', async ({ age, bootstrap, refresh = data(tokens(2)), refreshes, token, stored = token }) => {
    const bench = await createAuthBench()
    await bench.signInToVyn()
    await bench.clock.pass(age * MINUTE)
    bench.servers.on('/bootstrap', ...bootstrap)
    // The firewall's row answers with a 403 and HTML, which is not the service's own refusal, so
    // access-1 stays in the file for a later try.
    bench.servers.on('/auth/refresh', refresh)
    // A fresh start has only the file to go by, not what the first run held in memory.
    const restored = await bench.start().auth.restore()
    expect(restored?.token).toBe(token)
    expect(bench.servers.to('/auth/refresh')).toHaveLength(refreshes)
    expect((await bench.stored())?.token).toBe(stored)
  })

  // Each change breaks one tie between the stored session and this installation, its settings or
  // its credential. One is enough to drop it.
  it.each([
    ['another site', { siteUrl: 'https://old.vyn.test' }],
    ['another way of signing in', { provider: 'qr' as const }],
    ['another device', { deviceId: tokens(5).session_id }],
    ['a token that is not its own', { token: 'other' }],
  ])('drops a stored session of %s without a request', async (_name, change) => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    await bench.store.saveSession({ ...session, ...change })
    const asked = bench.servers.sent.length
    expect(await bench.start().auth.restore()).toBeNull()
    expect(bench.servers.sent).toHaveLength(asked)
    // The session goes but the device id stays, so the next sign-in comes from the same device.
    expect(await bench.readFile()).toEqual({ deviceId: session.deviceId })
  })

  it('makes no file where there is none', async () => {
    const bench = await createAuthBench()
    expect(await bench.auth.restore()).toBeNull()
    // Looking for a session must not write a device id either; the file still does not exist.
    await expect(bench.readFile()).rejects.toThrow('ENOENT')
  })
})

describe('signing out', () => {
  it('clears the file before it asks the server, and revokes the newest credential', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    bench.servers.on('/auth/refresh', data(tokens(2)))
    // The rotation succeeds and only the account is missing, so access-2 is the newest credential
    // while `session` still names access-1.
    bench.servers.on('/bootstrap', noAnswer)
    await expect(bench.auth.refresh(session)).rejects.toThrow()
    let fileAtRevocation: unknown
    // Reads the file at the moment the server is asked, which proves the order, and then fails:
    // signing out must succeed without an answer.
    bench.servers.on('/auth/logout', async () => {
      fileAtRevocation = await bench.readFile()
      throw noAnswer
    })
    await bench.auth.logout(session)
    expect(fileAtRevocation).toEqual({ deviceId: session.deviceId })
    expect(bench.servers.to('/auth/logout').map(bearer)).toEqual(['Bearer access-2'])
  })

  it('outlives a renewal that was under way: no file, and its new credential revoked in place of the old', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    const answer = gated(data(tokens(2)))
    bench.servers.on('/auth/refresh', answer.reply)
    const renewal = bench.auth.refresh(session)
    const refused = expect(renewal).rejects.toThrow('Your Orvanta session changed')
    await expect.poll(() => bench.servers.to('/auth/refresh')).toHaveLength(1)
    // The old refresh token is being replaced at this moment, so it is not revoked here. The
    // renewal finds itself unwanted once its answer arrives, and revokes the new credential
    // instead.
    await bench.auth.logout(session)
    answer.open()
    await refused
    expect(bench.servers.to('/auth/logout').map(bearer)).toEqual(['Bearer access-2'])
    expect(await bench.stored()).toBeNull()
  })

  it('leaves the file to a sign-in during which the session before began to be renewed', async () => {
    const bench = await createAuthBench()
    const session = await bench.signInToVyn()
    const answer = gated(data(tokens(2)))
    bench.servers.on('/auth/refresh', answer.reply)
    let renewal: Promise<unknown> | undefined
    // The keyring is asked on the way to the file.
    Object.defineProperty(bench.secrets, 'available', {
      get() {
        // `??=` starts the renewal at the first reading only, in the midst of the other sign-in's
        // save. The catch turns its failure into a value that can be checked later.
        renewal ??= bench.auth.refresh(session).catch(failure => failure)
        return true
      },
    })
    const other = await bench.signInToSite()
    answer.open()
    expect(await renewal).toBeInstanceOf(Error)
    // The renewal finishes last, yet it must not write its tokens over the newer sign-in.
    expect(await bench.stored()).toEqual(other)
  })

  it('drops an unwanted new session and leaves the active one in the file', async () => {
    const bench = await createAuthBench()
    const active = await bench.signInToVyn()
    bench.servers.on('/auth/login', data({ tokens: tokens(2) }))
    const outcome = await bench.auth.login({ provider: 'vyn', username: 'other', password: 'secret' })
    // Narrows the type as well: only an authenticated outcome has a session to discard.
    if (outcome.kind !== 'authenticated') throw new Error('A session was expected')
    await bench.auth.discard(outcome.session, active)
    expect(await bench.stored()).toEqual(active)
    // Only the discarded session's credential is revoked; access-1 remains in use.
    expect(bench.servers.to('/auth/logout').map(bearer)).toEqual(['Bearer access-2'])
  })
})
