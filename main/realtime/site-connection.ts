import type { Network, Stop } from '../../platform/index.ts'
import { type Clock, errorName, errorText, type Log } from '../core/index.ts'
import type { DesktopSession } from '../identity/index.ts'
import type { ConnectionListener } from './connection-listener.ts'

const ENTERPRISE_RETRY_LIMIT = 6
const RETRY_BASE_MS = 1_000
const RETRY_MAX_MS = 30_000
const RETRY_SLOW_MS = 5 * 60_000

interface SiteListener extends ConnectionListener {
  /** The workspace's approvals may have changed. What the site says of it comes unchecked, and nothing on connecting. */
  approvalWake(payload?: unknown): void
}

const tunnel = async (proxy: string | null) => {
  if (proxy === null) return undefined
  const { HttpsProxyAgent } = await import('https-proxy-agent')
  return new HttpsProxyAgent(proxy)
}

/**
 * The live connection to a workspace's site. The client tries a few times to come back by itself; after that, and when
 * the site has turned it away, it is asked to every five minutes: a site under maintenance does both.
 */
export const connectEnterprise = (
  session: DesktopSession,
  listener: SiteListener,
  { clock, log, network }: { clock: Clock; log: Log; network: Pick<Network, 'proxyFor'> },
): Stop => {
  let stopped = false
  let close: Stop = () => undefined
  let stopRetryTimer: Stop = () => undefined

  const open = async () => {
    const { io } = await import('socket.io-client')
    const { origin, hostname } = new URL(session.siteUrl)
    const agent = await tunnel(network.proxyFor(origin))
    if (stopped) return
    const socket = io(`${origin}/${hostname}`, {
      path: '/socket.io',
      transports: ['websocket'],
      upgrade: false,
      forceNew: true,
      // The library types this option for browsers, which have no agents.
      ...(agent && { agent: agent as unknown as string }),
      reconnectionAttempts: ENTERPRISE_RETRY_LIMIT,
      reconnectionDelay: RETRY_BASE_MS,
      reconnectionDelayMax: RETRY_MAX_MS,
      randomizationFactor: 0.4,
      extraHeaders: { Authorization: `${session.tokenType} ${session.token}`, Origin: origin },
    })
    close = () => {
      socket.off()
      socket.disconnect()
    }
    const retryLater = () => {
      stopRetryTimer()
      stopRetryTimer = clock.after(RETRY_SLOW_MS, () => socket.connect())
    }

    socket.on('connect', () => {
      listener.status('live')
      log('info', 'Orvanta realtime connected')
      listener.approvalWake()
    })
    socket.on('disconnect', reason => {
      listener.status('reconnecting')
      if (reason === 'io server disconnect') retryLater()
      log('warn', 'Orvanta realtime disconnected', { reason })
    })
    socket.on('connect_error', failure => {
      listener.status('reconnecting')
      // A socket that the site has turned away doesn't try again by itself.
      if (!socket.active) retryLater()
      log('warn', 'Orvanta realtime connection failed', { message: failure.message })
    })
    socket.io.on('reconnect_attempt', () => {
      if (!stopped) listener.status('reconnecting')
    })
    socket.io.on('reconnect_failed', () => {
      if (stopped) return
      listener.status('offline')
      log('warn', 'Orvanta realtime recovery attempts exhausted')
      retryLater()
    })
    socket.on('orvanta_event', (event: unknown) => listener.event(event))
    socket.on('orvanta_approval_inbox_changed', (payload: unknown) => listener.approvalWake(payload))
  }

  open().catch(failure => {
    if (stopped) return
    listener.status('offline')
    log('error', 'Orvanta realtime could not start', { name: errorName(failure), message: errorText(failure) })
  })
  return () => {
    stopped = true
    stopRetryTimer()
    close()
  }
}
