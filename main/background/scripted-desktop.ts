// For tests of the background work: the desktop in memory, and a session that the test changes.

import { vi } from 'vitest'
import type { AppWindow, Facts, Sender } from '../../platform/index.ts'
import { createMemoryPlatform } from '../../platform/memory/index.ts'
import type { VynAiRealtimeEvent } from '../../shared/assistant/index.ts'
import type { VynAiService } from '../assistant/index.ts'
import { StateFile, type StoredFile } from '../core/files.ts'
import { ManualClock, quiet } from '../core/manual-clock.ts'
import { scriptedRequests } from '../core/scripted-requests.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { VynAiAccess } from '../session/index.ts'

/** A file that is written as fast as a promise, unless the disk is full. */
class MemoryFile extends StateFile {
  stored: StoredFile = { kind: 'missing' }
  /**
   * Set by a test to make `replace` fail; `stored` then keeps its previous content.
   */
  full = false

  constructor() {
    super('')
  }

  override async read(): Promise<StoredFile> {
    return this.stored
  }

  override async replace(text: string): Promise<void> {
    if (this.full) throw new Error('The disk is full.')
    this.stored = { kind: 'content', text }
  }

  /**
   * Null stands for a missing file; content that isn't JSON throws here, in the test that reads
   * it.
   */
  get content() {
    return this.stored.kind === 'content' ? JSON.parse(this.stored.text) : null
  }

  /**
   * Puts a value there as if left by an earlier run. It ignores `full`, which concerns `replace`
   * alone.
   */
  write(value: unknown): void {
    this.stored = { kind: 'content', text: JSON.stringify(value) }
  }
}

/** Until everything has happened that waits neither for time nor for a test. */
export const settle = async (): Promise<void> => {
  // One turn may release a promise whose continuation starts another, so a single turn would be
  // too early for chained work.
  for (let turn = 0; turn < 5; turn++) await quiet()
}

/**
 * Stands in for what the background runtimes are given. A test builds it with a session, hands
 * `options` to a runtime, then drives it through `change`, `push` and the clock, and reads the
 * outcome from the mocks and from `sent` and `told`.
 */
export class ScriptedDesktop {
  readonly file = new MemoryFile()
  readonly clock = new ManualClock()
  readonly log = vi.fn()
  readonly platform: ReturnType<typeof createMemoryPlatform>
  readonly showWindow = vi.fn()
  /** The channels of the events that reached the page. */
  readonly sent: string[] = []
  /** What they told it. */
  readonly told: unknown[] = []
  readonly keepRealtime = vi.fn()
  readonly restoreSession = vi.fn(async () => null)
  readonly access: VynAiAccess
  readonly page = scriptedRequests({ mainFrame: true } as Sender)
  private readonly sessionObservers = new Set<Parameters<VynAiAccess['onSessionChanged']>[0]>()
  private readonly eventObservers = new Set<(event: VynAiRealtimeEvent) => void>()

  constructor(
    public session: DesktopSession | null,
    vynAi: Partial<VynAiService>,
    facts: Partial<Facts> = {},
  ) {
    this.platform = createMemoryPlatform({ facts })
    this.access = {
      vynAi: vynAi as VynAiService,
      // Read at the time of the call, so a later `change` is seen without building the access
      // again.
      currentSession: () => this.session,
      restoreSession: this.restoreSession,
      // Being async, it turns a missing session into a rejected promise instead of a throw at the
      // caller.
      withVynAiSession: async operation => {
        if (!this.session) throw new Error('Sign in to use Vyn AI.')
        return operation(this.session)
      },
      // Listeners are kept in a set, so adding the same function twice still means one call for
      // each change.
      onSessionChanged: listener => {
        this.sessionObservers.add(listener)
        return () => this.sessionObservers.delete(listener)
      },
      keepRealtimeInBackground: this.keepRealtime,
    }
  }

  /** What both runtimes take from outside. */
  get options() {
    // Each read makes a new object and window, but the file, clock, platform and both lists are
    // shared. A second runtime built from it therefore finds what the first one stored.
    const { access, clock, file, log, platform, sent, showWindow, told } = this
    // Both lists grow together: `told[2]` is the value that went over the channel `sent[2]`.
    const send = (channel: string, value: unknown) => {
      sent.push(channel)
      told.push(value)
    }
    const window = { destroyed: false, messages: { send } }
    return {
      access,
      realtime: {
        onVynAiEvent: (listener: (event: VynAiRealtimeEvent) => void) => {
          this.eventObservers.add(listener)
          return () => this.eventObservers.delete(listener)
        },
      },
      getWindow: () => window as unknown as AppWindow,
      showWindow,
      facts: platform.facts,
      file,
      life: platform.life,
      notifications: platform.notifications,
      opener: platform.opener,
      tray: platform.tray,
      clock,
      log,
    }
  }

  /**
   * The session is replaced before anyone is told, so an observer that asks `currentSession` gets
   * the new one. Promises that observers start are not awaited; `settle` is there for that.
   */
  change(session: DesktopSession | null, reason?: 'logout' | 'expired'): void {
    this.session = session
    for (const observe of this.sessionObservers) observe(session, reason)
  }

  /**
   * Carries the type and nothing else, so a listener that reads further fields finds them
   * undefined.
   */
  push(type: VynAiRealtimeEvent['type']): void {
    for (const observe of this.eventObservers) observe({ type } as VynAiRealtimeEvent)
  }
}
