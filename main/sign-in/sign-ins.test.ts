/*
 * Drives the whole sign-in service through a bench of scripted servers, a clock that the tests
 * move and a record of the browser pages opened. It covers passwords with their verification
 * codes, sign-in by the browser and sign-in by QR code. Besides the outcome, many cases check what
 * was sent, how often, and what is left waiting afterwards. Where a route gets several replies,
 * they are meant for successive requests, so the order of calls within a case matters.
 */
import { describe, expect, it } from 'vitest'
import { createAuthBench, data, gated, MINUTE, noAnswer, POS, refusal, tokens, vynAccount } from './scripted-auth.ts'

const credentials = { provider: 'vyn', username: 'mara', password: 'secret' }

describe('what people type', () => {
  // Each row overrides part of a valid workspace request. The username is trimmed before it is
  // judged, so blanks alone count as missing, whereas the tab in a password makes it invalid.
  it.each([
    [{ provider: 'google' }, 'Unsupported authentication provider.'],
    [{ provider: 'vyn' }, 'This sign-in method is not enabled.'],
    [{ username: '  ' }, 'Email or username is required.'],
    [{ username: 'a'.repeat(321) }, 'Email or username is invalid.'],
    [{ password: '' }, 'Password is required.'],
    [{ password: 'a\tb' }, 'Password is invalid.'],
    [{ siteUrl: 'acme' }, 'Enter a valid workspace address.'],
    [{ siteUrl: 'https://acme.enterprise.vyn.test/app' }, 'Enter a valid Vyn Enterprise workspace.'],
  ])('is refused before anything is sent: %j', async (change, sentence) => {
    // Google is switched on here, so its refusal comes from the password form not taking that
    // provider; vyn is switched off to reach the other sentence.
    const authProviders = { erpnext: true, vyn: false, qr: true, google: true, apple: true }
    const bench = await createAuthBench({ config: { authProviders } })
    const request = { provider: 'erpnext', username: 'mara', password: ' ', siteUrl: 'https://acme.test', ...change }
    await expect(bench.auth.login(request)).rejects.toThrow(sentence)
    // A refusal that came only after a request would already have let the password out.
    expect(bench.servers.sent).toEqual([])
  })
})

describe('a verification code', () => {
  // The lifetime is in seconds, so 600 ends ten minutes after the answer. An empty target is
  // allowed, as for the authenticator; the last table of this group shows that a missing one is
  // not.
  const challenge = {
    two_factor_required: true,
    challenge_token: 'c'.repeat(64),
    method: 'email',
    methods: [
      { id: 'email', target: 'mara@acme.test' },
      { id: 'authenticator', target: '' },
    ],
    expires_in: 600,
  }

  // Leaves a sign-in halfway, with its challenge pending. Calling ask again starts a further
  // sign-in on the same bench, with a challenge and handle of its own.
  const challenged = async () => {
    const bench = await createAuthBench()
    bench.servers.on('/auth/login', data(challenge, 202))
    bench.servers.on('/bootstrap', data(vynAccount))
    const ask = async () => {
      const outcome = await bench.auth.login(credentials)
      // Narrows the outcome to the kind that carries a challenge, and stops the case at its cause
      // if the sign-in went another way.
      if (outcome.kind !== 'two_factor') throw new Error('A challenge was expected')
      return outcome.challenge
    }
    return { bench, ask, asked: await ask() }
  }

  it('signs in; a wrong one may be followed by another, and two at once may not', async () => {
    const { bench, asked } = await challenged()
    const { handle } = asked
    // Callers get a handle and never the server's challenge token: toEqual would fail on an extra
    // field.
    expect(asked).toEqual({
      handle,
      method: 'email',
      methods: challenge.methods,
      expiresAt: bench.clock.in(10 * MINUTE),
    })
    // Holds back the server's answer, so the first attempt is still under way when the second code
    // and the resend arrive. Both must be turned away without ending the challenge.
    const answer = gated(refusal(422, 'That code is not correct.'))
    bench.servers.on('/auth/two-factor', answer.reply, data(tokens(1)))
    const first = bench.auth.verifyTwoFactor({ handle, code: '111111' })
    // The expectation is attached before the gate opens, so the rejection already has a handler
    // when it comes.
    const refused = expect(first).rejects.toThrow('That code is not correct.')
    const busy = 'This verification challenge is already being processed.'
    await expect(bench.auth.verifyTwoFactor({ handle, code: '222222' })).rejects.toThrow(busy)
    await expect(bench.auth.resendTwoFactor({ handle })).rejects.toThrow(busy)
    answer.open()
    await refused

    // The wrong code didn't use up the challenge. The blanks around this one are trimmed, as the
    // body checked below shows.
    const session = await bench.auth.verifyTwoFactor({ handle, code: ' 222222 ' })
    expect(session).toMatchObject({ provider: 'vyn', authMethod: 'password', token: 'access-1' })
    const sent = { challenge_token: challenge.challenge_token, code: '222222' }
    expect(bench.servers.to('/auth/two-factor').at(-1)?.body).toEqual(sent)
    // A successful code does use it up, even though its ten minutes are not over.
    await expect(bench.auth.verifyTwoFactor({ handle, code: '222222' })).rejects.toThrow('no longer available')
  })

  it.each([
    ['12345', 'Verification code is invalid.'],
    ['1'.repeat(33), 'Verification code is invalid.'],
    ['', 'Verification code is required.'],
  ])('is not sent when it is %j', async (code, sentence) => {
    const { bench, asked } = await challenged()
    await expect(bench.auth.verifyTwoFactor({ handle: asked.handle, code })).rejects.toThrow(sentence)
    expect(bench.servers.to('/auth/two-factor')).toEqual([])
  })

  it('comes again by another method, for a new while', async () => {
    const { bench, asked } = await challenged()
    const { handle } = asked
    // Moves on before the resend, so a new end can be told from the old one: the challenge now
    // lasts until minute 15 instead of minute 10.
    await bench.clock.pass(5 * MINUTE)
    const again = { challenge_token: challenge.challenge_token, method: 'authenticator', expires_in: 600 }
    // The first reply names another method than the one asked for and is refused. The challenge
    // survives that, and the second reply renews it.
    bench.servers.on('/auth/two-factor/resend', data({ ...again, method: 'email' }), data(again))
    const request = { handle, method: 'authenticator' }
    await expect(bench.auth.resendTwoFactor(request)).rejects.toThrow('invalid verification challenge')
    const renewed = { ...asked, method: 'authenticator', expiresAt: bench.clock.in(10 * MINUTE) }
    expect(await bench.auth.resendTwoFactor(request)).toEqual(renewed)
    await expect(bench.auth.resendTwoFactor({ handle, method: 'sms' })).rejects.toThrow('not available')
    // Lands exactly on the new end, which already counts as expired.
    await bench.clock.pass(10 * MINUTE)
    await expect(bench.auth.resendTwoFactor({ handle })).rejects.toThrow('has expired. Sign in again.')
  })

  it('is awaited for the last five sign-ins, and for none after signing out', async () => {
    const { bench, ask, asked } = await challenged()
    // Five more make six in all, so the oldest is dropped. The next one is still held: its failure
    // is the server's own "Refused.", which means that the code was sent.
    const later = [await ask(), await ask(), await ask(), await ask(), await ask()]
    bench.servers.on('/auth/two-factor', refusal(422))
    const verify = (handle = '') => bench.auth.verifyTwoFactor({ handle, code: '111111' })
    await expect(verify(asked.handle)).rejects.toThrow('no longer available')
    await expect(verify(later[0]?.handle)).rejects.toThrow('Refused.')
    // Signing out drops pending challenges too, even when there is no session to end.
    await bench.auth.logout(null)
    await expect(verify(later[4]?.handle)).rejects.toThrow('no longer available')
  })

  // Each row spoils one thing in an otherwise good challenge. The last one shows that a lifetime
  // over 3,600 seconds is not accepted.
  it.each([
    ['a wrong status', data(challenge, 200)],
    ['no mark', data({ ...challenge, two_factor_required: false }, 202)],
    ['a method twice', data({ ...challenge, methods: [challenge.methods[0], challenge.methods[0]] }, 202)],
    ['a method that is not offered', data({ ...challenge, method: 'sms' }, 202)],
    ['no target', data({ ...challenge, methods: [{ id: 'email' }] }, 202)],
    ['an hour and a second', data({ ...challenge, expires_in: 3_601 }, 202)],
  ])('is not awaited after a challenge with %s', async (_name, reply) => {
    const bench = await createAuthBench()
    bench.servers.on('/auth/login', reply)
    await expect(bench.auth.login(credentials)).rejects.toThrow('Vyn returned an invalid verification challenge.')
  })
})

describe('signing in by the browser', () => {
  // Returns with the browser page open and the sign-in still waiting for its link. The state must
  // be read from the opened page, since a link counts only if it brings the same one back.
  const begin = async () => {
    const bench = await createAuthBench()
    bench.servers.on('/auth/desktop/exchange', data({ tokens: tokens(1) }))
    bench.servers.on('/bootstrap', data(vynAccount))
    const session = bench.auth.beginOAuth({ provider: 'google' })
    // Some cases let the sign-in fail before they look at it. This handler keeps that from being
    // reported as unhandled, while the promise itself still rejects for the test.
    session.catch(() => {})
    // The page opens some asynchronous steps after the call, so its address can't be read straight
    // away.
    await expect.poll(() => bench.opened).toHaveLength(1)
    const state = bench.opened[0]?.searchParams.get('state')
    return { bench, session, state }
  }

  it('goes through the link that leads back, and past others', async () => {
    const { bench, session, state } = await begin()
    const [page] = bench.opened
    expect(`${page?.origin}${page?.pathname}`).toBe(`${POS}/desktop-auth/google`)
    expect([...(page?.searchParams.keys() ?? [])]).toEqual(['state', 'redirect_uri', 'device_uuid'])
    // The first link has another scheme and the second another host. Both carry the right state,
    // so only their addresses can be the reason for passing them over; the exchange below must
    // then show "the-code" and not "x".
    bench.auth.receiveDeepLink(`other://auth/callback?state=${state}&code=x`)
    bench.auth.receiveDeepLink(`orvanta://open?state=${state}&code=x`)
    bench.auth.receiveDeepLink(`orvanta://auth/callback?state=${state}&code=the-code`)
    expect(await session).toMatchObject({ provider: 'google', authMethod: 'google' })
    expect(bench.servers.to('/auth/desktop/exchange')[0]?.body).toMatchObject({
      provider: 'google',
      code: 'the-code',
      redirect_uri: 'orvanta://auth/callback',
    })
    // The timeout has to be withdrawn on success, or it would stay behind for a sign-in that is
    // over.
    expect(bench.clock.waits).toEqual([])
  })

  // STATE stands for the real value, which is known only once the page is open. A wrong state ends
  // the sign-in instead of being ignored, and a right one without a code counts as cancelled.
  it.each([
    ['state=other&code=x', 'The authentication response could not be verified'],
    ['state=STATE&error=access_denied', 'access_denied'],
    ['state=STATE', 'google sign-in was cancelled'],
  ])('ends on a link with %s', async (query, sentence) => {
    const { bench, session, state } = await begin()
    bench.auth.receiveDeepLink(`orvanta://auth/callback?${query.replace('STATE', `${state}`)}`)
    await expect(session).rejects.toThrow(sentence)
    expect(bench.servers.sent).toEqual([])
  })

  it('waits three minutes', async () => {
    const { bench, session } = await begin()
    await bench.clock.pass(3 * MINUTE)
    await expect(session).rejects.toThrow('google sign-in timed out')
  })

  it('hears the link even while the system is still opening the browser, and ends when it cannot', async () => {
    const bench = await createAuthBench()
    bench.servers.on('/auth/desktop/exchange', data({ tokens: tokens(1) }))
    bench.servers.on('/bootstrap', data(vynAccount))
    // The link arrives from inside the opening, which then never settles. The sign-in succeeds
    // only if it listens before it opens the browser and doesn't wait for the opening to finish.
    bench.whenOpening(() => {
      bench.auth.receiveDeepLink(`orvanta://auth/?state=${bench.opened[0]?.searchParams.get('state')}&code=x`)
      return new Promise(() => {})
    })
    expect(await bench.auth.beginOAuth({ provider: 'apple' })).toMatchObject({ provider: 'apple' })
    bench.whenOpening(() => Promise.reject(new Error('No browser')))
    await expect(bench.auth.beginOAuth({ provider: 'apple' })).rejects.toThrow('No browser')
    expect(bench.clock.waits).toEqual([])
  })
})

describe('signing in by a QR code', () => {
  const id = tokens(70).session_id
  const route = `/auth/desktop/trusted-sign-in/${id}`

  // Scripts each step on the server for one request that lasts two minutes. The device token comes
  // only with the first answer, and later answers repeat the id, kind and expiry, which the app
  // compares with what it holds.
  const create = async () => {
    const bench = await createAuthBench()
    const expires_at = bench.clock.in(2 * MINUTE)
    const answer = (status: string, more = {}) => data({ id, kind: 'qr', status, expires_at, ...more })
    const secrets = { device_token: 'q'.repeat(64), qr_image: 'data:image/png;base64,AAAA' }
    bench.servers.on('/auth/desktop/trusted-sign-in', answer('pending', secrets))
    bench.servers.on(`${route}/status`, answer('approved'))
    bench.servers.on(`${route}/finalize`, answer('consumed', { tokens: tokens(1) }))
    bench.servers.on(`${route}/cancel`, answer('cancelled'))
    bench.servers.on('/bootstrap', data(vynAccount))
    const challenge = await bench.auth.createQr()
    return { bench, answer, challenge, handle: challenge.handle }
  }

  it('is completed once the phone has approved it', async () => {
    const { bench, challenge, handle } = await create()
    const shown = { handle, qrImage: 'data:image/png;base64,AAAA', expiresAt: bench.clock.in(2 * MINUTE) }
    expect(challenge).toEqual({ ...shown, status: 'pending' })
    // The app goes by the last status it has seen, so it must poll once before it can finalize,
    // although the server would already say "approved".
    await expect(bench.auth.finalizeQr(handle)).rejects.toThrow('Approve this QR sign-in request before continuing.')
    expect(await bench.auth.qrStatus(handle)).toEqual({ ...shown, status: 'approved' })
    expect(await bench.auth.finalizeQr(handle)).toMatchObject({ provider: 'qr', authMethod: 'qr', token: 'access-1' })
    await expect(bench.auth.finalizeQr(handle)).rejects.toThrow('no longer available')
  })

  // The tokens come only once, so a failure after they arrive must not lose them. The first
  // finalize gets them and fails on the account; the second reads the account again with the same
  // tokens.
  it('asks for the tokens once, though the account could not be read at first and time went on', async () => {
    const { bench, answer, handle } = await create()
    await bench.auth.qrStatus(handle)
    // This poll begins before the finalize and is answered after it. Its late "approved" must not
    // push the request back to a state in which the tokens would be asked for again.
    const poll = gated(answer('approved'))
    bench.servers.on(`${route}/status`, poll.reply)
    const late = bench.auth.qrStatus(handle)
    bench.servers.on('/bootstrap', noAnswer, data(vynAccount))
    const first = bench.auth.finalizeQr(handle)
    await expect(bench.auth.finalizeQr(handle)).rejects.toThrow('already being finalized')
    await expect(first).rejects.toThrow('could not be reached')
    poll.open()
    await late
    // Well past the two minutes of the code, whose expiry no longer matters once the tokens are
    // there.
    await bench.clock.pass(5 * MINUTE)
    expect(await bench.auth.finalizeQr(handle)).toMatchObject({ token: 'access-1' })
    expect(bench.servers.to(`${route}/finalize`)).toHaveLength(1)
  })

  it('revokes tokens that it got for nothing', async () => {
    const { bench, handle } = await create()
    await bench.auth.qrStatus(handle)
    bench.servers.on('/bootstrap', noAnswer)
    bench.servers.on('/auth/logout', data({}))
    await expect(bench.auth.finalizeQr(handle)).rejects.toThrow()
    // After the failure the tokens are kept for another try, so they are revoked only when the
    // request is given up.
    expect(bench.servers.to('/auth/logout')).toEqual([])
    await bench.auth.cancelQr(handle)
    expect(bench.servers.to('/auth/logout')).toHaveLength(1)
  })

  // The second column is what the failed poll shows, the third the status of the next one. An
  // expiry is final, even though the server would then answer "pending"; the other failures leave
  // the request open. Retry-After is in seconds and is kept between 2 and 300: 1 becomes 2,000 ms
  // and 600 becomes 300,000 ms. Without it a 429 waits five seconds.
  it.each([
    [refusal(404, 'Gone.'), { status: 'failed', error: 'Gone.' }, 'pending'],
    [refusal(410, 'Too late.'), { status: 'expired', error: 'Too late.' }, 'expired'],
    [refusal(400, 'Too late.', 'TRUSTED_SIGN_IN_EXPIRED'), { status: 'expired', error: 'Too late.' }, 'expired'],
    [refusal(423, 'Locked.'), { status: 'reconnecting', error: 'Locked.', retryAfterMs: 3_000 }, 'pending'],
    [refusal(429, 'Slow.'), { status: 'reconnecting', error: 'Slow.', retryAfterMs: 5_000 }, 'pending'],
    [
      { ...refusal(429, 'Slow.'), headers: { 'retry-after': '1' } },
      { status: 'reconnecting', error: 'Slow.', retryAfterMs: 2_000 },
      'pending',
    ],
    [
      { ...refusal(429, 'Slow.'), headers: { 'retry-after': '600' } },
      { status: 'reconnecting', error: 'Slow.', retryAfterMs: 300_000 },
      'pending',
    ],
    [noAnswer, { status: 'reconnecting', retryAfterMs: 5_000 }, 'pending'],
  ])('answers a failed poll', async (reply, view, next) => {
    const { bench, answer, challenge, handle } = await create()
    bench.servers.on(`${route}/status`, reply, answer('pending'))
    expect(await bench.auth.qrStatus(handle)).toEqual({ ...challenge, ...view })
    expect((await bench.auth.qrStatus(handle)).status).toBe(next)
  })

  it('believes only answers that speak of it', async () => {
    const { bench, answer, handle } = await create()
    // The clock reading 62 minutes ahead, marked as one hour east of UTC, is the instant two
    // minutes ahead. Expiries must therefore be compared as times and not as text.
    const sameInstant = bench.clock.in(62 * MINUTE).replace('Z', '+01:00')
    const second = bench.clock.in(2 * MINUTE + 1_000)
    bench.servers.on(
      `${route}/status`,
      answer('approved', { expires_at: second }),
      answer('approved', { id: tokens(71).session_id }),
      answer('done'),
      answer('pending', { expires_at: sameInstant }),
    )
    // The first three replies are wrong in their expiry, id and status in turn. Refusing them
    // leaves the request alive, so the fourth is still accepted.
    for (let time = 0; time < 3; time++)
      await expect(bench.auth.qrStatus(handle)).rejects.toThrow('Vyn returned an invalid QR sign-in status.')
    expect((await bench.auth.qrStatus(handle)).status).toBe('pending')
  })

  it('expires, and is cancelled at the server when it is left', async () => {
    const { bench, handle } = await create()
    // The scripted server gives both requests the same id, so their cancellations are counted on
    // one route; the handles keep them apart.
    const left = await bench.auth.createQr()
    await bench.auth.cancelQr(left.handle)
    expect(bench.servers.to(`${route}/cancel`)).toHaveLength(1)
    await bench.clock.pass(2 * MINUTE)
    // The app tells the expiry from its own clock, without a request to the server.
    expect((await bench.auth.qrStatus(handle)).status).toBe('expired')
    expect(bench.servers.to(`${route}/status`)).toEqual([])
    await expect(bench.auth.finalizeQr(handle)).rejects.toThrow('This QR sign-in request has expired.')
    await bench.auth.logout(null)
    // Signing out cancels the expired request as well, which makes two with the one left earlier.
    expect(bench.servers.to(`${route}/cancel`)).toHaveLength(2)
    await expect(bench.auth.qrStatus(handle)).rejects.toThrow('no longer available')
  })

  it('needs a desktop', async () => {
    const bench = await createAuthBench({ facts: { os: 'other' } })
    await expect(bench.auth.createQr()).rejects.toThrow('QR sign-in is available only in the desktop app.')
  })
})
