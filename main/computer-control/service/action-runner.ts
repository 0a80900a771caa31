import {
  type AllowedApp,
  appOf,
  COMPUTER_CONTROL_ACTION_TIMEOUT_MS,
  COMPUTER_CONTROL_MAX_ACTIONS_PER_TURN,
  COMPUTER_CONTROL_MAX_RECENT_ACTIONS,
  COMPUTER_CONTROL_MAX_SUMMARY,
  COMPUTER_CONTROL_RECENT_MS,
  type ComputerControlArguments,
  ComputerControlFailure,
  type ConsentRequest,
  type ControlSession,
  type DesktopActionOutcome,
  type DesktopActionUpdate,
  type DesktopToolResult,
  normalizeComputerControlArguments,
  toolConsent,
  toolScope,
} from '../../../shared/computer-control/index.ts'
import { type Clock, errorText, type Log, sha256 } from '../../core/index.ts'
import { type DesktopSession, ownerOf } from '../../identity/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import type { BannerWindow } from '../banner/banner-window.ts'
import type { PolicyStore } from '../policy/policy-store.ts'
import { shownUrl } from '../rules/open-url.ts'
import { truncate } from '../rules/truncate.ts'
import type { DesktopTools } from '../tools/desktop-tools.ts'
import type { ComputerControlHooks } from '../tools/hooks.ts'
import { assertAble, assertListed, assertMode, assertRights, assertSound } from './authorization.ts'
import { type ClaimedAction, isExpired } from './claim-loop.ts'
import type { ConsentDesk } from './consent-desk.ts'
import { Denied, endingOf, Stopped } from './endings.ts'
import type { Audit } from './journal.ts'
import type { ProbeCache } from './probe-cache.ts'

interface ActionRunnerOptions {
  policy: PolicyStore
  audit: Audit
  banner: Pick<BannerWindow, 'showBanner' | 'hide' | 'visible'>
  consent: ConsentDesk
  probe: ProbeCache
  tools: DesktopTools
  hooks: ComputerControlHooks
  access: Pick<VynAiAccess, 'vynAi' | 'withVynAiSession' | 'currentSession'>
  clock: Clock
  log: Log
  /** The person presses Escape while the assistant acts. */
  onEscape(): void
  onUpdate(update: DesktopActionUpdate): void
  /** Something of the state that the screens see has changed. */
  changed(): void
}

/** An action whose arguments were read. */
interface Work {
  claimed: ClaimedAction
  given: ComputerControlArguments
  /** Whether it may be done as things are now; answers the entry of its program on the person's list. */
  permit(): AllowedApp | null
}

const kindOf = (given: ComputerControlArguments): ConsentRequest['kind'] => {
  switch (given.tool) {
    case 'desktop_open_url':
      return 'open_url'
    case 'desktop_screenshot':
      return 'screenshot'
    case 'desktop_run':
      return 'command'
    case 'desktop_file_handoff':
      return 'file'
    default:
      return toolScope(given.tool)
  }
}

/** What exactly the person is asked about. */
const detailOf = (given: ComputerControlArguments): string | null => {
  switch (given.tool) {
    case 'desktop_open_url':
      return shownUrl(given.url)
    case 'desktop_run':
      return `${given.command_id} (${given.arguments.file_name})`
    case 'desktop_file_handoff':
      return given.direction === 'to_vyn'
        ? `Vyn wants to send "${given.file_name}" from the Orvanta hand-off folder to this chat.`
        : 'Vyn wants to save a file from this chat into the Orvanta hand-off folder.'
    default:
      return null
  }
}

/** Takes one action after the other from the claim to its one outcome. */
export class ActionRunner {
  /** The action that runs now, as the screens see it. */
  active: ControlSession | null = null
  /** The chat whose work the banner and the Escape key belong to. */
  bannerChat: number | null = null
  private running: ClaimedAction | null = null
  /** How many actions each chat has begun in its present execution. */
  private readonly turns = new Map<number, { count: number; executionId: string | null }>()
  /** The executions that the person has stopped and that may go on at the service all the same, by their chats. */
  private readonly stopped = new Map<number, string | null>()
  /** When the latest actions began, whatever they were for. */
  private begun: number[] = []

  constructor(private readonly options: ActionRunnerOptions) {}

  /** Another execution of a chat begins to count anew. */
  noteExecution(chat: number, executionId: string | null): void {
    const turn = this.turns.get(chat)
    if (!turn || turn.executionId !== executionId) this.turns.set(chat, { count: 0, executionId })
    if (this.stopped.get(chat) !== executionId) this.stopped.delete(chat)
  }

  forgetTurn(chat: number): void {
    this.turns.delete(chat)
    this.stopped.delete(chat)
  }

  /** Whatever the chat's present execution still asks for is not done. */
  refuseTurn(chat: number): void {
    const executionId = this.turns.get(chat)?.executionId ?? this.stopped.get(chat) ?? null
    this.turns.delete(chat)
    this.stopped.set(chat, executionId)
  }

  /** Ends what runs now, for this reason. */
  interrupt(reason: Error): void {
    this.running?.stop.abort(reason)
  }

  hideBanner(): void {
    this.bannerChat = null
    this.options.banner.hide()
    this.options.hooks.unregisterEscape()
  }

  /** Posts one outcome, tells it to the screens and writes it down, in this order. Never rejects. */
  async execute(claimed: ClaimedAction): Promise<void> {
    const { action } = claimed
    const { audit, clock } = this.options
    const about = { chat_id: action.chat_id, action_id: action.id, tool: action.tool, app: action.app }
    if (isExpired(action, clock)) {
      audit({ ...about, outcome: 'failed', summary: 'Expired before it could run', reason: 'timeout' })
      return
    }
    const given = normalizeComputerControlArguments(action.tool, action.arguments)
    // What is shown is what will be done, whatever the service calls it.
    const app = given?.tool === 'desktop_screenshot' ? appOf(given) : ((given && appOf(given)) ?? action.app)
    const update = (status: string, outcome: string | null, reason: string | null) => {
      const { id: action_id, chat_id, tool, summary } = action
      this.options.onUpdate({ action_id, chat_id, tool, app, summary, status, outcome, reason, at: this.time() })
    }

    let result: DesktopToolResult
    try {
      if (this.stopped.has(action.chat_id)) claimed.stop.abort(new Stopped())
      claimed.stop.signal.throwIfAborted()
      update('running', null, null)
      audit({ ...about, outcome: 'requested', summary: action.summary })
      if (!given) throw new ComputerControlFailure('invalid_arguments', 'The action arguments were not valid.')
      result = await this.attempt(claimed, given)
    } catch (failure) {
      // Once the person has stopped it, it doesn't matter how the work came to its end.
      const { reason: stopped } = claimed.stop.signal
      const { status, code: reason, message } = endingOf(stopped instanceof Stopped ? stopped : failure)
      const summary = truncate(message, COMPUTER_CONTROL_MAX_SUMMARY)
      await this.post(claimed, status === 'denied' ? { status, reason } : { status, reason, result: { summary } })
      update(status, summary, reason)
      audit({ ...about, outcome: status, summary: message, reason })
      this.leave(claimed)
      return
    }
    const summary = truncate(result.summary, COMPUTER_CONTROL_MAX_SUMMARY)
    const { screen_text = null, flags = [], attachment_id = null, data } = result
    const posted = { summary, screen_text, flags, attachment_id, ...(data === undefined ? {} : { data }) }
    await this.post(claimed, { status: 'done', result: posted })
    update('done', summary, null)
    const text = `${summary}\n${screen_text ?? ''}\n${data === undefined ? '' : JSON.stringify(data)}`
    audit({ ...about, outcome: 'executed', summary, sha256: sha256(text), flags })
    this.leave(claimed)
  }

  /** Does the work, with the banner above the screen for all that is more than looking. */
  async perform(work: Work): Promise<DesktopToolResult> {
    const deadline = new AbortController()
    const late = new Promise<never>((_, reject) => {
      deadline.signal.addEventListener('abort', () => reject(deadline.signal.reason))
    })
    const stopTimer = this.options.clock.after(COMPUTER_CONTROL_ACTION_TIMEOUT_MS, () =>
      deadline.abort(new ComputerControlFailure('timeout', 'The action took too long and was stopped.')),
    )
    try {
      return await Promise.race([this.carryOut(work, deadline.signal), late])
    } finally {
      stopTimer()
    }
  }

  private async carryOut({ claimed, given, permit }: Work, deadline: AbortSignal): Promise<DesktopToolResult> {
    const { action, stop } = claimed
    const { access, banner, hooks, log, tools } = this.options
    const { chat_id, id: action_id, summary } = action
    const scope = toolScope(given.tool)
    const signal = AbortSignal.any([stop.signal, deadline])
    const assertGoing = () => {
      if (ownerOf(access.currentSession()) !== claimed.owner) stop.abort(new Stopped())
      // Whoever stopped it has taken the banner down; what came up since must follow.
      if (stop.signal.aborted && scope === 'act' && this.running === claimed) this.hideBanner()
      signal.throwIfAborted()
    }
    assertGoing()
    const app = permit()?.name ?? appOf(given)
    this.running = claimed
    this.active = { chat_id, action_id, tool: given.tool, app, summary, scope, started_at: this.time() }
    this.options.changed()
    if (scope === 'act') {
      this.bannerChat = chat_id
      await hooks.registerEscape(() => this.options.onEscape())
      assertGoing()
      await banner.showBanner(app).catch(failure => {
        this.hideBanner()
        log('warn', 'The computer-control banner could not be shown', { message: errorText(failure) })
        // Nothing is done that the person can't see and stop.
        throw new ComputerControlFailure('helper_failed', 'The banner above the screen could not be shown.')
      })
    }

    // The last look, with nothing between it and the work.
    assertGoing()
    return tools.performAction(given, {
      action,
      allowedApp: permit(),
      signal,
      withSession: operation =>
        this.withSession(claimed, session => {
          // The proof may have been renewed first.
          signal.throwIfAborted()
          return operation(session)
        }),
    })
  }

  /** The action is over. The banner stays for the others of its turn. */
  leave(claimed: ClaimedAction): void {
    if (this.running !== claimed) return
    this.running = null
    this.active = null
    this.options.changed()
  }

  private async attempt(claimed: ClaimedAction, raw: ComputerControlArguments): Promise<DesktopToolResult> {
    const { policy, hooks, probe } = this.options
    const { action, stop } = claimed
    assertMode(policy.current(), raw.tool)
    this.count(action.chat_id)
    const permit = () => {
      assertMode(policy.current(), raw.tool)
      const allowed = assertListed(policy.current(), hooks, raw)
      assertRights(hooks, raw.tool)
      return allowed
    }
    assertListed(policy.current(), hooks, raw)
    assertAble(await probe.refresh(), raw.tool)
    stop.signal.throwIfAborted()
    permit()
    const work = { claimed, given: assertSound(raw), permit }
    return this.perform({ ...work, permit: await this.obtainConsent(work) })
  }

  private count(chat: number): void {
    const turn = this.turns.get(chat) ?? { count: 0, executionId: null }
    if (turn.count >= COMPUTER_CONTROL_MAX_ACTIONS_PER_TURN) {
      const message = `The limit of ${COMPUTER_CONTROL_MAX_ACTIONS_PER_TURN} desktop actions for this request was reached.`
      throw new ComputerControlFailure('turn_cap_reached', message)
    }
    this.turns.set(chat, { ...turn, count: turn.count + 1 })
    const now = this.options.clock.now()
    this.begun = this.begun.filter(time => time > now - COMPUTER_CONTROL_RECENT_MS)
    if (this.begun.length >= COMPUTER_CONTROL_MAX_RECENT_ACTIONS)
      throw new ComputerControlFailure('turn_cap_reached', 'Too many desktop actions were asked for in a short time.')
    this.begun.push(now)
  }

  /** Answers what must still hold when the work begins. */
  private async obtainConsent({ claimed, given, permit }: Work): Promise<Work['permit']> {
    const { policy, consent, audit } = this.options
    const { id: action_id, chat_id, summary } = claimed.action
    const { tool } = given
    const scope = toolScope(tool)
    const needed = toolConsent(tool)
    const app = permit()?.name ?? null
    const chat = { account: claimed.owner, chat_id }
    if (needed === 'none') return permit
    const isGranted = () => needed === 'app' && app !== null && policy.hasGrant(chat, app, scope)
    if (isGranted())
      return () => {
        const allowed = permit()
        if (!isGranted()) throw new Denied('user_declined', 'The person did not allow this.')
        return allowed
      }
    const grantable = needed === 'app'
    const answer = await consent.ask({
      chat_id,
      action_id,
      tool,
      kind: kindOf(given),
      app,
      summary,
      detail: detailOf(given),
      grantable,
    })
    claimed.stop.signal.throwIfAborted()
    if (answer === 'stopped') throw new Stopped()
    if (answer === 'timeout') throw new ComputerControlFailure('consent_timeout', 'The person did not answer in time.')
    if (answer === 'deny') {
      // A change that can't be stored holds all the same; the store has told of it.
      if (app !== null) await policy.revokeGrant(chat, app).catch(() => undefined)
      throw new Denied('user_declined', 'The person did not allow this.')
    }
    // The person may have changed the rules while the question stood there.
    permit()
    const isForChat = answer === 'allow_chat' && grantable && app !== null
    if (isForChat) await policy.grant(chat, app, scope).catch(() => undefined)
    const words = isForChat ? 'Allowed for this chat' : 'Allowed once'
    audit({ chat_id, action_id, tool, app, outcome: 'consented', summary: words })
    return permit
  }

  /** For the account that the action came for, and no other. */
  private withSession<T>({ owner }: ClaimedAction, operation: (session: DesktopSession) => Promise<T>): Promise<T> {
    return this.options.access.withVynAiSession(session => {
      if (ownerOf(session) !== owner) throw new Error('The signed-in account has changed.')
      return operation(session)
    })
  }

  private async post(claimed: ClaimedAction, outcome: DesktopActionOutcome): Promise<void> {
    const { access, log } = this.options
    const { id, claim_token } = claimed.action
    try {
      await this.withSession(claimed, session =>
        access.vynAi.postDesktopActionResult(session, id, { claim_token, ...outcome }),
      )
    } catch (failure) {
      log('warn', 'Computer-control result could not be posted', { action: id, message: errorText(failure) })
    }
  }

  private time(): string {
    return new Date(this.options.clock.now()).toISOString()
  }
}
