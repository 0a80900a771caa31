import { type VynAiChatSummary, vynChatIsWorking } from '../../../shared/assistant/index.ts'
import { messageOf } from '../../kit/index.ts'
import { mergeChatActivity } from './chat-activity.ts'
import type { ChatEvents } from './chat-events.ts'
import type { ChatRecords } from './chat-records.ts'
import type { Clock } from './clock.ts'
import type { ChatActivity } from './conversation-state.ts'
import type { ConversationStore } from './conversation-store.ts'
import type { LiveReply } from './live-reply.ts'
import type { AssistantService } from './outside.ts'
import type { TrackedChats } from './tracked-chats.ts'

/** The list of live chats: the newest that the service has sent, but no row older than what events have told. */
export class ChatList {
  private reading: Promise<void> | null = null
  /** Counts what has made older readings worthless. */
  private changes = 0
  /** Chats of projects that the service no longer lists, since it lists the newest alone. */
  private readonly older = new Set<number>()

  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      tracked: TrackedChats
      records: ChatRecords
      preview: LiveReply
      events: ChatEvents
      service: Pick<AssistantService, 'chats'>
      clock: Pick<Clock, 'now'>
      onRead: () => void
    },
  ) {
    parts.records.keep(chats => {
      const listed = new Set(chats.map(({ id }) => id))
      const older = this.store.get().chats.filter(({ id }) => this.older.has(id) && !listed.has(id))
      return older.length > 0 ? [...chats, ...older] : chats
    })
  }

  /** Never fails: the rail shows what went wrong. */
  refresh({ anew } = { anew: false }): Promise<void> {
    if (!this.store.isShown) return Promise.resolve()
    if (anew) this.changes++
    this.reading ??= this.read().finally(() => {
      this.reading = null
    })
    return this.reading
  }

  /** Lists all chats of a project from now on. Never fails: the newest are there. */
  async readProject(projectId: number): Promise<void> {
    const known = this.changes
    const read = await this.parts.service.chats({ projectId }).catch(() => null)
    if (!read || !this.store.isShown) return
    if (known !== this.changes) return this.readProject(projectId)
    const { chats } = this.store.get()
    const older = read.chats.filter(({ id }) => !chats.some(chat => chat.id === id))
    for (const { id } of older) this.older.add(id)
    this.store.set({ chats: this.parts.records.withKept([...chats, ...older]) })
  }

  /** The chat is deleted. */
  forget(id: number): void {
    this.older.delete(id)
  }

  private async read(): Promise<void> {
    let historyError = ''
    try {
      let known: number
      do {
        known = this.changes
        const { chats } = await this.parts.service.chats()
        if (known === this.changes) await this.take(chats)
      } while (known !== this.changes && this.store.isShown)
    } catch (failure) {
      historyError = messageOf(failure, 'Chat history is unavailable right now.')
    }
    if (!this.store.isShown) return
    this.store.set({ historyError, historyLoading: false })
    this.parts.onRead()
  }

  async take(rows: readonly VynAiChatSummary[]): Promise<void> {
    if (!this.store.isShown) return
    this.parts.tracked.follow(
      rows.map(({ id }) => id),
      this.store.get().chatId,
    )
    this.forgetUntracked()
    const followed = rows.filter(({ id }) => this.parts.tracked.has(id))
    await Promise.all(followed.map(({ id, event_version }) => this.parts.events.admits(id, event_version)))
    if (this.store.isShown) this.apply(rows)
  }

  /** The chat's events are followed, listed or not. `isReceipted` says that the service has just confirmed it to us. */
  follow(id: number, { isReceipted } = { isReceipted: false }): void {
    this.parts.tracked.preserve(id, this.store.get().chatId, isReceipted)
    this.forgetUntracked()
  }

  /** Chats that are followed no more don't work either, as far as anyone can tell. */
  private forgetUntracked(): void {
    const { activityByChat } = this.store.get()
    const kept = [...activityByChat].filter(([id]) => this.parts.tracked.has(id))
    if (kept.length < activityByChat.size) this.store.set({ activityByChat: new Map(kept) })
  }

  private apply(rows: readonly VynAiChatSummary[]): void {
    const { chats: shownRows, activityByChat } = this.store.get()
    const activities = new Map([...activityByChat].filter(([id]) => this.parts.tracked.has(id)))
    const shown = new Map(shownRows.map(row => [row.id, row]))
    const chats = rows.map(row => {
      const chat = this.parts.tracked.get(row.id)
      if (!chat) return row
      const isCurrent = row.event_version === undefined ? chat.version === 0 : row.event_version === chat.version
      if (!isCurrent) return shown.get(row.id) ?? row
      this.takeActivity(row, activities)
      return row
    })
    const listed = new Set(rows.map(({ id }) => id))
    // Listed again: the list tells when they go.
    for (const id of listed) this.older.delete(id)
    const unlisted = [...activities]
      .filter(([id]) => !listed.has(id))
      .sort(([left], [right]) => right - left)
      .map(([id, activity]) => this.unlistedRow(id, activity))
    const listedNow = this.parts.records.withKept([...unlisted, ...chats])
    // Without a turn the page's clock stands still, and the list is grouped by days.
    this.store.set({ activityByChat: activities, chats: listedNow, now: this.parts.clock.now() })
  }

  private takeActivity(row: VynAiChatSummary, activities: Map<number, ChatActivity>): void {
    const working = vynChatIsWorking(row)
    this.parts.preview.authority(row.id, row.event_version ?? 0, working)
    if (!working) {
      activities.delete(row.id)
      this.parts.records.noteFailure(row.id, row.last_failure_reason)
      return
    }
    const { status, progress, activity, delayed, execution_queued_at, execution_last_progress_at } = row
    const news = {
      status,
      progress,
      activity,
      queuedSince: row.queued_since ?? execution_queued_at,
      delayed,
      progressStamp: execution_last_progress_at ?? row.last_activity_at,
    }
    activities.set(row.id, mergeChatActivity(activities.get(row.id), news, this.parts.clock.now()))
  }

  /** The service works on it, so it exists: the list just doesn't know it yet. */
  private unlistedRow(id: number, { status, progress }: ChatActivity): VynAiChatSummary {
    const row = this.parts.records.rowOf(id) ?? {
      id,
      title: `Chat ${id}`,
      created_at: null,
      last_activity_at: null,
      project_id: null,
      archived_at: null,
    }
    return { ...row, status, progress }
  }
}
