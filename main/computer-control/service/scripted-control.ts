// For the tests of computer control: a whole computer in memory, an assistant's service that says what the test wants,
// and a person who answers.

import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { vi } from 'vitest'
import type { AppWindow, WindowEvents } from '../../../platform/index.ts'
import { Events, Listeners } from '../../../platform/listeners.ts'
import { createMemoryDesktop, type MemoryProgram } from '../../../platform/memory/desktop.ts'
import { createMemoryPlatform } from '../../../platform/memory/index.ts'
import type { VynAiClaimedDesktopAction, VynAiRealtimeEvent } from '../../../shared/assistant/index.ts'
import type {
  ComputerControlStatus,
  ConsentRequest,
  DesktopActionResult,
  DesktopActionUpdate,
  FoundElement,
} from '../../../shared/computer-control/index.ts'
import { driversOver } from '../../computer-control-helper/drivers/index.ts'
import { Helper } from '../../computer-control-helper/helper.ts'
import { ManualClock } from '../../core/manual-clock.ts'
import type { DesktopSession } from '../../identity/index.ts'
import { posSession } from '../../identity/scripted-sessions.ts'
import type { VynAiAccess } from '../../session/index.ts'
import { BannerWindow } from '../banner/banner-window.ts'
import { type HelperProcess, HelperProcessClient } from '../helper/helper-client.ts'
import { AuditLog } from '../policy/audit-log.ts'
import { PolicyStore } from '../policy/policy-store.ts'
import { HandoffFolder } from '../tools/handoff-folder.ts'
import { createHooks } from '../tools/hooks.ts'
import { ComputerControlService } from './computer-control-service.ts'

/**
 * The session, the registration answer and the requested actions all carry this id, so that they
 * speak of the same computer.
 */
export const DEVICE = 'aaaaaaaa-0000-4000-8000-000000000001'

export const textElement = (name: string): FoundElement => ({
  role: 'paragraph',
  name,
  value: null,
  secure: false,
  depth: 0,
  enabled: true,
  focused: false,
  locator: null,
})

/**
 * Builds the real service, policy, audit log, banner and helper over a memory platform and a
 * manual clock, and answers the handles a test needs. A request goes into `queue`, an event tells
 * the service of it, and its result ends up in `posted`. Call `close` at the end, because a folder
 * on the real disk is made here.
 */
export const scriptedControl = async () => {
  // Policy, audit log and hand-off folder all lie beneath this fresh folder, so tests don't share
  // files and one removal clears them all.
  const root = await mkdtemp(join(tmpdir(), 'orvanta-control-'))
  const clock = new ManualClock()
  const log = vi.fn()
  const platform = createMemoryPlatform({ facts: { home: root, userData: root } })
  const shown: MemoryProgram['windows'][number] = {
    id: '0x1',
    title: 'Shop',
    bounds: { x: 0, y: 0, width: 800, height: 600 },
    focused: true,
    minimized: false,
    elements: [textElement('Welcome')],
  }
  // Firefox has one focused window and Bank has none, which gives tests both kinds of app.
  const programs: MemoryProgram[] = [
    { name: 'Firefox', id: 'firefox', windows: [shown] },
    { name: 'Bank', id: 'bank', windows: [] },
  ]
  const helper = new HelperProcessClient({
    clock,
    log,
    context: () => ({ platform: 'linux', resourcesPath: root }),
    // The helper runs inside the test's own process. Each spawn makes a new desktop from the same
    // `programs` array.
    spawn() {
      const desktop = createMemoryDesktop(programs)
      const process = new Helper({
        driverFor: driversOver(() => desktop),
        context: { platform: 'linux', resourcesPath: root },
        // `hear` is declared further down and may be replaced later. That works because it is read
        // only when the delayed reply is delivered, not when this function is made.
        post: reply => setImmediate(() => hear(reply as never)),
      })
      // Replies are dropped until somebody listens for 'message'.
      let hear: (reply: never) => void = () => undefined
      return {
        // Both directions go through `setImmediate`, so a request is never handled, nor its reply
        // heard, within the call that sent it, just as with a separate process.
        send: request => setImmediate(() => process.handle(request)),
        // Only 'message' is kept, and a later listener takes the place of the earlier one. Other
        // events never fire here.
        on: (event, listener: (value: never) => void) => {
          if (event === 'message') hear = listener
        },
        kill: () => process.close(),
      } as HelperProcess
    },
  })

  let session: DesktopSession | null = { ...posSession, vyn: { ...posSession.vyn, device_id: DEVICE } }
  const queue: VynAiClaimedDesktopAction[] = []
  const posted: ({ id: number } & DesktopActionResult)[] = []
  // Claiming takes up to five actions off the queue: of twelve, three claims bring 5, 5 and 2.
  // Asking for the pending ones shows the same queue and removes nothing.
  const vynAi = {
    registerDesktopDevice: vi.fn(async () => ({ device_id: DEVICE })),
    claimDesktopActions: vi.fn(async () => ({ actions: queue.splice(0, 5) })),
    pendingDesktopActions: vi.fn(async () => ({ actions: queue })),
    postDesktopActionResult: vi.fn(async (_: unknown, id: number, result: DesktopActionResult) => {
      // Kept in the order of posting, with the action's id beside the result, which is how
      // `outcome` finds it.
      posted.push({ id, ...result })
      return null
    }),
    cancel: vi.fn(async () => undefined),
    uploadAttachment: vi.fn(async () => ({ id: 'attachment' })),
    downloadAttachment: vi.fn(async () => ({ content: new TextEncoder().encode('content'), mimeType: 'text/plain' })),
  }
  /** The proof is being renewed until then. */
  const renewal: { done: Promise<void> | null } = { done: null }
  const sessionObservers = new Listeners<[DesktopSession | null]>()
  const access = {
    vynAi,
    onSessionChanged: (observer: (session: DesktopSession | null) => void) => sessionObservers.add(observer),
    currentSession: () => session,
    // The session is looked at after the renewal, so somebody who signs out while it lasts gets
    // the error and the operation doesn't run.
    withVynAiSession: async <T>(operation: (session: DesktopSession) => Promise<T>) => {
      await renewal.done
      if (!session) throw new Error('Sign in to use Vyn AI.')
      return operation(session)
    },
  } as unknown as VynAiAccess

  const windowEvents = new Events<WindowEvents>()
  // Only the parts of a window that are listed here exist. Tests change them through `focus` and
  // `goTo`, which also send the events.
  const window = {
    state: { focused: true },
    url: 'http://page/#/vyn-ai/chats/7',
    destroyed: false,
    on: windowEvents.on.bind(windowEvents),
  }
  const hooks = createHooks(platform, helper, () => window as AppWindow)
  // The banner's callbacks name `service`, which is created below. They may run only once that has
  // happened.
  const banner = new BannerWindow({
    clock,
    strip: options => platform.windows.strip(options),
    onStop: () => void service.stop(),
    onConsent: (id, decision) => void service.respondConsent(id, decision),
  })
  const statuses: ComputerControlStatus[] = []
  const updates: DesktopActionUpdate[] = []
  const questions: ConsentRequest[] = []
  /** What the person answers at once; null leaves the question open. */
  const person: { answer: ((request: ConsentRequest) => Parameters<typeof service.respondConsent>[1] | null) | null } =
    {
      answer: null,
    }
  const policy = new PolicyStore(join(root, 'control'), log, clock)
  const audit = new AuditLog(join(root, 'control'), log)
  const service: ComputerControlService = new ComputerControlService({
    policy,
    audit,
    helper,
    banner,
    folder: new HandoffFolder(join(root, 'Orvanta/Vyn AI')),
    access,
    hooks,
    clock,
    log,
    dev: true,
    emit: {
      status: status => statuses.push(status),
      action: update => updates.push(update),
      consent(request) {
        // Null tells that the question was closed, so it is neither recorded nor answered.
        if (!request) return
        questions.push(request)
        const answer = person.answer?.(request)
        // Answered in a microtask, so that the call announcing the question has returned before
        // the answer arrives.
        if (answer) queueMicrotask(() => service.respondConsent(request.id, answer))
      },
    },
  })

  let lastId = 0
  let turn = 1
  // `more` comes last and can replace the chat or the turn that are filled in here.
  const event = (type: string, more: object = {}) =>
    service.handleRealtimeEvent({ type, chat_id: 7, execution_id: `turn ${turn}`, ...more } as VynAiRealtimeEvent)

  return {
    root,
    clock,
    log,
    platform,
    programs,
    shown,
    /** What the person does with the window. */
    focus(focused: boolean) {
      // The state changes before the event goes out, so a listener that reads the window sees the
      // new one. `goTo` keeps the same order.
      window.state = { focused }
      windowEvents.emit(focused ? 'focus' : 'blur')
    },
    goTo(route: string) {
      window.url = `http://page/#${route}`
      windowEvents.emit('navigated', window.url)
    },
    access,
    renewal,
    vynAi,
    policy,
    audit,
    service,
    banner,
    helper,
    statuses,
    updates,
    questions,
    person,
    posted,
    queue,
    event,
    /** The person has said something new, or the service says so. */
    nextTurn() {
      // Sends nothing by itself; events from now on carry the next `execution_id`, such as 'turn
      // 2' after 'turn 1'.
      turn++
    },
    signIn(next: DesktopSession | null) {
      // Set before the observers hear of it, because they may ask for `currentSession`.
      session = next
      sessionObservers.emit(next)
    },
    /** The assistant wants something; answers the action's id. */
    request(tool: string, given: Record<string, unknown> = {}, more: Partial<VynAiClaimedDesktopAction> = {}): number {
      const id = ++lastId
      // The token is the id's last digit 64 times over: action 12 gets 64 twos. `more` is spread
      // last and overrides any default.
      const action: VynAiClaimedDesktopAction = {
        id,
        chat_id: 7,
        device_id: DEVICE,
        tool,
        app: typeof given.app === 'string' ? given.app : null,
        summary: `Step ${id}`,
        status: 'requested',
        mode_required: 'act',
        requested_at: clock.in(0),
        expires_at: null,
        finished_at: null,
        arguments: given,
        claim_token: String(id % 10).repeat(64),
        ...more,
      }
      // Queued before the event, so that a service that claims at once finds the action.
      queue.push(action)
      event('desktop_action', { chat_id: action.chat_id, desktop_action: action })
      return id
    },
    // Polls by real time, not by the manual clock, and fails when no result has come after ten
    // seconds. A test that needs time to pass must move `clock` itself.
    outcome: (id: number) =>
      vi.waitUntil(() => posted.find(result => result.id === id), { timeout: 10_000, interval: 2 }),
    async close() {
      // The service stops first and the audit log's answer is awaited before the folder goes, so
      // neither is still at work on files that are being removed.
      service.dispose()
      await audit.recent()
      await rm(root, { recursive: true, force: true, maxRetries: 5 })
    },
  }
}

/**
 * Derived from the function, so a new handle in its answer needs no second declaration.
 */
export type ScriptedControl = Awaited<ReturnType<typeof scriptedControl>>
