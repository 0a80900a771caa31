/*
 * Talks to the approval methods of a site for one account and checks the answers before handing
 * them on. A source opens a connection, which first fetches the capabilities; their identity then
 * binds later answers. A decision runs from detail through prepare to decide, with the challenge
 * held against the review and the receipt against the challenge. Reads and preparations go through
 * request, which discards what arrives after a change of account, while decide goes round it so
 * that its answer is not lost.
 */
import { isDeepStrictEqual } from 'node:util'
import { MAX_APPROVAL_REASON_CHARACTERS } from '../../shared/approvals.ts'
import { desktopApiPath } from '../../shared/endpoint-policy.ts'
import { errorText } from '../core/index.ts'
import { type ApiClient, NotSentError, UnknownOutcomeError } from '../gateway/index.ts'
import { approvalPreferenceScope, type DesktopSession, SessionExpiredError } from '../identity/index.ts'
import {
  type ApprovalCapabilities,
  type ApprovalChallenge,
  type ApprovalDetail,
  type ApprovalIdentity,
  type ApprovalInboxPage,
  type ApprovalReceipt,
  approvalCapabilities,
  approvalChallenge,
  approvalDetail,
  approvalInbox,
  approvalReceipt,
  type CompletedReceipt,
  isInboxCursor,
} from './records/records.ts'
import { nativeApprovalReceiptId, sameApprovalIdentity, sameApprovalRequest } from './records/same.ts'
import { approvalDigest, approvalUuid, isWithin, unsupportedApprovalText } from './records/texts.ts'

export const approvalKinds = ['workflow', 'expense', 'leave', 'ai_action'] as const
type ApprovalKind = (typeof approvalKinds)[number]

const PAGE_SIZE = 20

type SiteClient = Pick<ApiClient, 'configure' | 'request'>

interface ApprovalSourceOptions {
  currentSession(): DesktopSession | null
  /** A client of its own for each connection; it must never ask a second route. */
  createClient(): SiteClient
  now(): number
  /** The site perhaps no longer knows the session. */
  refused(): void
}

/** It was refused here, there was no connection, or the site no longer knew who asked: it has certainly not been made. */
export class DecisionNotSentError extends Error {
  override readonly name = 'DecisionNotSentError'
}

/** The site has answered that it doesn't make the decision, and why. */
export class DecisionRefusedError extends Error {
  override readonly name = 'DecisionRefusedError'
}

/** Where approvals begin: each piece of work opens a connection for the session of that moment. */
export class NativeApprovalSource {
  constructor(private readonly options: ApprovalSourceOptions) {}

  async open(): Promise<NativeApprovalConnection> {
    const session = this.options.currentSession()
    const account = approvalPreferenceScope(session, this.options.now())
    if (!session || !account) throw new Error('Sign in to an Enterprise account to review native approvals.')
    const connection = new NativeApprovalConnection(session, account, this.options)
    // The connection is handed out only once its capabilities are there; a failure here rejects
    // open.
    await connection.establish()
    return connection
  }
}

/**
 * The approval methods of a site, for one account. It goes on with a renewed session; what arrives once another account,
 * or nobody, is signed in is discarded.
 */
export class NativeApprovalConnection {
  private readonly client: SiteClient
  /**
   * While this is null only the actor of an answer is checked; afterwards its whole identity must
   * match the one held here.
   */
  private offered: ApprovalCapabilities | null = null
  /**
   * Never set back: a connection once invalidated has to be replaced by a new one.
   */
  private invalidated = false

  constructor(
    private session: DesktopSession,
    private readonly account: string,
    private readonly options: ApprovalSourceOptions,
  ) {
    this.client = options.createClient()
    this.client.configure(session)
  }

  async establish(): Promise<void> {
    this.offered = await this.request('GET', 'approval_capabilities', {}, approvalCapabilities)
  }

  get capabilities(): ApprovalCapabilities {
    this.assertCurrent()
    if (!this.offered) throw new Error('Native approval access has not been established.')
    // A copy, so that a caller cannot alter the identity that later answers are compared with.
    return structuredClone(this.offered)
  }

  assertCurrent(): void {
    const { currentSession, now } = this.options
    // Names are compared, not session objects, which is why a renewed session passes.
    if (this.invalidated || approvalPreferenceScope(currentSession(), now()) !== this.account)
      throw new Error('The signed-in approval session changed. Review the current request again.')
  }

  invalidate(): void {
    this.invalidated = true
  }

  async inbox(kind: ApprovalKind, cursor = '0'): Promise<ApprovalInboxPage> {
    if (!approvalKinds.includes(kind) || !isInboxCursor(cursor)) throw new Error('That approval page is invalid.')
    return this.request('GET', 'approval_inbox', { kind, cursor, limit: PAGE_SIZE }, approvalInbox)
  }

  async detail(requestId: string): Promise<ApprovalDetail> {
    // After the colon the first three kinds take 1 to 190 characters without a line break,
    // ai_action exactly 64 lowercase hex digits. So leave:42 passes, while leave: and ai_action:42
    // are refused before anything is sent.
    if (!/^(?:(?:workflow|expense|leave):[^\r\n]{1,190}|ai_action:[0-9a-f]{64})$/.test(requestId))
      throw new Error('That approval request is invalid.')
    if (requestId.startsWith('ai_action:') && !this.capabilities.categories.ai_action)
      throw new Error('Document action approvals are unavailable on this native site.')
    const detail = await this.request('GET', 'approval_detail', { request_id: requestId }, approvalDetail)
    // A well-formed answer about another request would otherwise be reviewed in place of the one
    // asked for.
    if (detail.request_id !== requestId) throw new Error('The native approval returned a different request.')
    return detail
  }

  /** Has the site prepare exactly the decision that was reviewed; nothing is decided yet. */
  async prepare(reviewed: ApprovalDetail, actionId: string, reason: string): Promise<ApprovalChallenge> {
    const { decisions_available, identity } = this.capabilities
    // A detail read under one identity cannot be prepared through a connection that belongs to
    // another.
    if (!decisions_available || !sameApprovalIdentity(reviewed.identity, identity))
      throw new Error('Native approval decisions are unavailable for this session.')
    const action = reviewed.actions.find(({ id, available }) => id === actionId && available)
    // A blank reason passes only where the action does not require one.
    if (!action || !isUsableReason(reason, action.reason_required))
      throw new Error('Choose an available native action and its required reason.')
    const challenge = await this.request(
      'POST',
      'prepare_approval',
      {
        request_id: reviewed.request_id,
        action_id: approvalDigest(actionId),
        expected_revision: reviewed.revision,
        expected_digest: reviewed.document_digest,
        reason,
      },
      approvalChallenge,
    )
    const { request, action_id, action_label } = challenge
    const offered = request.actions.find(({ id, available }) => id === actionId && available)
    // The members of an action that must not change between review and confirmation, gathered in a
    // list so that one comparison covers them.
    const meaning = ({ voice_intent, reason_required, label }: typeof action) => [voice_intent, reason_required, label]
    // The site's own copy is held against what the person saw. If the label was Approve in the
    // review and is Approve and pay in the challenge, the comparison fails and no confirmation
    // follows. A challenge that has expired by the time it arrives is turned down too.
    const isAsReviewed =
      sameApprovalRequest(request, reviewed) &&
      offered !== undefined &&
      isDeepStrictEqual(meaning(offered), meaning(action)) &&
      action_id === actionId &&
      action_label === action.label &&
      challenge.reason === reason &&
      !this.hasExpired(challenge)
    if (!isAsReviewed)
      throw new Error('The native review changed before confirmation. Review the current request again.')
    return challenge
  }

  /**
   * Sends the decision, once. `DecisionNotSentError` says that it was certainly not made, `DecisionRefusedError` that the
   * site turned it down; after any other failure only the receipt of the key can tell whether it was made.
   */
  async decide(challenge: ApprovalChallenge, key: string): Promise<CompletedReceipt> {
    const { identity, challenge_id, reason, request, action_id, action_label } = challenge
    // Runs before anything is sent, so that a failure in it can be reported as certainly not sent.
    this.assertSendable(challenge, key)
    const members = { challenge_id, idempotency_key: key, reason }
    // Once this has been sent the decision may have been made. A receipt that does not match
    // therefore throws a plain error and neither of the two decision errors, and the outcome has
    // to be looked up under the same key.
    const receipt = this.readOwn(await this.sendDecision(members), approvalReceipt)
    if (
      receipt.outcome !== 'completed' ||
      receipt.receipt_id !== nativeApprovalReceiptId(identity, key) ||
      receipt.request_id !== request.request_id ||
      receipt.action_id !== action_id ||
      receipt.action_label !== action_label ||
      receipt.reason !== reason
    )
      throw new Error('The native decision outcome could not be confirmed. Check its receipt before trying again.')
    return receipt
  }

  async receipt(key: string): Promise<ApprovalReceipt> {
    const members = { idempotency_key: approvalUuid(key) }
    const receipt = await this.request('GET', 'approval_receipt', members, approvalReceipt)
    // A not_found answer is let through without comparing an id. Any other must carry the receipt
    // id derived from this identity and key.
    const isOwn =
      receipt.outcome === 'not_found' || receipt.receipt_id === nativeApprovalReceiptId(this.capabilities.identity, key)
    if (!isOwn) throw new Error('The native receipt belongs to another decision attempt.')
    return receipt
  }

  private assertSendable(challenge: ApprovalChallenge, key: string): void {
    try {
      // Reading capabilities also asserts the current account, so a change of account ends as
      // DecisionNotSentError just as an expired challenge does.
      if (!sameApprovalIdentity(challenge.identity, this.capabilities.identity) || this.hasExpired(challenge))
        throw new Error('The native approval confirmation expired or belongs to another session.')
      approvalUuid(challenge.challenge_id)
      approvalUuid(key)
    } catch (cause) {
      throw new DecisionNotSentError(errorText(cause), { cause })
    }
  }

  /** The answer counts whoever is signed in when it comes: it tells what became of the decision. */
  private async sendDecision(body: Record<string, unknown>): Promise<unknown> {
    try {
      // Uses ask and not request, whose second assertCurrent would throw the answer away if the
      // account changed during the wait.
      return await this.ask({ method: 'POST', path: desktopApiPath('decide_approval'), body })
    } catch (cause) {
      // Passed on unchanged, since here neither "not sent" nor "refused" could be claimed.
      if (cause instanceof UnknownOutcomeError) throw cause
      if (cause instanceof SessionExpiredError) throw new DecisionNotSentError(cause.message, { cause })
      if (cause instanceof NotSentError)
        throw new DecisionNotSentError(
          'The decision was not sent, since your workspace could not be reached. Check your connection, then review the request again.',
          { cause },
        )
      // Whatever remains counts as the site's refusal. A new kind of client error that leaves the
      // outcome open needs a branch of its own above this line.
      throw new DecisionRefusedError(errorText(cause), { cause })
    }
  }

  private async ask(request: Parameters<SiteClient['request']>[0]): Promise<unknown> {
    this.renew()
    try {
      return await this.client.request(request)
    } catch (failure) {
      // Reported here so that reads and decisions alike set it off; the error still goes on to the
      // caller.
      if (failure instanceof SessionExpiredError) this.options.refused()
      throw failure
    }
  }

  /** From now on with the newest record of the session: a renewal may have ended the token of the last. */
  private renew(): void {
    const session = this.options.currentSession()
    // With nobody signed in the last session stays configured, and an unchanged session object
    // needs no second configure.
    if (!session || session === this.session) return
    this.session = session
    this.client.configure(session)
  }

  private hasExpired({ expires_at }: ApprovalChallenge): boolean {
    // The moment of expiry itself counts as expired: a challenge that runs until 10:00:00.000 is
    // already refused at 10:00:00.000.
    return Date.parse(expires_at) <= this.options.now()
  }

  private async request<T extends { identity: ApprovalIdentity }>(
    method: 'GET' | 'POST',
    name: string,
    members: Record<string, unknown>,
    read: (answer: unknown) => T,
  ): Promise<T> {
    // Keeps a call for an account that is gone from being sent; the same check after the answer
    // catches a change during the wait.
    this.assertCurrent()
    const path = desktopApiPath(name)
    const answer = await this.ask(
      method === 'GET' ? { method, path, params: members } : { method, path, body: members },
    )
    this.assertCurrent()
    return this.readOwn(answer, read)
  }

  private readOwn<T extends { identity: ApprovalIdentity }>(answer: unknown, read: (answer: unknown) => T): T {
    const record = read(answer)
    const isOwn =
      record.identity.actor === this.session.user.id &&
      (!this.offered || sameApprovalIdentity(record.identity, this.offered.identity))
    if (!isOwn) {
      // An answer with a foreign identity ends the connection for good: later calls fail in
      // assertCurrent without reaching the site.
      this.invalidate()
      throw new Error('The native approval identity changed. Sign in again before continuing.')
    }
    return record
  }
}

/** Whether a person may give this reason for a decision. */
export const isUsableReason = (reason: unknown, required: boolean): reason is string =>
  typeof reason === 'string' &&
  isWithin(reason, MAX_APPROVAL_REASON_CHARACTERS) &&
  !unsupportedApprovalText(reason) &&
  !(required && reason.trim() === '')
