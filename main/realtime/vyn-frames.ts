// What the service pushes on the channel of one user: the steps of the chats, the text of a reply while it is written,
// and changes of automations and connected accounts.

import {
  normalizeVynAiConnectionRealtimeEvent,
  normalizeVynAiControlPlaneRealtimeEvent,
  normalizeVynAiRealtimeEvent,
  normalizeVynAiStreamEvent,
  type VynAiRealtimeEvent,
} from '../../shared/assistant/index.ts'
import { type Clock, type LiveWindow, type Log, sendEvent } from '../core/index.ts'
import type { Subscribers } from './subscribers.ts'
import type { VynReconciliation } from './vyn-reconciliation.ts'
import type { VynTelemetry } from './vyn-telemetry.ts'

/** Whom a channel belongs to. Whatever comes on it must be theirs. */
export interface ChannelOwner {
  businessId: number
  userId: number
}

/** Checks every frame of the assistant and hands it on: to the process's own services first, then to the screens. */
export class VynFrames {
  constructor(
    private readonly liveWindow: LiveWindow,
    private readonly outside: {
      clock: Clock
      log: Log
      telemetry: VynTelemetry
      reconciliation: Pick<VynReconciliation, 'postpone'>
      /** Of a chat. */
      events: Subscribers<[VynAiRealtimeEvent]>
    },
  ) {}

  /** They come by the hundred and are of use for seconds only, so nothing is said of the ones that don't pass. */
  receiveVynAiStream(frame: unknown, owner: ChannelOwner): void {
    const found = normalizeVynAiStreamEvent(frame, this.outside.clock.now())
    if (found?.business_id === owner.businessId && found.owner_user_id === owner.userId)
      sendEvent(this.liveWindow, 'realtimeVynAiStream', found)
  }

  receiveVynAiEvent(frame: unknown, { businessId, userId }: ChannelOwner): void {
    const identity = { business_id: businessId, owner_user_id: userId }

    const connection = normalizeVynAiConnectionRealtimeEvent(frame)
    if (connection) {
      if ((connection.user_id ?? userId) !== userId) {
        this.discard('misrouted Vyn AI connection')
        return
      }
      this.count(connection)
      sendEvent(this.liveWindow, 'realtimeVynAiConnectionEvent', { ...connection, ...identity, user_id: userId })
      return
    }

    const controlPlane = normalizeVynAiControlPlaneRealtimeEvent(frame)
    if (controlPlane) {
      if (controlPlane.user_id !== userId) {
        this.discard('misrouted Vyn AI control-plane')
        return
      }
      this.count(controlPlane)
      const event = { ...controlPlane, ...identity, tenant_id: businessId }
      sendEvent(this.liveWindow, 'realtimeVynAiControlPlaneEvent', event)
      return
    }

    const event = normalizeVynAiRealtimeEvent(frame)
    if (!event) {
      this.discard('malformed Vyn AI realtime')
      return
    }
    const { tenant_id, business_id, user_id, owner_user_id } = event
    const isOwn =
      [tenant_id, business_id].every(id => id === businessId) && [user_id, owner_user_id].every(id => id === userId)
    if (!isOwn) {
      this.discard('misrouted Vyn AI realtime')
      return
    }
    this.count(event)
    this.outside.reconciliation.postpone()
    this.outside.events.tell(event)
    sendEvent(this.liveWindow, 'realtimeVynAiEvent', event)
  }

  private count({ occurred_at }: { occurred_at: string | null }): void {
    this.outside.telemetry.recordVynEvent({ occurredAt: occurred_at })
  }

  private discard(what: string): void {
    this.outside.telemetry.recordVynEvent('malformed')
    this.outside.log('warn', `Discarded a ${what} event`)
  }
}
