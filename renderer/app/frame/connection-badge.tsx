import type { RealtimeStatus } from '../../../shared/realtime.ts'
import { useAppStore, useLasting } from '../../shell/index.ts'
import styles from './connection-badge.module.css'

export const connectionLabels: Record<RealtimeStatus, string> = {
  live: 'Live',
  offline: 'Offline',
  connecting: 'Connecting…',
  reconnecting: 'Reconnecting…',
  expired: 'Session expired',
}

/** A renewed session makes a new connection, which nobody should notice. */
const SHORT_MS = 2_000

/** Speaks up only while the live connection isn't there, and not for a moment. */
export const ConnectionBadge = () => {
  const connection = useAppStore(state => state.connection)
  const isLost = useLasting(connection !== 'live', SHORT_MS)
  return (
    <span className={styles.badge} role="status" data-connection={connection}>
      {isLost && connectionLabels[connection]}
    </span>
  )
}
