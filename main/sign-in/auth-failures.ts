/** What failed at the Vyn POS service, in a sentence for the user. */
export class VynApiError extends Error {
  override readonly name = 'VynApiError'
  readonly code: string | undefined
  readonly statusCode: number | undefined
  readonly retryAfterMs: number | undefined
  private readonly fromService: boolean

  constructor(
    message: string,
    details: { code?: string; statusCode?: number; retryAfterMs?: number; fromService?: boolean } = {},
  ) {
    super(message)
    this.code = details.code
    this.statusCode = details.statusCode
    this.retryAfterMs = details.retryAfterMs
    this.fromService = details.fromService === true
  }

  /** The service itself no longer accepts the credential that was sent. */
  get refused(): boolean {
    return this.fromService && (this.statusCode === 401 || this.statusCode === 403)
  }
}

/** The user signed out, or in anew, while the work went on; its result has been dropped. */
export class SessionEndedError extends Error {
  override readonly name = 'SessionEndedError'
  constructor() {
    super('Your Orvanta session changed. Try the operation again.')
  }
}
