import { isRefusal } from '../kit/index.ts'

const outages = /could not load|network|offline|timed out|time out|timeout|unreachable|econn|enotfound/

/**
 * Whether the stored figures may stand in for a load that failed. They never do once the account may no longer see
 * them; otherwise the failure must be one of the connection.
 */
export const canUseOfflineSnapshot = (failure: unknown): boolean => {
  const message = failure instanceof Error ? failure.message.toLowerCase() : ''
  if (message === '' || isRefusal(failure)) return false
  return !navigator.onLine || outages.test(message)
}
