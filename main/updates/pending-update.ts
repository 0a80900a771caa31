/*
 * Decides at launch whether a version downloaded earlier is installed without asking. The state
 * lives in the given memory, so it carries over to the next launch when that memory does. The
 * launch question comes first, a finished download records its version, and each silent install is
 * counted before it begins.
 */
import type { Log } from '../core/index.ts'
import type { UpdateMemory } from './update-memory.ts'

export const MAX_APPLY_ATTEMPTS = 2

/** The version that was downloaded but never ran, and how often a launch has tried to install it by itself. */
export class PendingUpdate {
  constructor(
    private readonly memory: UpdateMemory,
    private readonly running: string,
    private readonly log: Log,
  ) {}

  shouldFinishPendingOnLaunch(): boolean {
    const { memory, running } = this
    // Running the version once given up means it got installed after all, so the mark goes.
    if (this.isGivenUp(running)) memory.delete('givenUpVersion')
    const version = memory.get('pendingVersion')
    if (version === undefined || this.isGivenUp(version)) return false
    if (version === running) {
      this.forget()
      return false
    }
    const { attempts } = this
    if (attempts >= MAX_APPLY_ATTEMPTS) {
      this.log('warn', 'Pending Orvanta update failed to apply; leaving it to a person', { version, attempts })
      memory.set('givenUpVersion', version)
      this.forget()
      return false
    }
    this.log('info', 'Arming pending Orvanta update to finish on this launch', { version, attempts })
    return true
  }

  downloaded(version: string): void {
    // The same version downloaded again keeps its count; otherwise the limit would never be
    // reached.
    if (this.memory.get('pendingVersion') === version) return
    this.memory.set('pendingAttempts', '0')
    this.memory.set('pendingVersion', version)
  }

  isGivenUp(version: string): boolean {
    return this.memory.get('givenUpVersion') === version
  }

  countAttempt(): number {
    const attempt = this.attempts + 1
    this.memory.set('pendingAttempts', `${attempt}`)
    return attempt
  }

  forget(): void {
    this.memory.delete('pendingVersion')
    this.memory.delete('pendingAttempts')
  }

  private get attempts(): number {
    // A missing or unreadable count becomes NaN, then 0.
    return Number(this.memory.get('pendingAttempts')) || 0
  }
}
