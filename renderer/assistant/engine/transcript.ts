// The open chat's transcript, read as far as anyone has announced. It is never polled: each read has a reason, and one
// that the service hasn't caught up with yet is repeated a few times only.

import type { VynAiMessage, VynAiTranscriptChat } from '../../../shared/assistant/index.ts'
import { MAX_TRANSCRIPT_MESSAGES } from '../../../shared/assistant/limits.ts'
import { messageOf } from '../../kit/index.ts'
import { applyChatActivitySnapshot } from './activity-snapshots.ts'
import type { ChatEvents } from './chat-events.ts'
import type { ChatList } from './chat-list.ts'
import type { ChatRecords } from './chat-records.ts'
import type { Clock } from './clock.ts'
import type { ConversationStore } from './conversation-store.ts'
import type { LiveReply } from './live-reply.ts'
import { deduplicateMessages } from './message-order.ts'
import type { AssistantService } from './outside.ts'
import type { TrackedChat, TrackedChats } from './tracked-chats.ts'

const MAX_PAGES = 50
const MAX_PULLS = 3
const FOLLOW_UP_DELAY_MS = 250

export const NOT_RECONCILED = 'Vyn AI state could not be reconciled.'

/** What a reading of the transcript has brought. */
interface Reading {
  chat: VynAiTranscriptChat
  messages: VynAiMessage[]
}

export class Transcript {
  private demands = 0
  /** Up to here the open chat's transcript has been read. Messages that we wrote ourselves may lie beyond. */
  private lastMessageId = 0

  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      tracked: TrackedChats
      records: ChatRecords
      preview: LiveReply
      events: ChatEvents
      list: ChatList
      service: Pick<AssistantService, 'messages'>
      clock: Pick<Clock, 'after'>
    },
  ) {}

  /** An event or an answer has named this version of the chat: its transcript is read up to there. */
  want(id: number, version: number | undefined): void {
    const chat = this.parts.tracked.get(id)
    if (chat && version !== undefined) chat.wanted = Math.max(chat.wanted, version)
  }

  /** The next reconciliation reads the transcript whatever the versions say. */
  demand(id: number): void {
    const chat = this.parts.tracked.get(id)
    if (chat) chat.demand = ++this.demands
  }

  /** Another chat is open, and this much of it is known. */
  begin(messages: readonly VynAiMessage[]): void {
    this.lastMessageId = messages.at(-1)?.id ?? 0
  }

  /**
   * Reads page after page while `isOwner` holds, else gives null. A reading that would not end fails with the sentence.
   */
  async read(id: number, after: number, isOwner: () => boolean, tooLong: string): Promise<Reading | null> {
    const messages: VynAiMessage[] = []
    for (let pages = 0; pages < MAX_PAGES; pages++) {
      if (!isOwner()) return null
      const page = await this.parts.service.messages(after > 0 ? { chatId: id, after } : { chatId: id })
      if (!isOwner()) return null
      for (const message of page.messages) messages.push(message)
      if (page.messages.length < MAX_TRANSCRIPT_MESSAGES) {
        this.store.noteRead()
        return { chat: page.chat, messages }
      }
      const newest = page.messages.at(-1)?.id ?? 0
      if (newest <= after) throw new Error('Vyn returned a transcript page that did not advance.')
      after = newest
    }
    throw new Error(tooLong)
  }

  /** Takes over what the transcript says of the chat itself, unless more is known already. */
  async takeHeader({ chat, messages }: Reading, isOwner: () => boolean): Promise<boolean> {
    const { id, event_version, working, status, progress, activity, delayed } = chat
    const isCurrent = await this.parts.events.admits(id, event_version)
    if (!isCurrent || !isOwner()) return false
    const { execution_id, execution_state, queued_since, permission_mode, last_failure_reason } = chat
    const newest = messages.at(-1)?.created_at
    this.parts.preview.authority(id, event_version ?? 0, working)
    this.store.set({
      messages: applyChatActivitySnapshot(this.store.get().messages, chat.activity_snapshot),
      conversationPermission: this.permissionOf(id, permission_mode),
    })
    this.parts.records.noteActivity(id, {
      working,
      status,
      progress,
      activity,
      queuedSince: queued_since ?? chat.execution_queued_at,
      delayed,
      progressStamp: chat.execution_last_progress_at ?? chat.last_activity_at ?? newest ?? null,
    })
    this.parts.records.noteFailure(id, last_failure_reason)
    this.parts.records.patchRow(id, {
      // The list and the events know of a new name. This one may be older than what the user has just written.
      title: this.parts.records.rowOf(id) ? undefined : chat.title,
      permission_mode,
      status,
      progress,
      activity,
      event_version,
      execution_id,
      execution_state,
      queued_since,
      delayed,
      last_failure_reason,
      last_activity_at: newest ?? undefined,
    })
    return true
  }

  /** A mode that isn't told stays as it was for the same chat. */
  private permissionOf(chatId: number, mode: VynAiTranscriptChat['permission_mode']) {
    const held = this.store.get().conversationPermission
    return { chatId, mode: mode ?? (held?.chatId === chatId ? held.mode : undefined) }
  }

  /** Brings what is new in the open chat. Null when the page has moved on. */
  private async pull(chat: TrackedChat): Promise<{ version: number | undefined } | null> {
    const { viewVersion } = this.store.get()
    const isOwner = () => this.isOpen(chat, viewVersion)
    const tooLong = 'This conversation has too many new messages to refresh safely right now.'
    const reading = await this.read(chat.id, this.lastMessageId, isOwner, tooLong)
    if (!reading) return null
    this.lastMessageId = Math.max(this.lastMessageId, reading.messages.at(-1)?.id ?? 0)
    this.store.set({ messages: deduplicateMessages(this.store.get().messages, reading.messages) })
    const isTaken = await this.takeHeader(reading, isOwner)
    if (isTaken && !reading.chat.working && chat.isListBehind && isOwner()) {
      chat.isListBehind = false
      void this.parts.list.refresh()
    }
    return isOwner() ? { version: reading.chat.event_version } : null
  }

  private isOpen(chat: TrackedChat, viewVersion: number): boolean {
    const state = this.store.get()
    return this.store.isShown && state.chatId === chat.id && state.viewVersion === viewVersion
  }

  /**
   * Brings a chat up to date: its events, and the transcript when it is open. Fails when the transcript can't be read.
   * `isListFresh` says that the list of chats has just been read: reading it again would only bring this call back.
   */
  reconcile(id: number, { isListFresh = false } = {}): Promise<void> {
    if (!this.store.isShown) return Promise.resolve()
    const chat = this.parts.tracked.get(id)
    if (!chat) return this.parts.list.refresh()
    if (!isListFresh) chat.isListBehind = true
    return chat.followUp ? Promise.resolve() : this.run(chat, MAX_PULLS)
  }

  private run(chat: TrackedChat, maxPulls: number): Promise<void> {
    if (chat.reconciliation) return chat.reconciliation
    const isOwner = () => this.store.isShown && this.parts.tracked.holds(chat) && chat.reconciliation === running
    // The event that started it is handled to its end first.
    const running: Promise<void> = Promise.resolve()
      .then(() => (isOwner() ? this.bringUpToDate(chat, maxPulls, isOwner) : undefined))
      .then(() => {
        if (!isOwner()) return
        // From here on another call begins anew: joining this one it would bring nothing.
        chat.reconciliation = null
        this.planFollowUp(chat)
      })
      .finally(() => {
        if (chat.reconciliation === running) chat.reconciliation = null
      })
    chat.reconciliation = running
    return running
  }

  private async bringUpToDate(chat: TrackedChat, maxPulls: number, isOwner: () => boolean): Promise<void> {
    if (chat.isOverflowed || chat.early.size > 0) {
      const isReplayed = await this.parts.events.replay(chat)
      if (!isOwner()) return
      if (!isReplayed) {
        this.parts.events.overflow(chat)
        await this.parts.list.refresh()
        chat.isListBehind = false
        if (!isOwner()) return
      }
    }
    const { viewVersion, chatLoading } = this.store.get()
    if (chatLoading || !this.isOpen(chat, viewVersion)) return
    for (let pulls = 0; pulls < maxPulls && chat.owesPull; pulls++) {
      const { demand, wanted } = chat
      const pulled = await this.pull(chat)
      if (!pulled || !isOwner()) return
      if (chat.demand === demand) chat.demand = 0
      chat.pulled = Math.max(chat.pulled, pulled.version ?? wanted)
    }
  }

  /**
   * The service lags behind what it has announced, or more was announced just now: one more look a little later, and
   * then none for the same need.
   */
  private planFollowUp(chat: TrackedChat): void {
    const { wanted, demand, plannedFor } = chat
    const isPlanned = plannedFor.wanted >= wanted && plannedFor.demand >= demand
    if (!this.mayPull(chat) || isPlanned || chat.followUp) return
    chat.plannedFor = { wanted, demand }
    chat.followUp = this.parts.clock.after(FOLLOW_UP_DELAY_MS, () => {
      chat.followUp = null
      if (this.mayPull(chat)) this.showFailure(this.run(chat, 1), chat.id, NOT_RECONCILED)
      else if (chat.owesPull) chat.plannedFor = { wanted: 0, demand: 0 }
    })
  }

  private mayPull(chat: TrackedChat): boolean {
    const { chatId, chatLoading } = this.store.get()
    return this.store.isShown && this.parts.tracked.holds(chat) && chatId === chat.id && !chatLoading && chat.owesPull
  }

  /** The page's notice tells of it, as long as the chat is open. */
  showFailure(work: Promise<void>, id: number, fallback: string): void {
    work.catch(failure => {
      if (this.store.isShown && this.store.get().chatId === id) this.store.tellUnread(messageOf(failure, fallback))
    })
  }
}
