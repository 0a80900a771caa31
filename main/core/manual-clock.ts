import type { Clock } from './clock.ts'

/** Time for tests: it stands still until it is moved, and then runs what has come due in order. */
export class ManualClock implements Clock {
  private timers: { at: number; run: () => void }[] = []
  private time = 0

  constructor(private begun = Date.parse('2026-03-02T08:00:00Z')) {}

  now(): number {
    return this.begun + this.time
  }

  elapsed(): number {
    return this.time
  }

  /** Somebody puts the clock forward, or back. */
  turn(milliseconds: number): void {
    this.begun += milliseconds
  }

  /** The moment that lies this far ahead, as servers write it. */
  in(milliseconds: number): string {
    return new Date(this.begun + this.time + milliseconds).toISOString()
  }

  after(milliseconds: number, run: () => void) {
    const timer = { at: this.time + milliseconds, run }
    this.timers.push(timer)
    return () => {
      this.timers = this.timers.filter(other => other !== timer)
    }
  }

  /** How long each running timer still has, the next one first. */
  get waits(): number[] {
    return this.timers.map(timer => timer.at - this.time).sort((left, right) => left - right)
  }

  /** Gives promises the time to settle after each timer. */
  async pass(milliseconds: number): Promise<void> {
    const end = this.time + milliseconds
    for (;;) {
      const next = this.timers.filter(timer => timer.at <= end).sort((left, right) => left.at - right.at)[0]
      if (!next) break
      this.timers = this.timers.filter(other => other !== next)
      this.time = Math.max(this.time, next.at)
      next.run()
      await quiet()
    }
    this.time = end
    await quiet()
  }
}

/** Until every promise that can settle by itself has settled. */
export const quiet = (): Promise<void> => new Promise(resolve => setImmediate(resolve))
