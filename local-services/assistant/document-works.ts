// The work on a workspace's documents, from the first reply to the one that tells of its end. It stands under the
// newest of these replies.

import { randomUUID } from 'node:crypto'
import { type Chats, sameOwner } from './chats.ts'
import type { Chat, Message, Owner, PreparedDocument } from './records.ts'
import type { Approval, Batch, Watch } from './skill.ts'
import { count } from './writing.ts'

type State = 'pending_approval' | 'in_progress' | 'completed' | 'rejected' | 'stale'

export interface Work {
  iteration_id: string
  state: State
  summary: string
  documents: (PreparedDocument & { provider: 'erpnext' })[]
  can_give_feedback: boolean
}

const summaryOf = (state: State, documents: readonly PreparedDocument[]): string => {
  const [first] = documents
  const what = documents.length === 1 ? `${first?.doctype} ${first?.name}` : count(documents.length, 'document')
  const summaries: Record<State, string> = {
    pending_approval: `${what} will be submitted once somebody agrees.`,
    in_progress: 'The documents are being prepared.',
    completed: `Prepared ${what}.`,
    rejected: `${what} stays a draft.`,
    stale: `${what} has changed meanwhile and needs another look.`,
  }
  return summaries[state]
}

export const workOf = (message: Message): Work | undefined => message.extras.document_work as Work | undefined

export class DocumentWorks {
  /** The iterations that are completed, in the order in which they were. */
  private readonly completed: string[] = []
  private approvals: { chat: Chat; message: Message; approval: Approval }[] = []

  constructor(private readonly chats: Chats) {}

  view(state: State, documents: readonly PreparedDocument[], iteration: string = randomUUID()): Work {
    if (state === 'completed') this.completed.push(iteration)
    return {
      iteration_id: iteration,
      state,
      summary: summaryOf(state, documents),
      documents: documents.map(one => ({ provider: 'erpnext', ...one })),
      can_give_feedback: state === 'completed',
    }
  }

  /** Where it stands among all that is completed, from 1 on. */
  placeOf({ iteration_id }: Work): number {
    return this.completed.indexOf(iteration_id) + 1
  }

  /** More of it is done, and nobody needs a reply for that. */
  progress(message: Message, documents: readonly PreparedDocument[]): void {
    const work = workOf(message)
    if (work) message.extras.document_work = this.view('in_progress', documents, work.iteration_id)
  }

  /** Tells of the end in a reply of its own, which takes the work over. */
  finish(
    chat: Chat,
    message: Message,
    state: State,
    body: string,
    documents: readonly PreparedDocument[],
    given: Partial<Message> = {},
  ): void {
    const work = workOf(message)
    delete message.extras.document_work
    const extras = { ...given.extras }
    if (work) extras.document_work = this.view(state, documents, work.iteration_id)
    this.chats.say(chat, 'vyn', body, { undo: message.undo, ...given, extras, documents })
    this.chats.record(chat, 'document_work')
  }

  /** The batch as a background task. */
  taskOf(chat: Chat, message: Message, batch: Batch): Watch {
    const { title, detail, documents } = batch
    return {
      title,
      detail,
      check: () => {
        const result = batch.next()
        this.progress(message, documents())
        return result
      },
      tellEnd: (result, extras) => {
        const made = documents()
        const body = result ?? `I have stopped. ${count(made.length, 'draft is', 'drafts are')} there already.`
        this.finish(chat, message, made.length > 0 ? 'completed' : 'rejected', body, made, { extras })
      },
    }
  }

  await(chat: Chat, message: Message, approval: Approval): void {
    this.approvals.push({ chat, message, approval })
  }

  /** Somebody who may has decided on everything that waits for it; answers on how much. */
  decide(owner: Owner, agreed: boolean): number {
    const decided = this.approvals.filter(({ chat }) => sameOwner(chat.owner, owner))
    this.approvals = this.approvals.filter(one => !decided.includes(one))
    for (const { chat, message, approval } of decided) {
      if (message.supersededAt !== null) continue
      const { state, body, documents } = approval(agreed)
      this.finish(chat, message, state, body, documents)
    }
    return decided.length
  }
}
