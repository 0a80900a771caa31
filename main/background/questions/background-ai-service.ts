import { randomUUID } from 'node:crypto'
import type { Stop } from '../../../platform/index.ts'
import type { BackgroundPolicy } from '../../../shared/assistant/index.ts'
import type { BackgroundAiPreferences, BackgroundAiStatus } from '../../../shared/background-ai.ts'
import { once } from '../../../shared/once.ts'
import type { VynAiService } from '../../assistant/index.ts'
import { errorName } from '../../core/index.ts'
import { backgroundScope, type DesktopSession } from '../../identity/index.ts'
import { backgroundAiDefaults, backgroundAiPreferences, newBackgroundAiData } from './background-ai-data.ts'
import { BackgroundWork, type BackgroundWorkOptions } from './background-work.ts'
import { Clarifications, type ClarificationsOptions } from './clarifications.ts'

const POLL_MS = 30_000

const UNCONFIRMED = 'The reply could not be confirmed. Open Vyn AI to check this question.'
const PAUSED_HERE = 'Paused on this computer. The server pause will retry when connected.'

interface BackgroundAiServiceOptions extends BackgroundWorkOptions, ClarificationsOptions {
  remote: BackgroundWorkOptions['remote'] &
    ClarificationsOptions['remote'] &
    Pick<VynAiService, 'saveAutomationSettings'>
  loginStartupSupported: boolean
  loginStartup(enabled: boolean): void
  /** Keeps the service's live connection open without a window. */
  keepRealtime(enabled: boolean): void
  /** Stops whatever else acts on the computer for the user. */
  stopOtherAutomation(): Promise<void>
  publish(status: BackgroundAiStatus): void
}

/** The assistant's work while no window is open: its switches, here and on the service, and when it looks for questions. */
export class BackgroundAiService {
  private readonly work: BackgroundWork
  private readonly questions: Clarifications
  private loaded = false
  /** Work was stopped before the file had been read. */
  private heldEarly = false
  private stopTimer: Stop | null = null
  private reconciling: Promise<void> | null = null
  /** Something has happened since the running poll began, which may have looked too early. */
  private wokenAgain = false
  /** The generation whose switches the service is being told of. Its policy is not to be read meanwhile. */
  private mirroring: number | null = null
  /** The last look for questions has failed, and the log tells of it. */
  private failing = false
  private pendingCount = 0
  private message: string | undefined
  private state: 'off' | 'connecting' | 'active' | 'paused' | 'offline' = 'off'
  private lastSession: DesktopSession | null = null
  private configuring: Promise<unknown> = Promise.resolve()
  /** Counts the changes that were asked for, and the stops, which supersede them. */
  private configurationSequence = 0

  constructor(private readonly options: BackgroundAiServiceOptions) {
    this.work = new BackgroundWork(options)
    this.questions = new Clarifications(this.work, options, {
      changed: () => this.publish(),
      failed: () => {
        this.message = UNCONFIRMED
        this.publish()
      },
      settled: () => void this.wake(),
    })
  }

  /** Reads the file, once it succeeds. Until then the work is off, and nothing is written. */
  readonly load = once(async () => {
    const data = await this.options.store.load()
    this.work.data = data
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
    const unsentAnswers = this.questions.unsentAnswers()
    const message = this.message ?? (unsentAnswers.length > 0 ? UNCONFIRMED : undefined)
    return {
      ...preferences,
      paused,
      signedIn,
      active: this.state === 'active' && this.work.allowed(),
      state,
      launchAtLoginSupported: loginStartupSupported,
      pendingClarifications: this.pendingCount,
      unsentAnswers,
      ...(message !== undefined && { message }),
    }
  }

  /** The switches of the signed-in account; another account than the file's has changed none yet. */
  preferences(): BackgroundAiPreferences {
    const scope = this.work.scope()
    return { ...(scope === null || scope === this.work.data.scope ? this.work.data.preferences : backgroundAiDefaults) }
  }

  /** The stored switch is on, whichever account it belongs to. */
  get startupEnabled(): boolean {
    return this.work.data.preferences.enabled
  }

  get keepsProcessAlive(): boolean {
    return !this.work.disposed && this.preferences().enabled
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
      this.questions.closeQuestions()
      this.work.save().catch(() => {
        this.message = 'The pause could not be saved. Keep Orvanta open and try again.'
        this.publish()
      })
    } else this.heldEarly = true
    this.publish()
    void this.stopOthers()
  }

  private hold(pausePending: boolean): void {
    this.work.data.preferences.paused = true
    this.work.data.pausePending = pausePending
  }

  private async apply(change: Partial<BackgroundAiPreferences>): Promise<void> {
    const { loginStartupSupported } = this.options
    const scope = this.work.scope()
    if (scope === null) throw new Error('Sign in to Vyn AI before enabling background work.')
    if (change.launchAtLogin && !loginStartupSupported)
      throw new Error('Login startup is not available on this platform.')
    this.invalidate()
    const { generation } = this.work
    const before = this.work.data
    const data = before.scope === scope ? { ...before } : newBackgroundAiData(scope)
    data.preferences = { ...data.preferences, ...change }
    const { preferences } = data
    if (!preferences.enabled) preferences.paused = true
    data.pausePending = preferences.paused
    this.work.data = data
    try {
      await this.work.save()
    } catch (failure) {
      // What isn't stored doesn't hold: the user is told that it failed.
      if (this.work.generation === generation) {
        this.invalidate()
        const { preferences, pausePending } = before
        this.work.data = before.scope === scope ? { ...this.work.data, preferences, pausePending } : before
        this.publish()
      }
      throw failure
    }
    this.applyLoginStartup()
    this.work.assertCurrent(scope, generation)
    this.message = undefined
    this.publish()
    if (change.enabled !== undefined || change.paused !== undefined) await this.mirror(scope, generation)
    void this.wake()
  }

  /** Tells the service of the switches. It may fail: they hold here in any case. */
  private async mirror(scope: string, generation: number): Promise<void> {
    const { remote } = this.options
    const { enabled, paused } = this.work.data.preferences
    const flags = { background_enabled: enabled, background_paused: paused }
    const key = randomUUID()
    this.mirroring = generation
    try {
      await this.work.call(scope, generation, async session => {
        const { revision } = await this.work.readPolicy(session)
        this.work.assertCurrent(scope, generation)
        return remote.saveAutomationSettings(session, revision, flags, key)
      })
      this.work.data.pausePending = false
      await this.work.save()
    } catch {
      if (this.work.generation === generation) {
        this.state = 'offline'
        this.message = this.work.data.pausePending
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
    const { generation } = this.work
    this.state = 'paused'
    this.pendingCount = 0
    if (this.loaded) this.hold(this.work.data.preferences.enabled)
    else this.heldEarly = true
    this.questions.dismissAll()
    this.publish()
    const others = this.stopOthers()
    // A file that can't be read stays as it is.
    if (!this.loaded) await this.load().catch(() => undefined)
    const { scope } = this.work.data
    const saved = scope === null ? Promise.resolve() : this.work.save()
    // It is awaited last: the service is to hear of the pause all the same.
    saved.catch(() => undefined)
    if (reason === 'logout') this.options.loginStartup(false)
    if (session && scope !== null && backgroundScope(session) === scope && this.work.data.pausePending) {
      try {
        const { revision } = await this.work.readPolicy(session)
        await this.options.remote.saveAutomationSettings(session, revision, { background_paused: true }, randomUUID())
        if (this.work.data.scope === scope && this.work.generation === generation) {
          this.work.data.pausePending = false
          await this.work.save()
        }
      } catch {
        if (this.work.generation === generation) this.message = PAUSED_HERE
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
    this.work.disposed = true
    this.invalidate()
    this.options.keepRealtime(false)
    this.questions.dismissAll()
  }

  // --- Questions ---

  /** Looks for new questions now instead of when the time has come. */
  wake(): Promise<void> {
    if (this.work.disposed || this.mirroring === this.work.generation) return Promise.resolve()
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
    if (this.work.disposed || this.stopTimer || !(this.work.allowed() || this.work.data.pausePending)) return
    this.stopTimer = this.options.clock.after(POLL_MS, () => {
      this.stopTimer = null
      void this.wake()
    })
  }

  private async reconcile(): Promise<void> {
    const scope = this.work.scope()
    if (scope === null || scope !== this.work.data.scope || !(this.work.allowed() || this.work.data.pausePending))
      return
    const { generation } = this.work
    this.state = 'connecting'
    this.publish()
    try {
      const policy = await this.settlePolicy(scope, generation)
      const works = this.work.allowed() && policy.background_enabled && !policy.background_paused
      if (works) this.pendingCount = await this.questions.presentQuestions(policy, scope, generation)
      else if (this.questions.closeQuestions()) await this.work.save()
      this.state = works ? 'active' : 'paused'
      this.message = undefined
      this.failing = false
    } catch (failure) {
      if (this.work.generation === generation) {
        // The next look may fail as well, and the one after it.
        if (!this.failing)
          this.options.log('warn', 'Vyn AI could not ask its questions in the background', {
            name: errorName(failure),
          })
        this.failing = true
        this.state = 'offline'
        this.message = this.work.data.pausePending ? PAUSED_HERE : 'Background AI will reconnect automatically.'
      }
    }
    this.publish()
  }

  /** The account's policy, once a pause that the service has missed is made up for. */
  private async settlePolicy(scope: string, generation: number): Promise<BackgroundPolicy> {
    const { remote } = this.options
    const policy = await this.work.call(scope, generation, session => this.work.readPolicy(session))
    if (!this.work.data.pausePending) return policy
    const key = randomUUID()
    const paused = await this.work.call(scope, generation, session =>
      remote.saveAutomationSettings(session, policy.revision, { background_paused: true }, key),
    )
    this.work.data.pausePending = false
    await this.work.save()
    this.work.assertCurrent(scope, generation)
    return paused
  }

  /** The notification was clicked, or answered with this text. */
  activate(tag: string, answer?: string): Promise<void> {
    return this.questions.activate(tag, answer)
  }

  // --- Common ---

  private invalidate(): void {
    this.work.generation++
    this.clearTimer()
  }

  private clearTimer(): void {
    this.stopTimer?.()
    this.stopTimer = null
  }

  private stopOthers(): Promise<void> {
    return this.options.stopOtherAutomation().catch(() => undefined)
  }

  private applyLoginStartup(): void {
    const { enabled, launchAtLogin } = this.work.data.preferences
    this.options.loginStartup(enabled && launchAtLogin)
  }

  private publish(): void {
    this.options.keepRealtime(this.work.allowed())
    this.options.publish(this.status())
  }
}
