// What the assistant's page knows of its conversations. The engine and the page share it, and each field has one writer:
// the engine writes `EngineState`, page and engine both write `PageState`. Whoever reads it reads it as it is now, also
// within the event that has just changed it.

import type {
  VynAiActivitySnapshot,
  VynAiAttachment,
  VynAiChatSummary,
  VynAiJob,
  VynAiMessage,
  VynAiPermissionMode,
  VynAiReference,
  VynAiSettings,
} from '../../../shared/assistant/index.ts'

/** A chat works exactly while it has one. Times are milliseconds of this computer's clock. */
export interface ChatActivity {
  /** When the turn began, or left the queue. */
  startedAt: number
  status: string
  progress: number
  /** What the assistant is doing, in one line. */
  activity: string | null
  queuedAt: number | null
  /** Since when the service says that the turn waits. */
  queuedSince: number | null
  lastProgressAt: number
  /** The service's own time of the last progress, as it wrote it. */
  lastProgressStamp: string | null
  /** Why a queued turn waits. */
  delayed: { code: string; text: string } | null
}

/** The reply that is being written, as far as it has come. The saved reply takes its place. */
interface ReplyPreview {
  ownerMessageId: number
  answer: string
  /** The reply is longer: this is its beginning. */
  answerCut: boolean
  progress: string
  /** Nothing more will come. */
  settled: boolean
}

interface EngineState {
  /** Null for a new chat that isn't sent yet. */
  chatId: number | null
  /** Another number whenever the shown conversation is another one, was stopped or is read from its beginning again. */
  viewVersion: number
  /** The open chat's transcript in its order. Messages that the service hasn't confirmed have ids below 0. */
  messages: readonly VynAiMessage[]
  /** The transcript is on its way. What was read of it earlier may be shown meanwhile. */
  chatLoading: boolean
  chats: readonly VynAiChatSummary[]
  /** The open chat as it was listed last, also when the list has it no more. */
  openRow: VynAiChatSummary | null
  historyLoading: boolean
  historyError: string
  activityByChat: ReadonlyMap<number, ChatActivity>
  failureReasons: ReadonlyMap<number, string>
  /** "chat:7", or "new:3" with the `viewVersion` of a new chat. */
  sendingKeys: ReadonlySet<string>
  stoppingChats: ReadonlySet<number>
  /** The reply that is being retried. */
  retrying: number | null
  jobs: readonly VynAiJob[]
  jobsError: string
  /** The mode that the service holds for the open chat, once it is known. */
  conversationPermission: { chatId: number; mode?: VynAiPermissionMode } | null
  /** The page's clock: it moves every second while the open chat works. */
  now: number
  preview: ReplyPreview | null
  /** What the running turn has done so far, step by step. */
  liveActivity: VynAiActivitySnapshot | null
  settingsLoading: boolean
  /** Stands in place of the turn's guidance for as long as the chat opens; empty when there is none. */
  composerHint: string
}

export interface PageState {
  /** The page's one notice; empty when there is none. */
  error: string
  /** Null until they have been read, or when they could not be. */
  settings: VynAiSettings | null
  savingPersona: boolean
  /** What the user has chosen for the next messages; whether the account may use it is another question. */
  permissionMode: VynAiPermissionMode

  draft: string
  /** Where the caret goes once the draft is shown. */
  pendingCaret: number | null
  pendingAttachments: readonly VynAiAttachment[]
  uploadingAttachment: boolean
  /** A project gets a file. */
  addingProjectFile: boolean
  references: readonly VynAiReference[]
  emailHintDismissed: boolean

  /** The project whose page is shown in place of the chat. */
  projectPageId: number | null
  /** The project that a new chat will be filed in. */
  draftProjectId: number | null

  /** Replies whose failure is told in full. */
  blockedDetailsOpen: ReadonlySet<number>
  showSuperseded: boolean
  /** The message that has just been copied. */
  copiedMessage: number | null
  /** The file that is being saved, by its id. */
  downloadingAttachment: string | null
}

export type ConversationState = EngineState & PageState

export const emptyConversation = (now: number): ConversationState => ({
  chatId: null,
  viewVersion: 0,
  messages: [],
  chatLoading: false,
  chats: [],
  openRow: null,
  historyLoading: true,
  historyError: '',
  activityByChat: new Map(),
  failureReasons: new Map(),
  sendingKeys: new Set(),
  stoppingChats: new Set(),
  retrying: null,
  jobs: [],
  jobsError: '',
  conversationPermission: null,
  now,
  preview: null,
  liveActivity: null,
  settingsLoading: true,
  error: '',
  settings: null,
  savingPersona: false,
  permissionMode: 'auto',
  draft: '',
  pendingCaret: null,
  pendingAttachments: [],
  uploadingAttachment: false,
  addingProjectFile: false,
  references: [],
  composerHint: '',
  emailHintDismissed: false,
  projectPageId: null,
  draftProjectId: null,
  blockedDetailsOpen: new Set(),
  showSuperseded: false,
  copiedMessage: null,
  downloadingAttachment: null,
})
