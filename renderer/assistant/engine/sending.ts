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
import { type Draft, type Drafts, sendKeyOf, signatureOf } from './drafts.ts'
import type { LiveReply } from './live-reply.ts'
import { orderMessages } from './message-order.ts'
import { vynAiFailureLeftRecordsUnchanged } from './notices.ts'
import type { AssistantService, ConversationPage } from './outside.ts'
import type { Transcript } from './transcript.ts'
import type { TurnControl } from './turn-control.ts'

/** One message on its way. */
interface Sending {
  sendKey: string
  view: object
  chatId: number | null
  optimisticId: number
  /** What the composer held; null for a text that was not written there. */
  composed: Draft | null
  /** Another turn of the chat runs: the message waits behind it. */
  isQueued: boolean
  input: VynAiSendInput
}

/** The mode of developers is never taken over from a receipt. */
const modeOf = ({ permission_mode }: VynAiSendReceipt) =>
  permission_mode === 'developer-mode' ? undefined : permission_mode

export class Sender {
  private lastOptimisticId = 0

  constructor(
    private readonly store: ConversationStore,
    private readonly records: ChatRecords,
    private readonly preview: LiveReply,
    private readonly events: ChatEvents,
    private readonly list: ChatList,
    private readonly transcript: Transcript,
    private readonly control: TurnControl,
    private readonly drafts: Drafts,
    private readonly service: Pick<AssistantService, 'send'>,
    private readonly page: ConversationPage,
    private readonly clock: Pick<Clock, 'now'>,
  ) {}

  /** The composer's message, or the text alone. */
  async send(text?: string): Promise<void> {
    const state = this.store.get()
    const { chatId, sendingKeys, stoppingChats, chatLoading, settingsLoading, uploadingAttachment } = state
    const body = (text ?? state.draft).trim()
    const isComposed = text === undefined
    const hasContent = body !== '' || (isComposed && state.pendingAttachments.length > 0)
    const isTaken = sendingKeys.has(sendKeyOf(state)) || (chatId !== null && stoppingChats.has(chatId))
    if (!this.store.isShown || !hasContent || isTaken) return
    if (chatLoading || settingsLoading) {
      this.store.set({ composerHint: 'Wait a moment — the chat is still opening.' })
      return
    }
    // The file belongs to this message.
    if (isComposed && uploadingAttachment) return
    this.store.set({ composerHint: '' })
    const blocked = isComposed && state.retrying === null && !this.control.isBusy ? this.guidedReply(body) : null
    const { guidanceFor } = this.drafts
    this.drafts.guidanceFor = null
    if (blocked) await this.retryWith(blocked, body, guidanceFor)
    else await this.deliver(this.begin(body, isComposed))
  }

  /** The last message once more, as a new one. */
  async sendAgain(): Promise<void> {
    const state = this.store.get()
    const body = lastOwnerBody(state.messages)
    const sendKey = sendKeyOf(state)
    if (body === '' || state.sendingKeys.has(sendKey)) return
    this.drafts.forgetAttempt(sendKey)
    const { view } = this.store
    await this.control.stop()
    if (this.store.isShown && this.store.view === view) await this.send(body)
  }

  markSending(sendKey: string, isSending: boolean): void {
    if (this.store.isShown)
      this.store.set({ sendingKeys: withMember(this.store.get().sendingKeys, sendKey, isSending) })
  }

  /** The reply that the composer's message is meant for, when it can still be retried. */
  private guidedReply(body: string): VynAiMessage | null {
    const state = this.store.get()
    const target = this.drafts.guidanceFor
    if (target === null || target.chatId !== state.chatId || !body.startsWith(target.beginning)) return null
    const reply = state.messages.find(({ id, role }) => id === target.messageId && role === 'vyn')
    if (!reply || reply.superseded_at) return null
    return reply.failure || reply === currentReplies(state).blockedReply ? reply : null
  }

  private async retryWith(reply: VynAiMessage, guidance: string, guidanceFor: Drafts['guidanceFor']): Promise<void> {
    const { chatId } = this.store.get()
    this.store.set({ draft: '', pendingCaret: null })
    const mode = vynAiFailureLeftRecordsUnchanged(reply.failure) ? 'retry_only' : 'rollback_and_retry'
    const isAccepted = await this.control.retry(reply, mode, guidance)
    const state = this.store.get()
    if (isAccepted || chatId === null) return
    // Something else is shown or being written: this comes back after it.
    if (!this.store.isShown || state.chatId !== chatId || state.draft.trim() !== '') {
      this.holdText(chatId, guidance)
      return
    }
    this.drafts.guidanceFor = guidanceFor
    this.store.set({ draft: guidance })
  }

  private holdText(chatId: number | null, draft: string, sendKey = `chat:${chatId}`): void {
    if (draft !== '') this.drafts.hold(chatId, sendKey, { draft, pendingAttachments: [], references: [] })
  }

  private begin(body: string, isComposed: boolean): Sending {
    const state = this.store.get()
    const { chatId, draftProjectId, activityByChat } = state
    const attachments = isComposed ? state.pendingAttachments : []
    const references = isComposed ? state.references : []
    const permissionMode = this.page.permissionMode()
    const sendKey = sendKeyOf(state)
    const signature = signatureOf(chatId, permissionMode, body, attachments, references)
    const clientToken = this.drafts.tokenFor(sendKey, signature)
    const title = beginning(body || attachments[0]?.name || 'Vyn AI chat', MAX_CHAT_TITLE_LENGTH)

    const now = this.clock.now()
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
    this.page.showEnd()
    this.preview.beginSend(chatId)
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
      composed: isComposed ? { draft: body, pendingAttachments: attachments, references } : null,
      isQueued: chatId !== null && activityByChat.has(chatId),
      input: {
        chatId,
        body,
        ...(chatId === null && { title }),
        clientToken,
        permissionMode,
        ...(attachments.length > 0 && { attachmentIds: attachments.map(({ id }) => id) }),
        ...(references.length > 0 && { references: [...references] }),
        ...(chatId === null && draftProjectId !== null && { projectId: draftProjectId }),
      },
    }
  }

  private async deliver(sending: Sending): Promise<void> {
    const answer = await this.service.send(sending.input).catch(failure => ({
      error: messageOf(failure, ''),
      retry_same_token: true,
    }))
    const isFailure = 'error' in answer
    if (!isFailure || !answer.retry_same_token) this.drafts.forgetAttempt(sending.sendKey)
    if (isFailure) this.failed(sending, answer.error || 'Vyn AI could not accept that message.')
    else if (this.store.isShown) await this.accepted(sending, answer)
  }

  private isInView({ view }: Sending): boolean {
    return this.store.isShown && this.store.view === view
  }

  private async accepted(sending: Sending, receipt: VynAiSendReceipt): Promise<void> {
    const { chat_id, message_id, event_version } = receipt
    if (this.isInView(sending)) this.preview.confirmSend(chat_id, message_id, event_version ?? 0)
    this.control.expect(chat_id, event_version)
    const isCurrent = await this.events.admits(chat_id, event_version)
    if (!this.store.isShown) return
    this.markSending(sending.sendKey, false)
    if (isCurrent) this.takeReceipt(sending, receipt)
    const { projectId } = sending.input
    if (projectId !== undefined) {
      this.page.expandProject(projectId)
      this.page.refreshProjects()
    }
    if (this.isInView(sending)) this.confirm(sending, receipt, isCurrent)
    this.store.set({ now: this.clock.now() })
    await this.followUp(sending, chat_id)
  }

  private takeReceipt({ chatId, isQueued, input }: Sending, receipt: VynAiSendReceipt): void {
    const { chat_id, event_version, execution_id, execution_state } = receipt
    const status = isQueued ? 'queued' : 'working'
    const progress = this.store.get().activityByChat.get(chat_id)?.progress ?? 0
    this.records.noteActivity(chat_id, { working: true, status, progress })
    this.records.patchRow(chat_id, {
      permission_mode: modeOf(receipt),
      title: input.title,
      status,
      progress,
      event_version,
      execution_id,
      execution_state,
      last_activity_at: new Date(this.clock.now()).toISOString(),
      ...(chatId === null && { project_id: input.projectId ?? null }),
    })
  }

  /** The message has its place in the chat, which a new chat has only now. */
  private confirm({ optimisticId }: Sending, receipt: VynAiSendReceipt, isCurrent: boolean): void {
    const { chat_id, message_id } = receipt
    const { chatId, messages } = this.store.get()
    const isRead = messages.some(({ id }) => id === message_id)
    const confirmed = isRead
      ? messages.filter(({ id }) => id !== optimisticId)
      : messages.map(message => (message.id === optimisticId ? { ...message, id: message_id } : message))
    const mode = modeOf(receipt)
    this.store.set({ chatId: chat_id, messages: orderMessages(confirmed) })
    if (isCurrent) this.store.set({ conversationPermission: mode ? { chatId: chat_id, mode } : null })
    if (chatId !== chat_id) this.page.onChatSelected(chat_id)
  }

  private async followUp(sending: Sending, chatId: number): Promise<void> {
    try {
      if (this.isInView(sending)) await this.transcript.reconcile(chatId)
      await this.list.refresh()
    } catch (failure) {
      if (this.isInView(sending)) this.store.set({ error: messageOf(failure, 'Vyn AI stopped responding.') })
    }
  }

  private failed(sending: Sending, error: string): void {
    const { composed, optimisticId, chatId, sendKey } = sending
    this.markSending(sendKey, false)
    if (!this.isInView(sending)) {
      if (composed) this.drafts.hold(chatId, sendKey, composed)
      return
    }
    this.preview.clear()
    const { messages, draft, pendingAttachments, references } = this.store.get()
    // The next message is being written: this one comes back after it.
    if (composed && draft.trim() !== '') this.holdText(chatId, composed.draft, sendKey)
    this.store.set({
      error,
      messages: messages.filter(({ id }) => id !== optimisticId),
      ...(composed && {
        draft: draft.trim() === '' ? composed.draft : draft,
        pendingAttachments: pendingAttachments.length === 0 ? composed.pendingAttachments : pendingAttachments,
        references: references.length === 0 ? composed.references : references,
      }),
    })
  }
}
