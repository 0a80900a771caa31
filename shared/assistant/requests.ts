// What the screens ask of the assistant.

import type { FailureKind } from '../failures.ts'
import type { VynAiJobFilter } from './jobs.ts'
import type { VynAiPermissionMode } from './permission-modes.ts'
import type { VynAiReference } from './references.ts'
import type { VynAiReadAloudMode } from './settings.ts'

/** Without a filter: all live chats. */
export interface VynAiChatFilter {
  archived?: boolean
  projectId?: number
}

export interface VynAiChatPatch {
  title?: string
  /** Null takes the chat out of its project. */
  projectId?: number | null
  archived?: boolean
}

export interface VynAiSendInput {
  /** Null starts a new chat. */
  chatId: number | null
  /** May be empty when files are attached. */
  body: string
  title?: string
  /** The same for each attempt to send this message. */
  clientToken: string
  permissionMode?: VynAiPermissionMode
  attachmentIds?: string[]
  references?: VynAiReference[]
  /** For a new chat. */
  projectId?: number
}

/** An answer, not a failure: the screen decides by it whether the same message may be sent again. */
export interface VynAiRetryableFailure {
  error: string
  /** False: another attempt is another message, with a token of its own. */
  retry_same_token: boolean
  kind?: FailureKind
}

/** Whether what the rejected reply had changed in the records is undone first. */
export type VynAiRetryMode = 'rollback_and_retry' | 'retry_only'

export interface VynAiRetryInput {
  chatId: number
  messageId: number
  mode?: VynAiRetryMode
  guidance?: string
}

export interface VynAiJobQuery {
  chatId?: number | null
  status?: VynAiJobFilter | null
}

export interface VynAiSettingsInput {
  standing_prompt: string
  persona: string
  /** What isn't named stays as it was saved. */
  show_token_usage?: boolean
  read_aloud_mode?: VynAiReadAloudMode
}

export interface VynAiProjectInput {
  name: string
  description?: string
  instructions?: string
}

export interface VynAiDeleted<Id> {
  deleted: true
  id: Id
}
