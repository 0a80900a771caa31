// The service numbers the events of each chat without a gap. They are applied strictly in that order, however they
// arrive, and no answer that is older than what is known may undo it.

import type { VynAiEventPage, VynAiRealtimeEvent, VynAiReplaySnapshot } from '../../../shared/assistant/index.ts'
import { realtimeDisplayStatus, realtimeWorking } from './chat-activity.ts'
import type { ChatRecords } from './chat-records.ts'
import type { Clock } from './clock.ts'
import type { ConversationStore } from './conversation-store.ts'
import type { Jobs } from './jobs.ts'
import type { LiveReply } from './live-reply.ts'
import type { AssistantService } from './outside.ts'
import type { TrackedChat, TrackedChats } from './tracked-chats.ts'

const MAX_EARLY_EVENTS = 100
const REPLAY_PAGE = 100
const MAX_REPLAY_PAGES = 50
const FIRST_REPLAY_PAUSE_MS = 250
const MAX_REPLAYS_BEHIND = 8

const endings = new Set(['completed', 'failed', 'cancel_requested', 'cancelled', 'expired', 'dead_lettered'])
const failures = new Set(['failed', 'expired', 'dead_lettered'])
const progressTypes = new Set(['progress', 'claimed', 'started', 'queued'])
const progressStates = new Set<string | null>(['running', 'streaming', 'claimed', 'starting'])

const delayOf = ({ type, reason, admission_code }: VynAiRealtimeEvent) => {
  if (type === 'claimed' || type === 'started') return null
  return type === 'retry_scheduled' && reason ? { code: admission_code ?? 'delayed', text: reason } : undefined
}

export class ChatEvents {
  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      tracked: TrackedChats
      records: ChatRecords
      preview: LiveReply
      jobs: Pick<Jobs, 'apply'>
      service: Pick<AssistantService, 'events'>
      clock: Pick<Clock, 'now' | 'after'>
    },
  ) {}

  /** An event has come by itself. */
  receive(chat: TrackedChat, event: VynAiRealtimeEvent): void {
    if (event.version > chat.version + 1) this.buffer(chat, event)
    else if (this.apply(chat, event)) this.drain(chat)
  }

  private buffer(chat: TrackedChat, event: VynAiRealtimeEvent): void {
    if (chat.early.size >= MAX_EARLY_EVENTS && !chat.early.has(event.version)) this.overflow(chat)
    else {
      // What stayed behind earlier has come since.
      if (chat.early.size === 0) chat.replaysBehind = 0
      chat.early.set(event.version, event)
    }
  }

  overflow(chat: TrackedChat): void {
    chat.early.clear()
    chat.isOverflowed = true
  }

  /** False when the event doesn't follow what is known. One that is known already changes nothing. */
  private apply(chat: TrackedChat, event: VynAiRealtimeEvent): boolean {
    if (!this.store.isShown || !this.parts.tracked.holds(chat)) return false
    if (event.version <= chat.version) return true
    if (event.version !== chat.version + 1) return false
    chat.version = event.version
    this.show(event)
    return true
  }

  private show(event: VynAiRealtimeEvent): void {
    const { chat_id: id, type, version, execution_queued_at } = event
    const working = realtimeWorking(event)
    this.parts.preview.authority(id, version, working && !endings.has(type), {
      claimed: type === 'claimed',
      settle: type === 'completed',
    })
    if (event.job) this.parts.jobs.apply([event.job])
    const status = realtimeDisplayStatus(event)
    const progress = event.progress ?? this.store.get().activityByChat.get(id)?.progress ?? 0
    const activity = event.activity ?? null
    const hasProgressed = progressTypes.has(type) || progressStates.has(event.state)
    this.parts.records.noteActivity(id, {
      working,
      status,
      progress,
      activity,
      progressAt: hasProgressed ? this.parts.clock.now() : undefined,
      queuedSince: execution_queued_at,
      delayed: delayOf(event),
    })
    if (failures.has(type)) this.parts.records.noteFailure(id, event.reason)
    this.parts.records.patchRow(id, {
      title: event.title,
      status,
      progress,
      activity,
      event_version: version,
      execution_id: event.execution_id,
      execution_state: event.state,
      execution_queued_at,
      execution_last_progress_at: event.last_heartbeat_at,
      last_activity_at: event.occurred_at ?? undefined,
    })
  }

  private drain(chat: TrackedChat): void {
    if (!this.parts.tracked.holds(chat)) return
    for (const version of chat.early.keys()) if (version <= chat.version) chat.early.delete(version)
    for (;;) {
      const next = chat.early.get(chat.version + 1)
      if (!next) return
      chat.early.delete(next.version)
      if (!this.apply(chat, next)) return
    }
  }

  /**
   * Whether an answer that shows the chat at this version may be taken over. One that is ahead brings the events that
   * lie between, or stands in for them.
   */
  async admits(id: number, version: number | undefined): Promise<boolean> {
    const chat = this.parts.tracked.get(id)
    if (!this.store.isShown || !chat) return false
    if (version === undefined) return chat.version === 0
    if (version < chat.version) return false
    if (chat.isOverflowed) {
      this.parts.preview.clear(id)
      chat.version = version
      chat.isOverflowed = false
      return true
    }
    if (version === chat.version) return true
    if (chat.version === 0) {
      chat.version = version
      return true
    }
    await this.replay(chat)
    if (!this.isCurrent(chat) || version < chat.version) return false
    if (version === chat.version) return true
    // The events could not be had, or not all of them.
    this.parts.preview.clear(id)
    chat.version = version
    this.drain(chat)
    return true
  }

  private isCurrent(chat: TrackedChat): boolean {
    return this.store.isShown && this.parts.tracked.holds(chat)
  }

  /** Brings the missing events. False when they can't be had. */
  replay(chat: TrackedChat): Promise<boolean> {
    if (!this.isCurrent(chat)) return Promise.resolve(false)
    // All that can be had is here; the rest is asked for when its time comes.
    if (chat.laterReplay && !chat.isOverflowed) return Promise.resolve(true)
    chat.replay ??= this.readEvents(chat)
      .catch(() => false)
      .finally(() => {
        chat.replay = null
      })
    return chat.replay
  }

  private async readEvents(chat: TrackedChat): Promise<boolean> {
    for (let pages = 0; pages < MAX_REPLAY_PAGES; pages++) {
      const after = chat.version
      const page = await this.parts.service.events({ chatId: chat.id, afterVersion: after, limit: REPLAY_PAGE })
      if (!this.isCurrent(chat) || page.chat_id !== chat.id) return false
      if (page.reset_required) return this.beginAnew(chat, page)
      // Events that have come by themselves meanwhile may be among these: applying them again changes nothing.
      const isWhole =
        page.requested_after_version === after &&
        page.events.every(event => event.chat_id === chat.id && this.apply(chat, event)) &&
        chat.version >= page.next_after_version
      if (!isWhole) return false
      this.drain(chat)
      if (page.has_more || chat.version < page.current_version) {
        if (chat.version === after) return false
        continue
      }
      chat.isOverflowed = false
      // An event has overtaken what the service can tell of those before it.
      if (chat.early.size > 0) this.replayLater(chat)
      return true
    }
    return false
  }

  /** Waits longer each time, and at last for the next answer that says where the chat stands. */
  private replayLater(chat: TrackedChat): void {
    if (chat.laterReplay || chat.replaysBehind === MAX_REPLAYS_BEHIND) return
    const pause = FIRST_REPLAY_PAUSE_MS * 2 ** chat.replaysBehind++
    chat.laterReplay = this.parts.clock.after(pause, () => {
      chat.laterReplay = null
      if (chat.early.size > 0) void this.replay(chat)
    })
  }

  /** The service has no events from here on, only the state that they led to. */
  private beginAnew(chat: TrackedChat, { snapshot, current_version }: VynAiEventPage): boolean {
    if (!snapshot) return false
    if (current_version >= chat.version) {
      chat.version = current_version
      this.showSnapshot(snapshot)
    }
    chat.isOverflowed = false
    this.drain(chat)
    return true
  }

  private showSnapshot(snapshot: VynAiReplaySnapshot): void {
    const { chat_id: id, working, work_state, progress, event_version, last_activity_at } = snapshot
    const { execution_id, execution_state, execution_queued_at, execution_last_progress_at } = snapshot
    const status = work_state === 'queued' || work_state === 'working' ? work_state : snapshot.status
    this.parts.preview.clear(id)
    this.parts.preview.authority(id, event_version, working)
    this.parts.records.noteActivity(id, {
      working,
      status,
      progress,
      queuedSince: execution_queued_at,
      progressStamp: execution_last_progress_at ?? last_activity_at,
    })
    this.parts.records.patchRow(id, {
      status,
      progress,
      event_version,
      execution_id,
      execution_state,
      execution_queued_at,
      execution_started_at: snapshot.execution_started_at,
      execution_first_output_at: snapshot.execution_first_output_at,
      execution_last_progress_at,
      last_activity_at: last_activity_at ?? undefined,
    })
  }
}
