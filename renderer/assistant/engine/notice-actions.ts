// What the buttons of a notice, of a blocked reply and of the turn as a whole do.

import type { VynAiMessage } from '../../../shared/assistant/index.ts'
import type { ChatList } from './chat-list.ts'
import type { Clock } from './clock.ts'
import { type ConversationStore, withMember } from './conversation-store.ts'
import { currentReplies, failureReasonOf } from './current-turn.ts'
import type { Drafts } from './drafts.ts'
import type { Opening } from './opening.ts'
import type { Stop } from './outside.ts'
import type { Sender } from './sending.ts'
import type { TurnControl } from './turn-control.ts'
import { withoutFullStop } from './turn-signal.ts'
import { fillTurnText, TURN_TEXTS, type TurnAction } from './turn-texts.ts'

const COPIED_MS = 1_500

/**
 * Hands each action to the part that carries it out. Only the admin request, the guided retry and
 * the question of what blocked use the message; runForTurn() finds one where the button belongs to
 * no single message.
 */
export class NoticeActions {
  private copied: Stop | null = null

  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      list: ChatList
      drafts: Drafts
      control: TurnControl
      sender: Sender
      opening: Opening
      openPath: (path: string) => void
      writeClipboard: (text: string) => Promise<void>
      clock: Pick<Clock, 'after'>
    },
  ) {}

  /**
   * Returns at once: asynchronous work is started here and not awaited.
   */
  run(action: TurnAction, message: VynAiMessage): void {
    switch (action) {
      case 'send_again':
      case 'try_again_after':
        void this.parts.sender.sendAgain()
        break
      case 'reconnect':
        void this.parts.list.refresh()
        this.parts.control.checkStatus()
        break
      case 'check_status':
        this.parts.control.checkStatus()
        break
      case 'stop':
        void this.parts.control.stop()
        break
      case 'new_chat':
        this.parts.opening.startNew()
        break
      case 'copy_admin_request':
      case 'contact_admin':
        void this.copyAdminRequest(message)
        break
      case 'open_approvals':
        this.parts.openPath('/native-approvals')
        break
      case 'retry_with_guidance':
        this.retryWithGuidance(message)
        break
      case 'what_blocked':
        this.whatBlocked(message)
        break
    }
  }

  /** Of the turn as a whole: it concerns the reply that tells why the turn failed, else the last one. */
  runForTurn(action: TurnAction): void {
    const { blockedReply, lastVynReply } = currentReplies(this.store.get())
    const reply = blockedReply ?? lastVynReply
    // These two are about a given reply and do nothing without one. The other actions still run,
    // with an empty system message of id 0 to fill the parameter.
    const needsReply = action === 'retry_with_guidance' || action === 'what_blocked'
    if (reply) this.run(action, reply)
    else if (!needsReply)
      this.run(action, { id: 0, role: 'system', body: '', requires_owner_action: false, created_at: null })
  }

  /** The composer's next message tells how to do it better. */
  retryWithGuidance(reply: VynAiMessage): void {
    const state = this.store.get()
    const { chatId, draft } = state
    // An empty public reason counts as none, so the reason found in the state is tried next.
    const reason = withoutFullStop(reply.failure?.public_reason || failureReasonOf(state) || '')
    const prefill = fillTurnText(TURN_TEXTS.blockedReply.retryPrefill, { reason })
    // A draft that has text is kept and the prefill dropped; either way the caret goes to the end.
    const text = draft.trim() === '' ? prefill : draft
    this.store.set({ draft: text, pendingCaret: text.length })
    // The reason may be reworded. Without "Try again" it is another question, which must not vanish into a retry.
    const tryAgain = prefill.slice(0, prefill.indexOf('.'))
    const beginning = text.startsWith(tryAgain) ? tryAgain : ''
    // Guidance needs an open chat and a reply with a positive id, as unconfirmed messages have
    // negative ones. Otherwise null also removes the guidance of an earlier click.
    this.parts.drafts.guidanceFor = chatId !== null && reply.id > 0 ? { chatId, messageId: reply.id, beginning } : null
  }

  /**
   * A reply with failure details opens or closes them in place. Without them there is nothing to
   * unfold, so the question is sent to the chat as a message.
   */
  whatBlocked(reply: VynAiMessage): void {
    const { blockedDetailsOpen } = this.store.get()
    if (!reply.failure) void this.parts.sender.send(TURN_TEXTS.blockedReply.whatBlockedFollowUp)
    else
      this.store.set({
        blockedDetailsOpen: withMember(blockedDetailsOpen, reply.id, !blockedDetailsOpen.has(reply.id)),
      })
  }

  async copyAdminRequest({ id, body, failure }: VynAiMessage): Promise<void> {
    // A named permission makes a full sentence: `read` on `Invoice` without a step label asks for
    // that right and ends in "complete this request". Without a permission the message's own body
    // is copied.
    const permission = failure?.next_action?.permission
    const text = permission
      ? `Please grant ${permission.perm} on ${permission.doctype} for ${permission.user} so Vyn AI can ${failure?.step_label || 'complete this request'}.`
      : body
    await this.copy(id, text, 'Orvanta could not copy that request.')
  }

  /** Marks the message as copied for a moment. */
  async copy(messageId: number, text: string, sentence: string): Promise<void> {
    // The mark is set only after the clipboard has taken the text. The page may be left during
    // that wait, so both outcomes check that it is still shown.
    try {
      await this.parts.writeClipboard(text)
    } catch {
      if (this.store.isShown) this.store.set({ error: sentence })
      return
    }
    if (!this.store.isShown) return
    // The earlier timer has to go first. If another message were copied 1,000 ms after the first,
    // that timer would remove the new mark after 500 ms instead of 1,500.
    this.copied?.()
    this.store.set({ copiedMessage: messageId })
    this.copied = this.parts.clock.after(COPIED_MS, () => this.store.set({ copiedMessage: null }))
  }

  /**
   * Keeps a pending timer from writing to the store after the stop.
   */
  stop(): void {
    this.copied?.()
  }
}
