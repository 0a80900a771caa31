// The messages are what the user reads in the end.

import type { FailureKind } from '../../shared/failures.ts'

/** What a business that answers like this means for the screens. `isOwn`: its own service has answered. */
export const kindOfAnswer = (status: number | undefined, isOwn: boolean): FailureKind => {
  if (!isOwn || (status ?? 0) > 500) return 'unavailable'
  return status === 404 ? 'gone' : 'declined'
}

export class VynRequestError extends Error {
  override readonly name = 'VynRequestError'
  constructor(
    message: string,
    readonly status?: number,
    readonly code?: string,
    readonly kind: FailureKind = 'declined',
  ) {
    super(message)
  }
}

export class VynCapabilityError extends Error {
  override readonly name = 'VynCapabilityError'
  readonly code = 'VYN_CAPABILITY_UNAVAILABLE'
  readonly kind: FailureKind = 'unsupported'
  constructor(
    readonly operation: string,
    reason?: string,
  ) {
    super(`Vyn does not support ${operation} in Orvanta Desktop${reason ? `: ${reason}` : '.'}`)
  }
}

/** Nothing readable came back from a site: what it was asked to do may have been done or not. */
export class UnknownOutcomeError extends Error {
  override readonly name = 'UnknownOutcomeError'
  constructor(
    message: string,
    readonly kind: FailureKind = 'unavailable',
  ) {
    super(message)
  }
}

/** There was no connection to the site: it has heard nothing of what it was to do. */
export class NotSentError extends Error {
  override readonly name = 'NotSentError'
  readonly kind: FailureKind = 'unavailable'
}

/** A site turned down the first route of a method in a way that its second route may not. Stays inside the client. */
export class RouteRejection extends Error {
  override readonly name = 'RouteRejection'
  constructor(override readonly cause: Error) {
    super(cause.message)
  }
}
