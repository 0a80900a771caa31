// When two records mean the same, and which receipt belongs to which decision.

import { isDeepStrictEqual } from 'node:util'
import { sha256 } from '../../core/index.ts'
import type { ApprovalAttempt } from '../journal.ts'
import type { ApprovalIdentity, ApprovalReceipt, ApprovalRequest, CompletedReceipt } from './records.ts'

export const sameApprovalIdentity = (left: ApprovalIdentity, right: ApprovalIdentity): boolean =>
  isDeepStrictEqual(left, right)

/** Whatever was shown is still so. A number is never the same as a text; the offered actions aren't compared. */
export const sameApprovalRequest = (left: ApprovalRequest, right: ApprovalRequest): boolean => {
  const shown = (request: ApprovalRequest) => [
    request.request_id,
    request.request_revision,
    request.request_digest,
    request.revision,
    request.document_digest,
    request.policy_digest,
    request.scope,
    request.summary,
  ]
  return isDeepStrictEqual(shown(left), shown(right))
}

/** What the receipt of a decision with this idempotency key must be called. */
export const nativeApprovalReceiptId = ({ actor, device, site }: ApprovalIdentity, key: string): string =>
  sha256(JSON.stringify({ actor, device, key, site }))

export const matchesApprovalReceipt = (
  attempt: ApprovalAttempt,
  receipt: ApprovalReceipt,
): receipt is CompletedReceipt =>
  receipt.outcome === 'completed' &&
  receipt.receipt_id === nativeApprovalReceiptId(attempt.identity, attempt.key) &&
  receipt.request_id === attempt.requestId &&
  receipt.action_id === attempt.actionId &&
  receipt.action_label === attempt.actionLabel &&
  receipt.reason === attempt.reason &&
  sameApprovalIdentity(receipt.identity, attempt.identity)
