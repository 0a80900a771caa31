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

/** The listeners of several events, by their names. */
export class Events<All extends { [Name in keyof All]: unknown[] }> {
  private readonly byName = new Map<keyof All, Listeners<unknown[]>>()

  on<Name extends keyof All>(name: Name, listener: (...details: All[Name]) => void): Stop {
    const listeners = this.byName.get(name) ?? new Listeners<unknown[]>()
    this.byName.set(name, listeners)
    return listeners.add(listener as (...details: unknown[]) => void)
  }

  emit<Name extends keyof All>(name: Name, ...details: All[Name]): void {
    this.byName.get(name)?.emit(...details)
  }
}
