/*
 * Tests account deletion from the request a window makes down to the HTTP call. Most tests use
 * `setUp`, which signs in a scripted user, queues the answers of the POS service and records what
 * is sent. They cover how answers are read, what is refused before sending, how long the policy
 * and the proof of identity last, and what the check in the browser does to the session. The last
 * test joins the real sign-in, session broker and HTTP client to local services.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { describe, expect, it, onTestFinished, vi } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import type {
  AccountDeletionResult,
  AccountDeletionWorkflow,
  AccountDeletionPolicy as Policy,
} from '../../shared/account-deletion.ts'
import type { RequestKey } from '../../shared/channels.ts'
import { createHttp, type HttpRequest, NoAnswerError, StateFile, systemClock } from '../core/index.ts'
import { answerWith, type ScriptedAnswer } from '../core/scripted-http.ts'
import { scriptedRequests } from '../core/scripted-requests.ts'
import type { DesktopSession } from '../identity/index.ts'
import { AuthService, SecureStore } from '../sign-in/index.ts'
import { SessionBroker } from './broker.ts'
import { registerAccountDeletion } from './register-account-deletion.ts'
import { scriptedSession } from './scripted-broker.ts'

/**
 * Started once for the whole file, though only the last test talks to them.
 */
const services = await startRoutedServices()
const MINUTE = 60_000
const POS = 'https://pos.vyn.test'
const urls = { vynUrl: POS, vynApiUrl: `${POS}/mobile-app/v1` }
/**
 * A function that returns a function, as the configuration is read anew at each use. `more`
 * replaces single settings.
 */
const config =
  (more = {}) =>
  () =>
    ({ ...urls, authProviders: { erpnext: true, vyn: true, qr: true, google: true, apple: false }, ...more }) as never

/**
 * A valid policy that the tests vary. It names ios twice on purpose, to show that duplicates are
 * removed.
 */
const answer = {
  capabilities: {
    request_supported: true,
    scope: 'individual',
    title: 'Delete your account',
    summary: 'It will be gone.',
    action_label: 'Delete',
    deletes_personal_account: true,
    deletes_business: false,
    immediate_deletion: true,
    grace_period_days: 0,
    confirmation_phrase: 'DELETE',
    cancellation: 'none',
    personal_profile: 'anonymized',
  },
  request: null as unknown,
  subscription_management: {
    external_subscription_may_continue: true,
    platforms: ['ios', 'ios', 'android'],
    message: null,
  },
}
/**
 * Lacks the completion date, `reason_supplied` and the retention policy, which are all optional.
 */
const receipt = {
  id: 'R-1',
  scope: 'individual',
  status: 'completed',
  requested_at: '2026-03-02T08:00:00Z',
  scheduled_for: null,
  days_remaining: 0,
  reason: null,
}
const confirmation = { reauthentication_required: false, method: 'password', reauthentication_expires_in: 3_600 }
/**
 * Any code but the one for a failed identity check makes a 401 mean an ended session.
 */
const expired = { status: 401, body: { ok: false, error: { code: 'TOKEN_INVALID' } } }

/** A signed-in user of the POS service whose answers are scripted. */
const setUp = async (backend: DesktopSession['backend'] = 'vyn', more = {}) => {
  const parts = scriptedSession()
  const sent: HttpRequest[] = []
  const replies: (ScriptedAnswer | Error)[] = []
  const http = async (request: HttpRequest) => {
    sent.push(request)
    const { pathname } = new URL(request.url)
    // One answer serves both loading and submitting, since loading ignores the two extra fields.
    const usual = pathname.endsWith('password') ? confirmation : { ...answer, created: true, access_revoked: false }
    // Queued replies are used up first, one for each request; after that the usual answer comes.
    const reply = replies.shift() ?? { body: { ok: true, data: usual } }
    if (reply instanceof Error) throw reply
    return answerWith(reply)
  }
  const beginOAuth = vi.fn<() => Promise<DesktopSession>>()
  const { ask, requests } = scriptedRequests()
  const { broker, clock } = parts
  registerAccountDeletion(requests, broker, { auth: { beginOAuth }, config: config(more), http, clock })
  await parts.signIn(parts.auth.issue(backend, 'ada'))
  // Signing in leaves its own traces. They are removed so that the tests see only what they cause
  // themselves.
  parts.said.length = 0
  parts.auth.calls.length = 0
  return {
    ...parts,
    ask,
    beginOAuth,
    replies,
    sent,
    data: (data: unknown) => replies.push({ body: { ok: true, data } }),
    byPassword: () => ask('accountDeletionReauthenticate', { method: 'password', password: 'secret' }),
    byGoogle: () => ask('accountDeletionReauthenticate', { method: 'google' }),
    // Without an id it loads a policy first, which makes any workflow loaded earlier outdated.
    async submit(id?: string) {
      const workflowId = id ?? (await ask('accountDeletionLoad')).workflowId
      return ask('accountDeletionSubmit', { workflowId, confirmation: 'DELETE', reason: '  ' })
    },
  }
}

const CONFIRM_AGAIN = 'Confirm your identity again before deleting this account.'

describe('what the service says', () => {
  it('is read with its optional parts', async () => {
    const { ask, data } = await setUp()
    data({ ...answer, request: { ...receipt, reason_supplied: false } })
    const { policy } = await ask('accountDeletionLoad')
    // A strict comparison also fails on keys that hold undefined, so missing optional fields must
    // be absent.
    expect(policy).toStrictEqual({
      capabilities: {
        requestSupported: true,
        scope: 'individual',
        title: 'Delete your account',
        summary: 'It will be gone.',
        actionLabel: 'Delete',
        deletesPersonalAccount: true,
        deletesBusiness: false,
        immediateDeletion: true,
        gracePeriodDays: 0,
        confirmationPhrase: 'DELETE',
        cancellation: 'none',
        personalProfile: 'anonymized',
      },
      request: {
        id: 'R-1',
        scope: 'individual',
        status: 'completed',
        requestedAt: '2026-03-02T08:00:00Z',
        scheduledFor: null,
        daysRemaining: 0,
        reason: null,
        reasonSupplied: false,
      },
      subscriptionManagement: { externalSubscriptionMayContinue: true, platforms: ['ios', 'android'], message: null },
    } satisfies Policy)
  })

  // Several of these bodies have more than one fault; the sentence shows which is found first.
  // With the empty one it is the cancellation policy.
  it.each<[string, object]>([
    ['invalid account-deletion cancellation policy', {}],
    ['invalid account-deletion availability', { capabilities: { cancellation: 'none' } }],
    ['invalid account-deletion profile policy', { capabilities: { ...answer.capabilities, personal_profile: null } }],
    ['invalid account-deletion title', { capabilities: { ...answer.capabilities, title: ' Delete' } }],
    ['invalid account-deletion receipt identifier', { ...answer, request: {} }],
    ['invalid account-deletion request date', { ...answer, request: { ...receipt, requested_at: '2026-03-02' } }],
    ['inconsistent account-deletion receipt', { ...answer, request: { ...receipt, scope: 'business' } }],
    ['invalid account-deletion subscription platform', { ...answer, subscription_management: { platforms: ['tv'] } }],
  ])('is refused: %s', async (sentence, body) => {
    const { ask, data } = await setUp()
    data(body)
    await expect(ask('accountDeletionLoad')).rejects.toThrow(`Vyn returned an ${sentence}.`)
  })

  const failure = 'Vyn could not complete account deletion.'
  // The first row shows that a text deep in the details wins over the message and is trimmed. The
  // fourth has a good status but a list for its data.
  it.each<[string, ScriptedAnswer | Error]>([
    [
      'Wrong.',
      { status: 422, body: { ok: false, error: { message: 'No.', details: { a: ['', { b: ' Wrong. ' }] } } } },
    ],
    ['No.', { status: 500, body: { ok: false, error: { message: ' No. ', details: [] } } }],
    ['x'.repeat(500), { status: 400, body: { ok: false, error: { details: 'x'.repeat(600) } } }],
    [failure, { status: 200, body: { ok: true, data: [] } }],
    [failure, { status: 502, body: undefined }],
    [failure, new NoAnswerError('timeout')],
  ])('fails as %j', async (sentence, reply) => {
    const { ask, broker, replies } = await setUp()
    replies.push(reply)
    const caught = await ask('accountDeletionLoad').catch((reason: Error) => reason)
    expect(caught).toMatchObject({ message: sentence })
    // None of these failures ends the session, as a refused credential would.
    expect(broker.active).not.toBeNull()
  })
})

it.each([
  ['a workspace’s session', 'erpnext', {}, 'available for native Vyn accounts'],
  ['an address without https', 'vyn', { vynUrl: 'http://pos.vyn.test' }, 'valid account-deletion address'],
  ['an API elsewhere', 'vyn', { vynApiUrl: 'https://x.test/mobile-app/v1' }, 'valid account-deletion address'],
  ['another version', 'vyn', { vynApiUrl: `${POS}/mobile-app/v2` }, 'valid account-deletion address'],
] as const)('sends nothing with %s', async (_name, backend, more, sentence) => {
  const { ask, sent } = await setUp(backend, more)
  await expect(ask('accountDeletionLoad')).rejects.toThrow(sentence)
  // The session and the address are checked before the request, so nothing may have left.
  expect(sent).toEqual([])
})

// The input is judged before the service is asked. Apple is refused because the configuration
// above has it switched off.
it.each<[RequestKey, unknown, string]>([
  ['accountDeletionReauthenticate', null, 'Choose a valid identity-check method.'],
  ['accountDeletionReauthenticate', { method: 'qr' }, 'Choose a valid identity-check method.'],
  ['accountDeletionReauthenticate', { method: 'google', password: 'x' }, 'The provider identity check is invalid.'],
  ['accountDeletionReauthenticate', { method: 'apple' }, 'This sign-in method is not enabled.'],
  ['accountDeletionReauthenticate', { method: 'password', more: 1 }, 'The password identity check is invalid.'],
  ['accountDeletionReauthenticate', { method: 'password', password: '' }, 'Enter your current Vyn password.'],
  ['accountDeletionSubmit', { workflowId: 'x', confirmation: 'DELETE' }, 'The account-deletion request is invalid.'],
])('%s refuses %j', async (key, input, sentence) => {
  const { ask, sent } = await setUp()
  await expect(ask(key, input)).rejects.toThrow(sentence)
  expect(sent).toEqual([])
})

describe('the request', () => {
  it('needs the newest policy and a fresh proof of identity, and uses both up', async () => {
    const { ask, byPassword, clock, sent, submit } = await setUp()
    const first = await ask('accountDeletionLoad')
    // Fails for want of a proof, but has loaded a newer policy on the way.
    await expect(submit()).rejects.toThrow(CONFIRM_AGAIN)
    await byPassword()
    // The identity is proven now, so the refusal is due to the first policy being outdated.
    await expect(submit(first.workflowId)).rejects.toThrow('no longer available')
    // The service allowed 3,600 seconds, yet the proof is over after 10 minutes. At exactly 10
    // minutes it no longer counts.
    await clock.pass(10 * MINUTE)
    await expect(submit()).rejects.toThrow(CONFIRM_AGAIN)
    await byPassword()
    // One millisecond less than the limit is still accepted.
    await clock.pass(10 * MINUTE - 1)
    const { workflowId } = await ask('accountDeletionLoad')
    expect(await submit(workflowId)).toMatchObject({ created: true, accessRevoked: false })
    expect(sent.at(-1)).toMatchObject({ body: { confirmation: 'DELETE' }, headers: { 'Idempotency-Key': workflowId } })
    // After a success neither is left: the old id is refused, and a newly loaded one needs another
    // proof.
    await expect(submit(workflowId)).rejects.toThrow('no longer available')
    await expect(submit()).rejects.toThrow(CONFIRM_AGAIN)
  })

  it('asks for the identity again after a renewal, also one that it caused itself', async () => {
    const { ask, auth, broker, byPassword, replies, submit } = await setUp()
    await byPassword()
    const { workflowId } = await ask('accountDeletionLoad')
    // The submission itself meets an ended session. The broker renews it, and the proof given to
    // the old session doesn't carry over.
    replies.push(expired)
    await expect(submit(workflowId)).rejects.toThrow(CONFIRM_AGAIN)
    expect(auth.calls).toEqual(['refresh'])
    await byPassword()
    // A renewal from elsewhere has the same effect.
    if (broker.active) await broker.renewActiveSession(broker.active)
    await expect(submit(workflowId)).rejects.toThrow(CONFIRM_AGAIN)
    await byPassword()
    // The policy has outlived both renewals: only the proof had to be given again.
    await submit(workflowId)
  })

  it('is forgotten when the user signs out, and in again', async () => {
    const { ask, auth, broker, byPassword, signIn, submit } = await setUp()
    const { workflowId } = await ask('accountDeletionLoad')
    await broker.logout()
    await signIn(auth.issue('vyn', 'ada'))
    // The identity is proven afresh, so only the forgotten workflow can be the reason for the
    // refusal.
    await byPassword()
    await expect(submit(workflowId)).rejects.toThrow('no longer available')
  })

  it('ends a session that stays refused after its renewal', async () => {
    const { ask, broker, replies, said } = await setUp()
    // One refusal before the renewal and one after it. A single one would just lead to a second
    // try.
    replies.push(expired, expired)
    await expect(ask('accountDeletionLoad')).rejects.toThrow('session has expired')
    expect(broker.active).toBeNull()
    expect(said).toContain('orvanta:session:expired')
  })
})

describe('the identity check in the browser', () => {
  it('puts the new session in the place of the old one, as a renewal would, for 5 minutes', async () => {
    const { auth, beginOAuth, bound, broker, byGoogle, clock, said, submit } = await setUp()
    const observed = vi.fn()
    broker.observe(observed)
    const created = auth.issue('vyn', 'ada', { authMethod: 'google' })
    beginOAuth.mockImplementation(async () => {
      // A renewal while the user is in the browser changes nothing.
      if (broker.active) await broker.renewActiveSession(broker.active)
      return created
    })
    expect(await byGoogle()).toEqual({ reauthenticated: true, method: 'google' })
    expect(broker.active).toBe(created)
    expect(bound.session).toBe(created)
    // Those who observe the broker are told of the new session too.
    expect(observed).toHaveBeenLastCalledWith(created, undefined)
    expect(said.slice(-2)).toEqual(['orvanta:session:updated', 'connect'])
    expect(auth.calls.at(-1)).toBe('discard ada')
    // A proof by Google lasts 5 minutes, half as long as one by password. The last millisecond
    // before that still counts.
    await clock.pass(5 * MINUTE - 1)
    await submit()
    // Needed again because the submission has used up the first proof.
    await byGoogle()
    await clock.pass(5 * MINUTE)
    await expect(submit()).rejects.toThrow(CONFIRM_AGAIN)
  })

  // Even the same user signing in again counts as a change, because the session that asked for the
  // check is gone.
  it.each(['nobody', 'ada', 'bea'])('drops the new session when %s has signed in meanwhile', async who => {
    const { auth, beginOAuth, broker, byGoogle, signIn } = await setUp()
    beginOAuth.mockImplementation(async () => {
      await broker.logout()
      if (who !== 'nobody') await signIn(auth.issue('vyn', who))
      return auth.signIn(auth.issue('vyn', 'ada'))
    })
    await expect(byGoogle()).rejects.toThrow('Your Orvanta session changed. Try the operation again.')
    expect(broker.active?.user.id ?? 'nobody').toBe(who)
    // What is stored must match who is active: the newcomer's session, or null when nobody signed
    // in.
    expect(auth.file).toBe(broker.active)
    expect(auth.calls.at(-1)).toBe('discard ada')
  })

  it('signs out whoever comes back with another account, and leaves nothing of either', async () => {
    const { auth, beginOAuth, broker, byGoogle, said } = await setUp()
    // Somebody else's account comes back from the browser while ada is signed in.
    beginOAuth.mockImplementation(() => auth.signIn(auth.issue('vyn', 'bea')))
    await expect(byGoogle()).rejects.toThrow(
      'Choose the Google account already linked to this Vyn account. You have been signed out safely.',
    )
    expect(broker.active).toBeNull()
    expect(auth.file).toBeNull()
    // Ada is logged out and bea's new session discarded, in this order.
    expect(auth.calls.slice(-2)).toEqual(['logout ada', 'discard bea'])
    expect(said).toEqual(expect.arrayContaining(['clear ada', 'clear bea', 'orvanta:session:expired']))
  })
})

it('schedules and carries out deletions at the POS service', async () => {
  const folder = await mkdtemp(join(tmpdir(), 'orvanta-deletion-test-'))
  // Runs after a failed test as well, so no folder is left behind.
  onTestFinished(() => rm(folder, { recursive: true }))
  const { facts, vault } = createMemoryPlatform()
  const [http, clock, log] = [createHttp(), systemClock, () => {}]
  const store = new SecureStore({ file: new StateFile(join(folder, 'session.json')), vault, clock, log })
  // Plays the browser. The redirect isn't followed; its address is handed to the sign-in as the
  // link that would open the app. `auth` is declared further down, which works because this runs
  // only when called.
  const opener = {
    async url(url: string) {
      const back = await fetch(url, { redirect: 'manual' })
      auth.receiveDeepLink(back.headers.get('location') ?? '')
    },
  }
  const auth: AuthService = new AuthService({ store, config: config(), http, clock, log, facts, opener })
  const { ask, requests } = scriptedRequests()
  // The live connection and the dashboard's cache have no part in this test, so they do nothing.
  const realtime = { connect() {}, disconnect() {}, reconnectEnterpriseVynAi() {} }
  const dashboardCache = { clear: async () => {} }
  const api = { configure() {} }
  const broker = new SessionBroker({ auth, api, realtime, dashboardCache, clock, log, liveWindow: () => null })
  registerAccountDeletion(requests, broker, { auth, config: config(), http, clock })

  const signIn = (username: string) =>
    broker.signIn(async adopt => {
      const outcome = await auth.login({ provider: 'vyn', username, password: services.password })
      // Other outcomes of a login adopt no session.
      if (outcome.kind === 'authenticated') await adopt(outcome.session)
    })
  // Sends the phrase that the loaded policy itself asks for.
  const submit = ({ workflowId, policy }: AccountDeletionWorkflow): Promise<AccountDeletionResult> =>
    ask('accountDeletionSubmit', { workflowId, confirmation: policy.capabilities.confirmationPhrase })

  await signIn('mara')
  // Loaded before the identity check, and still valid after the browser has replaced the session.
  const business = await ask('accountDeletionLoad')
  const check = { method: 'password', password: 'wrong' }
  await expect(ask('accountDeletionReauthenticate', check)).rejects.toThrow('The password is incorrect.')
  // Must be the user who is signed in, or the check would end in a sign-out.
  services.switches.setBrowserAccount('mara')
  await ask('accountDeletionReauthenticate', { method: 'google' })
  // Access isn't revoked for the business, so the session stays and the test has to log out
  // itself.
  expect(await submit(business)).toMatchObject({ created: true, accessRevoked: false, request: { scope: 'business' } })
  expect(broker.active).not.toBeNull()
  await broker.logout()

  await signIn('tomas')
  // Makes the loading below renew the session first. It happens before the password check, so the
  // proof belongs to the renewed session.
  services.switches.endTokens('tomas', 'access')
  const individual = await ask('accountDeletionLoad')
  await ask('accountDeletionReauthenticate', { method: 'password', password: services.password })
  expect(await submit(individual)).toMatchObject({ accessRevoked: true, request: { status: 'completed' } })
  // The service revoked the access at once, so the session is ended here and nothing of it remains
  // in the store.
  expect(broker.active).toBeNull()
  expect(await store.restoreSession()).toBeNull()
})
