/** The sentence that a failure brings along, or the given one when it has none. */
export const messageOf = (failure: unknown, fallback: string): string =>
  (failure instanceof Error && failure.message) || fallback

const refusals =
  /permission|not permitted|not allowed|access denied|forbidden|unauthori[sz]ed|sign in again|released workspace|session.+expired/is

/** Whether the account may not see what it asked for, or no longer. Only the sentence of a failure reaches the page. */
export const isRefusal = (failure: unknown): boolean => failure instanceof Error && refusals.test(failure.message)
