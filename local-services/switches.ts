// What a test or a developer can do to the services while they run.

import type { Permission } from './contract.ts'

/** Something that goes wrong on matching requests, `times` times (once when absent, 0: until it is taken back). */
export interface Fault {
  /**
   * The path of the address; below the POS API's base or a workspace's method prefix the rest is enough:
   * "/invoices", "orvanta.desktop_api.dashboard". A "*" stands for any text.
   */
  path: string
  method?: string
  times?: number
  /** Milliseconds before anything else happens. */
  delay?: number
  /** Breaks the connection off, before or after the work is done. */
  drop?: 'before' | 'after'
  /** Answers this instead of doing the work; without a body, the service's own error of that status. */
  status?: number
  /** The POS service's code of that error. */
  code?: string
  /** A text is sent as it is, anything else as JSON. */
  body?: unknown
  headers?: Record<string, string>
}

export interface RequestRecord {
  at: string
  host: string
  method: string
  path: string
  query: Record<string, string>
  headers: Record<string, string>
  idempotencyKey: string | null
  /** JSON as its value, another text as it is, a multipart upload as its size. */
  body: unknown
  /** Null while unanswered, and when the connection was broken off. */
  status: number | null
}

/** In seconds. */
export interface Lifetimes {
  posAccess: number
  workspaceDevice: number
}

/** How a turn of the assistant ends instead of with an answer; each names one of the service's codes. */
export type TurnEnding = { failure: string } | { recovery: string } | { admission: string; retryAt?: string }

/** The assistant's face, which a test shows in a browser. Descriptions are as they travel. */
export interface Avatar {
  iceServers: readonly object[]
  answer(offer: string): Promise<string>
  /** It is heard for so many milliseconds. */
  speak(duration: number): void
}

/** How the assistant behaves from now on. */
export interface AssistantConditions {
  /** 1: as fast as it may be read; 0: at once. */
  pace: number
  /** While false, requests wait in the queue. */
  working: boolean
  /** So many of the next events reach nobody; a replay has them. */
  loseEvents: number
  /** So many of the next events are sent twice. */
  repeatEvents: number
  /** The next replay gives the chat's state instead of its events, for this reason. */
  replayReset: 'cursor_ahead' | 'history_unavailable' | null
  /** By how many milliseconds the transcript is behind the events. */
  transcriptLag: number
  /** Of the next turn alone. */
  nextTurn: TurnEnding | null
  /** What the person says aloud, one thing each time the assistant listens and hears a sound. */
  hears: string[]
  /** Null: a conversation that asks for one goes on without. */
  avatar: Avatar | null
}

/** People are named by e-mail address or user name. */
export interface Switches {
  fault(fault: Fault): void
  clearFaults(): void
  /** For tokens that are issued from now on. */
  setLifetimes(lifetimes: Partial<Lifetimes>): void
  /** Ends what the person holds now: "access" leaves POS refresh tokens alive, "all" leaves nothing. */
  endTokens(who: string, which: 'access' | 'all'): void
  /** Takes a permission away or gives it back, at both services. */
  setPermission(who: string, permission: Permission, granted: boolean): void
  /** Changes a record as another person would. */
  change(kind: string, id: string, patch: Record<string, unknown>): void
  /** Answers the newest QR sign-in that waits; `who` approves or denies it. */
  answerQr(answer: 'approved' | 'denied', who?: string): void
  /** Whose account the browser sign-in comes back with; null: the person cancels. */
  setBrowserAccount(who: string | null): void
  /** Sends an event to every live connection as it is; answers how many there were. */
  push(event: unknown): number
  /** False breaks every live connection off and lets none in until it is true again. */
  setLiveConnections(allowed: boolean): void
  /** Breaks every live connection off; new ones are let in. */
  breakLiveConnections(): void
  setAssistant(conditions: Partial<AssistantConditions>): void
  /** Sends a frame as it is on a person's own channels ("vyn-ai.event", "vyn-ai.stream"); answers to how many. */
  pushToAssistant(who: string, event: string, data: unknown): number
  /** Writes to the assistant as the person would on another device: a new chat unless one is named. */
  say(who: string, text: string, place?: { chatId?: number; workspace?: string }): Promise<number>
  /** Approves or declines all that the person's assistant waits for; answers how much that was. */
  decideDocuments(who: string, approved: boolean): number
  /** Looks after the assistant's background tasks at once. */
  checkJobs(): void
  requests(): RequestRecord[]
  /** Everything as it was at the start, the business included. */
  reset(): void
}
