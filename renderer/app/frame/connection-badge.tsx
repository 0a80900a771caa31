import type { RealtimeStatus } from '../../../shared/realtime.ts'
import { useAppStore } from '../../shell/index.ts'
import styles from './connection-badge.module.css'

export const connectionLabels: Record<RealtimeStatus, string> = {
  live: 'Live',
  offline: 'Offline',
  connecting: 'Connecting…',
  reconnecting: 'Reconnecting…',
  expired: 'Session expired',
}

/** Speaks up only while the live connection isn't there. */
export const ConnectionBadge = () => {
  const connection = useAppStore(state => state.connection)
  return (
    <span className={styles.badge} role="status" data-connection={connection}>
      {connection !== 'live' && connectionLabels[connection]}
    </span>
  )
}
