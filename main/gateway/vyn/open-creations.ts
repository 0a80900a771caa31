import { randomUUID } from 'node:crypto'
import type { Clock } from '../../core/index.ts'

/** What the service knows a creation by. Sent again, both give the first record instead of a second one. */
export interface CreationIds {
  idempotencyKey: string
  clientId: string
}

const LONGEST_OPEN_MS = 10 * 60_000

/** The creations of one session that may have been done or not, since nothing readable came back. */
export class OpenCreations {
  private readonly open = new Map<string, CreationIds & { until: number; before: unknown }>()
  /** The records that an answer has told of. None of them is the one whose answer was lost, however alike they are. */
  readonly told = new Set<string>()
  /** The addresses of records that were deleted, or may have been. */
  readonly deleted = new Set<string>()

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  /** `input` tells the operation and all that it is given, `before` what there was when it was first asked for. */
  begin(input: string, before?: unknown): CreationIds {
    const now = this.clock.now()
    for (const [key, { until }] of this.open) if (until <= now) this.open.delete(key)
    const known = this.open.get(input)
    if (known) return known
    const ids = { idempotencyKey: randomUUID(), clientId: randomUUID(), until: now + LONGEST_OPEN_MS, before }
    this.open.set(input, ids)
    return ids
  }

  isOpen(input: string): boolean {
    return (this.open.get(input)?.until ?? 0) > this.clock.now()
  }

  before(input: string): unknown {
    return this.open.get(input)?.before
  }

  settle(input: string): void {
    this.open.delete(input)
  }
}
