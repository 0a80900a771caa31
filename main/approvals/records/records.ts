// The answers of the site's approval methods. One failed check refuses the whole answer.

import { isPaymentAllocationAction } from '../../../shared/approvals.ts'
import { allDifferent, z } from '../../../shared/checks.ts'
import { documentAction } from './document-action.ts'
import { paymentPreview } from './payment-preview.ts'
import { digest, NOT_VERIFIED, readApproval, text, textOrEmpty, utcTime, uuid } from './texts.ts'

/**
 * Members beyond these four are dropped on reading, so they can't make two identities differ when
 * they are compared.
 */
const identity = z.object({
  site: text(255),
  /** The signed-in user's id on the site. */
  actor: text(255),
  device: text(),
  binding_digest: digest,
})

export type ApprovalIdentity = z.output<typeof identity>
export const approvalIdentity = (value: unknown): ApprovalIdentity => readApproval(identity, value)

const action = z.object({
  id: digest,
  label: text(240),
  available: z.boolean(),
  unavailable_reason: text(500).nullable(),
  voice_intent: z.enum(['approve', 'reject']).nullable(),
  reason_required: z.boolean(),
})

export type ApprovalAction = z.output<typeof action>

/**
 * These facts may be missing from a summary, and an empty text is accepted.
 */
const detail = textOrEmpty(255).optional()
/** A decimal text is kept as it was written: a number could not hold every amount. */
const amount = z
  .union([
    z.number(),
    z
      .string()
      .max(40)
      .regex(/^-?\d+(?:\.\d+)?$/),
  ])
  .optional()

/** The part of a request that is checked first: an answer that fails here is refused with another sentence. */
const requestHead = z.object({
  scope: z.object({ site: text(255), company: textOrEmpty(255).nullable() }),
  summary: z.object({
    doctype: text(140),
    name: text(),
    requester: text(255),
    company: detail,
    employee_name: detail,
    currency: detail,
    leave_type: detail,
    from_date: detail,
    to_date: detail,
    total_claimed_amount: amount,
    total_sanctioned_amount: amount,
    grand_total: amount,
    total_leave_days: amount,
    is_paid: z.union([z.boolean(), z.literal(0), z.literal(1)]).optional(),
    document_action: z.unknown().optional(),
  }),
  actions: z
    .array(action)
    .max(30)
    .refine(actions => allDifferent(actions.map(({ id }) => id))),
  request_id: text().regex(/^(?:(?:workflow|expense|leave):.+|ai_action:[0-9a-f]{64})$/),
})

/**
 * Read apart from the head and after it, so a fault here is reported only when the head and the
 * proposed action have passed.
 */
const requestVersion = z.object({
  request_revision: text(),
  request_digest: digest,
  revision: text(),
  document_digest: digest,
  policy_digest: digest,
})

/**
 * Reads a request in stages: the head, then the proposed action if there is one, then the version
 * members. The result is put together from checked parts alone, so unknown members of the answer
 * don't reach the caller.
 */
export const approvalRequest = (value: unknown) => {
  const { scope, summary: given, actions, request_id } = readApproval(requestHead, value)
  const { document_action: proposed, ...facts } = given
  const isProposal = request_id.startsWith('ai_action:')
  // The mere presence of the member is refused, even with null, so that an ordinary request can't
  // carry a proposal that nobody would read.
  if (!isProposal && 'document_action' in given) throw new Error(NOT_VERIFIED)
  // The prefix of the id decides, not the member: an `ai_action:` request without a document
  // action fails in `documentAction`.
  const change = isProposal ? documentAction(proposed) : undefined
  if (change) {
    const isPayment = facts.doctype === 'Payment Entry' || facts.doctype === 'Journal Entry'
    // Holds in both directions: a payment action on a Sales Invoice is refused, and so is any
    // other action on a Payment Entry or Journal Entry.
    if (isPaymentAllocationAction(change.action) !== isPayment) throw new Error(NOT_VERIFIED)
    // Returns nothing and throws when the amounts don't balance.
    if (isPayment) paymentPreview(change, facts.doctype, facts.currency)
  }
  return {
    request_id,
    ...readApproval(requestVersion, value),
    scope,
    summary: { ...facts, ...(change && { document_action: change }) },
    actions,
  }
}

export type ApprovalRequest = ReturnType<typeof approvalRequest>

/** Requests of another site than the answer's own are refused. */
const requestOf = (value: unknown, { site }: ApprovalIdentity): ApprovalRequest => {
  const request = approvalRequest(value)
  if (request.scope.site !== site) throw new Error(NOT_VERIFIED)
  return request
}

export type ApprovalDetail = ApprovalRequest & { identity: ApprovalIdentity }

/**
 * The identity stands beside the request's own members in one flat object. Reading the request
 * drops it as unknown, so it is added again at the end.
 */
export const approvalDetail = (value: unknown): ApprovalDetail => {
  const { identity: owner } = readApproval(z.object({ identity }), value)
  return { ...requestOf(value, owner), identity: owner }
}

/**
 * Only these exact values are accepted, so a push that announces content or another schema version
 * is refused.
 */
const push = z.object({
  event: z.literal('orvanta_approval_inbox_changed'),
  schema_version: z.literal(1),
  content_free: z.literal(true),
})

const capabilities = z.object({
  schemaVersion: z.literal(1),
  identity,
  decisions_available: z.boolean(),
  categories: z.object({
    workflow: z.boolean(),
    expense: z.boolean(),
    leave: z.boolean(),
    ai_action: z.boolean().default(false),
  }),
  background_push: z.boolean(),
  reconciliation: z.array(z.enum(['session', 'reconnect', 'manual_refresh', 'push'])),
  urgency: z.literal('not_available'),
  queued_workflows: z.literal('native_review_required'),
  custom_transition_tasks: z.literal('native_review_required'),
})

export type ApprovalCapabilities = z.output<typeof capabilities> & { push?: z.output<typeof push> }

/**
 * `push` is read only when the site claims background push. Otherwise it is dropped unread, and
 * even a malformed one does no harm to the rest of the answer.
 */
export const approvalCapabilities = (value: unknown): ApprovalCapabilities => {
  const read = readApproval(capabilities, value)
  if (!read.background_push) return read
  // The two statements of the site must agree before the push description is read.
  if (!read.reconciliation.includes('push')) throw new Error(NOT_VERIFIED)
  return { ...read, ...readApproval(z.object({ push }), value) }
}

const MAX_INBOX_CURSOR = 10_000
/**
 * The pattern comes first because `Number('')` is 0 and would pass the range check. "10000" is
 * accepted, "10001" and "" are not.
 */
export const isInboxCursor = (value: string): boolean => /^\d{1,5}$/.test(value) && Number(value) <= MAX_INBOX_CURSOR

/**
 * Items stay unknown here, since each of them must be read together with the identity of the page.
 */
const inboxPage = z.object({
  identity,
  items: z.array(z.unknown()).max(50),
  next_cursor: z.string().refine(isInboxCursor).nullable(),
  available: z.boolean().optional(),
  use_workflow: z.unknown().optional(),
})

/**
 * Reads a page and checks its items against the page's own identity. One item that fails refuses
 * the page, so a caller never gets a shortened list.
 */
export const approvalInbox = (value: unknown) => {
  const { identity: owner, items, next_cursor, available, use_workflow } = readApproval(inboxPage, value)
  const usesWorkflow = use_workflow === true
  // `available` may be missing only when `use_workflow` is exactly true, and it then counts as
  // false. Another value of `use_workflow` is treated as if it were absent.
  if (available === undefined && !usesWorkflow) throw new Error(NOT_VERIFIED)
  return {
    identity: owner,
    items: items.map(item => requestOf(item, owner)),
    next_cursor,
    available: available ?? false,
    ...(usesWorkflow && { use_workflow: true as const }),
  }
}

export type ApprovalInboxPage = ReturnType<typeof approvalInbox>

/**
 * Both the time limit and the digest are required; `request` is left unread for the second step.
 */
const challenge = z.object({
  identity,
  challenge_id: uuid,
  expires_at: utcTime,
  review_digest: digest,
  request: z.unknown(),
  action_id: digest,
  action_label: text(240),
  reason: textOrEmpty(2_000),
})

/** A prepared decision that the person still has to confirm. */
export type ApprovalChallenge = Omit<z.output<typeof challenge>, 'request'> & { request: ApprovalRequest }

export const approvalChallenge = (value: unknown): ApprovalChallenge => {
  const read = readApproval(challenge, value)
  // The raw request is replaced by the checked one, which must belong to the site of the
  // challenge.
  return { ...read, request: requestOf(read.request, read.identity) }
}

/**
 * `outcome` picks the shape. A `not_found` receipt keeps only the identity, so details must not be
 * used before the outcome is known to be `completed`.
 */
const receipt = z.discriminatedUnion('outcome', [
  z.object({ identity, outcome: z.literal('not_found') }),
  z.object({
    identity,
    outcome: z.literal('completed'),
    receipt_id: digest,
    request_id: text(),
    action_id: digest,
    action_label: text(240),
    reason: textOrEmpty(2_000),
    revision: text(),
    /** The document's workflow state after the decision. */
    native_state: text(),
    docstatus: z.literal([0, 1, 2]),
  }),
])

/** What became of a decision. */
export type ApprovalReceipt = z.output<typeof receipt>
export type CompletedReceipt = Extract<ApprovalReceipt, { outcome: 'completed' }>

/**
 * Checks the form alone. Whether a receipt belongs to a certain decision is for
 * `matchesApprovalReceipt` to say.
 */
export const approvalReceipt = (value: unknown): ApprovalReceipt => readApproval(receipt, value)
