import type { Stop } from '../../../platform/index.ts'
import type { VynAiClaimedDesktopAction } from '../../../shared/assistant/index.ts'
import { COMPUTER_CONTROL_MAX_CLAIM } from '../../../shared/computer-control/index.ts'
import { dateTimeMs } from '../../../shared/plain-checks.ts'
import { type Clock, errorText, type Log } from '../../core/index.ts'
import { Stopped } from './endings.ts'

/** The pause between two claims when no event has announced the second. */
const PAUSE_MS = 1_000
/** How many actions are remembered, to know those that the service gives out again. */
const MOST_KNOWN = 1_000

/** An action for which this computer owes an outcome. */
export interface ClaimedAction {
  readonly action: VynAiClaimedDesktopAction
  /** The account that it came for. */
  readonly owner: string
  /** Aborted once it must not begin, or go on, any more. */
  readonly stop: AbortController
}

/** An action whose time can't be read doesn't expire. */
export const isExpired = ({ expires_at }: VynAiClaimedDesktopAction, clock: Pick<Clock, 'now'>): boolean =>
  expires_at !== null && dateTimeMs(expires_at) < clock.now()

interface ClaimLoopOptions {
  /** Null when nobody is there to claim for. */
  claim(): Promise<{ owner: string; actions: VynAiClaimedDesktopAction[] } | null>
  /** Never rejects. */
  execute(claimed: ClaimedAction): Promise<void>
  /** Whether the person still lets the assistant do anything here. */
  isOn(): boolean
  clock: Clock
  log: Log
}

/** Takes queued actions over and has them done one after the other. */
export class ClaimLoop {
  private running = false
  private requested = false
  private disposed = false
  /** The last claim brought so much that more may wait. Nobody asks a second time for that. */
  private goesOn = false
  private stopPause: Stop = () => undefined
  private readonly known = new Set<string>()
  private readonly claimed = new Set<ClaimedAction>()
  /** What is stopped while a claim is on its way: its actions were asked for before that. Null without a claim. */
  private stoppedMeanwhile: ((chatId: number) => boolean)[] | null = null

  constructor(private readonly options: ClaimLoopOptions) {}

  /** Requests that come while it works are served by one more pass. */
  request(): void {
    this.requested = true
    this.stopPause()
    if (this.running) return
    this.running = true
    void this.work()
  }

  /** Every action that was claimed before now, of one chat or of all, will not be done. */
  halt(chatId?: number): void {
    if (chatId === undefined) this.rest()
    const isMeant = (chat: number) => chatId === undefined || chat === chatId
    this.stoppedMeanwhile?.push(isMeant)
    for (const { action, stop } of this.claimed) if (isMeant(action.chat_id)) stop.abort(new Stopped())
  }

  dispose(): void {
    this.disposed = true
    this.rest()
  }

  private rest(): void {
    this.goesOn = false
    this.stopPause()
  }

  private async work(): Promise<void> {
    try {
      while (this.requested && !this.disposed) {
        this.requested = false
        const batch = await this.claimBatch()
        if (!batch) return
        for (const claimed of batch) {
          if (!this.disposed) await this.options.execute(claimed)
          this.claimed.delete(claimed)
        }
      }
    } finally {
      this.running = false
    }
    if (!this.goesOn) return
    this.stopPause = this.options.clock.after(PAUSE_MS, () => {
      if (this.options.isOn()) this.request()
    })
  }

  private async claimBatch(): Promise<ClaimedAction[] | null> {
    const { claim, clock, log } = this.options
    const stopped: ((chatId: number) => boolean)[] = []
    this.stoppedMeanwhile = stopped
    this.goesOn = true
    let mayHaveMore = false
    try {
      const found = await claim()
      if (!found) return null
      const { actions, owner } = found
      const batch: ClaimedAction[] = []
      for (const action of actions) {
        const isNew = this.learn(`${action.id} ${owner}`)
        const isOver = isExpired(action, clock)
        if (isNew && !isOver) mayHaveMore = actions.length === COMPUTER_CONTROL_MAX_CLAIM
        // That this action had expired was written down when it first came.
        if (isOver && !isNew) continue
        const claimed = { action, owner, stop: new AbortController() }
        batch.push(claimed)
        this.claimed.add(claimed)
        if (stopped.some(isMeant => isMeant(action.chat_id))) claimed.stop.abort(new Stopped())
      }
      return batch
    } catch (failure) {
      log('warn', 'Computer-control claim failed', { message: errorText(failure) })
      return null
    } finally {
      this.stoppedMeanwhile = null
      // Whoever has stopped the claims meanwhile has the last word.
      this.goesOn &&= mayHaveMore
    }
  }

  /** Whether the action has never come before. */
  private learn(action: string): boolean {
    const isNew = !this.known.has(action)
    this.known.add(action)
    const [oldest] = this.known
    if (this.known.size > MOST_KNOWN && oldest !== undefined) this.known.delete(oldest)
    return isNew
  }
}
