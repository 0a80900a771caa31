import { randomUUID } from 'node:crypto'
import type { Stop } from '../../../platform/index.ts'
import { type VynAiChatSummary, type VynAiRealtimeEvent, vynChatIsWorking } from '../../../shared/assistant/index.ts'
import {
  type AllowedApp,
  ANY_APP,
  appKey,
  appOf,
  COMPUTER_CONTROL_ACTION_TIMEOUT_MS,
  COMPUTER_CONTROL_DEVICE_HEARTBEAT_MS,
  ComputerControlFailure,
  type ComputerControlMode,
  type ComputerControlStatus,
  type ComputerControlTool,
  type ConsentDecision,
  type ConsentRequest,
  type DesktopActionUpdate,
  type DesktopToolFailure,
  type DesktopToolResult,
  findAllowedApp,
  normalizeComputerControlArguments,
  toolScope,
} from '../../../shared/computer-control/index.ts'
import type { RealtimeStatus } from '../../../shared/realtime.ts'
import { type Clock, errorText, type Log } from '../../core/index.ts'
import { ownerOf } from '../../identity/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import type { BannerWindow } from '../banner/banner-window.ts'
import type { HelperProcessClient } from '../helper/helper-client.ts'
import type { AuditLog } from '../policy/audit-log.ts'
import type { PolicyStore } from '../policy/policy-store.ts'
import { capabilitiesFor } from '../rules/capabilities.ts'
import { commandsFor, findCommand } from '../tools/commands.ts'
import { DesktopTools } from '../tools/desktop-tools.ts'
import type { HandoffFolder } from '../tools/handoff-folder.ts'
import type { ComputerControlHooks } from '../tools/hooks.ts'
import { ActionRunner } from './action-runner.ts'
import { type ClaimedAction, ClaimLoop } from './claim-loop.ts'
import { ConsentDesk } from './consent-desk.ts'
import { DeviceRegistration } from './device.ts'
import { endingOf, Stopped } from './endings.ts'
import { type Audit, createAudit } from './journal.ts'
import { ProbeCache } from './probe-cache.ts'

export interface ComputerControlDeps {
  policy: PolicyStore
  audit: Pick<AuditLog, 'append'>
  helper: Pick<HelperProcessClient, 'run' | 'cancelAll' | 'rest' | 'dispose'>
  banner: Pick<BannerWindow, 'showBanner' | 'showConsent' | 'hide' | 'visible'>
  folder: HandoffFolder
  access: Pick<VynAiAccess, 'vynAi' | 'withVynAiSession' | 'currentSession' | 'onSessionChanged'>
  hooks: ComputerControlHooks
  emit: {
    status(status: ComputerControlStatus): void
    consent(request: ConsentRequest | null): void
    action(update: DesktopActionUpdate): void
  }
  clock: Clock
  log: Log
  /** Lets the screens run single steps without an assistant. */
  dev: boolean
}

/** The events that end a chat's turn. */
const TERMINAL_FRAMES: readonly string[] = ['completed', 'failed', 'cancelled', 'expired', 'dead_lettered']

type StopReason = 'user_stopped' | 'mode_forbids' | 'app_not_allowed'

/** Why a change could not be stored; null when it was. */
const failureOf = (saving: Promise<unknown>): Promise<Error | null> =>
  saving.then(
    () => null,
    (failure: unknown) => (failure instanceof Error ? failure : new Error(String(failure))),
  )

/** The one owner of computer control: from the assistant's queue to the outcome, with the person in between. */
export class ComputerControlService {
  private readonly consent: ConsentDesk
  private readonly claims: ClaimLoop
  private readonly device: DeviceRegistration
  private readonly probe: ProbeCache
  private readonly runner: ActionRunner
  private readonly audit: Audit
  private readonly stopWatchingAccount: Stop
  private disposed = false
  /** While a question is open. */
  private stopWatchingWindow: Stop = () => undefined

  constructor(private readonly deps: ComputerControlDeps) {
    const { access, banner, clock, folder, helper, hooks, log, policy } = deps
    this.audit = createAudit(deps.audit, clock)
    this.probe = new ProbeCache(helper, clock)
    this.consent = new ConsentDesk(clock, COMPUTER_CONTROL_ACTION_TIMEOUT_MS, request => this.consentChanged(request))
    this.device = new DeviceRegistration({
      heartbeatMs: COMPUTER_CONTROL_DEVICE_HEARTBEAT_MS,
      clock,
      log,
      register: () => this.register(),
      changed: () => this.publish(),
    })
    const tools = new DesktopTools({
      helper,
      hooks,
      folder,
      clock,
      vyn: access.vynAi,
      policy: () => policy.current(),
      probe: () => this.probe.refresh(),
      actSupported: () => this.actSupported(),
    })
    this.runner = new ActionRunner({
      policy,
      audit: this.audit,
      banner,
      consent: this.consent,
      probe: this.probe,
      tools,
      hooks,
      access,
      clock,
      log,
      onEscape: () => void this.stop(),
      onUpdate: update => deps.emit.action(update),
      changed: () => this.publish(),
    })
    this.claims = new ClaimLoop({
      claim: () => this.claim(),
      execute: claimed => this.runner.execute(claimed),
      isOn: () => policy.current().mode !== 'off',
      clock,
      log,
    })
    let owner = ownerOf(access.currentSession())
    this.stopWatchingAccount = access.onSessionChanged(session => {
      const previous = owner
      owner = ownerOf(session)
      if (owner !== previous) this.leaveAccount()
    })
  }

  async start(): Promise<void> {
    const { mode } = await this.deps.policy.load()
    // Not every desktop remembers it, and the mode may have been changed in its file.
    this.describeOthers(mode !== 'off')
  }

  // --- What the screens ask ---

  async status(): Promise<ComputerControlStatus> {
    const { helper, policy } = this.deps
    // Whoever has computer control off shall not pay for it: every page asks this when it comes.
    if ((await policy.load()).mode === 'off') helper.rest()
    // Before a question was asked the helper has told what it can do. Whoever is to answer doesn't wait for it again.
    else if (!this.consent.request) await this.probe.refresh()
    return this.snapshot()
  }

  /** From what is known already. */
  snapshot(): ComputerControlStatus {
    const { access, hooks, policy, dev } = this.deps
    const { mode, apps, commands, grants } = policy.current()
    const { platform } = hooks
    const probe = this.probe.value
    const onLinux = platform === 'linux' ? 'Vyn can read the screen on Linux but cannot click or type yet.' : null
    return {
      platform,
      supported: probe?.available ?? true,
      limitation: probe?.reason ?? onLinux,
      act_supported: this.actSupported(),
      mode,
      permissions: hooks.permissions(),
      apps,
      commands: commandsFor(platform),
      enabled_commands: commands,
      grants: grants.filter(({ account }) => account === ownerOf(access.currentSession())),
      capabilities: this.capabilities(),
      session: this.runner.active,
      consent: this.consent.request,
      device_registered: this.device.registered,
      dev,
    }
  }

  async setMode(mode: ComputerControlMode): Promise<ComputerControlStatus> {
    const { policy } = this.deps
    const previous = (await policy.load()).mode
    const saving = failureOf(policy.setMode(mode))
    // It holds already: what still runs doesn't wait for the disk.
    await policy.load()
    if (mode === 'off' && previous !== 'off') await this.stop('mode_forbids')
    this.audit({ outcome: 'policy', summary: `Computer control mode set to ${mode}` })
    this.describeOthers(mode !== 'off')
    return this.policyChanged(saving)
  }

  async addApp(app: AllowedApp): Promise<ComputerControlStatus> {
    const { policy } = this.deps
    const saving = failureOf(policy.addApp(app))
    await saving
    // A full list keeps those that it has.
    if (policy.current().apps.some(({ name }) => name === app.name))
      this.audit({ app: app.name, outcome: 'policy', summary: `Allowed ${app.name}` })
    return this.policyChanged(saving)
  }

  async removeApp(name: string): Promise<ComputerControlStatus> {
    const { policy } = this.deps
    const saving = failureOf(policy.removeApp(name))
    await policy.load()
    const running = this.runner.active?.app
    if (running && appKey(running) === appKey(name)) await this.stop('app_not_allowed')
    this.audit({ app: name, outcome: 'policy', summary: `Removed ${name} from the allow-list` })
    return this.policyChanged(saving)
  }

  async setCommand(commandId: string, enabled: boolean): Promise<ComputerControlStatus> {
    if (!findCommand(commandId)) throw new Error('That command is not registered.')
    const saving = failureOf(this.deps.policy.setCommand(commandId, enabled))
    await saving
    this.audit({ outcome: 'policy', summary: `${enabled ? 'Enabled' : 'Disabled'} command ${commandId}` })
    return this.policyChanged(saving)
  }

  async revokeGrants(): Promise<ComputerControlStatus> {
    const failure = await failureOf(this.deps.policy.revokeGrants())
    this.audit({ outcome: 'policy', summary: 'Revoked every grant' })
    this.publish()
    if (failure) throw failure
    return this.snapshot()
  }

  /** The programs that could be allowed. */
  async runningApps(): Promise<AllowedApp[]> {
    const { helper, hooks, policy } = this.deps
    await policy.load()
    const LOOKING_MS = 30_000
    const answer = await helper.run({ op: 'apps', allowed: [ANY_APP] }, LOOKING_MS).catch(() => null)
    const apps = new Map<string, AllowedApp>()
    for (const { name, id } of answer?.op === 'apps' ? answer.apps : []) {
      const place = id === null ? {} : hooks.platform === 'darwin' ? { bundle_id: id } : { executable: id }
      if (!apps.has(appKey(name))) apps.set(appKey(name), { name, ...place })
    }
    return [...apps.values()]
  }

  /** Since when the question for consent stands there, by the clock's `elapsed`. */
  consentSince(): number {
    return this.consent.since
  }

  /** False when that question isn't open any more. */
  respondConsent(id: string, decision: ConsentDecision): boolean {
    return this.consent.respond(id, decision)
  }

  requestPermission(permission: 'accessibility' | 'screen_recording'): void {
    this.deps.hooks.requestPermission(permission)
    this.probe.drop()
  }

  /**
   * The kill switch. The person's ends everything that the assistant has asked for so far, and what it was allowed for
   * a chat; a rule's ends what runs now.
   */
  async stop(reason: StopReason = 'user_stopped'): Promise<void> {
    const { active, bannerChat } = this.runner
    const chat = active?.chat_id ?? this.consent.request?.chat_id ?? bannerChat
    const isPerson = reason === 'user_stopped'
    if (isPerson) this.claims.halt()
    this.runner.interrupt(isPerson ? new Stopped() : new ComputerControlFailure('cancelled', 'The action was stopped.'))
    this.consent.dismiss()
    this.deps.helper.cancelAll()
    this.runner.hideBanner()
    if (chat !== null) {
      if (isPerson) this.runner.refuseTurn(chat)
      else this.runner.forgetTurn(chat)
      this.audit({
        chat_id: chat,
        action_id: active?.action_id,
        tool: active?.tool,
        app: active?.app,
        outcome: 'stopped',
        summary: isPerson ? 'Stopped by the person' : `Stopped: ${reason}`,
        reason,
      })
    }
    this.publish()
    if (!isPerson) return
    const cancelling = chat === null ? null : this.cancelTurn(chat)
    // What can't be stored holds all the same; the store has told of it.
    if (this.deps.policy.current().grants.length > 0) await this.revokeGrants().catch(() => undefined)
    await cancelling
  }

  /** One step for a developer: no mode, count, consent or right is looked at, and nobody is told of the outcome. */
  async runLocal(
    tool: ComputerControlTool,
    raw: Record<string, unknown>,
  ): Promise<DesktopToolResult | DesktopToolFailure> {
    if (!this.deps.dev) throw new Error('The developer hook is not enabled.')
    await this.deps.policy.load()
    const given = normalizeComputerControlArguments(tool, raw)
    const invalid = (summary: string) => ({ ok: false, summary, code: 'invalid_arguments' }) as const
    if (!given) return invalid('The action arguments were not valid.')
    const name = appOf(given)
    const permit = () => (name === null ? null : findAllowedApp(this.deps.policy.current().apps, name))
    if (name !== null && !permit()) return invalid(`${name} is not on the allow-list.`)
    const claimed: ClaimedAction = {
      owner: ownerOf(this.deps.access.currentSession()),
      stop: new AbortController(),
      action: {
        id: 1,
        chat_id: 1,
        device_id: '00000000-0000-4000-8000-000000000000',
        tool,
        app: name,
        summary: `Developer run of ${tool}`,
        status: 'running',
        mode_required: toolScope(tool),
        requested_at: new Date(this.deps.clock.now()).toISOString(),
        expires_at: null,
        finished_at: null,
        arguments: raw,
        claim_token: '0'.repeat(64),
      },
    }
    try {
      const result = await this.runner.perform({ claimed, given, permit })
      this.audit({ tool, app: name, outcome: 'executed', summary: `Developer run: ${result.summary}` })
      return result
    } catch (failure) {
      const { code, message } = endingOf(failure)
      return { ok: false, summary: message, code }
    } finally {
      this.runner.leave(claimed)
      this.runner.hideBanner()
      this.publish()
    }
  }

  // --- What the assistant's service tells ---

  handleRealtimeStatus(status: RealtimeStatus): void {
    this.device.setLive(status === 'live')
  }

  handleRealtimeEvent(event: VynAiRealtimeEvent): void {
    const { chat_id: chat, desktop_action: action, execution_id } = event
    if (TERMINAL_FRAMES.includes(event.type)) this.endTurn(chat)
    if (event.type !== 'desktop_action') return
    this.runner.noteExecution(chat, execution_id)
    if (action && action.device_id === this.deviceId()?.toLowerCase()) {
      const { id, tool, app, summary, status } = action
      this.deps.emit.action({
        action_id: id,
        chat_id: chat,
        tool,
        app,
        summary,
        status,
        outcome: null,
        reason: null,
        at: new Date(this.deps.clock.now()).toISOString(),
      })
    }
    this.claims.request()
  }

  /** Events may have been missed: of actions that wait, and of the end of the turn that the banner belongs to. */
  handleReconcile(chats: readonly VynAiChatSummary[]): void {
    const { active, bannerChat } = this.runner
    const isOver = chats.some(chat => chat.id === bannerChat && !vynChatIsWorking(chat))
    // An archived chat may go on unlisted. The list may also be older than the turn: between two actions that does no
    // harm, since the next one brings the banner back.
    if (isOver && active?.chat_id !== bannerChat) this.takeBannerDown()
    const deviceId = this.deviceId()
    const { access, policy, log } = this.deps
    if (!this.device.isLive || policy.current().mode === 'off' || deviceId === undefined) return
    access
      .withVynAiSession(session => access.vynAi.pendingDesktopActions(session, deviceId))
      .then(({ actions }) => {
        if (actions.length > 0) this.claims.request()
      })
      .catch(failure => {
        log('warn', 'Computer-control reconciliation failed', { message: errorText(failure) })
      })
  }

  dispose(): void {
    this.disposed = true
    this.stopWatchingAccount()
    this.device.dispose()
    this.claims.halt()
    this.claims.dispose()
    this.consent.dismiss()
    this.runner.hideBanner()
    this.deps.helper.dispose()
  }

  // --- This computer at the service ---

  private deviceId(): string | undefined {
    return this.deps.access.currentSession()?.vyn?.device_id
  }

  private async register(): Promise<boolean> {
    const { access, hooks, policy } = this.deps
    if (this.disposed || this.deviceId() === undefined) return false
    // Switched off it offers nothing, whatever it could do.
    if ((await policy.load()).mode !== 'off' && !this.probe.value) await this.probe.refresh()
    const { mode, apps, commands } = policy.current()
    await access.withVynAiSession(session =>
      access.vynAi.registerDesktopDevice(session, {
        device_id: session.vyn?.device_id ?? '',
        platform: hooks.platform,
        app_version: hooks.appVersion,
        mode,
        capabilities: this.capabilities(),
        allow_list_summary: { apps: apps.map(({ name }) => name), commands },
      }),
    )
    return true
  }

  private async claim() {
    const deviceId = this.deviceId()
    if (deviceId === undefined) return null
    const { access, policy } = this.deps
    await policy.load()
    return access.withVynAiSession(async session => ({
      owner: ownerOf(session),
      actions: (await access.vynAi.claimDesktopActions(session, deviceId)).actions,
    }))
  }

  private async cancelTurn(chatId: number): Promise<void> {
    const { access, log } = this.deps
    const key = randomUUID()
    try {
      await access.withVynAiSession(session => access.vynAi.cancel(session, chatId, key))
    } catch (failure) {
      log('warn', 'Computer-control stop could not cancel the chat', { chatId, message: errorText(failure) })
    }
  }

  /** Nothing that the turn has asked for is done any more. */
  private endTurn(chat: number): void {
    this.runner.forgetTurn(chat)
    this.claims.halt(chat)
    if (this.consent.request?.chat_id === chat) this.consent.dismiss()
    if (this.runner.active?.chat_id === chat) this.deps.helper.cancelAll()
    if (this.runner.bannerChat === chat) this.takeBannerDown()
  }

  private takeBannerDown(): void {
    this.runner.hideBanner()
    // The question of another chat may have stood in its place.
    this.askAboveScreen()
  }

  /** Nothing that was asked for the account that has left is done any more, and nobody is asked about it. */
  private leaveAccount(): void {
    this.claims.halt()
    this.consent.dismiss()
    this.deps.helper.cancelAll()
    this.runner.hideBanner()
  }

  /** Other programs describe their windows only while somebody asks for it. */
  private describeOthers(wanted: boolean): void {
    const { hooks, log } = this.deps
    hooks.setAccessibility(wanted).catch(failure => {
      log('warn', 'Other programs were not asked to describe their windows', { message: errorText(failure) })
    })
  }

  // --- What the screens and the banner show ---

  private async policyChanged(saving: Promise<Error | null>): Promise<ComputerControlStatus> {
    this.publish()
    await this.device.refresh()
    const failure = await saving
    if (failure) throw failure
    return this.snapshot()
  }

  private consentChanged(request: ConsentRequest | null): void {
    const { banner, emit, hooks } = this.deps
    const { active, bannerChat } = this.runner
    emit.consent(request)
    this.stopWatchingWindow()
    this.stopWatchingWindow = request ? hooks.onMainWindowLeft(() => this.askAboveScreen(true)) : () => undefined
    if (request) this.askAboveScreen()
    else if (banner.visible() === 'consent') {
      if (active && bannerChat !== null) banner.showBanner(active.app).catch(this.bannerFailed)
      else banner.hide()
    }
    this.publish()
  }

  /** Where the page's dialog can't be seen, the strip above the screen asks. A page that is loaded anew has none. */
  private askAboveScreen(hasLeft = !this.deps.hooks.isMainWindowFocused()): void {
    const { request } = this.consent
    if (request && hasLeft) this.deps.banner.showConsent(request).catch(this.bannerFailed)
  }

  private readonly bannerFailed = (failure: unknown): void => {
    this.deps.log('warn', 'The computer-control banner could not be shown', { message: errorText(failure) })
  }

  private actSupported(): boolean {
    return this.probe.value?.actSupported ?? this.deps.hooks.platform !== 'linux'
  }

  private capabilities(): ComputerControlTool[] {
    const { mode, commands } = this.deps.policy.current()
    return capabilitiesFor({
      platform: this.deps.hooks.platform,
      mode,
      actSupported: this.actSupported(),
      commandsEnabled: commands.length > 0,
    })
  }

  private publish(): void {
    this.deps.emit.status(this.snapshot())
  }
}
