import { failureKind } from '../kit/index.ts'

/**
 * Whether the stored figures may stand in for a load that failed. They never do once the account may no longer see
 * them; otherwise the failure must be one of the connection or the service.
 */
export const canUseOfflineSnapshot = (failure: unknown): boolean => {
  const kind = failureKind(failure)
  return kind === 'unavailable' || (kind !== 'refused' && !navigator.onLine)
}
