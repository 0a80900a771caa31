// What the history of mail reads. A saved e-mail makes everything under "communication-history" stale.

import { useInfiniteQuery, useQuery } from '@tanstack/react-query'
import type { CommunicationKind, CommunicationRecord, CommunicationTarget } from '../../shared/communications.ts'
import { desktopBridge } from '../desktop-bridge.ts'

export type RoleFilter = CommunicationRecord['assistantRole'] | ''

export const useCommunicationHistory = (
  kind: CommunicationKind,
  target: CommunicationTarget | undefined,
  role: RoleFilter,
  enabled: boolean,
) => {
  const query = useInfiniteQuery({
    queryKey: ['communication-history', kind, target ?? null, role],
    queryFn: ({ pageParam: cursor }) =>
      desktopBridge().communications.history({
        kind,
        ...(target && { target }),
        ...(role !== '' && { assistantRole: role }),
        ...(cursor !== '' && { cursor }),
      }),
    initialPageParam: '',
    getNextPageParam: ({ nextCursor }) => nextCursor || undefined,
    enabled,
  })
  const pages = query.data?.pages ?? []
  const all = pages.flatMap(page => page.records)
  const leftOut = pages.reduce((sum, page) => sum + page.leftOut, 0)
  // New mail moves the pages on: what comes twice stands where it came first, as it came last.
  return { query, records: [...new Map(all.map(record => [record.id, record])).values()], leftOut }
}

export const useCommunicationAccounts = (enabled: boolean) =>
  useQuery({ queryKey: ['communication-accounts'], queryFn: () => desktopBridge().communications.accounts(), enabled })
