import { useQuery, useQueryClient } from '@tanstack/react-query'
import { useEffect, useState } from 'react'
import type { VynAiConnectionEvent, VynAiConnectionList } from '../../../shared/assistant/index.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import { messageOf } from '../../kit/index.ts'
import { useAppStore, vynAiAccountScope } from '../../shell/index.ts'
import { applyVynAiConnectionEvent } from './connected-accounts.ts'

export interface VynAiConnectionsState extends VynAiConnectionList {
  /** Until the first reading has ended, well or not. */
  loading: boolean
  /** The accounts have been read. */
  loaded: boolean
  /** Of the last reading; what was read before stays. */
  error: string
  /** The last one since the screen was opened. */
  lastEvent: VynAiConnectionEvent | null
  /** Never fails. */
  refresh: () => Promise<void>
}

const none: VynAiConnectionList = { connections: [], providers: [] }

/** The outside accounts that the assistant may use. Events keep them up to date. */
export const useVynAiConnections = (): VynAiConnectionsState => {
  const bridge = desktopBridge()
  const client = useQueryClient()
  const account = useAppStore(({ session }) => session && vynAiAccountScope(session))
  const [lastEvent, setLastEvent] = useState<VynAiConnectionEvent | null>(null)
  const { data, error, isFetched, refetch } = useQuery({
    queryKey: ['vyn-ai-connections', account],
    queryFn: () => bridge.vynAi.connections(),
    // Nobody hears the events while no screen shows the accounts.
    staleTime: 0,
    gcTime: 0,
    retry: false,
  })
  useEffect(
    () =>
      bridge.realtime.onVynAiConnectionEvent(event => {
        const queryKey = ['vyn-ai-connections', account]
        // A reading that had begun before may not know of it: it begins anew, the very first one too.
        void client.cancelQueries({ queryKey })
        setLastEvent(event)
        client.setQueryData<VynAiConnectionList>(
          queryKey,
          read => read && { ...read, connections: applyVynAiConnectionEvent(read.connections, event) },
        )
        void client.invalidateQueries({ queryKey })
      }),
    [bridge, client, account],
  )
  return {
    ...(data ?? none),
    loading: !isFetched,
    loaded: data !== undefined,
    error: error ? messageOf(error, 'Connected accounts could not be loaded.') : '',
    lastEvent,
    refresh: async () => void (await refetch()),
  }
}
