import { READING_MS } from '../../shared/reading-time.ts'
import type { Clock } from './clock.ts'

/**
 * How long a press counts for a button that always stands there: long enough to answer it, even where something else
 * must end first.
 */
const ANSWERED_WITHIN_MS = 10_000

export interface Shown {
  /** When the question or the button came into view. */
  since: number
  /**
   * It can't be pressed before it was read. A press that comes too early begins that time anew, so neither a double
   * click nor steady clicking ever answers.
   */
  read?: boolean
}

/** What a person presses at one surface, by the word of the platform. Each press sets off one thing of a kind. */
export class Presses {
  private last = Number.NEGATIVE_INFINITY
  /** The first of the latest presses, which came faster than anyone reads. */
  private first = Number.NEGATIVE_INFINITY
  private readonly used = new Set<string>()

  constructor(private readonly clock: Clock) {}

  note(): void {
    const now = this.clock.now()
    // The clock may have been put back.
    if (now < this.last || now - this.last >= READING_MS) this.first = now
    this.last = now
    this.used.clear()
  }

  /** Whether a press since then sets this off. */
  take(what: string, shown: Shown | 'recently'): boolean {
    const { last, first, used } = this
    const { since, read } = shown === 'recently' ? { since: this.clock.now() - ANSWERED_WITHIN_MS, read: false } : shown
    if (used.has(what) || !(read ? first >= since + READING_MS : last >= since)) return false
    used.add(what)
    return true
  }
}
