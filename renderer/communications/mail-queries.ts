// What the history of mail reads. A saved e-mail makes everything under "communication-history" stale.

import { type InfiniteData, type QueryKey, useInfiniteQuery, useQuery } from '@tanstack/react-query'
import { useRef } from 'react'
import type {
  CommunicationKind,
  CommunicationPage,
  CommunicationRecord,
  CommunicationTarget,
} from '../../shared/communications.ts'
import { desktopBridge } from '../desktop-bridge.ts'

export type RoleFilter = CommunicationRecord['assistantRole'] | ''

/** When it was read tells which of two versions of a message is the latest. */
type ReadPage = CommunicationPage & { readAt: number }

/**
 * The first page as it is now, with what new mail has moved on from it: the pages known after it still follow. Null when
 * they don't: so much has come, or its end wasn't there before, since some mail is gone or older mail was added.
 */
const continued = (now: ReadPage, before: ReadPage): ReadPage | null => {
  const end = now.records.at(-1)
  const last = before.records.findIndex(({ id }) => id === end?.id)
  if (!now.nextCursor || last === -1) return null
  return { ...now, records: [...now.records, ...before.records.slice(last + 1)], nextCursor: before.nextCursor }
}

/** Each message once: where it came first, as it was read last. */
const merged = (pages: readonly ReadPage[]): CommunicationRecord[] => {
  const latest = new Map(
    pages
      .toSorted((one, other) => one.readAt - other.readAt)
      .flatMap(({ records }) => records.map(record => [record.id, record] as const)),
  )
  const ids = new Set(pages.flatMap(({ records }) => records.map(({ id }) => id)))
  return [...ids].flatMap(id => latest.get(id) ?? [])
}

/**
 * Coming back to the history costs one request, however far back somebody has read: only its first page is read anew.
 * `refresh` reads them all.
 */
export const useCommunicationHistory = (
  kind: CommunicationKind,
  target: CommunicationTarget | undefined,
  role: RoleFilter,
  enabled: boolean,
) => {
  const readsAll = useRef(false)
  /** The history whose known pages still follow its first one. */
  const isContinued = useRef<QueryKey>(null)
  const asked = { kind, ...(target && { target }), ...(role !== '' && { assistantRole: role }) }
  const query = useInfiniteQuery({
    queryKey: ['communication-history', asked],
    queryFn: async ({ client, queryKey, pageParam: cursor }): Promise<ReadPage> => {
      const held = client.getQueryData<InfiniteData<ReadPage, string>>(queryKey)
      const known = held?.pages[held.pageParams.indexOf(cursor)]
      if (known && cursor !== '' && isContinued.current === queryKey) return known
      const page = await desktopBridge().communications.history({ ...asked, ...(cursor !== '' && { cursor }) })
      const read = { ...page, readAt: Date.now() }
      if (cursor !== '') return read
      const whole = known && !readsAll.current ? continued(read, known) : null
      isContinued.current = whole && queryKey
      return whole ?? read
    },
    initialPageParam: '',
    getNextPageParam: ({ nextCursor }) => nextCursor || undefined,
    enabled,
  })
  const refresh = async () => {
    readsAll.current = true
    await query.refetch()
    readsAll.current = false
  }
  const pages = query.data?.pages ?? []
  const leftOut = pages.reduce((sum, page) => sum + page.leftOut, 0)
  return { query, refresh, records: merged(pages), leftOut }
}

export const useCommunicationAccounts = (enabled: boolean) =>
  useQuery({ queryKey: ['communication-accounts'], queryFn: () => desktopBridge().communications.accounts(), enabled })
