/*
 * Turns stream frames into the state's `preview` and `liveActivity`. Frames and news of the turn
 * go into one StreamBuffer, and show() copies from it what belongs to the viewed chat and its
 * owner message. Frames wait for the next drawing, while the other calls show their result at
 * once. The scope handed to the buffer comes from the remembered view, so follow() has to run
 * after a change of state before that change counts here.
 */
import type { VynAiMessage, VynAiStreamEvent } from '../../../shared/assistant/index.ts'
import type { Clock } from './clock.ts'
import type { ConversationState } from './conversation-state.ts'
import type { ConversationStore } from './conversation-store.ts'
import { currentOwnerMessage, streamOwnerMessage } from './current-turn.ts'
import type { Stop } from './outside.ts'
import { StreamBuffer, type StreamScope } from './stream-buffer.ts'

/** What the preview depends on beside the stream itself. */
const viewOf = ({ chatId, messages, activityByChat, stoppingChats, chatLoading }: ConversationState) => ({
  chatId,
  messages,
  /** Only a chat that works is streamed; but a text that has ended may still be read. */
  isOpen: chatId !== null && activityByChat.has(chatId) && !stoppingChats.has(chatId) && !chatLoading,
})

/** Keeps the state's preview in step with the stream and with the chat that it belongs to. */
export class LiveReply {
  private readonly buffer: StreamBuffer
  private expiry: { at: number; stop: Stop } | null = null
  /**
   * Set while a drawing is asked for and hasn't come yet.
   */
  private drawing: Stop | null = null
  private view: ReturnType<typeof viewOf>
  /**
   * This owner decides which preview may be shown, `latestOwner` whose steps are. They are found
   * by different rules and may differ.
   */
  private ownerMessageId: number | null = null
  private latestOwner: VynAiMessage | null = null
  /** The steps of a turn that a newer one has taken the place of. */
  private supersededSteps: unknown = null

  constructor(
    private readonly store: ConversationStore,
    private readonly versionOf: (chatId: number) => number,
    private readonly clock: Clock,
  ) {
    this.buffer = new StreamBuffer(() => clock.now())
    this.view = viewOf(store.get())
  }

  /** Whenever the state has changed. */
  follow(): void {
    const view = viewOf(this.store.get())
    const { chatId, messages, isOpen } = this.view
    // Messages are compared by identity, so a changed transcript must be a new array. What show()
    // writes isn't part of the view: a follow() set off by that write ends here.
    if (view.chatId === chatId && view.messages === messages && view.isOpen === isOpen) return
    this.view = view
    // The owners come first, because scope() hands the new one to the buffer.
    if (view.messages !== messages) {
      this.ownerMessageId = streamOwnerMessage(view.messages)
      this.latestOwner = currentOwnerMessage(view.messages)
    }
    this.buffer.sync(this.scope())
    const steps = this.latestOwner?.activity_snapshot
    if (view.chatId !== null && steps && steps !== this.supersededSteps) this.buffer.restoreActivity(view.chatId, steps)
    this.show()
  }

  /** Many frames come between two drawings: they are shown together. */
  accept(frame: VynAiStreamEvent): void {
    this.buffer.accept(frame, this.scope())
    this.drawing ??= this.clock.nextFrame(() => this.show())
  }

  recover(): void {
    this.buffer.recover()
    this.show()
  }

  beginSend(chatId: number | null): void {
    this.buffer.beginSend(chatId)
    this.show()
  }

  confirmSend(chatId: number, messageId: number, version: number): void {
    this.buffer.confirmSend(chatId, messageId, version)
    this.show()
  }

  interrupt(chatId: number): void {
    this.buffer.interrupt(chatId, this.versionOf(chatId))
    this.show()
  }

  authority(chatId: number, version: number, working: boolean, { claimed = false, settle = false } = {}): void {
    // The steps held at the moment of a claim are those of the turn before. follow() recognises
    // this very object and doesn't restore it.
    if (claimed && chatId === this.view.chatId) this.supersededSteps = this.latestOwner?.activity_snapshot ?? null
    this.buffer.authority(chatId, version, working, claimed, settle)
    this.show()
  }

  clear(chatId?: number): void {
    this.buffer.clear(chatId)
    this.supersededSteps = null
    this.show()
  }

  stop(): void {
    // The state keeps its last preview, as nothing is shown after this; only the pending timer and
    // drawing are cancelled.
    this.buffer.recover()
    this.expiry?.stop()
    this.drawing?.()
    this.expiry = null
    this.drawing = null
  }

  private scope(): StreamScope {
    const { chatId, isOpen } = this.view
    const admissionVersion = chatId === null ? 0 : this.versionOf(chatId)
    return { chatId, ownerMessageId: this.ownerMessageId, admissionVersion, working: isOpen }
  }

  private show(): void {
    // A direct call shows all that the buffer holds, so a drawing still asked for has nothing left
    // to do.
    this.drawing?.()
    this.drawing = null
    const { preview, activity } = this.buffer
    const { chatId, isOpen } = this.view
    const { ownerMessageId } = this
    // A settled text may outlast the work: it stays after the chat has stopped working, as long as
    // chat and owner still match.
    const isShown =
      preview !== null &&
      preview.chatId === chatId &&
      preview.ownerMessageId === ownerMessageId &&
      (isOpen || preview.settled)
    const isCurrent = activity?.chatId === chatId && activity?.snapshot.owner_message_id === this.latestOwner?.id
    const state = this.store.get()
    const shown = isShown ? preview : null
    const steps = isCurrent && activity ? activity.snapshot : null
    // Both are compared by identity, so an unchanged view causes no write. A preview that was
    // altered in place would go unnoticed.
    if (state.preview !== shown || state.liveActivity !== steps) this.store.set({ preview: shown, liveActivity: steps })
    if (preview) this.expireAt(preview.expiresAt)
  }

  /** A life that has been prolonged meanwhile is seen when its old end comes. */
  private expireAt(time: number): void {
    // Only an earlier end sets the timer anew. If it stands at 10,000 and a frame prolongs the
    // life to 19,999, it still fires at 10,000; show() then sets another for the remaining 9,999
    // ms.
    if (this.expiry && this.expiry.at <= time) return
    this.expiry?.stop()
    this.expiry = { at: time, stop: this.clock.after(Math.max(0, time - this.clock.now()), () => this.expire()) }
  }

  private expire(): void {
    // Cleared before show(): expireAt() would otherwise take the timer that has fired for a
    // pending one and set no other.
    this.expiry = null
    this.buffer.expire()
    this.show()
  }
}
