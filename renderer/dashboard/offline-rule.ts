const refusals = /permission|forbidden|unauthori[sz]ed|sign in again|released workspace|session.+expired/s
const outages = /could not load|network|offline|timed out|time out|timeout|unreachable|econn|enotfound/

/**
 * Whether the stored figures may stand in for a load that failed. They never do once the account may no longer see
 * them; otherwise the failure must be one of the connection.
 */
export const canUseOfflineSnapshot = (failure: unknown): boolean => {
  const message = failure instanceof Error ? failure.message.toLowerCase() : ''
  if (message === '' || refusals.test(message)) return false
  return !navigator.onLine || outages.test(message)
}
