/*
 * Drives a session broker against a scripted sign-in service and a clock moved by hand, and checks
 * what becomes of the one active session. The parts come from scriptedSession: auth.answer decides
 * how a call ends, auth.calls lists what was asked, auth.file is the stored session, and said
 * collects what the screens and the connection were told. The races follow one pattern: hold an
 * answer back, start the work, let it settle with quiet(), do something that competes, release the
 * answer, and compare. The last block does the same with random steps and answers, and checks
 * after each step that broker, file and observers don't contradict each other.
 */
import { describe, expect, it, vi } from 'vitest'
import { quiet } from '../core/manual-clock.ts'
import { randomFrom, runRandomly } from '../core/scripted-random.ts'
import { type DesktopSession, SessionExpiredError } from '../identity/index.ts'
import { REFUSED_UNSAID } from '../realtime/index.ts'
import { type Call, DAY, HOUR, type Outcome, scriptedSession } from './scripted-broker.ts'

const MINUTE = 60_000

/** Keeps the answer to one kind of call back until it is given. */
const holdBack = (auth: ReturnType<typeof scriptedSession>['auth'], held: Call) => {
  // Only a placeholder: the function given to a Promise runs at once, so the real resolver is in
  // place before holdBack returns.
  let give: (outcome: Outcome) => void = () => {}
  const answer = new Promise<Outcome>(resolve => {
    give = resolve
  })
  // Replaces whatever auth.answer was before, and answers the other kinds of call with 'ok' at
  // once. The promise is shared, so after the release later calls of the held kind get the same
  // outcome without waiting.
  auth.answer = call => (call === held ? answer : 'ok')
  return (outcome: Outcome = 'ok') => {
    give(outcome)
    // Lets a caller await the release together with the work that follows from it.
    return quiet()
  }
}

describe('restoring', () => {
  it('reads the stored session once for everyone, and not at all while one is active', async () => {
    const { auth, broker, bound } = scriptedSession()
    auth.file = auth.issue('vyn', 'ada')
    const [first, second] = await Promise.all([broker.restore(), broker.restore()])
    expect(first?.user.id).toBe('ada')
    // The same object, not merely an equal one: the second caller joined the read that was already
    // running.
    expect(second).toBe(first)
    await broker.restore()
    expect(auth.calls).toEqual(['restore'])
    expect(bound.session).toBe(broker.active)
    // Taking up a stored session doesn't count as a change of session, so the generation stays
    // where it began.
    expect(broker.generation).toBe(0)
  })

  it('drops what it found when somebody signed out meanwhile, and removes it from the file', async () => {
    const { auth, broker } = scriptedSession()
    auth.file = auth.issue('vyn', 'ada')
    const answer = holdBack(auth, 'restore')
    const restored = broker.restore()
    await quiet()
    const out = broker.logout()
    await quiet()
    // The sign-out is already asked for, but it waits for the read to end. Only then can it remove
    // what the read has found.
    expect(auth.calls).toEqual(['restore'])
    await answer()
    expect(await restored).toBeNull()
    await out
    expect(auth.file).toBeNull()
  })

  it('waits, like a sign-in, for a running sign-out', async () => {
    const { auth, broker, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    const answer = holdBack(auth, 'revoke')
    const out = broker.logout()
    const restored = broker.restore()
    const signedIn = signIn(auth.issue('vyn', 'bea'))
    await quiet()
    // While the revocation is held back, neither the restore nor the second sign-in has reached
    // the service: a second 'signIn' would be listed here.
    expect(auth.calls).toEqual(['signIn', 'logout ada'])
    await answer()
    await out
    // The restore was asked for before bea signed in. It finds what the sign-out has left, which
    // is nothing, and doesn't pick up her session.
    expect(await restored).toBeNull()
    await signedIn
    expect(auth.file).toBe(broker.active)
    expect(broker.active?.user.id).toBe('bea')
  })
})

describe('restoring in the background', () => {
  it('comes after a sign-in that runs, which a page need not wait for and hears of', async () => {
    const { auth, broker, said, signIn } = scriptedSession()
    auth.file = auth.issue('erpnext', 'old')
    const answer = holdBack(auth, 'signIn')
    const signedIn = signIn(auth.issue('erpnext', 'ada'))
    const restored = broker.restoreInBackground()
    await quiet()
    // The answer to the sign-in is still held back, so this line would hang if a page had to wait
    // for it. The page gets null now and learns of the session by the event checked at the end.
    expect(await broker.restore()).toBeNull()
    await answer()
    await signedIn
    expect((await restored)?.user.id).toBe('ada')
    // The stored session of 'old' isn't read at all: after the sign-in there is an active session,
    // and the background takes that one.
    expect(auth.calls).not.toContain('restore')
    expect(auth.file).toBe(broker.active)
    expect(said).toEqual(['orvanta:session:updated'])
  })

  it('leaves a page alone that waits for the same answer', async () => {
    const { auth, broker, said } = scriptedSession()
    auth.file = auth.issue('vyn', 'ada')
    const found = await Promise.all([broker.restoreInBackground(), broker.restore(), broker.restoreInBackground()])
    expect(found.map(session => session?.user.id)).toEqual(['ada', 'ada', 'ada'])
    // With a page among those waiting, its own answer brings the session, so no event is sent for
    // it, although two background calls were served by the same read.
    expect(said).toEqual([])
  })

  it('tells the screens', async () => {
    const { auth, broker, said } = scriptedSession()
    expect(await broker.restoreInBackground()).toBeNull()
    // Finding nothing is no news, so the screens hear only of the second attempt, which finds a
    // session.
    expect(said).toEqual([])
    auth.file = auth.issue('vyn', 'ada')
    await broker.restoreInBackground()
    expect(said).toEqual(['orvanta:session:updated'])
  })
})

it.each<['vyn' | 'erpnext', string]>([
  ['vyn', 'bea'],
  ['erpnext', 'ada'],
])('a session kept without a network is revoked when somebody signs in (%s, %s)', async (backend, user) => {
  const { auth, broker, signIn } = scriptedSession()
  auth.file = auth.issue(backend, 'ada')
  auth.answer = () => 'network'
  await expect(broker.restore()).rejects.toThrow('You are still signed in')
  // The same failure that a page gets as an error is plain null for the background. The session
  // stays in the file in both cases.
  expect(await broker.restoreInBackground()).toBeNull()
  auth.answer = () => 'ok'
  await signIn(auth.issue(backend, user))
  // The kept session of ada goes only after the new sign-in has succeeded. That holds for the same
  // person on another backend as well, as the second row shows: what is replaced is the session,
  // not the user.
  expect(auth.calls).toEqual(['restore', 'restore', 'signIn', 'discard ada'])
  expect(auth.file).toBe(broker.active)
})

it('a page that asks for a kept session while somebody signs in still hears that it is kept', async () => {
  const { auth, broker, signIn } = scriptedSession()
  auth.file = auth.issue('vyn', 'ada')
  auth.answer = () => 'network'
  await expect(broker.restore()).rejects.toThrow('You are still signed in')
  const answer = holdBack(auth, 'signIn')
  // The expectation is attached before the answer is released, so the rejection has a handler from
  // the start.
  const refused = expect(signIn(auth.issue('vyn', 'bea'))).rejects.toThrow('offline')
  // Unlike a page that asks during a sign-in with nothing known to be kept, which gets null, this
  // one gets the error again, although the sign-in hasn't been decided.
  await expect(broker.restore()).rejects.toThrow('You are still signed in')
  await answer('network')
  await refused
  // The failed sign-in has cost nothing: the kept session is still in the file, and can be
  // restored now that holdBack answers this call with 'ok'.
  expect((await broker.restore())?.user.id).toBe('ada')
})

describe('two sign-ins side by side', () => {
  const start = async () => {
    const parts = scriptedSession()
    const answers: ((outcome: Outcome) => void)[] = []
    // Each sign-in adds its own resolver, in the order of asking: answers[0] belongs to ada and
    // answers[1] to bea. Other calls, such as the revocation of the loser, must not be held back.
    parts.auth.answer = call => (call === 'signIn' ? new Promise(resolve => answers.push(resolve)) : 'ok')
    const first = parts.signIn(parts.auth.issue('vyn', 'ada'))
    const second = parts.signIn(parts.auth.issue('erpnext', 'bea'))
    await quiet()
    answers[0]?.('ok')
    await first
    return { ...parts, second, answer: () => answers[1]?.('ok') }
  }

  it('leave the later one, which the screens go over to, and the earlier one is revoked', async () => {
    const { auth, broker, said, second, answer } = await start()
    answer()
    await second
    await quiet()
    expect(broker.active?.user.id).toBe('bea')
    expect(auth.file).toBe(broker.active)
    expect(auth.calls).toContain('discard ada')
    // A first sign-in on its own adds nothing to this list. Both entries come from the change from
    // ada to bea.
    expect(said).toEqual(['orvanta:session:updated', 'connect'])
  })

  it('leave none when the user signed out before the later one was there', async () => {
    const { auth, broker, second, answer } = await start()
    await broker.logout()
    answer()
    // An earlier sign-in that succeeds doesn't stop the later one, but a sign-out in between does.
    // The service has already issued a credential by then, so it is discarded instead of being
    // left valid.
    await expect(second).rejects.toThrow('Your Orvanta session changed.')
    expect([broker.active, auth.file]).toEqual([null, null])
    expect(auth.calls).toContain('discard bea')
  })
})

describe('renewing', () => {
  it('wakes daily for a distant expiry and renews a week before it', async () => {
    const { auth, broker, clock, signIn } = scriptedSession()
    auth.lifetime = 30 * DAY
    // The assistant's proof comes along with the sign-in. Otherwise the one fetched in the
    // background soon afterwards would appear among the calls that are compared below.
    await signIn(auth.issue('erpnext', 'ada', { vyn: auth.enterpriseProof() }))
    // The renewal is due 30 - 7 = 23 days from now, but the timer is set for one day only and
    // looks again each time it wakes.
    expect(clock.waits).toEqual([DAY])
    // Up to one millisecond before the 23 days are over, the daily wakings must not have renewed
    // anything.
    await clock.pass(23 * DAY - 1)
    expect(auth.calls).toEqual(['signIn'])
    await clock.pass(1)
    expect(auth.calls).toEqual(['signIn', 'refresh'])
    expect(auth.file).toBe(broker.active)
  })

  it('makes up after a sleep for what its timer has missed', async () => {
    const { auth, broker, clock, signIn } = scriptedSession()
    auth.lifetime = 30 * DAY
    await signIn(auth.issue('erpnext', 'ada', { vyn: auth.enterpriseProof() }))
    broker.afterSleep()
    // No time has passed, so waking changes nothing: a second entry here would mean a second timer
    // beside the first.
    expect(clock.waits).toEqual([DAY])
    // Moves the time without running timers, as a sleep does. 25 days are past the 23 after which
    // the renewal is due, so the next call of afterSleep has something to make up for.
    vi.spyOn(clock, 'now').mockReturnValue(clock.now() + 25 * DAY)
    broker.afterSleep()
    await clock.pass(MINUTE)
    expect(auth.calls).toEqual(['signIn', 'refresh'])
  })

  it('keeps through a sleep that a refused credential was to be renewed within a minute', async () => {
    const { auth, broker, clock, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    auth.answer = () => 'network'
    await expect(broker.active && broker.renewRefused(broker.active)).rejects.toThrow('offline')
    auth.answer = () => 'ok'
    broker.afterSleep()
    // The credential itself still looks good for longer. If afterSleep planned anew from its
    // expiry alone, the second refresh wouldn't come within this minute.
    await clock.pass(MINUTE)
    expect(auth.calls).toEqual(['signIn', 'refresh', 'refresh'])
  })

  it.each([
    [undefined, []],
    ['soon', [1_000]],
  ])('with the expiry %j waits %j', async (expiresAt, waits) => {
    const { auth, clock, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada', { expiresAt }))
    // Without an expiry there is nothing to wait for, so no timer is set. One that isn't a date
    // still gets a timer, after a second, rather than being taken for a session that doesn't end.
    expect(clock.waits).toEqual(waits)
  })

  it.each<['vyn' | 'erpnext', number]>([
    ['vyn', 4 * MINUTE],
    ['erpnext', 4 * DAY],
  ])('renews a short-lived token of %s after half of its life', async (backend, lifetime) => {
    const { auth, clock, proofs, signIn } = scriptedSession()
    auth.lifetime = lifetime
    await signIn(auth.issue(backend, 'ada', backend === 'erpnext' ? { vyn: auth.enterpriseProof() } : {}))
    // Using the assistant's proof must not bring the renewal forward or ask for another proof: the
    // calls are still just the sign-in afterwards.
    await proofs.withVynAiSession(async () => {})
    await clock.pass(lifetime / 2 - 1)
    expect(auth.calls).toEqual(['signIn'])
    // Stops one millisecond before the first token would end. With 4 minutes, the renewal comes at
    // 2, and the new token would be due at 4, just out of reach, so exactly one refresh is seen.
    await clock.pass(lifetime / 2)
    expect(auth.calls).toEqual(['signIn', 'refresh'])
  })

  it('tries again after a minute and tells the screens of the new record', async () => {
    const { auth, broker, clock, said, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    const before = broker.active
    auth.answer = () => 'network'
    await clock.pass(HOUR - 5 * MINUTE)
    // The first attempt has failed within these 55 minutes. A network failure alone leaves the
    // very same record active while its credential is still good.
    expect(broker.active).toBe(before)
    auth.answer = () => 'ok'
    await clock.pass(MINUTE)
    expect(broker.active?.token).not.toBe(before?.token)
    expect(said).toEqual(['orvanta:session:updated', 'connect'])
  })

  it.each(['refused', 'network'] as const)('ends a workspace session that is over (%s)', async outcome => {
    const { auth, broker, clock, said, signIn } = scriptedSession()
    await signIn(auth.issue('erpnext', 'ada', { vyn: auth.enterpriseProof() }))
    auth.answer = call => (call === 'refresh' ? outcome : 'ok')
    await clock.pass(2 * HOUR)
    expect(broker.active).toBeNull()
    expect(auth.file).toBeNull()
    // The order matters to those who listen: the connection is closed and the user's data cleared
    // before the screens are told. A network failure ends the session too, once it lasts beyond
    // the expiry.
    expect(said).toEqual(['disconnect', 'clear ada', 'orvanta:session:expired'])
  })

  it('tries again later where a new proof for the assistant came before the failure', async () => {
    const { auth, broker, clock, proofs, signIn } = scriptedSession()
    auth.lifetime = 2 * DAY
    await signIn(auth.issue('erpnext', 'ada', { vyn: auth.enterpriseProof() }))
    const { token } = broker.active ?? {}
    const answer = holdBack(auth, 'proof')
    const proof = broker.active && proofs.refreshVynAiSession(broker.active)
    await clock.pass(DAY)
    // Wraps the function from holdBack instead of replacing it, so that the proof stays under the
    // control of answer() while each refresh from here on fails.
    const { answer: otherwise } = auth
    auth.answer = call => (call === 'refresh' ? 'network' : otherwise(call))
    await answer()
    await proof
    // The proof has put a new record in place of the old one, but the workspace's token is the
    // same, and the refresh has failed.
    expect(broker.active?.token).toBe(token)
    auth.answer = () => 'ok'
    await clock.pass(HOUR)
    // The retry must survive the exchange of the record. If it were tied to the record that the
    // renewal began with, nobody would renew the current one.
    expect(broker.active?.token).not.toBe(token)
  })

  it('is shared by all who ask for the same record, and refused for an older one', async () => {
    const { auth, broker, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    const before = broker.active
    if (!before) throw new Error('not signed in')
    const [one, two] = await Promise.all([broker.renewActiveSession(before), broker.renewActiveSession(before)])
    expect(one).toBe(two)
    expect(auth.calls).toEqual(['signIn', 'refresh'])
    // The record was replaced by the renewal above, so its credential is spent and must not be
    // sent again. Whoever still holds it can ask activeVynSuccessor for the record that followed.
    await expect(broker.renewActiveSession(before)).rejects.toThrow('changed while it was reconnecting')
    expect(broker.activeVynSuccessor(before)).toBe(one)
  })

  it('leaves nothing behind when the user signs out meanwhile', async () => {
    const { auth, broker, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    const answer = holdBack(auth, 'refresh')
    const renewal = broker.active && broker.renewActiveSession(broker.active)
    // Comes back while the answer to the refresh is still held, so a sign-out doesn't depend on a
    // renewal that hangs.
    await broker.logout()
    // The expectation stands first in the list, so it is attached before answer() lets the renewal
    // go on.
    await Promise.all([expect(renewal).rejects.toThrow(), answer()])
    expect([broker.active, auth.file]).toEqual([null, null])
  })

  it('stores the new credential before the process ends, and begins no other', async () => {
    const { auth, broker, clock, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    const answer = holdBack(auth, 'refresh')
    await clock.pass(HOUR - 5 * MINUTE)
    let closed = false
    const closing = broker.close().then(() => {
      closed = true
    })
    await quiet()
    // Closing has to wait here: the service may already have replaced the old credential, and the
    // new one would be lost if the process ended before it was stored.
    expect(closed).toBe(false)
    await answer()
    await closing
    expect(auth.file).toBe(broker.active)
    await clock.pass(DAY)
    expect(auth.calls).toEqual(['signIn', 'refresh'])
  })

  it('ends with the application: no later request spends a credential', async () => {
    const { auth, broker, clock, proofs, signIn } = scriptedSession()
    // The first proof is fetched in the background, a few seconds after the sign-in.
    await signIn(auth.issue('erpnext', 'ada'))
    const session = broker.active
    await broker.close()
    await clock.pass(DAY)
    if (!session) throw new Error('not signed in')
    await expect(broker.renewActiveSession(session)).rejects.toThrow('Orvanta is closing.')
    await expect(proofs.refreshVynAiSession(session)).rejects.toThrow()
    // Neither the timers that a day would have set off, nor the background proof, nor the two
    // direct requests have reached the service.
    expect(auth.calls).toEqual(['signIn'])
  })

  it('expires a session that came back without anything to show', async () => {
    const { auth, broker, signIn } = scriptedSession()
    // Neither permissions nor a proof for the assistant, so there is nothing that this account
    // reaches. With an enterprise proof, empty permissions are enough to survive a renewal, as the
    // realtime cases below show.
    await signIn(auth.issue('erpnext', 'ada', { permissions: [] }))
    await expect(broker.active && broker.renewActiveSession(broker.active)).rejects.toThrow(SessionExpiredError)
    await quiet()
    expect(auth.file).toBeNull()
  })
})

it('renews the credential that was refused, not the one that the request began with', async () => {
  const { auth, broker, signIn } = scriptedSession()
  await signIn(auth.issue('vyn', 'ada'))
  const begun = broker.active as DesktopSession
  const refused = await broker.renewActiveSession(begun)
  const send = async ({ token }: DesktopSession) => {
    // Goes by the active record, not by the one it was handed, so it keeps refusing until the
    // second record has been replaced. Renewing for begun, the oldest, would be of no use, since
    // its credential was spent before.
    if (broker.active === refused) throw new SessionExpiredError()
    return token
  }
  expect(await broker.renewing(begun, send)).toBe(broker.active?.token)
  expect(auth.calls).toEqual(['signIn', 'refresh', 'refresh'])
})

describe('a request refused long ago', () => {
  it('ends the session only while its credential is the one that counts', async () => {
    const { auth, broker, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    const refused = broker.active
    const answer = holdBack(auth, 'refresh')
    if (refused) void broker.renewActiveSession(refused)
    // Asked while the renewal of the same record runs. It has to wait for the outcome: by then
    // another credential counts, and the refusal says nothing about that one.
    const late = broker.expireRefused(refused)
    await answer()
    await late
    expect(broker.active?.user.id).toBe('ada')
    await broker.expireRefused(broker.active)
    expect(broker.active).toBeNull()
  })

  it('counts for a workspace whose assistant proof alone was renewed', async () => {
    const { auth, broker, proofs, signIn } = scriptedSession()
    await signIn(auth.issue('erpnext', 'ada'))
    const refused = broker.active
    if (refused) await proofs.refreshVynAiSession(refused)
    // A new record, but with the workspace credential that was refused. Comparing records alone
    // would take the refusal for outdated and leave a dead session active.
    expect(broker.active).not.toBe(refused)
    await broker.expireRefused(refused)
    expect(broker.active).toBeNull()
  })
})

it('ends when an earlier sign-in, given up by a sign-out, comes through during a renewal', async () => {
  const { auth, broker, signIn } = scriptedSession()
  const answers: ((outcome: Outcome) => void)[] = []
  // Everything but revocations waits, in the order of asking: 0 is the sign-in that is given up, 1
  // the one that counts and 2 the refresh.
  auth.answer = call => (call === 'revoke' ? 'ok' : new Promise(give => answers.push(give)))
  const givenUp = signIn(auth.issue('vyn', 'ada')).catch(() => undefined)
  await broker.logout()
  const signedIn = signIn(auth.issue('vyn', 'ada'))
  await quiet()
  answers[1]?.('ok')
  await signedIn
  const renewal = broker.renewActiveSession(broker.active as DesktopSession)
  // The late sign-in is for the same person and backend as the active session, and it comes
  // through between the start of the refresh and its answer.
  answers[0]?.('ok')
  await givenUp
  answers[2]?.('ok')
  await expect(renewal).rejects.toThrow(SessionExpiredError)
  // Its credential is dead, and the new one was lost.
  expect(broker.active).toBeNull()
})

it('gives way to another sign-in that was stored while it was renewed', async () => {
  const { auth, broker, said, signIn } = scriptedSession()
  await signIn(auth.issue('vyn', 'ada'))
  // Kept by kind of call, so that the answers below can be given in a chosen order, whichever was
  // asked first.
  const answers = new Map<Call, (outcome: Outcome) => void>()
  auth.answer = call => new Promise(give => answers.set(call, give))
  auth.isSlow = () => true
  // Turns the failure into a value, which can be checked at the end and isn't reported as
  // unhandled meanwhile.
  const renewal = broker.renewActiveSession(broker.active as DesktopSession).catch(failure => failure)
  const signedIn = signIn(auth.issue('erpnext', 'bea'))
  for (const call of ['signIn', 'refresh', 'exchange'] as const) {
    await quiet()
    answers.get(call)?.('ok')
  }
  expect((await signedIn).user.id).toBe('bea')
  expect(await renewal).toBeInstanceOf(Error)
  expect(auth.file).toBe(broker.active)
  // The renewal fails, but its session has already been followed by another. Telling the screens
  // of an expiry would sign bea out of view.
  expect(said).not.toContain('orvanta:session:expired')
})

it("has nobody wait for the renewal of another person's session, nor hear of its end", async () => {
  const { auth, broker, signIn } = scriptedSession()
  await signIn(auth.issue('vyn', 'ada'))
  const answer = holdBack(auth, 'refresh')
  const renewal = broker.renewActiveSession(broker.active as DesktopSession).catch(failure => failure)
  await broker.logout()
  await signIn(auth.issue('erpnext', 'bea'))
  const asked = broker.upToDateSession().catch(failure => failure)
  // The refusal is for ada's credential and arrives when bea is signed in. It ends the renewal,
  // not the session that is active now.
  await answer('refused')
  expect(await renewal).toBeInstanceOf(SessionExpiredError)
  expect((await asked)?.user?.id).toBe('bea')
})

it.each([
  ['goes on for whoever has signed in again', 'ada', 'ada'],
  ['isn’t handed over to the next user', 'bea', 'Your Orvanta session changed while it was reconnecting.'],
])('a request that waits for a renewal %s', async (_name, next, outcome) => {
  const { auth, broker, signIn } = scriptedSession()
  await signIn(auth.issue('vyn', 'ada'))
  const answer = holdBack(auth, 'refresh')
  const renewal = broker.renewActiveSession(broker.active as DesktopSession).catch(failure => failure)
  await quiet()
  // Asked before the sign-out, so it waits on behalf of ada. When the renewal fails it may go on
  // only with a session of the same person: handing it bea's would run ada's request under another
  // account.
  const asked = broker.upToDateSession().then(
    session => session?.user.id,
    (failure: Error) => failure.message,
  )
  await broker.logout()
  await signIn(auth.issue('vyn', next))
  await answer()
  expect(await renewal).toBeInstanceOf(Error)
  expect(await asked).toBe(outcome)
  // A request made afterwards isn't bound to the earlier user and gets whoever is signed in.
  expect((await broker.upToDateSession())?.user.id).toBe(next)
})

it('tells observers in order, past one that fails', async () => {
  const { auth, broker, logged, signIn } = scriptedSession()
  const seen: unknown[] = []
  const stop = broker.observe(() => {
    throw new TypeError('no')
  })
  broker.observe((session, reason) => seen.push([session?.user.id, reason]))
  await broker.restore()
  await signIn(auth.issue('vyn', 'ada'))
  await broker.logout()
  stop()
  // Stopping twice must be harmless: the other observer still hears of the expiry below.
  stop()
  await broker.expireSession()
  expect(seen).toEqual([
    [undefined, undefined],
    ['ada', undefined],
    [undefined, 'logout'],
    [undefined, 'expired'],
  ])
  // The failing observer was there for three of the four events, and each failure is logged
  // without keeping the next observer from being told.
  expect(logged.filter(line => line === 'Main session observer failed')).toHaveLength(3)
})

describe('realtime', () => {
  it('renews refused credentials once a minute at most, and for real after a failure', async () => {
    const { auth, broker, clock, refusals, signIn } = scriptedSession()
    // Long enough that the regular renewal, due after days, doesn't mix with those that the
    // refusals cause.
    auth.lifetime = 6 * DAY
    await signIn(auth.issue('vyn', 'ada'))
    auth.answer = () => 'network'
    refusals.vyn()
    await quiet()
    auth.answer = () => 'ok'
    await clock.pass(MINUTE)
    // The first refresh failed, so the binding noted no retry. The second is the broker's own, and
    // doesn't open the binding's window of a minute either.
    expect(auth.calls).toEqual(['signIn', 'refresh', 'refresh'])

    refusals.vyn()
    await quiet()
    // The refusal above renewed and set the window to end 60,000 ms later. After exactly that time
    // the end is no longer greater than now, so the next refusal renews again instead of ending
    // the session.
    await clock.pass(MINUTE)
    refusals.vyn()
    await quiet()
    expect(broker.active?.user.id).toBe('ada')
    // No time has passed since the last renewal, and the refused record is the one it gave: this
    // is the case that ends the session.
    refusals.vyn()
    await quiet()
    expect(broker.active).toBeNull()
  })

  it('signs nobody out when it refuses everybody without a word, and tries again later', async () => {
    const { auth, broker, clock, refusals, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    for (const _ of [1, 2]) {
      refusals.vyn(REFUSED_UNSAID)
      await quiet()
    }
    // The credential has just been given, so a refusal without a reason only plans a renewal for
    // later. Neither of the two spends a credential now.
    expect(auth.calls).toEqual(['signIn'])
    await clock.pass(6 * MINUTE)
    // Two refusals have planned one renewal between them, not one each.
    expect([auth.calls, broker.active?.user.id]).toEqual([['signIn', 'refresh'], 'ada'])
  })

  it('waits for the renewal that runs when the credentials are refused again meanwhile', async () => {
    const { auth, broker, refusals, signIn } = scriptedSession()
    await signIn(auth.issue('vyn', 'ada'))
    let renew = (_: Outcome) => {}
    auth.answer = () => new Promise(give => (renew = give))
    refusals.vyn()
    await quiet()
    refusals.vyn()
    // The second refusal finds no noted retry yet, since the first is noted only after its renewal
    // succeeds. It joins the running renewal; were it counted as a refusal of renewed credentials,
    // ada would be signed out.
    await quiet()
    renew('ok')
    await quiet()
    expect(broker.active?.user.id).toBe('ada')
    expect(auth.calls).toEqual(['signIn', 'refresh'])
  })

  it('stays up for whoever needs it in the background, until the session ends', async () => {
    const { auth, binding, broker, said, signIn } = scriptedSession()
    expect(() => binding.connect()).toThrow('No authorized Orvanta workspace is available')
    await signIn(auth.issue('vyn', 'ada'))
    binding.keepInBackground(true)
    binding.keepInBackground(true, 'native-approvals')
    // A page takes it over as it is.
    binding.connect()
    binding.disconnect()
    // The second owner adds nothing, because the connection already serves the session. The page
    // gets its status instead of a new connection, and its disconnect does nothing while owners
    // remain.
    expect(said).toEqual(['connect', 'status'])
    await broker.logout()
    // Both owners are still registered, yet the end of the session closes the connection: they
    // keep it from a page's disconnect only.
    expect(said).toEqual(['connect', 'status', 'disconnect', 'clear ada'])
  })

  it('gives an account that reaches only the assistant only that connection', async () => {
    const { auth, binding, broker, said, signIn } = scriptedSession()
    await signIn(auth.issue('erpnext', 'ada', { permissions: [], vyn: auth.enterpriseProof() }))
    binding.connect()
    binding.keepInBackground(true)
    // Once for the page and once for the new background owner. Neither may open the workspace's
    // own connection, for which this account has no permissions.
    expect(said).toEqual(['reconnect assistant', 'reconnect assistant'])
    said.length = 0
    if (broker.active) await broker.renewActiveSession(broker.active)
    expect(said).toEqual(['orvanta:session:updated', 'disconnect', 'reconnect assistant'])
    // The approvals of a workspace are told by its own connection.
    binding.keepInBackground(true, 'native-approvals')
    // The one exception: with this owner an erpnext session gets the workspace's connection even
    // without permissions for its screens.
    expect(said.at(-1)).toBe('connect')
  })
})

describe('in any order', () => {
  const run = async (seed: number) => {
    const random = randomFrom(seed)
    // Gives undefined for an empty list in spite of the type, so callers make sure that there is
    // something to pick from.
    const pick = <T>(list: readonly T[]): T => list[Math.floor(random() * list.length)] as T
    const parts = scriptedSession()
    const { auth, bound, broker, clock, proofs, refusals, signIn } = parts
    const waiting: { call: Call; give: (outcome: Outcome) => void }[] = []
    // Collects every record that was ever active, and null, so that later steps can come with
    // outdated ones, as slow requests do.
    const records = new Set([broker.active])
    let observed = broker.active
    broker.observe((session, reason) => {
      // A reason tells why a session ended, so it may come only with null.
      expect(session === null || reason === undefined).toBe(true)
      observed = session
      records.add(session)
    })
    auth.answer = call => new Promise(give => waiting.push({ call, give }))
    auth.isSlow = () => broker.active !== null

    const failures: unknown[] = []
    const start = (work: Promise<unknown>) => void work.catch(failure => failures.push(failure))
    const reply = (outcomes: readonly Outcome[]) => {
      const next = pick(waiting)
      waiting.splice(waiting.indexOf(next), 1)
      const outcome = pick(outcomes)
      // Only a new proof can cost the workspace's token.
      const costly = outcome === 'rotated' || outcome === 'both'
      // Elsewhere these two outcomes are replaced by 'ok', so the run goes on with a possible
      // answer instead of losing its turn.
      next.give(costly && !['proof', 'exchange'].includes(next.call) ? 'ok' : outcome)
    }
    const steps: (() => void)[] = [
      () => start(signIn(auth.issue(pick(['vyn', 'erpnext']), pick(['ada', 'bea'])))),
      () => start(broker.restore()),
      () => start(broker.logout()),
      () => start(broker.expireSession()),
      () => start(broker.afterRefusal(new SessionExpiredError(pick([undefined, new Error()])), pick([...records]))),
      () => broker.active && start(broker.renewActiveSession(broker.active)),
      () => {
        const send = async () => {
          if (random() < 0.6) throw new SessionExpiredError(pick([undefined, new Error()]))
        }
        // The picked record may be null, from before a sign-in, and then the active one stands in.
        if (broker.active) start(broker.renewing(pick([...records]) ?? broker.active, send))
      },
      () => broker.active && start(proofs.refreshVynAiSession(broker.active)),
      () => start(proofs.freshenDeveloperModeProof(true)),
      () => refusals.vyn(),
      () => refusals.enterprise(),
      () => start(clock.pass(pick([1_000, MINUTE, HOUR]))),
    ]
    const check = () => {
      expect(bound.session).toBe(broker.active)
      expect(observed).toBe(broker.active)
      expect(auth.misuses).toEqual([])
    }
    for (let step = 0; step < 60; step++) {
      if (waiting.length > 0 && random() < 0.6) reply(['ok', 'ok', 'ok', 'network', 'refused', 'rotated', 'both'])
      else pick(steps)()
      // The checks hold only between steps: while work is under way, broker and observers may
      // differ for a moment.
      await quiet()
      check()
    }
    // An answer can lead to further calls, which join the list, so this goes on until none is left
    // rather than once over the list.
    while (waiting.length > 0) {
      reply(['ok'])
      await quiet()
      check()
    }
    // A session in the file that could not be restored waits there for the next start.
    if (broker.active) expect(auth.file).toEqual(broker.active)
    // Not awaited, because its own calls are held back too and are answered only in the loop
    // below.
    start(broker.logout())
    await quiet()
    while (waiting.length > 0) {
      reply(['ok'])
      await quiet()
    }
    // This covers a stored session that was never restored as well: a sign-out empties the file
    // even when nothing was active.
    expect([broker.active, auth.file]).toEqual([null, null])
    for (const failure of failures) expect(failure).toBeInstanceOf(Error)
  }

  it('holds one session, the one in the file, and never sends a replaced credential', () => runRandomly(run))
})
