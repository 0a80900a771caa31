/*
 * Asks the helper what it can do and keeps the answer for 30 seconds, so that repeated questions
 * don't each run a probe. A failed probe is kept as well, as an unavailable helper. `value` gives
 * what was kept last, however old, while `refresh` looks at its age.
 */
import { ComputerControlFailure } from '../../../shared/computer-control/index.ts'
import { messageOf } from '../../../shared/failures.ts'
import type { HelperProbe } from '../../computer-control-helper/index.ts'
import type { Clock } from '../../core/index.ts'
import type { HelperProcessClient } from '../helper/helper-client.ts'

const TTL_MS = 30_000
const TIMEOUT_MS = 30_000
const UNAVAILABLE = 'The computer-control helper is not available.'

/** What the helper can do on this computer, as far as it was asked lately. */
export class ProbeCache {
  private cached: { probe: HelperProbe; at: number } | null = null
  private asking: Promise<HelperProbe | null> | null = null

  constructor(
    private readonly helper: Pick<HelperProcessClient, 'run'>,
    private readonly clock: Pick<Clock, 'now'>,
  ) {}

  get value(): HelperProbe | null {
    return this.cached?.probe ?? null
  }

  refresh(): Promise<HelperProbe | null> {
    // Kept at 1000, a probe is still served at 30 999 and asked for anew at 31 000.
    if (this.cached && this.clock.now() - this.cached.at < TTL_MS) return Promise.resolve(this.cached.probe)
    // Callers that come while a probe runs share its promise. It is cleared on success and failure
    // alike, or later refreshes would get the finished one for good.
    this.asking ??= this.ask().finally(() => {
      this.asking = null
    })
    return this.asking
  }

  drop(): void {
    this.cached = null
  }

  private async ask(): Promise<HelperProbe | null> {
    try {
      const answer = await this.helper.run({ op: 'probe' }, TIMEOUT_MS)
      if (answer.op === 'probe') this.keep(answer.probe)
    } catch (failure) {
      // Somebody stopped everything: that says nothing about the computer.
      const isCancelled = failure instanceof ComputerControlFailure && failure.code === 'cancelled'
      const reason = messageOf(failure, UNAVAILABLE)
      if (!isCancelled)
        this.keep({ available: false, reason, actSupported: false, display: null, accessibility: 'unknown' })
    }
    // After a cancelled probe this is the former answer, or null when there was none.
    return this.value
  }

  private keep(probe: HelperProbe): void {
    this.cached = { probe, at: this.clock.now() }
  }
}
