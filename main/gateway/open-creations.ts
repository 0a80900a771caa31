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
  readonly formKey: string | undefined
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
  /**
   * The addresses of records whose making was answered and that weren't deleted since: none is one whose answer was lost,
   * however alike they are.
   */
  readonly made = new Set<string>()
  /** The addresses of records that were deleted, or may have been. */
  readonly deleted = new Set<string>()

  constructor(private readonly clock: Pick<Clock, 'now'>) {}

  /**
   * The same one again if it was left open, else a new one: what is still on its way lends its ids to nobody. That of a
   * form is the same only for this form, and for as long as it may be open.
   */
  begin(input: string, formKey?: string): OpenCreation {
    const now = this.clock.now()
    this.open = this.open.filter(({ until }) => until > now)
    // The latest of several: more of what they have made was there before it.
    const again = this.open.findLast(one => one.input === input && one.formKey === formKey)
    this.open = this.open.filter(one => one !== again)
    const ids = { idempotencyKey: randomUUID(), clientId: randomUUID() }
    const until = formKey === undefined ? now + LONGEST_OPEN_MS : Number.POSITIVE_INFINITY
    return again ?? { ...ids, input, formKey, until, isRepeated: false }
  }

  /** Nobody can say whether it was done. */
  leaveOpen(creation: OpenCreation): void {
    this.open.push({ ...creation, isRepeated: true })
  }
}
