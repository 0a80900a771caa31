import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import type { TurnAction } from './conversation.ts'
import type { ChatActivity } from './conversation-state.ts'

/** Where the open chat's turn stands, and what can be done about it. */
export interface TurnSignal {
  state:
    | 'stopping'
    | 'sending'
    | 'queued'
    | 'queued_delayed'
    | 'queued_not_responding'
    | 'queued_not_started'
    | 'working'
    | 'working_stalled'
    | 'waiting_approval'
    | 'waiting_question'
    | 'not_started'
    | 'blocked'
    | 'blocked_without_reply'
    | 'stopped'
    | 'idle'
  /** Empty for "idle". */
  pill: string
  meta: string
  actions: readonly TurnAction[]
  severity: 'none' | 'info' | 'amber' | 'red'
}

/** All that follows from the open chat's state for its current turn. */
export interface Turn {
  activity: ChatActivity | null
  working: boolean
  sending: boolean
  stopping: boolean
  /** One of the three. */
  busy: boolean
  /** The newest message of the owner that still counts. */
  ownerMessage: VynAiMessage | null
  /** Of the newest one that the service has confirmed; empty without one. */
  lastOwnerBody: string
  /** The newest reply to the owner's message. */
  lastVynReply: VynAiMessage | null
  /** The reply that tells why the turn failed. */
  blockedReply: VynAiMessage | null
  failureReason: string | null
  /** The chat works, and nothing answers the owner's message yet. */
  responseInProgress: boolean
  signal: TurnSignal
}
