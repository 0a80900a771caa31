import type { Stop } from './index.ts'

/** The listeners of one event, called in the order in which they came. */
export class Listeners<T extends unknown[] = []> {
  private readonly all = new Set<{ listener: (...details: T) => unknown }>()

  get size(): number {
    return this.all.size
  }

  add(listener: (...details: T) => unknown): Stop {
    const entry = { listener }
    this.all.add(entry)
    return () => {
      this.all.delete(entry)
    }
  }

  /** As they are now: who joins or leaves while they are called changes nothing of this round. */
  now(): ((...details: T) => unknown)[] {
    return [...this.all].map(entry => entry.listener)
  }

  emit(...details: T): void {
    for (const listener of this.now()) listener(...details)
  }
}
