// The messages are what the user reads in the end.

import type { FailureKind } from '../../shared/failures.ts'

export class SessionExpiredError extends Error {
  override readonly name = 'SessionExpiredError'
  readonly kind: FailureKind = 'refused'
  constructor() {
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
