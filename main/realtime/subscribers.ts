import type { Stop } from '../../platform/index.ts'
import { errorName, errorText, type Log } from '../core/index.ts'

type Hear<Details extends unknown[]> = (...details: Details) => void

/** Who in this process hears of one kind of event. Whoever fails keeps it from nobody else. */
export class Subscribers<Details extends unknown[]> {
  private observer: Hear<Details> | null = null
  private readonly others = new Set<{ hear: Hear<Details> }>()

  constructor(
    /** As the log calls it. */
    private readonly event: string,
    private readonly log: Log,
  ) {}

  /** There is one observer at a time, who is the first to hear. */
  setObserver(observer: Hear<Details> | null): void {
    this.observer = observer
  }

  add(hear: Hear<Details>): Stop {
    const subscriber = { hear }
    this.others.add(subscriber)
    return () => this.others.delete(subscriber)
  }

  tell(...details: Details): void {
    try {
      this.observer?.(...details)
    } catch (failure) {
      this.log('warn', `${this.event} observer failed`, { message: errorText(failure) })
    }
    for (const { hear } of this.others) {
      try {
        hear(...details)
      } catch (failure) {
        this.log('warn', `${this.event} subscriber failed`, { name: errorName(failure) })
      }
    }
  }
}
