import type { Stop } from './outside.ts'

/** Time as the engine sees it, so that tests can move it. */
export interface Clock {
  now(): number
  after(milliseconds: number, run: () => void): Stop
  /** Before the window is drawn again. A window that nobody sees isn't drawn. */
  nextFrame(run: () => void): Stop
}

export const pageClock: Clock = {
  now: () => Date.now(),
  after(milliseconds, run) {
    const timer = window.setTimeout(run, milliseconds)
    return () => window.clearTimeout(timer)
  },
  nextFrame(run) {
    const frame = window.requestAnimationFrame(run)
    return () => window.cancelAnimationFrame(frame)
  },
}
