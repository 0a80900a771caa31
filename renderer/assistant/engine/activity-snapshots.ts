// The steps of a turn reach the page one by one and as whole lists, in any order. Here they become one list again.

import {
  activityOrder,
  normalizeVynAiActivitySnapshot,
  utcIdentity,
  VYN_AI_ACTIVITY_ENTRY_LIMIT,
  type VynAiActivitySnapshot,
  type VynAiMessage,
  type VynAiObservedActivity,
} from '../../../shared/assistant/index.ts'

type TurnIdentity = Pick<VynAiActivitySnapshot, 'owner_message_id' | 'claimed_at'>

export const sameVynAiActivityTurn = (left: TurnIdentity, right: TurnIdentity): boolean =>
  left.owner_message_id === right.owner_message_id && utcIdentity(left.claimed_at) === utcIdentity(right.claimed_at)

const isSettled = ({ status }: VynAiObservedActivity) => status === 'completed' || status === 'failed'

/** A step goes forward only: what is done never opens again, and older news of it doesn't count. */
const stays = (held: VynAiObservedActivity, incoming: VynAiObservedActivity): boolean =>
  activityOrder(held, incoming) > 0 ||
  (isSettled(held) && !isSettled(incoming)) ||
  (held.status === 'waiting' && incoming.status === 'started') ||
  (held.status === incoming.status &&
    held.kind === incoming.kind &&
    held.label === incoming.label &&
    JSON.stringify(held.facts) === JSON.stringify(incoming.facts))

/** `isComplete` says that the incoming list is the whole turn as it stands, not a piece of it. */
export const mergeVynAiActivitySnapshots = (
  previous: VynAiActivitySnapshot | null | undefined,
  incoming: VynAiActivitySnapshot,
  isComplete = false,
): VynAiActivitySnapshot => {
  if (!previous) return incoming
  if (!sameVynAiActivityTurn(previous, incoming)) {
    const isOlderRun =
      previous.owner_message_id === incoming.owner_message_id &&
      utcIdentity(previous.claimed_at) > utcIdentity(incoming.claimed_at)
    return isOlderRun ? previous : incoming
  }
  if (!incoming.truncated && incoming.entries.length === 0) return incoming

  const merged = new Map(previous.entries.map(entry => [entry.id, entry]))
  for (const entry of incoming.entries) {
    const held = merged.get(entry.id)
    if (held && stays(held, entry)) continue
    merged.delete(entry.id)
    merged.set(entry.id, entry)
  }
  const entries = [...merged.values()].sort(activityOrder)
  const truncated =
    (previous.truncated && !isComplete) || incoming.truncated || entries.length > VYN_AI_ACTIVITY_ENTRY_LIMIT
  while (entries.length > VYN_AI_ACTIVITY_ENTRY_LIMIT) {
    const oldestSettled = entries.slice(0, -1).findIndex(isSettled)
    entries.splice(Math.max(0, oldestSettled), 1)
  }
  return { ...incoming, entries, truncated }
}

/** Gives the steps that a chat's header carries to the message that they answer. */
export const applyChatActivitySnapshot = (
  messages: readonly VynAiMessage[],
  value: unknown,
): readonly VynAiMessage[] => {
  const snapshot = normalizeVynAiActivitySnapshot(value)
  if (!snapshot) return messages
  return messages.map(message =>
    message.role === 'owner' && message.id === snapshot.owner_message_id
      ? { ...message, activity_snapshot: mergeVynAiActivitySnapshots(message.activity_snapshot, snapshot, true) }
      : message,
  )
}
