// The messages are what the user reads in the end, and the screens decide by their words: keep them as they are.

export class VynRequestError extends Error {
  override readonly name = 'VynRequestError'
  constructor(
    message: string,
    readonly status?: number,
    readonly code?: string,
  ) {
    super(message)
  }
}

export class VynCapabilityError extends Error {
  override readonly name = 'VynCapabilityError'
  readonly code = 'VYN_CAPABILITY_UNAVAILABLE'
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
}

/** A site turned down the first route of a method in a way that its second route may not. Stays inside the client. */
export class RouteRejection extends Error {
  override readonly name = 'RouteRejection'
  constructor(override readonly cause: Error) {
    super(cause.message)
  }
}
