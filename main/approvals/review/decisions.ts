import { randomUUID } from 'node:crypto'
import { DecisionNotSentError, type NativeApprovalConnection } from '../connection.ts'
import type { ApprovalAttempt, ApprovalJournalStore } from '../journal.ts'
import type { ApprovalChallenge, CompletedReceipt } from '../records/records.ts'
import { matchesApprovalReceipt, sameApprovalIdentity } from '../records/same.ts'
import { type ActiveApprovalReview, completedText, NOT_ACTIVE, type ReviewMode, safeMessage } from './active-review.ts'

export interface DecisionOptions {
  source: { open(): Promise<NativeApprovalConnection> }
  assertEligible(mode: ReviewMode): void
  journal: Pick<ApprovalJournalStore, 'find' | 'put' | 'remove'>
}

const attemptOf = (challenge: ApprovalChallenge): ApprovalAttempt => ({
  key: randomUUID(),
  identity: challenge.identity,
  requestId: challenge.request.request_id,
  challengeId: challenge.challenge_id,
  actionId: challenge.action_id,
  actionLabel: challenge.action_label,
  reason: challenge.reason,
})

/**
 * Sends confirmed decisions and learns what became of them. A decision is on the disk before it is sent, and nothing but
 * its receipt settles one whose outcome isn't known.
 */
export class ApprovalDecisions {
  constructor(private readonly options: DecisionOptions) {}

  async submit(review: ActiveApprovalReview, challenge: ApprovalChallenge): Promise<void> {
    const { connection, state } = review
    if (!connection) throw new Error(NOT_ACTIVE)
    try {
      review.assertCurrent()
    } catch (failure) {
      return this.endUnsent(review, failure)
    }
    const attempt = attemptOf(challenge)
    review.attempt = attempt
    review.show('submitting', 'Submitting the confirmed decision to the native application.')
    try {
      await this.options.journal.put(attempt)
    } catch {
      const unsaved = new Error(
        'The decision could not be saved securely before submission. Review the request in the native application.',
      )
      return this.endUnsent(review, unsaved)
    }
    try {
      review.assertCurrent()
    } catch (failure) {
      return this.endUnsent(review, failure)
    }

    let receipt: CompletedReceipt
    try {
      receipt = await connection.decide(challenge, attempt.key)
    } catch (failure) {
      if (failure instanceof DecisionNotSentError) return this.endUnsent(review, failure)
      if (review.isRunning)
        review.finish(
          'uncertain',
          'The native decision response is uncertain. Check its receipt before taking another action.',
        )
      return
    }
    if (!matchesApprovalReceipt(attempt, receipt)) {
      if (review.isRunning)
        review.finish(
          'uncertain',
          'The native receipt did not match this decision. Check its receipt before continuing.',
        )
      return
    }
    review.receipt = receipt
    await this.forget(attempt)
    if (!review.isRunning) throw new Error(NOT_ACTIVE)
    state.nativeState = receipt.native_state
    if (review.voice) review.voice.speak('receipt', completedText(receipt), challenge.review_digest)
    else review.finish('completed', '')
  }

  /** Looks up what became of a decision. There is no other way out of "uncertain". */
  async reconcile(review: ActiveApprovalReview): Promise<void> {
    const { assertEligible, source } = this.options
    const { attempt, state } = review
    if (!attempt || !review.isUncertain) return
    assertEligible(state.mode)
    try {
      const connection = await source.open()
      if (!review.isUncertain) return
      assertEligible(state.mode)
      if (!sameApprovalIdentity(connection.capabilities.identity, attempt.identity))
        throw new Error(
          'This receipt belongs to the earlier native session. Check the request in the native application.',
        )
      const receipt = await connection.receipt(attempt.key)
      if (!review.isUncertain) return
      assertEligible(state.mode)
      if (receipt.outcome !== 'completed')
        throw new Error(
          'No completed native receipt is available yet. Check again or review the request in the native application.',
        )
      if (!matchesApprovalReceipt(attempt, receipt))
        throw new Error('The native receipt did not match this decision. Review the request in the native application.')
      review.receipt = receipt
      await this.forget(attempt)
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

  /**
   * The decision has certainly not left: nothing is to be looked up, and the request can be decided on again. A review
   * that meanwhile took the outcome for uncertain learns better.
   */
  private async endUnsent(review: ActiveApprovalReview, failure: unknown): Promise<void> {
    if (review.attempt) await this.forget(review.attempt)
    if (!review.isRunning && !review.isUncertain) throw failure
    review.attempt = null
    review.finish('manual', safeMessage(failure, 'Review this request in the native application.'))
  }

  /** An entry that stays is settled by the next look at its receipt. */
  private async forget({ key }: ApprovalAttempt): Promise<void> {
    await this.options.journal.remove(key).catch(() => undefined)
  }
}
