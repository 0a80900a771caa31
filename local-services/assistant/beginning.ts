// The chats that everybody finds at first. Their answers are as real as later ones, only older.

import type { World } from '../world.ts'
import { customerName } from './names.ts'
import { overdueOf } from './receivables.ts'
import type { Chat, Owner, Project } from './records.ts'
import { respond } from './respond.ts'
import type { TurnParts } from './turns.ts'
import { snapshotView } from './views.ts'

const HOUR = 3_600_000

/**
 * The hours tell how long ago a chat began. They run from oldest to newest, and the last entry has
 * to stay last, because the follow-up at the end of prepareChats continues from its time.
 */
const conversations: readonly { title: string; hours: number; project?: string; asked: readonly string[] }[] = [
  {
    title: 'Profit of the year so far',
    hours: 190,
    project: 'Year-end close',
    asked: ['What profit did we make this year?'],
  },
  { title: 'Best customers', hours: 98, asked: ['Who were our best customers this year?'] },
  { title: 'What to reorder', hours: 27, asked: ['Which stock runs low, and what should we reorder now?'] },
  {
    title: 'Who owes us money',
    hours: 3,
    asked: ['Who owes us money, how much is overdue and what should we chase first?'],
  },
]

/**
 * What preparing needs beyond the parts of an ordinary turn.
 */
interface BeginningParts extends TurnParts {
  world: World
  newProject(owner: Owner, name: string, description: string): Project
}

/**
 * Plays each conversation through the same respond that answers a turn, but on a clock of its own
 * that starts in the past. Memories come after the chats, as one of them points to a chat, and the
 * request to watch a debtor comes last.
 */
export const prepareChats = async (assistant: BeginningParts, owner: Owner): Promise<void> => {
  const { chats, jobs, memories, world } = assistant
  const { book } = world.business
  const account = world.account(owner.person, owner.service)

  // The clock in milliseconds, shared by all steps below. It must be set before a conversation
  // begins. Calling later(40) moves it on by 40 seconds and returns the new time, while later(0)
  // reads it without moving it.
  let time = 0
  const later = (seconds: number) => {
    time += seconds * 1000
    return new Date(time).toISOString()
  }
  /** False when the account may not ask this. */
  const converse = async (chat: Chat, body: string): Promise<boolean> => {
    const message = chats.say(chat, 'owner', body, { at: later(40) })
    const execution = chats.enqueue(message, '', later(0))
    // Making an execution doesn't attach it, so that happens here. Passing a time to record marks
    // the event as past, which keeps it in the chat without publishing it.
    chat.execution = execution
    chats.record(chat, 'queued', {}, execution, execution.queuedAt)
    execution.claimedAt = later(1)
    execution.startedAt = execution.claimedAt
    // The state changes before the event is recorded, since record copies the state as it is at
    // that moment.
    execution.state = 'claimed'
    chats.record(chat, 'claimed', {}, execution, execution.claimedAt)
    const answer = await respond(chat, execution, account, book, {
      // Does the work at once, then lists it as completed two seconds later on the clock. Ids
      // count from step-1 by the activities already there.
      async step(kind, label, work, facts) {
        const result = work()
        const id = `step-${execution.activities.length + 1}`
        const entry = { id, kind, label, facts: facts?.(result) ?? [], occurred_at: later(2) }
        execution.activities.push({ ...entry, status: 'completed' })
        return result
      },
      watch: watch => void jobs.start(chat, 'watch', watch, later(1)),
      automations: assistant.automationsFor(owner),
      memory: memories.in(chat),
      computer: assistant.desktop.for(chat, execution),
    })
    // Taken only after respond has returned, so that it holds all steps. Question and answer share
    // this one snapshot.
    const activity_snapshot = snapshotView(execution)
    message.extras.activity_snapshot = activity_snapshot
    chats.say(chat, 'vyn', answer.body, { at: later(3), extras: { activity_snapshot } })
    const end = later(0)
    Object.assign(execution, { state: 'completed', progress: 100, lastProgressAt: end, firstOutputAt: end })
    chats.record(chat, 'completed', {}, execution, end)
    // The caller removes a beginning chat whose answer failed, so nobody starts with a refusal.
    return answer.failure === undefined
  }

  for (const { title, hours, project, asked } of conversations) {
    time = Date.now() - hours * HOUR
    const place = project === undefined ? null : assistant.newProject(owner, project, 'What the accountant needs.').id
    const chat = chats.create(owner, title, 'auto', place, later(0))
    for (const body of asked) if (!(await converse(chat, body))) chats.remove(chat)
  }

  const [company] = account.companies
  // An empty list passes this test too. The company's memories are added only while the owner has
  // none beyond those of scope "user", so they aren't added again for the next person.
  if (company && memories.of(owner).every(({ scope }) => scope === 'user')) {
    memories.add(owner, `Our accountant at ${company.name} is Petra Holm`, null, 6)
    memories.add(owner, `We order again on Mondays`, null, 4)
  }
  // Chats come with the latest activity first, so the last one is the oldest. Without any chat the
  // memory has no source.
  memories.add(owner, 'I prefer figures with the reasons behind them', chats.of(owner).at(-1) ?? null)

  const companyIds = account.companies.slice(0, 1).map(({ id }) => id)
  const [first] = overdueOf(book, { companyIds, locationIds: account.locationIds }).late
  // Not found if its question was refused and the chat removed; then nothing is asked below.
  const chat = chats.of(owner).find(one => one.title === 'Who owes us money')
  const debtor = first && book.contact(first.id)
  const place = { book, companies: account.companies.map(({ id }) => book.company(id)) }
  // The clock still stands at the end of this same chat, so the request follows its answer by 40
  // seconds. The result is ignored: a refusal here leaves the chat in place.
  if (debtor && chat) await converse(chat, `Tell me when ${customerName(place, debtor)} has paid`)
}
