/*
 * Takes one approval request at a time from its first load to the end of its review, on screen or
 * by voice. Starting a review opens a connection, looks in the journal for an unsettled earlier
 * decision, and only then loads the details. A manual review then waits for a choice, which yields
 * a challenge, and for a confirmation, which hands that challenge to the decisions; a voice review
 * goes to its spoken part instead. Every wait is followed by a check that the review still holds,
 * because it can be ended meanwhile. Screens address a review by its view id, so calls for an
 * earlier one have no effect or fail.
 */
import { randomUUID } from 'node:crypto'
import type { ApprovalReviewPhase, ApprovalReviewState } from '../../../shared/approvals.ts'
import { withoutHiddenCharacters } from '../../../shared/assistant/index.ts'
import { isUsableReason } from '../connection.ts'
import type { NativeDocument } from '../native-document.ts'
import type { ApprovalDetail } from '../records/records.ts'
import { sameApprovalIdentity, sameApprovalRequest } from '../records/same.ts'
import { automaticApprovalAvailable } from '../words/automatic.ts'
import { voiceActions } from '../words/spoken-grammar.ts'
import { nativeApprovalSummary } from '../words/summary.ts'
import {
  ActiveApprovalReview,
  type AutomaticPromptHandoff,
  type ReviewMode,
  type ReviewSurroundings,
} from './active-review.ts'
import { ApprovalDecisions, type DecisionOptions } from './decisions.ts'
import { SpokenReview, type SpokenReviewOptions } from './spoken-review.ts'

export interface ReviewOptions extends ReviewSurroundings, DecisionOptions, SpokenReviewOptions {
  /** The signed-in site's address; empty without a session. */
  sourceOrigin(): string
}

interface ReviewStart {
  mode: ReviewMode
  /** Only to settle an earlier decision: the screens don't learn which request it was until its receipt says so. */
  recoveryOnly?: boolean
  automatic?: AutomaticPromptHandoff
}

const ENDED = 'Approval review ended because the window, screen or signed-in session changed.'
const NOT_CURRENT = 'Open the current request and review it before confirming.'

/** The one review that may be open: from the first read of a request to the receipt of the decision on it. */
export class ApprovalReviewCoordinator {
  /**
   * Stays set after the review has ended, so that its last state can still be read and an
   * uncertain decision looked up. Only the next start replaces it, and only a session change
   * empties it.
   */
  private active: ActiveApprovalReview | null = null
  /** The spoken part of the active review. */
  private spoken: SpokenReview | null = null
  private readonly decisions: ApprovalDecisions

  constructor(private readonly options: ReviewOptions) {
    this.decisions = new ApprovalDecisions(options)
  }

  current(): ApprovalReviewState | null {
    // A copy, so that callers can't alter the state that the review goes on changing.
    return this.active && structuredClone(this.active.state)
  }

  get isOpen(): boolean {
    return this.active?.isRunning === true
  }

  assertFree(): void {
    if (this.isOpen) throw new Error('Finish the current approval review first.')
  }

  /** What the last review was about: a request that has been decided on is no longer listed. */
  documentOf(requestId: string): NativeDocument | undefined {
    // The details are missing when an earlier decision ended the review before they were loaded;
    // then the document saved with the attempt serves. A recovery keeps an empty request id until
    // it is settled, so it isn't found by the real one.
    const { attempt, detail, state } = this.active ?? {}
    return state?.requestId === requestId ? (detail?.summary ?? attempt?.document) : undefined
  }

  /** The key of the decision that is on its way. */
  get deciding(): string | null {
    return this.active?.isDeciding ? (this.active.attempt?.key ?? null) : null
  }

  /** Resolves once the review waits for the person or has ended; what ended it stands in its state. */
  async start(requestId: string, { mode, recoveryOnly = false, automatic }: ReviewStart): Promise<void> {
    // These three checks fail towards the caller and leave the previous review in place. Failures
    // after them end the new review and show in its state.
    this.assertFree()
    this.options.assertEligible(mode)
    automatic?.assertCurrent()
    const state: ApprovalReviewState = {
      viewId: randomUUID(),
      requestId: recoveryOnly ? '' : requestId,
      phase: 'connecting',
      mode,
      summary: '',
      actions: [],
      message: 'Loading the current native request.',
    }
    const review: ActiveApprovalReview = new ActiveApprovalReview(
      this.options,
      state,
      automatic,
      () => this.active === review,
    )
    const spoken =
      mode === 'voice'
        ? new SpokenReview(review, this.options, {
            submit: challenge => this.decisions.submit(review, challenge),
            invalidate: () => this.invalidate(),
          })
        : null
    review.voice = spoken
    this.spoken = spoken
    // Must come before the opening: until then the review isn't the latest, doesn't count as
    // running, and its first check would fail.
    this.active = review
    review.publish()
    await review.orManual('This request requires review in the native application.', () =>
      this.open(review, spoken, { requestId, recoveryOnly }),
    )
  }

  /** Has the site prepare the chosen action; the person confirms it afterwards. */
  async prepareManual(viewId: string, choiceId: string, reason: string): Promise<void> {
    // Showing "preparing" below leaves this phase at once, so a second choice made while the site
    // is still working is rejected.
    const review = this.manualReview(viewId, 'reviewing')
    review.assertCurrent()
    const { connection, detail, state } = review
    // An unknown choice id maps to undefined and so matches no action. A wrong choice or an
    // unusable reason fails here and leaves the review open for another try, while a failure
    // during preparation ends it.
    const action = detail?.actions.find(({ id, available }) => available && id === review.manualChoices.get(choiceId))
    if (!connection || !detail || !action || !isUsableReason(reason, action.reason_required))
      throw new Error('Choose a current action and provide its required reason.')
    Object.assign(state, { actionLabel: action.label, reason })
    review.show('preparing', 'Checking the current document and preparing your decision.')
    await review.orManual('The document changed or could not be checked. Start a fresh review.', async () => {
      const challenge = await connection.prepare(detail, action.id, reason)
      review.assertCurrent()
      review.challenge = challenge
      state.confirmationId = randomUUID()
      // If the challenge expires at 12:05:00 and it is 12:03:00 now, the timer runs for 120,000 ms
      // and then ends the review as "manual".
      review.endAt(Date.parse(challenge.expires_at), 'This confirmation expired. Open a fresh review before deciding.')
      const after = state.documentAction?.changes.length ? ' after reviewing all the changes below' : ''
      review.show('confirming', `Confirm this exact action and reason${after}.`)
    })
  }

  async confirmManual(viewId: string, confirmationId: string): Promise<void> {
    const review = this.manualReview(viewId, 'confirming')
    if (!review.challenge || review.state.confirmationId !== confirmationId)
      throw new Error('Use the confirmation shown in the current review.')
    // Makes the confirmation usable once: a repeated click no longer finds its id.
    delete review.state.confirmationId
    // Without this the expiry timer could end the review as "manual" while the decision is on its
    // way.
    review.keepOpen()
    await this.decisions.submit(review, review.challenge)
  }

  sendAudio(viewId: string, listenId: string, pcm: unknown): void {
    if (this.active?.state.viewId === viewId) this.spoken?.sendAudio(listenId, pcm)
  }

  playbackDrained(viewId: string, segmentId: string): void {
    if (this.active?.state.viewId === viewId) this.spoken?.playbackDrained(segmentId)
  }

  async reconcile(viewId: string): Promise<void> {
    if (this.active?.state.viewId === viewId) await this.decisions.reconcile(this.active)
  }

  dismiss(viewId: string): void {
    const { active } = this
    // A finished review can still be dismissed, which turns its result into "closed"; doing so
    // twice changes nothing. While a decision is on its way only the voice stops, so that the
    // outcome can still be shown.
    if (active?.state.viewId !== viewId || active.state.phase === 'closed') return
    if (active.isDeciding) active.silence()
    else active.finish('closed', 'Approval review closed.')
  }

  /** What the review was started under doesn't hold any more. How a decision ended is told nevertheless. */
  invalidate(): void {
    const { active } = this
    if (!active?.isRunning) return
    // With a receipt, finishing puts the text of the completed decision in place of this message.
    if (active.isDeciding) active.silence()
    else active.finish(active.receipt ? 'completed' : 'closed', ENDED)
  }

  invalidateAutomatic(): void {
    if (this.active?.automatic && this.isOpen) this.invalidate()
  }

  /** Another account is signed in, or nobody: what it was about is none of their business. */
  sessionChanged(): void {
    // Unlike the other ways to end a review, this one doesn't wait for a decision on its way. It
    // finishes before the field is emptied, so the screens still hear of the closing; work that
    // resumes later finds its review no longer running.
    if (this.active && this.active.state.phase !== 'closed') this.active.finish('closed', ENDED)
    this.active = null
    this.spoken = null
  }

  private manualReview(viewId: string, phase: ApprovalReviewPhase): ActiveApprovalReview {
    const { active } = this
    const { state } = active ?? {}
    if (!active || state?.viewId !== viewId || state.mode !== 'manual' || state.phase !== phase)
      throw new Error(NOT_CURRENT)
    return active
  }

  private async open(
    review: ActiveApprovalReview,
    spoken: SpokenReview | null,
    { requestId, recoveryOnly }: { requestId: string; recoveryOnly: boolean },
  ): Promise<void> {
    const { journal, source, sourceOrigin } = this.options
    const { automatic, state } = review
    const connection = await source.open()
    review.assertCurrent()
    review.connection = connection
    const { identity, decisions_available } = connection.capabilities
    if (automatic && !sameApprovalIdentity(identity, automatic.identity))
      throw new Error('The native approval identity changed. Refresh the current inbox.')

    // Comes before the details are loaded, so that a request whose earlier decision is unsettled
    // can't be decided on a second time.
    const attempt = await journal.find(identity, requestId)
    review.assertCurrent()
    if (attempt) {
      // Looking up the receipt later needs both this attempt and the phase "uncertain".
      review.attempt = attempt
      review.finish(
        'uncertain',
        'A previous decision needs its native receipt checked before this request can be reviewed again.',
      )
      return
    }
    if (recoveryOnly) {
      review.finish('manual', 'No saved native decision needs recovery. Refresh the current native inbox.')
      return
    }

    const detail = await connection.detail(requestId)
    review.assertCurrent()
    // The person was prompted for the request as it was then; if it has changed since, it isn't
    // reviewed under that prompt.
    if (automatic && !(sameApprovalRequest(detail, automatic.request) && automaticApprovalAvailable(detail)))
      throw new Error(
        'This native request changed after its automatic prompt. Refresh the inbox or review it in the native application.',
      )
    this.describe(review, detail)
    // Returns with the review still running, to wait for a choice. If the only two actions are
    // both unavailable, a manual review falls through to the next condition and ends there, as it
    // has no spoken part.
    if (state.mode === 'manual' && decisions_available && detail.actions.some(({ available }) => available)) {
      review.show(
        'reviewing',
        'Review the complete request, choose an action, and provide any required reason. You will confirm the decision separately.',
      )
      return
    }
    if (!spoken || !decisions_available || voiceActions(detail.actions).length === 0) {
      review.finish('manual', 'Review this request and its configured actions in the native application.')
      return
    }
    await spoken.begin(detail, sourceOrigin())
  }

  /** What the screens learn of the request. */
  private describe(review: ActiveApprovalReview, detail: ApprovalDetail): void {
    const { manualChoices, state } = review
    review.detail = detail
    state.summary = withoutHiddenCharacters(nativeApprovalSummary(detail))
    if (detail.summary.document_action) state.documentAction = structuredClone(detail.summary.document_action)
    state.actions = detail.actions.map(action => {
      const { label, voice_intent: voiceIntent, available } = action
      if (state.mode !== 'manual') return { label, voiceIntent, available }
      // The screens get a random id for each choice, and the map leads back to the site's own
      // action id.
      const choiceId = randomUUID()
      manualChoices.set(choiceId, action.id)
      const { reason_required: reasonRequired, unavailable_reason: unavailableReason } = action
      return { label, voiceIntent, available, choiceId, reasonRequired, unavailableReason }
    })
  }
}
