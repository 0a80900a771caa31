import type {
  VynAiChatSummary,
  VynAiDocumentFeedback,
  VynAiFeedbackReceipt,
  VynAiJob,
  VynAiMessage,
  VynAiPermissionMode,
  VynAiReference,
  VynAiRetryableFailure,
  VynAiRetryMode,
  VynAiSettings,
} from '../../../shared/assistant/index.ts'
import type { ConversationState, PageState } from './conversation-state.ts'

/** What a notice or the state of a turn offers to do. */
export type TurnAction =
  | 'stop'
  | 'check_status'
  | 'send_again'
  | 'retry_with_guidance'
  | 'what_blocked'
  | 'open_approvals'
  | 'try_again_after'
  | 'reconnect'
  | 'contact_admin'
  | 'new_chat'
  | 'copy_admin_request'

/** What the engine asks of the page around it. */
export interface ConversationPage {
  /** The mode that the next message is sent with. */
  permissionMode: () => VynAiPermissionMode
  /** The shown conversation has changed; null for a new chat. */
  onChatSelected: (chatId: number | null) => void
  /** Pins the transcript to its end; `instant` says how the next scroll goes, when that matters. */
  showEnd: (how?: { instant: boolean }) => void
  /** The user has gone to another conversation: what covers it in a narrow window closes. */
  onConversationChosen: () => void
  /** A background job is active that wasn't before. */
  onJobStarted: () => void
  focusComposer: () => void
  isProject: (projectId: number) => boolean
  expandProject: (projectId: number) => void
  refreshProjects: () => void
  /** Ends reading aloud and a playing voice note. */
  stopReading: () => void
  stopLiveVoice: () => void
}

/** The conversations of one page: its state, and all that can be done with them. No operation throws unless it says so. */
export interface Conversation {
  get: () => ConversationState
  subscribe: (listener: () => void) => () => void
  /** The page changes what is its own. */
  change: (patch: Partial<PageState>) => void
  /** The library changes the list of chats after a change of its own. */
  changeChats: (change: (chats: readonly VynAiChatSummary[]) => readonly VynAiChatSummary[]) => void

  openChat: (chatId: number) => Promise<void>
  /** Without a project the chat is filed where the user comes from; null files it nowhere. */
  startNewChat: (options?: { projectId?: number | null }) => void
  /** A live voice session runs in this chat. */
  followLiveVoice: (chatId: number) => void
  refreshChats: () => Promise<void>
  /** Rejects when the settings can't be read. */
  readSettings: () => Promise<VynAiSettings>

  /** Sends the composer's message, or the given text alone. */
  send: (text?: string) => Promise<void>
  sendAgain: () => Promise<void>
  stopGenerating: () => Promise<void>
  /** Whether the service has accepted the retry. */
  retryMessage: (reply: VynAiMessage, mode?: VynAiRetryMode, guidance?: string) => Promise<boolean>
  retryWithGuidance: (reply: VynAiMessage) => void
  whatBlocked: (reply: VynAiMessage) => void
  copyAdminRequest: (message: VynAiMessage) => Promise<void>
  /** Copies the text and marks the message as copied for a moment; a failure shows the sentence. */
  copy: (messageId: number, text: string, sentence: string) => Promise<void>
  checkStatus: () => void
  /** Of a notice's button. */
  systemNoticeAction: (action: TurnAction, message: VynAiMessage) => void
  /** Of a button that belongs to the turn as a whole. */
  turnAction: (action: TurnAction) => void

  /** Rejects when the feedback itself is refused. */
  submitDocumentFeedback: (feedback: VynAiDocumentFeedback) => Promise<VynAiFeedbackReceipt | VynAiRetryableFailure>
  documentFeedbackSubmitted: (receipt: VynAiFeedbackReceipt, text: string) => void

  /** Null for the active jobs of all chats. */
  loadJobs: (chatId: number | null) => Promise<void>
  /** For a job that another request of the page brings. */
  applyJobs: (jobs: readonly VynAiJob[]) => void
  /** Rejects when the job can't be cancelled. */
  cancelJob: (jobId: number) => Promise<void>

  /** Adds files and folders to the message, with their names in its text. */
  acceptReferences: (references: readonly VynAiReference[]) => void
}
