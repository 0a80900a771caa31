// Which conversation the page shows. Whatever was begun for the one before must not reach the next.

import { failureKind, messageOf } from '../../kit/index.ts'
import type { ChatList } from './chat-list.ts'
import type { Clock } from './clock.ts'
import type { ConversationState } from './conversation-state.ts'
import type { ConversationStore } from './conversation-store.ts'
import { type Drafts, sendKeyOf } from './drafts.ts'
import type { HandedReferences } from './handed-references.ts'
import type { Jobs } from './jobs.ts'
import type { LiveReply } from './live-reply.ts'
import { keepSetAside, orderMessages } from './message-order.ts'
import type { ConversationPage, ReadTranscripts } from './outside.ts'
import type { SettingsReading } from './settings-reading.ts'
import type { TrackedChats } from './tracked-chats.ts'
import { NOT_RECONCILED, type Transcript } from './transcript.ts'

const NOT_SENT = 'Your last message could not be sent. It is back in the composer.'
const EARLIER_NOT_SENT = 'An earlier message could not be sent. It is back in the composer.'

const isFree = ({ draft, pendingAttachments, references }: ConversationState): boolean =>
  draft.trim() === '' && pendingAttachments.length === 0 && references.length === 0

export class Opening {
  /** The chat that the route names. */
  private route: number | undefined
  /** The route names it still, but the user has left it for a new chat. */
  private ignoredRoute: number | undefined
  /** The open chat's transcript could not be read. */
  hasFailed = false

  constructor(
    private readonly store: ConversationStore,
    private readonly parts: {
      tracked: TrackedChats
      preview: LiveReply
      list: ChatList
      transcript: Transcript
      drafts: Drafts
      handed: HandedReferences
      jobs: Jobs
      settings: SettingsReading
      page: ConversationPage
      transcripts: ReadTranscripts
      clock: Pick<Clock, 'now'>
    },
  ) {}

  setRoute(chatId: number | undefined): void {
    this.route = chatId
  }

  /** The page opens the chat that its route names, unless the route only lags behind. */
  followRoute(chatId: number | undefined): void {
    this.route = chatId
    if (chatId === undefined) {
      this.ignoredRoute = undefined
      this.bringBack(null)
    } else if (chatId !== this.ignoredRoute && chatId !== this.store.get().chatId) void this.open(chatId)
  }

  /** What could not be sent from this chat. What is being written comes first: then it waits until that was sent. */
  bringBack(chatId: number | null, { isEarlier } = { isEarlier: false }): void {
    const state = this.store.get()
    if (!this.store.isShown || state.chatId !== chatId || !isFree(state)) return
    const { draft, wasHeld, wasSent } = this.parts.drafts.take(chatId, sendKeyOf(state), state.messages)
    if (wasHeld) this.store.set({ ...draft, ...(wasSent && { error: isEarlier ? EARLIER_NOT_SENT : NOT_SENT }) })
  }

  /** The composer's view is left. What came back there, and is as it was, waits for the next visit. */
  holdReturned(): void {
    const state = this.store.get()
    if (!isFree(state) && this.parts.drafts.cameBack(state.draft)) this.parts.drafts.holdComposed(state)
  }

  /** What came back to the composer is needed no more. Whoever has changed it keeps it. */
  takeBack(chatId: number, text: string): boolean {
    const { chatId: shown, draft, error } = this.store.get()
    if (!this.store.isShown || shown !== chatId || draft !== text) return false
    this.store.set({ draft: '', error: error === NOT_SENT || error === EARLIER_NOT_SENT ? '' : error })
    return true
  }

  /** What came back to the composer has arrived after all: sent from there it would be another message. */
  dropArrived(): void {
    const state = this.store.get()
    if (!this.parts.drafts.settleReturned(state)) return
    // The notice told why it was there.
    this.store.set({ draft: '', pendingAttachments: [], references: [], error: '' })
    this.bringBack(state.chatId, { isEarlier: true })
  }

  /** Leaves the shown conversation, all at once. */
  private switchTo(chatId: number | null, patch: Partial<ConversationState>): void {
    this.leave()
    this.store.view = {}
    this.hasFailed = false
    const viewVersion = this.store.get().viewVersion + 1
    // What was kept may lack messages before one that was written here: nothing counts as read yet.
    this.parts.transcript.begin([])
    this.store.set({
      messages: [],
      showSuperseded: false,
      composerHint: '',
      now: this.parts.clock.now(),
      ...patch,
      chatId,
      viewVersion,
    })
    this.parts.page.onChatSelected(chatId)
  }

  leave(): void {
    this.parts.preview.clear()
    const { chatId, messages, chatLoading } = this.store.get()
    if (chatId === null) return
    this.parts.tracked.get(chatId)?.forgetTranscriptWork()
    const confirmed = messages.filter(({ id }) => id > 0)
    if (!chatLoading && confirmed.length > 0) this.parts.transcripts.keep(chatId, confirmed)
  }

  async open(id: number): Promise<void> {
    const { chatId, chatLoading, viewVersion } = this.store.get()
    if (!this.store.isShown) return
    if (id === chatId) {
      this.store.set({ projectPageId: null })
      if (!chatLoading && !this.hasFailed) return
      // What has been written meanwhile, or has come back with the first click of two, stays in the composer.
      this.store.set({ chatLoading: true, error: '', ...(chatLoading && { viewVersion: viewVersion + 1 }) })
      await this.load(id)
      return
    }
    this.holdReturned()
    this.parts.page.stopLiveVoice()
    this.parts.handed.forget()
    const messages = this.parts.transcripts.of(id)
    this.switchTo(id, {
      ...this.parts.drafts.take(id, sendKeyOf({ chatId: id, viewVersion: 0 }), messages).draft,
      messages,
      chatLoading: true,
      conversationPermission: null,
      projectPageId: null,
      draftProjectId: null,
      blockedDetailsOpen: new Set(),
      error: '',
    })
    this.parts.list.follow(id)
    this.parts.page.showEnd({ instant: true })
    this.parts.page.onConversationChosen()
    void this.parts.jobs.load(id)
    await this.load(id)
  }

  /** The open chat, which may have been deleted elsewhere. */
  async readAgain(id: number): Promise<void> {
    if (this.store.isShown && this.store.get().chatId === id) await this.load(id)
  }

  private async load(id: number): Promise<void> {
    const { viewVersion } = this.store.get()
    const isOwner = () => this.store.isShown && this.store.get().viewVersion === viewVersion
    let isRead = false
    try {
      const reading = await this.parts.transcript.read(
        id,
        0,
        isOwner,
        'This conversation is too long to open safely right now.',
      )
      if (!reading) return
      const messages = orderMessages(reading.messages)
      this.parts.transcript.begin(messages)
      this.store.set({ messages: keepSetAside(this.store.get().messages, messages) })
      isRead = true
      const chat = this.parts.tracked.get(id)
      if (chat) chat.pulled = Math.max(chat.pulled, reading.chat.event_version ?? 0)
      const { chats, historyLoading } = this.store.get()
      const isListed = historyLoading || chats.some(chat => chat.id === id)
      await this.parts.transcript.takeHeader(reading, isOwner)
      // Nobody but the list knows whether it is an archived one.
      if (!isListed && isOwner()) void this.parts.list.refresh({ anew: true })
    } catch (failure) {
      if (isOwner()) this.store.tellUnread(messageOf(failure, 'That chat could not be opened.'))
      // Deleted elsewhere, or no longer this account's: what was read of it earlier isn't shown any more.
      const isOver = failureKind(failure) === 'gone' || failureKind(failure) === 'refused'
      if (isOwner() && !isRead && isOver) this.forget(id)
      if (isOwner() && !isRead && failureKind(failure) === 'gone' && (await this.isDeleted(id)) && isOwner()) {
        this.replaceDeleted(id)
        return
      }
    }
    if (!isOwner()) return
    this.store.set({ chatLoading: false })
    this.hasFailed = !isRead
    if (isRead) await this.catchUp(id, isOwner)
  }

  /** The chat is deleted, and with it all that was read of it. */
  forget(id: number): void {
    this.parts.transcripts.forget(id)
    this.parts.list.forget(id)
    const { activityByChat, chatId, jobs, messages } = this.store.get()
    this.store.set({
      messages: chatId === id ? [] : messages,
      jobs: jobs.filter(job => job.chat_id !== id),
      activityByChat: new Map([...activityByChat].filter(([chat]) => chat !== id)),
    })
  }

  /** A service that finds nothing at all has deleted nothing: its list of chats tells. */
  private async isDeleted(id: number): Promise<boolean> {
    await this.parts.list.refresh({ anew: true })
    const { chats, historyError } = this.store.get()
    return historyError === '' && !chats.some(chat => chat.id === id)
  }

  /** In its place stands a new chat, with what was typed and the sentence that tells why. */
  private replaceDeleted(id: number): void {
    this.parts.drafts.move(id, null)
    this.ignoredRoute = this.route
    this.parts.page.stopLiveVoice()
    this.switchTo(null, { chatLoading: false, draftProjectId: null })
  }

  /** Events may have announced more while the transcript was read. */
  private async catchUp(id: number, isOwner: () => boolean): Promise<void> {
    const isBehind = () => {
      const chat = this.parts.tracked.get(id)
      return isOwner() && chat !== undefined && !chat.followUp && chat.wanted > chat.pulled
    }
    try {
      if (isBehind()) await this.parts.transcript.reconcile(id)
      if (isBehind()) await this.parts.transcript.reconcile(id)
    } catch (failure) {
      if (isOwner()) this.store.tellUnread(messageOf(failure, NOT_RECONCILED))
    }
  }

  startNew({ projectId }: { projectId?: number | null } = {}): void {
    if (!this.store.isShown) return
    this.ignoredRoute = this.route
    this.parts.page.stopLiveVoice()
    this.parts.handed.forget()
    const state = this.store.get()
    const { projectPageId, chatId, chats, viewVersion } = state
    // What has just come back isn't thrown away by the second click of a double one.
    const isUnsent = this.parts.drafts.cameBack(state.draft) === 'unsent'
    if (chatId !== null) this.holdReturned()
    else if (state.error === NOT_SENT || isUnsent) this.parts.drafts.holdComposed(state)
    const here = projectPageId ?? chats.find(({ id }) => id === chatId)?.project_id ?? null
    const wanted = projectId === undefined ? here : projectId
    const draftProjectId = wanted !== null && this.parts.page.isProject(wanted) ? wanted : null
    const { draft, wasSent } = this.parts.drafts.take(
      null,
      sendKeyOf({ chatId: null, viewVersion: viewVersion + 1 }),
      [],
    )
    this.switchTo(null, {
      ...draft,
      chatLoading: false,
      projectPageId: null,
      draftProjectId,
      error: wasSent ? NOT_SENT : '',
    })
    if (draftProjectId !== null) this.parts.page.expandProject(draftProjectId)
    this.parts.page.showEnd({ instant: false })
    this.parts.page.onConversationChosen()
    void this.parts.settings.refreshSkills()
  }

  /** The page shows the chat in which a live voice session runs. What is being written stays in the composer. */
  followLiveVoice(id: number): void {
    if (!this.store.isShown) return
    if (id !== this.store.get().chatId) {
      this.switchTo(id, { conversationPermission: { chatId: id, mode: this.voicePermission() }, chatLoading: false })
      this.parts.page.showEnd({ instant: true })
    }
    this.parts.list.follow(id, { isReceipted: true })
    this.parts.transcript.demand(id)
    this.parts.transcript.showFailure(
      this.parts.transcript.reconcile(id),
      id,
      'The live voice chat could not be refreshed.',
    )
    void this.parts.list.refresh()
  }

  /** The mode in which the session was started: that of the chat shown then, else the composer's. */
  private voicePermission() {
    const { chatId, conversationPermission } = this.store.get()
    const held = conversationPermission?.chatId === chatId ? conversationPermission?.mode : undefined
    return held ?? this.parts.page.permissionMode()
  }
}
