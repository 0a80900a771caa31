// The chats that everybody finds at first. Their answers are as real as later ones, only older.

import type { BusinessWithBook } from '../business/index.ts'
import type { Assistant } from './index.ts'
import type { Owner } from './records.ts'
import { respond } from './respond.ts'
import { snapshotView } from './views.ts'

const HOUR = 3_600_000

const conversations: readonly { title: string; hours: number; project?: string; asked: readonly string[] }[] = [
  { title: 'Yearly overview', hours: 190, project: 'Year-end close', asked: ['What profit did we make this year?'] },
  { title: 'Best customers', hours: 98, asked: ['Who were our best customers this year?'] },
  { title: 'What to reorder', hours: 27, asked: ['Which stock runs low, and what should we reorder now?'] },
  {
    title: 'Who owes us money',
    hours: 3,
    asked: ['Who owes us money, how much is overdue and what should we chase first?', 'How are our sales this month?'],
  },
]

export const prepareChats = async (assistant: Assistant, owner: Owner): Promise<void> => {
  const { chats, world } = assistant
  const business: Partial<BusinessWithBook> = world.business
  if (!business.book) return
  const account = world.account(owner.person, owner.service)
  for (const { title, hours, project, asked } of conversations) {
    let time = Date.now() - hours * HOUR
    const at = (seconds: number) => {
      time += seconds * 1000
      return new Date(time).toISOString()
    }
    const place = project === undefined ? null : assistant.newProject(owner, project, 'What the accountant needs.').id
    const chat = chats.create(owner, title, 'auto', place, at(0))
    for (const body of asked) {
      const message = chats.say(chat, 'owner', body, { at: at(40) })
      const execution = chats.enqueue(message, '', at(0))
      chat.execution = execution
      chats.record(chat, 'queued', {}, execution, at(0))
      execution.claimedAt = at(1)
      execution.startedAt = execution.claimedAt
      execution.state = 'claimed'
      chats.record(chat, 'claimed', {}, execution, execution.claimedAt)
      const answer = await respond(chat, execution, account, business, {
        async step(kind, label, work, facts) {
          const result = work()
          const id = `step-${execution.activities.length + 1}`
          const entry = { id, kind, label, facts: facts?.(result) ?? [], occurred_at: at(2) }
          execution.activities.push({ ...entry, status: 'completed' })
          return result
        },
        watch: () => undefined,
      })
      if (answer.failure) {
        chats.remove(chat)
        break
      }
      const activity_snapshot = snapshotView(execution)
      message.extras.activity_snapshot = activity_snapshot
      chats.say(chat, 'vyn', answer.body, { at: at(3), extras: { activity_snapshot } })
      Object.assign(execution, { state: 'completed', progress: 100, lastProgressAt: at(0), firstOutputAt: at(0) })
      chats.record(chat, 'completed', {}, execution, at(0))
    }
  }
}
