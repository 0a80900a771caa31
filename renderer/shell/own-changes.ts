import type { OrvantaEvent } from '../../shared/realtime.ts'

const LATEST_MS = 5000
/** A new record may take a workspace minutes. What others change meanwhile is told before that. */
const PATIENCE_MS = 30_000

const idsIn = (value: unknown): string[] => {
  const { id, name, project } = Object(value) as Record<string, unknown>
  return [id, name, project].flatMap(one => (typeof one === 'string' || typeof one === 'number' ? [String(one)] : []))
}

/**
 * The user's own changes. Whoever makes one has its outcome read at once, and an event tells of it as it tells everybody:
 * this keeps the same from being read twice.
 *
 * An event is about the user's own change when it is the first one, and comes soon, about a document that the change or
 * its answer has named. A second one, or a late one, tells what somebody else has done. A change that failed doesn't
 * count: it may still be made, after all has been read again, and then its event is news.
 */
export class OwnChanges {
  private readonly running = new Set<Promise<unknown>>()
  /** When each document was changed, until an event tells of it. */
  private readonly changed = new Map<string, number>()
  /** When each key was last read for a change. */
  private readonly read = new Map<string, number>()

  /** Waits for a change. */
  async follow<Answer>(body: unknown, change: Promise<Answer>): Promise<Answer> {
    this.running.add(change)
    try {
      const answer = await change
      for (const id of [...idsIn(body), ...idsIn(answer)]) this.changed.set(id, performance.now())
      return answer
    } finally {
      this.running.delete(change)
    }
  }

  noteRead(queryKeys: readonly (readonly string[])[]): void {
    for (const queryKey of queryKeys) this.read.set(JSON.stringify(queryKey), performance.now())
  }

  /** Those of the keys that still have to be read for this event. */
  async unread<Key extends readonly string[]>({ document }: OrvantaEvent, queryKeys: readonly Key[]) {
    // The event is often faster than the answer, which names a new record.
    if (this.running.size > 0) await Promise.race([this.settled(), new Promise(done => setTimeout(done, PATIENCE_MS))])
    const changed = this.changed.get(document) ?? Number.NEGATIVE_INFINITY
    this.changed.delete(document)
    if (performance.now() - changed > LATEST_MS) return queryKeys
    return queryKeys.filter(queryKey => (this.read.get(JSON.stringify(queryKey)) ?? 0) < changed)
  }

  private async settled(): Promise<void> {
    while (this.running.size > 0) {
      await Promise.allSettled(this.running)
      // By then whoever made the change has had its outcome read.
      await new Promise(done => setTimeout(done))
    }
  }
}
