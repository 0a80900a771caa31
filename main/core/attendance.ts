// Whether somebody can see what the application shows, as far as the system tells.

import type { AppWindow, Power, Stop } from '../../platform/index.ts'
import type { Clock } from './clock.ts'

const LOCK_POLL_MS = 1_000

export const isAttended = ({ destroyed, state }: AppWindow): boolean =>
  !destroyed && state.visible && !state.minimized && state.focused

/**
 * Follows the locking and the sleep of the computer. `changed` hears of each, and whether the screen went dark. With a
 * clock it also notices a lock that no event has told of; that is for systems that name the state of the lock.
 */
export class ScreenWatch {
  private locked = false
  private asleep = false
  private wasUnlocked: boolean
  private readonly stops: Stop[]
  private stopPolling: Stop = () => undefined

  constructor(
    private readonly power: Pick<Power, 'lockState' | 'on'>,
    private readonly changed: (isDark: boolean) => void,
    clock?: Clock,
  ) {
    const follow = (event: Parameters<Power['on']>[0], part: 'locked' | 'asleep', isDark: boolean) =>
      power.on(event, () => {
        this[part] = isDark
        this.wasUnlocked = this.isUnlocked
        changed(isDark)
      })
    this.stops = [
      follow('lock', 'locked', true),
      follow('unlock', 'locked', false),
      follow('suspend', 'asleep', true),
      follow('resume', 'asleep', false),
    ]
    this.wasUnlocked = this.isUnlocked
    if (clock) this.poll(clock)
  }

  /** No event has told otherwise. */
  get isLit(): boolean {
    return !this.locked && !this.asleep
  }

  /** The system says so itself. */
  get isUnlocked(): boolean {
    return this.isLit && this.power.lockState() === 'unlocked'
  }

  stop(): void {
    this.stopPolling()
    for (const stop of this.stops) stop()
  }

  private poll(clock: Clock): void {
    this.stopPolling = clock.after(LOCK_POLL_MS, () => {
      this.poll(clock)
      const { isUnlocked } = this
      if (isUnlocked === this.wasUnlocked) return
      this.wasUnlocked = isUnlocked
      this.changed(!isUnlocked)
    })
  }
}
