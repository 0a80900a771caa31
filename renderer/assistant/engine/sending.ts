// Sending a message. It is shown at once and sent once, however often Enter is pressed; what can't be sent goes back to
// where it was written.

import type { VynAiMessage, VynAiSendInput, VynAiSendReceipt } from '../../../shared/assistant/index.ts'
import { MAX_CHAT_TITLE_LENGTH } from '../../../shared/assistant/limits.ts'
import { beginning } from '../../../shared/plain-checks.ts'
import { messageOf } from '../../kit/index.ts'
import type { ChatEvents } from './chat-events.ts'
import type { ChatList } from './chat-list.ts'
import type { ChatRecords } from './chat-records.ts'
import type { Clock } from './clock.ts'
import { type ConversationStore, withMember } from './conversation-store.ts'
import { currentReplies, lastOwnerBody } from './current-turn.ts'
import { type Attempt, type Draft, type Drafts, sendKeyOf, signatureOf } from './drafts.ts'
import type { LiveReply } from './live-reply.ts'
import { orderMessages } from './message-order.ts'
import { vynAiFailureLeftRecordsUnchanged } from './notices.ts'
import type { AssistantService, ConversationPage } from './outside.ts'
import type { Transcript } from './transcript.ts'
import type { TurnControl } from './turn-control.ts'

/** One message on its way. */
interface Sending {
  /**
   * Computed once in `begin` from the state at that moment. `accepted` and `failed` release
   * exactly this key, even if the store shows another chat by then.
   */
  sendKey: string
  /**
   * Compared by reference with the store's current view. Once they differ, the outcome no longer
   * touches the messages on screen.
   */
  view: object
  /**
   * Stays null for a message that starts a new chat, even after the receipt has named one; from
   * then on the receipt's `chat_id` is used.
   */
  chatId: number | null
  optimisticId: number
  /** What the composer held; null for a text that was not written there. */
  composed: Draft | null
  /**
   * Supplies the `clientToken` of the input. It is forgotten after a definite answer and kept with
   * the draft after an uncertain one.
   */
  attempt: Attempt
  /** Another turn of the chat runs: the message waits behind it. */
  isQueued: boolean
  input: VynAiSendInput
}

/** The mode of developers is never taken over from a receipt. */
const modeOf = ({ permission_mode }: VynAiSendReceipt) =>
  permission_mode === 'developer-mode' ? undefined : permission_mode

/**
 * Composer messages, plain texts and repeats all pass through `submit`, which either turns the
 * text into a guided retry or calls `begin` and then `deliver`. From there `accepted` or `failed`
 * settles the message. Each step after an await asks again what is shown, since the owner may have
 * moved on meanwhile.
 */
export class Sender {
  private lastOptimisticId = 0

  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      records: ChatRecords
      preview: LiveReply
      events: ChatEvents
      list: ChatList
      transcript: Transcript
      control: TurnControl
      drafts: Drafts
      service: Pick<AssistantService, 'send'>
      page: ConversationPage
      clock: Pick<Clock, 'now'>
      /** The next message of this chat was sent: one that failed before may come back. */
      onSent: (chatId: number) => void
      /** The service didn't find the chat, or something else that the message names. */
      onNotFound: (chatId: number) => void
    },
  ) {}

  /** The composer's message, or the text alone. */
  async send(text?: string): Promise<void> {
    const { draft, pendingAttachments, references } = this.store.get()
    if (text === undefined) await this.submit({ draft, pendingAttachments, references }, true)
    else await this.submit({ draft: text, pendingAttachments: [], references: [] }, false)
  }

  private async submit(content: Draft, isComposed: boolean): Promise<void> {
    const state = this.store.get()
    const { chatId, sendingKeys, stoppingChats, uploadingAttachment } = state
    const body = content.draft.trim()
    const hasContent = body !== '' || content.pendingAttachments.length > 0
    // One message per key at a time, and none while its chat is being stopped. There is no await
    // between this check and the marking of the key in `begin`, so a second Enter finds the key
    // taken.
    const isTaken = sendingKeys.has(sendKeyOf(state)) || (chatId !== null && stoppingChats.has(chatId))
    // A refused message changes nothing: the composer is emptied only in `begin` or `retryWith`,
    // so the text stays where it is.
    if (!this.store.isShown || !hasContent || isTaken) return
    if (this.parts.control.isOpening()) return
    // The file belongs to this message.
    if (isComposed && uploadingAttachment) return
    const blocked = isComposed && state.retrying === null && !this.parts.control.isBusy ? this.guidedReply(body) : null
    const { guidanceFor } = this.parts.drafts
    // The guidance target serves one submission, whichever way it goes. It is cleared only after
    // the checks above, so a refused submission keeps it, and the local copy lets `retryWith` put
    // it back.
    this.parts.drafts.guidanceFor = null
    if (blocked) await this.retryWith(blocked, body, guidanceFor)
    else await this.deliver(this.begin({ ...content, draft: body }, isComposed))
  }

  /** The last message once more, as a new one. */
  async sendAgain(): Promise<void> {
    const state = this.store.get()
    const last = lastOwnerBody(state.messages)
    const sendKey = sendKeyOf(state)
    if (!last || state.sendingKeys.has(sendKey)) return
    // Forgotten before `submit` runs, so that the repeat does not go out as a continuation of the
    // earlier attempt.
    this.parts.drafts.forgetAttempt(sendKey)
    // Stopping takes time, and `submit` writes to whatever chat is shown when it runs. Without
    // comparing the view afterwards, the text could land in a chat opened in the meantime.
    const { view } = this.store
    await this.parts.control.stop()
    const { body, attachments = [], references = [] } = last
    if (this.store.isShown && this.store.view === view)
      await this.submit({ draft: body, pendingAttachments: attachments, references }, false)
  }

  /** The reply that the composer's message is meant for, when it can still be retried. */
  private guidedReply(body: string): VynAiMessage | null {
    const state = this.store.get()
    const target = this.parts.drafts.guidanceFor
    // The text must still start with the beginning stored for the target. If the owner deletes or
    // rewrites that part, the result is null and the text goes out as an ordinary message.
    if (target === null || target.chatId !== state.chatId || !body.startsWith(target.beginning)) return null
    const reply = state.messages.find(({ id, role }) => id === target.messageId && role === 'vyn')
    if (!reply || reply.superseded_at) return null
    // A reply qualifies if it failed or if it is the blocked reply of the current turn. The latter
    // is tested by identity, so both sides must come from the same `state`.
    return reply.failure || reply === currentReplies(state).blockedReply ? reply : null
  }

  private async retryWith(reply: VynAiMessage, guidance: string, guidanceFor: Drafts['guidanceFor']): Promise<void> {
    const { chatId } = this.store.get()
    // Emptied before the wait, so that text found in the composer afterwards is known to be newer
    // and is not overwritten.
    this.store.set({ draft: '', pendingCaret: null })
    const mode = vynAiFailureLeftRecordsUnchanged(reply.failure) ? 'retry_only' : 'rollback_and_retry'
    const isAccepted = await this.parts.control.retry(reply, mode, guidance)
    const state = this.store.get()
    if (chatId === null) return
    if (isAccepted) {
      this.parts.onSent(chatId)
      return
    }
    // Something else is shown or being written: this comes back after it.
    if (!this.store.isShown || state.chatId !== chatId || state.draft.trim() !== '') {
      if (guidance !== '') this.parts.drafts.hold(chatId, { draft: guidance, pendingAttachments: [], references: [] })
      return
    }
    // Text and target come back together. With the text alone, the next Enter would send an
    // ordinary message instead of retrying the reply.
    this.parts.drafts.guidanceFor = guidanceFor
    this.store.set({ draft: guidance })
  }

  /**
   * Runs without an await: reading the state, showing the message and marking the key happen in
   * one go, so nothing can slip in between.
   */
  private begin(content: Draft, isComposed: boolean): Sending {
    const state = this.store.get()
    const { chatId, draftProjectId, activityByChat } = state
    const { draft: body, pendingAttachments: attachments, references } = content
    // Read once, so that the signature and the input sent to the service name the same mode.
    const permissionMode = this.parts.page.permissionMode()
    const sendKey = sendKeyOf(state)
    const signature = signatureOf(chatId, permissionMode, body, attachments, references)
    // In a chat that couldn't be read, what is read later may well be older.
    const unread = chatId === null ? 0 : Number.POSITIVE_INFINITY
    // Messages still on their way have negative ids and are skipped: with ids 41, 42 and -1000 the
    // newest is 42. Without a confirmed message, a new chat gives 0 and an existing one infinity,
    // which no message id exceeds.
    const newest = state.messages.findLast(({ id }) => id > 0)?.id ?? unread
    const attempt = this.parts.drafts.attempt(state, content, signature, newest)
    // An empty body falls through to the first attachment's name, then to the fixed text. The
    // title is sent only for a new chat.
    const title = beginning(body || attachments[0]?.name || 'Vyn AI chat', MAX_CHAT_TITLE_LENGTH)

    const now = this.parts.clock.now()
    // Ids stay negative and keep falling, so they never meet a confirmed id or each other. At time
    // 1000 the first is -1000; a second in the same millisecond gets -1001; if the clock then goes
    // back to 900, the next is -1002.
    this.lastOptimisticId = Math.min(-now, this.lastOptimisticId - 1)
    const message: VynAiMessage = {
      id: this.lastOptimisticId,
      role: 'owner',
      body,
      requires_owner_action: false,
      created_at: new Date(now).toISOString(),
      ...(attachments.length > 0 && { attachments: [...attachments] }),
      ...(references.length > 0 && { references: [...references] }),
    }
    // Whoever writes the same once more has written it.
    if (isComposed) this.parts.drafts.returned = null
    this.parts.page.showEnd()
    this.parts.preview.beginSend(chatId)
    // One update marks the key, shows the message and empties the composer, so the text is never
    // seen in both places or in neither.
    this.store.set({
      error: '',
      sendingKeys: withMember(state.sendingKeys, sendKey, true),
      messages: [...state.messages, message],
      ...(isComposed && { draft: '', pendingAttachments: [], references: [] }),
    })
    return {
      sendKey,
      view: this.store.view,
      chatId,
      optimisticId: message.id,
      composed: isComposed ? content : null,
      attempt,
      isQueued: chatId !== null && activityByChat.has(chatId),
      input: {
        chatId,
        body,
        ...(chatId === null && { title }),
        clientToken: attempt.clientToken,
        permissionMode,
        ...(attachments.length > 0 && { attachmentIds: attachments.map(({ id }) => id) }),
        ...(references.length > 0 && { references: [...references] }),
        ...(chatId === null && draftProjectId !== null && { projectId: draftProjectId }),
      },
    }
  }

  private async deliver(sending: Sending): Promise<void> {
    // A rejected call doesn't tell whether the message arrived. It is therefore treated like an
    // answer that asks for the same token again.
    const answer = await this.parts.service.send(sending.input).catch(failure => ({
      error: messageOf(failure, ''),
      retry_same_token: true,
    }))
    const isFailure = 'error' in answer
    const isUncertain = isFailure && answer.retry_same_token
    // A receipt or a definite refusal ends the attempt. After an uncertain failure it stays, so
    // that sending the same content again can use the same token.
    if (!isUncertain) this.parts.drafts.forgetAttempt(sending.sendKey, sending.attempt)
    if (isFailure) {
      this.failed(sending, isUncertain, answer.error || 'Vyn AI could not accept that message.')
      const isMissed = 'kind' in answer && answer.kind === 'gone'
      // Reported only after `failed` has released the key and put the text back, and only while
      // that chat is still in view.
      if (isMissed && sending.chatId !== null && this.isInView(sending)) this.parts.onNotFound(sending.chatId)
    } else if (this.store.isShown) await this.accepted(sending, answer)
  }

  private isInView({ view }: Sending): boolean {
    return this.store.isShown && this.store.view === view
  }

  private async accepted(sending: Sending, receipt: VynAiSendReceipt): Promise<void> {
    const { chat_id, message_id, event_version } = receipt
    if (this.isInView(sending)) this.parts.preview.confirmSend(chat_id, message_id, event_version ?? 0)
    this.parts.control.expect(chat_id, event_version)
    // The receipt may be overtaken by newer events while this waits. An outdated one still
    // confirms the message but no longer changes the chat's activity, row or permission mode.
    const isCurrent = await this.parts.events.admits(chat_id, event_version)
    if (!this.store.isShown) return
    // Released whether or not the receipt is current; otherwise the key would stay taken and block
    // the next message.
    this.store.markSending(sending.sendKey, false)
    if (isCurrent) this.takeReceipt(sending, receipt)
    const { projectId } = sending.input
    if (projectId !== undefined) {
      this.parts.page.expandProject(projectId)
      this.parts.page.refreshProjects()
    }
    // Asked anew, because the view may have changed during the wait above.
    if (this.isInView(sending)) this.confirm(sending, receipt, isCurrent)
    this.store.set({ now: this.parts.clock.now() })
    await this.followUp(sending, chat_id)
  }

  private takeReceipt({ chatId, isQueued, input }: Sending, receipt: VynAiSendReceipt): void {
    const { chat_id, event_version, execution_id, execution_state } = receipt
    const status = isQueued ? 'queued' : 'working'
    // Progress already known for a running turn is kept, so a queued message doesn't set it back
    // to 0.
    const progress = this.store.get().activityByChat.get(chat_id)?.progress ?? 0
    this.parts.records.noteActivity(chat_id, { working: true, status, progress })
    this.parts.records.patchRow(chat_id, {
      permission_mode: modeOf(receipt),
      title: input.title,
      status,
      progress,
      event_version,
      execution_id,
      execution_state,
      last_activity_at: new Date(this.parts.clock.now()).toISOString(),
      ...(chatId === null && { project_id: input.projectId ?? null }),
    })
  }

  /** The message has its place in the chat, which a new chat has only now. */
  private confirm({ optimisticId }: Sending, receipt: VynAiSendReceipt, isCurrent: boolean): void {
    const { chat_id, message_id } = receipt
    const { chatId, messages } = this.store.get()
    // What failed before this message belongs to the same conversation, and comes back once its transcript was read.
    if (chatId !== chat_id) this.parts.drafts.move(chatId, chat_id)
    // The transcript may already hold the message under its real id. If 57 is listed, the
    // temporary -1000 is removed, since renaming it would show the message twice; otherwise -1000
    // becomes 57.
    const isRead = messages.some(({ id }) => id === message_id)
    const confirmed = isRead
      ? messages.filter(({ id }) => id !== optimisticId)
      : messages.map(message => (message.id === optimisticId ? { ...message, id: message_id } : message))
    const mode = modeOf(receipt)
    // Sorted again because the id has changed. `chatId` above still holds the old value, which the
    // comparison below needs to notice a new chat.
    this.store.set({ chatId: chat_id, messages: orderMessages(confirmed) })
    if (isCurrent) this.store.set({ conversationPermission: mode ? { chatId: chat_id, mode } : null })
    if (chatId !== chat_id) this.parts.page.onChatSelected(chat_id)
  }

  private async followUp(sending: Sending, chatId: number): Promise<void> {
    try {
      if (this.isInView(sending)) await this.parts.transcript.reconcile(chatId)
    } catch (failure) {
      // The message itself was accepted, so a failed read is only shown as a notice, and the steps
      // below still run.
      if (this.isInView(sending)) this.store.tellUnread(messageOf(failure, 'Vyn AI stopped responding.'))
    }
    // The transcript may have shown that it has arrived after all.
    this.parts.onSent(chatId)
    await this.parts.list.refresh()
  }

  private failed(sending: Sending, isUncertain: boolean, error: string): void {
    const { attempt, chatId, composed, optimisticId, sendKey } = sending
    // Comes before any check of the view, so that a failure in a chat no longer open doesn't leave
    // its key taken.
    this.store.markSending(sendKey, false)
    const isInView = this.isInView(sending)
    if (isInView) {
      this.parts.preview.clear()
      // The list is read afresh, since other messages may have arrived during the call; only the
      // temporary one is taken out.
      this.store.set({ messages: this.store.get().messages.filter(({ id }) => id !== optimisticId) })
    }
    // It comes back at once, unless the next message is being written or another chat is open.
    const isApart = chatId === null && this.store.isShown && !isInView
    // A text that was not written in the composer is not put back there. The attempt goes along
    // only when the outcome is uncertain. `isApart` marks a message for a new chat that the owner
    // has left: its null id alone would not tell it from a new chat begun since.
    if (composed) this.parts.drafts.hold(chatId, composed, isUncertain ? attempt : undefined, isApart)
    if (isInView) this.store.set({ error })
  }
}
