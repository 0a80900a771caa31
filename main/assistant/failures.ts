import type { VynAiConnectionFailureCode } from '../../shared/assistant/index.ts'
import type { FailureKind } from '../../shared/failures.ts'

/** The failure of every assistant operation. Its message is written for the user. */
export class VynAiUnavailableError extends Error {
  override readonly name: string = 'VynAiUnavailableError'

  /**
   * @param retrySameToken Whether the request may be repeated safely under the same idempotency key.
   * @param code The service's own code. It is never shown.
   * @param status The HTTP status of a definite refusal.
   */
  constructor(
    message: string,
    readonly retrySameToken = false,
    readonly code?: string,
    readonly status?: number,
  ) {
    super(message)
  }

  get kind(): FailureKind | undefined {
    if (this.status === 404) return 'gone'
    return this.status === 403 ? 'refused' : undefined
  }
}

/** The service rejected the session's proof; a renewed one may do. */
export class VynAiSessionInvalidError extends VynAiUnavailableError {
  override readonly name = 'VynAiSessionInvalidError'

  /** `otherwise`: the failure that it is when the proof turns out to be good. */
  constructor(readonly otherwise?: VynAiUnavailableError) {
    super('Vyn AI is reconnecting to your secure session.', true)
  }
}

const connectionFailures: Record<VynAiConnectionFailureCode, string> = {
  IMAP_AUTH_FAILED: 'The incoming mail server did not accept this username and password.',
  SMTP_AUTH_FAILED: 'The outgoing mail server did not accept this username and password.',
  IMAP_CONNECT_FAILED: 'Vyn could not reach the incoming mail server.',
  SMTP_CONNECT_FAILED: 'Vyn could not reach the outgoing mail server.',
}

/** What to say when the service gives no reason of its own. */
export const vynAiConnectionFailureFallback = (code: VynAiConnectionFailureCode): string => connectionFailures[code]

/** A mail server refused the account that the user entered. */
export class VynAiConnectionVerificationError extends VynAiUnavailableError {
  override readonly name = 'VynAiConnectionVerificationError'

  constructor(
    override readonly code: VynAiConnectionFailureCode,
    message: string,
  ) {
    super(message, false, code)
  }
}

/** The service's code when Developer Mode wants a more recent sign-in at the workspace. */
export const VYN_AI_ASSERTION_STALE = 'ENTERPRISE_ASSERTION_STALE'
export const DEVELOPER_MODE_NEEDS_SIGN_IN =
  'Developer Mode needs a fresh sign-in from your ERPNext site. Sign out and back in, then send again.'
