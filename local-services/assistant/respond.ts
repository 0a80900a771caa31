// Finds the skill for a request and lets it answer.

import type { Book } from '../business/book.ts'
import { type Account, may } from '../contract.ts'
import type { Asked, Chat, Execution, Message } from './records.ts'
import { type Failure, type Question, type Reply, type Skill, type Task, Unanswered } from './skill.ts'
import { changeDraft } from './skills/change-draft.ts'
import { refuse, skills } from './skills/index.ts'
import { fromMemory } from './skills/remember.ts'
import { submitDraft } from './skills/submit-draft.ts'

export interface Answer extends Reply {
  question?: Question
  /**
   * The next message's requestOf reads this from the reply, to go on with the same request.
   */
  asked?: Asked
}

const questionBody = ({ prompt }: Question): Answer => ({ body: prompt, whole: true })

/**
 * Given before the skill has run, which is why it can say that no record was changed.
 */
const denied = (skill: Skill, account: Account): Answer => {
  const what = skill.name[0]?.toLowerCase() + skill.name.slice(1)
  const failure: Failure = {
    code: 'permission_denied',
    category: 'permission',
    step_label: `Read what is needed for ${what}`,
    public_reason: 'Your account may not see these records.',
    confirmed_state: 'No record was changed.',
    next_action: {
      kind: 'permission',
      text: 'Ask an administrator for access, then try again.',
      permission: { doctype: skill.records, perm: 'read', user: account.email },
    },
  }
  return { body: 'I can’t answer that: your account may not see these records.', failure }
}

/** What may be said of the documents that the reply before has prepared. */
const followUps = [submitDraft, changeDraft]

interface Request {
  skill: Skill | undefined
  asked: Asked
  before: Message | undefined
}

/** What the message asks for: an answer to an open question goes on with the request that it belongs to. */
const requestOf = (chat: Chat, { message, guidance }: Execution): Request => {
  const text = message.body
  // The first match in the list wins, so the order of `skills` matters. Guidance for a new attempt
  // can bring in a skill that the text alone would not.
  const fitting = skills.find(skill => skill.fits(text) || skill.fits(guidance))
  // The latest reply that still stands before this message; later replies and superseded ones
  // don't count.
  const before = chat.messages.findLast(one => one.id < message.id && one.role === 'vyn' && one.supersededAt === null)
  const open = before?.asked
  // Several options may be chosen at once, joined by ", ": one part that equals an option is
  // enough.
  const chosen = open?.options.some(option => message.body === option || message.body.split(', ').includes(option))
  // A chosen option continues the open request even if some skill would fit its words. Free text
  // continues it only when no skill fits; otherwise it starts a new request.
  if (open && (chosen || !fitting)) {
    // Follow-ups can ask questions too, so both lists are searched.
    const skill = [...skills, ...followUps].find(one => one.slug === open.skill)
    // The answers go into a new list, so the earlier reply keeps its own as it was.
    return { skill, asked: { ...open, answers: [...open.answers, message.body] }, before }
  }
  const followUp = followUps.find(one => one.fits(text)) ?? (message.feedback ? changeDraft : undefined)
  // A follow-up needs documents in the reply before; without them there is nothing to submit or
  // change.
  const ofDocuments = before?.documents?.length ? followUp : undefined
  // Feedback goes to a follow-up or to no skill at all. For any other message a fitting skill
  // comes before a follow-up.
  const skill = message.feedback || !fitting ? ofDocuments : fitting
  return { skill, asked: { skill: skill?.slug ?? '', text, answers: [], options: [] }, before }
}

export const respond = async (
  chat: Chat,
  execution: Execution,
  account: Account,
  book: Book,
  tools: Pick<Task, 'step' | 'watch' | 'automations' | 'memory' | 'computer'>,
): Promise<Answer> => {
  const { skill, asked, before } = requestOf(chat, execution)
  if (!skill) return fromMemory(execution.message.body, tools.memory) ?? refuse(execution.message)
  if (skill.needs.length > 0 && !may(account, ...skill.needs)) return denied(skill, account)

  // A copy, because `ask` takes answers off the front while `asked` must keep them all for the
  // next round.
  const answers = [...asked.answers]
  // A skill starts from the beginning in every round, and its questions take the stored answers in
  // order. With two answers, the first two calls return at once and the third throws. So a skill
  // must ask in a steady order and change nothing before its last question.
  const ask = (question: Question): string => {
    const answer = answers.shift()
    if (answer === undefined) throw new Unanswered(question)
    return answer
  }
  const { mode, attachments } = execution.message
  const companies = account.companies.map(company => book.company(company.id))
  try {
    return await skill.answer({
      ...tools,
      text: asked.text,
      guidance: execution.guidance,
      documents: before?.documents ?? [],
      book,
      account,
      companies,
      mode,
      attachments,
      ask,
    })
  } catch (failure) {
    // Only an unanswered question becomes a reply; other errors go on to the caller. The `await`
    // above is needed for a rejected promise to arrive here.
    if (!(failure instanceof Unanswered)) throw failure
    const { question } = failure
    const options = question.options.map(option => option.label)
    // The labels are kept because requestOf compares the next message with them.
    return { ...questionBody(question), question, asked: { ...asked, options } }
  }
}
