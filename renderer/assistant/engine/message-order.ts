import type { VynAiMessage } from '../../../shared/assistant/index.ts'

/** By their ids; those that the service hasn't confirmed come last, as they were written. */
export const orderMessages = (messages: readonly VynAiMessage[]): VynAiMessage[] => {
  const place = ({ id }: VynAiMessage) => (id < 0 ? Number.POSITIVE_INFINITY : id)
  return messages.toSorted((left, right) => (place(left) === place(right) ? 0 : place(left) - place(right)))
}

/** The transcript read from its beginning. It may be older than a retry: what that has set aside never comes back. */
export const keepSetAside = (
  current: readonly VynAiMessage[],
  read: readonly VynAiMessage[],
): readonly VynAiMessage[] => {
  const setAside = new Map(current.map(({ id, superseded_at }) => [id, superseded_at]))
  return read.map(message => {
    const superseded_at = message.superseded_at ?? setAside.get(message.id)
    return superseded_at ? { ...message, superseded_at } : message
  })
}

const filesOf = ({ attachments = [] }: Pick<VynAiMessage, 'attachments'>) => attachments.map(({ id }) => id).join()

/** Whether the service's messages have one that was written here. */
export const isAmong = (ours: Pick<VynAiMessage, 'body' | 'attachments'>, messages: readonly VynAiMessage[]): boolean =>
  messages.some(({ role, body, ...more }) => role === 'owner' && body === ours.body && filesOf(more) === filesOf(ours))

/** What is held already stays as it is. A message of ours may come back before its receipt: it stands there once. */
export const deduplicateMessages = (
  current: readonly VynAiMessage[],
  incoming: readonly VynAiMessage[],
): readonly VynAiMessage[] => {
  if (incoming.length === 0) return current
  const held = new Set(current.map(({ id }) => id))
  const added = incoming.filter(({ id }) => !held.has(id))
  return orderMessages([...current.filter(message => message.id > 0 || !isAmong(message, added)), ...added])
}
