/*
 * Lets a device list the requests that wait for its user and decide them in two steps.
 * prepare_approval compares what the caller reviewed with the request as it stands and files a
 * challenge; decide_approval uses that up, compares again, applies the choice and files a receipt.
 * Both are kept in maps that belong to one call of approvalMethods and are gone with it. The
 * requests themselves are read from `approvals` each time, and their ids and digests are computed
 * anew, so unchanged data must give the same hashes.
 */
import { createHash, randomUUID } from 'node:crypto'
import type { ApprovalKind, Approvals, Choice, Waiting } from '../../business/approvals.ts'
import type { Book } from '../../business/book.ts'
import { siteForbidden, siteInvalid, siteNotFound, siteStale } from '../../contract.ts'
import { inSeconds, timeText } from '../../secrets.ts'
import { type Call, method } from './common.ts'

const KINDS: ApprovalKind[] = ['workflow', 'expense', 'leave', 'ai_action']
const CONFIRMATION_SECONDS = 5 * 60

/**
 * Hashing the values as one JSON list keeps their borders: "ab", "c" and "a", "bc" differ. The
 * order of an object's members counts too, so the same facts in another order give another digest.
 */
const hash = (...values: unknown[]): string => createHash('sha256').update(JSON.stringify(values)).digest('hex')

/**
 * Site, user and device together. As ownerOf turns all of it into the owner's text, a challenge
 * prepared on one device cannot be used on another.
 */
const identityOf = ({ siteUrl, account, device }: Call) => ({
  site: new URL(siteUrl).hostname,
  actor: account.email,
  device: device.id,
  binding_digest: hash(device.record),
})

/**
 * An expense with id 12 becomes "expense:12"; the id of an ai_action is hashed instead.
 */
const requestId = ({ kind, id }: Waiting): string => `${kind}:${kind === 'ai_action' ? hash(id) : id}`
/**
 * The request is part of the hash, so the same label has another id in another request. Within one
 * request the labels must differ, since `chosen` takes the first match.
 */
const actionId = (waiting: Waiting, { label }: Choice): string => hash(requestId(waiting), label)

/**
 * Three digests cover different things: the document with its facts, the document plus the
 * proposed action, and the choices with whatever blocks them. A change of any of these shows in at
 * least one.
 */
const requestOf = (call: Call, waiting: Waiting) => {
  const { companyId, doctype, name, requester, revision, facts, proposal, choices } = waiting
  const company = call.book.company(companyId).name
  const document_digest = hash(doctype, name, revision, facts)
  return {
    request_id: requestId(waiting),
    request_revision: revision,
    request_digest: hash(document_digest, proposal),
    revision,
    document_digest,
    policy_digest: hash(
      doctype,
      choices.map(({ label, blocked }) => [label, blocked]),
    ),
    scope: { site: identityOf(call).site, company },
    summary: { doctype, name, requester, company, ...facts, ...(proposal && { document_action: proposal }) },
    actions: choices.map(choice => ({
      id: actionId(waiting, choice),
      label: choice.label,
      available: choice.blocked === undefined,
      unavailable_reason: choice.blocked ?? null,
      voice_intent: choice.intent,
      reason_required: choice.reasonRequired,
    })),
  }
}

interface Challenge {
  owner: string
  /**
   * In milliseconds, as it is compared with Date.now().
   */
  expires: number
  requestId: string
  actionId: string
  reason: string
  /** Of the request as it was when the decision was prepared. */
  digest: string
}

/** What a device may do with the requests that wait for its user. A decision is prepared first, and made once. */
export const approvalMethods = (book: Book, approvals: Approvals) => {
  const challenges = new Map<string, Challenge>()
  const receipts = new Map<string, Record<string, unknown>>()
  const ownerOf = (call: Call): string => JSON.stringify(identityOf(call))

  // Searches only what waits for this account, so a request of someone else and one already
  // decided get the same answer.
  const found = (call: Call, id: string): Waiting => {
    const waiting = approvals.waiting(call.account).find(one => requestId(one) === id)
    if (!waiting) throw siteNotFound('This request is no longer waiting for you')
    return waiting
  }
  // A blocked choice is listed in the request with its reason, but cannot be taken.
  const chosen = (waiting: Waiting, id: string): Choice => {
    const choice = waiting.choices.find(one => actionId(waiting, one) === id)
    if (!choice || choice.blocked !== undefined) throw siteForbidden('You cannot take this action')
    return choice
  }

  return {
    approval_capabilities: method(book, 'GET', call => ({
      schemaVersion: 1,
      identity: identityOf(call),
      decisions_available: true,
      categories: { workflow: true, expense: true, leave: true, ai_action: true },
      background_push: true,
      push: { event: 'orvanta_approval_inbox_changed', schema_version: 1, content_free: true },
      reconciliation: ['session', 'reconnect', 'manual_refresh', 'push'],
      urgency: 'not_available',
      queued_workflows: 'native_review_required',
      custom_transition_tasks: 'native_review_required',
    })),

    approval_inbox: method(book, 'GET', call => {
      const { args, account } = call
      const kind = args.needed('kind')
      if (!KINDS.includes(kind as ApprovalKind)) throw siteInvalid('kind is not valid')
      const start = args.number('cursor')
      // Cursor 20 with limit 10 gives the items 20 to 29, and "30" as the next cursor if there are
      // more than 30.
      const end = start + args.number('limit', 1, 50)
      args.end()
      const all = approvals.waiting(account).filter(one => one.kind === kind)
      return {
        identity: identityOf(call),
        items: all.slice(start, end).map(one => requestOf(call, one)),
        next_cursor: end < all.length ? String(end) : null,
        available: true,
      }
    }),

    approval_detail: method(book, 'GET', call => {
      const id = call.args.needed('request_id', 200)
      call.args.end()
      return { ...requestOf(call, found(call, id)), identity: identityOf(call) }
    }),

    prepare_approval: method(book, 'POST', call => {
      const { args } = call
      const waiting = found(call, args.needed('request_id', 200))
      const choice = chosen(waiting, args.needed('action_id'))
      const request = requestOf(call, waiting)
      // The caller sends back the revision and digest it was shown. If either differs, the user
      // decided on something that has changed since.
      const asReviewed =
        args.needed('expected_revision', 200) === request.revision &&
        args.needed('expected_digest') === request.document_digest
      if (!asReviewed) throw siteStale()
      const reason = args.exact('reason', 2000)
      args.end()
      if (choice.reasonRequired && reason.trim() === '') throw siteInvalid('A reason is required')
      const id = randomUUID()
      const expires = inSeconds(CONFIRMATION_SECONDS)
      const action_id = actionId(waiting, choice)
      // All three digests go in, so a new proposal or a newly blocked choice also voids the
      // prepared decision, not just an edited document.
      const digest = hash(request.request_digest, request.document_digest, request.policy_digest)
      const owner = ownerOf(call)
      challenges.set(id, { owner, expires, requestId: request.request_id, actionId: action_id, reason, digest })
      return {
        identity: identityOf(call),
        challenge_id: id,
        expires_at: timeText(expires),
        review_digest: hash(id, digest, action_id, reason),
        request,
        action_id,
        action_label: choice.label,
        reason,
      }
    }),

    decide_approval: method(book, 'POST', call => {
      const { args } = call
      const challengeId = args.needed('challenge_id')
      const key = args.needed('idempotency_key')
      const reason = args.exact('reason', 2000)
      args.end()
      const owner = ownerOf(call)
      const own = hash(owner, key)
      // Looked up before the challenge, because a repeated call finds its challenge used up. With
      // the same key it gets the first receipt and nothing is applied twice.
      const made = receipts.get(own)
      if (made) return made
      const challenge = challenges.get(challengeId)
      // Removed before it is checked, so a failed attempt uses it up as well and the decision has
      // to be prepared again.
      challenges.delete(challengeId)
      // The reason must be the very text that was prepared. A challenge is void from the
      // millisecond it expires.
      if (!challenge || challenge.owner !== owner || challenge.expires <= Date.now() || challenge.reason !== reason)
        throw siteInvalid('This confirmation is no longer valid')
      // Up to five minutes may have passed since the preparation, so the request must still be
      // waiting and the choice still be open.
      const waiting = found(call, challenge.requestId)
      const choice = chosen(waiting, challenge.actionId)
      const { request_digest, document_digest, policy_digest, revision } = requestOf(call, waiting)
      if (hash(request_digest, document_digest, policy_digest) !== challenge.digest) throw siteStale()
      const { site, actor, device } = identityOf(call)
      const receipt = {
        identity: identityOf(call),
        outcome: 'completed',
        receipt_id: createHash('sha256').update(JSON.stringify({ actor, device, key, site })).digest('hex'),
        request_id: challenge.requestId,
        action_id: challenge.actionId,
        action_label: choice.label,
        reason,
        revision,
        native_state: choice.state,
        docstatus: choice.docstatus,
      }
      choice.apply(reason, call.account)
      // Filed only after `apply` has returned. If that throws there is no receipt, and the same
      // key can serve another try with a new challenge.
      receipts.set(own, receipt)
      return receipt
    }),

    approval_receipt: method(book, 'GET', call => {
      const key = call.args.needed('idempotency_key')
      call.args.end()
      // Lets a device that lost the answer learn whether its decision was made. The key is looked
      // up under this owner, and an unknown one is a normal answer, not an error.
      return receipts.get(hash(ownerOf(call), key)) ?? { identity: identityOf(call), outcome: 'not_found' }
    }),
  }
}
