// What a review shows and says of a request.

import { isPaymentAllocationAction, nativeDocumentActionLabels, type VoiceIntent } from '../../../shared/approvals.ts'
import type { ApprovalChallenge, ApprovalRequest } from '../records/records.ts'

/** The longest text that a review has read aloud, in UTF-8. */
const MAX_APPROVAL_SPEECH_BYTES = 2_200

export const isSpeakable = (text: string): boolean => Buffer.byteLength(text) <= MAX_APPROVAL_SPEECH_BYTES

/** Who asks: in their own name where the request has one. */
export const requesterOf = ({ summary }: Pick<ApprovalRequest, 'summary'>): string =>
  summary.document_action ? summary.requester : summary.employee_name || summary.requester

/** Amounts stay as they were received; only a number has to be written out. */
const written = (value: string | number): string =>
  typeof value === 'string' ? value : value.toLocaleString('en-US', { useGrouping: false, maximumFractionDigits: 20 })

export const nativeApprovalSummary = (request: Pick<ApprovalRequest, 'scope' | 'summary'>): string => {
  const { scope, summary } = request
  const { document_action: change, is_paid: paid } = summary
  const sentence = (start: string, value: string | number | null | undefined, end = '') =>
    value === undefined || value === null || value === '' ? '' : `${start}${written(value)}${end}.`
  const currency = summary.currency ? ` ${summary.currency}` : ''
  const period = summary.from_date && summary.to_date ? `${summary.from_date} to ${summary.to_date}` : summary.from_date
  const sentences = [
    `${summary.doctype} ${summary.name}.`,
    `Requested by ${requesterOf(request)}.`,
    `Site: ${scope.site}.`,
    sentence('Company: ', scope.company),
    sentence('Claimed amount: ', summary.total_claimed_amount, currency),
    sentence('Existing sanctioned amount: ', summary.total_sanctioned_amount, currency),
    sentence(change ? 'Current total: ' : 'Total: ', summary.grand_total, currency),
    paid === undefined ? '' : paid ? 'Marked paid.' : 'Not marked paid.',
    sentence('Leave type: ', summary.leave_type),
    sentence('From ', period),
    sentence('', summary.total_leave_days, ' leave days'),
  ]
  if (change) {
    const what = isPaymentAllocationAction(change.action) ? 'allocation details' : 'proposed field changes'
    sentences.push(
      `${nativeDocumentActionLabels[change.action]}. ${change.changes.length} ${what}. Review the complete changes on screen.`,
    )
  }
  return sentences.filter(Boolean).join(' ')
}

/** The prepared decision as it is read back before it counts. The reason stays exactly as it was given. */
export const approvalReadback = ({ request, action_label, reason }: ApprovalChallenge, intent: VoiceIntent): string => {
  const given = reason === '' ? 'No reason was provided.' : `Reason: ${reason}`
  const word = intent === 'approve' ? 'approval' : 'rejection'
  return `${nativeApprovalSummary(request)} Native action: ${action_label}. ${given} Say confirm ${word} to submit this decision.`
}
