// The work on owner messages: one at a time in each chat, those that come meanwhile wait.

import { setTimeout as delay } from 'node:timers/promises'
import type { AssistantConditions } from '../switches.ts'
import type { World } from '../world.ts'
import { AnswerStream } from './answer-stream.ts'
import { type Chats, now, type Publish } from './chats.ts'
import type { DesktopActions } from './desktop-actions.ts'
import type { DocumentWorks } from './document-works.ts'
import type { Jobs } from './jobs.ts'
import type { Memories } from './memories.ts'
import { endInstead } from './other-endings.ts'
import { inPersona } from './personas.ts'
import { type Activity, type Chat, type Execution, isWorking, type Owner, type Preferences } from './records.ts'
import { type Answer, respond } from './respond.ts'
import type { Task } from './skill.ts'
import { snapshotView } from './views.ts'

/** Milliseconds, as an assistant takes them that reads and writes fast. */
const TAKE_UP = 250
const STEP = 450
const PIECE = 45
const DEFERRED = 4000

/**
 * A placeholder for free text is also what permits free text: without `custom`, only the options
 * can be chosen.
 */
const questionView = ({ question }: Answer) =>
  question && {
    prompt: question.prompt,
    options: question.options,
    allow_custom: question.custom !== undefined,
    multi_select: question.multi === true,
    custom_placeholder: question.custom,
  }

/** What a turn works with. */
export interface TurnParts {
  chats: Chats
  desktop: DesktopActions
  jobs: Jobs
  memories: Memories
  works: DocumentWorks
  preferences(owner: Owner): Preferences
  automationsFor(owner: Owner): Task['automations']
}

/**
 * Takes each message through queued, claimed, running, streaming and completed, with one loop in
 * `run` for each busy chat. `chat.execution` says whose turn it is: a loop that finds another
 * execution there has been overtaken and must leave the chat alone. Waits end early through two
 * signals, `ended` for a single answer and `stopped` for all the work.
 */
export class Turns {
  /**
   * Holds the stream of each chat that is being answered, so that `resume` can restart it for
   * somebody who connects halfway.
   */
  private readonly streams = new Map<Chat, AnswerStream>()
  private readonly stopped = new AbortController()
  private readonly chats: Chats
  private readonly conditions: AssistantConditions

  constructor(
    private readonly world: World,
    private readonly assistant: TurnParts,
    private readonly publish: Publish,
  ) {
    this.chats = assistant.chats
    this.conditions = world.assistant
  }

  /** Takes the message up, or lets it wait behind the work on an earlier one. */
  begin(chat: Chat, execution: Execution): void {
    if (isWorking(chat)) {
      // The execution is passed to `record` here because `chat.execution` still points to the
      // earlier one.
      chat.waiting.push(execution)
      this.chats.record(chat, 'queued', {}, execution)
      return
    }
    // Must be set before `run`, which takes its first execution from the chat.
    chat.execution = execution
    chat.lastFailure = null
    this.chats.record(chat, 'queued')
    void this.run(chat)
  }

  /** Ends what runs and forgets what waits. */
  stop(chat: Chat): void {
    const { execution } = chat
    if (!execution || !isWorking(chat)) return
    // Emptied so that the loop in `run` finds nothing more to take up once the abort has woken it.
    chat.waiting = []
    execution.state = 'cancel_requested'
    // Makes the current pause reject. `run` continues only after this method has finished, finds
    // `ended` aborted and adds no failure of its own.
    execution.ended.abort()
    this.chats.record(chat, 'cancel_requested')
    execution.lastProgressAt = now()
    execution.message.extras.activity_snapshot = snapshotView(execution)
    const extras = { recovery: { code: 'stopped', occurred_at: now() } }
    this.chats.say(chat, 'system', 'You stopped this answer.', { extras })
    execution.state = 'cancelled'
    this.chats.record(chat, 'cancelled')
  }

  /** Somebody has only now connected: what is being written begins anew for them. */
  resume(belongs: (chat: Chat) => boolean): void {
    for (const [chat, stream] of this.streams) if (belongs(chat)) stream.reset()
  }

  end(): void {
    this.stopped.abort()
  }

  private async run(chat: Chat): Promise<void> {
    // After the chat's own execution come the waiting ones, in the order in which they arrived.
    for (let next: Execution | null | undefined = chat.execution; next; next = chat.waiting.shift()) {
      chat.execution = next
      try {
        await this.work(chat, next)
      } catch (failure) {
        // When everything shuts down, the loop leaves without recording a failure, since the
        // answer itself didn't go wrong.
        if (this.stopped.signal.aborted) return
        if (!next.ended.signal.aborted) {
          console.error(`Chat ${chat.id}`, failure)
          endInstead(this.chats, chat, next, { failure: 'internal_error' })
        }
      }
      // Whoever listens is told that nothing more follows, whether the answer succeeded, failed or
      // was stopped.
      next.aloud?.(null)
      // Stopped, and something newer is at work already.
      if (chat.execution !== next) return
      // Reached only while the chat is still on this execution. Otherwise this would remove the
      // stream that the newer loop has stored under the same chat.
      this.streams.delete(chat)
    }
  }

  /**
   * Scales the wait by the pace: 450 ms at a pace of 0.5 take 225 ms. Even a wait of zero rejects
   * once a signal is aborted, so every pause is also a point where a stop takes effect. `ref:
   * false` keeps the timer from holding the process open.
   */
  private async pause({ ended, aloud }: Execution, milliseconds: number): Promise<void> {
    const signal = AbortSignal.any([ended.signal, this.stopped.signal])
    // Who listens doesn't wait for the writing.
    const pace = aloud ? 0 : this.conditions.pace
    await delay(milliseconds * pace, undefined, { signal, ref: false })
  }

  private async work(chat: Chat, execution: Execution): Promise<void> {
    const { chats, conditions } = this
    await this.pause(execution, TAKE_UP)
    // While the assistant is switched off, the message stays queued. This poll doesn't follow the
    // pace, and it notices a stopped answer after its 20 ms by means of `throwIfAborted`.
    while (!conditions.working) {
      await delay(20, undefined, { signal: this.stopped.signal, ref: false })
      execution.ended.signal.throwIfAborted()
    }
    // Taken and cleared in one go, so that it applies to a single turn, whichever chat comes
    // first.
    const instead = conditions.nextTurn
    conditions.nextTurn = null
    // An ending with `admission` comes before the claim. If the chat still counts as working
    // afterwards, the turn was only put off and goes on after the longer pause.
    if (instead && 'admission' in instead) {
      endInstead(chats, chat, execution, instead)
      if (!isWorking(chat)) return
      await this.pause(execution, DEFERRED)
      execution.delayed = null
    }

    // From here on `snapshotView` has something to give; without a claim time it returns
    // undefined.
    execution.claimedAt = now()
    execution.state = 'claimed'
    chats.record(chat, 'claimed')
    execution.startedAt = now()
    execution.state = 'running'
    chats.record(chat, 'started')
    const stream = new AnswerStream(chat, execution, this.publish)
    this.streams.set(chat, stream)
    stream.reset()
    // The other endings come only after the start has been recorded, so the chat shows work for
    // one step first.
    if (instead && !('admission' in instead)) {
      await this.pause(execution, STEP)
      return endInstead(chats, chat, execution, instead)
    }

    const account = this.world.account(chat.owner.person, chat.owner.service)
    const memory = this.assistant.memories.in(chat)
    const answer = await respond(chat, execution, account, this.world.business.book, {
      step: this.reporter(chat, execution, stream),
      watch: watch => void this.assistant.jobs.start(chat, 'watch', watch),
      automations: this.assistant.automationsFor(chat.owner),
      memory,
      computer: this.assistant.desktop.for(chat, execution),
    })
    const { persona } = this.assistant.preferences(chat.owner)
    // A remembered wish for short answers overrides the persona from the preferences.
    const likesItShort = memory.recall(text => /\b(short|brief) (answers|replies)\b/i.test(text)).length > 0
    if (!answer.whole) answer.body = inPersona(likesItShort ? 'brief' : persona, answer.body)
    // The listener gets the full text before the writing begins, which runs without waits in that
    // case.
    execution.aloud?.(answer.body)
    try {
      await this.write(chat, execution, stream, answer)
    } catch (failure) {
      // Nobody has read of it, so nothing of it stays.
      answer.undo?.()
      throw failure
    }
    // Comes after the writing, so an answer stopped halfway leaves no reply in the chat.
    this.save(chat, execution, answer)
  }

  private reporter(chat: Chat, execution: Execution, stream: AnswerStream): Task['step'] {
    return async (kind, label, work, facts) => {
      // Fixes the place of this step in the list; each later report replaces the entry there
      // instead of adding one.
      const at = execution.activities.length
      const entry: Activity = { id: `step-${at + 1}`, kind, status: 'started', label, facts: [], occurred_at: now() }
      const report = (state: Partial<Activity>) => {
        execution.activities[at] = { ...entry, ...state, occurred_at: now() }
        stream.step(execution.activities[at])
      }
      execution.activity = label
      // The steps give 10, 25, 40, 55 and then 60 at most, which stays below the 70 that `write`
      // sets.
      execution.progress = Math.min(60, 10 + at * 15)
      execution.lastProgressAt = now()
      report({})
      this.chats.record(chat, 'progress')
      // Stands before the work, so that a stop during the pause prevents the step from having any
      // effect.
      await this.pause(execution, STEP)
      try {
        const result = work()
        report({ status: 'completed', facts: facts?.(result) ?? [] })
        return result
      } catch (failure) {
        report({ status: 'failed' })
        throw failure
      }
    }
  }

  private async write(chat: Chat, execution: Execution, stream: AnswerStream, { body }: Answer): Promise<void> {
    execution.state = 'streaming'
    execution.activity = 'Writing the answer'
    execution.progress = 70
    execution.firstOutputAt = now()
    execution.lastProgressAt = now()
    this.chats.record(chat, 'progress')
    // Pieces of up to four words with the space behind them; the second alternative catches space
    // at the very beginning. Put together, they give back the body unchanged.
    for (const [piece] of body.matchAll(/(?:\S+\s*){1,4}|\s+/g)) {
      await this.pause(execution, PIECE)
      stream.write(piece)
    }
    stream.end()
  }

  private save(chat: Chat, execution: Execution, answer: Answer): void {
    const { jobs, works } = this.assistant
    const { message } = execution
    const activity_snapshot = snapshotView(execution)
    message.extras.activity_snapshot = activity_snapshot
    // The usage is an estimate: two steps and 400 characters in both texts give 600 + 360 + 100 =
    // 1060.
    const extras: Record<string, unknown> = {
      activity_snapshot,
      usage: {
        total_tokens:
          600 + 180 * execution.activities.length + Math.ceil((message.body.length + answer.body.length) / 4),
        token_unit: 'vyn_ai_tokens',
      },
    }
    // The defaults stand first, so the answer's own failure can replace any of them.
    if (answer.failure) extras.failure = { schema_version: 1, documents: [], attempt: 1, ...answer.failure }
    if (answer.question) extras.question = questionView(answer)
    // Documents that were only spoken of are nobody's work.
    const { documents, approval, batch } = answer
    if (documents && (answer.undo || approval) && chat.owner.service === 'erpnext')
      extras.document_work = works.view(approval ? 'pending_approval' : batch ? 'in_progress' : 'completed', documents)
    // The reply must exist before the approval and the batch job below, since both are tied to it.
    const reply = this.chats.say(chat, 'vyn', answer.body, {
      extras,
      asked: answer.asked,
      documents,
      undo: answer.undo,
    })
    if (approval) works.await(chat, reply, approval)
    if (batch) jobs.start(chat, 'batch_documents', works.taskOf(chat, reply, batch))
    if (extras.document_work) this.chats.record(chat, 'document_work')
    execution.progress = 100
    execution.lastProgressAt = now()
    // Set last, so that the reply is already in the chat when "completed" is recorded.
    execution.state = 'completed'
    this.chats.record(chat, 'completed')
  }
}
