import { failureKind } from '../../shared/failures.ts'

export { failureKind, messageOf } from '../../shared/failures.ts'

/** Whether the account may not see what it asked for, or no longer. */
export const isRefusal = (failure: unknown): boolean => failureKind(failure) === 'refused'
