/*
 * Exercises how the proof for the assistant service is renewed, shared between callers, retried
 * and given up, for workspaces and for Vyn POS sessions. A test starts from a restored workspace
 * or a fresh POS sign-in, whose setup calls are wiped from the record, and then scripts the
 * service's replies through `auth.answer`. A fake operation stands for the assistant and rejects
 * as many proofs as it is told to. Time moves only through the manual clock, so windows and retry
 * delays are exact. Results are read from the recorded calls, the active session and the stored
 * record.
 */
import { describe, expect, it } from 'vitest'
import { VynAiSessionInvalidError, VynAiUnavailableError } from '../assistant/index.ts'
import { quiet } from '../core/manual-clock.ts'
import { type DesktopSession, SessionExpiredError } from '../identity/index.ts'
import { DAY, HOUR, type Outcome, scriptedSession } from './scripted-broker.ts'

const MINUTE = 60_000

/** Restored to a workspace whose proof has this much left; null for none. */
const workspace = async (proofLeft: number | null, exchangedAgo = 0) => {
  const parts = scriptedSession()
  parts.auth.lifetime = 30 * DAY
  // The two ages are independent: `proofLeft` decides when a renewal is due, while `exchangedAgo`
  // matters to the Developer Mode check alone.
  const vyn =
    proofLeft === null
      ? undefined
      : parts.auth.enterpriseProof({
          expires_at: parts.clock.in(proofLeft),
          exchanged_at: parts.clock.in(-exchangedAgo),
        })
  parts.auth.file = parts.auth.issue('erpnext', 'ada', { vyn, expiresAt: undefined })
  await parts.broker.restore()
  // Restoring may leave calls of its own. Emptied here, the list holds just what the test sets
  // off.
  parts.auth.calls.length = 0
  return parts
}

/**
 * Signed in to Vyn POS, where the proof is the session's own credential. A renewal therefore shows
 * up as 'refresh' here, and as 'proof' for a workspace.
 */
const pos = async () => {
  const parts = scriptedSession()
  await parts.signIn(parts.auth.issue('vyn', 'ada'))
  parts.auth.calls.length = 0
  return parts
}

/** An operation that the service rejects this many times. Remembers the proofs it was given. */
const operation = (rejections: number, otherwise?: VynAiUnavailableError) => {
  const proofs: (string | undefined)[] = []
  const run = async (session: DesktopSession) => {
    proofs.push(session.vyn?.access_token)
    // The proof is recorded before the count is compared, so with one rejection the first call
    // sees a length of 1 and throws, and the second sees 2 and answers.
    if (proofs.length <= rejections) throw new VynAiSessionInvalidError(otherwise)
    return 'answer'
  }
  return Object.assign(run, { proofs })
}

describe('an operation of the assistant', () => {
  it('needs a signed-in user', async () => {
    await expect(scriptedSession().proofs.withVynAiSession(operation(0))).rejects.toThrow('Sign in to use Vyn AI.')
  })

  // Six and four minutes lie on either side of the point where a renewal falls due. When the
  // renewal fails, 240,000 ms left is above the minimum of 15,000 and the old proof is still sent,
  // while 10,000 is below it and the failure reaches the caller. A missing proof counts as 0 ms
  // left, so it is due and has nothing to fall back on.
  it.each<[string, number | null, Outcome, string[], string]>([
    ['uses a fresh proof as it is', 6 * MINUTE, 'ok', [], 'answer'],
    ['renews one that is due', 4 * MINUTE, 'ok', ['proof'], 'answer'],
    ['goes on with the old one when that fails', 4 * MINUTE, 'network', ['proof'], 'answer'],
    ['goes on under the token that was replaced on the way', 4 * MINUTE, 'rotated', ['proof'], 'answer'],
    ['goes on when the token was replaced as well', 4 * MINUTE, 'both', ['proof'], 'answer'],
    ['does not send one that is about to end', 10_000, 'network', ['proof'], 'could not reconnect yet'],
    ['gets the first proof', null, 'ok', ['proof'], 'answer'],
    ['fails without one', null, 'network', ['proof'], 'could not reconnect yet'],
  ])('%s', async (_name, left, outcome, calls, result) => {
    const { auth, broker, proofs } = await workspace(left)
    auth.answer = () => outcome
    // A failure becomes its message, so that one column of the table can describe answers and
    // errors alike.
    const answer = await proofs.withVynAiSession(operation(0)).catch((failure: Error) => failure.message)
    expect(answer).toContain(result)
    expect(auth.calls).toEqual(calls)
    // A replaced token must reach the store even if the proof itself then failed, as with
    // 'rotated'. Otherwise the next start would restore a token that no longer counts.
    if (outcome !== 'network' && calls.length > 0) expect(auth.file).toBe(broker.active)
  })

  it('renews a rejected proof once, for all who need it', async () => {
    const { auth, proofs } = await workspace(30 * MINUTE)
    const [one, two] = [operation(1), operation(1)]
    // Both operations are rejected with the same session, and the second finds the first one's
    // renewal in flight and gets its promise. Each then runs again, so each list holds the old
    // proof and the same new one.
    await Promise.all([proofs.withVynAiSession(one), proofs.withVynAiSession(two)])
    expect(auth.calls).toEqual(['proof'])
    expect(one.proofs).toEqual(two.proofs)
    expect(new Set(one.proofs).size).toBe(2)
  })

  // The two rows end in the same error by different paths. With 30 minutes left the proof is
  // renewed after the first rejection, and its replacement is refused too. With 4 minutes left it
  // was already renewed before the first run, so a single rejection is enough.
  it.each([
    ['rejected twice', 30 * MINUTE, 2],
    ['rejected after it was renewed', 4 * MINUTE, 1],
  ])('keeps the workspace signed in when a proof is %s', async (_name, left, rejections) => {
    const { auth, broker, proofs } = await workspace(left)
    const failure = await proofs.withVynAiSession(operation(rejections)).catch(error => error)
    expect(failure).toBeInstanceOf(VynAiUnavailableError)
    expect(failure).toMatchObject({ message: expect.stringContaining('replacement Enterprise proof') })
    expect(auth.calls).toEqual(['proof'])
    expect(broker.active).not.toBeNull()
  })

  it.each([
    ['asks for a new sign-in where the workspace has ended the session', 'refused', null],
    ['leaves a workspace signed in that refuses new proofs alone', 'ok', 'ada'],
  ] as const)('%s', async (_name, check, user) => {
    const { auth, broker, proofs } = await workspace(30 * MINUTE)
    // A refused proof alone doesn't end the session: the broker then checks the workspace itself,
    // and that second answer decides whether the user stays.
    auth.answer = call => (call === 'check' ? check : 'refused')
    await expect(proofs.withVynAiSession(operation(1))).rejects.toThrow()
    expect(broker.active?.user.id ?? null).toBe(user)
    // The screens would all be read anew.
    expect(auth.calls).not.toContain('refresh')
  })

  it('ends a Vyn POS session whose renewed credential is rejected too', async () => {
    const { auth, broker, proofs } = await pos()
    // In contrast to a workspace, there is no other credential to fall back on here, so the second
    // rejection ends the whole session.
    await expect(proofs.withVynAiSession(operation(2))).rejects.toThrow(SessionExpiredError)
    expect(auth.calls).toEqual(['refresh', 'logout ada'])
    expect(broker.active).toBeNull()
  })

  const unsaid = new VynAiUnavailableError('It could not complete this request.')
  it.each([
    ['the POS', 'without a word', pos, 'refresh', unsaid, 'could not complete'],
    ['a workspace', 'without a word', () => workspace(2 * HOUR), 'proof', unsaid, 'could not complete'],
    ['a workspace', 'in its own words', () => workspace(2 * HOUR), 'proof', undefined, 'replacement Enterprise proof'],
  ])('signs nobody out of %s when the assistant refuses everybody %s, and renews rarely', async (...given) => {
    const [, , start, renewal, otherwise, sentence] = given
    const { auth, broker, clock, proofs } = await start()
    const run = operation(99, otherwise)
    for (const renewals of [1, 2]) {
      // Long enough for the last proof to stop counting as just given, which is what allows one
      // more renewal in each round.
      await clock.pass(6 * MINUTE)
      for (const _ of [1, 2, 3]) await expect(proofs.withVynAiSession(run)).rejects.toThrow(sentence)
      // The first of three requests runs twice, before and after the renewal. The other two meet a
      // proof that was just given and stop after one run each. That makes 2 + 1 + 1 = 4 runs and
      // one renewal a round.
      expect([auth.calls, run.proofs.length]).toEqual([Array(renewals).fill(renewal), renewals * 4])
    }
    expect(broker.active?.user.id).toBe('ada')
  })

  it('never runs for the next user', async () => {
    const { auth, broker, proofs, signIn } = await workspace(4 * MINUTE)
    let give: (outcome: Outcome) => void = () => {}
    // Only the proof is held open, so the sign-out and the next sign-in can finish while the
    // renewal still waits.
    auth.answer = call => (call === 'proof' ? new Promise(resolve => (give = resolve)) : 'ok')
    const run = operation(0)
    const answer = proofs.withVynAiSession(run)
    await quiet()
    await broker.logout()
    await signIn(auth.issue('vyn', 'bea'))
    // The expectation is attached before the answer is released, so the rejection has a handler
    // when it comes.
    const refused = expect(answer).rejects.toThrow('changed while Vyn AI was reconnecting')
    give('ok')
    await refused
    expect(run.proofs).toEqual([])
    expect(auth.file).toBe(broker.active)
  })
})

describe('a workspace without a proof', () => {
  it.each(['network', 'rotated'] as const)('tries ever more rarely until it has one (%s)', async outcome => {
    const { auth, broker, clock } = await workspace(null)
    auth.answer = () => outcome
    // The delay stays at the last step once the list is used up, hence 60 minutes twice. With
    // 'rotated' the token changes on each try, and the count must go on rather than start again at
    // 5 seconds.
    for (const wait of [5_000, 30_000, 2 * MINUTE, 10 * MINUTE, 60 * MINUTE, 60 * MINUTE]) {
      expect(clock.waits[0]).toBe(wait)
      await clock.pass(wait)
    }
    auth.answer = () => 'ok'
    await clock.pass(60 * MINUTE)
    expect(broker.active?.vyn?.source).toBe('enterprise')
    // Longer timers may remain; what must be gone is a further step of the recovery.
    expect(clock.waits.filter(wait => wait <= 60 * MINUTE)).toEqual([])
    expect(auth.misuses).toEqual([])
  })

  it('takes up at once what the assistant service answers late', async () => {
    const parts = scriptedSession()
    parts.auth.vynAiProofIsLate = true
    await parts.signIn(parts.auth.issue('erpnext', 'ada'))
    // The flag was read at sign-in, where it turned the first delay of 5 seconds into 0. It is
    // lowered before the clock runs because recovery is scheduled even for a session with a proof
    // while it is up.
    parts.auth.vynAiProofIsLate = false
    await parts.clock.pass(0)
    expect(parts.auth.calls).toEqual(['signIn', 'proof'])
    expect(parts.broker.active?.vyn?.source).toBe('enterprise')
  })

  it('stays signed in where the account reaches the assistant alone and a proof costs its token', async () => {
    const { auth, broker, clock, signIn } = scriptedSession()
    await signIn(auth.issue('erpnext', 'ada', { permissions: [] }))
    auth.answer = () => 'both'
    await clock.pass(5_000)
    expect(broker.active?.vyn?.source).toBe('enterprise')
  })

  it('asks for nothing more once the application ends', async () => {
    const { auth, broker, clock, logged } = await workspace(null)
    // With this flag the retry delay is 0, so without the check for a closing broker each failure
    // would lead straight to the next attempt.
    auth.vynAiProofIsLate = true
    await broker.close()
    await clock.pass(DAY)
    expect(auth.calls).toEqual([])
    expect(logged.filter(line => line.includes('deferred')).length).toBeLessThan(3)
    expect(clock.waits).toEqual([])
  })

  it('stops trying at sign-out', async () => {
    const { broker, clock } = await workspace(null)
    await broker.logout()
    expect(clock.waits).toEqual([])
  })
})

it('holds a request back while a new proof costs the token of the workspace, and not for the assistant', async () => {
  const { auth, broker, proofs } = await workspace(30 * MINUTE)
  const old = broker.active
  if (!old) throw new Error('not signed in')
  let give: (outcome: Outcome) => void = () => {}
  // Each question put to the service replaces `give`, so one call of it releases only the step
  // that is waiting at that moment.
  auth.answer = () => new Promise(resolve => (give = resolve))
  const renewal = proofs.refreshVynAiSession(old)
  expect(await broker.upToDateSession()).toBe(old)
  give('both')
  await quiet()
  // Not awaited yet: the token is being replaced, and this request settles only after the next
  // `give`.
  const held = broker.upToDateSession()
  give('ok')
  const renewed = await held
  expect(renewed?.token).not.toBe(old.token)
  expect(renewed).toBe(broker.active)
  // A request that the old one was refused for doesn't wait either, nor does one for the proof begin another renewal.
  await broker.expireRefused(old)
  // The renewal in flight was moved on to the record with the new token, so asking with that
  // record joins it. The single 'proof' at the end shows this.
  if (renewed) void proofs.refreshVynAiSession(renewed)
  await quiet()
  give('ok')
  await renewal
  expect([auth.calls, broker.active?.token]).toEqual([['proof'], renewed?.token])
})

it('answers a refused assistant connection with a new proof, then only with a reconciliation', async () => {
  const { auth, broker, clock, refusals, said } = await workspace(30 * MINUTE)
  said.length = 0
  refusals.enterprise()
  await quiet()
  expect(said).toEqual(['orvanta:session:updated', 'reconnect assistant'])
  refusals.enterprise()
  // Read without a pause, since a refusal within the retry window asks for the reconciliation
  // before anything is awaited.
  expect(said.at(-1)).toBe('reconcile')
  // Its service may be well again by then. Where it isn't, the proof stays.
  await clock.pass(5 * MINUTE)
  expect(said.at(-1)).toBe('reconnect assistant')
  refusals.enterprise()
  expect(said.at(-1)).toBe('reconcile')
  // The reconnection opened a new window of 60 seconds. It has to end later than now to count, so
  // after a full minute it is over and the next refusal may ask for a proof again.
  await clock.pass(MINUTE)
  expect(auth.calls).toEqual(['proof'])
  auth.answer = () => 'network'
  refusals.enterprise()
  await quiet()
  expect(auth.calls).toEqual(['proof', 'proof'])
  expect(said.at(-1)).toBe('reconcile')
  expect(broker.active).not.toBeNull()
})

describe('Developer Mode', () => {
  it('wants an exchange of the last 55 minutes', async () => {
    // Exactly 55 minutes still counts as recent, as the limit is inclusive; 56 is stale.
    const recent = await workspace(30 * MINUTE, 55 * MINUTE)
    await recent.proofs.freshenDeveloperModeProof()
    expect(recent.auth.calls).toEqual([])
    await recent.proofs.freshenDeveloperModeProof(true)
    expect(recent.auth.calls).toEqual(['exchange'])

    const old = await workspace(30 * MINUTE, 56 * MINUTE)
    old.auth.answer = () => 'network'
    // Unforced, a failed exchange is only logged and the caller goes on. Forced, the same failure
    // is thrown.
    await old.proofs.freshenDeveloperModeProof()
    expect(old.logged).toContain('Developer Mode proof refresh deferred')
    await expect(old.proofs.freshenDeveloperModeProof(true)).rejects.toThrow('offline')
  })

  it('says why it is not offered', async () => {
    const { broker, proofs } = await workspace(30 * MINUTE, 56 * MINUTE)
    const stale = broker.active && proofs.developerModeNotOffered(broker.active)
    expect(stale).toMatchObject({ code: 'ENTERPRISE_ASSERTION_STALE', retrySameToken: false })
    const native = await pos()
    expect(native.broker.active && native.proofs.developerModeNotOffered(native.broker.active)).toMatchObject({
      message: 'Developer Mode is available only to eligible Vyn Enterprise businesses.',
      code: undefined,
    })
  })
})
