import { randomUUID } from 'node:crypto'
import type { Clock, Log } from '../../core/index.ts'
import { DecisionNotSentError, DecisionRefusedError, type NativeApprovalConnection } from '../connection.ts'
import type { ApprovalAttempt, ApprovalJournalStore } from '../journal.ts'
import type { ApprovalChallenge, ApprovalReceipt, CompletedReceipt } from '../records/records.ts'
import { matchesApprovalReceipt, sameApprovalIdentity } from '../records/same.ts'
import { type ActiveApprovalReview, completedText, NOT_ACTIVE, type ReviewMode, safeMessage } from './active-review.ts'

export interface DecisionOptions {
  source: { open(): Promise<NativeApprovalConnection> }
  assertEligible(mode: ReviewMode): void
  journal: Pick<ApprovalJournalStore, 'find' | 'put' | 'remove'>
  clock: Clock
  log: Log
}

/**
 * How long after the end of its confirmation a decision without a receipt counts as not made: the clocks of the site and
 * of this computer may differ, and the site may be slow.
 */
const LATE_MS = 10 * 60_000

const UNCERTAIN = 'The native decision response is uncertain. Check its receipt before taking another action.'

const attemptOf = (challenge: ApprovalChallenge): ApprovalAttempt => ({
  key: randomUUID(),
  identity: challenge.identity,
  requestId: challenge.request.request_id,
  challengeId: challenge.challenge_id,
  actionId: challenge.action_id,
  actionLabel: challenge.action_label,
  reason: challenge.reason,
  expiresAt: challenge.expires_at,
  document: { doctype: challenge.request.summary.doctype, name: challenge.request.summary.name },
})

/**
 * Sends confirmed decisions and learns what became of them. A decision is on the disk before it is sent. There it stays
 * until its receipt is seen, or until it is certain that there will never be one.
 */
export class ApprovalDecisions {
  constructor(private readonly options: DecisionOptions) {}

  async submit(review: ActiveApprovalReview, challenge: ApprovalChallenge): Promise<void> {
    const { connection } = review
    if (!connection) throw new Error(NOT_ACTIVE)
    const attempt = attemptOf(challenge)
    try {
      review.assertCurrent()
      review.attempt = attempt
      // The person has decided: whoever turns to something else while it is saved has it sent all the same.
      review.isDeciding = true
      review.show('submitting', 'Submitting the confirmed decision to the native application.')
      await this.save(attempt)
      if (!review.isRunning) throw new Error(NOT_ACTIVE)
    } catch (failure) {
      return this.endUnsent(review, attempt, failure)
    }

    let receipt: CompletedReceipt
    try {
      receipt = await connection.decide(challenge, attempt.key)
    } catch (failure) {
      if (failure instanceof DecisionNotSentError) return this.endUnsent(review, attempt, failure)
      if (failure instanceof DecisionRefusedError) return this.endRefused(review, attempt, failure)
      this.endUncertain(review, UNCERTAIN)
      return
    }
    if (matchesApprovalReceipt(attempt, receipt)) await this.complete(review, attempt, receipt)
    else
      this.endUncertain(review, 'The native receipt did not match this decision. Check its receipt before continuing.')
  }

  /** Looks up what became of a decision. There is no other way out of "uncertain". */
  async reconcile(review: ActiveApprovalReview): Promise<void> {
    const { assertEligible } = this.options
    const { attempt, state } = review
    if (!attempt || !review.isUncertain) return
    assertEligible(state.mode)
    try {
      const receipt = await this.lookUp(review, attempt)
      if (!receipt) return
      review.receipt = receipt
      await this.forget(attempt)
      this.note(review, 'completed')
      if (!review.isUncertain) return
      assertEligible(state.mode)
      state.requestId = receipt.request_id
      state.summary = `Native receipt for ${receipt.request_id}.`
      review.finish('completed', '')
    } catch (failure) {
      if (!review.isUncertain) return
      review.show(
        'uncertain',
        state.requestId === ''
          ? 'The native receipt could not be verified in this session. Check the native application.'
          : safeMessage(failure, 'The native receipt could not be checked.'),
      )
    }
  }

  /** Null when the review has ended, with this or before it. */
  private async lookUp(review: ActiveApprovalReview, attempt: ApprovalAttempt): Promise<CompletedReceipt | null> {
    const { assertEligible, clock, source } = this.options
    const { mode } = review.state
    const isLate = clock.now() >= Date.parse(attempt.expiresAt) + LATE_MS
    const connection = await source.open()
    if (!review.isUncertain) return null
    assertEligible(mode)
    if (!sameApprovalIdentity(connection.capabilities.identity, attempt.identity)) {
      if (!isLate)
        throw new Error(
          'This receipt belongs to the earlier native session. Check the request in the native application.',
        )
      await this.giveUp(
        review,
        attempt,
        'This decision was sent before you last signed in, and its receipt can no longer be had. Check in the native application whether it was made.',
      )
      return null
    }
    const receipt = await connection.receipt(attempt.key)
    if (!review.isUncertain) return null
    assertEligible(mode)
    if (receipt.outcome !== 'completed') {
      if (!isLate)
        throw new Error(
          'No completed native receipt is available yet. Check again or review the request in the native application.',
        )
      await this.giveUp(review, attempt, 'This decision was not made. Review the request again to decide on it.')
      return null
    }
    if (!matchesApprovalReceipt(attempt, receipt))
      throw new Error('The native receipt did not match this decision. Review the request in the native application.')
    return receipt
  }

  private async giveUp(review: ActiveApprovalReview, attempt: ApprovalAttempt, message: string): Promise<void> {
    await this.forget(attempt)
    this.note(review, 'not found')
    if (!review.isUncertain) return
    const { state } = review
    const { document, requestId } = attempt
    state.requestId = requestId
    if (state.summary === '') state.summary = document ? `${document.doctype} ${document.name}.` : `${requestId}.`
    review.finish('manual', message)
  }

  private async save(attempt: ApprovalAttempt): Promise<void> {
    try {
      await this.options.journal.put(attempt)
    } catch (cause) {
      throw new Error(
        'The decision could not be saved securely before submission. Review the request in the native application.',
        { cause },
      )
    }
  }

  private async complete(
    review: ActiveApprovalReview,
    attempt: ApprovalAttempt,
    receipt: CompletedReceipt,
  ): Promise<void> {
    review.receipt = receipt
    await this.forget(attempt)
    this.note(review, 'completed')
    if (!review.isRunning) return
    // From here on whatever ends the review ends it at once.
    review.isDeciding = false
    review.state.nativeState = receipt.native_state
    if (review.voice && review.isCurrent)
      review.voice.speak('receipt', completedText(receipt), review.challenge?.review_digest ?? null)
    else review.finish('completed', '')
  }

  /**
   * The decision was certainly not made: nothing is to be looked up, and the request can be decided on again. A review
   * that meanwhile took the outcome for uncertain learns better.
   */
  private async endUnsent(review: ActiveApprovalReview, attempt: ApprovalAttempt, failure: unknown): Promise<void> {
    await this.forget(attempt)
    this.note(review, 'not sent')
    if (!review.isRunning && !review.isUncertain) throw failure
    review.attempt = null
    review.finish('manual', safeMessage(failure, 'Review this request in the native application.'))
  }

  /** The site's sentence is the outcome, unless there is a receipt in spite of it. */
  private async endRefused(
    review: ActiveApprovalReview,
    attempt: ApprovalAttempt,
    refusal: DecisionRefusedError,
  ): Promise<void> {
    let receipt: ApprovalReceipt | undefined
    try {
      receipt = await review.connection?.receipt(attempt.key)
    } catch {
      // Then a later look tells.
    }
    if (receipt?.outcome === 'completed' && matchesApprovalReceipt(attempt, receipt))
      return this.complete(review, attempt, receipt)
    if (receipt?.outcome !== 'not_found') {
      this.endUncertain(review, UNCERTAIN)
      return
    }
    await this.forget(attempt)
    this.note(review, 'refused')
    if (!review.isRunning) return
    review.attempt = null
    review.finish('manual', safeMessage(refusal, 'The native application refused this decision.'))
  }

  private endUncertain(review: ActiveApprovalReview, message: string): void {
    this.note(review, 'uncertain')
    if (review.isRunning) review.finish('uncertain', message)
  }

  /** An entry that stays is settled by the next look at its receipt. */
  private async forget({ key }: ApprovalAttempt): Promise<void> {
    await this.options.journal.remove(key).catch(() => undefined)
  }

  private note({ state }: ActiveApprovalReview, outcome: string): void {
    this.options.log('info', 'Native approval decision', { outcome, mode: state.mode })
  }
}
