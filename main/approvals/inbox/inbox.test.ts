/*
 * Runs the inbox and the automatic prompts against a scripted site, real files in a temporary
 * folder and a clock moved by hand. The variables below describe the session and what the site
 * answers; beforeEach resets them, tests change them midway, and the next reading sees the change.
 * openInbox builds the inbox service and offer the prompt service, both with the real stores, so
 * the tests also cover what is kept on disk between sessions and services.
 */
import { mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { AppWindow } from '../../../platform/index.ts'
import { StateFile } from '../../core/files.ts'
import { ManualClock, quiet } from '../../core/manual-clock.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { siteSession } from '../../identity/scripted-sessions.ts'
import type { NativeApprovalConnection } from '../connection.ts'
import type { ApprovalRequest } from '../records/records.ts'
import { AutomaticApprovalPromptService, type AutomaticPromptOptions } from './automatic-prompts.ts'
import { type ApprovalInboxOptions, ApprovalInboxService } from './inbox-service.ts'
import { ApprovalPreferencesStore } from './preferences.ts'
import { AutomaticApprovalPromptStore } from './prompt-history.ts'

/**
 * Shared by all tests, which is why afterEach checks that no timer is left on it.
 */
const clock = new ManualClock()
const ada = siteSession
/**
 * Differs from ada only in the user id, which is enough to make the stored settings somebody
 * else's.
 */
const bob: DesktopSession = { ...siteSession, user: { ...siteSession.user, id: 'bob@acme.test' } }
let folder: string
let session: DesktopSession | null
/**
 * Returned for every page, whatever the cursor.
 */
let waiting: ApprovalRequest[]
/** What the site answers as the next cursor. */
let next: (cursor: string) => string | null
let push: boolean
/**
 * Counts calls of source.open, and each reading makes one.
 */
let opened: number
let connecting: boolean
let inboxes: ApprovalInboxService[]

const identity = { site: 'acme.test', actor: 'ada@acme.test', device: 'd', binding_digest: 'b' }
/**
 * The version becomes the request_digest, so the same name with another version is a changed
 * request under the same id.
 */
const request = (name: string, version = '1') =>
  ({
    request_id: `leave:${name}`,
    request_revision: '1',
    request_digest: version,
    revision: '1',
    document_digest: '1',
    policy_digest: '1',
    scope: { site: 'acme.test', company: '' },
    summary: { doctype: 'Leave Application', name, requester: 'tomas' },
    actions: [{ id: 'a', label: 'Approve', available: true, voice_intent: 'approve', reason_required: false }],
  }) as unknown as ApprovalRequest

/**
 * Only leave is switched on, so a reading asks a single category. Built anew for each call, so it
 * picks up the current value of push.
 */
const connection = () =>
  ({
    capabilities: {
      identity,
      decisions_available: true,
      background_push: push,
      categories: { workflow: false, expense: false, leave: true, ai_action: false },
    },
    assertCurrent: () => undefined,
    invalidate: () => undefined,
    inbox: async (_kind: string, cursor: string) => ({ items: waiting, next_cursor: next(cursor) }),
  }) as unknown as NativeApprovalConnection

const openInbox = async (changed: Partial<ApprovalInboxOptions> = {}) => {
  const notify = vi.fn()
  const keepRealtime = vi.fn()
  const inbox = new ApprovalInboxService({
    currentSession: () => session,
    source: {
      async open() {
        opened++
        return connection()
      },
    },
    voiceSupported: true,
    store: new ApprovalPreferencesStore(new StateFile(join(folder, 'alerts.json'))),
    keepRealtime,
    isConnecting: () => connecting,
    canNotify: () => true,
    notify,
    dismissNotifications: () => undefined,
    offerAutomatic: async () => undefined,
    emit: () => undefined,
    clock,
    ...changed,
  })
  inboxes.push(inbox)
  // Resolves before the first reading is done; quiet then lets that one finish.
  await inbox.sessionChanged()
  await quiet()
  return { inbox, keepRealtime, notify }
}

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), 'orvanta-inbox-'))
  session = ada
  waiting = [request('L-1')]
  next = () => null
  push = true
  opened = 0
  connecting = false
  inboxes = []
})
afterEach(async () => {
  for (const inbox of inboxes) inbox.dispose()
  // Disposing must cancel the timer of each inbox. One left behind fails the test that caused it.
  expect(clock.waits).toEqual([])
  await rm(folder, { recursive: true })
})

/**
 * The digit completes the last group of the UUID. It must be a single one, or the id is too long
 * and the wake is ignored.
 */
const wake = (digit: number) => ({
  schema_version: 1,
  type: 'approval_inbox_changed',
  id: `8c5c6c3e-7a58-4b06-9a0e-0d6f3a1a8f1${digit}`,
  occurred_at: '2026-03-02T08:00:00Z',
})

it('keeps the settings for the account that saved last', async () => {
  const { inbox, keepRealtime } = await openInbox()
  await inbox.configure({ enabled: true })
  expect(keepRealtime).toHaveBeenLastCalledWith(true)
  // Bob only loads and never saves, so the file still holds Ada's settings when she comes back.
  session = bob
  await inbox.sessionChanged()
  expect(inbox.status().enabled).toBe(false)
  expect(keepRealtime).toHaveBeenLastCalledWith(false)
  session = ada
  await inbox.sessionChanged()
  expect(inbox.keepsProcessAlive).toBe(true)
  await quiet()
  // In turn: nothing to set, a value that isn't a boolean, an unknown key, and no record at all.
  for (const input of [{}, { enabled: 1 }, { enabled: true, more: true }, []])
    await expect(inbox.configure(input)).rejects.toThrow('Choose whether')
  session = null
  await expect(inbox.configure({ enabled: true })).rejects.toThrow('Sign in to an Enterprise account')
})

it('holds nobody up while the site is slow', async () => {
  // This promise never settles. That openInbox returns at all shows that sessionChanged doesn't
  // wait for the reading.
  const { inbox } = await openInbox({ source: { open: () => new Promise(() => undefined) } })
  expect(inbox.status()).toMatchObject({ loading: true, items: [] })
})

it('takes a "no" at once, whatever is still being written', async () => {
  const { inbox } = await openInbox()
  // Neither call is awaited, so the "no" arrives while the "yes" is still queued. The file is
  // checked as well, because both are written and the "no" must be last.
  const on = inbox.configure({ automaticSpokenPrompts: true })
  const off = inbox.configure({ automaticSpokenPrompts: false })
  await Promise.all([on, off])
  expect(inbox.status().automaticSpokenPrompts).toBe(false)
  expect(JSON.parse(await readFile(join(folder, 'alerts.json'), 'utf8')).automaticSpokenPrompts).toBe(false)
})

it('reads once after a sign-in, as soon as it will be told of what changes later', async () => {
  const { inbox } = await openInbox()
  await inbox.configure({ enabled: true })
  opened = 0
  await inbox.sessionChanged()
  // No quiet is needed before this: refresh runs without a pause as far as source.open, so the
  // call is counted before sessionChanged resolves.
  expect(opened).toBe(1)
  await quiet()
  connecting = true
  // With a wake at 300 ms the reading comes at 700 ms. Without one nothing has been read at 700
  // ms, and the timer of 2000 ms does it. In both cases there is one reading in the end.
  for (const connects of [true, false]) {
    opened = 0
    await inbox.sessionChanged()
    expect([inbox.status().loading, opened]).toEqual([true, 0])
    await clock.pass(300)
    if (connects) inbox.wake()
    await clock.pass(400)
    expect(opened).toBe(connects ? 1 : 0)
    await clock.pass(2_000)
    expect([inbox.status().loading, opened]).toEqual([false, 1])
  }
})

it('reads once for many wakes, once more for those that come meanwhile, and never unasked', async () => {
  const { inbox } = await openInbox()
  // Both settings are still off, so no timer may start.
  inbox.wake()
  expect(clock.waits).toEqual([])
  await inbox.configure({ enabled: true })
  opened = 0
  // A new id, the same again, another new one, one without a value, and one refused for its extra
  // key: together they lead to one reading.
  for (const value of [wake(1), wake(1), wake(2), undefined, { ...wake(3), more: 1 }]) inbox.wake(value)
  await clock.pass(400)
  expect(opened).toBe(1)
  // This id was used above and is remembered, so it starts nothing.
  inbox.wake(wake(1))
  expect(clock.waits).toEqual([])
  const refresh = inbox.refresh()
  // Both come during the second reading and only mark it as outdated. One more follows after 400
  // ms, which makes three.
  inbox.wake(wake(4))
  inbox.wake(wake(5))
  await refresh
  await quiet()
  await clock.pass(400)
  expect(opened).toBe(3)
  push = false
  // The inbox learns that push is gone only by reading, and from then on even a valid new wake is
  // ignored.
  await inbox.refresh()
  inbox.wake(wake(6))
  expect(clock.waits).toEqual([])
  expect(inbox.status().message).toContain('background push is unavailable')
})

it('tells of each version of a request once', async () => {
  const { inbox, notify } = await openInbox()
  // The first reading ran with alerts off and marked nothing, so L-1 is still new here and is
  // announced with 2 others. The second reading finds nothing new, and the third only the changed
  // L-2.
  waiting = [request('L-1'), request('L-2'), request('L-3')]
  await inbox.configure({ enabled: true })
  await inbox.refresh()
  waiting = [request('L-1'), request('L-2', '2'), request('L-3')]
  await inbox.refresh()
  expect(notify.mock.calls.map(([first, more]) => [first.summary.name, more])).toEqual([
    ['L-1', 2],
    ['L-2', 0],
  ])
})

it.each<[string, () => void, string]>([
  [
    'a page that does not advance',
    () => {
      // The first cursor comes back unchanged, which fails the reading.
      next = cursor => cursor
    },
    'Native approvals are unavailable for this account or site.',
  ],
  [
    'more than anybody reads',
    () => {
      // The cursor always moves and never ends. Each page repeats the same request, so the limit
      // of 10 pages stops it, not the number of requests.
      next = cursor => String(Number(cursor) + 20)
    },
    'More requests may be available in the native application.',
  ],
])('says what it makes of %s', async (_, happens, message) => {
  happens()
  const { inbox } = await openInbox()
  expect(inbox.status().message).toContain(message)
})

// --- Prompts that come by themselves ---

const offer = (changed: Partial<AutomaticPromptOptions> = {}) => {
  const window = {} as AppWindow
  // Handed out by reference: tests change document and visible to move or hide the window while a
  // prompt is waiting.
  const place = { window, document: null as string | null, visible: true }
  const steps: string[] = []
  // Each call opens the same file, so a second service in a test knows what the first has claimed.
  const store = new AutomaticApprovalPromptStore(new StateFile(join(folder, 'history.json')), 'linux')
  const prompts = new AutomaticApprovalPromptService({
    currentSession: () => session,
    enabled: () => true,
    unlocked: () => true,
    busy: () => false,
    async renewProof() {
      steps.push('renew')
      return true
    },
    store: {
      isClaimed: (...of) => store.isClaimed(...of),
      async claim(...of) {
        steps.push('claim')
        return store.claim(...of)
      },
    },
    currentPlace: () => place,
    showWindow: () => steps.push('show'),
    notify: () => steps.push('tell'),
    clock,
    ...changed,
  })
  return { place, prompts, steps }
}

it('renews the proof, then claims, then shows; and never shows the same again', async () => {
  const { place, prompts, steps } = offer()
  await prompts.offer(connection(), waiting)
  expect(steps).toEqual(['renew', 'claim', 'show', 'tell'])
  // Nothing is pending while the window has no document. A prompt fetched under the first document
  // can't be used under the second.
  expect(prompts.pending()).toBeNull()
  place.document = 'first'
  const prompt = prompts.pending()
  place.document = 'second'
  expect(() => prompts.consume(prompt?.promptId ?? '')).toThrow('expired')

  // A new service, as after a restart. L-1 is already in the history, so L-2 is offered instead.
  const later = offer()
  await later.prompts.offer(connection(), [...waiting, request('L-2')])
  expect(later.steps).toEqual(['renew', 'claim', 'show', 'tell'])
  later.place.document = 'first'
  const { promptId = '' } = later.prompts.pending() ?? {}
  const handoff = later.prompts.consume(promptId)
  expect(handoff.request.summary.name).toBe('L-2')
  // The handoff was valid when it was consumed, but hiding the window afterwards ends it.
  later.place.visible = false
  expect(() => handoff.assertCurrent()).toThrow('window, setting or signed-in session changed')
})

it.each<[string, DesktopSession, boolean, string[]]>([
  ['goes on with the renewed session', { ...ada }, true, ['claim', 'show', 'tell']],
  ['claims nothing when somebody else has signed in', bob, true, []],
  ['claims nothing without a proof', ada, false, []],
])('%s', async (_, next, renewed, expected) => {
  const { prompts, steps } = offer({
    async renewProof() {
      // The session is swapped while the proof is being renewed. The copy of ada is another object
      // with the same content, so comparing by reference would wrongly stop the first case.
      session = next
      return renewed
    },
  })
  await prompts.offer(connection(), waiting)
  expect(steps).toEqual(expected)
})

it('offers nothing without its history', async () => {
  // The claim isn't a valid digest, so the history can't be loaded and the offer fails. The inbox
  // must still list the request and say what went wrong.
  await writeFile(join(folder, 'history.json'), '{"version":1,"claims":["a"]}')
  const { inbox } = await openInbox({ offerAutomatic: (...of) => offer().prompts.offer(...of) })
  await inbox.configure({ automaticSpokenPrompts: true })
  expect(inbox.status()).toMatchObject({
    items: [{ requestId: 'leave:L-1' }],
    message: expect.stringContaining('Automatic spoken prompts could not be saved safely.'),
  })
})
