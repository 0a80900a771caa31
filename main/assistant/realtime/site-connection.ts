/*
 * Keeps a socket.io connection to the session's own site and tells a listener how it fares and
 * which events arrive. The client library is loaded on demand, so the caller gets its stop
 * function before a socket exists; the flag and the replaceable close function bridge that gap.
 * Retrying is left to the library, whose events are translated into live, reconnecting, expired or
 * offline.
 */
import type { Stop } from '../../../platform/index.ts'
import { errorName, errorText, type Log } from '../../core/index.ts'
import type { DesktopSession } from '../../session/index.ts'
import type { ConnectionListener } from './connection-listener.ts'

/**
 * With these values the waits grow as 1, 2, 4, 8, 16 and 30 seconds before the random spread; the
 * sixth would be 32 but for the maximum.
 */
const ENTERPRISE_RETRY_LIMIT = 6
const RETRY_BASE_MS = 1_000
const RETRY_MAX_MS = 30_000

/** The live connection to a workspace's site, which looks after its own recovery. */
export const connectEnterprise = (session: DesktopSession, listener: ConnectionListener, log: Log): Stop => {
  let stopped = false
  let close: Stop = () => undefined

  const open = async () => {
    const { io } = await import('socket.io-client')
    // Stopped while the library was loading: the close function was still empty then, so a socket
    // opened now would never be closed.
    if (stopped) return
    const { origin, hostname } = new URL(session.siteUrl)
    const socket = io(`${origin}/${hostname}`, {
      path: '/socket.io',
      transports: ['websocket'],
      upgrade: false,
      forceNew: true,
      reconnectionAttempts: ENTERPRISE_RETRY_LIMIT,
      reconnectionDelay: RETRY_BASE_MS,
      reconnectionDelayMax: RETRY_MAX_MS,
      randomizationFactor: 0.4,
      extraHeaders: { Authorization: `${session.tokenType} ${session.token}`, Origin: origin },
    })
    close = () => {
      // The handlers go first, or the disconnect below would be reported as a lost connection.
      socket.off()
      socket.disconnect()
    }

    socket.on('connect', () => {
      listener.status('live')
      log('info', 'Orvanta realtime connected')
    })
    socket.on('disconnect', reason => {
      // After a disconnect by the server the library doesn't reconnect by itself, so this is
      // final.
      listener.status(reason === 'io server disconnect' ? 'expired' : 'reconnecting')
      log('warn', 'Orvanta realtime disconnected', { reason })
    })
    socket.on('connect_error', failure => {
      // A socket that the site has turned away doesn't try again.
      listener.status(socket.active ? 'reconnecting' : 'expired')
      log('warn', 'Orvanta realtime connection failed', { message: failure.message })
    })
    socket.io.on('reconnect_attempt', () => {
      // These handlers sit on the manager, which the socket's off doesn't reach, so they check the
      // flag themselves.
      if (!stopped) listener.status('reconnecting')
    })
    socket.io.on('reconnect_failed', () => {
      if (stopped) return
      listener.status('offline')
      log('warn', 'Orvanta realtime recovery attempts exhausted')
    })
    socket.on('orvanta_event', (event: unknown) => listener.event(event))
  }

  open().catch(failure => {
    if (stopped) return
    listener.status('offline')
    log('error', 'Orvanta realtime could not start', { name: errorName(failure), message: errorText(failure) })
  })
  return () => {
    stopped = true
    close()
  }
}
