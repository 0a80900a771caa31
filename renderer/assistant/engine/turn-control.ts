// Steering a turn that runs or has ended: stopping it, having it answered anew, asking how it stands.

import type { VynAiMessage, VynAiRetryMode } from '../../../shared/assistant/index.ts'
import { messageOf } from '../../kit/index.ts'
import type { ChatEvents } from './chat-events.ts'
import type { ChatList } from './chat-list.ts'
import type { ChatRecords } from './chat-records.ts'
import type { Clock } from './clock.ts'
import { type ConversationStore, withMember } from './conversation-store.ts'
import { sendKeyOf } from './drafts.ts'
import type { LiveReply } from './live-reply.ts'
import type { AssistantService, ConversationPage } from './outside.ts'
import type { Transcript } from './transcript.ts'

/**
 * Keeps no state of its own: what it knows of the chat is read from the shared store at the time
 * of each call. A receipt from the service changes the records only if `events.admits` lets its
 * version through.
 */
export class TurnControl {
  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      records: ChatRecords
      preview: LiveReply
      events: ChatEvents
      list: ChatList
      transcript: Transcript
      service: Pick<AssistantService, 'cancel' | 'retryMessage'>
      page: Pick<ConversationPage, 'stopReading'>
      clock: Pick<Clock, 'now'>
    },
  ) {}

  /**
   * A chat is busy while this view sends a message, while activity is recorded for it, or while it
   * is being stopped. Without a chat only the sending counts.
   */
  get isBusy(): boolean {
    const { chatId, viewVersion, sendingKeys, activityByChat, stoppingChats } = this.store.get()
    if (sendingKeys.has(sendKeyOf({ chatId, viewVersion }))) return true
    return chatId !== null && (activityByChat.has(chatId) || stoppingChats.has(chatId))
  }

  /** Nothing can be asked of a chat that is still opening, and the page says so. */
  isOpening(): boolean {
    const { chatLoading, settingsLoading } = this.store.get()
    const isOpening = chatLoading || settingsLoading
    if (isOpening) this.store.set({ composerHint: 'Wait a moment — the chat is still opening.' })
    return isOpening
  }

  /** The service has accepted something for this chat: its next events are awaited, and its transcript will be read. */
  expect(chatId: number, version: number | undefined): void {
    this.parts.list.follow(chatId, { isReceipted: true })
    this.parts.transcript.demand(chatId)
    this.parts.transcript.want(chatId, version)
  }

  async stop(): Promise<void> {
    const { chatId, activityByChat, stoppingChats, viewVersion } = this.store.get()
    // Nothing to stop, or a stop already under way: a second press sends no second request.
    if (chatId === null || !activityByChat.has(chatId) || stoppingChats.has(chatId)) return
    // The version is compared as well as the id, because a view can be replaced while the chat
    // stays the same, as `endReads` does.
    const isSameView = () => this.store.get().chatId === chatId && this.store.get().viewVersion === viewVersion
    this.parts.page.stopReading()
    this.parts.preview.interrupt(chatId)
    // Set before the first wait, so the page shows the stop at once and the check above holds back
    // a repeated call.
    this.markStopping(chatId, true)
    this.store.set({ error: '' })
    try {
      const receipt = await this.parts.service.cancel({ chatId })
      const isCurrent = await this.parts.events.admits(chatId, receipt.event_version)
      // Checked after both waits, as the page may have gone in the meantime. The `finally` block
      // still runs after this return.
      if (!this.store.isShown) return
      // A receipt that isn't admitted changes no record, but the reads are ended all the same.
      if (isCurrent) {
        const { status, progress, event_version, execution_id, execution_state } = receipt
        this.parts.records.noteActivity(chatId, { working: false, status, progress })
        this.parts.records.patchRow(chatId, { status, progress, event_version, execution_id, execution_state })
      }
      if (isSameView()) this.endReads(chatId)
    } catch (failure) {
      // After a switch to another chat the error would look like that chat's own.
      if (this.store.isShown && isSameView())
        this.store.set({ error: messageOf(failure, 'Vyn could not stop this response yet.') })
    } finally {
      // Runs on success, on failure and on the early return. A mark left behind would keep the
      // chat busy and turn down further stops.
      this.markStopping(chatId, false)
    }
  }

  /** What was asked for before the stop no longer counts. A chat that was still opening is read anew. */
  private endReads(chatId: number): void {
    const { viewVersion, chatLoading } = this.store.get()
    // `chatLoading` was read before it is cleared here, since it tells whether an opening was cut
    // short. Version 4 while loading becomes 5 with loading off, and the chat is then read again.
    this.store.set({ viewVersion: viewVersion + 1, chatLoading: false })
    if (chatLoading) this.checkStatus(chatId)
  }

  private markStopping(chatId: number, isStopping: boolean): void {
    if (this.store.isShown)
      this.store.set({ stoppingChats: withMember(this.store.get().stoppingChats, chatId, isStopping) })
  }

  /** Whether the service has accepted the retry. */
  async retry(reply: VynAiMessage, mode: VynAiRetryMode, guidance?: string): Promise<boolean> {
    const { chatId, retrying, messages } = this.store.get()
    // These silent refusals come before the check for an opening chat, so the hint appears only
    // for a retry that could otherwise go ahead.
    if (chatId === null || retrying !== null || this.isBusy || reply.id < 1 || reply.role !== 'vyn') return false
    // The transcript may come as it was before the retry, with messages that the page hasn't seen.
    if (this.isOpening()) return false
    // What comes during the wait may already be the new answer.
    const setAside = new Set(messages.filter(({ id }) => id >= reply.id).map(({ id }) => id))
    // Set before the wait, which makes a second retry return false until this one has ended.
    this.store.set({ retrying: reply.id, error: '' })
    try {
      const receipt = await this.parts.service.retryMessage({
        chatId,
        messageId: reply.id,
        mode,
        ...(guidance && { guidance }),
      })
      // If another chat is open by now, the retry still counts as accepted, but `messages` belongs
      // to that chat and must not be marked.
      if (this.store.isShown && this.store.get().chatId === chatId) await this.begin(chatId, setAside, receipt)
      return true
    } catch (failure) {
      if (this.store.isShown) this.store.set({ error: messageOf(failure, 'Vyn AI could not retry that answer.') })
      return false
    } finally {
      if (this.store.isShown) this.store.set({ retrying: null })
    }
  }

  private async begin(
    openChat: number,
    setAside: ReadonlySet<number>,
    { chat_id = openChat, event_version }: { chat_id?: number; event_version?: number },
  ): Promise<void> {
    const now = new Date(this.parts.clock.now()).toISOString()
    // Works on the messages as they are now, with the ids from before the wait. If 11 to 13 were
    // set aside and 14 came meanwhile, 14 stays unmarked. A message that was already superseded
    // keeps its earlier time.
    this.store.set({
      showSuperseded: false,
      messages: this.store
        .get()
        .messages.map(message =>
          setAside.has(message.id) && !message.superseded_at ? { ...message, superseded_at: now } : message,
        ),
    })
    // Comes before the version check, so the transcript is asked for even when the receipt is not
    // admitted.
    this.expect(chat_id, event_version)
    if (!(await this.parts.events.admits(chat_id, event_version)) || !this.store.isShown) return
    const turn = { status: 'working', progress: 0 }
    this.parts.records.noteActivity(chat_id, { ...turn, working: true })
    this.parts.records.patchRow(chat_id, { ...turn, event_version, last_activity_at: now })
  }

  /**
   * The default is worked out at each call, so without an argument this checks the chat that is
   * open at that moment.
   */
  checkStatus(chatId = this.store.get().chatId): void {
    if (chatId === null) return
    this.store.set({ error: '' })
    this.parts.transcript.demand(chatId)
    this.parts.transcript.showFailure(
      this.parts.transcript.reconcile(chatId),
      chatId,
      'Vyn AI state could not be checked.',
    )
    void this.parts.list.refresh()
  }
}
