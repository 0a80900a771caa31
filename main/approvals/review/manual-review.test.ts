// Decisions on screen, made at the workspace of this machine.

import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startRoutedServices } from '../../../local-services/routed-services.ts'
import type { ApprovalAttempt } from '../journal.ts'
import { choiceOf, ScriptedReviews, stateOf } from '../scripted-review.ts'
import type { ApprovalReviewCoordinator } from './coordinator.ts'

/**
 * The site is started once for all tests here, so whatever one test changes in it stays until the
 * switches are reset.
 */
const services = await startRoutedServices()
const { switches } = services
let folder: string
let reviews: ScriptedReviews

beforeEach(async () => {
  // The reset comes before signing in, as a fault left by the last test could otherwise hit the
  // sign-in itself.
  switches.reset()
  // The record of decisions lies in this folder. A fresh one for each test keeps an entry left by
  // one test from blocking a request in the next.
  folder = await mkdtemp(join(tmpdir(), 'orvanta-approvals-'))
  reviews = await ScriptedReviews.signIn(services, folder)
})
afterEach(async () => {
  // A review that is still open can leave a timer on the scripted clock. Tests that stop before a
  // decision therefore call invalidate() at their end.
  expect(reviews.clock.waits).toEqual([])
  await rm(folder, { recursive: true })
})

/** Up to the prepared decision. */
const prepare = async (coordinator: ApprovalReviewCoordinator, requestId: string, reason = '') => {
  // Each call starts a review of its own, so a test can call this again for the same request after
  // a decision has failed.
  await coordinator.start(requestId, { mode: 'manual' })
  const reviewing = stateOf(coordinator)
  expect(reviewing.phase).toBe('reviewing')
  await coordinator.prepareManual(reviewing.viewId, choiceOf(reviewing, 'Approve'), reason)
  // The ids are read from the state after preparing. Without a confirmation the id becomes an
  // empty string, and the phase is not checked here, so a failed preparation first shows in the
  // confirmManual() that follows.
  const { viewId, confirmationId = '' } = stateOf(coordinator)
  return { viewId, confirmationId }
}

it('decides on exactly what was shown', async () => {
  const coordinator = reviews.start()
  const { request_id, summary } = await reviews.request('expense')
  await coordinator.start(request_id, { mode: 'manual' })
  const { viewId, actions, summary: shown } = stateOf(coordinator)
  expect(shown).toContain(`Expense Claim ${summary.name}. Requested by ${summary.employee_name}.`)
  const reject = choiceOf(stateOf(coordinator), 'Reject')
  // An unknown choice, a blank reason, a control character and a reason of 2,001 characters are
  // all turned down with the same message. None of them ends the review: the valid call below uses
  // the same viewId.
  for (const [choice, reason] of [
    ['x', ''],
    [reject, ' '],
    [reject, 'a\u0001'],
    [reject, 'a'.repeat(2_001)],
  ] as const)
    await expect(coordinator.prepareManual(viewId, choice, reason)).rejects.toThrow('provide its required reason')
  // The journal entry further down has an action id of 64 hexadecimal digits. Nothing of that form
  // may reach the screen, so tests find a choice by its label through choiceOf().
  expect(JSON.stringify(actions)).not.toMatch(/[0-9a-f]{64}/)
  // The line break at the end is deliberate: the confirmation has to show the reason exactly as it
  // was typed, not a trimmed copy.
  await coordinator.prepareManual(viewId, reject, 'Twice the same taxi.\n')
  const confirming = stateOf(coordinator)
  // No changes are shown that could be reviewed.
  const message = 'Confirm this exact action and reason.'
  expect(confirming).toMatchObject({
    ...{ phase: 'confirming', message, actionLabel: 'Reject' },
    reason: 'Twice the same taxi.\n',
  })
  // A wrong confirmation id is refused without using up the real one, which still works in the
  // next call.
  await expect(coordinator.confirmManual(viewId, 'x')).rejects.toThrow('Use the confirmation shown')
  // The first call is not awaited, so the second arrives while it is still running, like a double
  // click. The second must fail, and the count of decisions below must stay at one.
  const confirmed = coordinator.confirmManual(viewId, confirming.confirmationId ?? '')
  await expect(coordinator.confirmManual(viewId, confirming.confirmationId ?? '')).rejects.toThrow()
  await confirmed
  expect(stateOf(coordinator)).toMatchObject({
    phase: 'completed',
    message: 'Native decision completed: Reject. Current state: Rejected.',
  })
  expect(reviews.decisions()).toHaveLength(1)
  // An entry is written before a decision is sent and removed when its outcome is known, so
  // nothing may be left for this identity.
  expect(await reviews.journal().list((await reviews.source().open()).capabilities.identity)).toEqual([])
  // A newly opened connection is asked, so the answer comes from the site and not from what the
  // coordinator remembers.
  const left = await (await reviews.source().open()).inbox('expense')
  expect(left.items.map(item => item.request_id)).not.toContain(request_id)
})

// Both cases strike between showing the request and preparing the decision. The second ignores the
// name it is given and replaces the site's answer instead.
it.each<[string, (name: string) => unknown]>([
  ['the claim is changed while it is read', name => switches.change('expenses', name, { remarks: 'and a dinner' })],
  ['the site answers with another request', answerAnother],
])('prepares nothing when %s', async (_, happens) => {
  const coordinator = reviews.start()
  const { request_id, summary } = await reviews.request('expense')
  await coordinator.start(request_id, { mode: 'manual' })
  await happens(summary.name)
  const state = stateOf(coordinator)
  // This call resolves even though nothing could be prepared. The failure is told by the phase
  // "manual", unlike bad input, which rejects.
  await coordinator.prepareManual(state.viewId, choiceOf(state, 'Approve'), '')
  expect(stateOf(coordinator).phase).toBe('manual')
  expect(reviews.decisions()).toEqual([])
})

it('shows no character that would turn round what follows it', async () => {
  const coordinator = reviews.start()
  const { request_id } = await reviews.request('expense')
  const detail = await (await reviews.source().open()).detail(request_id)
  // U+202E makes the text after it run from right to left. The site's real detail is taken and
  // only this name is changed, so the rest of the answer stays valid.
  detail.summary.employee_name = 'Tomas \u202e'
  switches.fault({ path: 'orvanta.desktop_api.approval_detail', body: { message: detail } })
  await coordinator.start(request_id, { mode: 'manual' })
  // Only the override character goes. The space before it stays, so "Tomas ", followed by the full
  // stop of the sentence, gives "Tomas . Site".
  expect(stateOf(coordinator)).toMatchObject({
    phase: 'reviewing',
    summary: expect.stringContaining('Requested by Tomas . Site'),
  })
  // The review is still open here, and closing it leaves no wait for the check after the test.
  coordinator.invalidate()
})

/** A site that prepares something else than what was on the screen. */
async function answerAnother(): Promise<void> {
  const connection = await reviews.source().open()
  const { items } = await connection.inbox('expense')
  // The second request of the inbox is taken, which has to differ from the one on screen for the
  // case to mean anything.
  const [, other] = items
  // The identity is the current one and the expiry lies far ahead, so neither of them gives a
  // reason to turn this answer down.
  switches.fault({
    path: 'orvanta.desktop_api.prepare_approval',
    body: {
      message: {
        identity: connection.capabilities.identity,
        challenge_id: '8c5c6c3e-7a58-4b06-9a0e-0d6f3a1a8f10',
        expires_at: '2099-01-01T00:00:00Z',
        review_digest: 'a'.repeat(64),
        request: other,
        action_id: other?.actions[0]?.id,
        action_label: 'Approve',
        reason: '',
      },
    },
  })
}

/**
 * The journal is read by the identity of the current sign-in, so this needs a session. A test that
 * signs out has to put the session back first.
 */
const attempts = async () => reviews.journal().list((await reviews.source().open()).capabilities.identity)

it('shows why the site refuses, and the request can be decided on again', async () => {
  const coordinator = reviews.start()
  const { request_id, summary } = await reviews.request('expense')
  const { viewId, confirmationId } = await prepare(coordinator, request_id)
  // The claim changes after the confirmation was prepared, so the decision refers to a state that
  // the site no longer has.
  switches.change('expenses', summary.name, { remarks: 'and a dinner' })
  await coordinator.confirmManual(viewId, confirmationId)
  // Refused decisions are counted too. The status shows that this one reached the site and was
  // turned down there.
  expect(reviews.decisions().map(({ status }) => status)).toEqual([417])
  expect(stateOf(coordinator)).toMatchObject({ phase: 'manual', message: expect.stringContaining('has been modified') })
  // A refusal is a certain outcome, so the entry is removed at once and does not stand in the way
  // of the second attempt.
  expect(await attempts()).toEqual([])
  // The comparison is exact: the log may hold the outcome and the mode, but neither the request
  // nor the reason.
  expect(reviews.logged).toEqual([{ message: 'Native approval decision', outcome: 'refused', mode: 'manual' }])
  const again = await prepare(coordinator, request_id)
  await coordinator.confirmManual(again.viewId, again.confirmationId)
  expect(stateOf(coordinator).phase).toBe('completed')
})

it('believes a receipt more than a refusal', async () => {
  const client = () => {
    const real = reviews.client()
    // The method is bound because it is called on this wrapper and would otherwise lose the client
    // it belongs to.
    return {
      configure: real.configure.bind(real),
      async request(request: Parameters<typeof real.request>[0]) {
        // The real request is finished before the error is thrown. The site has then made the
        // decision, while the coordinator is told that it was refused.
        const answer = await real.request(request)
        if (request.path.endsWith('decide_approval')) throw new Error('Not allowed')
        return answer
      },
    }
  }
  const coordinator = reviews.start({ source: reviews.source(client) })
  const { viewId, confirmationId } = await prepare(coordinator, (await reviews.request('expense')).request_id)
  await coordinator.confirmManual(viewId, confirmationId)
  // No reconcile() is needed: confirmManual() itself finds out that the decision was made in spite
  // of the error.
  expect(stateOf(coordinator).phase).toBe('completed')
})

it('learns in time that a decision never reached the site', async () => {
  const coordinator = reviews.start()
  const { request_id } = await reviews.request('expense')
  const { viewId, confirmationId } = await prepare(coordinator, request_id)
  // The request is lost before the site handles it. The coordinator cannot tell this from a lost
  // answer, so it must not claim that nothing happened.
  switches.fault({ path: 'orvanta.desktop_api.decide_approval', drop: 'before' })
  await coordinator.confirmManual(viewId, confirmationId)
  // A missing receipt proves nothing yet, since the decision might still arrive. The review
  // therefore stays uncertain.
  await coordinator.reconcile(viewId)
  expect(stateOf(coordinator)).toMatchObject({
    phase: 'uncertain',
    message: expect.stringContaining('No completed native receipt is available yet.'),
  })
  // After twenty minutes the confirmation has run out for long enough that a missing receipt does
  // count as proof that no decision was made.
  await reviews.clock.pass(20 * 60_000)
  await coordinator.reconcile(viewId)
  expect(stateOf(coordinator)).toMatchObject({ phase: 'manual', message: expect.stringContaining('was not made') })
  // With the entry settled, the same request opens for review as usual.
  await coordinator.start(request_id, { mode: 'manual' })
  expect(stateOf(coordinator).phase).toBe('reviewing')
  coordinator.invalidate()
})

// The minutes say when the confirmation expired. Twenty minutes ago is long enough to give the
// decision up; five minutes ago is not, and the entry must stay.
it.each([
  ['no longer keeps a request from being decided', -20, 'manual', 'before you last signed in'],
  ['is not given up too early', -5, 'uncertain', 'earlier native session'],
])('a decision of an earlier sign-in %s', async (_, minutes, phase, message) => {
  const { request_id } = await reviews.request('expense')
  const { identity } = (await reviews.source().open()).capabilities
  const key = '8c5c6c3e-7a58-4b06-9a0e-0d6f3a1a8f10'
  // The entry is put straight into the journal, as if an earlier run had left it there.
  await reviews.journal().put({
    key,
    identity: { ...identity, binding_digest: 'b'.repeat(64) },
    requestId: request_id,
    challengeId: key,
    actionId: 'a'.repeat(64),
    actionLabel: 'Approve',
    reason: '',
    expiresAt: reviews.clock.in(minutes * 60_000),
  })
  const coordinator = reviews.start()
  await coordinator.start(request_id, { mode: 'manual' })
  await coordinator.reconcile(stateOf(coordinator).viewId)
  expect(stateOf(coordinator)).toMatchObject({ phase, message: expect.stringContaining(message) })
  // The entry is listed although its binding digest is another one, which is how a later sign-in
  // can still learn of it.
  expect(await attempts()).toHaveLength(phase === 'manual' ? 0 : 1)
})

it.each<[string, (coordinator: ApprovalReviewCoordinator, viewId: string) => unknown]>([
  ['another window comes to the front', coordinator => coordinator.invalidate()],
  ['the review is closed', (coordinator, viewId) => coordinator.dismiss(viewId)],
  [
    'the session is renewed',
    () => {
      // The copy has the same contents but is another object, so a comparison by reference would
      // see a change of session.
      reviews.session = reviews.session && { ...reviews.session }
    },
  ],
])('tells how a sent decision ends although %s', async (_, happens) => {
  const coordinator = reviews.start()
  const { viewId, confirmationId } = await prepare(coordinator, (await reviews.request('expense')).request_id)
  // The delay keeps the answer back, which leaves time for the event to happen between sending and
  // answering.
  switches.fault({ path: 'orvanta.desktop_api.decide_approval', delay: 200 })
  const confirmed = coordinator.confirmManual(viewId, confirmationId)
  // Only when the site has the decision may the event happen. Earlier, it would test leaving
  // before the decision was sent.
  await vi.waitFor(() => expect(reviews.decisions()).toHaveLength(1))
  happens(coordinator, viewId)
  await confirmed
  // Once the outcome is there, invalidating again must not take it off the screen.
  coordinator.invalidate()
  expect(stateOf(coordinator).phase).toBe('completed')
})

it('tells nobody else how a sent decision ends, and remembers it no longer than needed', async () => {
  const coordinator = reviews.start()
  const { viewId, confirmationId } = await prepare(coordinator, (await reviews.request('expense')).request_id)
  switches.fault({ path: 'orvanta.desktop_api.decide_approval', delay: 200 })
  const confirmed = coordinator.confirmManual(viewId, confirmationId)
  await vi.waitFor(() => expect(reviews.decisions()).toHaveLength(1))
  const { session } = reviews
  // The session is gone before the coordinator is told, so it finds nobody signed in when it
  // reacts.
  reviews.session = null
  coordinator.sessionChanged()
  // Events are counted after the sign-out has been announced. Any later one would tell the next
  // person about a decision that is not theirs.
  const told = reviews.events.length
  await confirmed
  expect(coordinator.current()).toBeNull()
  expect(reviews.events).toHaveLength(told)
  // The same session is put back only to read the journal, which shows that the entry was removed
  // although nobody was told.
  reviews.session = session
  expect(await attempts()).toEqual([])
})

// The first case leaves text that is no longer valid JSON. The second stays valid JSON, but its
// encrypted part is replaced by bytes that the key cannot open.
it.each<[string, (stored: string) => string]>([
  ['was cut off', stored => stored.slice(0, 40)],
  [
    'belongs to a key that is gone',
    stored => JSON.stringify({ ...JSON.parse(stored), encrypted: Buffer.from('x'.repeat(80)).toString('base64') }),
  ],
])('reviews go on when the record of decisions %s, after it was said once', async (_, damage) => {
  const coordinator = reviews.start()
  const { request_id } = await reviews.request('expense')
  const { viewId, confirmationId } = await prepare(coordinator, request_id)
  // A decision without an outcome leaves its entry behind, so there is a file to damage.
  switches.fault({ path: 'orvanta.desktop_api.decide_approval', drop: 'before' })
  await coordinator.confirmManual(viewId, confirmationId)
  const path = join(folder, 'native-approval-recovery.json')
  const damaged = damage(await readFile(path, 'utf8'))
  await writeFile(path, damaged)
  // The first start after the damage only reports it. The prepare() below starts the same request
  // again and must get through to a decision.
  await coordinator.start(request_id, { mode: 'manual' })
  expect(stateOf(coordinator)).toMatchObject({
    phase: 'manual',
    message: expect.stringContaining('Check in the native application whether they were made.'),
  })
  const again = await prepare(coordinator, request_id)
  await coordinator.confirmManual(again.viewId, again.confirmationId)
  expect(stateOf(coordinator).phase).toBe('completed')
  // Nothing waits, so there is no record; the damaged one is kept.
  const files = await readdir(folder)
  // The unreadable file gets another name, which frees the usual one for new entries.
  expect(files).toEqual([expect.stringMatching(/^native-approval-recovery\.json\.unreadable-/)])
  expect(await readFile(join(folder, files[0] ?? ''), 'utf8')).toBe(damaged)
})

it('settles a decision whose answer was lost by its receipt', async () => {
  const coordinator = reviews.start()
  const { request_id } = await reviews.request('leave')
  const { viewId, confirmationId } = await prepare(coordinator, request_id)
  // The site makes the decision and only its answer is lost, the opposite of dropping the request
  // before it arrives.
  switches.fault({ path: 'orvanta.desktop_api.decide_approval', drop: 'after' })
  await coordinator.confirmManual(viewId, confirmationId)
  expect(stateOf(coordinator).phase).toBe('uncertain')
  await coordinator.reconcile(viewId)
  expect(stateOf(coordinator)).toMatchObject({ phase: 'completed', nativeState: 'Approved' })
  // Reconciling asks for the receipt and does not send the decision again, so the site still
  // counts one.
  expect(reviews.decisions()).toHaveLength(1)
})

// --- The application ends between "Confirm" and the answer ---

const forever = new Promise<never>(() => undefined)

/**
 * The moments stand in the order in which confirmManual() passes them: before the entry is saved,
 * after that, after the site has decided, and when the entry is to be removed.
 */
const moments = ['before the entry', 'with the entry', 'with the decision sent', 'with the answer there'] as const

it.each(moments)('is killed %s: at most one decision, and the next start tells', async moment => {
  const { request_id } = await reviews.request('expense')
  const journal = reviews.journal()
  const client = () => {
    const real = reviews.client()
    return {
      configure: real.configure.bind(real),
      async request(request: Parameters<typeof real.request>[0]) {
        const isDecision = request.path.endsWith('decide_approval')
        // Read before the request goes out, this proves that the entry is on disk before the site
        // can know of the decision. In the other order, a crash in between would leave no trace.
        if (isDecision)
          expect(await readFile(join(folder, 'native-approval-recovery.json'), 'utf8')).toContain('"version":1')
        const answer = await real.request(request)
        // The site has answered, but the coordinator never learns of it.
        if (isDecision && moment === 'with the decision sent') return forever
        return answer
      },
    }
  }
  let reached = () => {}
  const killed = new Promise<void>(resolve => {
    reached = resolve
  })
  // A promise that never settles stands for the killed process: nothing after this point in
  // confirmManual() runs any more.
  const stopAt = async (here: (typeof moments)[number]) => {
    if (moment !== here) return
    reached()
    await forever
  }
  const dying = reviews.start({
    source: reviews.source(client),
    journal: {
      find: (...of) => journal.find(...of),
      async put(attempt: ApprovalAttempt) {
        await stopAt('before the entry')
        await journal.put(attempt)
        await stopAt('with the entry')
      },
      // Nothing is deleted here, so the entry survives the answer, as it would if the process
      // ended just before removing it.
      async remove() {
        await stopAt('with the answer there')
      },
    },
  })
  const { viewId, confirmationId } = await prepare(dying, request_id)
  // This promise never settles, so awaiting it would hang the test.
  void dying.confirmManual(viewId, confirmationId)
  const sent = moment === 'with the decision sent' || moment === 'with the answer there'
  if (moment === 'with the decision sent') {
    // No stopAt() reports this moment, so the site's record is polled until the decision has
    // succeeded.
    while (reviews.decisions()[0]?.status !== 200) await new Promise(resolve => setTimeout(resolve, 5))
  } else await killed

  // A new coordinator over the same folder plays the next start: it shares with the dead one only
  // what is on disk and on the site.
  const next = reviews.start()
  if (moment === 'before the entry') {
    const again = await prepare(next, request_id)
    await next.confirmManual(again.viewId, again.confirmationId)
    expect(stateOf(next).phase).toBe('completed')
  } else {
    await next.start(request_id, { mode: 'manual' })
    expect(stateOf(next)).toMatchObject({ phase: 'uncertain', message: expect.stringContaining('A previous decision') })
    await next.reconcile(stateOf(next).viewId)
    // With a receipt the decision is settled. With an entry alone it stays uncertain, because its
    // confirmation has not been expired for long enough.
    expect(stateOf(next).phase).toBe(sent ? 'completed' : 'uncertain')
    if (sent)
      expect(await journal.find((await reviews.source().open()).capabilities.identity, request_id)).toBeUndefined()
  }
  // Killed with the entry saved, nothing was sent, so the count is 0. Otherwise it is 1, made by
  // the first coordinator or, when it died before the entry, by the second.
  expect(reviews.decisions().filter(({ status }) => status === 200).length).toBe(moment === 'with the entry' ? 0 : 1)
})

// --- Nothing was sent, and that is certain ---

it.each<[string, (coordinator: ApprovalReviewCoordinator) => unknown, string]>([
  [
    'there is no keyring',
    () => {
      // Without a keyring the entry cannot be saved, and a decision without an entry must not be
      // sent.
      reviews.platform.script.vault = false
    },
    'could not be saved securely',
  ],
  [
    'the confirmation expired meanwhile',
    () => {
      const { clock } = reviews
      const now = clock.now.bind(clock)
      // The first call gets the true time and each later one a time ten minutes ahead, so the
      // confirmation runs out between two checks of the same confirmManual().
      let asked = 0
      // The first look still finds it valid.
      clock.now = () => now() + (asked++ > 0 ? 10 * 60_000 : 0)
    },
    'confirmation expired',
  ],
])('ends by hand when %s, and the request stays free', async (_, happens, message) => {
  const coordinator = reviews.start()
  const { request_id } = await reviews.request('workflow', 'Journal Entry')
  const { viewId, confirmationId } = await prepare(coordinator, request_id)
  happens(coordinator)
  await coordinator.confirmManual(viewId, confirmationId)
  expect(stateOf(coordinator)).toMatchObject({ phase: 'manual', message: expect.stringContaining(message) })
  expect(reviews.decisions()).toEqual([])
  // The keyring is back before the journal is read, so its absence cannot be what makes the list
  // empty.
  reviews.platform.script.vault = true
  const { identity } = (await reviews.source().open()).capabilities
  expect(await reviews.journal().list(identity)).toEqual([])
})

/** The disk is slow: something happens before the decision is sent. */
const startSlowly = (happens: (coordinator: ApprovalReviewCoordinator) => void) => {
  const journal = reviews.journal()
  const coordinator = reviews.start({
    journal: {
      find: (...of) => journal.find(...of),
      remove: key => journal.remove(key),
      async put(attempt) {
        await journal.put(attempt)
        // The entry is on disk by now, but put() has not returned, so the coordinator has not yet
        // sent anything.
        happens(coordinator)
      },
    },
  })
  return coordinator
}

it('sends a confirmed decision although the page is left while it is saved', async () => {
  // Leaving the page after confirming does not take the decision back. Only a change of account
  // does, as the next test shows.
  const coordinator = startSlowly(() => {
    reviews.refusal = 'Open Orvanta'
    coordinator.dismiss(stateOf(coordinator).viewId)
    coordinator.invalidate()
  })
  const { viewId, confirmationId } = await prepare(coordinator, (await reviews.request('expense')).request_id)
  await coordinator.confirmManual(viewId, confirmationId)
  expect(stateOf(coordinator).phase).toBe('completed')
})

it('takes the entry back when the account is left before the decision is sent', async () => {
  // The callback may name the coordinator that is still being created, since it runs only later,
  // during confirmManual().
  const coordinator = startSlowly(() => coordinator.sessionChanged())
  const { viewId, confirmationId } = await prepare(coordinator, (await reviews.request('workflow')).request_id)
  await expect(coordinator.confirmManual(viewId, confirmationId)).rejects.toThrow('no longer active')
  expect(reviews.decisions()).toEqual([])
  // As nothing was sent, the entry has to go. Left behind, it would present the request as decided
  // with an unknown outcome.
  expect(await attempts()).toEqual([])
})

it.each<[string, () => unknown, string]>([
  ['there was no connection', () => (reviews.isOffline = true), 'was not sent'],
  ['the session had ended', () => switches.fault({ path: '*', status: 401, times: 0 }), 'Please sign in again.'],
])('lets a request be decided on at once after %s', async (_, goWrong, told) => {
  const coordinator = reviews.start()
  const { request_id } = await reviews.request('expense')
  const { viewId, confirmationId } = await prepare(coordinator, request_id)
  // Things go wrong only after preparing, so it is the confirmation step that meets the failure.
  goWrong()
  await coordinator.confirmManual(viewId, confirmationId)
  switches.clearFaults()
  expect(stateOf(coordinator)).toMatchObject({ phase: 'manual', message: expect.stringContaining(told) })
  reviews.isOffline = false
  // The second attempt follows without any time passing: a decision known not to have been made
  // needs no waiting period.
  const again = await prepare(coordinator, request_id)
  await coordinator.confirmManual(again.viewId, again.confirmationId)
  expect(stateOf(coordinator).phase).toBe('completed')
})

it('outlives a renewal of the session, and ends with the account and with its confirmation', async () => {
  const coordinator = reviews.start()
  const { request_id } = await reviews.request('leave')
  const { session } = reviews
  if (!session) throw new Error('Nobody is signed in')
  const first = await prepare(coordinator, request_id)
  // Only the user differs, and sessionChanged() is not called. The coordinator has to notice the
  // other account by itself when the decision is confirmed.
  reviews.session = { ...session, user: { ...session.user, id: 'other@acme.test' } }
  await coordinator.confirmManual(first.viewId, first.confirmationId)
  expect(stateOf(coordinator)).toMatchObject({ phase: 'manual', message: expect.stringContaining('session changed') })
  reviews.session = session
  await prepare(coordinator, request_id)
  // Six minutes are enough for the confirmation to expire. The phase changes by the clock alone,
  // without a call to the coordinator.
  await reviews.clock.pass(6 * 60_000)
  expect(stateOf(coordinator)).toMatchObject({ phase: 'manual', message: expect.stringContaining('expired') })
  expect(reviews.decisions()).toEqual([])

  // The clock was moved ahead above, so the machine's own time is used again for the review that
  // should succeed.
  reviews.clock.now = () => Date.now()
  await coordinator.start(request_id, { mode: 'manual' })
  // The session is renewed twice for the same user, once before preparing and once before
  // confirming, and neither renewal may end the review.
  reviews.session = { ...session }
  const { viewId } = stateOf(coordinator)
  await coordinator.prepareManual(viewId, choiceOf(stateOf(coordinator), 'Approve'), '')
  reviews.session = { ...session }
  await coordinator.confirmManual(viewId, stateOf(coordinator).confirmationId ?? '')
  expect(stateOf(coordinator).phase).toBe('completed')
})
