import { randomUUID } from 'node:crypto'
import type { Stop } from '../../../platform/index.ts'
import type { ConsentDecision, ConsentRequest } from '../../../shared/computer-control/index.ts'
import { ComputerControlFailure } from '../../../shared/computer-control/index.ts'
import type { Clock } from '../../core/index.ts'

type ConsentAnswer = ConsentDecision | 'stopped' | 'timeout'

interface OpenConsent {
  request: ConsentRequest
  /** By the clock's `elapsed`. */
  since: number
  answer(given: ConsentAnswer): void
}

/** Where the person is asked: one question at a time, and its first answer counts. */
export class ConsentDesk {
  private open: OpenConsent | null = null

  constructor(
    private readonly clock: Clock,
    private readonly timeoutMs: number,
    private readonly changed: (request: ConsentRequest | null) => void,
  ) {}

  get request(): ConsentRequest | null {
    return this.open?.request ?? null
  }

  /** Since when the question stands there. */
  get since(): number {
    return this.open?.since ?? Number.POSITIVE_INFINITY
  }

  ask(question: Omit<ConsentRequest, 'id' | 'requested_at'>): Promise<ConsentAnswer> {
    if (this.open) throw new ComputerControlFailure('helper_failed', 'Another consent prompt is already open.')
    const requested_at = new Date(this.clock.now()).toISOString()
    return new Promise(resolve => {
      let stopTimer: Stop = () => undefined
      const open: OpenConsent = {
        request: { id: randomUUID(), ...question, requested_at },
        since: this.clock.elapsed(),
        answer: given => {
          if (this.open !== open) return
          this.open = null
          stopTimer()
          resolve(given)
          this.changed(null)
        },
      }
      this.open = open
      stopTimer = this.clock.after(this.timeoutMs, () => open.answer('timeout'))
      this.changed(open.request)
    })
  }

  /** False when that question isn't open any more. */
  respond(id: string, decision: ConsentDecision): boolean {
    if (this.open?.request.id !== id) return false
    this.open.answer(decision)
    return true
  }

  /** Nobody waits for the answer any more. */
  dismiss(): void {
    this.open?.answer('stopped')
  }
}
