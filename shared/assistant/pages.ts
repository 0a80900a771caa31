// A chat page by page: its messages after a known one, its events after a known version.

import { positiveId, z } from '../checks.ts'
import { normalizeVynAiRealtimeEvent, type VynAiRealtimeEvent } from './chat-events.ts'
import type { VynAiTranscriptChat } from './chats.ts'
import { accept, acceptEach, count, type Described, later } from './fields.ts'
import type { VynAiMessage } from './messages.ts'
import { normalizeReplaySnapshot, type VynAiReplaySnapshot } from './replay-snapshot.ts'

export interface VynAiTranscriptPage {
  chat: VynAiTranscriptChat
  messages: VynAiMessage[]
}

const eventPage = later(() =>
  z.object({
    chat_id: positiveId,
    requested_after_version: count,
    /** The newest version that the service has. */
    current_version: count,
    next_after_version: count,
    has_more: z.boolean(),
    /** The events can't continue from the asked version: the chat is built anew from the snapshot. */
    reset_required: z.boolean(),
    reset_reason: z.enum(['cursor_ahead', 'history_unavailable']).nullable(),
    snapshot: z.looseObject({}).nullable(),
    events: z.array(z.unknown()),
  }),
)

export type VynAiEventPage = Omit<Described<typeof eventPage>, 'snapshot' | 'events'> & {
  snapshot: VynAiReplaySnapshot | null
  events: VynAiRealtimeEvent[]
}

/** Null also when one of the events, or the snapshot, is none. Whether they follow each other is another question. */
export const normalizeVynAiEventPage = (value: unknown): VynAiEventPage | null => {
  const page = accept(eventPage(), value)
  if (!page) return null
  const events = acceptEach(page.events, normalizeVynAiRealtimeEvent)
  const snapshot = page.snapshot && normalizeReplaySnapshot(page.snapshot, page.chat_id, page.current_version)
  const isWhole = events.length === page.events.length && (snapshot !== null || page.snapshot === null)
  return isWhole ? { ...page, snapshot, events } : null
}
