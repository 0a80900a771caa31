import type { Stop } from '../../platform/index.ts'

/** Time as the services see it, so that tests can move it. */
export interface Clock {
  now(): number
  /** For how long something takes or has stood there: it goes on when somebody puts the clock back. */
  elapsed(): number
  /** Runs once after the delay, however long: the runtime's own timers fire at once beyond 24 days. */
  after(milliseconds: number, run: () => void): Stop
}

const LONGEST_TIMER = 2 ** 31 - 1

export const systemClock: Clock = {
  now: () => Date.now(),
  elapsed: () => performance.now(),
  after(milliseconds, run) {
    let timer: NodeJS.Timeout
    const arm = (left: number) => {
      timer = setTimeout(
        () => (left > LONGEST_TIMER ? arm(left - LONGEST_TIMER) : run()),
        Math.min(left, LONGEST_TIMER),
      )
      timer.unref()
    }
    arm(Math.max(0, milliseconds))
    return () => clearTimeout(timer)
  },
}
