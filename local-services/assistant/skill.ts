// A skill answers one kind of request. Each has a file of its own in skills/ and a place in skills/index.ts.

import type { Book } from '../business/book.ts'
import type { CompanyBook } from '../business/records.ts'
import type { Account, Permission } from '../contract.ts'
import type { Rule } from './automations/rule.ts'
import type { Computer } from './desktop-actions.ts'
import type { Recollection } from './memories.ts'
import type { Activity, Attachment, PermissionMode, PreparedDocument } from './records.ts'

export interface Question {
  prompt: string
  options: { label: string; description?: string }[]
  /** Several options may be chosen; the answer joins them by ", ". */
  multi?: boolean
  /** Lets the owner answer in their own words; says what they could write. */
  custom?: string
}

export interface Failure {
  code: string
  category: 'safety_gate' | 'site_error' | 'permission' | 'approval' | 'budget' | 'system'
  step_label: string
  public_reason: string
  confirmed_state: string
  next_action: Record<string, unknown> | null
}

/** What becomes of documents that wait for somebody's word. */
export type Approval = (agreed: boolean) => {
  state: 'completed' | 'rejected' | 'stale'
  body: string
  documents: PreparedDocument[]
}

/** Documents that are prepared one after the other, after the reply. */
export interface Batch {
  title: string
  detail: string
  /** Those that are there already. */
  documents(): PreparedDocument[]
  /** Prepares another one; the result once there is none left. */
  next(): string | null
}

export interface Reply {
  /** Markdown: paragraphs, tables, lists, emphasis. */
  body: string
  failure?: Failure
  documents?: PreparedDocument[]
  approval?: Approval
  batch?: Batch
  undo?: () => void
  /** Stays whole also for those who want short answers. */
  whole?: boolean
}

/** Something to look after until there is a result. */
export interface Watch {
  title: string
  detail: string
  check(): string | null
  tellEnd?(result: string | null, extras: Record<string, unknown>): void
}

/** One request, with all that a skill may use. */
export interface Task {
  text: string
  /** What the owner wants done better than in the attempt before; empty at first. */
  guidance: string
  /** What the reply before has prepared. */
  documents: readonly PreparedDocument[]
  book: Book
  account: Account
  companies: readonly CompanyBook[]
  memory: Recollection
  mode: PermissionMode
  attachments: readonly Attachment[]
  /** Does a piece of the work and reports it. The facts are shown beside the label, at most three. */
  step<T>(kind: Activity['kind'], label: string, work: () => T, facts?: (result: T) => string[]): Promise<T>
  /** The owner's answer. Until it is there the turn ends here, and later the skill starts anew with the answer. */
  ask(question: Question): string
  watch(watch: Watch): void
  computer: Computer
  automations: {
    /** The latest proposal to this owner. */
    proposed(): Rule | null
    propose(rule: Rule): void
    /** Puts another rule in the place of the latest proposal. */
    revise(rule: Rule): void
  }
}

export interface Skill {
  slug: string
  name: string
  blurb: string
  /** What the owner could say. */
  prompt: string
  fits(text: string): boolean
  /** One of these, if any, must be granted, at whichever service the owner is. */
  needs: readonly Permission[]
  /** The workspace's name of the records that it reads. */
  records: string
  answer(task: Task): Promise<Reply>
}

/** Thrown by `ask` as long as there is no answer. */
export class Unanswered extends Error {
  constructor(readonly question: Question) {
    super(question.prompt)
  }
}
