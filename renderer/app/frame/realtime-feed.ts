import { type QueryClient, useQueryClient } from '@tanstack/react-query'
import { useCallback, useEffect, useMemo, useState } from 'react'
import { type AccountRights, noRights } from '../../../shared/area-access.ts'
import type { OrvantaEvent } from '../../../shared/realtime.ts'
import { desktopBridge } from '../../desktop-bridge.ts'
import {
  eventQueryKeys,
  ownChanges,
  readAnew,
  readOnReturn,
  readScreen,
  releaseNotificationRoute,
  untoldReadings,
  useAppStore,
  usePassingTime,
} from '../../shell/index.ts'

const MAX_SEEN = 500
const MAX_NOTIFICATIONS = 20

export const isNewEvent = ({ schema_version, id }: OrvantaEvent, seen: ReadonlySet<string>): boolean =>
  schema_version === 1 && Boolean(id) && !seen.has(id)

const routeOf = ({ doctype, document }: OrvantaEvent, account: AccountRights) =>
  releaseNotificationRoute(doctype, document, account)

/** The same is read at most so often, and what takes long less often still, but never much later than its changes. */
const READ_SPACING_MS = 1000
const SPACING_PER_READING = 3
const LONGEST_SPACING_MS = 15_000

const pause = (duration: number) => new Promise(resolve => window.setTimeout(resolve, duration))

/**
 * Has what a change made stale read anew. What changes while it is being read is read once more afterwards: if each
 * change ended the reading for the one before, a busy hour would never show an answer.
 */
const createRefresh = (client: QueryClient, isConnected: () => boolean) => {
  /** What is being read, and whether it has changed since. */
  const reading = new Map<string, boolean>()
  return async (queryKey: readonly string[]): Promise<void> => {
    const name = JSON.stringify(queryKey)
    if (reading.has(name)) {
      reading.set(name, true)
      // A page that opens meanwhile must not take it for fresh.
      await client.invalidateQueries({ queryKey, refetchType: 'none' })
      return
    }
    if (document.hidden) {
      await readAnew(client, { queryKey })
      return
    }
    /** A page's first reading isn't begun anew, and may have missed the change. */
    const isFirst = () => client.isFetching({ queryKey, predicate: ({ state }) => state.data === undefined }) > 0
    do {
      reading.set(name, isFirst())
      const begun = Date.now()
      await readAnew(client, { queryKey })
      const took = Date.now() - begun
      // Its end made it fresh, but it may have missed the change.
      if (reading.get(name)) await client.invalidateQueries({ queryKey, refetchType: 'none' })
      await pause(Math.min(LONGEST_SPACING_MS, Math.max(READ_SPACING_MS - took, took * SPACING_PER_READING)))
    } while (reading.get(name) && isConnected())
    reading.delete(name)
  }
}

export interface Notification {
  event: OrvantaEvent
  route: string
}

/** Keeps the live connection while the frame is there, and what is on screen as fresh as it tells. */
export const useRealtimeFeed = () => {
  const client = useQueryClient()
  const session = useAppStore(state => state.session)
  const [events, setEvents] = useState<OrvantaEvent[]>([])

  useEffect(() => {
    const realtime = desktopBridge().realtime
    const seen = new Set<string>()
    let connected = true
    const refresh = createRefresh(client, () => connected)
    let heard = false

    const stops = [
      readOnReturn(client),
      realtime.onStatus(status => {
        useAppStore.getState().setConnection(status)
        // Whatever changed while there was no connection was not told. One that was there before the page misses nothing.
        if (status === 'live' && heard) readScreen(client)
        heard = true
      }),
      realtime.onEvent(event => {
        if (!isNewEvent(event, seen)) return
        seen.add(event.id)
        const [oldest] = seen
        if (seen.size > MAX_SEEN && oldest) seen.delete(oldest)
        const held = useAppStore.getState().session ?? noRights
        if (routeOf(event, held)) setEvents(earlier => [event, ...earlier].slice(0, MAX_NOTIFICATIONS))
        void ownChanges.unread(event, eventQueryKeys(event)).then(stale => {
          if (connected) for (const queryKey of stale) void refresh(queryKey)
        })
      }),
    ]
    const connect = () => {
      // After a refusal no status follows, and the badge would say "Connecting…" for ever.
      realtime.connect().catch(() => connected && useAppStore.getState().setConnection('offline'))
    }
    // The next try of its own may be minutes away.
    const comeBack = () => useAppStore.getState().connection !== 'live' && connect()
    connect()
    window.addEventListener('online', comeBack)
    return () => {
      connected = false
      window.removeEventListener('online', comeBack)
      for (const stop of stops) stop()
      realtime.disconnect().catch(() => undefined)
    }
  }, [client])

  // Some networks let no live connection through for the whole day.
  const untold = useMemo(() => untoldReadings(client), [client])
  useEffect(() => untold.follow(), [untold])
  const lookWithoutEvents = useCallback(() => {
    if (useAppStore.getState().connection !== 'live') untold.read()
  }, [untold])
  usePassingTime(lookWithoutEvents)

  const notifications = useMemo(
    () =>
      events.flatMap((event): Notification[] => {
        const route = routeOf(event, session ?? noRights)
        return route ? [{ event, route }] : []
      }),
    [events, session],
  )
  return { notifications, clear: () => setEvents([]) }
}
