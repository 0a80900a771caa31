// What the assistant keeps. Times are ISO texts; wire forms are made in views.ts.

import type { Account } from '../contract.ts'
import type { Person } from '../people.ts'

/** Whose chats: one person at one business, or in one workspace. */
export interface Owner {
  businessId: number
  userId: number
  person: Person
  service: Account['service']
  /** The workspace's address; empty at the POS. */
  siteUrl: string
}

export const permissionModes = ['full-access', 'auto', 'read-only', 'developer-mode'] as const
export type PermissionMode = (typeof permissionModes)[number]

export interface Attachment {
  id: string
  owner: Owner
  name: string
  type: string
  sha256: string
  content: Uint8Array<ArrayBuffer>
}

export interface Reference {
  kind: string
  source: string
  id: string
  path: string
  name: string
}

/** One step of a turn, as the owner sees it. */
export interface Activity {
  id: string
  kind: 'context' | 'file' | 'records' | 'document' | 'web'
  status: 'started' | 'completed' | 'failed' | 'waiting'
  label: string
  facts: string[]
  occurred_at: string
}

/** A request that waits for an answer, and the answers it has. */
export interface Asked {
  skill: string
  text: string
  answers: string[]
  options: string[]
}

/** A document of the workspace that the assistant prepared. */
export interface PreparedDocument {
  doctype: string
  name: string
  company: string
  modified: string
}

export interface Message {
  id: number
  role: 'owner' | 'vyn' | 'system'
  body: string
  at: string
  supersededAt: string | null
  attachments: Attachment[]
  references: Reference[]
  /** The mode of the owner's message; its answer keeps to it. */
  mode: PermissionMode
  /** Members that only some messages have, in their wire form: failure, question, job, recovery … */
  extras: Record<string, unknown>
  /** What the question of this reply is about. */
  asked?: Asked
  /** Said to the documents of the reply before. */
  feedback?: boolean
  /** What the reply has prepared, at whichever service. */
  documents?: readonly PreparedDocument[]
  /** Takes back what the reply has changed in the records. */
  undo?: () => void
}

type ExecutionState =
  | 'queued'
  | 'retry_scheduled'
  | 'claimed'
  | 'running'
  | 'streaming'
  | 'cancel_requested'
  | 'completed'
  | 'failed'
  | 'cancelled'
  | 'expired'

/** The work on one owner message. */
export interface Execution {
  id: string
  message: Message
  /** What to do better than in the attempt before. */
  guidance: string
  state: ExecutionState
  progress: number
  activity: string | null
  activities: Activity[]
  queuedAt: string
  claimedAt: string | null
  startedAt: string | null
  firstOutputAt: string | null
  lastProgressAt: string | null
  delayed: { code: string; text: string } | null
  ended: AbortController
  /** It was said, and is answered aloud: called with the answer, and once more with null when the work has ended. */
  aloud?: (answer: string | null) => void
}

export interface ChatEvent {
  version: number
  type: string
  state: string | null
  status: string
  progress: number
  occurred_at: string
  [member: string]: unknown
}

export interface Chat {
  id: number
  owner: Owner
  title: string
  mode: PermissionMode
  projectId: number | null
  createdAt: string
  lastActivityAt: string
  archivedAt: string | null
  messages: Message[]
  events: ChatEvent[]
  /** The newest work: what runs now, else what ran last. */
  execution: Execution | null
  waiting: Execution[]
  lastFailure: string | null
}

export interface ProjectFile {
  id: string
  attachment: Attachment
  at: string
}

export interface Project {
  id: number
  owner: Owner
  name: string
  description: string
  instructions: string
  files: ProjectFile[]
  createdAt: string
  updatedAt: string
}

export interface Job {
  id: number
  chat: Chat
  title: string
  detail: string
  status: 'waiting' | 'running' | 'finished' | 'failed' | 'cancelled'
  kind: string
  checks: number
  intervalSeconds: number
  lastCheckedAt: string | null
  nextCheckAt: string | null
  expiresAt: string | null
  finishedAt: string | null
  result: string | null
  createdAt: string
  updatedAt: string
  /** The result once there is one. */
  check(): string | null
  /** Tells of the end, in place of the ordinary reply. `result` is null when it was cancelled. */
  tellEnd?(result: string | null, extras: Record<string, unknown>): void
}

export interface Preferences {
  standing_prompt: string
  persona: string
  read_aloud_mode: 'summary' | 'full'
  show_token_usage: boolean
}

export const channelOf = ({ businessId, userId }: Pick<Owner, 'businessId' | 'userId'>): string =>
  `private-business.${businessId}.user.${userId}`

export const isWorking = ({ execution }: Chat): boolean =>
  execution !== null && !['completed', 'failed', 'cancelled', 'expired'].includes(execution.state)
