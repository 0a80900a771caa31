// What the engine needs from outside: the assistant service behind the bridge, and the page around it.

import type { OrvantaBridge } from '../../../bridge/index.ts'
import type { VynAiMessage, VynAiPermissionMode } from '../../../shared/assistant/index.ts'

export type Stop = () => void

export type AssistantService = Pick<
  OrvantaBridge['vynAi'],
  | 'chats'
  | 'messages'
  | 'events'
  | 'send'
  | 'retryMessage'
  | 'cancel'
  | 'documentFeedback'
  | 'jobs'
  | 'cancelJob'
  | 'settings'
>

/** What comes from the main process by itself. */
export type Realtime = Pick<
  OrvantaBridge['realtime'],
  'onVynAiEvent' | 'onVynAiReconcile' | 'onVynAiStream' | 'onVynAiStreamReset'
>

/** Transcripts that were read before. They are shown at once while the chat is read again. */
export interface ReadTranscripts {
  of: (chatId: number) => readonly VynAiMessage[]
  keep: (chatId: number, messages: readonly VynAiMessage[]) => void
  forget: (chatId: number) => void
}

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
