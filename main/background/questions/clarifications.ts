import { randomBytes, randomUUID } from 'node:crypto'
import {
  type BackgroundClarification,
  type BackgroundPolicy,
  CLARIFICATION_MAX_LENGTH,
} from '../../../shared/assistant/index.ts'
import type { UnsentAnswer } from '../../../shared/background-ai.ts'
import { hasControlCharactersInLines, isNonBlankText } from '../../../shared/checks.ts'
import type { BackgroundAiNavigation } from '../../../shared/opened-targets.ts'
import type { VynAiService } from '../../assistant/index.ts'
import type { Clock, Log } from '../../core/index.ts'
import { type ClarificationBinding, currentBinding, latestBindings, replyHash } from './background-ai-data.ts'
import type { BackgroundWork } from './background-work.ts'

const MAX_PAGES = 10

export interface ClarificationsOptions {
  remote: Pick<VynAiService, 'pendingClarifications' | 'clarification' | 'answerClarification'>
  /** Resolves once the notification stands on the screen. */
  show(binding: ClarificationBinding, question: BackgroundClarification): Promise<void>
  /** In the question's place: tells where its answer is. */
  showUnsent(binding: ClarificationBinding, answer: string): Promise<void>
  /** Takes a notification away. False when it doesn't stand there any more. */
  dismiss(tag: string): boolean
  navigate(target: BackgroundAiNavigation): void
  clock: Clock
  log: Log
}

/** What changes with a question for whoever shows how the work stands. */
interface Told {
  /** There is an unsent answer more. */
  changed(): void
  /** A question couldn't be opened. */
  failed(): void
  /** A question is settled: others may wait. */
  settled(): void
}

/** The assistant's questions, each in a notification of its own, and the answers that are given there. */
export class Clarifications {
  private readonly answering = new Set<string>()
  /** The answers that are not known to have arrived, by their notifications. */
  private readonly unsent = new Map<string, string>()

  constructor(
    private readonly work: BackgroundWork,
    private readonly options: ClarificationsOptions,
    private readonly told: Told,
  ) {}

  /** Answers how many questions wait. */
  async presentQuestions(policy: BackgroundPolicy, scope: string, generation: number): Promise<number> {
    const { remote } = this.options
    await this.forgetSettled(scope, generation)
    const seen = new Set<string>()
    const waiting: BackgroundClarification[] = []
    let cursor: string | undefined
    for (let page = 0; page < MAX_PAGES; page++) {
      const { clarifications, next_cursor } = await this.work.call(scope, generation, session =>
        remote.pendingClarifications(session, cursor),
      )
      for (const question of clarifications) {
        const isOwn = question.owner_user_id === policy.owner_user_id && question.business_id === policy.business_id
        if (question.state !== 'pending' || !isOwn) continue
        waiting.push(question)
        await this.present(question, scope, generation)
      }
      if (!next_cursor) {
        // What was answered in its chat isn't asked any more: an answer to it would reach nobody.
        const isOver = (binding: ClarificationBinding) => !waiting.some(question => currentBinding(question, binding))
        if (this.closeQuestions(isOver)) await this.work.save()
        break
      }
      if (seen.has(next_cursor)) break
      seen.add(next_cursor)
      cursor = next_cursor
    }
    return waiting.length
  }

  /** An answer that is kept has no use once its question is settled. */
  private async forgetSettled(scope: string, generation: number): Promise<void> {
    for (const binding of this.work.data.notifications) {
      if (!this.unsent.has(binding.tag) || !(await this.isSettled(binding, scope, generation))) continue
      this.unsent.delete(binding.tag)
      this.options.dismiss(binding.tag)
    }
  }

  /** False also when nobody can tell: a later look may. */
  private async isSettled(binding: ClarificationBinding, scope: string, generation: number): Promise<boolean> {
    const looking = this.work.call(scope, generation, session =>
      this.options.remote.clarification(session, binding.clarificationId),
    )
    const question = await looking.catch(() => null)
    return question !== null && !(currentBinding(question, binding) && question.state === 'pending')
  }

  /** Shows a question once for each of its revisions, and again after a pause. */
  private async present(question: BackgroundClarification, scope: string, generation: number): Promise<void> {
    const { clock, log, show, showUnsent } = this.options
    const known = this.work.data.notifications.find(
      one => one.scope === scope && one.clarificationId === question.id && one.revision === question.revision,
    )
    if (known && (!currentBinding(question, known) || known.presentedAt !== undefined || known.answered)) return
    const binding: ClarificationBinding = known ?? {
      tag: randomBytes(8).toString('hex'),
      scope,
      clarificationId: question.id,
      revision: question.revision,
      ownerUserId: question.owner_user_id,
      businessId: question.business_id,
      chatId: question.chat_id,
      messageId: question.message_id,
      accountKey: question.account_key,
      answerToken: randomUUID(),
      createdAt: clock.now(),
    }
    if (!known) {
      this.work.data.notifications = latestBindings([...this.work.data.notifications, binding])
      await this.work.save()
    }
    this.work.assertCurrent(scope, generation)
    const unsent = this.unsent.get(binding.tag)
    await (unsent === undefined ? show(binding, question) : showUnsent(binding, unsent))
    log('info', 'A question of Vyn AI was shown in the background', { chatId: binding.chatId })
    this.work.assertCurrent(scope, generation)
    binding.presentedAt = clock.now()
    await this.work.save()
    this.work.assertCurrent(scope, generation)
  }

  /** The notification was clicked, or answered with this text. */
  async activate(tag: string, answer?: string): Promise<void> {
    const binding = this.work.data.notifications.find(one => one.tag === tag)
    if (!binding || binding.answered || this.answering.has(tag) || this.work.scope() !== binding.scope) return
    if (answer === undefined && this.unsent.has(tag)) return this.open(binding)
    const reply = answer?.trim()
    const isSound = reply === undefined || isNonBlankText(reply, CLARIFICATION_MAX_LENGTH)
    if (!isSound || (reply !== undefined && hasControlCharactersInLines(reply))) return
    const { generation } = this.work
    this.answering.add(tag)
    try {
      if (!(await this.follow(binding, generation, reply)) && reply !== undefined) await this.keep(binding, reply)
    } catch {
      if (reply !== undefined) await this.keep(binding, reply)
      else if (this.work.generation === generation) this.told.failed()
    } finally {
      this.answering.delete(tag)
    }
  }

  /** False when the service can't be given the answer now. */
  private async follow(binding: ClarificationBinding, generation: number, reply?: string): Promise<boolean> {
    if (!this.work.allowed()) return false
    const { dismiss, remote } = this.options
    const { answerToken, clarificationId, revision, scope, tag } = binding
    const policy = await this.work.call(scope, generation, session => this.work.readPolicy(session))
    const isOwn = policy.owner_user_id === binding.ownerUserId && policy.business_id === binding.businessId
    if (!isOwn || policy.background_paused || !policy.background_enabled) return false

    const question = await this.work.call(scope, generation, session => remote.clarification(session, clarificationId))
    if (!currentBinding(question, binding) || question.state !== 'pending') {
      this.unsent.delete(tag)
      dismiss(tag)
      return true
    }
    if (reply === undefined || !question.allow_custom) {
      this.open(binding)
      return reply === undefined
    }
    const hash = replyHash(reply)
    // The token belongs to the first answer, which may have arrived.
    if (binding.answerHash !== undefined && binding.answerHash !== hash) return false
    binding.answerHash = hash
    await this.work.save()
    await this.work.call(scope, generation, session =>
      remote.answerClarification(session, clarificationId, revision, reply, answerToken),
    )
    binding.answered = true
    this.unsent.delete(tag)
    dismiss(tag)
    await this.work.save()
    this.told.settled()
    return true
  }

  private open({ chatId, clarificationId, messageId }: ClarificationBinding): void {
    this.options.navigate({ clarificationId, chatId, messageId })
  }

  /** The page puts it into the message field of its chat, and the user is told so. */
  private async keep(binding: ClarificationBinding, reply: string): Promise<void> {
    const isOver = () => this.work.disposed || binding.answered || this.work.scope() !== binding.scope
    if (isOver()) return
    // It was sent, and perhaps only the confirmation was lost.
    if (binding.answerHash !== undefined && (await this.isSettled(binding, binding.scope, this.work.generation))) {
      this.unsent.delete(binding.tag)
      this.options.dismiss(binding.tag)
      this.told.settled()
      return
    }
    if (isOver()) return
    this.unsent.set(binding.tag, reply)
    this.told.changed()
    await this.options.showUnsent(binding, reply).catch(() => undefined) // The status tells of it as well.
  }

  unsentAnswers(): UnsentAnswer[] {
    const scope = this.work.scope()
    return this.work.data.notifications.flatMap(({ chatId, scope: owner, tag }) => {
      const text = this.unsent.get(tag)
      return text !== undefined && owner === scope ? [{ id: tag, chatId, text }] : []
    })
  }

  /** What tells of an unsent answer stays. */
  closeQuestions(isMeant: (binding: ClarificationBinding) => boolean = () => true): boolean {
    return this.dismissAll(this.work.data.notifications.filter(one => !this.unsent.has(one.tag) && isMeant(one)))
  }

  /** Takes notifications away until the work goes on. Answers whether any stood there. */
  dismissAll(bindings = this.work.data.notifications): boolean {
    const dismissed = bindings.filter(({ tag }) => this.options.dismiss(tag))
    for (const binding of dismissed) delete binding.presentedAt
    return dismissed.length > 0
  }
}
