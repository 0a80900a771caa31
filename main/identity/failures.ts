// The messages are what the user reads in the end.

import type { FailureKind } from '../../shared/failures.ts'

export class SessionExpiredError extends Error {
  override readonly name = 'SessionExpiredError'
  readonly kind: FailureKind = 'refused'

  /**
   * `otherwise`: the failure that it is when the credential turns out to be good. A service that refuses one in its own
   * words leaves no doubt.
   */
  constructor(readonly otherwise?: Error) {
    super('Your Orvanta session has expired. Please sign in again.')
  }
}

export class PermissionDeniedError extends Error {
  override readonly name = 'PermissionDeniedError'
  readonly kind: FailureKind = 'refused'
  constructor(message = 'You do not have permission to view this data') {
    super(message)
  }
}
