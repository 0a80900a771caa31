// The messages are what the user reads in the end, and the screens decide by their words: keep them as they are.

export class SessionExpiredError extends Error {
  override readonly name = 'SessionExpiredError'
  constructor() {
    super('Your Orvanta session has expired. Please sign in again.')
  }
}

export class PermissionDeniedError extends Error {
  override readonly name = 'PermissionDeniedError'
  constructor(message = 'You do not have permission to view this data') {
    super(message)
  }
}
