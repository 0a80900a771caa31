import type { RealtimeStatus } from '../../shared/realtime.ts'

/** What a live connection tells its owner. Nothing comes any more once it was closed. */
export interface ConnectionListener {
  status(status: RealtimeStatus): void
  /** A change in the business, unchecked. */
  event(event: unknown): void
}
