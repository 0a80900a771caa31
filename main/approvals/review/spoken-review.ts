/*
 * Carries one approval review by voice from connection to receipt. Events from the transport go to
 * the spoken exchange, and what it returns picks the next step: open a listening window, announce
 * it to the page, or act on the words heard. The review object, passed in, holds the visible
 * state, the deadline and the prepared challenge, while the intent of the decision is kept here.
 * Work that waits on something checks afterwards that the review is still current. Closing ends
 * the speech, the connection and the hold on the audio.
 */
import { randomUUID } from 'node:crypto'
import type { VoiceIntent } from '../../../shared/approvals.ts'
import type { ApprovalVoiceEvent, ApprovalVoiceRelay, AudioLease, AudioSessionArbiter } from '../../voice/index.ts'
import type { ApprovalChallenge, ApprovalDetail } from '../records/records.ts'
import { confirmsApproval, parseApprovalDecision } from '../words/spoken-grammar.ts'
import { approvalReadback, isSpeakable } from '../words/summary.ts'
import { type ApprovalVoiceContext, approvalContextDigest, approvalVoiceContext } from '../words/voice-context.ts'
import type { ActiveApprovalReview, ReviewSurroundings } from './active-review.ts'
import { type Exchanged, SpokenExchange, type SpokenStage } from './spoken-exchange.ts'

/**
 * Counted anew from the moment each text is handed over, so a slow summary takes no time from the
 * readback.
 */
const SPEECH_LIMIT_MS = 90_000
/**
 * An upper bound: a challenge that expires sooner shortens the window.
 */
const LISTENING_MS = 30_000

const MANUAL = 'Review this request in the native application.'

type ReviewTransport = Pick<ApprovalVoiceRelay<ApprovalVoiceContext>, 'start' | 'send' | 'sendAudio' | 'close'>

export interface SpokenReviewOptions extends Pick<ReviewSurroundings, 'emit' | 'clock'> {
  audio: AudioSessionArbiter
  createTransport(emit: (event: ApprovalVoiceEvent) => void): ReviewTransport
}

/**
 * The owner's part: submit takes a challenge whose confirmation was heard, and invalidate is
 * called when audio or playback arrives for a review that is no longer current.
 */
interface SpokenReviewActions {
  submit(challenge: ApprovalChallenge): Promise<void>
  invalidate(): void
}

/** A review by voice: the request is read aloud and decided on, the decision read back, confirmed, and its receipt read. */
export class SpokenReview {
  private readonly transport: ReviewTransport
  private readonly speech: SpokenExchange
  private readonly lease: AudioLease
  /**
   * Null until a decision is prepared; confirm submits nothing while it is.
   */
  private intent: VoiceIntent | null = null

  constructor(
    private readonly review: ActiveApprovalReview,
    private readonly options: SpokenReviewOptions,
    private readonly actions: SpokenReviewActions,
  ) {
    const { audio, clock, createTransport, emit } = options
    const { viewId } = review.state
    // The callback reads this.speech only when an event comes, which lets the transport be made
    // first and then given to the exchange.
    this.transport = createTransport(event => this.receive(event))
    this.speech = new SpokenExchange(viewId, this.transport, emit, clock)
    // invalidate names no review, so the callback first checks that this one is still the latest;
    // otherwise a replaced review could end its successor.
    this.lease = audio.acquire('approval', viewId, () => {
      if (review.isLatest()) actions.invalidate()
    })
  }

  get isHeld(): boolean {
    return this.options.audio.owns(this.lease)
  }

  /** Connects the voice service and has it read the request. */
  async begin(detail: ApprovalDetail, sourceOrigin: string): Promise<void> {
    // Built before connecting: a document change, an unsuitable origin or a summary that is too
    // long throws here, and the transport is never started.
    const context = approvalVoiceContext(detail, sourceOrigin)
    await this.transport.start(context, approvalContextDigest(context), randomUUID())
    // The review may have ended or been replaced while the connection was made.
    this.review.assertCurrent()
    this.speak('summary', context.summary_text, null)
  }

  speak(stage: SpokenStage, text: string, digest: string | null): void {
    const { review, speech } = this
    review.assertCurrent()
    // A summary that fits does not mean that its readback does: a summary of 300 bytes with a
    // reason of 2,000 plain letters is already over the limit of 2,200. The text is never cut,
    // since the person has to hear all of what they confirm.
    if (!isSpeakable(text)) {
      review.finish(
        'manual',
        'This complete native readback is too long for spoken review. Your exact reason is shown; review the request in the native application.',
      )
      return
    }
    speech.stop()
    const phases = { summary: 'speaking', readback: 'confirming', receipt: 'completed' } as const
    review.show(phases[stage], text)
    review.endAt(
      this.options.clock.now() + SPEECH_LIMIT_MS,
      'The spoken review could not be completed. Review the request on screen.',
    )
    speech.speak(stage, text, digest)
  }

  sendAudio(listenId: string, pcm: unknown): void {
    const { review, speech } = this
    // Audio for any window but the open one is dropped without ending the review.
    if (!speech.isListening(listenId)) return
    if (!review.isCurrent) this.actions.invalidate()
    else if (speech.sendAudio(listenId, pcm) === 'late')
      review.finish('manual', 'The listening window expired. Review the request again.')
  }

  playbackDrained(segmentId: string): void {
    const { review } = this
    if (!review.isRunning) return
    if (!review.isCurrent) this.actions.invalidate()
    else this.exchange(speech => speech.drained(segmentId))
  }

  close(): void {
    this.speech.stop()
    this.transport.close()
    this.options.audio.release(this.lease)
  }

  private receive(event: ApprovalVoiceEvent): void {
    const { review } = this
    if (!review.isRunning) return
    // While a decision is under way, losing the voice only silences the review, so its outcome is
    // not covered by a manual ending.
    if (event.type === 'closed') {
      if (review.isDeciding) review.silence()
      else review.finish('manual', 'The approval voice connection ended. Check the request on screen.')
      return
    }
    // The check runs inside the step so that its error is caught by exchange and ends the review
    // as manual.
    this.exchange(speech => {
      review.assertCurrent()
      return speech.receive(event)
    })
  }

  /**
   * Runs one step and follows its result; a step without a result changes nothing. Only errors
   * thrown before this returns are caught here, and those of the work that hear starts go to
   * orManual.
   */
  private exchange(step: (speech: SpokenExchange) => Exchanged): void {
    const { review } = this
    try {
      const exchanged = step(this.speech)
      if (exchanged?.kind === 'spoken') this.afterSpeech(exchanged.segment)
      if (exchanged?.kind === 'listening') this.askAloud(exchanged)
      if (exchanged?.kind === 'heard') this.hear(exchanged)
    } catch {
      if (review.isRunning)
        review.finish('manual', 'The current spoken review could not be verified. Review the request on screen.')
    }
  }

  private afterSpeech(segment: { id: string; stage: SpokenStage; digest: string | null }): void {
    const { review } = this
    review.assertCurrent()
    if (segment.stage === 'receipt') {
      review.finish('completed', review.state.message)
      return
    }
    // After the summary there is no challenge yet, so infinity leaves the full 30 seconds. After a
    // readback whose challenge expires in 12 seconds, the window is 12 seconds long.
    const confirmationEnds = review.challenge ? Date.parse(review.challenge.expires_at) : Number.POSITIVE_INFINITY
    const expires = Math.min(this.options.clock.now() + LISTENING_MS, confirmationEnds)
    const isSummary = segment.stage === 'summary'
    review.show(isSummary ? 'listening' : 'confirming', 'Preparing the microphone for this response.')
    review.endAt(expires, 'No fresh decision was confirmed. Review the request again.')
    this.speech.listen(segment, isSummary ? 'decision' : 'confirmation', expires)
  }

  private askAloud({ stage, listenId, expires }: Extract<Exchanged, { kind: 'listening' }>): void {
    const { viewId, phase } = this.review.state
    // At the decision stage the intent is still null, but the word is then not used.
    const word = this.intent === 'reject' ? 'rejection' : 'approval'
    this.review.show(
      phase,
      stage === 'decision' ? 'Listening for approve or reject and your reason.' : `Listening for confirm ${word}.`,
    )
    this.options.emit({ type: 'listen', viewId, listenId, expiresAt: new Date(expires).toISOString() })
  }

  private hear({ stage, text }: Extract<Exchanged, { kind: 'heard' }>): void {
    const { review } = this
    review.keepOpen()
    // Nobody awaits this promise, so errors from decide and confirm must be handled by orManual.
    void review.orManual(MANUAL, async () => {
      review.assertCurrent()
      if (stage === 'decision') await this.decide(text)
      else await this.confirm(text)
    })
  }

  private async decide(text: string): Promise<void> {
    const { review } = this
    const { connection, detail, state } = review
    if (!connection || !detail) throw new Error(MANUAL)
    const decision = parseApprovalDecision(text, true, detail.actions)
    if (decision.kind === 'cancel') {
      review.finish('closed', 'Approval review canceled.')
      return
    }
    if (decision.kind === 'manual') {
      review.finish('manual', decision.message)
      return
    }
    const { action, reason } = decision
    // Set before the wait below, so that the state already has the chosen action and the reason
    // while the decision is prepared.
    Object.assign(state, { actionLabel: action.label, reason })
    review.show('preparing', 'Preparing the exact native decision for confirmation.')
    const challenge = await connection.prepare(detail, action.id, reason)
    // Only a review that is still current may keep the challenge that came back.
    review.assertCurrent()
    if (!action.voice_intent) throw new Error(MANUAL)
    review.challenge = challenge
    this.intent = action.voice_intent
    // The digest goes along with the text, tying what is spoken to this very challenge.
    this.speak('readback', approvalReadback(challenge, action.voice_intent), challenge.review_digest)
  }

  private async confirm(text: string): Promise<void> {
    const { intent, review } = this
    // Takes a challenge, an intent and the matching words together. Anything else ends the review;
    // the question is not asked again.
    if (review.challenge && intent && confirmsApproval(text, true, intent)) await this.actions.submit(review.challenge)
    else review.finish('manual', 'The exact native decision was not confirmed. Review the request on screen.')
  }
}
