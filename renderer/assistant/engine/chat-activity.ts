// How far a working chat has come, and what its status means. The texts of statuses are compared in any letter case.

import type { VynAiRealtimeEvent } from '../../../shared/assistant/index.ts'
import { parseMs } from '../times.ts'
import type { ChatActivity } from './conversation-state.ts'

/** What an answer or event says of a working chat. A member that is absent leaves what is known; null clears it. */
export interface ActivityNews {
  status: string
  progress: number
  activity?: string | null
  queuedSince?: string | null
  progressStamp?: string | null
  /** When progress was seen, in milliseconds. */
  progressAt?: number
  delayed?: ChatActivity['delayed']
}

const oneOf = (...statuses: string[]) => {
  const known = new Set(statuses)
  return (status: string | null | undefined): boolean => known.has((status ?? '').trim().toLowerCase())
}

export const queuedDisplayStatus = oneOf('queued', 'queued_delayed')
export const terminalFailureStatus = oneOf('failed', 'expired', 'dead_lettered')
export const workingStatus = oneOf('working', 'running', 'queued', 'queued_delayed', 'processing', 'cancelling')
export const waitingStatus = oneOf('waiting')

const workingStates = new Set<string | null>([
  'queued',
  'claimed',
  'starting',
  'running',
  'streaming',
  'cancel_requested',
  'retry_scheduled',
])
export const realtimeWorking = ({ state, status }: VynAiRealtimeEvent): boolean =>
  workingStates.has(state) || workingStatus(status)

export const realtimeDisplayStatus = ({ state, type, status }: VynAiRealtimeEvent): string => {
  if (state === 'queued') return 'queued'
  if (state === 'retry_scheduled' || type === 'retry_scheduled') return 'queued_delayed'
  if (state === 'cancel_requested') return 'cancelling'
  return ['claimed', 'starting', 'running', 'streaming'].includes(state ?? '') ? 'working' : status
}

export const mergeChatActivity = (
  previous: ChatActivity | undefined,
  next: ActivityNews,
  now: number,
): ChatActivity => {
  const queued = queuedDisplayStatus(next.status)
  /** The turn has left the queue: what follows is measured from now. */
  const started = !previous || (queuedDisplayStatus(previous.status) && !queued)
  const stamp = next.progressStamp === undefined ? (previous?.lastProgressStamp ?? null) : next.progressStamp
  const advanced = stamp !== null && stamp !== (previous?.lastProgressStamp ?? null)
  return {
    startedAt: started ? now : previous.startedAt,
    status: next.status,
    progress: next.progress,
    activity: next.activity === undefined ? (previous?.activity ?? null) : next.activity,
    queuedAt: queued ? (previous?.queuedAt ?? now) : null,
    queuedSince: next.queuedSince === undefined ? (previous?.queuedSince ?? null) : parseMs(next.queuedSince),
    lastProgressAt: next.progressAt ?? (started || advanced ? now : previous.lastProgressAt),
    lastProgressStamp: stamp,
    delayed: queued ? (next.delayed === undefined ? (previous?.delayed ?? null) : next.delayed) : null,
  }
}
