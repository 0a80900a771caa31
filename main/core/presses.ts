import { READING_MS } from '../../shared/reading-time.ts'
import type { Clock } from './clock.ts'

/**
 * How long a press counts for a button that always stands there: long enough to answer it, even where something else
 * must end first.
 */
const ANSWERED_WITHIN_MS = 10_000

export interface Shown {
  /** When the question or the button came into view, by the clock's `elapsed`. */
  since: number
  /**
   * It can't be pressed before it was read. A press that comes too early begins that time anew, so neither a double
   * click nor steady clicking ever answers.
   */
  read?: boolean
}

/** What a person presses at one surface, by the word of the platform. Each press answers one question at most. */
export class Presses {
  /** When the surface last came to the front: nothing there was read before. */
  private inFront = Number.NEGATIVE_INFINITY
  private last = Number.NEGATIVE_INFINITY
  /** The first of the latest presses, which came faster than anyone reads. */
  private first = Number.NEGATIVE_INFINITY
  private readonly used = new Set<string>()
  /** What something else than a press may set off, and since when. */
  private readonly allowed = new Map<string, number>()

  constructor(private readonly clock: Pick<Clock, 'elapsed'>) {}

  note(): void {
    const now = this.clock.elapsed()
    if (now - this.last >= READING_MS) this.first = now
    this.last = now
    this.used.clear()
  }

  /** The surface has come to the front. The click that brought it there may follow. */
  comeToFront(): void {
    this.inFront = this.clock.elapsed()
  }

  /** A shortcut of the system was pressed for this: it counts for nothing else. */
  allow(what: string): void {
    this.allowed.set(what, this.clock.elapsed())
  }

  /** Whether a press since then sets this off. */
  take(what: string, shown: Shown | 'recently'): boolean {
    if (shown === 'recently') return this.takeRecent(what)
    const { first, inFront, last } = this
    const { since, read } = shown
    return (read ? first >= Math.max(since, inFront) + READING_MS : last >= since) && this.use('answer')
  }

  private takeRecent(what: string): boolean {
    const since = this.clock.elapsed() - ANSWERED_WITHIN_MS
    const allowed = this.allowed.get(what)
    this.allowed.delete(what)
    return (allowed !== undefined && allowed >= since) || (this.last >= since && this.use(what))
  }

  private use(what: string): boolean {
    const { used } = this
    const isFirst = !used.has(what)
    used.add(what)
    return isFirst
  }
}
