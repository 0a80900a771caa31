// Whether somebody can see what the application shows, as far as the system tells.

import type { AppWindow, Power, Stop } from '../../platform/index.ts'

export const isAttended = ({ destroyed, state }: AppWindow): boolean =>
  !destroyed && state.visible && !state.minimized && state.focused

/** Follows the locking and the sleep of the computer. `changed` hears of each, and whether the screen went dark. */
export class ScreenWatch {
  private locked = false
  private asleep = false
  private readonly stops: Stop[]

  constructor(
    private readonly power: Pick<Power, 'lockState' | 'on'>,
    changed: (isDark: boolean) => void,
  ) {
    const follow = (event: Parameters<Power['on']>[0], part: 'locked' | 'asleep', isDark: boolean) =>
      power.on(event, () => {
        this[part] = isDark
        changed(isDark)
      })
    this.stops = [
      follow('lock', 'locked', true),
      follow('unlock', 'locked', false),
      follow('suspend', 'asleep', true),
      follow('resume', 'asleep', false),
    ]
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
    for (const stop of this.stops) stop()
  }
}
