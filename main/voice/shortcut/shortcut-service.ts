/*
 * Owns the global voice shortcut: which account's keys count, whether the system has them
 * registered, and the short-lived request that a press leaves behind. Saved preferences count only
 * while the account that saved them is signed in; otherwise the defaults apply. Changes to the
 * preferences run in one queue and registrations in another, because both wait for something
 * outside. A press makes a request, the page reads it with pending and redeems it with consume. A
 * raised epoch voids such a request as well as a change that is still under way. Until initialize
 * has loaded the store, nothing is registered.
 */
import { randomUUID } from 'node:crypto'
import type { GlobalShortcuts, Stop } from '../../../platform/index.ts'
import type { PendingVoiceShortcut } from '../../../shared/opened-targets.ts'
import { hasOnlyKeys, isRecord } from '../../../shared/plain-checks.ts'
import type { VoiceShortcutPreferences, VoiceShortcutStatus } from '../../../shared/voice.ts'
import { sha256 } from '../../core/index.ts'
import type { AudioSessionArbiter } from '../audio-session-arbiter.ts'
import { normalizeVoiceAccelerator } from './accelerator.ts'
import type { VoiceShortcutData, VoiceShortcutStore } from './shortcut-store.ts'

const REQUEST_LIFE_MS = 15_000

export const voiceShortcutDefaults: VoiceShortcutPreferences = {
  enabled: false,
  accelerator: 'CommandOrControl+Shift+Space',
}

interface VoiceShortcutOptions {
  store: VoiceShortcutStore
  shortcuts: GlobalShortcuts
  audio: AudioSessionArbiter
  supported: boolean
  /** Names the signed-in account; null without one. */
  identity(): string | null
  unlocked(): boolean
  /** Brings the main window forward and watches it. */
  showWindow(): void
  /** Tells the page that there is a request to ask for. */
  notify(): void
  now(): number
}

interface Registration {
  accelerator: string
  registered: boolean
  /** Why it isn't, when the system refused. */
  failure: string
}

const readPreferences = (value: unknown): VoiceShortcutPreferences => {
  const accelerator = isRecord(value) ? normalizeVoiceAccelerator(value.accelerator) : null
  // The accelerator must be valid even when the shortcut is being turned off, and an extra key
  // refuses the whole value. Whatever is wrong, the caller gets the same sentence.
  if (
    !isRecord(value) ||
    !hasOnlyKeys(value, ['enabled', 'accelerator']) ||
    typeof value.enabled !== 'boolean' ||
    accelerator === null
  )
    throw new Error('Choose a shortcut with Control, Command or Alt and a letter, number, Space or function key.')
  return { enabled: value.enabled, accelerator }
}

/** The keys that start a voice conversation from any program: whose they are, and the request that a press makes. */
export class VoiceShortcutService {
  private data: VoiceShortcutData | null = null
  private registration: Registration | null = null
  private registering: Promise<void> = Promise.resolve()
  private configuring: Promise<unknown> = Promise.resolve()
  private request: (PendingVoiceShortcut & { identity: string; epoch: number }) | null = null
  /** Raised whenever what was asked before must not count any more. */
  private epoch = 0
  /** Whose session was signed in when it changed last. */
  private account: string | null = null
  private initialized = false
  private disposed = false
  private readonly observers = new Set<(status: VoiceShortcutStatus) => void>()

  constructor(private readonly options: VoiceShortcutOptions) {}

  /**
   * Looks at the preferences too, because these follow the signed-in account at once while the
   * registration is taken back later in its queue.
   */
  get keepsProcessAlive(): boolean {
    return this.registration?.registered === true && this.preferences.enabled
  }

  async initialize(): Promise<void> {
    this.data = await this.options.store.load()
    // A dispose during the load must not be followed by a registration.
    if (this.disposed) return
    this.initialized = true
    await this.syncRegistration()
  }

  status(): VoiceShortcutStatus {
    const { supported, identity } = this.options
    return {
      ...this.preferences,
      signedIn: identity() !== null,
      supported,
      registered: this.registration?.registered === true,
      message: this.message(),
    }
  }

  /** Changes follow each other; one that began under another account changes nothing. */
  configure(value: unknown): Promise<VoiceShortcutStatus> {
    const { identity } = this.options
    // Taken when the caller asks, not when its turn in the queue comes, so a change that waited
    // through a sign-out or a lock is refused instead of landing on the next account.
    const asked = { identity: identity(), epoch: this.epoch }
    const isStill = () => !this.disposed && identity() === asked.identity && this.epoch === asked.epoch
    const change = this.configuring.then(async () => {
      if (asked.identity === null || !isStill()) throw new Error('Sign in again before changing the voice shortcut.')
      const preferences = readPreferences(value)
      if (preferences.enabled && !this.options.supported)
        throw new Error('The voice shortcut is unavailable on this computer.')
      const data: VoiceShortcutData = { version: 1, scope: this.scopeOf(asked.identity), preferences }
      await this.options.store.save(data)
      // Saving takes time, so the same question is asked again before anything in memory or at the
      // system changes.
      if (!isStill()) throw new Error('The signed-in session changed while saving the shortcut.')
      this.data = data
      // A press made under the former preferences doesn't outlive them.
      this.request = null
      await this.syncRegistration()
      return this.status()
    })
    // The queue goes on after a failed change; the caller still gets the rejection through the
    // other promise.
    this.configuring = change.catch(() => undefined)
    return change
  }

  /** The press that still waits for its answer. */
  pending(): PendingVoiceShortcut | null {
    // Reading also tidies up: a request that fails one of these tests is dropped for good, so it
    // can't come back when, say, the screen is unlocked. The end is exclusive: a press at 0 ms is
    // valid at 14,999 and gone at 15,000.
    const { request } = this
    const { identity, now } = this.options
    const isValid =
      request !== null &&
      this.isEligible() &&
      request.identity === identity() &&
      request.epoch === this.epoch &&
      request.expiresAt > now()
    if (!isValid) this.request = null
    return isValid ? { requestId: request.requestId, expiresAt: request.expiresAt } : null
  }

  /**
   * Goes through pending, so an expired request fails just like a wrong id. Clearing it afterwards
   * means that an id can be redeemed once.
   */
  consume(requestId: string): void {
    if (this.pending()?.requestId !== requestId)
      throw new Error('That voice shortcut expired. Press the shortcut again.')
    this.request = null
  }

  /**
   * Besides dropping the request, the new epoch makes a configure call that is still waiting or
   * saving fail. The registration itself stays.
   */
  invalidate(): void {
    this.epoch++
    this.request = null
  }

  /** A renewed session of the same account ends nothing. */
  async sessionChanged(): Promise<void> {
    const account = this.options.identity()
    // Without an account this doesn't return early, even if there was none before. The first
    // account after the start counts as a change too, since the field begins as null.
    if (account !== null && account === this.account) return
    this.account = account
    // This and the cancelling happen before the first await, so the former account's request and
    // audio end within the call itself, not after the system has answered.
    this.invalidate()
    this.options.audio.cancel()
    await this.syncRegistration()
  }

  /**
   * The keys stay registered while the screen is locked; isEligible turns presses away. Observers
   * are told on unlocking too, because the message depends on it.
   */
  screenChanged(): void {
    if (!this.options.unlocked()) {
      this.invalidate()
      this.options.audio.cancel()
    }
    this.publish()
  }

  onStatus(listener: (status: VoiceShortcutStatus) => void): Stop {
    this.observers.add(listener)
    return () => this.observers.delete(listener)
  }

  dispose(): void {
    // Set first, so that changes and registrations still in their queues see it when their turn
    // comes.
    this.disposed = true
    this.invalidate()
    this.unregister()
    this.observers.clear()
  }

  private get preferences(): VoiceShortcutPreferences {
    const identity = this.options.identity()
    // The data of another account is kept, not discarded, so that its owner finds the keys again
    // after signing in.
    const isOwn = identity !== null && this.data?.scope === this.scopeOf(identity)
    return isOwn && this.data ? this.data.preferences : voiceShortcutDefaults
  }

  private scopeOf(identity: string): string {
    return sha256(identity)
  }

  /**
   * The order decides which reason is told when several hold: a refusal by the system comes first,
   * then what the user can't change here, then sign-in, the switch and the lock.
   */
  private message(): string {
    const { supported, identity, unlocked } = this.options
    if (this.registration?.failure) return this.registration.failure
    if (!supported) return 'The voice shortcut needs Windows or macOS screen-lock detection.'
    if (identity() === null) return 'Sign in to configure the voice shortcut.'
    if (!this.preferences.enabled) return 'The voice shortcut is off.'
    if (!unlocked())
      return 'The voice shortcut is paused while the computer is locked or its lock state is unavailable.'
    return 'The shortcut opens Vyn AI and starts live listening with your current chat permissions.'
  }

  private isEligible(): boolean {
    const { identity, unlocked } = this.options
    return !this.disposed && this.keepsProcessAlive && identity() !== null && unlocked()
  }

  /** The system answers later, so that one registration waits for the other. */
  private syncRegistration(): Promise<void> {
    this.registering = this.registering.then(async () => {
      // Each run starts from nothing and reads the account and preferences at its own turn, so a
      // run that waited works with the newest state, not with the one that asked for it.
      this.unregister()
      const { supported, identity, shortcuts } = this.options
      const { enabled, accelerator } = this.preferences
      if (!this.disposed && this.initialized && supported && identity() !== null && enabled) {
        const registration: Registration = { accelerator, registered: false, failure: '' }
        // Stored before the system answers, so that a dispose during the wait replaces it, and the
        // comparison after the wait can tell.
        this.registration = registration
        try {
          const pressed = () => {
            // After a change of account or keys the old registration lives on until its turn in
            // the queue; a press of those old keys does nothing if the current preferences name
            // others.
            if (this.preferences.accelerator === accelerator) this.activate()
          }
          if (await shortcuts.register(accelerator, pressed)) registration.registered = true
          else
            registration.failure =
              'That shortcut is in use by another app or unavailable. Choose a different shortcut and save again.'
        } catch {
          registration.failure = 'That shortcut could not be registered. Choose a different shortcut.'
        }
        // Whoever ended it meanwhile found nothing to take back yet.
        if (this.registration !== registration && registration.registered) shortcuts.unregister(accelerator)
      }
      this.publish()
    })
    return this.registering
  }

  private unregister(): void {
    // A registration that the system refused, or hasn't answered yet, has nothing to give back.
    if (this.registration?.registered) this.options.shortcuts.unregister(this.registration.accelerator)
    this.registration = null
  }

  private activate(): void {
    const { audio, identity, now, showWindow, notify } = this.options
    const account = identity()
    if (!this.isEligible() || account === null) {
      this.request = null
      this.publish()
      return
    }
    // While someone is already using the audio, a press just shows the window and asks for no new
    // conversation.
    if (audio.current) {
      showWindow()
      return
    }
    // A second press keeps the waiting request with its id and its end: pressed at 0 and 5
    // seconds, it still expires at 15. The page is notified again all the same.
    if (!this.pending())
      this.request = {
        requestId: randomUUID(),
        expiresAt: now() + REQUEST_LIFE_MS,
        identity: account,
        epoch: this.epoch,
      }
    // The request exists before the window is shown, so a page that asks for it straight away
    // finds it.
    showWindow()
    notify()
  }

  private publish(): void {
    const status = this.status()
    // Walks over a copy, so an observer that adds or removes one during the call doesn't change
    // this round.
    for (const observer of [...this.observers]) observer(status)
  }
}
