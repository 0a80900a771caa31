import { randomUUID } from 'node:crypto'
import type { Clock } from '../core/index.ts'

/** What the service knows a creation by. Sent again, both give the first record instead of a second one. */
export interface CreationIds {
  idempotencyKey: string
  clientId: string
}

interface OpenCreation extends CreationIds {
  /** The operation and all that it is given. */
  readonly input: string
  readonly until: number
  /** It was sent before, and may have been done. */
  readonly isRepeated: boolean
  /** What there was when it was first asked for. */
  before?: unknown
}

const LONGEST_OPEN_MS = 10 * 60_000

/** The creations of one session that may have been done or not, since nothing readable came back. */
export class OpenCreations {
  private open: OpenCreation[] = []
  private readonly told = new Map<string, Set<unknown>>()
  /** The addresses of records that were deleted, or may have been. */
  readonly deleted = new Set<string>()

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  /** The same one again if it was left open, else a new one: what is still on its way lends its ids to nobody. */
  begin(input: string): OpenCreation {
    const now = this.clock.now()
    this.open = this.open.filter(({ until }) => until > now)
    // The latest of several: more of what they have made was there before it.
    const again = this.open.findLast(one => one.input === input)
    this.open = this.open.filter(one => one !== again)
    const ids = { idempotencyKey: randomUUID(), clientId: randomUUID() }
    return again ?? { ...ids, input, until: now + LONGEST_OPEN_MS, isRepeated: false }
  }

  /** Nobody can say whether it was done. */
  leaveOpen(creation: OpenCreation): void {
    this.open.push({ ...creation, isRepeated: true })
  }

  /**
   * The ids of the records of one kind that an answer has told of. None of them is the one whose answer was lost, however
   * alike they are.
   */
  toldOf(kind: string): Set<unknown> {
    const ids = this.told.get(kind) ?? new Set()
    this.told.set(kind, ids)
    return ids
  }
}
