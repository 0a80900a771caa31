// Approvals as the page finds them: with a session of this machine's workspace, a window, a screen and the voice service.

import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { startRoutedServices } from '../../local-services/routed-services.ts'
import type { AppWindow, Facts, WindowOptions } from '../../platform/index.ts'
import { createMemoryPlatform, type MemoryPlatform } from '../../platform/memory/index.ts'
import type { ApprovalReviewEvent, ApprovalReviewState } from '../../shared/approvals.ts'
import { channels, type OneWayKey, type RequestKey } from '../../shared/channels.ts'
import type { Gets } from '../../shared/messages.ts'
import { createVynAiService } from '../assistant/index.ts'
import { createConfigReader } from '../core/config.ts'
import { createHttp, StateFile } from '../core/index.ts'
import { ManualClock, quiet } from '../core/manual-clock.ts'
import { Presses } from '../core/presses.ts'
import { RequestRegistry } from '../core/requests.ts'
import { ApiClient, DashboardCache } from '../gateway/index.ts'
import { RealtimeService } from '../realtime/index.ts'
import { registerIpc } from '../session/index.ts'
import { AuthService, SecureStore } from '../sign-in/index.ts'
import { AudioSessionArbiter } from '../voice/index.ts'
import { createApprovalRuntime } from './approval-runtime.ts'

const PAGE = 'app://bundle/index.html'
/**
 * Both addresses differ only after the `#`, so going from one to the other leaves the approvals
 * without leaving the document.
 */
const APPROVALS = `${PAGE}#/native-approvals`

/**
 * One set of services serves all the tests. Before each test only the faults, the recorded
 * requests and the assistant's settings are put back, so the tests that decide something each take
 * another doctype: Purchase Order, Journal Entry, Payment Entry.
 */
const services = await startRoutedServices()
const { switches } = services
let folder: string
const stops: (() => unknown)[] = []

beforeEach(async () => {
  switches.clearFaults()
  switches.requests().length = 0
  // What the assistant hears is scripted by each spoken test; emptied here, no words of an earlier
  // one remain.
  switches.setAssistant({ pace: 0, hears: [] })
  folder = await mkdtemp(join(tmpdir(), 'orvanta-approvals-'))
})
afterEach(async () => {
  // Taking everything out of the list leaves it empty for the next test. The reverse order ends
  // the approvals before the connection and the broker that they were built on, and the folder
  // goes last because the stores keep their files in it.
  for (const stop of stops.splice(0).reverse()) await stop()
  await rm(folder, { recursive: true })
})

/**
 * Builds the application's parts around an in-memory platform, opens the window on the approvals
 * page, signs in as the given person and returns once the inbox is available. A test that calls it
 * twice has two applications with the same folder.
 */
const start = async (facts: Partial<Facts> = { os: 'macos' }, who = 'mara') => {
  const platform: MemoryPlatform = createMemoryPlatform({
    facts: { userData: folder, environment: { ORVANTA_AUTH_PROVIDERS: 'vyn' }, ...facts },
  })
  // Begins at the real time because the services judge expiry by their own Date.now. Tests then
  // move it by hand or replace `now`.
  const clock = new ManualClock(Date.now())
  const log = () => {}
  const http = createHttp()
  const config = createConfigReader(platform.facts)
  const vynApiUrl = () => config().vynApiUrl
  let window: AppWindow | null = null
  // A destroyed window counts as none. The parts get this function and not the window, so they see
  // the one that `open` puts in its place later.
  const getWindow = () => (window?.destroyed ? null : window)
  const requests = new RequestRegistry(getWindow, new Presses(clock))
  const open = async (url = APPROVALS) => {
    window = platform.windows.open({} as WindowOptions)
    // Attached before it loads, so the page's first request already finds the registry.
    requests.attach(window)
    await window.load(url)
    window.show()
    // Waits for the focus, so that a test which takes the window from the front really changes
    // something.
    await vi.waitFor(() => expect(window?.state.focused).toBe(true))
    return window
  }
  const file = (name: string) => new StateFile(join(folder, name))
  const { vault, network, opener } = platform
  const store = new SecureStore({ file: file('orvanta-session.json'), vault, clock, log })
  const auth = new AuthService({ store, config, http, clock, log, facts: platform.facts, opener })
  const realtime = new RealtimeService(getWindow, vynApiUrl(), { http, clock, log, network })
  const { access, broker } = registerIpc(requests, {
    auth,
    api: new ApiClient({ http, clock, log, vynApiUrl }),
    realtime,
    vynAi: createVynAiService({ http, clock, log, vynApiUrl }),
    dashboardCache: new DashboardCache({ file: file('orvanta-dashboard-cache.json'), vault, clock, log }),
    liveWindow: getWindow,
    config,
    clock,
    log,
  })
  // Registered before the runtime's own stop and therefore run after it.
  stops.push(() => {
    realtime.disconnect()
    return broker.close()
  })
  const audio = new AudioSessionArbiter()
  // A mock that still shows the window: the click on a notice can be checked by the call.
  const showWindow = vi.fn(() => window?.show())
  const runtime = createApprovalRuntime(requests, {
    sessionRefused: () => undefined,
    access,
    audio,
    realtime,
    getWindow,
    showWindow,
    facts: platform.facts,
    power: platform.power,
    notifications: platform.notifications,
    opener,
    vault,
    network,
    config,
    http,
    clock,
    log,
  })
  stops.push(() => runtime.dispose())

  const main = await open()
  // What the page is sent is kept in two lists: the events of a review with their content, and in
  // `told` just the names of the signals that prompt the page to ask.
  const events: ApprovalReviewEvent[] = []
  const told: string[] = []
  // Looked up at each use, because the window may have been closed and opened anew since.
  const shell = () => platform.browser.page(window as AppWindow).shell
  const listen = () => {
    shell().listen(channels.approvalReviewEvent, event => events.push(event as ApprovalReviewEvent))
    shell().listen(channels.approvalReviewAutomaticReady, () => told.push('ready'))
    shell().listen(channels.approvalInboxNavigate, () => told.push('navigate'))
  }
  listen()
  // The value is a rest parameter so that a request without input is sent with no argument at all.
  const ask = <K extends RequestKey>(key: K, ...value: [] | [unknown]) =>
    shell().request(channels[key], ...value) as Promise<Gets<K>>
  /** The same by a click of the person. */
  const press = <K extends RequestKey>(key: K, value: unknown) => {
    // A request that needs a press of the person is accepted only after such a click; `ask` alone
    // stands for a page that acts by itself.
    platform.browser.page(window as AppWindow).click()
    return ask(key, value)
  }
  const send = (key: OneWayKey, value: unknown) => shell().signal(channels[key], value)
  await ask('sessionLogin', {
    provider: 'erpnext',
    username: `${who}@acme.test`,
    password: services.password,
    siteUrl: services.workspaces[0],
  })
  // The inbox becomes available some time after the sign-in has answered, and the tests read its
  // items at once.
  await vi.waitFor(() => expect(runtime.inbox.status().available).toBe(true))
  const review = async () => (await ask('approvalReviewCurrent')) as ApprovalReviewState
  return {
    access,
    ask,
    audio,
    clock,
    events,
    listen,
    main,
    open,
    platform,
    press,
    review,
    runtime,
    send,
    showWindow,
    told,
  }
}

type Running = Awaited<ReturnType<typeof start>>

/**
 * Takes the first item whose summary begins with the doctype; an empty string if none waits.
 */
const requestOf = ({ runtime }: Running, doctype: string): string =>
  runtime.inbox.status().items.find(({ summary }) => summary.startsWith(doctype))?.requestId ?? ''

it('lists what waits for this person, and opens its document in the workspace', async () => {
  // On Linux the list, the documents and the decisions by hand are there, but spoken reviews are
  // not.
  const running = await start({ os: 'linux' })
  const { ask, platform, press } = running
  const { items, message, voiceSupported } = await ask('approvalInboxStatus')
  expect(message).toBe('Current requests you are permitted to review.')
  expect(voiceSupported).toBe(false)
  for (const doctype of ['Journal Entry', 'Payment Entry', 'Purchase Order', 'Leave Application', 'Expense Claim'])
    expect(items.some(({ summary, manualAvailable }) => manualAvailable && summary.startsWith(doctype))).toBe(true)
  await ask('approvalInboxOpenNative', { requestId: requestOf(running, 'Leave Application') })
  // The document's address joins the workspace's site with the doctype in lower case and hyphens:
  // 'Leave Application' becomes `leave-application`.
  expect(platform.calls.openUrl[0]).toMatch(/^https:\/\/acme\.enterprise\.vyn\.test\/app\/leave-application\/HR-LAP-/)
  // This id is neither in the inbox nor under review, so openNative has no document to fall back
  // on and passes on the inbox's own failure.
  await expect(ask('approvalInboxOpenNative', { requestId: 'leave:x' })).rejects.toThrow('Refresh the native approval')
  // Pressed and not merely asked, so the refusal cannot come from the lack of a click.
  await expect(press('approvalReviewStart', { requestId: items[0]?.requestId })).rejects.toThrow('unlocked computer')
  // Somebody with nothing to decide gets a message of his own and not an error.
  const seller = await start({ os: 'linux' }, 'tomas')
  expect((await seller.ask('approvalInboxStatus')).message).toBe('No pending native requests are available to you.')
})

// Each row is one way in which the person may lose sight of the review. All must end it, whether
// the window, the page, the computer or the session is what changes.
it.each<[string, (running: Running) => unknown]>([
  ['another window in front', ({ platform }) => platform.windows.open({} as WindowOptions).show()],
  ['hiding', ({ main }) => main.hide()],
  ['minimising', ({ main }) => main.minimize()],
  ['closing', ({ main }) => main.close()],
  ['a reload', ({ main }) => main.reload()],
  ['another page', ({ main }) => main.load(`${PAGE}#/`)],
  [
    'the end of the page',
    ({ platform, main }) => {
      // A crashed page cannot answer, so it is loaded again for the question at the end.
      platform.browser.page(main).crash('killed', 9)
      return main.load(APPROVALS)
    },
  ],
  ['the screen lock', ({ platform }) => platform.happen.power('lock')],
  [
    'a lock that nobody told of',
    ({ platform, clock }) => {
      // Only the answer to the question changes here and no power event is sent. The review must
      // find out by looking again, at the latest when one second has passed.
      platform.script.lockState = 'unknown'
      return clock.pass(1_000)
    },
  ],
  ['suspending', ({ platform }) => platform.happen.power('suspend')],
  ['signing out', ({ ask }) => ask('sessionLogout')],
])('ends a review with %s', async (_, happens) => {
  const running = await start()
  const { ask, main, review } = running
  await ask('approvalReviewManualStart', { requestId: requestOf(running, 'Expense Claim') })
  // Without this a review that had not begun at all would pass for one that was ended.
  expect((await review()).phase).toBe('reviewing')
  await happens(running)
  // Lets the work that the event has set off come to rest before the state is read.
  await quiet()
  // The next page asks what has become of it.
  if (main.destroyed) await running.open()
  // No state at all counts as closed too.
  expect((await review())?.phase ?? 'closed').toBe('closed')
})

it('keeps a review while the page stays where it is', async () => {
  const running = await start()
  await running.ask('approvalReviewManualStart', { requestId: requestOf(running, 'Expense Claim') })
  // Five seconds are several times the one second after which an unnoticed lock ends a review, so
  // the repeated look must leave an undisturbed one alone. An unlock is a power event as well and
  // must not end it either.
  await running.clock.pass(5_000)
  running.platform.happen.power('unlock')
  expect((await running.review()).phase).toBe('reviewing')
})

it('serves the main frame of the main window alone, and exact input', async () => {
  const running = await start()
  const { ask, platform } = running
  // Two members where one is expected: exactFields refuses it before the id is looked at.
  await expect(ask('approvalReviewManualStart', { requestId: 'a', more: 1 })).rejects.toThrow('Use the controls')
  // Here the member is absent, and the message is the one of `field`.
  await expect(ask('approvalReviewDismiss', {})).rejects.toThrow('That native approval request is invalid.')
  // Well formed, so it passes the reading and is refused only because no recovery has this id.
  await expect(ask('approvalReviewRecover', { recoveryId: 'a' })).rejects.toThrow('Refresh the native decision')
  // The same page in a window that was not attached to the registry: its address alone gives it no
  // access.
  const other = platform.windows.open({} as WindowOptions)
  await other.load(APPROVALS)
  const { shell } = platform.browser.page(other)
  await expect(shell.request(channels.approvalInboxStatus)).rejects.toThrow()
})

it('settles a decision of the last start, without naming its request before', async () => {
  const first = await start()
  const { ask, clock, press, review } = first
  const requestId = requestOf(first, 'Purchase Order')
  await ask('approvalReviewManualStart', { requestId })
  const { viewId, actions } = await review()
  // From here the clock runs with the real time. If it stood still, the click for the preparation
  // and the showing of the confirmation would fall on one moment, and the old click could pass for
  // a new one.
  clock.now = () => Date.now()
  clock.elapsed = () => performance.now()
  await press('approvalReviewManualPrepare', { viewId, choiceId: actions[0]?.choiceId, reason: '' })
  const { confirmationId } = await review()
  const confirmation = { viewId, confirmationId }
  // The click that had it prepared is none for what was shown only then.
  await expect(ask('approvalReviewManualConfirm', confirmation)).rejects.toThrow('Only a click or a key press of yours')
  // The refused request has not used up the confirmation, so the same ids serve for the press
  // below.
  expect((await review()).phase).toBe('confirming')
  // The services carry out the decision and only their answer is lost, hence 'uncertain' now and
  // 'Approved' when it is looked up later.
  switches.fault({ path: 'orvanta.desktop_api.decide_approval', drop: 'after' })
  await press('approvalReviewManualConfirm', confirmation)
  expect((await review()).phase).toBe('uncertain')
  // Dismissing closes the review but does not settle the decision: it must turn up among the
  // recoveries.
  await ask('approvalReviewDismiss', { viewId })

  const [recovery] = await ask('approvalReviewRecoveries')
  // Compared as a whole, so an entry that also gave away the request or its document would fail.
  expect(recovery).toEqual({ recoveryId: expect.any(String), label: 'Previous native decision 1' })
  // Starts a review for recovery only and, as its outcome is uncertain, reconciles it in the same
  // request.
  await ask('approvalReviewRecover', { recoveryId: recovery?.recoveryId })
  expect(await review()).toMatchObject({
    phase: 'completed',
    requestId,
    summary: `Native receipt for ${requestId}.`,
    nativeState: 'Approved',
  })
  // Once its receipt has been found a decision is no longer kept for recovery.
  expect(await ask('approvalReviewRecoveries')).toEqual([])
  // What was decided is no longer offered.
  await vi.waitFor(() =>
    expect(first.runtime.inbox.status().items.map(item => item.requestId)).not.toContain(requestId),
  )
})

it('says once that the record of earlier decisions can no longer be read', async () => {
  const { ask } = await start()
  // The record breaks off in the middle of its JSON. It is written after the start, so it is the
  // page's question that meets it.
  await writeFile(join(folder, 'native-approval-recovery.json'), '{"version":1,"encr')
  await expect(ask('approvalReviewRecoveries')).rejects.toThrow('Check in the native application')
  // The second answer is an empty list: the failure is reported once and does not block the
  // recoveries for good.
  expect(await ask('approvalReviewRecoveries')).toEqual([])
})

it('goes on when the proof of the same account is renewed, with earlier decisions too', async () => {
  const running = await start()
  const { access, ask, platform, press, review } = running
  const lost = requestOf(running, 'Journal Entry')
  await ask('approvalReviewManualStart', { requestId: lost })
  const { viewId, actions } = await review()
  // A preparation needs no press, only the confirmation does.
  await ask('approvalReviewManualPrepare', { viewId, choiceId: actions[0]?.choiceId, reason: '' })
  const { confirmationId } = await review()
  switches.fault({ path: 'orvanta.desktop_api.decide_approval', drop: 'after' })
  await press('approvalReviewManualConfirm', { viewId, confirmationId })
  expect((await review()).phase).toBe('uncertain')
  // Brings the inbox up to date, so that the document below has to come from the open review and
  // not from the list.
  await running.runtime.inbox.refresh()
  // It no longer waits, and can be looked at nevertheless.
  expect(running.runtime.inbox.status().items.map(({ requestId }) => requestId)).not.toContain(lost)
  await ask('approvalInboxOpenNative', { requestId: lost })
  expect(platform.calls.openUrl[0]).toContain('/app/journal-entry/')
  await ask('approvalReviewDismiss', { viewId })

  const [recovery] = await ask('approvalReviewRecoveries')
  await ask('approvalReviewManualStart', { requestId: requestOf(running, 'Leave Application') })
  const before = access.currentSession()
  // One minute before the proof's expiry is near enough for a renewal; the call below needs the
  // proof and so brings it about.
  running.clock.now = () => Date.parse(before?.vyn?.expires_at ?? '') - 60_000
  await access.withVynAiSession(async () => undefined)
  // A new object shows that the renewal took place; otherwise the rest would prove nothing.
  expect(access.currentSession()).not.toBe(before)
  // Back to the real time, by which the services go.
  running.clock.now = () => Date.now()
  // The review begun before the renewal is still open: a new session object of the same account
  // does not count as a change of account.
  const { phase, viewId: next } = await review()
  expect(phase).toBe('reviewing')
  expect(running.runtime.inbox.status().items).not.toEqual([])
  await ask('approvalReviewDismiss', { viewId: next })
  // The entry listed before the renewal is sent whole; the reader takes its `recoveryId` and
  // leaves the label aside.
  await ask('approvalReviewRecover', recovery)
  expect((await review()).phase).toBe('completed')
})

/** A whole conversation is many steps, one after the other. */
const CONVERSATION = 60_000
/**
 * Twice the time that a conversation may take, so that a wait which runs out fails with its own
 * message before the whole test is cut off.
 */
const spoken = { timeout: 2 * CONVERSATION }

/** The page plays what it is sent and speaks when it is listened to. */
const takePart = ({ ask, events, send }: Running) => {
  // Events stay in the list and are gone through every 5 ms; remembering the objects keeps each
  // from being answered twice.
  const seen = new Set<ApprovalReviewEvent>()
  const timer = setInterval(() => {
    for (const event of [...events]) {
      if (seen.has(event)) continue
      seen.add(event)
      // The review is told that the segment has been played to its end, as a page with a
      // loudspeaker would do.
      if (event.type === 'playback-done')
        void ask('approvalReviewDrained', { viewId: event.viewId, segmentId: event.segmentId })
      // The bytes are all zero. What the assistant understands comes from the `hears` that the
      // test has set, not from the sound.
      if (event.type === 'listen')
        send('approvalReviewAudio', { viewId: event.viewId, listenId: event.listenId, pcm: new Uint8Array(1_920) })
    }
  }, 5)
  stops.push(() => clearInterval(timer))
}

it('decides by voice from the first word to the receipt', spoken, async () => {
  const running = await start()
  takePart(running)
  // Used in turn: first the decision with its reason, then the confirmation that is asked for
  // separately.
  switches.setAssistant({ hears: ['Approve because it is in the plan.', 'Confirm approval.'] })
  await running.press('approvalReviewStart', { requestId: requestOf(running, 'Payment Entry') })
  await vi.waitFor(async () => expect((await running.review()).phase).toBe('completed'), CONVERSATION)
  // The audio session must be given back when the review is over, or nothing else could use it.
  await vi.waitFor(() => expect(running.audio.current).toBeNull())
  expect((await running.review()).message).toBe('Native decision completed: Approve. Current state: Approved.')
  expect(running.events.some(({ type }) => type === 'audio')).toBe(true)
})

it('renews a proof that is due before a spoken review begins, not in the midst of it', spoken, async () => {
  // Only Date is replaced. Timers keep running, on which takePart and vi.waitFor depend.
  vi.useFakeTimers({ toFake: ['Date'] })
  // Registered before everything that `start` registers, so the real Date returns only after all
  // of it has stopped.
  stops.push(() => vi.useRealTimers())
  const running = await start()
  takePart(running)
  const before = running.access.currentSession()
  const left = Date.parse(before?.vyn?.expires_at ?? '') - running.clock.now()
  const requestId = requestOf(running, 'Leave Application')
  // A minute before it runs out, here and at the services.
  vi.setSystemTime(Date.now() + left - 60_000)
  running.clock.now = () => Date.now()
  // The conversation itself does not matter here, so it is ended with the first words.
  switches.setAssistant({ hears: ['cancel'] })
  await running.press('approvalReviewStart', { requestId })
  // The press is answered only after the start, which follows the renewal, so the new session must
  // be there already.
  expect(running.access.currentSession()).not.toBe(before)
  await vi.waitFor(async () => expect((await running.review()).message).toBe('Approval review canceled.'), CONVERSATION)
})

it('tells of new requests once, and only somebody who is not looking', async () => {
  const running = await start()
  const { ask, clock, main, platform, runtime } = running
  await ask('approvalInboxConfigure', { enabled: true })
  // The person has the window in front, so nothing is announced.
  expect(platform.notices).toEqual([])
  main.hide()
  await vi.waitFor(() => expect(main.state.focused).toBe(false))
  await runtime.inbox.refresh()
  // The requests held back while the window was in front are announced now, in a single notice.
  await vi.waitFor(() => expect(platform.notices).toHaveLength(1))
  expect(platform.notices[0]).toMatchObject({
    title: 'Pending native approval',
    body: expect.stringMatching(/^Journal Entry ACC-JV-\S+ from \S+\. \d+ more pending requests\.$/),
  })
  platform.notices[0]?.dismiss()
  // The same requests again: with the first notice gone, another one would show that they were
  // told of twice.
  await runtime.inbox.refresh()
  expect(platform.notices).toEqual([])

  const claim = runtime.inbox.status().items.find(({ summary }) => summary.startsWith('Expense Claim'))
  // The site pushes; the application listens although nobody looks.
  await vi.waitFor(() => {
    // The document's id is the part after the colon. The change is repeated until the live
    // connection is up to carry it, with another remark each time so that every attempt really
    // alters the document.
    switches.change('expenses', claim?.requestId.split(':')[1] ?? '', { remarks: `${Math.random()}` })
    // A wait of 400 ms on the clock is the sign that the push has arrived; the refresh follows
    // when it has passed.
    expect(clock.waits).toContain(400)
  })
  await clock.pass(400)
  // A changed request counts as a new one and is announced again.
  await vi.waitFor(() => expect(platform.notices).toHaveLength(1))
  platform.notices[0]?.click()
  expect(running.showWindow).toHaveBeenCalled()
  // The click on the notice leaves a wish to open the approvals page, which the first question
  // takes away.
  expect(await ask('approvalInboxNavigation')).toBe(true)
  expect(await ask('approvalInboxNavigation')).toBe(false)
  expect(runtime.activate({ arguments: 'orvanta-native-approvals' })).toBe(true)
  expect(runtime.activate({ arguments: 'other' })).toBe(false)
})

it('offers one new request to be read aloud, once, to the page that it was shown to', async () => {
  const running = await start()
  const { ask, press, told } = running
  const spoken = { automaticSpokenPrompts: true }
  // Switching on spoken prompts needs a press, while `enabled` alone, as in the test before, does
  // not.
  await expect(ask('approvalInboxConfigure', spoken)).rejects.toThrow('Only a click or a key press of yours')
  await press('approvalInboxConfigure', spoken)
  await vi.waitFor(() => expect(told).toContain('ready'))
  const prompt = await ask('approvalReviewAutomaticPending')
  // A prompt is good for 15 seconds by the application's clock.
  expect(prompt?.expiresAt).toBe(running.clock.now() + 15_000)
  switches.setAssistant({ hears: ['stop'] })
  takePart(running)
  // Asked without a press, since the page starts an offered prompt by itself; what stands in for
  // the press is the prompt's id, which works once.
  await ask('approvalReviewAutomaticStart', { promptId: prompt?.promptId })
  await expect(ask('approvalReviewAutomaticStart', { promptId: prompt?.promptId })).rejects.toThrow('expired')
  await vi.waitFor(async () => expect((await running.review()).phase).toBe('closed'))

  // The next version gets the next prompt; a reload loses it for good.
  told.length = 0
  await ask('approvalInboxRefresh')
  await vi.waitFor(() => expect(told).toContain('ready'))
  const second = await ask('approvalReviewAutomaticPending')
  // The new offer has an id of its own, so the one already used cannot start it.
  expect(second?.promptId).not.toBe(prompt?.promptId)
  await running.main.reload()
  expect(await ask('approvalReviewAutomaticPending')).toBeNull()
})
