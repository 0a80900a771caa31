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
