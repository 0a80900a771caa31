import type { VynAiChatSummary, VynAiConnectionEvent, VynAiControlPlaneEvent } from './assistant/index.ts'

/** The state of the one push connection, as the screens show it. */
export type RealtimeStatus = 'offline' | 'connecting' | 'live' | 'reconnecting' | 'expired'

/** A change in the workspace that another person, or this one elsewhere, has made. */
export interface OrvantaEvent {
  schema_version: number
  id: string
  type: string
  /** The document's type, as "Sales Invoice". */
  doctype: string
  document: string
  domain: string
  action: string
  /** Which other areas show something of it; "all" stands for every one. */
  invalidate: string[]
  occurred_at: string
}

/** The list of chats, read anew because events may have been missed. */
export interface VynAiReconcileSnapshot {
  chats: VynAiChatSummary[]
  occurred_at: string
}

/** Events that say whose they are: the channel on which they came tells. */
export type OwnVynAiConnectionEvent = VynAiConnectionEvent & {
  user_id: number
  business_id: number
  owner_user_id: number
}
export type OwnVynAiControlPlaneEvent = VynAiControlPlaneEvent & {
  tenant_id: number
  business_id: number
  owner_user_id: number
}
