import { randomBytes, randomUUID } from 'node:crypto'
import type { Stop } from '../../../platform/index.ts'
import {
  type BackgroundClarification,
  type BackgroundPolicy,
  CLARIFICATION_MAX_LENGTH,
} from '../../../shared/assistant/index.ts'
import type { BackgroundAiPreferences, BackgroundAiStatus, UnsentAnswer } from '../../../shared/background-ai.ts'
import { hasControlCharactersInLines, isNonBlankText } from '../../../shared/checks.ts'
import { once } from '../../../shared/once.ts'
import type { BackgroundAiNavigation } from '../../../shared/opened-targets.ts'
import type { VynAiService } from '../../assistant/index.ts'
import { type Clock, errorName, type Log } from '../../core/index.ts'
import { backgroundScope, type DesktopSession } from '../../identity/index.ts'
import type { VynAiAccess } from '../../session/index.ts'
import {
  type BackgroundAiStore,
  backgroundAiDefaults,
  backgroundAiPreferences,
  type ClarificationBinding,
  currentBinding,
  latestBindings,
  newBackgroundAiData,
  replyHash,
} from './background-ai-data.ts'

const POLL_MS = 30_000
const MAX_PAGES = 10

const UNCONFIRMED = 'The reply could not be confirmed. Open Vyn AI to check this question.'
const PAUSED_HERE = 'Paused on this computer. The server pause will retry when connected.'

type Remote = Pick<
  VynAiService,
  'automationSettings' | 'saveAutomationSettings' | 'pendingClarifications' | 'clarification' | 'answerClarification'
>

interface BackgroundAiServiceOptions {
  store: BackgroundAiStore
  remote: Remote
  currentSession(): DesktopSession | null
  withSession: VynAiAccess['withVynAiSession']
  loginStartupSupported: boolean
  loginStartup(enabled: boolean): void
  /** Keeps the service's live connection open without a window. */
  keepRealtime(enabled: boolean): void
  /** Stops whatever else acts on the computer for the user. */
  stopOtherAutomation(): Promise<void>
  publish(status: BackgroundAiStatus): void
  /** Resolves once the notification stands on the screen. */
  show(binding: ClarificationBinding, question: BackgroundClarification): Promise<void>
  /** In the question's place: tells where its answer is. */
  showUnsent(binding: ClarificationBinding, answer: string): Promise<void>
  /** Takes a notification away. False when it doesn't stand there any more. */
  dismiss(tag: string): boolean
  navigate(target: BackgroundAiNavigation): void
  clock: Clock
  log: Log
}

/**
 * The assistant's questions while no window is open, for one account. Every change of the account or of its switches
 * moves the generation: work that began before it ends at its next look and touches nothing.
 */
export class BackgroundAiService {
  private data = newBackgroundAiData()
  private loaded = false
  /** Work was stopped before the file had been read. */
  private heldEarly = false
  private generation = 0
  private stopTimer: Stop | null = null
  private reconciling: Promise<void> | null = null
  /** Something has happened since the running poll began, which may have looked too early. */
  private wokenAgain = false
  /** The generation whose switches the service is being told of. Its policy is not to be read meanwhile. */
  private mirroring: number | null = null
  private readonly answering = new Set<string>()
  /** The answers that are not known to have arrived, by their notifications. */
  private readonly unsent = new Map<string, string>()
  private disposed = false
  /** The last look for questions has failed, and the log tells of it. */
  private failing = false
  private pendingCount = 0
  private message: string | undefined
  private state: 'off' | 'connecting' | 'active' | 'paused' | 'offline' = 'off'
  private lastSession: DesktopSession | null = null
  private configuring: Promise<unknown> = Promise.resolve()
  /** Counts the changes that were asked for, and the stops, which supersede them. */
  private configurationSequence = 0

  constructor(private readonly options: BackgroundAiServiceOptions) {}

  /** Reads the file, once it succeeds. Until then the work is off, and nothing is written. */
  readonly load = once(async () => {
    const data = await this.options.store.load()
    this.data = data
    this.loaded = true
    this.lastSession = this.options.currentSession()
    if (this.heldEarly) this.hold(data.preferences.enabled)
    this.applyLoginStartup()
    this.publish()
  })

  // --- What others ask ---

  status(): BackgroundAiStatus {
    const { currentSession, loginStartupSupported } = this.options
    const preferences = this.preferences()
    const { enabled } = preferences
    const paused = preferences.paused || (enabled && this.state === 'paused')
    const signedIn = currentSession() !== null
    let state: BackgroundAiStatus['state'] = this.state
    if (!signedIn) state = 'signed-out'
    else if (!enabled) state = 'off'
    else if (paused) state = 'paused'
    const unsentAnswers = this.unsentAnswers()
    const message = this.message ?? (unsentAnswers.length > 0 ? UNCONFIRMED : undefined)
    return {
      ...preferences,
      paused,
      signedIn,
      active: this.state === 'active' && this.allowed(),
      state,
      launchAtLoginSupported: loginStartupSupported,
      pendingClarifications: this.pendingCount,
      unsentAnswers,
      ...(message !== undefined && { message }),
    }
  }

  /** The switches of the signed-in account; another account than the file's has changed none yet. */
  preferences(): BackgroundAiPreferences {
    const scope = this.scope()
    return { ...(scope === null || scope === this.data.scope ? this.data.preferences : backgroundAiDefaults) }
  }

  allowed(): boolean {
    const { scope, preferences } = this.data
    return !this.disposed && preferences.enabled && !preferences.paused && scope !== null && this.scope() === scope
  }

  /** The stored switch is on, whichever account it belongs to. */
  get startupEnabled(): boolean {
    return this.data.preferences.enabled
  }

  get keepsProcessAlive(): boolean {
    return !this.disposed && this.preferences().enabled
  }

  // --- Changes ---

  /** Changes follow each other; one that a newer one has overtaken changes nothing. */
  async configure(value: unknown): Promise<BackgroundAiStatus> {
    const change = backgroundAiPreferences(value)
    const sequence = ++this.configurationSequence
    if (change.paused === true || change.enabled === false) this.pauseAtOnce()
    const turn = this.configuring.then(async () => {
      await this.load()
      if (sequence === this.configurationSequence) await this.apply(change)
      return this.status()
    })
    this.configuring = turn.catch(() => undefined)
    return turn
  }

  /** Whatever the network does, and whatever change is still under way. */
  private pauseAtOnce(): void {
    this.invalidate()
    if (this.loaded) {
      this.hold(true)
      this.closeQuestions()
      this.save().catch(() => {
        this.message = 'The pause could not be saved. Keep Orvanta open and try again.'
        this.publish()
      })
    } else this.heldEarly = true
    this.publish()
    void this.stopOthers()
  }

  private hold(pausePending: boolean): void {
    this.data.preferences.paused = true
    this.data.pausePending = pausePending
  }

  private async apply(change: Partial<BackgroundAiPreferences>): Promise<void> {
    const { loginStartupSupported } = this.options
    const scope = this.scope()
    if (scope === null) throw new Error('Sign in to Vyn AI before enabling background work.')
    if (change.launchAtLogin && !loginStartupSupported)
      throw new Error('Login startup is not available on this platform.')
    this.invalidate()
    const { generation } = this
    const before = this.data
    const data = before.scope === scope ? { ...before } : newBackgroundAiData(scope)
    data.preferences = { ...data.preferences, ...change }
    const { preferences } = data
    if (!preferences.enabled) preferences.paused = true
    data.pausePending = preferences.paused
    this.data = data
    try {
      await this.save()
    } catch (failure) {
      // What isn't stored doesn't hold: the user is told that it failed.
      if (this.generation === generation) {
        this.invalidate()
        const { preferences, pausePending } = before
        this.data = before.scope === scope ? { ...this.data, preferences, pausePending } : before
        this.publish()
      }
      throw failure
    }
    this.applyLoginStartup()
    this.assertCurrent(scope, generation)
    this.message = undefined
    this.publish()
    if (change.enabled !== undefined || change.paused !== undefined) await this.mirror(scope, generation)
    void this.wake()
  }

  /** Tells the service of the switches. It may fail: they hold here in any case. */
  private async mirror(scope: string, generation: number): Promise<void> {
    const { remote } = this.options
    const { enabled, paused } = this.data.preferences
    const flags = { background_enabled: enabled, background_paused: paused }
    const key = randomUUID()
    this.mirroring = generation
    try {
      await this.call(scope, generation, async session => {
        const { revision } = await this.readPolicy(session)
        this.assertCurrent(scope, generation)
        return remote.saveAutomationSettings(session, revision, flags, key)
      })
      this.data.pausePending = false
      await this.save()
    } catch {
      if (this.generation === generation) {
        this.state = 'offline'
        this.message = this.data.pausePending
          ? PAUSED_HERE
          : 'Background AI could not connect. Check your connection and try again.'
      }
    } finally {
      this.mirroring = null
    }
    this.publish()
  }

  /** Pauses all work, here and on the service, with the session that is ending if need be. */
  async stop(reason: 'logout' | 'quit', session: DesktopSession | null = this.options.currentSession()): Promise<void> {
    this.invalidate()
    this.configurationSequence++
    const { generation } = this
    this.state = 'paused'
    this.pendingCount = 0
    if (this.loaded) this.hold(this.data.preferences.enabled)
    else this.heldEarly = true
    this.dismissAll()
    this.publish()
    const others = this.stopOthers()
    // A file that can't be read stays as it is.
    if (!this.loaded) await this.load().catch(() => undefined)
    const { scope } = this.data
    const saved = scope === null ? Promise.resolve() : this.save()
    // It is awaited last: the service is to hear of the pause all the same.
    saved.catch(() => undefined)
    if (reason === 'logout') this.options.loginStartup(false)
    if (session && scope !== null && backgroundScope(session) === scope && this.data.pausePending) {
      try {
        const { revision } = await this.readPolicy(session)
        await this.options.remote.saveAutomationSettings(session, revision, { background_paused: true }, randomUUID())
        if (this.data.scope === scope && this.generation === generation) {
          this.data.pausePending = false
          await this.save()
        }
      } catch {
        if (this.generation === generation) this.message = PAUSED_HERE
      }
    }
    this.publish()
    await others
    await saved
  }

  sessionChanged(session: DesktopSession | null, ended: boolean): void {
    const previous = this.lastSession
    this.lastSession = session
    if (session && previous && backgroundScope(session) === backgroundScope(previous)) {
      this.publish()
      void this.wake()
      return
    }
    this.invalidate()
    this.pendingCount = 0
    this.message = undefined
    if (!session && (previous || ended)) {
      this.stop('logout', previous).catch(() => {
        this.message = 'Background AI is paused on this computer.'
        this.publish()
      })
      return
    }
    this.publish()
    void this.wake()
  }

  dispose(): void {
    this.disposed = true
    this.invalidate()
    this.options.keepRealtime(false)
    this.dismissAll()
  }

  // --- Questions ---

  /** Looks for new questions now instead of when the time has come. */
  wake(): Promise<void> {
    if (this.disposed || this.mirroring === this.generation) return Promise.resolve()
    this.clearTimer()
    if (this.reconciling) {
      this.wokenAgain = true
      return this.reconciling
    }
    this.reconciling = this.reconcile().finally(() => {
      this.reconciling = null
      if (this.wokenAgain) {
        this.wokenAgain = false
        void this.wake()
      } else this.schedule()
    })
    return this.reconciling
  }

  private schedule(): void {
    if (this.disposed || this.stopTimer || !(this.allowed() || this.data.pausePending)) return
    this.stopTimer = this.options.clock.after(POLL_MS, () => {
      this.stopTimer = null
      void this.wake()
    })
  }

  private async reconcile(): Promise<void> {
    const scope = this.scope()
    if (scope === null || scope !== this.data.scope || !(this.allowed() || this.data.pausePending)) return
    const { generation } = this
    this.state = 'connecting'
    this.publish()
    try {
      const policy = await this.settlePolicy(scope, generation)
      const works = this.allowed() && policy.background_enabled && !policy.background_paused
      if (works) {
        await this.forgetSettled(scope, generation)
        this.pendingCount = await this.presentQuestions(policy, scope, generation)
      } else if (this.closeQuestions()) await this.save()
      this.state = works ? 'active' : 'paused'
      this.message = undefined
      this.failing = false
    } catch (failure) {
      if (this.generation === generation) {
        // The next look may fail as well, and the one after it.
        if (!this.failing)
          this.options.log('warn', 'Vyn AI could not ask its questions in the background', {
            name: errorName(failure),
          })
        this.failing = true
        this.state = 'offline'
        this.message = this.data.pausePending ? PAUSED_HERE : 'Background AI will reconnect automatically.'
      }
    }
    this.publish()
  }

  /** The account's policy, once a pause that the service has missed is made up for. */
  private async settlePolicy(scope: string, generation: number): Promise<BackgroundPolicy> {
    const { remote } = this.options
    const policy = await this.call(scope, generation, session => this.readPolicy(session))
    if (!this.data.pausePending) return policy
    const key = randomUUID()
    const paused = await this.call(scope, generation, session =>
      remote.saveAutomationSettings(session, policy.revision, { background_paused: true }, key),
    )
    this.data.pausePending = false
    await this.save()
    this.assertCurrent(scope, generation)
    return paused
  }

  /** Answers how many questions wait. */
  private async presentQuestions(policy: BackgroundPolicy, scope: string, generation: number): Promise<number> {
    const { remote } = this.options
    const seen = new Set<string>()
    let cursor: string | undefined
    let count = 0
    for (let page = 0; page < MAX_PAGES; page++) {
      const { clarifications, next_cursor } = await this.call(scope, generation, session =>
        remote.pendingClarifications(session, cursor),
      )
      for (const question of clarifications) {
        const isOwn = question.owner_user_id === policy.owner_user_id && question.business_id === policy.business_id
        if (question.state !== 'pending' || !isOwn) continue
        count++
        await this.present(question, scope, generation)
      }
      if (!next_cursor || seen.has(next_cursor)) break
      seen.add(next_cursor)
      cursor = next_cursor
    }
    return count
  }

  /** An answer that is kept has no use once its question is settled. */
  private async forgetSettled(scope: string, generation: number): Promise<void> {
    for (const binding of this.data.notifications) {
      if (!this.unsent.has(binding.tag) || !(await this.isSettled(binding, scope, generation))) continue
      this.unsent.delete(binding.tag)
      this.options.dismiss(binding.tag)
    }
  }

  /** False also when nobody can tell: a later look may. */
  private async isSettled(binding: ClarificationBinding, scope: string, generation: number): Promise<boolean> {
    const looking = this.call(scope, generation, session =>
      this.options.remote.clarification(session, binding.clarificationId),
    )
    const question = await looking.catch(() => null)
    return question !== null && !(currentBinding(question, binding) && question.state === 'pending')
  }

  /** Shows a question once for each of its revisions, and again after a pause. */
  private async present(question: BackgroundClarification, scope: string, generation: number): Promise<void> {
    const { clock, log, show, showUnsent } = this.options
    const known = this.data.notifications.find(
      one => one.scope === scope && one.clarificationId === question.id && one.revision === question.revision,
    )
    if (known && (!currentBinding(question, known) || known.presentedAt !== undefined || known.answered)) return
    const binding: ClarificationBinding = known ?? {
      tag: randomBytes(8).toString('hex'),
      scope,
      clarificationId: question.id,
      revision: question.revision,
      ownerUserId: question.owner_user_id,
      businessId: question.business_id,
      chatId: question.chat_id,
      messageId: question.message_id,
      accountKey: question.account_key,
      answerToken: randomUUID(),
      createdAt: clock.now(),
    }
    if (!known) {
      this.data.notifications = latestBindings([...this.data.notifications, binding])
      await this.save()
    }
    this.assertCurrent(scope, generation)
    const unsent = this.unsent.get(binding.tag)
    await (unsent === undefined ? show(binding, question) : showUnsent(binding, unsent))
    log('info', 'A question of Vyn AI was shown in the background', { chatId: binding.chatId })
    this.assertCurrent(scope, generation)
    binding.presentedAt = clock.now()
    await this.save()
    this.assertCurrent(scope, generation)
  }

  /** The notification was clicked, or answered with this text. */
  async activate(tag: string, answer?: string): Promise<void> {
    const binding = this.data.notifications.find(one => one.tag === tag)
    if (!binding || binding.answered || this.answering.has(tag) || this.scope() !== binding.scope) return
    if (answer === undefined && this.unsent.has(tag)) return this.open(binding)
    const reply = answer?.trim()
    const isSound = reply === undefined || isNonBlankText(reply, CLARIFICATION_MAX_LENGTH)
    if (!isSound || (reply !== undefined && hasControlCharactersInLines(reply))) return
    const { generation } = this
    this.answering.add(tag)
    try {
      if (!(await this.follow(binding, generation, reply)) && reply !== undefined) await this.keep(binding, reply)
    } catch {
      if (reply !== undefined) await this.keep(binding, reply)
      else if (this.generation === generation) {
        this.message = UNCONFIRMED
        this.publish()
      }
    } finally {
      this.answering.delete(tag)
    }
  }

  /** False when the service can't be given the answer now. */
  private async follow(binding: ClarificationBinding, generation: number, reply?: string): Promise<boolean> {
    if (!this.allowed()) return false
    const { dismiss, remote } = this.options
    const { answerToken, clarificationId, revision, scope, tag } = binding
    const policy = await this.call(scope, generation, session => this.readPolicy(session))
    const isOwn = policy.owner_user_id === binding.ownerUserId && policy.business_id === binding.businessId
    if (!isOwn || policy.background_paused || !policy.background_enabled) return false

    const question = await this.call(scope, generation, session => remote.clarification(session, clarificationId))
    if (!currentBinding(question, binding) || question.state !== 'pending') {
      this.unsent.delete(tag)
      dismiss(tag)
      return true
    }
    if (reply === undefined || !question.allow_custom) {
      this.open(binding)
      return reply === undefined
    }
    const hash = replyHash(reply)
    // The token belongs to the first answer, which may have arrived.
    if (binding.answerHash !== undefined && binding.answerHash !== hash) return false
    binding.answerHash = hash
    await this.save()
    await this.call(scope, generation, session =>
      remote.answerClarification(session, clarificationId, revision, reply, answerToken),
    )
    binding.answered = true
    this.unsent.delete(tag)
    dismiss(tag)
    await this.save()
    void this.wake()
    return true
  }

  private open({ chatId, clarificationId, messageId }: ClarificationBinding): void {
    this.options.navigate({ clarificationId, chatId, messageId })
  }

  /** The page puts it into the message field of its chat, and the user is told so. */
  private async keep(binding: ClarificationBinding, reply: string): Promise<void> {
    const isOver = () => this.disposed || binding.answered || this.scope() !== binding.scope
    if (isOver()) return
    // It was sent, and perhaps only the confirmation was lost.
    if (binding.answerHash !== undefined && (await this.isSettled(binding, binding.scope, this.generation))) {
      this.unsent.delete(binding.tag)
      this.options.dismiss(binding.tag)
      void this.wake()
      return
    }
    if (isOver()) return
    this.unsent.set(binding.tag, reply)
    this.publish()
    await this.options.showUnsent(binding, reply).catch(() => undefined) // The status tells of it as well.
  }

  private unsentAnswers(): UnsentAnswer[] {
    const scope = this.scope()
    return this.data.notifications.flatMap(({ chatId, scope: owner, tag }) => {
      const text = this.unsent.get(tag)
      return text !== undefined && owner === scope ? [{ id: tag, chatId, text }] : []
    })
  }

  // --- Common ---

  private scope(): string | null {
    return backgroundScope(this.options.currentSession())
  }

  private save(): Promise<void> {
    return this.options.store.save(this.data)
  }

  private invalidate(): void {
    this.generation++
    this.clearTimer()
  }

  private clearTimer(): void {
    this.stopTimer?.()
    this.stopTimer = null
  }

  private assertCurrent(scope: string, generation: number): void {
    if (this.disposed || this.generation !== generation || this.scope() !== scope)
      throw new Error('The signed-in account or background settings changed.')
  }

  private call<T>(scope: string, generation: number, operation: (session: DesktopSession) => Promise<T>): Promise<T> {
    return this.options.withSession(async session => {
      this.assertCurrent(scope, generation)
      if (backgroundScope(session) !== scope) throw new Error('The signed-in account changed.')
      const answer = await operation(session)
      this.assertCurrent(scope, generation)
      return answer
    })
  }

  private async readPolicy(session: DesktopSession): Promise<BackgroundPolicy> {
    const policy = await this.options.remote.automationSettings(session)
    // A workspace's proof names no business: it is good for that of its owner alone.
    const business = session.vyn?.business_id ?? 0
    if (business > 0 && policy.business_id !== business)
      throw new Error('Background AI returned an invalid account scope.')
    return policy
  }

  private stopOthers(): Promise<void> {
    return this.options.stopOtherAutomation().catch(() => undefined)
  }

  private applyLoginStartup(): void {
    const { enabled, launchAtLogin } = this.data.preferences
    this.options.loginStartup(enabled && launchAtLogin)
  }

  /** What tells of an unsent answer stays. */
  private closeQuestions(): boolean {
    return this.dismissAll(this.data.notifications.filter(({ tag }) => !this.unsent.has(tag)))
  }

  /** Takes notifications away until the work goes on. Answers whether any stood there. */
  private dismissAll(bindings = this.data.notifications): boolean {
    const dismissed = bindings.filter(({ tag }) => this.options.dismiss(tag))
    for (const binding of dismissed) delete binding.presentedAt
    return dismissed.length > 0
  }

  private publish(): void {
    this.options.keepRealtime(this.allowed())
    this.options.publish(this.status())
  }
}
