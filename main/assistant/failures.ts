/** The failure of every assistant operation. */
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
}

/** The service rejected the session's proof; a renewed one may do. */
export class VynAiSessionInvalidError extends VynAiUnavailableError {
  override readonly name = 'VynAiSessionInvalidError'

  constructor(code?: string, status?: number) {
    super('Vyn AI is reconnecting to your secure session.', true, code, status)
  }
}
