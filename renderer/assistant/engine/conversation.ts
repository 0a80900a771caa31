import type {
  VynAiChatSummary,
  VynAiJob,
  VynAiMessage,
  VynAiRealtimeEvent,
  VynAiReference,
  VynAiRetryMode,
  VynAiSpeech,
} from '../../../shared/assistant/index.ts'
import type { RealtimeStatus } from '../../../shared/realtime.ts'
import { ChatEvents } from './chat-events.ts'
import { ChatList } from './chat-list.ts'
import { type ChangeChats, ChatRecords } from './chat-records.ts'
import { type Clock, pageClock } from './clock.ts'
import type { ConversationState, PageState } from './conversation-state.ts'
import { ConversationStore } from './conversation-store.ts'
import { DocumentFeedback } from './document-feedback.ts'
import { Drafts, type HeldDrafts } from './drafts.ts'
import { HandedReferences } from './handed-references.ts'
import { Jobs } from './jobs.ts'
import { LiveReply } from './live-reply.ts'
import { NoticeActions } from './notice-actions.ts'
import { Opening } from './opening.ts'
import type { AssistantService, ConversationPage, ReadTranscripts, Realtime, Stop } from './outside.ts'
import { appendMentionText, withReference } from './references.ts'
import { Sender } from './sending.ts'
import { SettingsReading } from './settings-reading.ts'
import { TrackedChats } from './tracked-chats.ts'
import { NOT_RECONCILED, Transcript } from './transcript.ts'
import { type Turn, TurnReader } from './turn.ts'
import { TurnControl } from './turn-control.ts'
import type { TurnAction } from './turn-texts.ts'

export interface Outside {
  service: AssistantService
  realtime: Realtime
  transcripts: ReadTranscripts
  heldDrafts: HeldDrafts
  writeClipboard: (text: string) => Promise<void>
  openPath: (path: string) => void
  clock?: Clock
}

const CLOCK_TICK_MS = 1_000

/**
 * The conversations of one page: their state, and all that can be done with them. What goes wrong is shown on the page;
 * only operations that say so fail.
 */
export const createConversation = ({
  service,
  realtime,
  transcripts,
  heldDrafts,
  writeClipboard,
  openPath,
  clock = pageClock,
}: Outside) => {
  // Filled in by `setPage` before `start`, and nothing runs before that.
  const page = {} as ConversationPage
  const store = new ConversationStore(clock)
  const tracked = new TrackedChats()
  const records = new ChatRecords(store, clock)
  const preview = new LiveReply(store, id => tracked.get(id)?.version ?? 0, clock)
  const outside = { service, page, clock }
  const jobs = new Jobs(store, { ...outside, onMissedEnd: () => void list.refresh({ anew: true }) })
  const events = new ChatEvents(store, { ...outside, tracked, records, preview, jobs })
  const known = { ...outside, tracked, records, preview, events }
  const list = new ChatList(store, { ...known, onRead: () => followList() })
  const transcript = new Transcript(store, { ...known, list })
  const settings = new SettingsReading(store, service)
  const drafts = new Drafts(heldDrafts)
  const control = new TurnControl(store, { ...known, list, transcript })
  const turn = { ...known, list, transcript, drafts, control }
  const sender = new Sender(store, {
    ...turn,
    onSent: id => opening.bringBack(id, { isEarlier: true }),
    onNotFound: id => void opening.readAgain(id),
  })
  const feedback = new DocumentFeedback(store, turn)
  const acceptReferences = (references: readonly VynAiReference[]): void => {
    const state = store.get()
    const all = references.reduce(withReference, state.references)
    store.set({
      projectPageId: null,
      references: all,
      draft: references.reduce((draft, reference) => appendMentionText(draft, reference, all), state.draft),
    })
    page.focusComposer()
  }
  const handed = new HandedReferences(acceptReferences)
  const opening = new Opening(store, { ...turn, handed, jobs, settings, transcripts })
  const actions = new NoticeActions(store, { ...turn, sender, opening, openPath, writeClipboard })
  const turns = new TurnReader()

  /** The list may tell of a turn whose events were lost: its reply is read as well. */
  const followList = (): void => {
    const { chatId, chats, chatLoading } = store.get()
    const chat = chatId === null || chatLoading ? undefined : tracked.get(chatId)
    const version = chats.find(({ id }) => id === chatId)?.event_version ?? 0
    if (!chat || version <= Math.max(chat.wanted, chat.pulled)) return
    transcript.want(chat.id, version)
    transcript.showFailure(transcript.reconcile(chat.id, { isListFresh: true }), chat.id, NOT_RECONCILED)
  }

  const receive = (event: VynAiRealtimeEvent): void => {
    const chat = tracked.get(event.chat_id)
    if (!chat) {
      void list.refresh()
      return
    }
    transcript.want(chat.id, event.version)
    if (chat.isOverflowed) {
      // Each further event tries again: a notice for every one of them would help nobody.
      transcript.reconcile(chat.id).catch(() => undefined)
      return
    }
    // It is known already: nothing has changed.
    if (event.version <= chat.version) return
    events.receive(chat, event)
    transcript.showFailure(transcript.reconcile(chat.id), chat.id, NOT_RECONCILED)
  }

  const takeSnapshot = async (chats: readonly VynAiChatSummary[]): Promise<void> => {
    await list.take(chats)
    if (!store.isShown) return
    for (const { id, event_version } of chats) transcript.want(id, event_version)
    const { chatId, chatLoading } = store.get()
    if (chatId === null || chatLoading || !chats.some(({ id }) => id === chatId)) return
    transcript.demand(chatId)
    transcript.showFailure(transcript.reconcile(chatId, { isListFresh: true }), chatId, NOT_RECONCILED)
  }

  let connection: RealtimeStatus | null = null
  const catchUp = async (): Promise<void> => {
    await list.refresh()
    const { chatId, chatLoading, projectPageId, draft } = store.get()
    if (!store.isShown || chatId === null || chatLoading) return
    // Its notice goes as well, unless it may be about the message that has come back.
    if (opening.hasFailed && projectPageId === null && draft === '') return opening.open(chatId)
    transcript.demand(chatId)
    // The notice of a lost connection says enough.
    await transcript.reconcile(chatId).catch(() => undefined)
  }

  /** The page's clock goes by seconds only while something on the page depends on it. */
  let tick: Stop | null = null
  const keepTime = (): void => {
    const { chatId, chatLoading, activityByChat, stoppingChats } = store.get()
    const runs = chatId !== null && activityByChat.has(chatId) && !chatLoading && !stoppingChats.has(chatId)
    if (runs === (tick !== null)) return
    tick?.()
    tick = runs ? clock.after(CLOCK_TICK_MS, moveTime) : null
  }
  const moveTime = (): void => {
    tick = null
    store.set({ now: clock.now() })
  }

  /** An archived chat leaves the list, but its name stays above it. */
  const keepOpenRow = ({ chatId, chats, openRow }: ConversationState): void => {
    const row = chats.find(({ id }) => id === chatId) ?? (openRow?.id === chatId ? openRow : null)
    if (row !== openRow) store.set({ openRow: row })
  }

  store.subscribe((state, previous) => {
    if (state.composerHint !== '' && !state.chatLoading && !state.settingsLoading) store.set({ composerHint: '' })
    if (state.chats !== previous.chats || state.chatId !== previous.chatId) keepOpenRow(state)
    if (state.messages !== previous.messages) opening.dropArrived()
    preview.follow()
    keepTime()
  })

  return {
    get: store.get,
    subscribe: store.subscribe,
    /** Another record whenever the user has gone to another conversation. A new chat keeps its own once it is sent. */
    view: () => store.view,
    /** Where the open chat's turn stands: the same record until something about it changes. */
    turn: (): Turn => turns.read(store.get()),
    /** The page changes what is its own. */
    change: (patch: Partial<PageState>): void => store.set(patch),
    /** The library changes the list of chats after a change of its own. */
    changeChats: (change: ChangeChats): void => store.set({ chats: change(store.get().chats) }),
    /** The service doesn't know of the change yet: until the stop is called, whatever it says of chats gets it too. */
    keepChange: (change: ChangeChats): Stop => records.keep(change),

    openChat: (chatId: number) => opening.open(chatId),
    /** A message that came back to this chat isn't to be sent any more. False when the user has changed it. */
    takeBack: (chatId: number, text: string) => opening.takeBack(chatId, text),
    /** What is being written waits for the next page of this account. */
    holdDraft: (): void => {
      const state = store.get()
      if (state.draft.trim() !== '') drafts.holdComposed(state)
    },
    /** The page is left. What came back to the composer waits for the next visit. */
    holdReturned: () => opening.holdReturned(),
    /** The chat has been deleted. */
    forgetChat: (chatId: number) => opening.forget(chatId),
    /** Without a project the chat is filed where the user comes from; null files it nowhere. */
    startNewChat: (options?: { projectId?: number | null }) => opening.startNew(options),
    /** A live voice session runs in this chat. */
    followLiveVoice: (chatId: number) => opening.followLiveVoice(chatId),
    /** `anew` when what a running reading brings may be too old. */
    refreshChats: (how?: { anew: boolean }) => list.refresh(how),
    /** The list of chats names the newest alone: from now on it has all of this project too. */
    listProject: (projectId: number) => list.readProject(projectId),
    /** The user asks for the list of chats once more. */
    retryChats: (): void => {
      store.set({ historyLoading: true })
      void list.refresh()
    },
    /** Fails when they can't be read. */
    readSettings: () => settings.read(),

    /** Sends the composer's message, or the given text alone. */
    send: (text?: string) => sender.send(text),
    sendAgain: () => sender.sendAgain(),
    stopGenerating: () => control.stop(),
    /** Whether the service has accepted the retry. */
    retryMessage: (reply: VynAiMessage, mode: VynAiRetryMode = 'rollback_and_retry') => control.retry(reply, mode),
    retryWithGuidance: (reply: VynAiMessage) => actions.retryWithGuidance(reply),
    whatBlocked: (reply: VynAiMessage) => actions.whatBlocked(reply),
    copyAdminRequest: (message: VynAiMessage) => actions.copyAdminRequest(message),
    /** Marks the message as copied for a moment; a failure shows the sentence. */
    copy: (messageId: number, text: string, sentence: string) => actions.copy(messageId, text, sentence),
    checkStatus: () => control.checkStatus(),
    /** Does what a notice's button says. */
    systemNoticeAction: (action: TurnAction, message: VynAiMessage) => actions.run(action, message),
    /** Does what a button says that belongs to the turn as a whole. */
    turnAction: (action: TurnAction) => actions.runForTurn(action),

    /** The summary of a reply, to be heard again without asking for it. */
    keepSpeech: (messageId: number, speech: VynAiSpeech): void =>
      store.set({ messages: store.get().messages.map(held => (held.id === messageId ? { ...held, speech } : held)) }),

    /** Fails when the feedback itself is refused. */
    submitDocumentFeedback: feedback.submit.bind(feedback),
    documentFeedbackSubmitted: feedback.submitted.bind(feedback),

    /** Null for the active jobs of all chats. */
    loadJobs: (chatId: number | null) => jobs.load(chatId),
    /** For a job that another request of the page brings. */
    applyJobs: (found: readonly VynAiJob[]) => jobs.apply(found),
    /** Fails when the job can't be cancelled. */
    cancelJob: (jobId: number) => jobs.cancel(jobId),

    /** Adds files and folders to the message, once it is known whether the account may refer to any. */
    handReferences: (references: readonly VynAiReference[]) => handed.hand(references),
    setFilesAccess: (access: { resolved: boolean; enabled: boolean }) => handed.setAccess(access),

    /** The chat that the page's address names. */
    followRoute: (chatId: number | undefined) => opening.followRoute(chatId),
    /** Once the connection lives again, what was missed is fetched. */
    setConnection: (status: RealtimeStatus): void => {
      const isBack = status === 'live' && connection !== null && connection !== 'live'
      connection = status
      if (isBack && store.isShown) void catchUp()
    },

    /** The page stays open for days. */
    lookAtClock: (): void => store.set({ now: clock.now() }),
    /** Whenever what the page does has changed. */
    setPage: (present: ConversationPage): void => void Object.assign(page, present),
    /** The page is there. The chat of its address opens only with `followRoute`. */
    start: (route: number | undefined): Stop => {
      store.isShown = true
      opening.setRoute(route)
      const stops = [
        realtime.onVynAiEvent(receive),
        realtime.onVynAiReconcile(({ chats }) => void takeSnapshot(chats)),
        realtime.onVynAiStream(frame => preview.accept(frame)),
        realtime.onVynAiStreamReset(() => preview.recover()),
        heldDrafts.onKept(id => opening.bringBack(id)),
      ]
      void settings.load()
      void list.refresh()
      void jobs.load(null)
      return () => {
        opening.leave()
        store.isShown = false
        store.view = {}
        for (const stop of stops) stop()
        tick?.()
        tick = null
        jobs.stop()
        actions.stop()
        preview.stop()
        tracked.clear()
        store.set({ chatId: null, messages: [], chatLoading: false, viewVersion: store.get().viewVersion + 1 })
      }
    },
  }
}

export type Conversation = ReturnType<typeof createConversation>
