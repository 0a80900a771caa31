/*
 * Sends the owner's feedback on documents, then brings the page in line with the turn it starts.
 * `submit` makes the request and hands back the answer without touching the messages. With a
 * receipt, `submitted` has to be called separately: it shows the feedback as an owner message at
 * once, and `followUp` then updates the chat's activity and row and reads the transcript and the
 * list.
 */
import type {
  VynAiDocumentFeedback,
  VynAiFeedbackReceipt,
  VynAiRetryableFailure,
} from '../../../shared/assistant/index.ts'
import { messageOf } from '../../kit/index.ts'
import type { ChatEvents } from './chat-events.ts'
import type { ChatList } from './chat-list.ts'
import type { ChatRecords } from './chat-records.ts'
import type { Clock } from './clock.ts'
import type { ConversationStore } from './conversation-store.ts'
import { sendKeyOf } from './drafts.ts'
import { orderMessages } from './message-order.ts'
import type { AssistantService } from './outside.ts'
import type { Transcript } from './transcript.ts'
import type { TurnControl } from './turn-control.ts'

/** What the owner says to documents that the assistant has prepared. It starts a turn as a message does. */
export class DocumentFeedback {
  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      records: ChatRecords
      events: ChatEvents
      list: ChatList
      transcript: Transcript
      control: TurnControl
      service: Pick<AssistantService, 'documentFeedback'>
      clock: Pick<Clock, 'now'>
    },
  ) {}

  async submit(feedback: VynAiDocumentFeedback): Promise<VynAiFeedbackReceipt | VynAiRetryableFailure> {
    const { chatId, viewVersion, chatLoading, settingsLoading, sendingKeys, stoppingChats } = this.store.get()
    // For chat 7 this is `chat:7`, whatever `viewVersion` is: the version counts only in the keys
    // of new chats.
    const sendKey = sendKeyOf({ chatId: feedback.chatId, viewVersion })
    const isReady =
      feedback.chatId === chatId &&
      !chatLoading &&
      !settingsLoading &&
      !sendingKeys.has(sendKey) &&
      !stoppingChats.has(chatId)
    if (!isReady) return { error: 'Wait for the chat to be ready before sending feedback.', retry_same_token: false }
    // Nothing is awaited between the check and this mark, so no second call can slip in between.
    this.store.markSending(sendKey, true)
    try {
      // Without `await`, `finally` would release the key while the request is still running.
      return await this.parts.service.documentFeedback(feedback)
    } finally {
      this.store.markSending(sendKey, false)
    }
  }

  submitted(receipt: VynAiFeedbackReceipt, text: string): void {
    if (!this.store.isShown) return
    const { chat_id, message_id, event_version } = receipt
    this.parts.control.expect(chat_id, event_version)
    const { chatId, messages } = this.store.get()
    const created_at = new Date(this.parts.clock.now()).toISOString()
    // The transcript may have brought the message before the receipt got here; it must not appear
    // twice.
    if (chatId === chat_id && !messages.some(({ id }) => id === message_id)) {
      const message = { id: message_id, role: 'owner', body: text, requires_owner_action: false, created_at } as const
      this.store.set({ messages: orderMessages([...messages, message]) })
    }
    void this.followUp(receipt, created_at)
  }

  private async followUp(receipt: VynAiFeedbackReceipt, now: string): Promise<void> {
    const { chat_id, event_version, execution_id, execution_state } = receipt
    // Taken before the first wait and compared by identity: a user who leaves this chat and
    // returns has another view, and gets neither this reading nor its notice.
    const { view } = this.store
    const isInView = () => this.store.isShown && this.store.view === view && this.store.get().chatId === chat_id
    try {
      // When this is false, the working state is skipped, but the transcript and the list are
      // still read.
      const isCurrent = await this.parts.events.admits(chat_id, event_version)
      if (!this.store.isShown) return
      if (isCurrent) {
        const turn = { status: 'working', progress: 0 }
        this.parts.records.noteActivity(chat_id, { ...turn, working: true })
        this.parts.records.patchRow(chat_id, {
          ...turn,
          event_version,
          execution_id,
          execution_state,
          last_activity_at: now,
        })
      }
      if (isInView()) await this.parts.transcript.reconcile(chat_id)
      // The list covers other chats too, so it is read even when the user has moved on.
      await this.parts.list.refresh()
    } catch (failure) {
      const fallback = 'Feedback was accepted. Reconnect to see the latest response.'
      if (isInView()) this.store.tellUnread(messageOf(failure, fallback))
    }
  }
}
