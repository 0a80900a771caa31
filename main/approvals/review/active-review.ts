import type { Stop } from '../../../platform/index.ts'
import type { ApprovalReviewEvent, ApprovalReviewPhase, ApprovalReviewState } from '../../../shared/approvals.ts'
import { withoutHiddenCharacters } from '../../../shared/assistant/index.ts'
import type { Clock } from '../../core/index.ts'
import type { NativeApprovalConnection } from '../connection.ts'
import type { ApprovalAttempt } from '../journal.ts'
import type {
  ApprovalChallenge,
  ApprovalDetail,
  ApprovalIdentity,
  ApprovalRequest,
  CompletedReceipt,
} from '../records/records.ts'
import type { SpokenStage } from './spoken-exchange.ts'

const MAX_MESSAGE_CHARACTERS = 500

export const NOT_ACTIVE = 'This approval review is no longer active.'

export type ReviewMode = ApprovalReviewState['mode']

/** What a review that began by itself was offered for. */
export interface AutomaticPromptHandoff {
  identity: ApprovalIdentity
  request: ApprovalRequest
  /** Fails once its window, setting or session no longer holds. */
  assertCurrent(): void
}

export interface ReviewSurroundings {
  /** Fails with the sentence why a review may not run now. */
  assertEligible(mode: ReviewMode): void
  emit(event: ApprovalReviewEvent): void
  clock: Clock
}

/** The spoken part of a review, as the rest of it needs to know it. */
interface ReviewVoice {
  /** The microphone and the speaker are still kept for this review. */
  readonly isHeld: boolean
  speak(stage: SpokenStage, text: string, digest: string | null): void
  close(): void
}

export const safeMessage = (failure: unknown, fallback: string): string =>
  failure instanceof Error && failure.message.length <= MAX_MESSAGE_CHARACTERS ? failure.message : fallback

export const completedText = ({ action_label, native_state }: CompletedReceipt): string =>
  `Native decision completed: ${action_label}. Current state: ${native_state}.`

/** One review: what it knows, what the screens see of it, and whether it still counts. */
export class ActiveApprovalReview {
  voice: ReviewVoice | null = null
  connection: NativeApprovalConnection | null = null
  detail: ApprovalDetail | null = null
  /** The site's name of each choice that the screens have. */
  readonly manualChoices = new Map<string, string>()
  challenge: ApprovalChallenge | null = null
  /** The decision that may have been made. */
  attempt: ApprovalAttempt | null = null
  receipt: CompletedReceipt | null = null
  /** The decision is on its way: nothing but its outcome ends the review now. */
  isDeciding = false
  private stopTimer: Stop = () => undefined
  private stopped = false

  constructor(
    private readonly surroundings: ReviewSurroundings,
    readonly state: ApprovalReviewState,
    readonly automatic: AutomaticPromptHandoff | undefined,
    /** No other review has taken its place. */
    readonly isLatest: () => boolean,
  ) {}

  get isRunning(): boolean {
    return this.isLatest() && !this.stopped
  }

  get isUncertain(): boolean {
    return this.isLatest() && this.state.phase === 'uncertain'
  }

  /** What was shown still holds; asked after every wait and before every step. */
  assertCurrent(): void {
    const { automatic, challenge, connection, receipt, state, surroundings, voice } = this
    if (!this.isRunning || voice?.isHeld === false) throw new Error(NOT_ACTIVE)
    surroundings.assertEligible(state.mode)
    automatic?.assertCurrent()
    connection?.assertCurrent()
    if (!receipt && challenge && Date.parse(challenge.expires_at) <= surroundings.clock.now())
      throw new Error('The native confirmation expired. Review the request again.')
  }

  get isCurrent(): boolean {
    try {
      this.assertCurrent()
      return true
    } catch {
      return false
    }
  }

  /** A failure ends the review, unless something else already has. */
  async orManual(fallback: string, work: () => Promise<void>): Promise<void> {
    try {
      await work()
    } catch (failure) {
      if (!this.isRunning) return
      this.finish(this.state.phase === 'submitting' ? 'uncertain' : 'manual', safeMessage(failure, fallback))
    }
  }

  publish(): void {
    this.surroundings.emit({ type: 'state', state: structuredClone(this.state) })
  }

  show(phase: ApprovalReviewPhase, message: string): void {
    // A name must not turn round the amount that follows it.
    Object.assign(this.state, { phase, message: withoutHiddenCharacters(message) })
    this.publish()
  }

  /** Ends the review at that time. One at a time: a new one takes the place of the last. */
  endAt(time: number, message: string): void {
    const { clock } = this.surroundings
    this.stopTimer()
    this.stopTimer = clock.after(time - clock.now(), () => {
      if (this.isRunning) this.finish('manual', message)
    })
  }

  keepOpen(): void {
    this.stopTimer()
  }

  /** Neither speaks nor listens any more; what the review is about goes on. */
  silence(): void {
    if (!this.voice) return
    this.voice.close()
    this.voice = null
    this.surroundings.emit({ type: 'stop-audio', viewId: this.state.viewId })
  }

  /** A decision whose receipt is there is completed, whatever else went wrong. */
  finish(phase: ApprovalReviewPhase, message: string): void {
    const { receipt, state, voice } = this
    const { emit } = this.surroundings
    this.stopped = true
    this.isDeciding = false
    this.stopTimer()
    voice?.close()
    delete state.confirmationId
    if (!voice) emit({ type: 'stop-capture', viewId: state.viewId })
    emit({ type: 'stop-audio', viewId: state.viewId })
    if (receipt && phase !== 'closed') {
      state.nativeState = receipt.native_state
      this.show('completed', completedText(receipt))
    } else this.show(phase, message)
  }
}
