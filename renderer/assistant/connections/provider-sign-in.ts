// A sign-in at a provider, which goes on in the browser: the page learns of its end only by the account that turns up.

import type { VynAiConnection, VynAiConnectionEvent } from '../../../shared/assistant/index.ts'

export interface PendingSignIn {
  provider: string
  name: string
  expiresAt: string | null
  /** The accounts as they were listed when it began. */
  before: readonly Pick<VynAiConnection, 'id' | 'status'>[]
  /** What was heard before it began says nothing of it. */
  lastEvent: VynAiConnectionEvent | null
}

/** An account that worked already proves nothing; one that had to sign in again does once it works. */
export const isSignedIn = (
  { provider, before, lastEvent: heard }: PendingSignIn,
  connections: readonly VynAiConnection[],
  lastEvent: VynAiConnectionEvent | null,
): boolean => {
  const statusBefore = (id: string) => before.find(one => one.id === id)?.status
  const isNews = lastEvent !== null && lastEvent !== heard && lastEvent.provider === provider
  if (isNews && lastEvent.status !== 'revoked') {
    const status = statusBefore(lastEvent.id)
    if (status === undefined || (status !== 'active' && lastEvent.status === 'active')) return true
  }
  return connections.some(
    one => one.provider === provider && one.status === 'active' && statusBefore(one.id) !== 'active',
  )
}
