import type { VynAiClaimedDesktopAction } from '../../../shared/assistant/index.ts'
import { COMPUTER_CONTROL_MAX_CLAIM } from '../../../shared/computer-control/index.ts'
import { errorText, type Log } from '../../core/index.ts'
import { Stopped } from './endings.ts'

/** An action for which this computer owes an outcome. */
export interface ClaimedAction {
  readonly action: VynAiClaimedDesktopAction
  /** The account that it came for. */
  readonly owner: string
  /** Aborted once it must not begin, or go on, any more. */
  readonly stop: AbortController
}

interface ClaimLoopOptions {
  /** Null when nobody is there to claim for. */
  claim(): Promise<{ owner: string; actions: VynAiClaimedDesktopAction[] } | null>
  /** Never rejects. */
  execute(claimed: ClaimedAction): Promise<void>
  log: Log
}

/** Takes queued actions over and has them done one after the other. */
export class ClaimLoop {
  private running = false
  private requested = false
  private disposed = false
  private readonly claimed = new Set<ClaimedAction>()
  /** What is stopped while a claim is on its way: its actions were asked for before that. Null without a claim. */
  private stoppedMeanwhile: ((chatId: number) => boolean)[] | null = null

  constructor(private readonly options: ClaimLoopOptions) {}

  /** Requests that come while it works are served by one more pass. */
  request(): void {
    this.requested = true
    if (this.running) return
    this.running = true
    void this.work()
  }

  /** Every action that was claimed before now, of one chat or of all, will not be done. */
  halt(chatId?: number): void {
    const isMeant = (chat: number) => chatId === undefined || chat === chatId
    this.stoppedMeanwhile?.push(isMeant)
    for (const { action, stop } of this.claimed) if (isMeant(action.chat_id)) stop.abort(new Stopped())
  }

  dispose(): void {
    this.disposed = true
  }

  private async work(): Promise<void> {
    try {
      while (this.requested && !this.disposed) {
        this.requested = false
        const batch = await this.claimBatch()
        if (!batch) return
        // More may wait than one claim takes, and nobody asks a second time for them.
        if (batch.length === COMPUTER_CONTROL_MAX_CLAIM) this.requested = true
        for (const claimed of batch) {
          if (!this.disposed) await this.options.execute(claimed)
          this.claimed.delete(claimed)
        }
      }
    } finally {
      this.running = false
    }
  }

  private async claimBatch(): Promise<ClaimedAction[] | null> {
    const stopped: ((chatId: number) => boolean)[] = []
    this.stoppedMeanwhile = stopped
    try {
      const found = await this.options.claim()
      const batch = found?.actions.map(action => ({ action, owner: found.owner, stop: new AbortController() }))
      for (const claimed of batch ?? []) {
        this.claimed.add(claimed)
        if (stopped.some(isMeant => isMeant(claimed.action.chat_id))) claimed.stop.abort(new Stopped())
      }
      return batch ?? null
    } catch (failure) {
      this.options.log('warn', 'Computer-control claim failed', { message: errorText(failure) })
      return null
    } finally {
      this.stoppedMeanwhile = null
    }
  }
}
