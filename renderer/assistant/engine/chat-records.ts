import type { VynAiChatSummary } from '../../../shared/assistant/index.ts'
import { compact } from '../../../shared/plain-checks.ts'
import { type ActivityNews, mergeChatActivity } from './chat-activity.ts'
import type { Clock } from './clock.ts'
import { type ConversationStore, withEntry } from './conversation-store.ts'
import type { Stop } from './outside.ts'

export type ChangeChats = (chats: readonly VynAiChatSummary[]) => readonly VynAiChatSummary[]

/** Writes down what becomes known of a single chat, open or not: its activity, its failure and its row in the list. */
export class ChatRecords {
  private readonly kept = new Set<ChangeChats>()

  constructor(
    private readonly store: ConversationStore,
    private readonly clock: Pick<Clock, 'now'>,
  ) {}

  /** The service doesn't know of the change yet: until the stop is called, whatever it says of chats gets it too. */
  keep(change: ChangeChats): Stop {
    this.kept.add(change)
    return () => void this.kept.delete(change)
  }

  withKept(chats: readonly VynAiChatSummary[]): readonly VynAiChatSummary[] {
    return [...this.kept].reduce((changed, change) => change(changed), chats)
  }

  noteActivity(id: number, { working, ...news }: ActivityNews & { working: boolean }): void {
    const { activityByChat, failureReasons } = this.store.get()
    const activity = working ? mergeChatActivity(activityByChat.get(id), news, this.clock.now()) : undefined
    this.store.set({
      activityByChat: withEntry(activityByChat, id, activity),
      // A chat that works again has not failed.
      failureReasons: working ? withEntry(failureReasons, id, undefined) : failureReasons,
    })
  }

  noteFailure(id: number, reason: string | null | undefined): void {
    const text = reason?.trim()
    if (text) this.store.set({ failureReasons: withEntry(this.store.get().failureReasons, id, text) })
  }

  /** Members without a value change nothing; null does. */
  patchRow(id: number, patch: Partial<VynAiChatSummary>): void {
    const { chats } = this.store.get()
    const held = this.rowOf(id)
    const row = held ? { ...held, ...compact(patch), id } : this.newRow(id, patch)
    const isListed = chats.some(chat => chat.id === id)
    this.store.set({
      chats: this.withKept(isListed ? chats.map(chat => (chat.id === id ? row : chat)) : [row, ...chats]),
    })
  }

  /** The open chat keeps its row when it has left the list: what it does then never makes a live one of it again. */
  rowOf(id: number): VynAiChatSummary | undefined {
    const { chats, openRow } = this.store.get()
    return chats.find(chat => chat.id === id) ?? (openRow?.id === id ? openRow : undefined)
  }

  private newRow(id: number, patch: Partial<VynAiChatSummary>): VynAiChatSummary {
    const now = new Date(this.clock.now()).toISOString()
    return compact({
      id,
      title: patch.title || `Chat ${id}`,
      permission_mode: patch.permission_mode,
      status: patch.status ?? 'unknown',
      progress: patch.progress ?? 0,
      created_at: patch.created_at ?? now,
      last_activity_at: patch.last_activity_at ?? now,
      project_id: patch.project_id ?? null,
      archived_at: patch.archived_at ?? null,
    })
  }
}
