export { messageOf } from '../../shared/failures.ts'

const refusals =
  /permission|not permitted|not allowed|access denied|forbidden|unauthori[sz]ed|sign in again|released workspace|session.+expired/is

/** Whether the account may not see what it asked for, or no longer. Only the sentence of a failure reaches the page. */
export const isRefusal = (failure: unknown): boolean => failure instanceof Error && refusals.test(failure.message)
